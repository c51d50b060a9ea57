#include "core/platform/Memory.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>

namespace mailer::platform {

namespace {

constexpr std::size_t kPage = 4096, kLargePage = 2 << 20;

constexpr std::size_t RoundUp(std::size_t size, std::size_t unit) { return (size + unit - 1) / unit * unit; }

}

void LimitFreedMemory() {
#ifdef __GLIBC__
    constexpr int kHeaps = 2, kLargeBlock = 4 << 20, kHeapStart = 32 << 20;
    ::mallopt(M_ARENA_MAX, kHeaps);
    // Blocks from this size on are returned as soon as they are freed. Without a fixed size, the first large
    // block that is freed raises it.
    ::mallopt(M_MMAP_THRESHOLD, kLargeBlock);
    // What the start of the program allocates is mapped in large pages too. The heap keeps so much address
    // space, of which only what is used costs memory.
    ::mallopt(M_TOP_PAD, kHeapStart);
    ::mallopt(M_TRIM_THRESHOLD, kHeapStart + kLargeBlock);
    void* const block = ::malloc(kLargeBlock / 2);
    const auto start = RoundUp(reinterpret_cast<std::uintptr_t>(block), kLargePage);
    const auto end = reinterpret_cast<std::uintptr_t>(::sbrk(0)) / kLargePage * kLargePage;
    if (block && start < end && end - start <= kHeapStart + kLargeBlock)
        ::madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
    ::free(block);
#endif
}

void ReturnFreedMemory() {
#ifdef __GLIBC__
    ::malloc_trim(0);
#endif
}

void* AllocateLarge(std::size_t size) {
    const std::size_t whole = RoundUp(size, kPage), mapped = whole + kLargePage;
    void* map = ::mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (map == MAP_FAILED) throw std::bad_alloc();
    // Large pages begin at multiples of their size, so the part before the first one is released.
    auto* const start = static_cast<char*>(map);
    const auto address = reinterpret_cast<std::uintptr_t>(start);
    const std::size_t before = RoundUp(address, kLargePage) - address;
    if (before > 0) ::munmap(start, before);
    ::munmap(start + before + whole, mapped - before - whole);
    // A table has some room to spare, which must not cost memory.
    if (const std::size_t filled = size / 9 * 8 / kLargePage * kLargePage; filled > 0)
        ::madvise(start + before, filled, MADV_HUGEPAGE);
    return start + before;
}

void FreeLarge(void* memory, std::size_t size) { ::munmap(memory, RoundUp(size, kPage)); }

}
