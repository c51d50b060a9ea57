#include "ui/controls/WindowInput.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDeadlineTimer>
#include <QDialog>
#include <QDialogButtonBox>
#include <QDrag>
#include <QKeyEvent>
#include <QMenuBar>
#include <QPushButton>
#include <QRadioButton>
#include <QScopedValueRollback>
#include <QStatusBar>
#include <QStyleHints>
#include <QTabBar>
#include <QTabWidget>
#include <QTimer>
#include <QWindow>
#include <algorithm>
#include <chrono>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "ui/base/Desktop.h"
#include "ui/base/OffScreen.h"
#include "ui/controls/PressKey.h"
#include "ui/controls/TypingGuard.h"
#include "ui/tree/XTreeView.h"

namespace mailer {
namespace {

constexpr std::chrono::milliseconds kActivationTime(300), kReturnTime(500);
constexpr std::chrono::milliseconds kNoticeTime(250); // until the user notices that a window has closed
constexpr std::chrono::milliseconds kRepetition(40);  // A user cannot press a key again so fast.
constexpr std::chrono::seconds kPreparation(3); // After that, the user may have turned to something else.
constexpr auto kShortcutKeys = Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier;
constexpr char kIsBlocked[] = "isBlocked"; // A window's property.
constexpr char kIsChosen[] = "isChosen";   // A button's property: the user has moved the focus to it.

QPointer<WindowInput> theInput; // A test may run the program several times.

bool IsReturn(const QKeyEvent& key) { return key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter; }

// Fcitx passes on keys without their time. Under Wayland, KDE gives those that any input method passes on the
// time of the last mouse event. X11 uses this clock as well.
quint64 TimeOf(const QKeyEvent& key) {
    if (key.timestamp() != 0 && WindowsMayChoosePlace()) return key.timestamp();
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::floor<std::chrono::milliseconds>(now).count();
}

bool WritesText(const QKeyEvent& key) { return !key.text().isEmpty() && key.text()[0].isPrint(); }

bool IsSending(const QKeyEvent& key) { return IsReturn(key) && key.modifiers() & Qt::ControlModifier; }

// Joins an accent with the letter that follows it. Text fields leave this to an input method, but lists have
// none. Returns nothing if the two don't fit.
QString JoinAccent(const QKeyEvent& accent, const QString& letter) {
    constexpr std::u16string_view kAccents = // from Key_Dead_Grave
        u"\u0300\u0301\u0302\u0303\u0304\u0306\u0307\u0308\u030A\u030B\u030C\u0327\u0328";
    const std::size_t index = accent.key() - Qt::Key_Dead_Grave;
    if (index >= kAccents.size()) return {};
    const QString joined = (letter + QChar(kAccents[index])).normalized(QString::NormalizationForm_C);
    return joined.size() == 1 ? joined : QString();
}

// Returns whether the key has its effect on a text in a hidden window. Esc and the function keys are
// commands, Shift+Tab leads to another field, some accents need an input method, and the clipboard may have
// changed since.
bool WorksUnseen(const QKeyEvent& key) {
    return key.key() != Qt::Key_Escape && key.key() != Qt::Key_Backtab && !key.matches(QKeySequence::Paste) &&
           (key.key() <= Qt::Key_ScrollLock || WritesText(key));
}

bool IsModifier(const QKeyEvent& key) {
    constexpr int kModifiers[] = {Qt::Key_Shift, Qt::Key_Control, Qt::Key_Alt, Qt::Key_Meta, Qt::Key_AltGr};
    return std::ranges::find(kModifiers, key.key()) != std::end(kModifiers);
}

// Returns whether a click there leaves the focus where it was. A tab that turns to another page leads into
// it.
bool IsOnBar(const QWidget& control, const QPoint& place) {
    if (qobject_cast<const QStatusBar*>(&control)) return true;
    const auto* tabs = qobject_cast<const QTabBar*>(&control);
    const bool hasPages = tabs && qobject_cast<const QTabWidget*>(tabs->parentWidget());
    return tabs && !(hasPages && tabs->tabAt(place) != tabs->currentIndex());
}

// Returns whether the user has clicked beside the list and the viewer, but the focus stays where it was. A
// click that closes a menu never moves it.
bool IsBesideMessages(const QWidget& window, const QPoint& place, bool closesMenu) {
    bool isBeside = false;
    // A dialog's owner is its parent too, but no part of the window.
    for (const QWidget* each = window.childAt(place); each;
         each = each == &window ? nullptr : each->parentWidget()) {
        if (each->property(kDeletesMessages).toBool()) return false;
        isBeside |= IsOnBar(*each, each->mapFrom(&window, place)) ||
                    (closesMenu && (each->focusPolicy() & Qt::ClickFocus));
    }
    return isBeside;
}

// The same for a click that a menu gets under X11, wherever it is.
bool IsBesideMessages(const QWidget& active, const QPoint& globalPlace) {
    const QWidget* clicked = QApplication::topLevelAt(globalPlace);
    if (!clicked) return !active.frameGeometry().contains(globalPlace);
    if (clicked == &active) return IsBesideMessages(active, active.mapFromGlobal(globalPlace), true);
    return clicked->windowType() != Qt::Popup;
}

// Not even a window that stays on top may hide the dialog that blocks it. A dialog whose owner stays on top
// is in front anyway. The widget's own flags do not change.
void MakeWayForDialog(QWindow& window) {
    for (const QWindow* owner = QGuiApplication::modalWindow(); owner; owner = owner->transientParent())
        if (owner->flags() & Qt::WindowStaysOnTopHint) return;
    window.setFlag(Qt::WindowStaysOnTopHint, false);
}

void BringBackAfterDialogs() {
    if (QGuiApplication::modalWindow()) return;
    for (QWindow* window : QGuiApplication::topLevelWindows()) { // the newest last
        const QWidget* widget = window->handle() ? QWidget::find(window->winId()) : nullptr;
        if (!widget || !(widget->windowFlags() & ~window->flags() & Qt::WindowStaysOnTopHint)) continue;
        window->setFlag(Qt::WindowStaysOnTopHint);
        window->raise();
    }
}

// Those that are gone become null, as a new window may have the address of an old one.
using Windows = QList<QPointer<const QWindow>>;

Windows VisibleWindows() {
    Windows windows;
    for (const QWindow* each : QGuiApplication::topLevelWindows())
        if (each->isVisible() && (each->type() == Qt::Window || each->type() == Qt::Dialog))
            windows.push_back(each);
    return windows;
}

// Returns whether the key is for the window's text. If it is a command, Qt would run it in the window that
// still has the focus.
bool IsForText(QObject& receiver, const QKeyEvent& key) {
    if (!(key.modifiers() & kShortcutKeys)) return true;
    QKeyEvent question(QEvent::ShortcutOverride, key.key(), key.modifiers(), key.text());
    question.ignore();
    QCoreApplication::sendEvent(&receiver, &question);
    return question.isAccepted();
}

// Leads the focus back to a window. The window manager may first give it to another one, and the keys that
// arrive there meanwhile go to the right window, too.
class WayBack final : public QObject {
public:
    // `others` are the windows that must not get its keys.
    WayBack(QWidget& window, Windows others) : QObject(&window), window_(window), others_(std::move(others)) {
        others_.removeOne(window.windowHandle());
        end_.setSingleShot(true);
        connect(&end_, &QTimer::timeout, this, &QObject::deleteLater);
        end_.start(kReturnTime);
        newest_ = this;
    }

