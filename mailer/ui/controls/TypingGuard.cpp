#include "ui/controls/TypingGuard.h"

#include <QAbstractButton>
#include <QApplication>
#include <QDialog>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QStyleHints>
#include <QTimer>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <chrono>
#include <memory>

#include "ui/base/Desktop.h"
#include "ui/controls/WindowInput.h"

namespace mailer {
namespace {

using std::chrono::milliseconds;

// After a shorter pause, keys still belong to what the user was typing. A question that follows Esc may have
// been expected.
constexpr milliseconds kPause(1000), kPauseAfterEscape(500);
// Closer events belong to one key: Qt reports it twice, and it may be held down.
constexpr milliseconds kSameKey(40);
// A window that comes up within this time after a key can surprise the user, who may only be thinking.
constexpr milliseconds kTypingTime(3000);
// Until then, a click where an editor has just closed may be the second one of a slow double click on "Send".
constexpr milliseconds kSlowestClick(1000);
// A user cannot cancel a word with Esc and click within this time.
constexpr milliseconds kSameClick(50);
// An input method may repeat a text that was committed within this time.
constexpr milliseconds kRepeatTime(2000);
// A longer time between two keys is a pause, and says nothing about how fast the user types.
constexpr milliseconds kSlowestRhythm(1500);

constexpr auto kCommandKeys = Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier;

QPointer<TypingGuard> theGuard; // A test may run the program several times.

// A list may also take letters, to find an entry, but it has no text around the caret.
bool IsText(const QWidget* control) {
    return control && control->testAttribute(Qt::WA_InputMethodEnabled) &&
           control->inputMethodQuery(Qt::ImSurroundingText).isValid();
}

// Such keys write nothing themselves, but belong to what is being typed. Dead keys and those of input methods
// arrive only if nothing composes them.
bool IsModifier(int key) {
    return (key >= Qt::Key_Shift && key <= Qt::Key_ScrollLock) || key == Qt::Key_AltGr ||
           key == Qt::Key_Super_L || key == Qt::Key_Super_R ||
           (key >= Qt::Key_Multi_key && key <= Qt::Key_Dead_Longsolidusoverlay) || key == Qt::Key_unknown ||
           key == 0;
}

bool WritesSomething(const QKeyEvent& key) {
    return !(key.modifiers() & kCommandKeys) && !key.text().isEmpty() && key.text()[0].isPrint();
}

// Whether the user takes the window for one with a text, because another window has lost the focus unnoticed.
// In a dialog, letters press buttons.
bool IsStrayLetter(const QKeyEvent& key, const QWidget* control) {
    return WritesSomething(key) && !(control && qobject_cast<const QDialog*>(control->window()));
}

// Whether the key writes, deletes or moves the caret in a text.
bool BelongsToText(const QKeyEvent& key, const QWidget& text) {
    switch (key.key()) {
        case Qt::Key_Backspace:
        case Qt::Key_Delete:
        case Qt::Key_Left:
        case Qt::Key_Right:
        case Qt::Key_Up:
        case Qt::Key_Down:
        case Qt::Key_Home:
        case Qt::Key_End:
        case Qt::Key_PageUp:
        case Qt::Key_PageDown:
        case Qt::Key_Tab:
        case Qt::Key_Backtab:
            return !(key.modifiers() & (Qt::AltModifier | Qt::MetaModifier));
        case Qt::Key_Return:
        case Qt::Key_Enter: // In a single line, it confirms.
            return !(key.modifiers() & kCommandKeys) && text.inputMethodHints().testFlag(Qt::ImhMultiLine);
        default:
            return WritesSomething(key);
    }
}

bool HasText(const QInputMethodEvent& event) {
    return !event.commitString().isEmpty() || !event.preeditString().isEmpty();
}

// GNOME also shows the accent of a dead key as a text that is being composed. It is no word, and may still be
// shown after its letter. Some accents, such as the caron, count as letters.
bool HasLetter(const QString& text) {
    return std::ranges::any_of(text, [](QChar c) {
        return (c.isLetter() && c.category() != QChar::Letter_Modifier) || c.isSurrogate();
    });
}

const QWidget* WidgetOf(const QWindow* window) {
    return window && window->handle() ? QWidget::find(window->winId()) : nullptr;
}

bool IsOnMenu(const QPoint& globalPlace) {
    const QWidget* window = QApplication::topLevelAt(globalPlace);
    return window && window->windowType() == Qt::Popup;
}

bool AsksForSecret(const QWindow& window) {
    const QWidget* widget = WidgetOf(&window);
    return widget && std::ranges::any_of(widget->findChildren<QLineEdit*>(), [](const QLineEdit* field) {
               return field->echoMode() != QLineEdit::Normal;
           });
}

}

void TypingGuard::Install() {
    if (theGuard) return;
    theGuard = new TypingGuard(qApp);
    qApp->installEventFilter(theGuard);
}

bool TypingGuard::IsTypingElsewhere(const QWindow* window) {
    return theGuard && theGuard->typedIn_ && theGuard->typedIn_ != window &&
           theGuard->IsTypingWithin(kTypingTime);
}

void TypingGuard::CommitComposition() {
    if (!theGuard || theGuard->composition_.isEmpty()) return;
    const QString text = theGuard->composition_;
    const QScopedValueRollback committing(theGuard->isCommitting_, true);
    theGuard->committed_.clear();
    QInputMethod* method = QGuiApplication::inputMethod();
    method->commit();
    // Under Wayland, some versions of Qt leave the text as it is, and so does Fcitx.
    if (!std::exchange(theGuard->composition_, {}).isEmpty() && theGuard->composer_) {
        QInputMethodEvent event;
        event.setCommitString(text);
        QCoreApplication::sendEvent(theGuard->composer_, &event);
    }
    theGuard->committed_ = text;
    theGuard->sinceCommit_.start();
    method->reset(); // Fcitx commits the text only now.
}

bool TypingGuard::IsCommitting() { return theGuard && theGuard->isCommitting_; }

void TypingGuard::KeepKeysFrom(QWindow& window) {
    if (!theGuard) return;
    const bool passesOn = IsTypingElsewhere(&window);
    // Showing the window has already made it a new one, but one that takes text after a pause.
    std::erase_if(theGuard->newcomers_, [&](const Newcomer& each) { return each.window == &window; });
    theGuard->newcomers_.push_back({&window, std::max(kPause, 2 * theGuard->rhythm_), passesOn, true});
    theGuard->sinceTyping_.start();
}

void TypingGuard::KeepTextFrom(QWindow& dialog) {
    if (theGuard && !theGuard->Find(dialog)) theGuard->newcomers_.push_back({&dialog, {}, false, true});
}

void TypingGuard::TreatKeyAsCommand() {
    if (!theGuard) return;
    theGuard->handling_ = Handling::Key;
    QTimer::singleShot(0, theGuard, [] { theGuard->handling_ = Handling::Other; });
    theGuard->sinceTyping_.invalidate();
}

void TypingGuard::ContinueIn(QWindow& window) {
    if (!theGuard) return;
    std::erase_if(theGuard->newcomers_, [&](const Newcomer& each) { return each.window == &window; });
    theGuard->typedIn_ = &window;
    theGuard->handling_ = Handling::Other;
    theGuard->sinceTyping_.start();
}

bool TypingGuard::IsStrayClick(QWindow& window, const QMouseEvent& event) {
    if (event.type() != QEvent::MouseButtonPress) return isStrayClick_;
    isStrayClick_ = false;
    const Qt::WindowType type = window.type();
    // The first click of a double click closes a list of suggestions.
    const bool isList = type == Qt::ToolTip && window.flags().testFlag(Qt::WindowDoesNotAcceptFocus);
    // Under Wayland, positions in different windows cannot be compared. There, the mouse has moved if it is
    // no longer where it entered this window.
    const bool isGlobal = WindowsMayChoosePlace();
    // A click beside a menu closes it, and then reaches the window below. One in it chooses an entry. Under
    // X11, the first menu gets both, and the clicks in its submenus as well.
    const bool isMenu = type == Qt::Popup;
    if (isMenu && isGlobal && !IsOnMenu(event.globalPosition().toPoint())) return false;
    if (type == Qt::ToolTip && !isList) return false;
    const QStyleHints& hints = *QGuiApplication::styleHints();
    const QPoint place = (isGlobal ? event.globalPosition() : event.position()).toPoint();
    // At the place of "Send", another editor has the same button, and a message window has "Reply", so the
    // hand may also tremble or be slow. Elsewhere, the user may already be choosing the next message.
    const QWidget* widget = WidgetOf(&window);
    const bool isButton =
        widget && qobject_cast<const QAbstractButton*>(widget->childAt(event.position().toPoint()));
    // The button that has opened a menu is just beside the first entry, and may be meant again.
    const int slip =
        isButton ? (clickedMenu_ ? 1 : 2) * hints.startDragDistance() : hints.mouseDoubleClickDistance();
    const int pause = hints.mouseDoubleClickInterval();
    const qint64 afterClosing = isButton ? kSlowestClick.count() : pause;
    const bool isSamePlace = (place - (isGlobal ? clickedPlace_ : enteredPlace_)).manhattanLength() <= slip;
    const bool isSoon = event.timestamp() - clickedAt_ < static_cast<quint64>(pause) ||
                        (sinceClosed_.isValid() && sinceClosed_.elapsed() < afterClosing);
    isStrayClick_ = !isList && !isMenu && clickedIn_ && clickedIn_ != &window &&
                    event.button() == clickedButton_ && isSamePlace && isSoon;
    if (!isStrayClick_) { // Otherwise, a third click is not meant for this window either.
        clickedIn_ = &window;
        clickedMenu_ = isMenu;
        clickedButton_ = event.button();
        sinceClosed_.invalidate();
    }
    clickedAt_ = event.timestamp();
    clickedPlace_ = place;
    if (isStrayClick_) ReturnToOpened();
    return isStrayClick_;
}

bool TypingGuard::eventFilter(QObject* watched, QEvent* event) {
    if (const QEvent::Type type = event->type();
        (type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick ||
         type == QEvent::MouseButtonRelease) &&
        event->spontaneous() && watched->isWindowType() &&
        IsStrayClick(static_cast<QWindow&>(*watched), static_cast<const QMouseEvent&>(*event)))
        return true;
    if (event->isInputEvent()) isCommitting_ = false;
    switch (event->type()) {
        case QEvent::Enter:
            if (watched->isWindowType())
                enteredPlace_ = static_cast<const QEnterEvent*>(event)->position().toPoint();
            return false;
        case QEvent::MouseButtonPress:
        case QEvent::TouchBegin:
        case QEvent::TabletPress:
            if (!event->spontaneous() || !watched->isWindowType()) return false;
            // Under Wayland, GNOME takes the word away just before it reports the click.
            if (!cleared_.isEmpty() && !sinceCleared_.hasExpired(kSameClick.count())) composition_ = cleared_;
            cleared_.clear();
            CommitComposition();
            isComposing_ = false;
            sinceTyping_.invalidate();
            std::erase_if(newcomers_,
                          [&](const Newcomer& each) { return !each.refusesText || each.window == watched; });
            return false;
        case QEvent::Shortcut:
            CommitComposition();
            return false;
        case QEvent::Close: // The desktop keeps the click into the title bar, and Alt+F4, to itself.
            // Tool tips and progress windows close by themselves, while the user is in the middle of a word.
            if (watched != QGuiApplication::focusWindow()) return false;
            CommitComposition();
            if (event->spontaneous()) sinceTyping_.invalidate();
            return false;
        case QEvent::Show:
            if (watched->isWindowType()) NoteShown(static_cast<QWindow&>(*watched));
            return false;
        case QEvent::Hide:
            if (!watched->isWindowType()) return false;
            std::erase_if(newcomers_, [&](const Newcomer& each) { return each.window == watched; });
            // An editor is disabled while its message is being saved and sent. A menu closes at once. So does
            // a calendar, but it may have covered the "OK" that is meant next.
            if (const QWidget* widget = WidgetOf(static_cast<const QWindow*>(watched));
                watched == clickedIn_ && widget &&
                (!widget->isEnabled() || qobject_cast<const QMenu*>(widget)))
                sinceClosed_.start();
            return false;
        case QEvent::ShortcutOverride:
        case QEvent::KeyPress: {
            if (!event->spontaneous() || !watched->isWindowType()) return false;
            auto& window = static_cast<QWindow&>(*watched);
            const auto& key = static_cast<const QKeyEvent&>(*event);
            if (Refuses(window, key)) {
                if (event->type() == QEvent::KeyPress && !IsModifier(key.key())) PassOn(window, key);
                event->accept(); // It is no shortcut either.
                return true;
            }
            NoteKey(window, key); // A shortcut brings no KeyPress.
            return false;
        }
        case QEvent::InputMethod: {
            // Dead keys and input methods send the text to the control itself.
            auto* control = qobject_cast<QWidget*>(watched);
            QWindow* window = control ? control->window()->windowHandle() : nullptr;
            const auto& input = static_cast<const QInputMethodEvent&>(*event);
            // Some input methods, such as Hangul, answer a reset by sending the text once more.
            if (!committed_.isEmpty() && input.preeditString().isEmpty() &&
                input.commitString() == committed_ && !sinceCommit_.hasExpired(kRepeatTime.count()))
                return true;
            if (HasText(input)) committed_.clear();
            if (isComposing_ && window && window != typedIn_ && AsksForSecret(*window) && EndsOldWord()) {
                isComposing_ = !input.preeditString().isEmpty();
                return true;
            }
            const bool isForNobody = !window || (!HasText(input) && !isComposing_);
            // What was begun for the old text is finished there, however long the user takes to choose.
            if (isForNobody || (!Refuses(*window, input) && (!isComposing_ || window == typedIn_))) {
                cleared_ = HasText(input) || !HasLetter(composition_) ? QString() : composition_;
                sinceCleared_.start();
                isCommitting_ |= !input.commitString().isEmpty() && HasLetter(composition_);
                composition_ = input.preeditString();
                composer_ = control;
                if (!isForNobody) NoteTyping(*window, input);
                return false;
            }
            const bool isTaken = PassOn(*window, input);
            isComposing_ = isTaken && !input.preeditString().isEmpty();
            // Otherwise the input method would offer the same text again with the next key.
            if (!isTaken) QTimer::singleShot(0, this, [] { QGuiApplication::inputMethod()->reset(); });
            return true;
        }
        default:
            return false;
    }
}

bool TypingGuard::IsTypingWithin(milliseconds pause) const {
    return sinceTyping_.isValid() && !sinceTyping_.hasExpired(pause.count());
}

// While the program was busy, keys have waited for it.
bool TypingGuard::FollowsWithin(milliseconds pause, const QEvent& event) const {
    if (IsTypingWithin(pause)) return true;
    if (!sinceTyping_.isValid() || !event.isInputEvent() || typedAt_ == 0) return false;
    const quint64 time = static_cast<const QInputEvent&>(event).timestamp();
    // Under Wayland, KDE gives all keys that an input method passes on the time of the last mouse event.
    return time > typedAt_ && time - typedAt_ < static_cast<quint64>(pause.count());
}

void TypingGuard::NoteShown(QWindow& window) {
    const bool isPartOfAnother = window.type() == Qt::Popup || window.type() == Qt::ToolTip;
    if (isPartOfAnother || handling_ == Handling::Key || &window == typedIn_ || !IsTypingWithin(kTypingTime))
        return;
    // Without a focus, the user is working with another program, and has opened this window from there.
    if (!QGuiApplication::focusWindow() && newcomers_.empty()) return;
    // Somebody who looks for each key sees the window late, and makes longer pauses.
    const milliseconds pause = handling_ == Handling::Escape ? kPauseAfterEscape : kPause;
    // A letter, however late, may be meant for the text, and would press a button here.
    const bool isDialog = qobject_cast<const QDialog*>(WidgetOf(&window)) != nullptr;
    newcomers_.push_back({&window, std::max(pause, 2 * rhythm_), true, isDialog});
    sinceTyping_.start(); // Nobody answers a question before reading it.
}

TypingGuard::Newcomer* TypingGuard::Find(const QWindow& window) {
    const auto found =
        std::ranges::find(newcomers_, &window, [](const Newcomer& each) { return each.window.data(); });
    return found == newcomers_.end() ? nullptr : &*found;
}

bool TypingGuard::Refuses(const QWindow& window, const QEvent& event) {
    Newcomer* newcomer = Find(window);
    if (!newcomer) return false;
    if (FollowsWithin(newcomer->pause, event)) return true;
    // A text outside of all fields is meant for another window, and so are the keys that follow it.
    if (newcomer->refusesText && event.isInputEvent() && !IsText(QApplication::focusWidget())) {
        const auto& key = static_cast<const QKeyEvent&>(event);
        newcomer->passesOn = false;
        // Arrows and Backspace belong to a text as well, but Tab and the space bar press a button. A letter
        // shows that the Tab was part of a text, too.
        const bool writes = WritesSomething(key);
        if (key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab) newcomer->takesSpace = true;
        if (writes && key.key() != Qt::Key_Space) newcomer->takesSpace = false;
        return writes && !newcomer->takesSpace;
    }
    std::erase_if(newcomers_, [&](const Newcomer& each) { return each.window == &window; });
    return false;
}

bool TypingGuard::PassOn(const QWindow& window, const QEvent& event) {
    if (Newcomer* newcomer = Find(window)) {
        // After a pause, the user may have seen the window and be typing the password that it asks for.
        if (!FollowsWithin(newcomer->pause / 2, event) && AsksForSecret(window)) newcomer->passesOn = false;
        if (!newcomer->passesOn) return Drop(event);
    }
    if (event.type() == QEvent::KeyPress && typedIn_ && AreKeysKept(*typedIn_)) {
        const std::unique_ptr<QEvent> copy(event.clone());
        QCoreApplication::sendEvent(typedIn_, copy.get());
        return true;
    }
    const QWidget* old = typedIn_ && typedIn_->isVisible() ? WidgetOf(typedIn_) : nullptr;
    QWidget* text = old ? old->focusWidget() : nullptr; // Tab may have moved it.
    const auto* key = event.type() == QEvent::KeyPress ? static_cast<const QKeyEvent*>(&event) : nullptr;
    if (!text || !text->isVisible() || !text->isEnabled() || !IsText(text) ||
        (key && !BelongsToText(*key, *text)))
        return Drop(event);
    NoteTime(event);
    const std::unique_ptr<QEvent> copy(event.clone());
    QCoreApplication::sendEvent(text, copy.get());
    return true;
}

// Under GNOME, an input method goes on with the word of the old text in a field for a password. So after a
// pause, the rest of the word may be the password, and is dropped.
bool TypingGuard::EndsOldWord() {
    if (composition_.isEmpty()) return true; // It has ended before.
    if (IsTypingWithin(std::max(kPause / 2, rhythm_))) return false;
    const QScopedValueRollback pause(sinceTyping_);
    QInputMethodEvent event;
    event.setCommitString(std::exchange(composition_, {}));
    if (composer_) QCoreApplication::sendEvent(composer_, &event);
    QApplication::beep();
    return true;
}

bool TypingGuard::Drop(const QEvent& event) {
    NoteTime(event);
    const bool isRepeated =
        event.type() == QEvent::KeyPress && static_cast<const QKeyEvent&>(event).isAutoRepeat();
    if (!isRepeated) QApplication::beep();
    return false;
}

void TypingGuard::NoteKey(QWindow& window, const QKeyEvent& key) {
    if (IsModifier(key.key())) return;
    clickedIn_ = nullptr; // The next click is not the second one of a double click.
    isComposing_ = false;
    QTimer::singleShot(0, this, [this] { handling_ = Handling::Other; });
    const QWidget* control = QApplication::focusWidget(); // An open menu does not change it.
    // Esc in a text may have been a slip, and what it opens comes as a surprise, also after a long thought.
    if (key.key() == Qt::Key_Escape && &window == typedIn_ &&
        (IsText(control) || IsTypingWithin(kTypingTime))) {
        handling_ = Handling::Escape;
        NoteTime(key);
        return;
    }
    const bool isInMenu = qobject_cast<const QMenu*>(QApplication::activePopupWidget()) != nullptr;
    // Between letters, the space bar writes. After a pause, it is a command.
    const milliseconds pause = key.key() == Qt::Key_Space ? kPause : kTypingTime;
    const bool belongsToText =
        IsText(control) ? BelongsToText(key, *control) : IsTypingWithin(pause) && IsStrayLetter(key, control);
    if (!isInMenu && belongsToText) {
        handling_ = Handling::Other; // A text opens no windows, so one that appears now only happens to.
        NoteTyping(window, key);
    } else {
        handling_ = Handling::Key;
        sinceTyping_.invalidate();
    }
}

void TypingGuard::NoteTyping(QWindow& window, const QEvent& event) {
    if (IsTypingWithin(kSlowestRhythm) && !IsTypingWithin(kSameKey))
        rhythm_ = (3 * rhythm_ + milliseconds(sinceTyping_.elapsed())) / 4;
    typedIn_ = &window;
    NoteTime(event);
}

void TypingGuard::NoteTime(const QEvent& event) {
    sinceTyping_.start();
    typedAt_ = event.isInputEvent() ? static_cast<const QInputEvent&>(event).timestamp() : 0;
}

}
