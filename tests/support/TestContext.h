#pragma once

// For tests alone.

#include <filesystem>
#include <memory>

#include "crypto/EncipheredFile.h"
#include "store/accounts/StoreContext.h"
#include "support/TestData.h"

namespace mailer {

// What a mail store needs, in a data folder of its own that is gone with it. The same folder can serve
// several stores, one after another.
struct TestContext {
    TestFolder folder;
    std::shared_ptr<const crypto::MasterKey> key = crypto::MasterKey::Random();
    crypto::EncipheredFiles files{key};
    crypto::SecretBox secrets{*key};
    platform::FakeClock clock{std::chrono::sys_days(std::chrono::year(2026) / 5 / 4)};
    platform::RequestQueue mainQueue;
    StoreContext context{folder.Path() / "MAIL", files, secrets, clock, mainQueue};
};

// What can happen to a file between two runs.
enum class Damage { Missing, Empty, Cut, Noise };
inline constexpr Damage kAllDamage[] = {Damage::Missing, Damage::Empty, Damage::Cut, Damage::Noise};

inline void Harm(const std::filesystem::path& file, Damage damage) {
    const auto size = std::filesystem::file_size(file);
    if (damage == Damage::Missing) std::filesystem::remove(file);
    if (damage == Damage::Empty) std::filesystem::resize_file(file, 0);
    if (damage == Damage::Cut) std::filesystem::resize_file(file, size - size / 3);
    if (damage == Damage::Noise) std::ofstream(file, std::ios::binary) << std::string(size, '\x5C');
}

}
