#pragma once

#include <cstddef>
#include <optional>
#include <string>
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
inline constexpr std::size_t kMaxSignatures = 8; // of one text

// Finds the complete OpenPGP blocks of a text in one pass. The results point into it.
std::vector<ArmourBlock> FindArmourBlocks(std::string_view text);

// Returns a signature, armoured or binary, in armour of our own. Returns nothing if it holds anything but a
// few signature packets: gpg would also unpack compressed ones, which can keep it busy for hours.
std::optional<std::string> CleanSignature(std::string_view data);
// Does the same for the signature of a clear-signed block, and returns the whole block.
std::optional<std::string> CleanSignedBlock(std::string_view block);

}