    // As long as the user goes on typing, this window gets the keys, and asks for the focus after each. GNOME
    // refuses it under Wayland if another key is pressed before it gets the request.
    void KeepAsking() { keepsAsking_ = true; }

    // The user has begun to write in this window, so Ctrl+Enter is meant for it, too.
    void NoteText() { hasText_ = true; }

    // Does nothing if another window is to get the focus since.
    void TakeFocus() {
        if (newest_ != this) return;
        Insist();
        window_.activateWindow();
    }

    // Asks for the focus once more if another window gets it.
    void Insist() {
        connect(qApp, &QGuiApplication::focusWindowChanged, this, [this](QWindow* chosen) {
            if (newest_ == this && chosen && IsMistaken(chosen) && !std::exchange(hasInsisted_, true))
                window_.activateWindow();
        });
    }

    // Returns whether the key was not for this window, but for the one that is about to get the focus.
    static bool Redirect(const QWindow& window, QKeyEvent& key) {
        // These begin the choice of another window, such as Alt+Tab.
        constexpr Qt::Key kChoosing[] = {Qt::Key_Alt, Qt::Key_Meta, Qt::Key_Super_L, Qt::Key_Super_R};
        const bool isChoosing = std::ranges::find(kChoosing, key.key()) != std::end(kChoosing);
        if (!IsMistaken(&window)) {
            if (isChoosing) Cancel();
            return false;
        }
        if (isChoosing) newest_->keepsAsking_ = false; // It would take the focus from the chosen window.
        key.accept();
        if (key.type() == QEvent::ShortcutOverride) return true;
        const std::unique_ptr<QEvent> copy(key.clone());
        QWindow* target = newest_->window_.windowHandle();
        SetActive(*target); // Otherwise Tab would not lead from one field to the next.
        // The answer is finished. If it stayed open, the next one would become a part of it.
        if (newest_->hasText_ && IsReturn(key) && !IsForText(*target, key)) {
            const QPointer<WayBack> finished = newest_; // The next keys are for the other window again.
            if (PressKey(newest_->window_, QKeySequence(key.keyCombination()))) delete finished;
            return true;
        }
        if (WritesText(key)) newest_->NoteText();
        QCoreApplication::sendEvent(target, copy.get());
        if (IsMistaken(&window) && newest_->keepsAsking_) {
            newest_->end_.start();
            newest_->window_.activateWindow();
        }
        return true;
    }
    // Returns whether the window has got the focus, or none has, while another one is about to get it.
    static bool IsMistaken(const QWindow* window) {
        const QWindow* target = newest_ ? newest_->window_.windowHandle() : nullptr;
        return target && target->isVisible() && !target->property(kIsBlocked).toBool() &&
               (!window || newest_->others_.contains(window));
    }
    static bool LeadsTo(const QWidget& window) { return newest_ && &newest_->window_ == &window; }
    // The user has chosen a window.
    static void Cancel() { delete newest_; }

private:
    static inline QPointer<WayBack> newest_;
    QWidget& window_;
    Windows others_;
    QTimer end_;
    bool hasInsisted_ = false, keepsAsking_ = false, hasText_ = false;
};

// The keys for a window that is still being prepared; see KeepKeys.
struct KeptKeys {
    int request = 0;
    QPointer<const QWindow> window; // where they are pressed
    Windows others;                 // where they arrive if that one has closed
    QDeadlineTimer end;
    std::vector<std::unique_ptr<QEvent>> keys = {};
    bool isOffered = false; // See OfferKeptKeys.
    bool hasText = false;
    bool isFinished = false; // The last key is Ctrl+Enter. The next ones are for another window.
};
// All but the last are finished.
std::vector<KeptKeys> theKeptKeys;

// The keys that the user has not finished belong to the last request.
void DropUnfinishedKeys() { std::erase_if(theKeptKeys, std::not_fn(&KeptKeys::isFinished)); }

std::optional<KeptKeys> TakeOfferedKeys() {
    const auto offered = std::ranges::find(theKeptKeys, true, &KeptKeys::isOffered);
    if (offered == theKeptKeys.end()) return std::nullopt;
    std::optional<KeptKeys> keys = std::move(*offered);
    theKeptKeys.erase(offered);
    return keys;
}

// Qt may have missed which window has the focus, and letters still arrive there then, but shortcuts don't, or
// run in another window. Under Wayland, that happens if a dialog closes before Qt has heard of its focus, and
// everywhere if the focus changes while a menu is open. A key shows which window has it.
void NoticeFocus(const QWindow& window) {
    const QWindow* focused = QGuiApplication::focusWindow();
    const QWidget* active = QApplication::activeWindow();
    const bool isKnown = focused && (focused != &window || (active && active->windowHandle() == &window) ||
                                     QApplication::activePopupWidget());
    if (isKnown || window.type() == Qt::Popup || !window.isVisible() || window.property(kIsBlocked).toBool())
        return;
    SetActive(window);
}

// A click on a button takes the focus from the cell of a table that is being edited, which stores its text.
// The button's letter leaves the focus there, and the text would be lost if the window closes.
void StoreEditedCell() {
    QWidget* each = QApplication::focusWidget();
    while (each && !each->isWindow()) { // The owner of a dialog may be a table, too.
        each = each->parentWidget();
        if (qobject_cast<QAbstractItemView*>(each) || qobject_cast<TXTreeView*>(each))
            return each->setFocus();
    }
}

// A menu opens as soon as the button is pressed. If the mouse then moved by a few pixels, Qt would choose the
// entry under it when the button is released. The first one below an editor's menu bar is "Send", and on a
// low screen, a context menu covers the mouse, and that entry may be "Delete".
class MenuClicks final : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::Show && qobject_cast<QMenu*>(watched))
            isOpening_ = QGuiApplication::mouseButtons() & (Qt::LeftButton | Qt::RightButton);
        if (event->type() == QEvent::MouseButtonPress && watched->isWindowType()) {
            const auto& press = static_cast<const QMouseEvent&>(*event);
            // The second click of a double click may already be on the menu. Qt may not recognise it there,
            // because under Wayland it doesn't know where the desktop has put the menu. In other cases, the
            // flag is out of date: GNOME reports no release outside the program's windows.
            const quint64 interval = QGuiApplication::styleHints()->mouseDoubleClickInterval();
            // With the left button, a user who knows the menu may quickly click on its first entry, which is
            // only a little farther away.
            const bool isSecond = press.button() == Qt::RightButton ||
                                  (press.button() == button_ && DistanceOf(press) <= GetDragDistance());
            isOpening_ = isSecond && press.timestamp() - pressedAt_ < interval;
            button_ = press.button();
            pressedAt_ = press.timestamp();
            pressPoint_ = press.globalPosition();
        }
        return event->type() == QEvent::MouseButtonRelease && qobject_cast<QMenu*>(watched) &&
               std::exchange(isOpening_, false) && !IsDrag(static_cast<const QMouseEvent&>(*event));
    }

