#pragma once

#include <vector>

#include "html/layout/FormatDocument.h"

namespace mailer::html {

// A horizontal band of the document. Pages overlap where a line was moved to the next one.
struct Page {
    int top = 0, bottom = 0;
    int previousBottom = 0; // Lines that end at or above it are on an earlier page.
    int maxLineHeight = 0;  // A higher line fits on no page and is spread over several.

    // Returns true if a line with these bounds is printed on this page.
    bool Shows(const Rect& line) const {
        return line.height > maxLineHeight || (line.Bottom() > previousBottom && line.Bottom() <= bottom);
    }
};

// Cuts the band from `top` to `bottom` into pages without cutting through a line.
std::vector<Page> Paginate(const FormatDocument& document, int top, int bottom, int pageHeight);

}
