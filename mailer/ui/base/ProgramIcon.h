#pragma once

#include <QIcon>
#include <chrono>
#include <string_view>
#include <vector>

namespace mailer {

QIcon ProgramIcon();

struct TAnimation {
    std::vector<QIcon> frames;
    QSize size;
    std::chrono::milliseconds frameTime{};
};

// Returns an animation of the user's skin or a built-in one, in which the program's envelope opens and
// closes: "largejox", "largequenvar", "midquenvar", "trayjox" and "trayquenvar". An unknown id has no frames.
TAnimation FindAnimation(std::string_view id);

}