private:
    static int GetDragDistance() { return QGuiApplication::styleHints()->startDragDistance(); }

    // Returns how far the mouse has moved since the button was pressed.
    int DistanceOf(const QMouseEvent& event) const {
        return (event.globalPosition() - pressPoint_).toPoint().manhattanLength();
    }

    // Returns whether the user has moved to an entry with the button held down, to choose it by releasing the
    // button. The first entry below a title is so near that only the time distinguishes a drag to it from a
    // slip.
    bool IsDrag(const QMouseEvent& release) const {
        constexpr quint64 kLongestClick = 300, kLongestSlip = 500; // ms
        const quint64 duration = release.timestamp() - pressedAt_;
        const bool isSlow = button_ == Qt::LeftButton && duration >= kLongestSlip;
        return duration >= kLongestClick && DistanceOf(release) > GetDragDistance() * (isSlow ? 1 : 2);
    }

    bool isOpening_ = false; // with a button that is still pressed
    Qt::MouseButton button_ = Qt::NoButton;
    quint64 pressedAt_ = 0;
    QPointF pressPoint_;
};

// Belongs to a window that a dialog has blocked.
class FocusReturner final : public QObject {
public:
    static void Watch(QWidget& window) {
        const auto isOne = [](QObject* child) { return dynamic_cast<FocusReturner*>(child) != nullptr; };
        const bool takesFocus = !(window.windowFlags() & Qt::WindowDoesNotAcceptFocus);
        if (takesFocus && std::ranges::none_of(window.children(), isOne)) new FocusReturner(window);
    }

protected:
    // A dialog may be followed by another one, such as a question about its result, before the focus has come
    // back. The window manager chooses the next window only after the dialog has disappeared.
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::WindowBlocked) {
            if (!std::exchange(isBlocked_, true) && !wasActive_) {
                wasActive_ = QApplication::activeWindow() == &window_;
                others_ = VisibleWindows();
            }
        } else if (event->type() == QEvent::WindowUnblocked) {
            isBlocked_ = false;
            if (!wasActive_) return false;
            QTimer::singleShot(0, this, [this, way = QPointer(new WayBack(window_, others_))] {
                // The dialog may have opened a window, and the user goes on there.
                const auto isKnown = [this](const QWindow* each) { return others_.contains(each); };
                const bool returns = !isBlocked_ && std::exchange(wasActive_, false) && window_.isVisible() &&
                                     std::ranges::all_of(VisibleWindows(), isKnown);
                if (way && returns)
                    way->TakeFocus();
                else
                    delete way;
            });
        }
        return false;
    }

