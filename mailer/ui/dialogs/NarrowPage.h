#pragma once

class QWidget;

namespace mailer {

// Rearranges a page until it needs no more than this width, as far as that is possible: rows continue on the
// next line, labels move above their fields, and long texts are broken. A page that fits stays as it is.
void NarrowPage(QWidget& page, int width);

}
