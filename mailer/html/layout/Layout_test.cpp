#include <gmock/gmock.h>

#include <stdexcept>

#include "core/Unicode.h"
#include "html/layout/CssDriver.h"
#include "html/layout/DocumentText.h"
#include "html/layout/FixedMetrics.h"
#include "html/layout/HitTest.h"
#include "html/layout/HtmlWriter.h"
#include "html/layout/Pagination.h"
#include "html/layout/TableGrid.h"
#include "html/layout/TreeBuilder.h"
#include "html/layout/WordSplitter.h"
#include "message/charsets/Charset.h"

namespace mailer::html {

void PrintTo(const Rect& r, std::ostream* out) {
    *out << r.x << ',' << r.y << ' ' << r.width << 'x' << r.height;
}

namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

std::string Repeat(std::string_view text, int count) {
    std::string result;
    while (count-- > 0) result += text;
    return result;
}

// Removes every SPAN with its content.
std::string StripTexts(std::string html) {
    for (std::size_t start; (start = html.find("<SPAN")) != html.npos;)
        html.erase(start, html.find("</SPAN>", start) + 7 - start);
    return html;
}

// A document without page margins, in the metrics of FixedMetrics.
template <class Host = FixedMetrics>
struct Shown {
    explicit Shown(std::string_view html, int width = 600, LayoutOptions options = {},
                   const Charset& charset = Utf8Charset())
        : driver(host, std::string(html), charset, {"body {padding: 0} table {border-spacing: 0}", options}) {
        while (driver.Step()) {
        }
        driver.Layout({width, 400});
    }

    std::string Text() const { return ReplaceAll(GetRangeText(document, document.Whole()), "\r\n", "\n"); }
    // Returns the lines with "|" between them.
    std::string Lines() const {
        std::vector<std::string> lines;
        for (const TFormatLine* line : document.lines) {
            lines.push_back(Utf8Of(document.TextOf({line->range.start, LineEndPosition(document, *line)})));
        }
        return Join(lines, "|");
    }
    TextRange Find(std::string_view text) const { return FindText(document, text, false, false).at(0); }
    // Returns the bounds of the box or picture with the ID "x", or else of the run with the text "X".
    Rect Marked() const {
        if (const auto rect = MarkedIn(*document.body)) return *rect;
        return RunRects(document, Find("X")).at(0);
    }
    std::optional<Rect> MarkedIn(const TFormatBox& box) const {
        if (box.element->PropertyText(Property::Id) == "x") return box.Bounds();
        for (const auto& child : box.children) {
            if (child->kind == FormatKind::Image && child->element->PropertyText(Property::Id) == "x") {
                return RunRects(document, child->range).at(0);
            }
        }
        for (const TFormatBox* inner : box.boxes) {
            if (const auto rect = MarkedIn(*inner)) return rect;
        }
        return std::nullopt;
    }