private:
    explicit FocusReturner(QWidget& window) : QObject(&window), window_(window) {
        window.installEventFilter(this);
    }

    QWidget& window_;
    Windows others_; // Those that were visible before the dialog.
    bool isBlocked_ = false, wasActive_ = false;
};

}

void WindowInput::Install() {
    if (!theInput) theInput = new WindowInput;
}

WindowInput::WindowInput() : QObject(qApp) {
    qApp->installEventFilter(this);
    qApp->installEventFilter(new MenuClicks(this));
    // A list or a dialog may have closed before the desktop reports its focus. Under Wayland, Qt would crash
    // as soon as another window asks for the focus, so the closed one needs a surface, which nobody sees.
    connect(qApp, &QGuiApplication::focusWindowChanged, this, [](QWindow* window) {
        if (window && !window->handle()) window->create();
    });
    // If a click in another window opens a menu, Wayland reports the new focus only then, and Qt ignores that
    // as long as a menu is open. Without this, it would return to the earlier window afterwards, and Del
    // would delete the message there.
    connect(qApp, &QGuiApplication::focusWindowChanged, this, [this](const QWindow* window) {
        // A user who comes back to the window sees where its focus is.
        const QPointer<const QWindow> left = std::exchange(focused_, window);
        if (left && left == heldIn_ && !(window && window->type() == Qt::Popup)) isHeld_ = false;
        if (window && window->type() != Qt::Popup && window != leftByClick_) leftByClick_ = nullptr;
        if (window && window == clickedIn_ && window->type() != Qt::Popup &&
            QApplication::activePopupWidget())
            SetActive(*window);
    });
    if (WindowsMayChoosePlace()) return;
    connect(qApp, &QGuiApplication::focusWindowChanged, this, [](const QWindow* window) {
        QWidget* dialog = QApplication::activeModalWidget();
        if (!window || !dialog || window == dialog->windowHandle() || window->type() == Qt::Popup) return;
        for (const QWindow* owner = window; owner; owner = owner->transientParent())
            if (owner == dialog->windowHandle()) return; // a window of the dialog's own
        dialog->raise();
        dialog->activateWindow();
        // Some desktops, such as GNOME, ignore this, but open a new window in front.
        QTimer::singleShot(kActivationTime, dialog, [dialog, blocked = QPointer<const QWindow>(window)] {
            if (!blocked || QGuiApplication::focusWindow() != blocked ||
                QApplication::activeModalWidget() != dialog || !dialog->windowHandle())
                return;
            TakeOffScreen(*dialog);
            dialog->windowHandle()->show();
        });
    });
}

