/*
 * Drives the program's windows with input drawn from one seeded generator. Run enters the event
 * loop, Begin brings the program to the visit's start, and Step then repeats itself through timers
 * until the steps are used up and Leave ends the loop. A step chooses a window and offers it to
 * HandleDialog; if that declines, the window usually gets a key, mouse input or a command. Since
 * one generator serves these choices, one draw more or less changes what follows for a given seed.
 */
#include "RandomUser.h"

#include <unistd.h>

#include <QAbstractScrollArea>
#include <QClipboard>
#include <QFileDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QMimeData>
#include <QTimer>
#include <algorithm>

#include "editor/EditorFeature.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Services.h"

namespace mailer {

namespace {

// HandleDialog still uses a window while this many modal ones are open and leaves it with Escape
// when there is one more, so that dialogs opening dialogs do not pile up.
constexpr int kMaxDialogs = 5;

bool IsAnyOf(const QString& name, std::initializer_list<const char*> names) {
    return std::ranges::any_of(names, [&](const char* each) { return name == QLatin1String(each); });
}

// Commands that end the program or leave the test's folder.
bool IsForbidden(const QString& command) {
    return IsAnyOf(command, {"Exit", "Print", "PrintSetup", "MsgPrint"});
}

bool IsAboutDeletion(const QMessageBox& box) {
    // The words lack their first letter so that one entry finds both spellings: "elete" is in
    // "Delete" and in "delete". Only the box's main text is searched.
    static constexpr const char* kWords[] = {"elete", "mpty",   "emove",  "ipe",
                                             "urge",  "ompact", "eplace", "estore"};
    return std::ranges::any_of(kWords,
                               [&](const char* word) { return box.text().contains(QLatin1String(word)); });
}

std::string NameOf(const QObject& object) {
    const QString name = object.objectName();
    return (name.isEmpty() ? QString::fromLatin1(object.metaObject()->className()) : name).toStdString();
}

int CountOpenDialogs() {
    return static_cast<int>(std::ranges::count_if(QApplication::topLevelWidgets(), [](const QWidget* window) {
        return window->isVisible() && window->isModal();
    }));
}

// A view 100 pixels high is painted in strips at 0, 37 and 74. repaint() paints at once, whereas
// update() would merge the strips into one later paint.
void PaintStrips(QWidget& window) {
    constexpr int kHeight = 37;
    for (auto* area : window.findChildren<QAbstractScrollArea*>()) {
        QWidget& view = *area->viewport();
        if (!view.isVisible()) continue;
        for (int y = 0; y < view.height(); y += kHeight) view.repaint(0, y, view.width(), kHeight);
    }
}

}

RandomUser::RandomUser(Program& program, const Visit& visit, std::filesystem::path folder,
                       std::function<void(const std::string&)> report)
    : program_(program),
      visit_(visit),
      folder_(std::move(folder)),
      report_(std::move(report)),
      random_(visit.seed) {}

void RandomUser::Run() {
    // The filter must be in place before a dialog opens, or blocked_ would lack the windows which
    // that dialog blocks.
    qApp->installEventFilter(this);
    QTimer::singleShot(0, this, [this] { Begin(); });
    QCoreApplication::exec();
}

void RandomUser::Begin() {
    // Set before the start command runs: the command may open a dialog, and the steps must then go
    // on inside that dialog's event loop.
    QTimer::singleShot(0, this, [this] { Step(); });
    Services& services = program_.Run().GetServices();
    const auto run = [this](const char* command) {
        // Actions are found by object name among the main window's children. An unknown name is
        // reported, and the visit goes on without it.
        QAction* action = program_.Window().findChild<QAction*>(QLatin1String(command));
        action ? action->trigger() : report_(std::string("there is no ") + command);
    };
    switch (visit_.start) {
        case Visit::Start::Tables: {
            services.interfaces.Find<MessageEditors>()->Compose({});
            auto* editors = services.interfaces.Find<editor::EditorFeature>();
            if (editors && !editors->OpenEditorList().empty())
                editors->OpenEditorList().back().window->ChangeEditorType(editor::EditorKind::HtmlAndPlain);
            return;
        }
        case Visit::Start::Guide:
            return run("ActionHelpTopics");
        case Visit::Start::Notes:
            return run("SmartPad");
        case Visit::Start::ManyMessages:
            run("SelectAllMessages");
            return run("MsgReply");
        case Visit::Start::MainWindow:
            return;
    }
}

// The next step is arranged before this one is done: it may open a dialog, which runs an event loop of its
// own.
void RandomUser::Step() {
    // A pause uses up no step and draws no number, so a run without pauses still makes the same
    // draws. Ten of them last about 2.5 seconds.
    if (pauses_ > 0) {
        --pauses_;
        report_("pause");
        return QTimer::singleShot(250, this, [this] { Step(); });
    }
    if (++step_ > visit_.steps) return Leave();
    // The browser engine starts only after a pause, and never for root.
    if (step_ % 400 == 100 && ::geteuid() != 0) pauses_ = 10;
    QTimer::singleShot(Random(4) == 0 ? 3 : 0, this, [this] { Step(); });
    if (Random(25) == 0) return CloseWindow();
    QWidget* window = ChooseWindow();
    if (!window || !window->windowHandle()) return;
    const QPointer<QWidget> alive(window);
    if (!HandleDialog(*window)) {
        // Three tenths are keys, three tenths clicks and one tenth drags. Case 7 changes the
        // clipboard one time in four and otherwise falls through, which leaves a little over a
        // quarter for commands.
        switch (Random(10)) {
            case 0:
            case 1:
            case 2:
                PressKey(*window);
                break;
            case 3:
            case 4:
            case 5:
                Click(*window);
                break;
            case 6:
                Drag(*window);
                break;
            case 7:
                if (Random(4) == 0) {
                    ChangeClipboard();
                    break;
                }
                [[fallthrough]];
            default:
                RunCommand(*window);
        }
    }
    if (alive && alive->isVisible()) PaintStrips(*alive);
}

// Closes what is open, and then ends the event loop. The program's own command could ask questions.
void RandomUser::Leave() {
    QTimer::singleShot(0, this, [this] { Leave(); });
    // One layer goes per call: a popup first, then the active dialog. The loop normally ends only
    // when neither is left.
    if (QWidget* popup = QApplication::activePopupWidget()) {
        popup->close();
    } else if (QWidget* dialog = QApplication::activeModalWidget()) {
        Type(*dialog, Qt::Key_Escape);
        // step_ is steps + 1 on the first call, so the fiftieth Escape passes the limit and ends
        // the loop even if a dialog refuses to close.
        if (++step_ > visit_.steps + 50) QCoreApplication::exit();
    } else {
        QCoreApplication::exit();
    }
}

QWidget* RandomUser::ChooseWindow() {
    if (QWidget* popup = QApplication::activePopupWidget()) return popup;
    if (QWidget* dialog = QApplication::activeModalWidget()) return dialog;
    QWidget* active = QApplication::activeWindow();
    if (active && active->isVisible() && Random(4) > 0) return active;
    QWidgetList windows = QApplication::topLevelWidgets();
    windows.removeIf([](const QWidget* window) {
        return !window->isVisible() || window->windowType() == Qt::ToolTip ||
               window->windowType() == Qt::Popup;
    });
    // Qt lists top-level widgets in no fixed order. Sorting by name lets the same seed pick the
    // same window again.
    std::ranges::sort(windows, {}, [](const QWidget* window) { return NameOf(*window); });
    if (windows.isEmpty()) {
        program_.Window().show();
        return nullptr;
    }
    QWidget* chosen = Pick(windows);
    chosen->activateWindow();
    return chosen;
}

QWidget* RandomUser::ChooseControl(QWidget& window) {
    if (QWidget* focused = window.focusWidget(); focused && focused->isVisible() && Random(3) == 0)
        return focused;
    QWidgetList controls = window.findChildren<QWidget*>();
    // Dialogs owned by the window are among its children too, and comparing window() leaves them
    // out. Empty controls go because they have no point to click.
    controls.removeIf([&](const QWidget* control) {
        return !control->isVisible() || control->window() != &window || control->size().isEmpty();
    });
    return controls.isEmpty() ? &window : Pick(controls);
}

// Returns false if the window is to be used like any other.
bool RandomUser::HandleDialog(QWidget& window) {
    if (auto* files = qobject_cast<QFileDialog*>(&window)) {
        // Nothing outside the test's folder may change, and this dialog can delete files.
        const bool accepts = files->fileMode() != QFileDialog::Directory && Random(2) == 0;
        report_("choose a file");
        // Saving takes a name from the step number, such as "saved-17" at step 17. Opening takes
        // file.txt, which must exist in folder_. A dialog that asks for a directory gets Escape.
        if (accepts)
            files->selectFile(QString::fromStdString(folder_ / (files->acceptMode() == QFileDialog::AcceptSave
                                                                    ? "saved-" + std::to_string(step_)
                                                                    : "file.txt")));
        Type(window, accepts ? Qt::Key_Return : Qt::Key_Escape);
        return true;
    }
    const auto* box = qobject_cast<QMessageBox*>(&window);
    // When visit_.deletes is set, such questions get random input like other windows, so mail may
    // then be lost rightfully.
    const bool isDangerous = !visit_.deletes && ((box && IsAboutDeletion(*box)) ||
                                                 IsAnyOf(window.objectName(), {"DelFolderConfirm"}));
    if (!isDangerous && CountOpenDialogs() <= kMaxDialogs) return false;
    report_("leave " + NameOf(window));
    Type(window, Qt::Key_Escape);
    return true;
}

// Closes a window as its title bar does, also one that is not in use. The program's own command could ask
// questions, so the main window stays.
void RandomUser::CloseWindow() {
    QWidgetList windows = QApplication::topLevelWidgets();
    windows.removeIf([&](const QWidget* window) {
        const QWindow* handle = window->windowHandle();
        return !window->isVisible() || !handle || window == &program_.Window() ||
               window->windowType() == Qt::ToolTip || window->windowType() == Qt::Popup ||
               blocked_.contains(handle);
    });
    std::ranges::sort(windows, {}, [](const QWidget* window) { return NameOf(*window); });
    if (windows.isEmpty()) return;
    QWidget* window = Pick(windows);
    report_("close " + NameOf(*window));
    window->windowHandle()->close();
}

// Desktops close no window that a dialog blocks.
bool RandomUser::eventFilter(QObject* watched, QEvent* event) {
    // Qt sends these events to the QWindow too, which is what CloseWindow looks up. The stored
    // addresses are only compared, never dereferenced.
    if (event->type() == QEvent::WindowBlocked) blocked_.insert(watched);
    if (event->type() == QEvent::WindowUnblocked) blocked_.erase(watched);
    return false;
}

// Each event may close the window or open a dialog, and returns after that.
void RandomUser::Type(QWidget& window, Qt::Key key, Qt::KeyboardModifiers modifiers) {
    const QPointer<QWindow> target = window.windowHandle();
    // Text goes only with printable keys that have no modifier but Shift. Key_A has the code of
    // "A" and becomes "a", while Ctrl+A carries no text and stays a shortcut.
    const bool types = key >= Qt::Key_Space && key <= Qt::Key_AsciiTilde && !(modifiers & ~Qt::ShiftModifier);
    const QString text = types ? QString(QChar(key)).toLower() : QString();
    for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease})
        if (target) qt_handleKeyEvent(target, type, key, modifiers, text, false, 1);
}

