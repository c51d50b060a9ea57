#pragma once

#include <algorithm>
#include <future>
#include <thread>
#include <vector>

namespace mailer::msglist {

inline constexpr std::size_t kMaxSlices = 4;

// Returns the number of slices into which work on so many items is worth dividing.
inline std::size_t SliceCount(std::size_t items) {
    constexpr std::size_t kMinSliceSize = 10'000;
    return std::max<std::size_t>(
        1, std::min({items / kMinSliceSize, kMaxSlices, std::size_t{std::thread::hardware_concurrency()}}));
}

// Calls work(slice, first, end) for each slice of the items, in parallel, and returns when all are done.
template <class Work>
void ForEachSlice(std::size_t items, const Work& work) {
    const std::size_t count = SliceCount(items);
    const auto run = [&](std::size_t slice) {
        work(slice, items * slice / count, items * (slice + 1) / count);
    };
    std::vector<std::future<void>> others;
    for (std::size_t slice = 1; slice < count; ++slice)
        others.push_back(std::async(std::launch::async, run, slice));
    run(0);
    for (auto& other : others) other.get();
}

}
