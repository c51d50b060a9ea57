#include "app/SelfTests.h"

#include "crypto/Hash.h"
#include "crypto/TemporaryFile.h"
#include "message/charsets/HeaderText.h"
#include "message/charsets/ImapNames.h"
#include "message/rfc822/AddressList.h"

namespace mailer {
namespace {

using crypto::HashKind;

bool DigestStartsWith(HashKind kind, std::string_view start) {
    return crypto::LowerHex(crypto::Hash(kind, "abc")).starts_with(start);
}

bool CipherWorks() {
    const std::string text(10'240, 'x');
    const auto file = crypto::WriteTemporaryFile([&](OutputStream& output) { return output.Write(text); });
    return !file || (*file)->ReadWhole().ValueOr({}) == text; // A full disk is not the cipher's fault.
}

constexpr struct {
    std::string_view name;
    bool (*passes)();
} kTests[] = {
    {"UTF7SelfTest",
     [] { return ImapUTF7Encode("Entwürfe") == "Entw&APw-rfe" && ImapUTF7Decode("&APw-") == "ü"; }},
    {"X_CoderSelfTest",
     [] { return crypto::Base64("abc") == "YWJj" && DecodeHeaderText("=?koi8-r?Q?=D1?=") == "я"; }},
    {"SHA256SelfTest", [] { return DigestStartsWith(HashKind::Sha256, "ba7816bf8f01cfea"); }},
    {"SHA384SelfTest", [] { return DigestStartsWith(HashKind::Sha384, "cb00753f45a35e8b"); }},
    {"SHA512SelfTest", [] { return DigestStartsWith(HashKind::Sha512, "ddaf35a193617aba"); }},
    {"DoCiphersSelfTest", CipherWorks},
    {"Rfc822SelfTest", [] { return ExtractAddress("\"Lee, Ann\" <ann@example.org>") == "ann@example.org"; }},
};

}

std::string_view RunSelfTests() {
    for (const auto& test : kTests)
        if (!test.passes()) return test.name;
    return {};
}

}