bool WindowInput::eventFilter(QObject* watched, QEvent* event) {
    if (watched->isWindowType() &&
        (event->type() == QEvent::WindowBlocked || event->type() == QEvent::WindowUnblocked))
        watched->setProperty(kIsBlocked, event->type() == QEvent::WindowBlocked);
    if (event->type() == QEvent::WindowBlocked && watched->isWidgetType())
        if (auto* widget = static_cast<QWidget*>(watched); widget->isWindow()) FocusReturner::Watch(*widget);
    if (event->type() == QEvent::WindowBlocked && watched->isWindowType())
        MakeWayForDialog(static_cast<QWindow&>(*watched));
    if (event->type() == QEvent::WindowUnblocked) BringBackAfterDialogs();
    // Qt sends no keys to a blocked window, but its shortcuts would still run until the dialog has the focus.
    if (event->type() == QEvent::Shortcut) {
        const QWidget* active = QApplication::activeWindow(); // See NoticeFocus.
        const QWindow* focused = QGuiApplication::focusWindow();
        const QWindow* window = focused || !active ? focused : active->windowHandle();
        // The key may have been for a dialog that is gone.
        if (WayBack::IsMistaken(window) || (window && window->property(kIsBlocked).toBool())) return true;
        if (qobject_cast<QPushButton*>(watched)) StoreEditedCell();
        return false;
    }
    if (event->type() == QEvent::MouseButtonPress && event->spontaneous()) {
        // If the program was busy, Qt may have begun a drag although the button had been released. This click
        // would drop it, whichever button it is. During a real drag, another button is held down.
        const auto& press = static_cast<const QMouseEvent&>(*event);
        if (press.buttons() == press.button()) QDrag::cancel();
        WayBack::Cancel();
        DropUnfinishedKeys();
        last_ = closing_ = {};
        finishedIn_ = nullptr;
        sinceLeft_.invalidate();
        if (watched->isWindowType())
            NoteClick(static_cast<const QWindow&>(*watched), press.position().toPoint());
    }
    if (event->type() == QEvent::Hide && watched->isWindowType())
        NoteClosed(static_cast<const QWindow&>(*watched));
    if (event->type() == QEvent::Hide && closing_.key != 0 && watched == closing_.window)
        sinceClosing_.start();
    // An editor is disabled while its message is being saved and sent.
    if (event->type() == QEvent::Hide && watched == sentIn_ && watched == QGuiApplication::focusWindow())
        if (const QWidget* editor = QWidget::find(sentIn_->winId()); editor && !editor->isEnabled())
            sinceClosed_.start();
    if (event->type() == QEvent::KeyRelease && watched->isWindowType()) {
        const auto& key = static_cast<const QKeyEvent&>(*event);
        releasedKey_ = key.key();
        releasedAt_ = key.timestamp();
        sinceReleased_.start();
        // While Ctrl+Enter is held down, X11 releases it before each repetition.
        if (sentAt_ != 0 && IsReturn(key) && key.modifiers() & Qt::ControlModifier) sentAt_ = TimeOf(key);
    }
    // Qt sends Tab to the leftmost button, although others come before it in the tab order, and to hidden
    // tabs, where it ends.
    if (event->type() == QEvent::Show) {
        if (auto* buttons = qobject_cast<QDialogButtonBox*>(watched)) buttons->setFocusProxy(nullptr);
        if (const auto* book = qobject_cast<QTabWidget*>(watched); book && book->tabBar()->isHidden())
            book->tabBar()->setFocusPolicy(Qt::NoFocus);
    }
    if (event->type() == QEvent::FocusIn && qobject_cast<QPushButton*>(watched)) {
        const Qt::FocusReason reason = static_cast<const QFocusEvent*>(event)->reason();
        // Qt gives the same reason if the button that had the focus has just been disabled or hidden.
        constexpr int kMoving[] = {Qt::Key_Tab,   Qt::Key_Backtab, Qt::Key_Left,
                                   Qt::Key_Right, Qt::Key_Up,      Qt::Key_Down};
        const bool isMoved = (reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason) &&
                             std::ranges::find(kMoving, last_.key) != std::end(kMoving);
        if (reason != Qt::ActiveWindowFocusReason && reason != Qt::PopupFocusReason)
            watched->setProperty(kIsChosen, isMoved);
    }
    if (event->type() == QEvent::FocusOut && watched->isWidgetType() &&
        static_cast<const QFocusEvent*>(event)->reason() == Qt::MenuBarFocusReason)
        beforeMenuBar_ = static_cast<QWidget*>(watched);
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride) return false;
    auto& key = static_cast<QKeyEvent&>(*event);
    if (watched->isWindowType()) {
        // The browser's view has an off-screen window, which gets the key once more. So does a closed menu.
        if (!static_cast<const QWindow*>(watched)->handle())
            return KeepKey(static_cast<QWindow&>(*watched), key);
        if (IsHeldForAnother(static_cast<QWindow&>(*watched), key)) {
            key.accept();
            return true;
        }
        if (KeepKey(static_cast<QWindow&>(*watched), key) ||
            WayBack::Redirect(static_cast<const QWindow&>(*watched), key))
            return true;
        if (IsSentTwice(static_cast<const QWindow&>(*watched), key) ||
            IsForClosedWindow(static_cast<const QWindow&>(*watched), key)) {
            key.accept();
            return true;
        }
        if (event->spontaneous()) NoticeFocus(static_cast<const QWindow&>(*watched));
        LeaveMenuBar();
        if (!IsModifier(key)) NoteKey(static_cast<const QWindow&>(*watched));
        if (event->type() == QEvent::ShortcutOverride)
            return OverridePopupKey(static_cast<QWindow&>(*watched), key);
        const int spent = std::exchange(spentKey_, 0);
        return spent == key.key() && spentAt_ == key.timestamp();
    }
    // The key arrives at the window only if no control in it has taken it, as the browser engine does, which
    // opens its menu itself, or a field that records a shortcut.
    if (event->type() == QEvent::KeyPress && key.key() == Qt::Key_F10 &&
        key.modifiers() == Qt::ShiftModifier && watched->isWidgetType() &&
        static_cast<QWidget*>(watched)->isWindow()) {
        QContextMenuEvent menu(QContextMenuEvent::Keyboard, {}, {});
        QCoreApplication::sendEvent(static_cast<QWidget*>(watched)->windowHandle(), &menu);
        return true;
    }
    const bool isDialogReturn = event->type() == QEvent::KeyPress && IsReturn(key) &&
                                !(key.modifiers() & kShortcutKeys) && watched->isWidgetType() &&
                                qobject_cast<QDialog*>(static_cast<QWidget*>(watched)->window());
    if (!isDialogReturn) return false;
    // A button that never becomes the default one would leave Return to another button, such as Cancel.
    if (auto* button = qobject_cast<QPushButton*>(watched)) {
        if (button->autoDefault() || !button->property(kIsChosen).toBool()) return false;
        if (!key.isAutoRepeat()) button->click();
        return true;
    }
    // Some themes let Return toggle or open these. If nothing takes the event here, it goes on to the dialog.
    const auto* list = qobject_cast<QComboBox*>(watched);
    if (!qobject_cast<QCheckBox*>(watched) && !qobject_cast<QRadioButton*>(watched) &&
        (!list || list->isEditable()))
        return false;
    event->ignore();
    return true;
}

