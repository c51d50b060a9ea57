#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QPointer>
#include <chrono>
#include <vector>

class QKeyEvent;
class QWindow;

namespace mailer {

// Keeps what the user is typing from answering a window that has just come up, or from running into it.
//
// A window that appears while the user types in another one gets no keys until the user has paused for a
// moment. A click ends this at once. A window that the user has asked for, with the mouse or with any key
// that does not belong to the text, is not affected.
//
// There is one for each QApplication, which owns it. Main thread only.
class TypingGuard final : public QObject {
public:
    static void Install();

    // Whether the user is typing in another window, so that this one must not take the focus by itself.
    static bool IsTypingElsewhere(const QWindow* window);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    using QObject::QObject;
    void NoteShown(QWindow& window);
    // Returns whether the window must not get what was typed.
    bool Refuses(QWindow& window);
    void NoteKey(QWindow& window, const QKeyEvent& key);
    void NoteTyping(QWindow& window);
    bool IsTypingWithin(std::chrono::milliseconds pause) const;

    struct Newcomer {
        QPointer<QWindow> window;
        std::chrono::milliseconds pause; // How long no key must have come before this window gets one.
    };
    // What the event loop has been doing since it ran last. A window that appears meanwhile was opened by it.
    enum class Handling { Other, Key, Escape };

    QPointer<QWindow> typedIn_;
    QElapsedTimer sinceTyping_;          // Invalid if something other than typing was the user's last action.
    std::chrono::milliseconds rhythm_{}; // The average time between the user's keys.
    std::vector<Newcomer> newcomers_;
    Handling handling_ = Handling::Other;
};

}