    Host host;
    TCssDriver driver;
    const FormatDocument& document = driver.Document();
};

TEST(Layout, BreaksLines) {
    const std::pair<std::string, std::string> cases[] = {
        {"a  \r\n b", "a b"},
        {"<b>a </b> <i> b</i> ", "a b"},
        {"one two ab three", "one two ab|three"},
        {"one two <b>th</b>ree", "one two|three"},
        {"unbreakableword x", "unbreakableword|x"},
        {"one two&nbsp;three", "one|two\u00A0three"},
        {"привет большой", "привет|большой"},
        {"一二三四五六七八九十。百", "一二三四五六七八九|十。百"},
        {"a<br><br>b<br>", "a||b"},
        {"<pre>\r\na  b and more text\r\n\nc</pre>", "a  b and more text||c"},
        {"<div style='white-space:pre-wrap'>a  b\none two three</div>", "a  b|one two|three"},
        {"<pre>abc\td\n\te</pre>", "abc     d|        e"},
        {"<div style='white-space:nowrap'>one two three</div>", "one two three"},
        {Repeat("w", 400), Repeat("w", 150) + '|' + Repeat("w", 150) + '|' + Repeat("w", 100)},
        {Repeat("w", 149) + "e\u0301w", Repeat("w", 149) + "|e\u0301w"},
        {"a<span style='display:block'>b</span>c<section>d</section>e", "a|b|c|d|e"},
        {"a<span style='display:none'>hidden</span>b", "ab"},
    };
    for (const auto& [html, lines] : cases) EXPECT_EQ(Shown(html, 100).Lines(), lines) << html;
}

TEST(Layout, PlacesBoxesLinesAndPictures) {
    const std::pair<std::string_view, Rect> cases[] = {
        // Boxes
        {"<div style='margin:0 20px 0 10px;width:600px'><div id=x style='width:50%'>a", {10, 0, 285, 20}},
        {"<p style='margin-bottom:16px'>a<p id=x style='margin-top:10px'>b", {0, 36, 600, 20}},
        {"<p>a<p id=x>b", {0, 40, 600, 20}},
        {"<p>a</p>X", {0, 40, 10, 20}},
        {"<div id=x><p>a</p> </div>b", {0, 0, 600, 20}},
        {"<hr id=x width=101>", {249, 10, 101, 2}},
        {"<div id=x style='width:20px;height:5px;padding:2px;border:1px solid'>word", {0, 0, 46, 26}},
        {"a <boxinline id=x width=50>b c d e</boxinline>", {20, 0, 50, 40}},
        {"<body style='linepadding:6'>a<br>X", {0, 26, 10, 20}},
        // Lines
        {"<div align=right>X </div>", {590, 0, 10, 20}},
        {"<div style='width:77px;text-align:justify'>a b c X more</div>", {67, 0, 20, 20}},
        {"<div style='width:77px;text-align:justify'>a b X</div>", {40, 0, 10, 20}},
        {"<img src=200x100>a<br>X", {0, 104, 10, 20}},
        {"<img src=200x100> <br>X", {0, 100, 10, 20}},
        {"<img src=200x100 style='vertical-align:middle'>X", {200, 40, 10, 20}},
        {"<a style='display:inline-block;padding:10px 20px'>ab</a>X", {60, 10, 10, 20}},
        {"<ul><li>X</ul>", {40, 10, 10, 20}},
        {"<ul style='margin:0'><li>a<ul><li>X</ul></ul>", {80, 20, 10, 20}},
        {"<quotes prefix='&gt;&gt; '>X</quotes>", {30, 0, 10, 20}},
        // From right to left
        {"<p dir=rtl>X ", {590, 0, 10, 20}},
        {"<p dir=rtl>אב <b>גד</b> ה<i>X</i>", {520, 0, 10, 20}},
        {"<p dir=rtl><b>a</b><i>X</i> ב", {590, 0, 10, 20}},
        {"<p>א<b>X</b>", {10, 0, 10, 20}},
        {"<p>אב<b>גXד</b>", {30, 0, 10, 20}},
        {"<p dir=rtl>אב cd, X גד", {520, 0, 50, 20}},
        {"<div style='width:70px'>abcdef אב X", {20, 20, 20, 20}},
        {"<div dir=rtl style='text-align:justify'>X", {590, 0, 10, 20}},
        {"<div dir=rtl><div id=x style='width:100px;margin-right:5px'>a", {495, 0, 100, 20}},
        {"<body dir=auto>a אב<br>אב X", {560, 20, 10, 20}},
        {"<body dir=rtl><div align=left>X", {0, 0, 10, 20}},
        {"<ul dir=rtl><li>X</ul>", {550, 10, 10, 20}},
        {"<table dir=rtl cellspacing=0 cellpadding=0><tr><td>X<td>bcd", {590, 0, 10, 20}},
        // Floats
        {"<img src=200x100 align=left><p>X", {200, 20, 10, 20}},
        {"<div style='width:205px'><img src=200x100 align=left>X", {0, 100, 10, 20}},
        {"<img src=200x100 align=left><img id=x src=200x100 align=left>", {200, 0, 200, 100}},
        {"a <img id=x src=200x100 align=right> b", {400, 20, 200, 100}},
        {"<div style='float:left'>abc</div>X", {30, 0, 10, 20}},
        {"<table align=left width=280><td>a</table><table align=left width=280><td>b</table>"
         "<table id=x align=left width=280><td>c</table>",
         {0, 20, 280, 20}},
        // Pictures
        {"<img id=x src=200x100 width=50>", {0, 0, 50, 25}},
        {"<img id=x src=200x100 height=50 border=2>", {0, 0, 104, 54}},
        {"<img id=x src=200x100 width=50 height=20>", {0, 0, 50, 20}},
        {"<img src=200x100 style='margin:3px 5px -9px'>X", {210, 87, 10, 20}},
        {"<img src=200x100 hspace=4 vspace=2 align=left>X", {208, 0, 10, 20}},
        {"<img id=x src=200x100 width=50%>", {0, 0, 300, 150}},
        {"<table width=100><td><img id=x src=200x100 width=100%></table>", {0, 0, 100, 50}},
        {"<div style='width:100px'><img id=x src=200x100>", {0, 0, 100, 50}},
        {"<div style='width:100px'><p style='float:left'><img id=x src=200x100>", {0, 0, 100, 50}},
        {"<div style='width:100px'><img id=x src=200x100 width=150>", {0, 0, 150, 75}},
        {"<div style='width:100px'><table><td><img id=x src=200x100></table>", {0, 0, 200, 100}},
        {"<img id=x src=missing width=600>", {0, 0, 600, 22}},
        {"<img id=x src=missing width=1 height=1>", {0, 0, 1, 1}},
        // Tables
        {"<table id=x align=center cellspacing=2 cellpadding=3 border=1><td>ab</table>", {283, 0, 34, 34}},
        {"<table style='border-top:4px solid'><tr><td>a<tr><td>X</table>", {0, 24, 10, 20}},
        {"<table><caption id=x>a</caption><tr><td>b<td>c</table>", {0, 0, 20, 20}},
        {"<table width=100%><td width=100>a<td id=x>b</table>", {100, 0, 500, 20}},
        {"<table width=900><td id=x>a</table>", {0, 0, 600, 20}},
        {"<table width=100%><tr><td width=50%>abcdef<td id=x width=50%>b</table>", {300, 0, 300, 20}},
        {"<table width=100%><tr><td width=25%>abcdef<td id=x>b<tr><td>a<td>b</table>", {150, 0, 450, 20}},
        {"<table width=100%><tr><td id=x width=100%>a<td>b</table>", {0, 0, 590, 20}},
        {"<table width=100% style='table-layout:fixed'><td width=25%>a<td id=x>b</table>", {150, 0, 450, 20}},
        {"<table width=100><td width=90>a<td width=90 id=x>longword</table>", {19, 0, 81, 20}},
        {"<table><td height=100>a<td valign=bottom style='padding:2px'>X</table>", {12, 78, 10, 20}},
        {"<table><td height=100>a<td>X</table>", {10, 40, 10, 20}},
        {"<table height=100%><tr><td>a<tr><td id=x>b</table>", {0, 200, 10, 200}},
        {"<table><tr><td rowspan=2>a<td>b<tr><td id=x>c</table>", {10, 20, 10, 20}},
        {"<table><tr><td>a<td>b<td rowspan=2>c<tr><td id=x colspan=3>d</table>", {0, 20, 20, 20}},
        {"<table cellspacing=5><tr><td colspan=500>a<td id=x>b</table>", {20, 5, 10, 20}},
        {"<table cellpadding=10><tr><td id=x rowspan=2>a<br>b<br>c<br>d<td><tr><td></table>",
         {0, 0, 30, 100}},
        {"<table><tr><td><table><tr><td id=x>never closed", {0, 0, 120, 20}},
    };
    for (const auto& [html, rect] : cases) EXPECT_EQ(Shown(html).Marked(), rect) << html;
    EXPECT_EQ(Shown("<img id=x src=200x100>", 600, {.maxPictureHeight = 30}).Marked(), (Rect{0, 0, 60, 30}));
}

TEST(Layout, LightTextKeepsItsDarkBackground) {
    const std::pair<std::string_view, Color> cases[] = {
        {"<table bgcolor=navy><tr><td>X", 0x800000},
        {"<table><tr bgcolor=navy><td><div>X", 0x800000},
        {"<table><thead style='background:navy'><tr><th>X", 0x800000},
        {"<table><thead style='background:navy'><tr><th>a<tbody><tr><td>X", kTransparent},
        {"<div style='background:rgba(0, 0, 0, .75)'>X", 0x404040},
        {"<div style='background:navy'><div style='background:rgba(255,255,255,0.1)'>X", 0x800000},
        {"<div style='background:linear-gradient(to right, rgb(0, 0, 128) 0%, red)'>X", 0x800000},
    };
    for (const auto& [html, color] : cases) {
        const Shown shown(html);
        EXPECT_EQ(shown.document.ItemAt(shown.Find("X").start)->parent->GetBackgroundColor(), color) << html;
    }
}

TEST(Layout, FollowsTheWidthAndLatePictures) {
    Shown shown("<table width=100%><td><img src=late></td><td id=x>b</table>");
    shown.host.pictures["late"] = {290, 70};
    shown.driver.InvalidateSizes();
    shown.driver.Layout({300, 400});
    EXPECT_EQ(shown.Marked(), (Rect{290, 0, 10, 70}));
    shown.driver.Layout({600, 400});
    EXPECT_EQ(shown.Marked(), (Rect{580, 0, 20, 70}));
    EXPECT_EQ(shown.driver.PreferredWidth(), 300);
}

TEST(TableGrid, SharesWidthsAndHeights) {
    const TableColumn columns[] = {{50, 300}, {50, 100}};
    EXPECT_THAT(DistributeWidth(columns, 300, false), ElementsAre(200, 100));
    EXPECT_THAT(DistributeWidth(columns, 500, false), ElementsAre(300, 100));
    EXPECT_THAT(DistributeWidth(columns, 20, true), ElementsAre(50, 50));

    const CellWidths firstRow[] = {{0, 2, {.fixed = 200}}, {2, 1}};
    EXPECT_THAT(DistributeFixedWidth(firstRow, 5, 588), ElementsAre(101, 100, 129, 129, 129));

    const CellWidths cells[] = {{0, 2, {100, 100}}, {0, 1, {10, 10}}, {1, 1, {10, 40}}};
    const std::vector<TableColumn> resolved = ResolveColumns(cells, 2);
    EXPECT_EQ(resolved[0].min, 20);
    EXPECT_EQ(resolved[1].min, 80);

    EXPECT_THAT(ResolveRows({{0, 3, 192}, {0, 1, 30}, {1, 1, 30}, {2, 1, 40}}, 3, 2, 0),
                ElementsAre(56, 56, 76));
}

TEST(DocumentText, HasParagraphsMarkersAndPrefixes) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"a&nbsp;b<p>c</p>d<br>", "a b\nc\nd"},
        {"<ol start=5><li>a<br>b<li>c<ol type=a><li>d</ol></ol>", "5.\ta\nb\n6.\tc\na.\td"},
        {"<ol start=4 style='list-style-type:upper-roman'><li>a</ol>", "IV.\ta"},
        {"<ol><li value=7>a<li>b<li value=x>c</ol>", "7.\ta\n8.\tb\n9.\tc"},
        {"<li>a", "•\ta"},
        {"a -- <br>-- <br>b", "a --\n-- \nb"},
        {"<quotes prefix='&gt; '>a<br>b</quotes>c", "> a\n> b\nc"},
        {"<img alt=logo> <img alt=':-)' brackets=no>", "[logo] :-)"},
        {"<table>x<tr><td>a</table>", "a"},
        {"<table>xy<form><tr>za<td>a<td>b</form></table>", "xy\nza\na\nb"},
        {"a<input type=hidden name=b>c&#1;d", "acd"},
        {"a<form>b</form>c", "a\nb\nc"},
        {"<pre>\ta;\t\t// b\n</pre>", "\ta;\t\t// b"},
        {"<dl><dd>a<dl><dt>b<dd>c</dl>d</dl>e", "a\nb\nc\nd\ne"},
        {"a<span style='display:inline-block;padding:1px'>b<br>c</span> d", "a b\nc d"},
    };
    for (const auto& [html, text] : cases) EXPECT_EQ(Shown(html).Text(), text) << html;
    EXPECT_EQ(Shown("<table><td>a<td>b</table><ol><li>c</ol>", 600, {.isSimpleMode = true}).Text(),
              "a\nb\nc");
}

