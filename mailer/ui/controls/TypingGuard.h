#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QPoint>
#include <QPointer>
#include <QString>
#include <chrono>
#include <vector>

class QKeyEvent;
class QMouseEvent;
class QWidget;
class QWindow;

namespace mailer {

// Keeps what the user is typing from answering a window that has just come up, or from running into it.
//
// A window that appears while the user types in another one gets no keys until the user has paused for a
// moment. Until then, they go to the text where the user was typing. A click ends this at once. A window that
// the user has asked for, with the mouse or with any key that does not belong to the text, is not affected.
//
// It also ignores the second click of a double click if the first one has brought up or closed a window,
// because that click was not meant for what is below the mouse now. The same holds for a click just after an
// editor or a menu has closed, because the user may click slowly, or saving the message may have taken long.
//
// There is one for each QApplication, which owns it. Main thread only.
class TypingGuard final : public QObject {
public:
    static void Install();

    // Whether the user is typing in another window, so that this one must not take the focus by itself.
    static bool IsTypingElsewhere(const QWindow* window);

    // Puts what an input method is still composing into its text. This happens by itself before each command
    // that the user gives with the mouse, a shortcut or by closing a window.
    static void CommitComposition();
    // Whether that is being done, or the input method does it itself, as some do before they pass on a click
    // or Ctrl+Enter. The command follows at once, so the user doesn't see what a field proposes for the text.
    static bool IsCommitting();

    // Treats a window that comes back by itself like a new one, also if the user has just typed in it. Until
    // the user goes to one of its fields, text is refused however late it comes.
    static void KeepKeysFrom(QWindow& window);
    // Refuses text in a dialog that the user may take for the window that was asked for. Other keys, such as
    // Enter and Esc, answer it at once.
    static void KeepTextFrom(QWindow& dialog);

    // Call this before a key that would otherwise belong to a text opens a window, such as Enter in an empty
    // line. What is typed next is meant for that window.
    static void TreatKeyAsCommand();

    // Call this when the user is typing a text that belongs to this window, or to one that is about to open
    // from it.
    static void ContinueIn(QWindow& window);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    using QObject::QObject;
    void NoteShown(QWindow& window);
    // Returns whether the event belongs to a click that was meant for another window.
    bool IsStrayClick(QWindow& window, const QMouseEvent& event);
    // Returns whether the window must not get what was typed.
    bool Refuses(const QWindow& window, const QEvent& event);
    // Sends what the window must not get to the old text. Returns false, after a beep, if that cannot take
    // it.
    bool PassOn(const QWindow& window, const QEvent& event);
    bool Drop(const QEvent& event);
    // Returns whether what an input method is composing no longer belongs to the old text. That one keeps
    // what it has got.
    bool EndsOldWord();
    void NoteKey(QWindow& window, const QKeyEvent& key);
    void NoteTyping(QWindow& window, const QEvent& event);
    void NoteTime(const QEvent& event);
    bool IsTypingWithin(std::chrono::milliseconds pause) const;
    // Whether the event comes so soon after what was typed last.
    bool FollowsWithin(std::chrono::milliseconds pause, const QEvent& event) const;

    struct Newcomer {
        QPointer<QWindow> window;
        std::chrono::milliseconds pause; // How long no key must have come before this window gets one.
        bool passesOn;                   // Whether its keys belong to the old text.
        bool refusesText;                // However late it comes, until the user goes to a field.
        bool takesSpace = false;         // Whether the user has chosen a button with Tab.
    };
    Newcomer* Find(const QWindow& window);
    // What the event loop has been doing since it ran last. A window that appears meanwhile was opened by it.
    enum class Handling { Other, Key, Escape };

    QPointer<QWindow> typedIn_;
    QElapsedTimer sinceTyping_; // Invalid if something other than typing was the user's last action.
    quint64 typedAt_ = 0;       // When the desktop got the last key, or 0 for an input method's text.
    std::chrono::milliseconds rhythm_{}; // The average time between the user's keys.
    std::vector<Newcomer> newcomers_;
    Handling handling_ = Handling::Other;
    bool isComposing_ = false; // Whether an input method's unfinished text is in the old window.
    QString composition_;      // What an input method is composing in this control.
    QPointer<QWidget> composer_;
    QString cleared_; // What an input method has just taken away from there.
    QElapsedTimer sinceCleared_;
    bool isCommitting_ = false; // See IsCommitting. It lasts until the next key or click.
    QString committed_;         // by CommitComposition, until more is composed
    QElapsedTimer sinceCommit_;
    const QWindow* clickedIn_ = nullptr; // Only compared; it may be gone.
    Qt::MouseButton clickedButton_ = Qt::NoButton;
    bool clickedMenu_ = false; // whether that was a menu or another popup
    quint64 clickedAt_ = 0;
    QElapsedTimer sinceClosed_;          // since that window closed
    QPoint clickedPlace_, enteredPlace_; // the latter in the window's own coordinates
    bool isStrayClick_ = false;
};

}
