#pragma once

#include <cstddef>
#include <new>
#include <vector>

namespace mailer::platform {

// Makes the C library keep less of what is freed. By default every new thread may get a heap of its own, and
// none of them ever shrinks. Call this before the first thread starts.
void LimitFreedMemory();

// Returns freed memory to the system. This takes milliseconds, so call it only on worker threads, after work
// that has used much memory.
void ReturnFreedMemory();

// Memory for large tables, which the system maps in large pages if it can. Mapping small ones takes longer
// than filling them, in a virtual machine many times longer. It is returned to the system when it is freed.
void* AllocateLarge(std::size_t size);
void FreeLarge(void* memory, std::size_t size);

// A vector that uses such memory once it is large.
template <class T>
struct LargeAllocator {
    using value_type = T;
    static constexpr std::size_t kLarge = 2 << 20;

    LargeAllocator() = default;
    template <class U>
    LargeAllocator(const LargeAllocator<U>&) {}

    T* allocate(std::size_t count) {
        const std::size_t size = count * sizeof(T);
        return static_cast<T*>(size < kLarge ? ::operator new(size) : AllocateLarge(size));
    }
    void deallocate(T* memory, std::size_t count) {
        const std::size_t size = count * sizeof(T);
        size < kLarge ? ::operator delete(memory) : FreeLarge(memory, size);
    }
    friend bool operator==(const LargeAllocator&, const LargeAllocator&) { return true; }
};
template <class T>
using LargeVector = std::vector<T, LargeAllocator<T>>;

}