void RandomUser::PressKey(QWidget& window) {
    static constexpr Qt::Key kKeys[] = {
        Qt::Key_Down,   Qt::Key_Down,      Qt::Key_Up,    Qt::Key_Left, Qt::Key_Right, Qt::Key_Tab,
        Qt::Key_Return, Qt::Key_Escape,    Qt::Key_Space, Qt::Key_Home, Qt::Key_End,   Qt::Key_PageDown,
        Qt::Key_F1,     Qt::Key_F2,        Qt::Key_F5,    Qt::Key_F6,   Qt::Key_Menu,  Qt::Key_Insert,
        Qt::Key_Delete, Qt::Key_Backspace, Qt::Key_A,     Qt::Key_B,    Qt::Key_E,     Qt::Key_2};
    static constexpr Qt::Key kLetters[] = {Qt::Key_A, Qt::Key_C, Qt::Key_V, Qt::Key_X,     Qt::Key_Z,
                                           Qt::Key_F, Qt::Key_B, Qt::Key_I, Qt::Key_Insert};
    Qt::KeyboardModifiers modifiers;
    Qt::Key key = Pick(kKeys);
    // A quarter of the presses use Ctrl with a key from the second list, which replaces the one
    // already drawn. Shift applies to a fifth of the rest, about 15 percent of all presses.
    if (Random(4) == 0) {
        modifiers = Qt::ControlModifier;
        key = Pick(kLetters);
    } else if (Random(5) == 0) {
        modifiers = Qt::ShiftModifier;
    }
    report_("press " + QKeySequence(QKeyCombination(modifiers, key)).toString().toStdString() + " in " +
            NameOf(window));
    // The second press arrives before a dialog that the first one has opened gets the focus.
    if (Random(6) == 0) {
        report_("the same again at once");
        // The window is the timer's context, so the timer is dropped if the first press destroys
        // the window, and the captured reference is not used. It must be set before Type, which
        // may not return until a new dialog closes.
        QTimer::singleShot(0, &window, [this, &window, key, modifiers] { Type(window, key, modifiers); });
    }
    Type(window, key, modifiers);
}