TEST(DocumentText, ReadsMarkedLanguagesInWesternDocuments) {
    const std::string html = "caf\xE9 <span lang=ru>\xE4\xE0</span>";
    EXPECT_EQ(Shown(html, 600, {}, CharsetOf("windows-1252")).Text(), "café да");
    EXPECT_EQ(Shown("<span lang=ru>café</span>").Text(), "café");
}

TEST(DocumentText, Finds) {
    const Shown shown("<p>Grüße, gr<b>üße</b>r! one&nbsp;two</p><p>😀 end</p>", 50);
    const auto texts = [&](const std::vector<TextRange>& ranges) {
        std::vector<std::string> result;
        for (const TextRange range : ranges) result.push_back(GetRangeText(shown.document, range));
        return result;
    };
    EXPECT_THAT(texts(FindText(shown.document, "GRÜßE", true, false)), ElementsAre("Grüße", "grüße"));
    EXPECT_THAT(texts(FindText(shown.document, "grüße", true, true)), ElementsAre("Grüße"));
    EXPECT_THAT(texts(FindText(shown.document, "grüßer", false, true)), ElementsAre("grüßer"));
    EXPECT_THAT(texts(FindText(shown.document, "! one two", false, false)), ElementsAre("! one two"));
    EXPECT_THAT(texts(*FindRegex(shown.document, "[A-Z]{3}$", false)), ElementsAre("two", "end"));
    EXPECT_FALSE(FindRegex(shown.document, "(", false));
}

