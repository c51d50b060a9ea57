#include "msglist/list/ListInput.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMenu>

#include "core/Log.h"
#include "core/Texts.h"
#include "msglist/list/MessageCommands.h"
#include "msglist/list/MessageFiles.h"
#include "msglist/list/MessageLists.h"
#include "msglist/list/QuickSearch.h"
#include "msglist/list/Reading.h"
#include "msglist/list/TextNames.h"
#include "store/config/Settings.h"
#include "ui/base/LatinKey.h"
#include "ui/controls/CommandAtFocus.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageView.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/DragAndDrop.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer::msglist {
namespace {

using Scroll = MessageView::Scroll;

constexpr std::pair<int, Scroll> kScrollKeys[] = {
    {Qt::Key_PageDown, Scroll::PageDown}, {Qt::Key_PageUp, Scroll::PageUp}, {Qt::Key_Down, Scroll::LineDown},
    {Qt::Key_Up, Scroll::LineUp},         {Qt::Key_Left, Scroll::Left},     {Qt::Key_Right, Scroll::Right}};

// By the values of the settings "XButton1Function" and "XButton2Function".
constexpr int kFlagFunction = 7;
struct Fired {
    NameId command;
    NameId value = 0;
};

constexpr Fired kButtonFunctions[] = {
    {"MLVMoveToViewed"_id, "prev"_id},
    {"MLVMoveToViewed"_id, "next"_id},
    {"MLVMoveToUnread"_id, "prev"_id},
    {"MLVMoveToUnread"_id, "next"_id},
    {"MessageAction"_id, "MsgReplyStraight"_id},
    {"MessageAction"_id, "MsgForward"_id},
    {"CreateMessage"_id},
    {},
    {"MessageDelete"_id},
};

constexpr std::pair<int, Fired> kMediaKeys[] = {
    {Qt::Key_Back, {"MLVMoveToViewed"_id, "prev"_id}},
    {Qt::Key_Forward, {"MLVMoveToViewed"_id, "next"_id}},
    {Qt::Key_Search, {"MsgSearch"_id}},
    {Qt::Key_Find, {"Search"_id}},
    {Qt::Key_New, {"CreateMessage"_id}},
    {Qt::Key_Open, {"OpenMessage"_id}},
    {Qt::Key_Save, {"MessageAction"_id, "MsgSaveAs"_id}},
    {Qt::Key_Printer, {"MessageAction"_id, "MsgPrint"_id}},
};

// Whether the control needs the space bar and plain letters for itself.
bool TakesText(const QWidget& control) {
    if (control.objectName().startsWith(QLatin1String("__"))) return true;
    if (const QVariant isReadOnly = control.property("readOnly"); isReadOnly.isValid())
        return !isReadOnly.toBool();
    return control.inherits("QComboBox") || control.inherits("QAbstractButton") ||
           control.inherits("QMenuBar");
}

// A message window hides the list, and the message finder has pages without either.
bool ShowsMessages(const TMessageListFrame& frame) {
    return frame.isVisible() || (frame.Viewer() && frame.Viewer()->Widget().isVisible());
}

}

ListInput::ListInput(TMessageListFrame& frame) : frame_(frame), tree_(frame.Tree()) {
    qApp->installEventFilter(this);
    tree_.SetEveryClickCounts(true);
    connect(&tree_, &TXTreeView::ItemClicked, this, [this](TreeNode node, int column, TreePart part) {
        if (part == TreePart::Text) ItemClicked(node, column);
    });
    connect(&tree_, &TXTreeView::ItemActivated, this, &ListInput::ItemActivated);
    connect(&tree_, &TXTreeView::HeaderMenuRequested, this,
            [this](QPoint place) { Popup("MailerForm_HeaderPopup"_id, place); });
    SetUpDragging();
}

void ListInput::SetUpDragging() {
    tree_.SetDragAllowed(true);
    tree_.makeDragData = [this]() -> std::unique_ptr<QMimeData> {
        const std::vector<MessageId> messages = frame_.Model().GetSelectedMessages();
        if (messages.empty()) return nullptr;
        if (frame_.Model().IsSelectionChanging()) // Others may be selected by the time of the drop.
            return std::make_unique<TDropFileSource>([frame = QPointer(&frame_)] {
                if (!frame) return QStringList();
                // Events must not be processed here: Qt crashes if it learns the state of the drag meanwhile.
                const bool isComplete = !frame->Model().IsSelectionChanging();
                if (!isComplete) TellUser(GetLng(NamedText::DragStillReading));
                return isComplete
                           ? WriteDraggedMessages(frame->GetServices(), frame->Model().GetSelectedMessages())
                           : QStringList();
            });
        return std::make_unique<TDropFileSource>([&services = frame_.GetServices(), messages] {
            return WriteDraggedMessages(services, messages);
        });
    };
    tree_.acceptDrop = [this](const TreeDrop& drop) {
        const bool isOnItself = frame_.Model().EntryAt(drop.node) && tree_.Nodes().IsSelected(drop.node);
        const bool rethreads = drop.source == &tree_ && UsesReferences(frame_.Model().Shape().threading) &&
                               drop.keys & Qt::ShiftModifier && !isOnItself;
        return rethreads ? Qt::MoveAction : Qt::IgnoreAction;
    };
    tree_.drop = [this](const TreeDrop& drop, Qt::DropAction) {
        const ListEntry* target = frame_.Model().EntryAt(drop.node);
        // The question waits until the drag has ended.
        QTimer::singleShot(0, this, [this, parent = target ? IdOf(target->Key()) : MessageId()] {
            frame_.Actions().Rethread(parent);
        });
    };
}