void RandomUser::Mouse(QWidget* control, QPoint place, Qt::MouseButton button, QEvent::Type type) {
    // Callers hold guarded pointers, which turn null once an earlier event has deleted the
    // control. The rest of the gesture is then dropped.
    QWindow* window = control ? control->window()->windowHandle() : nullptr;
    if (!window) return;
    const QPoint local = control->mapTo(control->window(), place);
    // The button state tells what is held after the event: nothing after a release, the button
    // itself for a press or a move.
    qt_handleMouseEvent(window, local, window->mapToGlobal(local),
                        type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::MouseButtons(button), button,
                        type, {}, 0);
}

void RandomUser::Click(QWidget& window) {
    const QPointer<QWidget> control = ChooseControl(window);
    const QPoint place(Random(control->width()), Random(control->height()));
    static constexpr Qt::MouseButton kButtons[] = {Qt::LeftButton, Qt::LeftButton,  Qt::LeftButton,
                                                   Qt::LeftButton, Qt::RightButton, Qt::MiddleButton};
    const Qt::MouseButton button = Pick(kButtons);
    const int times = Random(6) == 0 ? 2 : 1;
    report_("click " + NameOf(*control) + " in " + NameOf(window) + " with button " + std::to_string(button));
    for (int i = 0; i < times; ++i) {
        Mouse(control, place, button, QEvent::MouseButtonPress);
        Mouse(control, place, button, QEvent::MouseButtonRelease);
    }
}

