#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QPointer>
#include <optional>

class QKeyEvent;
class QWidget;
class QWindow;

namespace mailer {

// Corrects which window gets keys and the focus, and which one is in front, for all windows of the program:
//
// - A key without modifiers belongs to an open list or menu, not to a shortcut of the window behind it, and a
//   key that has closed a list does nothing else.
// - A key that is held down repeats only in the window where it was pressed.
// - Ctrl+Enter that is pressed twice does nothing in the window that comes up after the first. Neither does a
//   key that has taken away the message on display, and thus closed its window; see DropRepeatedKey.
// - A key that is pressed twice runs no command of a window that the first press has blocked with a dialog.
// - After a click that leaves the focus elsewhere, such as one on a tab or a status bar, or one that only
//   closes a menu, no key deletes messages; see HoldDeletingKeys.
// - A click drops nothing that was dragged before it.
// - A click that opens a menu chooses nothing in it, even if the mouse moves during the click.
// - Shift+F10 opens the same menu as the menu key, which many keyboards lack.
// - Tab reaches all buttons of a dialog.
// - Return presses the button that the user has chosen with Tab. On a check box or radio button, it presses
//   the dialog's default one, whatever the desktop's theme.
// - A window that stays on top makes way for a dialog that blocks it.
// - A window gets the focus back after the dialogs that were opened from it.
// - On Wayland, a window that a dialog blocks brings that dialog to the front when it gets the focus.
//
// There is one for each QApplication, which owns it.
class WindowInput final : public QObject {
public:
    static void Install();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    WindowInput();
    bool OverridePopupKey(QWindow& window, QKeyEvent& key);
    bool IsHeldForAnother(const QWindow& window, const QKeyEvent& key);
    bool IsSentTwice(const QWindow& window, const QKeyEvent& key);
    void NoteSent(const QWindow* window, const QKeyEvent& key);
    bool KeepKey(QWindow& window, QKeyEvent& key);
    bool IsForClosedWindow(const QWindow& window, const QKeyEvent& key);
    void NoteClosed(const QWindow& window);
    void NoteClick(const QWindow& window, const QPoint& place);
    void LeaveMenuBar();
    void NoteKey(const QWindow& window);
    friend void HoldDeletingKeys(const QWidget& window);
    friend bool AreDeletingKeysHeld();
    friend void DropRepeatedKey(const QWidget& closing);
    friend bool IsKeyForClosedWindow();
    friend bool IsKeyRepeated();
    friend void PassKeysTo(QWidget& window);
    friend void ReturnToOpened();

