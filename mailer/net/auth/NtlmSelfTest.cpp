/*
 * Runs TNTLM_Client against fixed examples and compares the messages that it builds with known
 * results. Each example sets a level and server flags, from which MakeChallenge forms a challenge;
 * Passes feeds it to a new client with a fixed login, nonce and time, and then picks fields out of
 * the answer. The examples cover the LM and NT responses, level 2, session security and version 2.
 */
#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/Texts.h"
#include "net/auth/NtlmClient.h"
#include "net/auth/TextNames.h"

namespace mailer::net {

namespace {

// The inputs and results are the examples in the protocol's public description.
struct Example {
    int level;
    std::uint32_t flags;
    // Upper-case hexadecimal, compared as text. Version 2 appends a variable blob to its 16-byte
    // proof, so only the start of the NT response is compared.
    std::string_view lm, ntPrefix;
};
constexpr Example kExamples[] = {
    {.level = 0,
     .flags = 0x201,
     .lm = "98DEF7B87F88AA5DAFE2DF779688A172DEF11C7D5CCDEF13",
     .ntPrefix = "67C43011F30298A2AD35ECE64F16331C44BDBED927841F94"},
    {.level = 2,
     .flags = 0x201,
     .lm = "67C43011F30298A2AD35ECE64F16331C44BDBED927841F94",
     .ntPrefix = "67C43011F30298A2AD35ECE64F16331C44BDBED927841F94"},
    {.level = 0,
     .flags = 0x80201,
     .lm = "AAAAAAAAAAAAAAAA00000000000000000000000000000000",
     .ntPrefix = "7537F803AE367128CA458204BDE7CAF81E97ED2683267232"},
    {.level = 3,
     .flags = 0x880201,
     .lm = "86C35097AC9CEC102554764A57CCCC19AAAAAAAAAAAAAAAA",
     .ntPrefix = "68CD0AB851E51C96AABC927BEBEF6A1C"},
};
constexpr std::string_view kDomain = "44006F006D00610069006E00", kUser = "5500730065007200"; // UTF-16LE

std::string MakeChallenge(std::uint32_t flags) {
    std::string message =
        BytesOfHex("4E544C4D53535000020000000C000C0030000000"); // Up to the target name field.
    ByteWriter(message).U32(flags);
    message +=
        BytesOfHex("0123456789ABCDEF0000000000000000240024003C000000"); // Challenge, context, info field.
    // The domain starts after 20 + 4 + 24 = 48 bytes and the target info after 12 more, at 60. The
    // offsets in the hexadecimal text depend on these lengths.
    return message + BytesOfHex(kDomain) +
           BytesOfHex("02000C0044006F006D00610069006E0001000C0053006500720076006500720000000000");
}

// Returns, in hexadecimal, the payload that the field descriptor at `offset` points to.
std::string FieldAt(std::string_view message, std::size_t offset) {
    ByteReader reader(message.substr(offset));
    const std::size_t length = reader.U16();
    reader.U16();
    return HexOfBytes(message.substr(reader.U32(), length));
}

bool Passes(const Example& example) {
    // Cancels the client's shift to 1601, so the time in the blob is 0 and the result does not
    // depend on the clock.
    constexpr std::chrono::seconds kYear1601(-11'644'473'600);
    TNTLM_Client client(example.level);
    if (!client.ParseChallenge(MakeChallenge(example.flags))) return false;
    const std::string message = client.MakeAuthenticate(
        "User", "Password", {std::string(8, '\xAA'), platform::SystemTime(kYear1601), "COMPUTER"});
    // The descriptors start at 12, after the signature and type, and take 8 bytes each: LM, NT,
    // domain, user.
    return FieldAt(message, 12) == example.lm && FieldAt(message, 20).starts_with(example.ntPrefix) &&
           FieldAt(message, 28) == kDomain && FieldAt(message, 36) == kUser;
}

}

Status NTLMSelfTest() {
    // Stops at the first example that fails and reports its number, counted from 1.
    for (std::size_t i = 0; i < std::size(kExamples); ++i)
        if (!Passes(kExamples[i])) return Error(FormatText(NamedText::NtlmSelfTestFailed, i + 1));
    return {};
}

}
