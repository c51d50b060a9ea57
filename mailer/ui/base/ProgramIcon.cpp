/*
 * Draws the program's envelope from an SVG template and builds animations out of it. Envelope
 * fills in how far the flap is open and has DecodePicture render the result. FindAnimation prefers
 * the user's skin and falls back on the built-in sizes.
 */
#include "ui/base/ProgramIcon.h"

#include <QPixmap>

#include "core/NameTable.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Pictures.h"
#include "ui/base/Skin.h"

namespace mailer {
namespace {

// %1 is the y coordinate of the flap's tip, %2 the colour of its edge.
constexpr char kPicture[] =
    R"svg(<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="0 0 64 64">
<defs><linearGradient id="sky" x1="0" y1="0" x2="0" y2="1">
<stop offset="0" stop-color="#43b0e6"/><stop offset="1" stop-color="#1d65a8"/></linearGradient></defs>
<rect x="3" y="3" width="58" height="58" rx="13" fill="url(#sky)"/>
<rect x="12" y="18" width="40" height="29" rx="4" fill="#ffffff"/>
<path d="M15 22 L32 %1 L49 22" fill="#ffffff" stroke="%2" stroke-width="4.5"
 stroke-linecap="round" stroke-linejoin="round"/></svg>)svg";
constexpr int kHinge = 22, kClosedTip = 37, kTipStep = 6;
// The ends are not repeated, so the frames can loop evenly: ten of 200 ms take two seconds.
constexpr int kOpenings[] = {0, 1, 2, 3, 4, 5, 4, 3, 2, 1};
constexpr std::chrono::milliseconds kFrameTime(200);

constexpr auto kAnimationSizes = MakeNameTable<int>(
    {{"largejox", 32}, {"largequenvar", 32}, {"midquenvar", 24}, {"trayjox", 16}, {"trayquenvar", 16}});

QIcon Envelope(int opening) {
    // The tip rises from 37 when closed, by 6 a step, to 7 at opening 5. From opening 3, at 19, it
    // lies above the hinge, and the edge turns from blue to white.
    const int tip = kClosedTip - opening * kTipStep;
    const auto picture =
        DecodePicture(QString(kPicture).arg(tip).arg(tip > kHinge ? "#1d65a8" : "#ffffff").toUtf8());
    return picture ? QIcon(QPixmap::fromImage(*picture)) : QIcon();
}

}

QIcon ProgramIcon() { return Envelope(0); }

TAnimation FindAnimation(std::string_view id) {
    TAnimation animation{.frames = {}, .size = {}, .frameTime = kFrameTime};
    if (const auto* own = GetSkinParser().FindAnimation(QString::fromUtf8(id.data(), std::ssize(id)))) {
        for (const QString& frame : own->frames) animation.frames.push_back(Glyph(frame.toStdString()));
        animation.size = own->size;
        // A skin that states no time, or a negative one, keeps the 200 ms.
        if (own->firstFrameTime > 0) animation.frameTime = std::chrono::milliseconds(own->firstFrameTime);
    } else if (const auto size = kAnimationSizes.Find(id)) {
        for (const int opening : kOpenings) animation.frames.push_back(Envelope(opening));
        animation.size = {*size, *size};
    }
    return animation;
}

}
