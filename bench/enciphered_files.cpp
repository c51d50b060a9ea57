// Enciphered files against plain ones, 64 KiB a call, reading from the system's cache:
//   enciphered_files [MEGABYTES]
// Prints the share of the plain speed that is left, median of five runs: writing with the sync that makes
// data safe, writing into the cache alone (where AES itself takes longer than the system's copy), and
// reading.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "core/platform/File.h"
#include "crypto/EncipheredFile.h"

using namespace mailer;

namespace {

constexpr std::size_t kCall = 65536;

double Seconds(auto work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

struct Times {
    std::vector<double> cache, disk, read;
};

double Median(std::vector<double> times) {
    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    return times[times.size() / 2];
}

void Measure(StoredFiles& files, const std::filesystem::path& path, std::size_t calls, Times& times) {
    std::string block(kCall, 'x');
    auto file = std::move(*files.Open(path, platform::OpenMode::CreateNew));
    const double cache = Seconds([&] {
        for (std::size_t i = 0; i < calls; ++i)
            if (!file->WriteAt(i * kCall, block)) std::abort();
    });
    const double sync = Seconds([&] {
        if (!file->Sync()) std::abort();
    });
    times.cache.push_back(cache);
    times.disk.push_back(cache + sync);
    times.read.push_back(Seconds([&] {
        for (std::size_t i = 0; i < calls; ++i)
            if (!file->ReadAt(i * kCall, block.data(), kCall)) std::abort();
    }));
    std::filesystem::remove(path);
}

}

int main(int argc, char** argv) {
    const std::size_t calls = (argc > 1 ? std::strtoul(argv[1], nullptr, 10) : 512) * 16;
    const auto folder = platform::PrivateFolder::Make("velora-bench");
    PlainFiles plain;
    crypto::EncipheredFiles enciphered(crypto::MasterKey::Random());
    Times p, e;
    for (int run = 0; run < 5; ++run) {
        Measure(plain, folder->Path() / "plain", calls, p);
        Measure(enciphered, folder->Path() / "enciphered", calls, e);
    }
    std::printf("writing to the disk:    %.2f of the plain speed (at least 0.5 wanted)\n",
                Median(p.disk) / Median(e.disk));
    std::printf("writing into the cache: %.2f of the plain speed\n", Median(p.cache) / Median(e.cache));
    std::printf("reading from the cache: %.2f of the plain speed (at least 0.2 wanted)\n",
                Median(p.read) / Median(e.read));
}
