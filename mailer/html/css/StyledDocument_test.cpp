/*
 * Feeds small HTML documents to StyledDocument and checks the tree and the computed styles that
 * come out. Page parses a whole document in its constructor, and Around leads from a text run to
 * the element that holds it, so a test marks the element it asks about with a text, mostly "x".
 * The test of a late BODY calls Feed itself, because it looks at the tree between two slices. Many
 * snippets leave tags open and rely on Finish to close them.
 */
#include "html/css/StyledDocument.h"

#include <gtest/gtest.h>

#include "html/css/StyleSheet.h"

namespace mailer::html {
namespace {

constexpr Color kRed = MakeColor(255, 0, 0);
constexpr Color kBlue = MakeColor(0, 0, 255);

// Searches depth first and compares the whole run, so the first of several equal runs wins. A null
// result is what the tests for hidden content look for.
const TCssTag* FindRun(const TCssTag& element, std::string_view text) {
    if (element.tag == Tag::Text && element.Text() == text) return &element;
    for (const TCssTag* child : element.children)
        if (const TCssTag* run = FindRun(*child, text)) return run;
    return nullptr;
}

// The elements belong to the document, so a reference taken from a temporary Page lasts until the
// end of the full expression. Tests that look at several elements keep a named Page.
struct Page : StyledDocument {
    explicit Page(std::string_view html, std::string_view defaults = {}) : StyledDocument(defaults) {
        Feed(html);
        Finish();
    }
    // Returns the element around the text.
    const TCssTag& Around(std::string_view text = "x") const {
        const TCssTag* run = FindRun(Body(), text);
        // An exception fails just this test and names the text, where using a null pointer could
        // end the whole program.
        if (!run) throw std::runtime_error("no such text: " + std::string(text));
        return *run->parent;
    }
};

TEST(Cascade, MatchesSelectors) {
    const std::string html =
        "<div id=top class='a  wide'><ul><li class=b lang=en-US><b>1</b> <i class='xabc c' "
        "title=''>x</i></ul></div>";
    const auto matches = [&](const std::string& selector) {
        return Page("<style>" + selector + "{float:left}</style>" + html).Around().boxStyle->floatSide ==
               Float::Left;
    };
    // At-rules must be skipped up to their own end: the ';' inside the quotes does not end
    // @import, and the inner braces do not end @media. In a list, a selector that cannot match
    // leaves the others in force.
    for (const char* selector :
         {"I", "*", ".c", "i.C.xabc", ".a .c", "#top .b>i", "html body div i", "b + i", "h1, i",
          "p::after, i", "[class~=c]", "[lang|='en'] i", "/* } */ i", "<!-- i", "div[class*=\"wid\"] *",
          "@import 'a;b'; i", "@media x{a{b:c} b{c:d}} i"})
        EXPECT_TRUE(matches(selector)) << selector;
    // ".abc" is just a part of the word "xabc", "[title]" fails because the attribute is empty,
    // and the unclosed @media block swallows the rule for I.
    for (const char* selector : {"li", ".abc", ".a.c", ".c .xabc", "div > i", "i + i", "i:hover", "[title]",
                                 ":link", "i::before", "section i", "b ~ i", "i:not(.z)", "o\\:p", "> i", "",
                                 "@media (prefers-color-scheme: dark){p{color:red} i"})
        EXPECT_FALSE(matches(selector)) << selector;
}

TEST(Cascade, TheBackgroundAttributeIsAColorOrAPicture) {
    EXPECT_EQ(Page("<body background=red>").Body().boxStyle->background, Background{.color = kRed});
    // The value must be a colour as a whole. This one begins with a colour name but is taken as an
    // address, blank included.
    EXPECT_EQ(Page("<body background='red sky.gif'>").Body().boxStyle->background.image, "red sky.gif");
}

TEST(Cascade, JoinsTheLinesOfNestedElements) {
    using enum TextDecoration;
    // U around S gives the one value UnderThrough. The words "dotted" and "#123" are skipped, and
    // "none" on the inner link removes the line of the outer U.
    const std::pair<const char*, TextDecoration> cases[] = {
        {"<u><s>x", UnderThrough},
        {"<del><a href=a>x", UnderThrough},
        {"<p style='text-decoration: line-through underline'>x", UnderThrough},
        {"<p style='text-decoration: underline dotted #123'>x", Underline},
        {"<u><a href=a style='text-decoration: none'>x", None},
    };
    for (const auto& [html, decoration] : cases)
        EXPECT_EQ(Page(html).Around().textStyle->decoration, decoration) << html;
}

TEST(Cascade, ChoosesTheWinningColor) {
    // A FONT COLOR attribute beats even an #id rule. Of two equally specific rules the later wins,
    // whatever the order in CLASS. An invalid value leaves the earlier valid one in force. An
    // important rule beats a plain STYLE attribute but loses to an important one.
    for (const char* html : {
             "<style>font{color:green}</style><font style='color:red' color=blue>x",
             "<style>#a{color:green}</style><font id=a color=red>x",
             "<style>p{color:blue;color:red;color:nonsense;unknown:1}</style><p>x",
             "<style>.b{color:blue}.a{color:red}</style><p class='a b'>x",
             "<style>#i{color:red}p.a.b{color:blue}</style><p id=i class='a b'>x",
             "<style>p{color:red ! IMPORTANT;color:blue}</style><p style='color:blue'>x",
             "<style>#a{color:blue!important}</style><p id=a style='color:red!important'>x",
             "<style>p{color:red}</style><style media=print>p{color:blue}</style><p>x",
             "<style>p{background:url(data:a;b/*);color:red}</style><p>x",
             "<style>p{font-family:'A;\ncolor:blue}\np{color:red}</style><p>x",
             "<style>*{color:blue}p{color:red}</style><p>x",
             "<style>body{color:red}</style>x",
             "<p style=\"font-family:&quot;A;B&quot;;/* c */color:red\">x",
             "<p style='{color:red}'>x",
             "<font color=red><b><a href=y>x",
             "<div style='color:red'><a name=n>x",
             "<a href=y link=red>x",
             "<p>x</p><body text=red>",
             "<table><tr style='color:red'><td>x",
         })
        EXPECT_EQ(Page(html).Around().textStyle->color, kRed) << html;
    // A link takes its own colour over one inherited from a DIV, and H1 inherits it from the link.
    // In the list above, the red of FONT does reach through a link.
    EXPECT_EQ(Page("<div style='color:red'><a href=y><h1>x").Around().textStyle->color, kBlue);
    // Origin counts before specificity: "*" in the document beats "p.a" in the default sheet.
    EXPECT_EQ(Page("<style>*{color:red}</style><p class=a>x", "p.a{color:blue}").Around().textStyle->color,
              kRed);
    EXPECT_EQ(Page("<p>x", "body{color:blue}").Around().textStyle->color, kBlue);

    // Twenty sheets say blue, and the twenty-first, inside the DIV, says red with the same
    // selector. It must still count, and win as the last.
    std::string manySheets;
    for (int i = 0; i < 20; ++i) manySheets += "<style>b{color:blue}</style>";
    EXPECT_EQ(Page(manySheets + "<div><style>b{color:red}</style><b>x").Around().textStyle->color, kRed);
}

TEST(Cascade, LeavesHiddenSubtreesOut) {
    // If the @media block counted, .h would be shown again and .v would be hidden. The inner B
    // cannot undo the "display: none" of its ancestor.
    const Page page(
        "<style>.h{display:none!important}@media x{.h{display:block!important}.v{display:none}}</style>"
        "<div class=h><p>1<br><b style='display:block'>2</b></p></div>"
        "<img style='DISPLAY: None'><a class=v style='display:block'>x</a>");
    // ASSERT stops the test on a wrong count, before the next line indexes the list.
    ASSERT_EQ(page.Body().children.size(), 1u);
    EXPECT_EQ(page.Body().children[0], &page.Around());
    EXPECT_EQ(page.Around().kind, DisplayKind::Block);

    // Visibility works on single elements: the DIV loses its text, picture and border, yet its
    // visible B stays. On BODY it hides nothing. HIDDEN works with an empty value too, but a
    // display rule overrides it.
    const Page partly(
        "<body style='visibility:hidden'><style>.shown{display:block}</style><p hidden=''>1</p>"
        "<div style='visibility:hidden;border:1px solid'>2<img><b style='visibility:visible'>x</b></div>"
        "<p class=shown hidden>3</p>4");
    EXPECT_FALSE(FindRun(partly.Body(), "1"));
    EXPECT_FALSE(FindRun(partly.Body(), "2"));
    EXPECT_EQ(partly.Around().parent->children.size(), 1u);
    EXPECT_EQ(partly.Around().parent->boxStyle->borderWidth.top, 0);
    EXPECT_TRUE(FindRun(partly.Body(), "3"));
    EXPECT_TRUE(FindRun(partly.Body(), "4"));
}

TEST(Cascade, ComputesTextStyles) {
    // Text starts at 18 pixels. Without a DOCTYPE a table starts again at 13, while under the
    // plain HTML one it inherits the 12. "12pt" in FONT SIZE ends at the largest step, 48, and
    // "+1" goes from 18 to 24. The 50% of 20 is taken once, at I, and B inherits the 10.
    const std::pair<const char*, int> sizes[] = {
        {"x", 18},
        {"<table><td>x", 13},
        {"<font size=3>x", 16},
        {"<font size=0>x", 10},
        {"<font size=12pt>x", 48},
        {"<font size='+1'>x", 24},
        {"<h1><sup>x", 32},
        {"<p style='font-size:20px'><i style='font-size:50%'><b>x", 10},
        {"<span style='font-size:12px'><b style='font-size:1em'>x", 12},
        {"<!DOCTYPE html><div style='font-size:12px'><table><td>x", 12},
        {"<!DOCTYPE HTML PUBLIC '-//W3C//DTD HTML 4.01 Transitional//EN'><big><table><td>x", 13},
    };
    for (const auto& [html, size] : sizes) EXPECT_EQ(Page(html).Around().textStyle->fontSize, size) << html;

    const Page page(
        "<p style='font:normal normal 700 12px/1.5 \"No Such\", serif;background:blue;white-space:pre-wrap'>"
        "1<b style='background-color:red;font:revert-layer'><span>x</span></b><span>2</span>");
    const TTextStyleInfo& style = *page.Around().textStyle;
    EXPECT_EQ(SplitFontFamilies(style.fontFamily), (std::vector<std::string>{"No Such", "serif"}));
    EXPECT_EQ(style.fontSize, 12);
    EXPECT_EQ(style.whiteSpace, WhiteSpace::PreWrap);
    EXPECT_EQ(style.background, kRed);
    EXPECT_EQ(page.Around("1").textStyle->fontWeight, 700);
    EXPECT_EQ(page.Around("1").textStyle->background, kTransparent);
    // The second SPAN changes nothing, so it shares the style object of P; pointers can be
    // compared.
    EXPECT_EQ(page.Around("1").textStyle, page.Around("2").textStyle);
    EXPECT_NE(page.Around("1").textStyle->id, style.id);
}

TEST(Cascade, ComputesBoxStyles) {
    const std::string address = "http://a/" + std::string(600, 'b');
    const Page page(
        "<div style='margin:1px 2px 3px;padding:1em 0;width:50%;height:1in;border:2px solid rgb(255, 0, 0);"
        "border-left:none;background:top right no-repeat url(\"" +
        address + "\") blue'>x");
    const TBoxStyleInfo& box = *page.Around().boxStyle;
    // Sides run top, right, bottom, left. The missing left margin copies the right one, and 1em of
    // padding is the font size, 18.
    EXPECT_EQ(box.margin, (Sides<int>{1, 2, 3, 2}));
    EXPECT_EQ(box.padding, (Sides<int>{18, 0, 18, 0}));
    EXPECT_EQ(box.borderWidth, (Sides<int>{2, 2, 2, 0}));
    EXPECT_EQ(box.borderColor.bottom, kRed);
    EXPECT_EQ(box.width, (Length{Unit::Percent, 50}));
    EXPECT_EQ(box.height, (Length{Unit::Px, 96}));
    EXPECT_EQ(
        box.background,
        (Background{kBlue, address, BackgroundRepeat::NoRepeat, false, {Unit::Percent, 100}, {Unit::Px, 0}}));
}

TEST(Cascade, AppliesAttributes) {
    Page page(
        "<table align=right border cellpadding=4><tr valign=top><td colspan=3 rowspan=a nowrap>x<th>1"
        "<tr align=middle><td>2</table><input type=password size=5 value=' a ' checked>");
    const TCssTag& table = *page.Body().children[0];
    EXPECT_EQ(table.boxStyle->floatSide, Float::Right);
    EXPECT_EQ(table.boxStyle->borderWidth.left, 1);
    EXPECT_EQ(table.boxStyle->cellPadding, 4);
    const TCssTag& cell = page.Around();
    EXPECT_EQ(cell.PropertyNumber(Property::ColSpan), 3);
    EXPECT_EQ(cell.PropertyNumber(Property::RowSpan), 1);
    // ALIGN on the table floats the table and does not align the text in its cells.
    EXPECT_EQ(cell.boxStyle->textAlign, TextAlign::Left);
    EXPECT_EQ(cell.boxStyle->verticalAlign, VerticalAlign::Top);
    EXPECT_EQ(cell.textStyle->verticalAlign, VerticalAlign::Baseline);
    EXPECT_EQ(cell.textStyle->whiteSpace, WhiteSpace::NoWrap);
    EXPECT_EQ(page.Around("1").boxStyle->textAlign, TextAlign::Center);
    EXPECT_EQ(page.Around("2").boxStyle->textAlign, TextAlign::Center);
    EXPECT_EQ(page.MakeImplicit(Tag::Td, table).boxStyle->borderWidth.left, 0);

    const TCssTag& input = *page.Body().children[1];
    EXPECT_EQ(ParseInputType(input.PropertyText(Property::InputType)), InputType::Password);
    EXPECT_EQ(input.PropertyNumber(Property::InputSize), 5);
    EXPECT_EQ(input.PropertyText(Property::Value), " a ");
    EXPECT_TRUE(input.IsDeclared(Property::Checked));
    EXPECT_FALSE(input.IsDeclared(Property::Disabled));
}

TEST(Cascade, RestylesWhenBodyArrivesLate) {
    StyledDocument document;
    document.Feed("<div>x<br>");
    // The reference outlives the next Feed because elements do not move. The style is read again
    // through it afterwards, as the late BODY changes it.
    const TCssTag& block = *document.Body().children.at(0);
    EXPECT_FALSE(block.isClosed);
    document.Feed("</div><body text=red>");
    EXPECT_TRUE(block.isClosed);
    EXPECT_EQ(block.textStyle->color, kRed);
}

TEST(Cascade, GivesUpOnRulesThatCostTooMuch) {
    std::string html = "<style>";
    // The selector ends in "*", so each BR is a candidate for each rule, and no A exists to match.
    for (std::size_t i = 0; i < StyleSheet::kMaxRules; ++i) html += "a *{color:red}";
    html += "</style>";
    for (int i = 0; i < 20'000; ++i) html += "<br>";
    const Page page(html + "<b style='color:blue'>x");
    EXPECT_TRUE(page.IsSimplified());
    // The STYLE attribute still works once the rules are given up.
    EXPECT_EQ(page.Around().textStyle->color, kBlue);
}

}
}