// The next window may be a message that is not ready to be sent.
bool WindowInput::IsHeldForAnother(const QWindow& window, const QKeyEvent& key) {
    // X11 repeats a key by releasing and pressing it at the same time, which Qt may miss. So do input methods
    // under Wayland, where KDE gives all their keys the same time. Keys that another program sends, such as
    // an on-screen keyboard, may have no time. From a remote desktop, the press comes a little later.
    const bool isAtOnce = WindowsMayChoosePlace() || !sinceReleased_.hasExpired(kRepetition.count());
    isRepeated_ =
        key.isAutoRepeat() || (releasedAt_ != 0 && key.key() == releasedKey_ && isAtOnce &&
                               key.timestamp() - releasedAt_ < static_cast<quint64>(kRepetition.count()));
    if (!isRepeated_) pressedIn_ = &window;
    return pressedIn_ != &window && window.type() != Qt::Popup;
}

// The first Ctrl+Enter has closed its window, and the second one would send the message in the next. If
// saving takes long, the user presses again just as the window closes.
bool WindowInput::IsSentTwice(const QWindow& window, const QKeyEvent& key) {
    if (!IsSending(key) || window.type() == Qt::Popup) {
        if (!IsModifier(key)) finishedIn_ = nullptr;
        return false;
    }
    const int pause = QGuiApplication::styleHints()->mouseDoubleClickInterval();
    // The program may have been busy when the key was pressed. Equal times say nothing; see TimeOf.
    const quint64 waited = key.timestamp() - sentTimestamp_;
    const bool isSoon = finishedIn_ == &window || TimeOf(key) - sentAt_ < static_cast<quint64>(pause) ||
                        (waited != 0 && waited < static_cast<quint64>(pause)) ||
                        (sinceClosed_.isValid() && sinceClosed_.elapsed() < pause);
    const bool isSecond = sentAt_ != 0 && sentIn_ != &window && isSoon;
    NoteSent(isSecond ? sentIn_.get() : &window, key);
    return isSecond;
}

void WindowInput::NoteSent(const QWindow* window, const QKeyEvent& key) {
    sentIn_ = window;
    sentAt_ = TimeOf(key);
    sentTimestamp_ = key.timestamp();
}

// Returns whether the key is for a window that is still being prepared.
bool WindowInput::KeepKey(QWindow& window, QKeyEvent& key) {
    if (IsModifier(key) || !AreKeysKept(window)) return false;
    key.accept();
    KeptKeys& kept = theKeptKeys.back();
    // The key that has asked for the window.
    const bool isHeld = kept.keys.empty() && (key.isAutoRepeat() || isRepeated_);
    if (key.type() != QEvent::KeyPress || isHeld) return true;
    const QString joined =
        kept.keys.empty() ? QString() : JoinAccent(static_cast<QKeyEvent&>(*kept.keys.back()), key.text());
    if (joined.isEmpty())
        kept.keys.emplace_back(key.clone());
    else
        kept.keys.back() = std::make_unique<QKeyEvent>(key.type(), key.key(), key.modifiers(), joined);
    if (IsSending(key)) {
        kept.isFinished = true;
        pressedIn_ = nullptr; // If the key is held down, it must not repeat in this window.
        NoteSent(nullptr, key);
        finishedIn_ = &window;
        return true;
    }
    if (WritesText(key)) {
        kept.hasText = true;
        kept.end.setRemainingTime(kPreparation);
    }
    TypingGuard::ContinueIn(window); // A dialog that comes up meanwhile must not get the rest.
    return true;
}

// As with Ctrl+Enter, the user may press the key again just as the window closes.
bool WindowInput::IsForClosedWindow(const QWindow& window, const QKeyEvent& key) {
    if (window.type() == Qt::Popup || IsModifier(key)) return false;
    const int pause = QGuiApplication::styleHints()->mouseDoubleClickInterval();
    const bool isSoon = key.timestamp() - closing_.time < static_cast<quint64>(pause) ||
                        (sinceClosing_.isValid() && sinceClosing_.elapsed() < pause);
    if (closing_.key == key.key() && closing_.window != &window && isSoon) {
        closing_.time = key.timestamp();
        return true;
    }
    last_ = {&window, key.key(), key.timestamp()};
    closing_ = {};
    return false;
}

// A drop-down list closes as soon as it is asked whether it wants the key. Qt then looks for a shortcut, or
// sends the key to the window below.
bool WindowInput::OverridePopupKey(QWindow& window, QKeyEvent& key) {
    const QPointer<QWidget> popup = QApplication::activePopupWidget();
    if (isForwarding_ || !popup) return false;
    const QScopedValueRollback forwarding(isForwarding_, true);
    QCoreApplication::sendEvent(&window, &key);
    const bool isClosed = !popup || !popup->isVisible();
    if (isClosed) {
        spentKey_ = key.key();
        spentAt_ = key.timestamp();
    }
    if (isClosed || !(key.modifiers() & kShortcutKeys)) key.accept();
    return true;
}

