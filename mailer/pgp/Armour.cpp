#include "pgp/Armour.h"

#include "core/Ascii.h"

namespace mailer::pgp {

namespace {

constexpr struct Frame {
    ArmourBlock::Kind kind;
    std::string_view first, last;
} kFrames[] = {
    {ArmourBlock::Kind::Signed, "-----BEGIN PGP SIGNED MESSAGE-----", "-----END PGP SIGNATURE-----"},
    {ArmourBlock::Kind::Encrypted, "-----BEGIN PGP MESSAGE-----", "-----END PGP MESSAGE-----"},
    {ArmourBlock::Kind::Keys, "-----BEGIN PGP PUBLIC KEY BLOCK-----", "-----END PGP PUBLIC KEY BLOCK-----"},
};

}

std::vector<ArmourBlock> FindArmourBlocks(std::string_view text) {
    std::vector<ArmourBlock> blocks;
    const Frame* open = nullptr;
    const char* start = nullptr;
    while (!text.empty() && blocks.size() < kMaxBlocks) {
        std::string_view line = CutToken(text, '\n');
        if (!line.starts_with('-')) continue;
        line = Trim(line);
        if (open && line == open->last) {
            blocks.push_back({open->kind, {start, line.data() + line.size()}});
            open = nullptr;
        }
        for (const Frame& frame : kFrames)
            if (line == frame.first) {
                open = &frame;
                start = line.data();
            }
    }
    return blocks;
}

}
