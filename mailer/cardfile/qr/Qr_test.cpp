#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>

#include "cardfile/qr/Codewords.h"
#include "cardfile/qr/Payloads.h"
#include "support/TestData.h"

namespace mailer::qr {
namespace {

TEST(QrCode, HasTheCodewordsOfTheStandardsExample) {
    EXPECT_EQ(MakeCodewords("01234567", 1, ErrorCorrectLevel::M),
              (std::vector<std::uint8_t>{0x10, 0x20, 0x0C, 0x56, 0x61, 0x80, 0xEC, 0x11, 0xEC,
                                         0x11, 0xEC, 0x11, 0xEC, 0x11, 0xEC, 0x11, 0xA5, 0x24,
                                         0xD4, 0xC1, 0xED, 0x36, 0xC7, 0x87, 0x2C, 0x55}));
}

TEST(QrCode, TakesTheSmallestVersion) {
    const std::tuple<std::size_t, char, int> cases[] = {
        {0, '1', 1},  {41, '1', 1},    {42, '1', 2}, {7089, '1', 40}, {7090, '1', 0},  {25, 'A', 1},
        {26, 'A', 2}, {4296, 'A', 40}, {17, 'a', 1}, {18, 'a', 2},    {2953, 'a', 40}, {2954, 'a', 0}};
    for (const auto& [length, character, version] : cases) {
        const Result<TQRCode> code = CreateQRCode(std::string(length, character));
        EXPECT_EQ(code ? code->GetTypeNumber() : 0, version) << length << character;
    }
    EXPECT_EQ(CreateQRCode("")->ToBitmap(4).side, 29);
}

// Writes the code as a PGM picture with three pixels for each module.
void WritePicture(const TQRCode& code, const std::filesystem::path& file) {
    const QrBitmap bitmap = code.ToBitmap(TQRCode::kQuietZone);
    std::ofstream out(file, std::ios::binary);
    out << "P5 " << 3 * bitmap.side << ' ' << 3 * bitmap.side << " 255\n";
    for (int y = 0; y < 3 * bitmap.side; ++y)
        for (int x = 0; x < 3 * bitmap.side; ++x) out.put(bitmap.grey[y / 3 * bitmap.side + x / 3]);
}

TEST(QrCode, AScannerReadsEveryVersionLevelAndMode) {
    using enum ErrorCorrectLevel;
    const TestFolder folder;
    std::string expected;
    int number = 100;
    for (const ErrorCorrectLevel level : {L, M, Q, H}) {
        std::size_t length = 1;
        const std::string_view piece = level == M ? "1234567" : level == Q ? "AB $%*+-./:9" : "Grüße; ";
        std::string text;
        for (int version = 1; version <= TQRCode::kMaxVersion; ++version) {
            for (text = ""; text.size() < length;) text += piece;
            while (MakeCodewords(text + std::string(piece), version, level)) text += piece;
            if (!MakeCodewords(text, version, level)) text = "x";
            length = text.size();
            WritePicture(TQRCode(version, level, *MakeCodewords(text, version, level)),
                         folder / (std::to_string(++number) + ".pgm"));
            expected += text;
        }
    }
    FILE* scanner = popen(
        ("zbarimg -q --raw --nodbus -Sdisable -Sqrcode.enable -Sbinary '" + (folder / "").string() + "'*.pgm")
            .c_str(),
        "r");
    std::string read;
    for (int c; (c = std::fgetc(scanner)) != EOF;)
        if (c != '\n') read += static_cast<char>(c);
    EXPECT_EQ(pclose(scanner), 0);
    EXPECT_TRUE(read == expected) << read.size() << " of " << expected.size();
}

TEST(Payloads, EscapeWhatWouldEndAField) {
    using enum PayloadKind;
    EXPECT_EQ(BuildPayload(Wifi, {.ssid = "My,Net", .password = R"(a;b\c:d"e)", .networkType = "WPA"}),
              R"(WIFI:S:My\,Net;T:WPA;P:a\;b\\c\:d\"e;;)");
    EXPECT_EQ(BuildPayload(Phone, {.phone = " +49 (30) 12-34 home"}), "TEL:+49301234");
    EXPECT_EQ(BuildPayload(Bookmark, {.url = "http://a.de", .title = "a;b"}),
              R"(MEBKM:TITLE:a\;b;URL:http\://a.de;;)");
    EXPECT_EQ(BuildPayload(MailMessage, {.text = "c", .email = "a@b.de", .subject = "Re: x"}),
              R"(MATMSG:TO:a@b.de;SUB:Re\: x;BODY:c;;)");
    EXPECT_EQ(BuildPayload(MeCard, {.firstName = "Ann", .lastName = "O,Neil", .city = "Rome"}),
              R"(MECARD:N:O\,Neil,Ann;TEL-AV:;TEL:;EMAIL:;URL:;NOTE:;BDAY:;ADR:,,,,Rome,,;;)");
    EXPECT_EQ(BuildPayload(VCard, {.firstName = "Ann", .organisation = "A;B\nC"}),
              "BEGIN:VCARD\r\nVERSION:3.0\r\nN:;Ann\r\nFN:Ann\r\nTEL:\r\nEMAIL:\r\nORG:A\\;B\\nC\r\nURL:"
              "\r\nEND:VCARD");
}

TEST(Recognisers, TellPhoneNumbersLinksAndAddresses) {
    for (const char* text : {"8-123", "8-123-456-7890", "(123)123-456-7", "81234567890", "812.345.67.890",
                             " +7 (123) 456-78-90 ", "+123456789012", "+1234"})
        EXPECT_TRUE(IsPhoneText(text)) << text;
    for (const char* text :
         {"", "8-12", "(123)123-456--7", "1234567890-1234567890", "812.345.67-890", "+7  123 456",
          "+7 )123( 456", "+7 () 123456", "(1234", "1+234", "+1-2-3", "call 12345", "12345x"})
        EXPECT_FALSE(IsPhoneText(text)) << text;

    EXPECT_TRUE(IsURLText(" example.org "));
    EXPECT_TRUE(IsURLText("https://u:p@example.org:8080/a/b?c=d"));
    EXPECT_FALSE(IsURLText("250.1.2.3"));
    EXPECT_FALSE(IsURLText("two words.org"));
    std::string hostile = "example.org";
    for (int i = 0; i < 500; ++i) hostile += "/aa";
    EXPECT_FALSE(IsURLText(hostile + " x x"));

    EXPECT_TRUE(IsEmailText("ann+x@example.org\n"));
    EXPECT_FALSE(IsEmailText("Ann <ann@example.org>"));
}

}
}