    QPointer<const QWindow> pressedIn_;
    bool isRepeated_ = false; // See IsKeyRepeated.
    int releasedKey_ = 0;
    quint64 releasedAt_ = 0;
    QElapsedTimer sinceReleased_;
    QPointer<const QWindow> sentIn_; // where Ctrl+Enter was pressed last
    quint64 sentAt_ = 0;             // The program's own time if the desktop's isn't reliable.
    quint64 sentTimestamp_ = 0;      // the desktop's
    QElapsedTimer sinceClosed_;      // since that window closed while it was disabled and had the focus
    // Where the last key was the Ctrl+Enter for a window that was not open yet. The user sees nothing happen,
    // and may press it again much later.
    QPointer<const QWindow> finishedIn_;
    struct Press {
        QPointer<const QWindow> window;
        int key = 0;
        quint64 time = 0;
    };
    Press last_;    // without modifiers; empty if the user has clicked since
    Press closing_; // the one that closed its window; its time is that of the last repetition
    QElapsedTimer sinceClosing_;
    // The last window that has closed while the user was in it, for IsKeyForClosedWindow.
    QElapsedTimer sinceLeft_;
    quint64 leftAt_ = 0; // the time of the last key that was for that window
    QPointer<const QWindow> focused_;
    QPointer<QWidget> beforeMenuBar_; // had the focus before the menu bar
    QPointer<const QWindow> clickedIn_;
    QPointer<const QWindow> leftByClick_; // It had the focus then, and no other window has got it since.
    QPointer<const QWindow> heldIn_;      // See HoldDeletingKeys.
    bool isHeld_ = false;                 // Whether this holds for the next key.
    bool isKeyHeld_ = false;              // Whether it holds for the one that is being pressed.
    bool isForwarding_ = false;
    QPointer<QWidget> opened_; // See ReturnToOpened.
    QElapsedTimer sinceOpened_;
    // The key press that closed a list, which is yet to come.
    int spentKey_ = 0;
    quint64 spentAt_ = 0;
};

// Call this when a window closes because what it showed was deleted or moved away. If the user has just done
// that with a key, and presses it again at once, the key does nothing in the next window: it would take away
// another message there.
void DropRepeatedKey(const QWidget& closing);

// Returns whether the key that is being pressed was meant for another window, which has closed before the
// user could notice. Commands that delete messages do nothing then: the user may have wanted to delete a word
// in the notepad. A dialog that blocks its window does not count, nor does a window with kSharesMessage or
// one that is disabled.
bool IsKeyForClosedWindow();

// Returns whether the key that is being pressed repeats because it is held down. Commands that delete
// messages do nothing then: the user would lose the next ones without having seen them.
bool IsKeyRepeated();

// The name of a window's property. It is true if the message that the window shows is also the selected one
// in the list behind it, so that a key that deletes it means the same there.
inline constexpr char kSharesMessage[] = "sharesMessage";

// The name of a control's property. It is true if keys delete messages in the control. Its own tabs are a
// part of it.
inline constexpr char kDeletesMessages[] = "deletesMessages";

// Until the user has pressed another key in the window, clicked in it or left it, keys that delete messages
// do nothing there. They would act on the list or the viewer, which has the focus, but the user is dealing
// with something else.
void HoldDeletingKeys(const QWidget& window);

// Returns whether this holds for the key that is being pressed.
bool AreDeletingKeysHeld();

// Tells Qt that the window has the focus, or is about to get it.
void SetActive(const QWindow& window);

// Gives the focus to the window after another one has closed. Some window managers, such as Xfwm4, choose the
// main window a moment later. Keys that another window gets meanwhile go to this one.
void TakeFocusBack(QWidget& window);

// Shows a window that leaves the focus to the one in use, but may cover it.
void ShowWithoutFocus(QWidget& window);

// Shows a window behind the one in use, which keeps the focus. Wayland desktops put it in front all the same.
void ShowBehind(QWidget& window);

// Shows a window that the user has asked for in `owner`. Some window managers, such as Metacity, may leave
// the focus there, where Del would delete something, so the new window takes it. It does not if the user has
// turned to another window meanwhile, or is typing.
void ShowFrom(const QWidget* owner, QWidget& window);

// Call this after the user has asked for a window to write in, or for one that may have been open already.
// Keys that still arrive in another one before it has the focus go to this one, unless the user is in the
// middle of a text there. Under Wayland, a window that was behind stays there if a menu that is closing gives
// the focus back to another one, so this one asks for it again.
void PassKeysTo(QWidget& window);

// Call this if the second click of a double click does nothing else. It has put the clicked window in front
// of the one that the first click may have opened, as far as PassKeysTo knows it, and that one returns.
void ReturnToOpened();

// Call this when the user has asked for a window to write in that opens a moment later, because its contents
// are still being read. The keys that are pressed meanwhile wait for it. In a list, Ctrl+A and Del would
// delete all messages instead of the text. A click drops them, and so does the next request, unless the user
// has finished them with Ctrl+Enter; see WriteFinishedText. Returns the number of this request.
int KeepKeys();
// Call this when the window is about to open. Only from then on does PassKeysTo hand over the keys, because
// what is written to one person must not get into another message that opens first.
void OfferKeptKeys(int request);
// Call this before the window is shown. Returns false if the user is still waiting for it. Otherwise, the
// keys that are offered end with Ctrl+Enter, and the user has gone on to something else. Then this writes
// them into the hidden window, where Tab leads from any other field to its main `text`. With `sends`, it also
// presses Ctrl+Enter there, but only if the user has written something, all of it in `text`, and no other
// key may have failed to have its effect.
bool WriteFinishedText(QWidget& window, QWidget& text, bool sends);
// Returns whether such a text still waits for its window: that of a request or, by default, any.
bool HasFinishedText(std::optional<int> request = {});
// Returns whether keys that are pressed in this window wait for another one.
bool AreKeysKept(const QWindow& window);
// Call this when the window has been opened or can't be.
void DropKeptKeys(int request);

}
