/*
 * Checks decoding, encoding and the detection of script addresses through the public functions,
 * mostly with tables of inputs and expected results.
 */
#include "html/parser/Entities.h"

#include <gtest/gtest.h>

namespace mailer::html {
namespace {

TEST(Entities, DecodesReferencesAndLeavesEverythingElse) {
    // The last row must come back unchanged: it holds unknown names, numbers without digits, names
    // before "=" and "&lang", which is outside Latin-1 and has no ";".
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"&lt;&Aacute;&aacute;&sigmaf;&notin;&thetasym;&apos;", "<Ááς∉ϑ'"},
        {"&#65;&#x42&#X43;&x44;&#150;&#0;", "ABCD–"},
        {"&#128512;&#x1F600;&#55357;&#56832;&#xD83D;&#xDE00;", "😀😀😀😀"},
        {"&#55357;x&#99999999999999;", "\uFFFDx\uFFFD"},
        {"&amp;lt; &amp &nbspx", "&lt; & \u00A0x"},
        {"R&D; AT&T &# &#x; &x1=2 &copy=2 &lang &", "R&D; AT&T &# &#x; &x1=2 &copy=2 &lang &"},
    };
    for (const auto& [html, text] : cases) EXPECT_EQ(DecodeEntities(html), text);
    // Strict mode demands the ";" for names but not for numbers.
    EXPECT_EQ(DecodeEntities("&amp &amp; &#65", true), "&amp & A");
    EXPECT_EQ(DecodeAttributeValue("?a&region&amp;b"), "?a&region&b");
}

TEST(Entities, EncodesOneReferenceForEachCharacter) {
    EXPECT_EQ(EncodeEntities("a<\"€ж😀"), "a&lt;&quot;&euro;&#1078;&#128512;");
    // Also covers the no-break space, which becomes a plain space when it stands alone.
    EXPECT_EQ(HtmlEscape("a   b\u00A0&"), "a &nbsp; b &amp;");
    EXPECT_EQ(HtmlEscape(" ", true), "&nbsp;");
}

// The addresses with mixed case and a tab inside the scheme must be recognised too.
TEST(Entities, RecognisesScriptAddresses) {
    for (const char* address :
         {"javascript:x", " Java\tScript:x", "vbscript:x", "data:text/html,x", "data:image/svg+xml,"})
        EXPECT_TRUE(IsScriptAddress(address)) << address;
    for (const char* address : {"https://a/javascript:", "cid:1", "data:image/png;base64,"})
        EXPECT_FALSE(IsScriptAddress(address)) << address;
}

}
}
