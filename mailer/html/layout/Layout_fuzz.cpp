#include <cstdint>
#include <cstdlib>

#include "core/Unicode.h"
#include "html/layout/CssDriver.h"
#include "html/layout/DocumentText.h"
#include "html/layout/FixedMetrics.h"
#include "html/layout/HitTest.h"
#include "html/layout/HtmlWriter.h"
#include "html/layout/Pagination.h"
#include "message/charsets/Charset.h"

using namespace mailer;
using namespace mailer::html;

namespace {

// Bytes from 0x80 up stand for pieces of markup, so that random input soon has structure.
std::string Expand(std::string_view input) {
    // clang-format off
    constexpr std::string_view kPieces[] = {
        "<table", "</table>", "<tr", "</tr>", "<td", "</td>", "<div", "</div>", "<p", "<ul", "<ol", "</ul>", "<li",
        "<pre", "<br>", "<hr", "<img src=200x100", "<img alt=text", "<a href=#a", "</a>", "<span", "</span>",
        "<quotes prefix=>>", "<boxinline width=50", "</boxinline>", "<input", "<select><option>", "<form>", "<sup>",
        "<caption>", "<map name=m><area coords=0,0,9,9,0,9 href=x></map>", " usemap=#m", ">", ">", ">", ">",
        " colspan=", " rowspan=", " colspan=100", " width=", " height=", " width=30000", " height=30000",
        " width=100%", " height=30000%", " width=30000%", " align=left", " align=right", " align=justify",
        " valign=bottom", " border=3", " cellspacing=30000", " id=a", " style=float:left", " style=display:block",
        " style=table-layout:fixed", " style=white-space:pre-wrap", " style=white-space:nowrap",
        " style=margin:30000", " style=padding:30000", "word word ", "\u4E00\u4E8C", "\U0001F600", "e\u0301",
        " dir=rtl", " dir=auto", " dir=ltr", "\u05D0\u05D1 ", "\u0628\u0644 12-3 ", "\u202E", "\u2067(", "\U00010900",
    };
    // clang-format on
    std::string html;
    for (const unsigned char c : input) {
        c < 0x80 ? html += static_cast<char>(c) : html += kPieces[(c - 0x80) % std::size(kPieces)];
    }
    return html;
}

void Require(bool condition) {
    if (!condition) std::abort();
}

// Every character must be shown exactly once.
int CountShown(const TFormatBox& box) {
    int count = 0;
    for (const TDtdVObj& run : box.runs) count += run.range.Length();
    for (const TFormatBox* inner : box.boxes) count += CountShown(*inner);
    return count;
}

}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    FixedMetrics host;
    TCssDriver driver(host, Expand({reinterpret_cast<const char*>(data), size}), Utf8Charset(), {});
    for (std::size_t step = 0; driver.Step(); ++step) {
        if (step == size / 4) driver.Layout({300, 200});
    }
    const FormatDocument& document = driver.Document();
    driver.PreferredWidth();
    for (const int width : {0, 640}) {
        driver.Layout({width, 480});
        Require(CountShown(*document.body) == document.Length());
        for (const Point point : {Point{15, 15}, Point{width / 2, document.size.height / 2}}) {
            LinkAt(document, HitTest(document, point), point);
            const int position = PointToCharPos(document, point);
            Require(position >= 0 && position <= document.Length());
            CaretRect(document, position);
            LineIndexOf(document, position);
            WordBounds(document, position);
            GetHtml(document, {position, document.Length()});
        }
    }
    RunRects(document, document.Whole());
    Paginate(document, 0, document.size.height, std::max(100, document.size.height / 50));
    FindText(document, "word", true, true);
    Require(IsValidUtf8(GetRangeText(document, document.Whole())));
    return 0;
}