TEST(DocumentText, MovesByVisibleCharacters) {
    constexpr std::u16string_view kText = u"a😀e\u0301";
    EXPECT_EQ(NextCharacterBoundary(kText, 1), 3);
    EXPECT_EQ(NextCharacterBoundary(kText, 3), 5);
    EXPECT_EQ(PreviousCharacterBoundary(kText, 5), 3);
    EXPECT_EQ(PreviousCharacterBoundary(kText, 3), 1);
}

TEST(HitTest, FindsPositionsAndLinks) {
    const Shown shown(
        "<table><td valign=top>left<td><a href=' t ' title=T>one<p style='margin:0'>two</p></a><a "
        "name=n>no</a></table>"
        "<img src=200x100 usemap=#M><map name=m><area coords=0,0,10,10 href=a>"
        "<area coords=20,0,60,0,20,40 href=b></map>");
    const auto hrefAt = [&](int x, int y) {
        const auto link = LinkAt(shown.document, HitTest(shown.document, {x, y}), {x, y});
        return link ? link->href : "none";
    };
    EXPECT_EQ(hrefAt(45, 5), "t");
    EXPECT_EQ(hrefAt(45, 25), "t");
    EXPECT_EQ(hrefAt(45, 45), "none");
    EXPECT_EQ(hrefAt(10, 65), "a");
    EXPECT_EQ(hrefAt(11, 65), "none");
    EXPECT_EQ(hrefAt(25, 70), "b");
    EXPECT_EQ(hrefAt(55, 95), "none");
    const Shown button("<a href=c style='display:inline-block;padding:10px'>go</a>");
    EXPECT_EQ(LinkAt(button.document, HitTest(button.document, {5, 5}), {5, 5}).value_or(LinkTarget()).href,
              "c");

    EXPECT_EQ(PointToCharPos(shown.document, {56, 25}), shown.Find("two").start + 2);
    EXPECT_EQ(PointToCharPos(shown.document, {5, 45}), shown.Find("left").end);
    EXPECT_EQ(CaretRect(shown.document, shown.Find("two").start + 2), (Rect{60, 20, 0, 20}));
    EXPECT_EQ(shown.document.anchors.at("n"), shown.Find("no").start);
}

