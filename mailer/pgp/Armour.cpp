#include "pgp/Armour.h"

#include <cstdint>

#include "core/Ascii.h"
#include "message/charsets/TransferCoders.h"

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

constexpr std::string_view kSignatureStart = "-----BEGIN PGP SIGNATURE-----";

// Decodes the first block. Its kind is ignored, because some senders label a signature as a message.
std::string Dearmour(std::string_view text) {
    constexpr std::size_t kChecksumLine = 5;
    while (!text.empty() && !Trim(CutToken(text, '\n')).starts_with("-----BEGIN PGP")) {
    }
    std::string digits;
    while (!text.empty()) {
        const std::string_view line = Trim(CutToken(text, '\n'));
        if (line.starts_with('-') || (line.starts_with('=') && line.size() == kChecksumLine)) break;
        if (line.find(':') == line.npos) digits += line;
    }
    return DecodeTransfer(TransferEncoding::Base64, digits);
}

// RFC 4880, section 6.1.
std::string Checksum(std::string_view bytes) {
    std::uint32_t crc = 0xB704CE;
    for (const unsigned char byte : bytes) {
        crc ^= std::uint32_t{byte} << 16;
        for (int bit = 0; bit < 8; ++bit) crc = crc & 0x800000 ? crc << 1 ^ 0x1864CFB : crc << 1;
    }
    return {static_cast<char>(crc >> 16), static_cast<char>(crc >> 8), static_cast<char>(crc)};
}

// Removes the first packet if it is a complete signature with a definite length (RFC 4880, section 4.2).
bool SkipSignaturePacket(std::string_view& bytes) {
    constexpr unsigned kOldTag = 0x88, kNewTag = 0xC2;
    bool isCut = false;
    const auto take = [&](unsigned count) {
        std::uint32_t number = 0;
        for (; count > 0 && !bytes.empty(); --count, bytes.remove_prefix(1))
            number = number << 8 | static_cast<unsigned char>(bytes[0]);
        isCut |= count > 0;
        return number;
    };
    const std::uint32_t tag = take(1);
    std::uint32_t size = 0;
    if (tag >= kOldTag && tag <= kOldTag + 2)
        size = take(1u << (tag - kOldTag));
    else if (tag != kNewTag)
        return false;
    else if (size = take(1); size == 255)
        size = take(4);
    else if (size >= 224)
        return false;
    else if (size >= 192)
        size = ((size - 192) << 8) + take(1) + 192;
    if (isCut || size > bytes.size()) return false;
    bytes.remove_prefix(size);
    return true;
}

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

std::optional<std::string> CleanSignature(std::string_view data) {
    const bool isBinary = !data.empty() && data[0] & 0x80;
    const std::string packets = isBinary ? std::string(data) : Dearmour(data);
    std::string_view rest = packets;
    for (std::size_t count = 0; count == 0 || !rest.empty(); ++count)
        if (count == kMaxSignatures || !SkipSignaturePacket(rest)) return std::nullopt;
    const auto encode = [](std::string_view bytes) {
        return std::string(Trim(EncodeTransfer(TransferEncoding::Base64, bytes))) + "\r\n";
    };
    return std::string(kSignatureStart) + "\r\n\r\n" + encode(packets) + "=" + encode(Checksum(packets)) +
           "-----END PGP SIGNATURE-----\r\n";
}

std::optional<std::string> CleanSignedBlock(std::string_view block) {
    // gpg ends the text at any line with five dashes.
    const std::size_t end = block.find("\n-----");
    if (end == block.npos || !block.substr(end + 1).starts_with(kSignatureStart)) return std::nullopt;
    const std::optional<std::string> signature = CleanSignature(block.substr(end + 1));
    return signature ? std::optional(std::string(block.substr(0, end + 1)) + *signature) : std::nullopt;
}

}
