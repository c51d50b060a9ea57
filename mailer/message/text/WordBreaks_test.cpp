#include "message/text/WordBreaks.h"

#include <gtest/gtest.h>

#include "message/text/Links.h"

namespace mailer {
namespace {

using Texts = std::vector<std::string>;

TEST(WordBreaks, FindsTheSameWordsInBothDirections) {
    const std::pair<std::string, Texts> cases[] = {
        {" don't stop' now", {"don't", "stop", "now"}},
        {" pi is 3.14.", {"pi", "is", "3.14"}},
        {" ann@example.org", {"ann", "example", "org"}},
        {" コンピュータゲーム x_y", {"コンピュータゲーム", "x_y"}},
        {" 𝒜𝒷c e\u0301a 👨‍👩‍👧 z", {"𝒜𝒷c", "e\u0301a", "👨‍👩‍👧", "z"}},
        {" ... ", {}},
    };
    for (const auto& [text, expected] : cases) {
        Texts forward, backward;
        const std::u16string wide = Utf16Of(text);
        for (auto word = NextWordStart(wide, 0); word; word = NextWordStart(wide, word->begin))
            forward.push_back(Utf8Of(wide.substr(word->begin, word->end - word->begin)));
        for (auto word = PrevWordStart(wide, wide.size()); word; word = PrevWordStart(wide, word->begin))
            backward.insert(backward.begin(), Utf8Of(wide.substr(word->begin, word->end - word->begin)));
        EXPECT_EQ(forward, expected);
        EXPECT_EQ(backward, expected);
    }
}

TEST(WordBreaks, EndsOfWordsSeparatorsAndClusters) {
    EXPECT_EQ(WordEnd(u"a  b", 1), 3u);
    EXPECT_EQ(WordEnd(u"one two", 1), 3u);
    EXPECT_EQ(WordEnd(u"one", 9), 3u);
    EXPECT_EQ(NextGrapheme(u"🇩🇪🇫🇷", 0), 4u);
    EXPECT_EQ(PreviousGrapheme(u"ae\u0301", 3), 1u);
}

TEST(Links, AreFoundWithoutThePunctuationAroundThem) {
    const std::pair<std::string, Texts> cases[] = {
        {"See https://x.org/a_(b), or (www.y.org/c).", {"https://x.org/a_(b)", "www.y.org/c"}},
        {"<ann.o'neil@x.org>, 'bob@почта.рф'.", {"ann.o'neil@x.org", "bob@почта.рф"}},
        {"«http://x.org/я» mailto:a@b.c?subject=x", {"http://x.org/я", "mailto:a@b.c?subject=x"}},
        {"http://user@x.org/。next", {"http://user@x.org/"}},
        {"@ann, a@b, http:// and www.", {}},
    };
    for (const auto& [line, expected] : cases) {
        Texts found;
        for (const TextRange link : FindLinks(line))
            found.push_back(line.substr(link.begin, link.end - link.begin));
        EXPECT_EQ(found, expected);
    }
    EXPECT_EQ(FindLinks(u"a@b.c> я@b.c", 7), (std::vector<TextRange>{{7, 12}}));
}

}
}
