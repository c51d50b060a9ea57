#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

namespace mailer::pgp {

struct ArmourBlock {
    enum class Kind { Signed, Encrypted, Keys };
    Kind kind;
    std::string_view text; // from its first line to its last, without the final line end
};

// Each block may start a program, so further ones are ignored.
inline constexpr std::size_t kMaxBlocks = 8;

// Finds the complete OpenPGP blocks of a text in one pass. The results point into it.
std::vector<ArmourBlock> FindArmourBlocks(std::string_view text);

}
