#include "crypto/KeyMemory.h"

#include <openssl/crypto.h>
#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

namespace mailer::crypto {
namespace {

// Only the derivation of a key needs blocks of this size. They are mappings of their own, not yet in use.
constexpr std::size_t kLargeBlock = 16 << 20;
constexpr std::uintptr_t kPage = 4096;

void* Allocate(std::size_t size, const char*, int) {
    if (size == 0) return nullptr; // like OpenSSL's own function
    void* const block = std::malloc(size);
    if (block && size >= kLargeBlock) {
        const auto start = reinterpret_cast<std::uintptr_t>(block) / kPage * kPage;
        const auto end = (reinterpret_cast<std::uintptr_t>(block) + size) / kPage * kPage;
        ::madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
    }
    return block;
}

void* Resize(void* block, std::size_t size, const char* file, int line) {
    return block ? std::realloc(block, size) : Allocate(size, file, line);
}

void Free(void* block, const char*, int) { std::free(block); }

}

void UseLargePagesForKeys() { CRYPTO_set_mem_functions(Allocate, Resize, Free); }

}
