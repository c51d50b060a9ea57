// The main function of every test program with windows: they need an application, but no display.

#include <gtest/gtest.h>

#include <QApplication>
#include <QEvent>
#include <chrono>
#include <thread>

namespace {

// No key can be pressed again in the millisecond in which it is released. Otherwise, the program would take
// the second press for the repetition of a held key.
class TimeBetweenKeys : public QObject {
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::KeyRelease && watched->isWindowType())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return false;
    }
};

}

int main(int argc, char** argv) {
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    // The tests must not see the machine's own network connections.
    qputenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nonexistent");
    QApplication application(argc, argv);
    TimeBetweenKeys timeBetweenKeys;
    application.installEventFilter(&timeBetweenKeys);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
