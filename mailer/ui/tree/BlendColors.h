#pragma once

#include <QColor>

namespace mailer {

// From `a` (share 0) to `b` (share 1), channel by channel.
inline QColor BlendColors(const QColor& a, const QColor& b, double share) {
    const auto mix = [&](int x, int y) { return qRound(x + (y - x) * share); };
    return {mix(a.red(), b.red()), mix(a.green(), b.green()), mix(a.blue(), b.blue())};
}

}