void WindowInput::NoteClosed(const QWindow& window) {
    const bool hadLastKey = last_.window == &window;
    const bool isPassing = window.type() == Qt::Popup || window.type() == Qt::ToolTip;
    if (isPassing || window.modality() != Qt::NonModal) return;
    if (!hadLastKey && QGuiApplication::focusWindow() != &window) return;
    const QWidget* widget = window.handle() ? QWidget::find(window.winId()) : nullptr;
    // An editor is disabled while its message is being sent. The user has finished there, and may already be
    // deleting the answered message.
    if (widget && (!widget->isEnabled() || widget->property(kSharesMessage).toBool())) return;
    sinceLeft_.start();
    leftAt_ = hadLastKey ? last_.time : 0;
}

void WindowInput::NoteClick(const QWindow& window, const QPoint& place) {
    const QWidget* active = QApplication::activeWindow();
    if (window.type() == Qt::Popup) {
        if (active && WindowsMayChoosePlace() && IsBesideMessages(*active, window.mapToGlobal(place)))
            HoldDeletingKeys(*active);
        return;
    }
    clickedIn_ = &window;
    const bool takesFocus = window.type() == Qt::Window || window.type() == Qt::Dialog;
    leftByClick_ =
        takesFocus && active && active->windowHandle() != &window ? active->windowHandle() : nullptr;
    const QWidget* widget = window.handle() ? QWidget::find(window.winId()) : nullptr;
    if (!widget) return;
    if (IsBesideMessages(*widget, place, QApplication::activePopupWidget()))
        HoldDeletingKeys(*widget);
    else if (heldIn_ == &window)
        isHeld_ = false;
}

// If a click closes a menu that a key has opened, Qt may leave the focus in the menu bar, where no key does
// anything: everywhere if the click was on the bar, and under Sway if it was in another window. The user may
// have turned to something else.
void WindowInput::LeaveMenuBar() {
    const auto* bar = qobject_cast<const QMenuBar*>(QApplication::focusWidget());
    if (!bar || bar->activeAction() || QApplication::activePopupWidget()) return;
    if (!beforeMenuBar_ || beforeMenuBar_->window() != bar->window()) return;
    HoldDeletingKeys(*bar->window());
    beforeMenuBar_->setFocus(Qt::MenuBarFocusReason);
}

void WindowInput::NoteKey(const QWindow& window) {
    if (QApplication::activePopupWidget()) return;
    isKeyHeld_ = heldIn_ == &window && std::exchange(isHeld_, false);
    // If a click in another window has closed a menu, Sway 1.7 goes on sending the keys to this one.
    if (leftByClick_ == &window && !WindowsMayChoosePlace())
        isKeyHeld_ |= clickedIn_ && clickedIn_->isVisible();
}

void HoldDeletingKeys(const QWidget& window) {
    if (!theInput) return;
    theInput->heldIn_ = window.windowHandle();
    theInput->isHeld_ = true;
}

bool AreDeletingKeysHeld() {
    // The user may go on pressing them.
    return theInput && theInput->isKeyHeld_ && (theInput->isHeld_ = true);
}

bool IsKeyForClosedWindow() {
    if (!theInput || !theInput->sinceLeft_.isValid()) return false;
    const quint64 pressedAt = theInput->last_.time;
    const bool isEarly = !theInput->sinceLeft_.hasExpired(kNoticeTime.count()) ||
                         pressedAt - theInput->leftAt_ < static_cast<quint64>(kNoticeTime.count());
    // The user may go on pressing it.
    if (isEarly)
        theInput->leftAt_ = pressedAt;
    else
        theInput->sinceLeft_.invalidate();
    return isEarly;
}

bool IsKeyRepeated() { return theInput && theInput->isRepeated_; }

void DropRepeatedKey(const QWidget& closing) {
    if (!theInput || !theInput->last_.window || theInput->last_.window != closing.windowHandle()) return;
    theInput->closing_ = std::exchange(theInput->last_, {});
    theInput->sinceClosing_.invalidate();
}

void SetActive(const QWindow& window) {
    QWidget* widget = QWidget::find(window.winId());
    QT_WARNING_PUSH
    QT_WARNING_DISABLE_DEPRECATED // Unlike this, activateWindow only asks the desktop.
        if (widget) QApplication::setActiveWindow(widget);
    QT_WARNING_POP
}

void TakeFocusBack(QWidget& window) { (new WayBack(window, VisibleWindows()))->TakeFocus(); }

void ShowWithoutFocus(QWidget& window) {
    // Qt reads the attribute WA_ShowWithoutActivating only when it creates the window.
    constexpr char kProperty[] = "_q_showWithoutActivating";
    window.winId();
    window.windowHandle()->setProperty(kProperty, true);
    window.show();
    window.windowHandle()->setProperty(kProperty, false);
}

void ShowBehind(QWidget& window) {
    QWidget* used = QApplication::activeWindow();
    ShowWithoutFocus(window);
    QApplication::alert(&window);
    if (!used || !WindowsMayChoosePlace()) return;
    used->raise();
    // Some window managers, such as IceWM, give the focus to each new window, even if it is behind.
    TakeFocusBack(*used);
}

void ShowFrom(const QWidget* owner, QWidget& window) {
    if (TypingGuard::IsTypingElsewhere(nullptr)) return ShowBehind(window);
    // After a question, the focus may still be on its way back to the owner.
    const bool isThere = owner && (owner->isActiveWindow() ||
                                   (!QApplication::activeWindow() && WayBack::LeadsTo(*owner->window())));
    window.show();
    if (isThere) window.activateWindow();
}

