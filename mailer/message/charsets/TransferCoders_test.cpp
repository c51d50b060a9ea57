/*
 * Checks the transfer encodings in both directions, with tables of exact results and with
 * generated bytes of many lengths. Each table input is decoded whole and again in small pieces,
 * since a decoder has to carry its state across any cut. Generated data also goes through
 * DecodedInput with changing read sizes, to cover both its small and its large reads. The last
 * tests check the names and the strict coder for single lines.
 */
#include "message/charsets/TransferCoders.h"

#include <gtest/gtest.h>

#include "message/charsets/MimeCoder.h"

namespace mailer {
namespace {

constexpr auto kBase64 = TransferEncoding::Base64;
constexpr auto kQuoted = TransferEncoding::QuotedPrintable;
constexpr auto kUu = TransferEncoding::Uuencode;

// As 37 is odd, 256 bytes in a row include every value once. The second term shifts each following
// block, so byte 0 is 0 and byte 256 is 1, and swapped or repeated blocks are noticed.
std::string AllBytes(std::size_t count) {
    std::string bytes;
    for (std::size_t i = 0; i < count; ++i) bytes += static_cast<char>(i * 37 + i / 256);
    return bytes;
}

std::string DecodeInPieces(TransferEncoding encoding, std::string_view raw, std::size_t size) {
    const auto decoder = MakeTransferDecoder(encoding);
    std::string bytes;
    // Decode() needs space for the piece and kMargin more, so `size` may be at most 4096.
    char buffer[4096 + TransferDecoder::kMargin];
    for (; !raw.empty(); raw.remove_prefix(std::min(size, raw.size())))
        bytes.append(buffer, decoder->Decode(raw.substr(0, size), buffer));
    bytes.append(buffer, decoder->Finish(buffer));
    return bytes;
}

TEST(TransferCoders, DecodeWhatSendersWrite) {
    // After padding, "QUJD" is still read as data, but "epilogue" is kept as text although its
    // eight letters are all in the alphabet. In uuencode, "#" announces three bytes, and digits
    // missing from the line count as zero.
    const struct {
        TransferEncoding encoding;
        std::string_view raw, expected;
    } cases[] = {
        {kBase64, "QUJD\r\nREVG\r\n", "ABCDEF"},
        {kBase64, "QU JD\nR\n\nEV!G", "ABCDEF"}, // blanks, strays and groups across lines
        {kBase64, "QQ==\r\nQUJD\r\n", "AABC"},   // padded blocks in a row
        {kBase64, "QQ==QUJD", "AABC"},
        {kBase64, "QUJDRA", "ABCD"}, // no padding
        {kBase64, "QUJDRAE=\r\n\r\n", "ABCD\x01"},
        {kBase64, "QQ==\n\n-- \nlist@example.org\n", "A\n-- \nlist@example.org\n"}, // a list's trailer
        {kBase64, "QQ==\nSee you soon", "ASee you soon"},
        {kBase64, "QQ==\nepilogue\n", "Aepilogue\n"},
        {kQuoted, "a=3Db=\r\nc =\t \nd=\re", "a=bc de"},
        {kQuoted, "-- \r\nx\n", "-- \r\nx\n"},
        {kQuoted, "1=1, =zz, =4x =4", "1=1, =zz, =4x =4"}, // never encoded
        {kQuoted, "=c3=A4=", "ä"},
        {kUu, "text\nbegin 644 cat.txt\n#0V%T\n`\nend\nmore", "Cat"},
        {kUu, "#0V%T\r\n \r\n", "Cat"},                                 // no first line
        {kUu, "begin 644 x\n#0P\nend\n", std::string_view("C\0\0", 3)}, // blanks cut off at the end
        {TransferEncoding::EightBit, "=3D", "=3D"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(DecodeTransfer(c.encoding, c.raw), c.expected) << c.raw;
        // These sizes cut inside of escapes, CR LF pairs and groups of four digits.
        for (std::size_t size : {1, 2, 3, 5})
            EXPECT_EQ(DecodeInPieces(c.encoding, c.raw, size), c.expected) << c.raw;
    }
}

TEST(TransferCoders, GiveBackEveryByteInEveryLength) {
    // The sizes lie around the full lines: 54 bytes make 72 Base64 digits, and 45 bytes are the
    // usual uuencode line.
    for (TransferEncoding encoding : {kBase64, kQuoted, kUu})
        for (std::size_t size : {0, 1, 2, 44, 45, 46, 53, 54, 55, 162, 5000, 100'000}) {
            const std::string bytes = AllBytes(size);
            // Quoted-printable keeps line ends as data, so a final CR LF would come back as two
            // extra bytes.
            const std::string text =
                EncodeTransfer(encoding, bytes, {.finalLineEnd = false, .fileName = "x"});
            EXPECT_EQ(DecodeTransfer(encoding, text), bytes) << NameOf(encoding) << size;
            // In the last line npos + 2 wraps around to 1, so that line is shortened by one
            // character at a time until it is empty.
            for (std::string_view line = text; !line.empty();
                 line.remove_prefix(std::min(line.size(), line.find("\r\n") + 2)))
                ASSERT_LE(line.substr(0, line.find("\r\n")).size(), 76u);

            StringInput raw(text);
            DecodedInput decoded(encoding, raw); // in place, once the reads are large
            std::string read(70'000, '\0'), all;
            // The steps run 7, 36, 181, 906, 4531, 22656, 43281, 6406 and so on. The remainder
            // plus 1 is never 0 and never larger than the buffer, so a read of 0 bytes can only
            // mean the end.
            for (std::size_t step = 7;; step = step * 5 % read.size() + 1) {
                const auto got = decoded.Read(read.data(), step);
                ASSERT_TRUE(got);
                if (*got == 0) break;
                all.append(read, 0, *got);
            }
            EXPECT_EQ(all, bytes) << NameOf(encoding) << size;
        }
}

TEST(TransferCoders, WriteLinesThatSurviveTheWay) {
    const std::string x76(76, 'x');
    // "From " at the start of a line is broken up because mailbox files use it to separate
    // messages, and blanks at a line's end are encoded because they may be stripped on the way. A
    // line of 76 characters fits, but with one more, the "=" of the soft break takes the last
    // place and only 75 remain.
    const struct {
        TransferEncoding encoding;
        std::string bytes, expected;
    } cases[] = {
        {kBase64, std::string(55, 'A'), EncodeTransfer(kBase64, std::string(54, 'A')) + "QQ==\r\n"},
        {kBase64, "", ""},
        {kQuoted, "From me\r\nFrom =\t \r\n", "From=20me\r\nFrom=20=3D=09=20\r\n\r\n"},
        {kQuoted, "\r\na\rb\n", "=0D=0Aa=0D=62=0A\r\n"},
        {kQuoted, x76, x76 + "\r\n"},
        {kQuoted, x76 + "y", x76.substr(1) + "=\r\nxy\r\n"},
        {kQuoted, "end ", "end=20\r\n"},
        {kUu, "0123456789", "*,#$R,S0U-C<X.0``\r\n"},
    };
    for (const auto& c : cases) EXPECT_EQ(EncodeTransfer(c.encoding, c.bytes), c.expected);
    // The line break in the file name becomes "_", or it would end the "begin" line early.
    EXPECT_EQ(EncodeTransfer(kUu, "Cat", {.fileName = "cat\n.txt"}),
              "begin 644 cat_.txt\r\n#0V%T\r\n`\r\nend\r\n");
}

TEST(TransferCoders, KnowTheirNames) {
    EXPECT_EQ(TransferEncodingOf(" \"Base64\" (odd)"), kBase64);
    EXPECT_EQ(TransferEncodingOf("quoted-printable;"), kQuoted);
    EXPECT_EQ(TransferEncodingOf("x-nobody-knows"), TransferEncoding::EightBit);
    // Several names share one value, so this checks that the one chosen for writing is read back
    // as the same encoding.
    for (const auto& entry : kTransferEncodings)
        EXPECT_EQ(TransferEncodingOf(NameOf(entry.value)), entry.value);
}

TEST(MimeCoder, EncodesForProtocolsAndTellsForeignText) {
    // FB FF gives the digits 62, 63 and 60, and the first two show that this alphabet ends in
    // "+,".
    EXPECT_EQ(ImapNameCoder.EncodeString("\xFB\xFF"), "+,8=");
    EXPECT_EQ(ImapNameCoder.DecodeString("QU\r\nJD"), "ABC");
    // A blank is refused here, unlike in message bodies. ImapUTF7Decode relies on this to tell a
    // plain "&" from an encoded run.
    EXPECT_EQ(ImapNameCoder.DecodeString("QU JD"), std::nullopt);
    // 300 is a multiple of three, so no padding is written. UUCoder pads with its digit for zero,
    // which would come back as extra zero bytes.
    for (const TMimeCoder& coder : {ImapNameCoder, UUCoder})
        EXPECT_EQ(coder.DecodeString(coder.EncodeString(AllBytes(300))), AllBytes(300));
}

}
}
