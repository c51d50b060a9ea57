#pragma once

class QWidget;

namespace mailer {

// Breaks texts into lines and lets fields shrink until the page needs no more than this width, as far as that
// is possible. A page that fits stays as it is.
void NarrowPage(QWidget& page, int width);

}
