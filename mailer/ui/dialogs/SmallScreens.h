#pragma once

#include <QObject>

namespace mailer {

// Keeps every window within its screen. Contents that need more space scroll, and the last row of a dialog,
// with its buttons, stays in view. There is one for each QApplication, which owns it.
class SmallScreens final : public QObject {
public:
    static void Install();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    using QObject::QObject;
};

}
