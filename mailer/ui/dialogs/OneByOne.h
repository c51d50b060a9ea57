#pragma once

#include <QString>
#include <cstddef>
#include <functional>

class QWidget;

namespace mailer {

// A command that would open more windows than this asks first.
inline constexpr std::size_t kMaxOpenedUnasked = 10;

// Opens `count` windows one after another, with a turn of the event loop between them, so that the program
// keeps answering. If that takes a while, a progress window offers to leave out the rest.
//
// `open` opens one window, and calls `next` when that is done, at once or later: with true to go on, and with
// false to stop. Main thread.
void OpenOneByOne(QWidget* owner, const QString& status, std::size_t count,
                  std::function<void(std::size_t index, std::function<void(bool)> next)> open);

}
