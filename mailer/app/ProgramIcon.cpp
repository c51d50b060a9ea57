/*
 * Decodes an embedded SVG into the program's icon, or returns an empty icon if that fails.
 */
#include "app/ProgramIcon.h"

#include <QPixmap>

#include "ui/base/Pictures.h"

namespace mailer {
namespace {

// The raw string needs its own delimiter, because the picture itself contains a parenthesis
// followed by a quote.
constexpr char kPicture[] =
    R"svg(<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="0 0 64 64">
<defs><linearGradient id="sky" x1="0" y1="0" x2="0" y2="1">
<stop offset="0" stop-color="#43b0e6"/><stop offset="1" stop-color="#1d65a8"/></linearGradient></defs>
<rect x="3" y="3" width="58" height="58" rx="13" fill="url(#sky)"/>
<rect x="12" y="18" width="40" height="29" rx="4" fill="#ffffff"/>
<path d="M15 22 L32 37 L49 22" fill="none" stroke="#1d65a8" stroke-width="4.5"
 stroke-linecap="round" stroke-linejoin="round"/></svg>)svg";

}

QIcon ProgramIcon() {
    // The bytes are static and used without a copy. The terminating zero is left out.
    const auto picture = DecodePicture(QByteArray::fromRawData(kPicture, sizeof kPicture - 1));
    return picture ? QIcon(QPixmap::fromImage(*picture)) : QIcon();
}

}