bool ListInput::eventFilter(QObject* watched, QEvent* event) {
    const QEvent::Type type = event->type();
    if (type != QEvent::KeyPress && type != QEvent::MouseButtonPress && type != QEvent::WindowActivate &&
        type != QEvent::Close)
        return false;
    auto* receiver = qobject_cast<QWidget*>(watched);
    if (!receiver) return false;
    if (receiver->window() != frame_.window()) { // The search field may be in a floating toolbar.
        const auto* key = type == QEvent::KeyPress ? static_cast<QKeyEvent*>(event) : nullptr;
        return key && frame_.Search().HandleKey(receiver, key->key(), key->modifiers() & ~Qt::KeypadModifier);
    }
    if (type == QEvent::MouseButtonPress) return MousePress(*receiver, static_cast<QMouseEvent&>(*event));
    if (type == QEvent::KeyPress) {
        // A key that its control does not use comes again for each of the control's parents.
        const QWidget* focused = frame_.window()->focusWidget();
        if (focused && focused != receiver && receiver->isAncestorOf(focused)) return false;
        const auto& key = static_cast<QKeyEvent&>(*event);
        return WindowKey(*receiver, key) || (receiver == &tree_ && ListKey(key));
    }
    if (type == QEvent::Close && receiver->isWindow()) frame_.Closing(true);
    if (type == QEvent::WindowActivate && receiver->isWindow()) {
        frame_.GetReading().WindowActivated();
        frame_.Lists().FrameActivated(frame_);
    }
    return false;
}

bool ListInput::WindowKey(QWidget& receiver, const QKeyEvent& event) {
    const int key = event.key();
    const Qt::KeyboardModifiers keys = event.modifiers() & ~Qt::KeypadModifier;
    if (frame_.Search().HandleKey(&receiver, key, keys) || MediaKey(key, keys)) return true;
    if (!ShowsMessages(frame_)) return false;
    if (TakesText(receiver) && !(keys & (Qt::ControlModifier | Qt::AltModifier))) return false;
    if (key == Qt::Key_Space && (!keys || keys == Qt::ControlModifier)) {
        keys ? frame_.GetReading().SmartSpaceBack() : frame_.Fire("SmartSpace"_id);
        return true;
    }
    if ((key == Qt::Key_Tab || key == Qt::Key_Backtab) && keys & Qt::ControlModifier && frame_.Viewer()) {
        frame_.Viewer()->NextPart(!(keys & Qt::ShiftModifier));
        return true;
    }
    if (keys == Qt::AltModifier && frame_.Viewer() && qobject_cast<TXTreeView*>(&receiver))
        for (const auto& [scrollKey, scroll] : kScrollKeys)
            if (key == scrollKey) return frame_.Viewer()->ScrollText(scroll), true;
    // Keys such as the keypad's arrows have no codes of their own.
    const std::int32_t code = CodeOfKey(QKeySequence(event.keyCombination()));
    const auto shortcut =
        static_cast<std::uint16_t>(code != 0 ? code : CodeOfKey(QKeySequence(keys | Qt::Key(key))));
    if (shortcut != 0 && frame_.Actions().RunHotkeyRule(shortcut)) return true;
    const Qt::Key digit = DigitKeyOf(event);
    return digit != key &&
           frame_.Actions().RunHotkeyRule(static_cast<std::uint16_t>(CodeOfKey(QKeySequence(keys | digit))));
}

bool ListInput::ListKey(const QKeyEvent& event) {
    if (event.matches(QKeySequence::Copy)) {
        frame_.Actions().CopyLinks();
        return true;
    }
    const QString text = event.text();
    if (text.isEmpty() || !text[0].isPrint() || QStringLiteral(" *+-").contains(text[0]) ||
        event.modifiers() & (Qt::ControlModifier | Qt::AltModifier))
        return false;
    frame_.Search().Open(text);
    return true;
}

// These keys follow the focus into an attached message, like shortcuts.
void ListInput::FireAtFocus(NameId command, NameId value) const {
    TProperty* property = frame_.Commands().FindProperty(command);
    if (property) property = CommandAtFocus(frame_.GetServices().controller, *property);
    if (property && property->IsEnabled() && property->IsVisible()) property->Fire(value);
}