int KeepKeys() {
    static int latest = 0;
    // The window that was about to open needs more time, such as a forward that has to attach its original.
    for (KeptKeys& each : theKeptKeys)
        if (std::exchange(each.isOffered, false)) return each.request = ++latest;
    // What the user is writing elsewhere belongs there, so the request has come by itself.
    if (TypingGuard::IsTypingElsewhere(nullptr)) return 0;
    // While a menu closes, no window has the focus.
    const QWidget* active = QApplication::activeWindow();
    DropUnfinishedKeys();
    theKeptKeys.push_back({++latest, active ? active->windowHandle() : nullptr, VisibleWindows(),
                           QDeadlineTimer(kPreparation)});
    return latest;
}

bool AreKeysKept(const QWindow& window) {
    if (theKeptKeys.empty()) return false;
    const KeptKeys& kept = theKeptKeys.back();
    if (kept.isFinished || kept.end.hasExpired()) return false;
    // If the user has chosen the command in a menu, the keys were sent to it before it closed.
    if (window.type() == Qt::Popup && !window.isVisible()) return true;
    // A message window may close when it is answered, and a question about the answer has closed before.
    const bool isOpen = kept.window && kept.window->isVisible();
    return isOpen ? kept.window == &window : kept.others.contains(&window);
}

void OfferKeptKeys(int request) {
    for (KeptKeys& each : theKeptKeys) each.isOffered = each.request == request;
}

void DropKeptKeys(int request) {
    std::erase_if(theKeptKeys, [&](const KeptKeys& each) { return each.request == request; });
}

void ReturnToOpened() {
    if (!theInput || !theInput->opened_ || !theInput->opened_->isVisible()) return;
    if (theInput->sinceOpened_.hasExpired(QGuiApplication::styleHints()->mouseDoubleClickInterval())) return;
    theInput->opened_->raise();
    TakeFocusBack(*theInput->opened_);
}

bool WriteFinishedText(QWidget& window, QWidget& text, bool sends) {
    const auto isDone = [](const KeptKeys& each) { return each.isOffered && each.isFinished; };
    if (std::ranges::none_of(theKeptKeys, isDone)) return false;
    std::optional<KeptKeys> kept = TakeOfferedKeys();
    const std::unique_ptr<QEvent> last = std::move(kept->keys.back());
    kept->keys.pop_back();
    QWidget* control = window.focusWidget();
    const bool isText = control == &text;
    sends &= isText && kept->hasText;
    for (const std::unique_ptr<QEvent>& each : kept->keys) {
        const auto& key = static_cast<const QKeyEvent&>(*each);
        // In a hidden window, Tab may not lead to the next field, and what follows is no further recipient.
        if (!isText && key.key() == Qt::Key_Tab)
            control = &text;
        else if (control && IsForText(*control, key))
            QCoreApplication::sendEvent(control, each.get());
        else
            sends = false;
        sends &= WorksUnseen(key);
    }
    if (sends) PressKey(window, QKeySequence(static_cast<const QKeyEvent&>(*last).keyCombination()));
    return true;
}

bool HasFinishedText(std::optional<int> request) {
    return std::ranges::any_of(theKeptKeys, [&](const KeptKeys& each) {
        return each.isFinished && each.request == request.value_or(each.request);
    });
}

void PassKeysTo(QWidget& window) {
    QWindow* opened = window.windowHandle();
    bool hasText = false;
    if (theInput) {
        theInput->opened_ = &window;
        theInput->sinceOpened_.start();
    }
    if (const std::optional<KeptKeys> kept = TakeOfferedKeys()) {
        WayBack::Cancel(); // It would lead the keys to the window that was opened before.
        if (!kept->keys.empty()) {
            if (theInput) theInput->pressedIn_ = opened;
            // Otherwise Tab would not lead from one field to the next, and the subject could become a
            // recipient.
            SetActive(*opened);
            TypingGuard::ContinueIn(*opened);
        }
        for (const std::unique_ptr<QEvent>& key : kept->keys) {
            // If a question has come up meanwhile, Qt passes on no keys that are sent to the window itself.
            QObject* receiver = opened;
            if (opened->property(kIsBlocked).toBool())
                receiver = window.focusWidget() ? window.focusWidget() : &window;
            const auto& pressed = static_cast<const QKeyEvent&>(*key);
            if (IsForText(*receiver, pressed)) QCoreApplication::sendEvent(receiver, key.get());
        }
        hasText = kept->hasText;
    }
    if (QGuiApplication::focusWindow() == opened || TypingGuard::IsTypingElsewhere(opened)) return;
    auto* way = new WayBack(window, VisibleWindows());
    if (hasText) way->NoteText();
    way->Insist();
    QObject::connect(qApp, &QGuiApplication::focusWindowChanged, way, [way, opened](const QWindow* focused) {
        if (focused == opened) delete way;
    });
    if (WindowsMayChoosePlace()) return;
    way->KeepAsking();
    // GNOME leaves a new window behind if a key has reached the earlier one meanwhile.
    QTimer::singleShot(kActivationTime, way, [way] {
        // Without a focus, the user has turned to another program.
        const QWindow* focused = QGuiApplication::focusWindow();
        if (focused && WayBack::IsMistaken(focused)) way->TakeFocus();
    });
}

}
