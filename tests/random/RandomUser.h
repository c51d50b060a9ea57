#pragma once

#include <QObject>
#include <algorithm>
#include <filesystem>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "support/Program.h"

class QWidget;

namespace mailer {

// What one random user does. The same values cause the same actions, apart from the moment at which
// background work ends.
struct Visit {
    // Where the actions begin, so that the way to what once failed is short.
    enum class Start { MainWindow, Tables, Guide, ManyMessages, Notes };

    Start start = Start::MainWindow;
    unsigned seed = 0;
    int steps = 0;
    bool deletes = false; // Whether it confirms that mail is deleted for good.
};

// Uses all windows of the program with keys, the mouse and commands. It sends its input through the window
// system's event queue, so a dialog blocks the other windows as it does for a person. After each step it
// repaints narrow strips, because a full repaint hides faults of a layout.
//
// Each step is reported to `report` before it is done.
class RandomUser final : public QObject {
public:
    RandomUser(Program& program, const Visit& visit, std::filesystem::path folder,
               std::function<void(const std::string&)> report);

    // Returns when all steps are done or the program has ended.
    void Run();

private:
    void Begin();
    void Step();
    void Leave();
    void CloseWindow();
    bool eventFilter(QObject* watched, QEvent* event) override;
    bool HandleDialog(QWidget& window);
    QWidget* ChooseWindow();
    QWidget* ChooseControl(QWidget& window);

    void PressKey(QWidget& window);
    void Click(QWidget& window);
    void Drag(QWidget& window);
    void RunCommand(QWidget& window);
    void ChangeClipboard();
    void Type(QWidget& window, Qt::Key key, Qt::KeyboardModifiers modifiers = {});
    void Mouse(QWidget* control, QPoint place, Qt::MouseButton button, QEvent::Type type);

    // Returns 0 for a control without a size.
    int Random(int count) { return static_cast<int>(random_() % static_cast<unsigned>(std::max(count, 1))); }
    template <class List>
    auto& Pick(List& list) {
        return list[static_cast<std::size_t>(Random(static_cast<int>(std::size(list))))];
    }

    Program& program_;
    const Visit visit_;
    const std::filesystem::path folder_;
    const std::function<void(const std::string&)> report_;
    std::mt19937 random_;
    int step_ = 0, pauses_ = 0;
    std::set<const QObject*> blocked_;
};

}