TEST(Limits, KeepEveryWord) {
    const std::string cases[] = {
        Repeat("<div>", 100'000) + "last",
        Repeat("<table><td>", 5'000) + "last",
        "<table>" + Repeat("<td colspan=100 rowspan=100>c", 40'000) + "<td>last",
        "<table>" + Repeat("<tr><td colspan=100 rowspan=100>c", 1'000) + "</table>last",
        "<table><td><ul><li>" + Repeat("some words ", TreeBuilder::kMaxFormattedLength / 10) + "<li>last",
    };
    for (const std::string& html : cases) {
        const Shown shown(html);
        EXPECT_TRUE(shown.document.isSimplified) << html.substr(0, 50);
        EXPECT_TRUE(shown.Text().ends_with("last")) << html.substr(0, 50);
        const Rect last = CaretRect(shown.document, shown.Find("last").start);
        EXPECT_LT(last.x, 600) << html.substr(0, 50);
        EXPECT_LE(last.Bottom(), shown.document.size.height);
    }
}

TEST(Limits, AnElementThatFailsIsLeftOut) {
    struct FailingControls : FixedMetrics {
        std::optional<Control> CreateControl(const TCssTag&, const TCssTag*) override {
            throw std::runtime_error("no");
        }
    };
    const Shown<FailingControls> shown("before <input> after");
    EXPECT_EQ(shown.Text(), "before after");
    EXPECT_TRUE(shown.document.isSimplified);
}

TEST(Pagination, PrintsEveryLineWholeAndOnce) {
    const Shown shown("<table><td valign=top>" + Repeat("a<br>", 1'500) +
                      "<td style='padding-top:7px' valign=top>" + Repeat("b<br>", 1'500) + "</table>");
    const std::vector<Page> pages = Paginate(shown.document, 0, shown.document.size.height, 110);
    EXPECT_GT(pages.size(), 255u);
    for (const TFormatLine* line : shown.document.lines) {
        const Rect bounds = line->Bounds();
        const auto shows = [&](const Page& page) { return page.Shows(bounds); };
        ASSERT_EQ(std::ranges::count_if(pages, shows), 1);
        ASSERT_GE(bounds.y, std::ranges::find_if(pages, shows)->top);
    }
    // Whatever ends a text must not make an empty page.
    for (const char* end :
         {"", "<br>", "<br><br>&nbsp;<br>", "<p>&nbsp;</p>", "<div> </div><pre>\n\n</pre>",
          "<br><br><br><div><hr></div>", "<ul style='list-style:none'><li>&nbsp;<li></ul>"}) {
        const Shown full(Repeat("a<br>", 4) + "a" + end);
        EXPECT_EQ(Paginate(full.document, 0, full.document.size.height, 100).size(), 1u) << end;
    }
    // A form to fill in has pages without any text.
    for (const std::string& rows :
         {"<table border=1>" + Repeat("<tr><td height=20>&nbsp;", 20) + "</table>",
          Repeat("<p style='border-top:1px solid'>&nbsp;", 20), Repeat("<br><hr>", 20),
          "<ol>" + Repeat("<li>&nbsp;", 20) + "</ol>", "<ol>" + Repeat("<li>", 20) + "</ol>"}) {
        const Shown form(rows);
        EXPECT_GE(Paginate(form.document, 0, form.document.size.height, 100).size(), 4u) << rows;
    }
    const Shown tall("<img src=200x100 height=250>");
    EXPECT_EQ(Paginate(tall.document, 0, tall.document.size.height, 100).size(), 3u);
}

TEST(Writers, HtmlIsEscapedAndHasNoScripts) {
    const Shown shown(
        "<a href='x\"><script>'><b>&lt;a &amp; 😀</b></a><a href=' JavaScript:run()'>j</a>"
        "<img src='p\" onerror=\"run()'><img src='javascript:run()'>");
    const std::string html = GetHtml(shown.document, shown.document.Whole());
    EXPECT_THAT(html, HasSubstr("Bold; TEXT-DECORATION: underline; \"><a "
                                "href=\"x&quot;&gt;&lt;script&gt;\">&#60;a &#38; &#128512;</a>"));
    EXPECT_THAT(html, HasSubstr("<img  SRC = \"p&quot; onerror=&quot;run()\"><img  SRC = \"\">"));
    EXPECT_THAT(ToLowerAscii(html), Not(HasSubstr("javascript")));
}

TEST(Writers, ASelectionInAListKeepsItsNumbers) {
    const Shown shown("<ol type=A><li>one<li>two<ul><li>three</ul></ol>");
    const TextRange range{shown.Find("two").start, shown.document.Length()};
    const std::string html = StripTexts(GetHtml(shown.document, range));
    EXPECT_EQ(html, "<body><ol type=A start=2><li><ul><li></li></ul></li></ol></body>");
}

TEST(Writers, CopiedTextKeepsItsLook) {
    const Shown shown("<u><s>a</s></u><sup>b</sup><pre>c  d</pre>");
    const std::string html = GetHtml(shown.document, shown.document.Whole());
    for (const char* part : {"TEXT-DECORATION: underline line-through; \">a", "VERTICAL-ALIGN: super; \">b",
                             "WHITE-SPACE: pre-wrap; \">c  d"})
        EXPECT_THAT(html, HasSubstr(part));
}

TEST(Writers, ASelectionInATableStartsWithItsRow) {
    const Shown shown(
        "<table><tr><td>top<td>p<td>q<tr><td>secret<td colspan=2>chosen text<tr><td>below</table>");
    EXPECT_EQ(GetHtml(shown.document, shown.Find("chosen")),
              "<body><table>\r\n<tr><td></td>\r\n<td colspan = 2><SPAN style=\"FONT-FAMILY:'Test' ; "
              "FONT-SIZE:13px ; COLOR:#000000 ; BACKGROUND-COLOR:transparent ; "
              "\">chosen</SPAN></td></table></body>");
}

}
}