bool ListInput::MediaKey(int key, Qt::KeyboardModifiers keys) {
    const bool shift = keys & Qt::ShiftModifier, control = keys & Qt::ControlModifier,
               alt = keys & Qt::AltModifier;
    for (const auto& [mediaKey, fired] : kMediaKeys)
        if (key == mediaKey) return FireAtFocus(fired.command, fired.value), true;
    if (key == Qt::Key_Reply) {
        FireAtFocus("MessageAction"_id, control ? "MsgReplyOriginator"_id
                                        : shift ? "MsgReplyAllSelected"_id
                                        : alt   ? "MsgReplyNoQuotes"_id
                                                : "MsgReplySelection"_id);
    } else if (key == Qt::Key_MailForward) {
        FireAtFocus("MessageAction"_id, alt       ? "MsgAltForward"_id
                                        : control ? "MsgRedirect"_id
                                        : shift   ? "ForwardMIME"_id
                                                  : "MsgForward"_id);
    } else if (key == Qt::Key_LaunchMail) {
        frame_.GetServices().window.Activate();
    } else if (key == Qt::Key_Send) {
        const TMailFolder* folder = frame_.GetFolder();
        if (!alt)
            frame_.Lists().RunMainCommand(shift ? "AccountFetchAll"_id : "AccountFetchMailCurrent"_id,
                                          shift ? nullptr : folder);
        if (alt || control)
            frame_.Lists().RunMainCommand(shift ? "AccountSendAllQueued"_id : "AccountSendMailCurrent"_id,
                                          shift ? nullptr : folder);
    } else {
        return false;
    }
    return true;
}

bool ListInput::MousePress(QWidget& receiver, const QMouseEvent& event) {
    const Settings& settings = frame_.GetServices().settings;
    if (event.button() == Qt::XButton1 || event.button() == Qt::XButton2) {
        ExtraButton(event.button() == Qt::ForwardButton ? settings.Get<"XButton1Function">()
                                                        : settings.Get<"XButton2Function">(),
                    event.modifiers());
        return true;
    }
    if (&receiver != tree_.viewport() || event.button() != Qt::LeftButton) return false;
    const TreeHit hit = tree_.GetClicked(event);
    const ListEntry* entry = frame_.Model().EntryAt(hit.node);
    if (!entry || hit.part != TreePart::Text) return false;
    const int column = tree_.Columns().GetColumnKey(hit.column);
    if (event.modifiers() & Qt::AltModifier) return frame_.ShowOnlyLike(IdOf(entry->Key()), column);
    if (column != ColumnKind::Flag && column != ColumnKind::Parked) return false;
    // A finger may only scroll. If it doesn't, its press comes once more (see FingerScrolling).
    if (event.spontaneous() && event.pointingDevice()->type() == QInputDevice::DeviceType::TouchScreen)
        return false;
    frame_.Actions().ToggleFlag(*entry,
                                column == ColumnKind::Flag ? MessageFlag::Flagged : MessageFlag::Parked);
    return true;
}

void ListInput::ExtraButton(int function, Qt::KeyboardModifiers keys) {
    if (function < 0 || function >= std::ssize(kButtonFunctions)) return;
    if (function != kFlagFunction)
        return frame_.Fire(kButtonFunctions[function].command, kButtonFunctions[function].value);
    if (!ShowsMessages(frame_)) return;
    const ListEntry* current = frame_.Model().GetFocusedMessage();
    const bool clears = keys & Qt::ShiftModifier ||
                        (!(keys & Qt::ControlModifier) && current && current->Is(MessageFlag::Flagged));
    MessageValues values;
    (clears ? values.clearFlags : values.setFlags) = MessageFlag::Flagged;
    const std::vector<MessageId> messages = frame_.TakeSelected();
    if (!messages.empty()) frame_.Actions().SetValues(messages, values);
}

void ListInput::ItemClicked(TreeNode node, int column) {
    const ListEntry* entry = frame_.Model().EntryAt(node);
    if (!entry) return;
    if (column != ColumnKind::Status) frame_.GetReading().MessageClicked(IdOf(entry->Key()));
    const bool isShown = frame_.Viewer() && frame_.Viewer()->ShownMessage() == IdOf(entry->Key());
    if (column == ColumnKind::Status) Popup("MailerForm_FlagPopup"_id, QCursor::pos());
    if (column == ColumnKind::Attachments && entry->HasAttachments() && isShown)
        Popup("MailerForm_AttachPopup"_id, QCursor::pos());
}

void ListInput::ItemActivated(TreeNode node, int column) {
    TXTVNodes& nodes = tree_.Nodes();
    if (nodes.IsFullRow(node))
        nodes.IsExpanded(node) ? nodes.Collapse(node) : nodes.Expand(node);
    else if (column != ColumnKind::Flag && column != ColumnKind::Parked)
        frame_.Fire("OpenMessage"_id);
}

void ListInput::Popup(NameId layout, QPoint place) const {
    tree_.FocusItemNow();
    if (QMenu* menu = frame_.PopupMenu(layout)) menu->popup(place);
}

}
