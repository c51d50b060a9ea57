// Stores and loads a property bag with 100 properties 100,000 times, and compares that with copying its
// bytes.

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "core/DataContainer.h"

using namespace mailer;

int main() {
    TDataContainer bag;
    for (std::uint32_t id = 0; id < 100; ++id) {
        // Mixes the types: 34 strings, 33 integers and 33 booleans.
        if (id % 3 == 0)
            bag.SetValue(id, "value " + std::to_string(id));
        else if (id % 3 == 1)
            bag.SetValue(id, static_cast<std::int32_t>(id));
        else
            bag.SetValue(id, id % 2 == 0);
    }
    constexpr int kRounds = 100'000;
    const auto seconds = [](auto work) {
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < kRounds; ++i) work();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    const double both = seconds([&] {
        TDataContainer copy;
        // A failed load would make the time meaningless, so it ends the program.
        if (!copy.FromBytes(bag.ToBytes())) std::abort();
    });
    // The yardstick also builds and destroys a bag in each round, so that this cost is in both
    // times. Checking the count ensures that the properties did arrive.
    const double assigned = seconds([&] {
        TDataContainer copy;
        copy.AssignProperties(bag);
        if (copy.Count() != 100) std::abort();
    });
    std::printf("%d rounds in %.2f s, %.1f times a plain copy in memory\n", kRounds, both, both / assigned);
}
