#pragma once

#include "html/layout/FormatDocument.h"

namespace mailer::html {

// Computes the geometry, lines and runs of all boxes, and the document's `lines` and `size`. The window's
// height is the base of percent heights. Earlier pointers to lines and runs become invalid.
void LayOutDocument(FormatDocument& document, LayoutHost& host, const LayoutOptions& options, Size window);

// Returns the narrowest and the preferred width of the whole document. The document must be laid out again
// before it is painted.
WidthRange MeasureDocument(FormatDocument& document, LayoutHost& host, const LayoutOptions& options);

}
