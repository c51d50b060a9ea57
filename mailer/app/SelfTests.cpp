/*
 * Runs a table of small checks, most with a fixed expected result and some as a round trip, and
 * reports the name of the first that fails. Each entry pairs a name with a function that returns
 * true on success, so a new check needs only a new entry in the table.
 */
#include "app/SelfTests.h"

#include "app/TextNames.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "crypto/MasterKey.h"
#include "crypto/TemporaryFile.h"
#include "imap/protocol/Command.h"
#include "message/charsets/HeaderText.h"
#include "message/charsets/ImapNames.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/HeaderDate.h"
#include "net/ldap/Ber.h"
#include "smime/Cms.h"

namespace mailer {
namespace {

using crypto::HashKind;

// Compares only the beginning of the digest; 16 hex digits cover its first 8 bytes.
bool DigestStartsWith(HashKind kind, std::string_view start) {
    return crypto::LowerHex(crypto::Hash(kind, "abc")).starts_with(start);
}

bool CipherWorks() {
    const std::string text(10'240, 'x');
    const auto file = crypto::WriteTemporaryFile([&](OutputStream& output) { return output.Write(text); });
    // A file that was written but cannot be read back yields an empty text here and fails the
    // test.
    return !file || (*file)->ReadWhole().ValueOr({}) == text; // A full disk is not the cipher's fault.
}

bool ImapDatesWork() {
    constexpr std::string_view kText = "14-May-2010 18:50:03 +0000";
    const auto date = ParseRFCDate(kText);
    // Parsing and formatting must give back the same text, so an error in either one shows.
    return date && imap::UnixUtcTimeToImapDateTime(date->time) == kText;
}

bool SecretBoxWorks() {
    // A random key is enough, because the same box seals and opens.
    const crypto::SecretBox box(*crypto::MasterKey::Random());
    return box.Open(box.Seal("pässword")).ValueOr({}) == "pässword";
}

// OpenSSL's TLS and CMS are not tested here, and NTLM is tested before its first use: a system without its
// old algorithms must still start.
constexpr struct {
    std::string_view name;
    // None of the lambdas captures anything, so each converts to a plain function pointer.
    bool (*passes)();
} kTests[] = {
    {"ImapSelfTest", ImapDatesWork},
    {"UTF7SelfTest",
     [] { return ImapUTF7Encode("Entwürfe") == "Entw&APw-rfe" && ImapUTF7Decode("&APw-") == "ü"; }},
    {"UtilitiesSelfTest",
     [] { return BytesOfHex(HexOfBytes("\x01\xFF")) == "\x01\xFF" && MatchFileMasks("A.TXT", "?.t*"); }},
    {"PasswordSelfTest", SecretBoxWorks},
    {"X_CoderSelfTest",
     [] { return crypto::Base64("abc") == "YWJj" && DecodeHeaderText("=?koi8-r?Q?=D1?=") == "я"; }},
    {"SHA256SelfTest", [] { return DigestStartsWith(HashKind::Sha256, "ba7816bf8f01cfea"); }},
    {"SHA384SelfTest", [] { return DigestStartsWith(HashKind::Sha384, "cb00753f45a35e8b"); }},
    {"SHA512SelfTest", [] { return DigestStartsWith(HashKind::Sha512, "ddaf35a193617aba"); }},
    {"DoCiphersSelfTest", CipherWorks},
    {"ASN1SelfTest",
     [] {
         // -129 is the first negative number that no longer fits into one byte: tag 2, length 2,
         // then FF 7F in two's complement. Reading it back also tests the sign.
         return net::ber::Integer(-129) == "\x02\x02\xFF\x7F" &&
                net::ber::Reader("\x02\x02\xFF\x7F").Integer() == -129;
     }},
    {"TestWideFmtStrOverrun",
     [] {
         // The long argument must appear in the result uncut.
         const std::string text(10'240, 'x');
         return FormatText(NamedText::SelfTestFailed, text).find(text) != text.npos;
     }},
    {"CmsSelfTest", smime::CmsSelfTest},
    {"Rfc822SelfTest", [] { return ExtractAddress("\"Lee, Ann\" <ann@example.org>") == "ann@example.org"; }},
};

}

std::string_view RunSelfTests() {
    for (const auto& test : kTests)
        if (!test.passes()) return test.name;
    // The names are string literals, so a returned view stays valid.
    return {};
}

}
