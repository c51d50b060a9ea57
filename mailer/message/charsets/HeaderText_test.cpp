/*
 * Checks the decoding and encoding of header texts and parameters, mostly with tables of inputs
 * and exact results. Decoding has to be tolerant: damaged, unlabelled or badly cut input must
 * still give readable text. Encoding has to produce words that fit their lines; long texts are
 * encoded, taken apart again and decoded to see that nothing is lost.
 */
#include "message/charsets/HeaderText.h"

#include <gtest/gtest.h>

#include "core/Unicode.h"

namespace mailer {
namespace {

TEST(HeaderText, ReadsWhatSendersWrite) {
    // Neighbouring words of one charset are joined as bits and bytes before the charset is
    // applied. "w" and "6Q" hold 6 and 12 bits that only together give C3 A4, or "ä". "YWI" and
    // "Y2Q" hold two whole bytes each, and their 2 spare bits must not run into the next word.
    const struct {
        std::string_view raw;
        const char* expected;
        // A Phrase is a display name in front of an address. A comma that appears by decoding, as
        // in "Müller, J", must be quoted, or it would separate two addresses.
        HeaderUse use = HeaderUse::Text;
    } cases[] = {
        {"=?iso-8859-1?Q?a=E9?= =?iso-8859-1?Q?b?= c", "aéb c"},
        {"=?utf-8?B?w6Q=?=\r\n\t=?UTF-8*de?b?w7Y=?=", "äö"},
        {"=?utf-8?B?w?= =?utf-8?B?6Q=?=", "ä"},      // cut inside of a group
        {"=?utf-8?B?YWI?= =?utf-8?B?Y2Q?=", "abcd"}, // each word without its padding
        {"=?utf-8?Q?=E2=82?= =?utf-8?Q?=AC?=", "€"}, // cut inside of a character
        {"=?gb2312?Q?=D6?= =?utf-8?Q?x?=", "\uFFFDx"},
        {"folded\r\n  line\n\tend", "folded line end"},
        {"=?utf-8?Q?open", "open"},
        {"=?x-none?B?QUJD?=", "ABC"},
        {"Was =? das =?? ", "Was =? das =??"},
        {"Gr\xC3\xBC\xC3\x9F"
         "e",
         "Grüße"}, // raw UTF-8
        {"Gr\xFC\xDF"
         "e =?utf-8?Q?=C3=A4?=",
         "Grüße ä"}, // raw 8-bit text beside a word
        {"\x1B$B%F%9%H\x1B(B", "テスト"},
        {"=?utf-8?Q?a=0D=0AX-Evil:_b=00?=", "a  X-Evil: b"},
        {"=?utf-8?Q?=E2=80=AE=3Cmoc=2Eknab=40ssob=3E?= <a@x>", "<moc.knab@ssob> <a@x>"},
        {"=?utf-8?Q?M=C3=BCller,_J?= <j@x.y>", "\"Müller, J\" <j@x.y>", HeaderUse::Phrase},
        {"\"=?utf-8?Q?M=C3=BCller,_=22J=22?=\" <j@x.y>", "\"Müller, \\\"J\\\"\" <j@x.y>", HeaderUse::Phrase},
    };
    // Without a fallback charset, raw 8-bit text has to be recognised by its bytes: C3 BC is valid
    // UTF-8 for "ü", while FC is not and is read as a legacy "ü".
    for (const auto& c : cases) EXPECT_EQ(DecodeHeaderText(c.raw, nullptr, c.use), c.expected) << c.raw;
    EXPECT_EQ(DecodeHeaderText("\xD4\xC5\xD3\xD4", FindCharset("koi8-r")), "тест");
    // "AA0ACg" holds the units 000D and 000A, so this line break appears only after the charset is
    // decoded. Each of the two becomes a blank.
    EXPECT_EQ(DecodeHeaderText("\xE4+AA0ACg-x", FindCharset("utf-7")), "\uFFFD  x"); // no line of its own
}

TEST(HeaderText, WritesWordsThatEveryReaderJoins) {
    const struct {
        const char *text, *charset;
        HeaderEncodeOptions options;
        const char* expected;
    } cases[] = {
        {"plain text", "utf-8", {}, "plain text"},
        {"Grüße", "iso-8859-1", {}, "=?iso-8859-1?Q?Gr=FC=DFe?="},
        {"Grüße an alle", "iso-8859-1", {}, "=?iso-8859-1?Q?Gr=FC=DFe_an_alle?="},
        {"Grüße", "iso-8859-1", {.mode = HeaderEncoding::BWords}, "=?iso-8859-1?B?R3L832U=?="},
        {"中文", "gb2312", {.mode = HeaderEncoding::QWords}, "=?gb2312?Q?=D6=D0=CE=C4?="},
        {"镕", "gb2312", {.mode = HeaderEncoding::QWords}, "=?utf-8?Q?=E9=95=95?="}, // only in GBK
        {"Привет", "iso-8859-1", {}, "=?utf-8?B?0J/RgNC40LLQtdGC?="},
        {"ä=?", "iso-8859-1", {.mode = HeaderEncoding::MarkedWords}, "=?iso-8859-1?Q?\xE4=3D=3F?="},
        {"a\r\nBcc: x@y.z", "utf-8", {.mode = HeaderEncoding::Plain}, "a  Bcc: x@y.z"},
        {"a\r\nBcc: ä", "utf-8", {.mode = HeaderEncoding::Plain}, "a  Bcc: ä"},
        {"=?utf-8?Q?x?=", "utf-8", {}, "=?utf-8?B?PT91dGYtOD9RP3g/PQ==?="},
        {"Zoë (M.)",
         "utf-8",
         {.mode = HeaderEncoding::QWords, .use = HeaderUse::Phrase},
         "=?utf-8?Q?Zo=C3=AB_=28M=2E=29?="},
        {"ä", "utf-16", {}, "=?utf-8?Q?=C3=A4?="}, // its bytes would hold NULs
    };
    // The label in the result can differ from the requested charset: "Привет" does not fit into
    // iso-8859-1 and is written as utf-8. Text that already looks like an encoded word is encoded
    // once more, so that readers show it literally.
    for (const auto& c : cases)
        EXPECT_EQ(EncodeHeaderText(c.text, CharsetOf(c.charset), c.options), c.expected) << c.text;
}

TEST(HeaderText, CutsOnlyBetweenCharacters) {
    std::string text;
    for (int i = 0; i < 40; ++i) text += "a😀日本 ";
    text += "end";
    for (const char* charset : {"utf-8", "iso-2022-jp", "gb18030"})
        for (HeaderEncoding mode :
             {HeaderEncoding::Automatic, HeaderEncoding::QWords, HeaderEncoding::BWords}) {
            const std::string line = EncodeHeaderText(text, CharsetOf(charset), {.mode = mode, .column = 9});
            EXPECT_EQ(DecodeHeaderText(line), text) << line;
            std::size_t column = 9;
            // The first line starts at column 9 and so has room for 67 characters. Later lines
            // start at column 1, since the blank after CR LF is removed here but still counts. On
            // the last line find() returns npos, which min() turns into the remaining length.
            for (std::string_view rest = line; !rest.empty();) {
                const std::size_t size = std::min(rest.find("\r\n "), rest.size());
                ASSERT_LE(column + size, 76u) << line;
                // Each line is decoded alone, so a character cut in two would show up as U+FFFD.
                EXPECT_EQ(DecodeHeaderText(rest.substr(0, size)).find("\uFFFD"), std::string::npos);
                rest.remove_prefix(std::min(size + 3, rest.size()));
                column = 1;
            }
        }
}

TEST(HeaderText, ReadsAndWritesParameters) {
    // In the case with five pieces, the order by number is 0, 1, 2, 9, 10, and the gap does no
    // harm. "ä" is split between pieces 1 and 2, so the bytes must be joined before they are
    // converted. "%2" stays as it is because piece 9 is not extended.
    const struct {
        std::vector<ParameterPiece> pieces;
        const char* expected;
    } cases[] = {
        {{{0, false, "plain.txt"}}, "plain.txt"},
        {{{0, false, "=?utf-8?Q?=C3=A4?="}}, "ä"},
        {{{0, true, "iso-8859-1'de'%E4%20b"}}, "ä b"},
        {{{10, false, "l"}, {2, true, "%A4"}, {0, true, "utf-8''a"}, {1, true, "%C3"}, {9, false, "%2"}},
         "aä%2l"},
        {{{0, true, "%C3%A4"}}, "ä"},
    };
    for (const auto& c : cases) EXPECT_EQ(DecodeParameter(c.pieces), c.expected);

    const ParameterName name = SplitParameterName("filename*12*");
    EXPECT_EQ(name.name, "filename");
    EXPECT_EQ(name.piece, 12u);
    EXPECT_TRUE(name.extended);
    // What follows the asterisk is no number, so it belongs to the name.
    EXPECT_EQ(SplitParameterName("a*b").name, "a*b");

    EXPECT_EQ(EncodeParameter("filename", "a \"b\".txt"), ";\r\n filename=\"a \\\"b\\\".txt\"");
    // The apostrophe becomes %27, as plain ones separate charset, language and value. The second
    // parameter repeats the name for readers that know only encoded words.
    EXPECT_EQ(EncodeParameter("name", "ä'.txt"),
              ";\r\n name*=utf-8''%C3%A4%27.txt;\r\n name=\"=?utf-8?B?w6QnLnR4dA==?=\"");
    // These 60 characters take 180 bytes, or 540 characters as %XX, so they must be split over
    // several pieces.
    std::string longName;
    for (int i = 0; i < 30; ++i) longName += "日本";
    const std::string parameter = EncodeParameter("filename", longName);
    std::vector<ParameterPiece> pieces;
    // The search starts at "*0*=" and moves on by 2 to its "*=", where all later matches begin.
    // Pieces are numbered as they are found, which works only if they are written in order. They
    // point into `parameter`, which must outlive them.
    for (std::size_t at = parameter.find("*0*="); at != std::string::npos;
         at = parameter.find("*=", at + 3)) {
        at += pieces.empty() ? 2 : 0;
        pieces.push_back({static_cast<std::uint32_t>(pieces.size()), true,
                          std::string_view(parameter).substr(at + 2, parameter.find(';', at) - at - 2)});
    }
    EXPECT_GT(pieces.size(), 2u);
    EXPECT_EQ(DecodeParameter(pieces), longName);
}

}
}