void RandomUser::Drag(QWidget& window) {
    const QPointer<QWidget> from = ChooseControl(window), to = ChooseControl(window);
    report_("drag from " + NameOf(*from) + " to " + NameOf(*to) + " in " + NameOf(window));
    const QPoint start(Random(from->width()), Random(from->height())),
        end(Random(to->width()), Random(to->height()));
    Mouse(from, start, Qt::LeftButton, QEvent::MouseButtonPress);
    // Moving 15 pixels each way exceeds Qt's default drag distance of 10, so a control that
    // supports dragging can begin before the pointer goes to the target.
    Mouse(from, start + QPoint(15, 15), Qt::LeftButton, QEvent::MouseMove);
    Mouse(to, end, Qt::LeftButton, QEvent::MouseMove);
    Mouse(to, end, Qt::LeftButton, QEvent::MouseButtonRelease);
}

// A menu's entries can be run without opening it.
void RandomUser::RunCommand(QWidget& window) {
    QList<QAction*> actions = window.findChildren<QAction*>();
    const bool prefersTables = visit_.start == Visit::Start::Tables && Random(2) == 0;
    actions.removeIf([&](const QAction* action) {
        return !action->isEnabled() || !action->isVisible() || action->isSeparator() || action->menu() ||
               IsForbidden(action->objectName()) ||
               (prefersTables &&
                !IsAnyOf(action->objectName(),
                         {"InsertTable", "InsertColL", "InsertColR", "InsertRowU", "InsertRowD", "DelCol",
                          "DelRow", "MergeCell", "SplitCell", "Undo", "Redo", "Copy", "Paste", "Cut"}));
    });
    if (actions.isEmpty()) return PressKey(window);
    QAction* action = Pick(actions);
    report_("run " + NameOf(*action) + " (" + action->text().toStdString() + ") of " + NameOf(window));
    action->trigger();
}

void RandomUser::ChangeClipboard() {
    report_("change the clipboard");
    auto* data = new QMimeData;
    // Kind 0 sets no text, 1 sets two lines, 2 and 3 set one word. HTML is drawn separately, so
    // about one change in sixteen leaves the clipboard without content.
    if (const int kind = Random(4); kind > 0) data->setText(kind == 1 ? "first\nsecond" : "word");
    if (Random(4) == 0) data->setHtml("<table><tr><td colspan=2>a<tr><td>b<td>c</table>");
    // The clipboard takes ownership of the data, so it must not be deleted here.
    QApplication::clipboard()->setMimeData(data);
}

}
