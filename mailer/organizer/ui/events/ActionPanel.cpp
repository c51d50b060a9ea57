#include "organizer/ui/events/ActionPanel.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMenu>
#include <QPushButton>
#include <QTreeWidget>

#include "core/Ascii.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/events/TextNames.h"
#include "ui/base/Clipboard.h"
#include "ui/base/Lng.h"
#include "ui/base/TextNames.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::organizer {

namespace {

constexpr char kClipboardHeader[] = "$$KV! Clipboard Action Format$$\r\n";

StoredAction ActionOf(const QTreeWidgetItem& item) {
    return StoredAction::FromLine(item.data(0, Qt::UserRole).toByteArray().toStdString());
}

}

std::pair<QString, QString> DescribeAction(const ActionClasses& classes, const StoredAction& stored) {
    const std::unique_ptr<TTimeAction> action = classes.Create(stored);
    if (!action) return {Lng(NamedText::SchUnknownAction, std::int32_t(stored.kind)), {}};
    return {Lng(action->GetCaption()), QString::fromStdString(action->GetDisplayText())};
}

ActionPanel::ActionPanel(const OrganizerContext& context, ActionTime time)
    : ListPanel(time == ActionTime::Start ? "lStartActions" : "lEndActions",
                time == ActionTime::Start ? NamedText::SchStartActions : NamedText::SchEndActions,
                {NamedText::SchActionColumn, NamedText::SchParameters}),
      context_(context) {
    auto* kinds = new QMenu(this);
    kinds->setObjectName("pmActions");
    for (const ActionKind kind : context.classes.Kinds()) {
        const TextId caption = context.classes.CreateActionByKind(kind)->GetCaption();
        kinds->addAction(Lng(caption), this, [this, kind] { Add(kind); })->setSeparator(!caption);
    }
    const auto edit = [this] { Edit(); };
    const auto remove = [this] { DeleteSelectedRows(List()); };
    const bool isStart = time == ActionTime::Start;
    AddButton(isStart ? "bAddStartAction" : "bAddEndAction", NamedText::SchAdd, Needs::Nothing, {})
        .setMenu(kinds);
    AddButton(isStart ? "bEditStartAction" : "bEditEndAction", NamedText::SchEdit, Needs::OneRow, edit);
    AddButton(isStart ? "bDelStartAction" : "bDelEndAction", NamedText::SchDelete, Needs::OneRow, remove);
    connect(&List(), &QTreeWidget::itemDoubleClicked, this, edit);

    AddCommand("mAddAct", NamedText::SchAddItem, {}, Needs::Nothing, [] {}).setMenu(kinds);
    AddCommand("mEditAct", NamedText::SchEditItem, {Qt::Key_Return}, Needs::OneRow, edit);
    AddCommand("mDeleteAct", NamedText::SchDeleteItem, {Qt::Key_Delete}, Needs::OneRow, remove);
    AddListSeparator(List());
    AddCommand("mCopyAct", NamedText::SchCopyItem, QKeySequence::keyBindings(QKeySequence::Copy),
               Needs::OneRow, [this] { Copy(); });
    AddCommand("mCutAct", NamedText::SchCutItem, QKeySequence::keyBindings(QKeySequence::Cut), Needs::OneRow,
               [this, remove] {
                   Copy();
                   remove();
               });
    AddCommand("mPasteAct", NamedText::SchPasteItem, QKeySequence::keyBindings(QKeySequence::Paste),
               Needs::Nothing, [this] { Paste(); });
    AddListSeparator(List());
    QAction* up = &AddCommand("mMoveActUp", NamedText::SchMoveUp, {Qt::CTRL | Qt::Key_Up}, Needs::Nothing,
                              [this] { Move(-1); });
    QAction* down = &AddCommand("mMoveActDown", NamedText::SchMoveDown, {Qt::CTRL | Qt::Key_Down},
                                Needs::Nothing, [this] { Move(1); });

    const auto enableMoves = [list = &List(), up, down] {
        const int row = list->currentIndex().row();
        up->setEnabled(row > 0);
        down->setEnabled(row >= 0 && row + 1 < list->topLevelItemCount());
    };
    enableMoves();
    connect(&List(), &QTreeWidget::itemSelectionChanged, up, enableMoves);
    connect(List().model(), &QAbstractItemModel::rowsInserted, up, enableMoves);
}

void ActionPanel::Show(QTreeWidgetItem& item, const StoredAction& action) {
    const auto [name, parameters] = DescribeAction(context_.classes, action);
    item.setText(0, name);
    item.setText(1, parameters);
    item.setData(0, Qt::UserRole, QByteArray::fromStdString(action.ToLine()));
}

void ActionPanel::SetActions(const std::vector<StoredAction>& actions) {
    List().clear();
    for (const StoredAction& action : actions) Show(*new QTreeWidgetItem(&List()), action);
}

std::vector<StoredAction> ActionPanel::GetActions() const {
    std::vector<StoredAction> actions;
    for (int row = 0; row < List().topLevelItemCount(); ++row)
        actions.push_back(ActionOf(*List().topLevelItem(row)));
    return actions;
}

void ActionPanel::Add(ActionKind kind) {
    const std::unique_ptr<TTimeAction> action = context_.classes.CreateActionByKind(kind);
    if (!context_.Setup(*action, this)) return;
    auto* item = new QTreeWidgetItem(&List());
    Show(*item, action->ToStored());
    List().setCurrentItem(item);
}

void ActionPanel::Edit() {
    QTreeWidgetItem* item = List().currentItem();
    const std::unique_ptr<TTimeAction> action = item ? context_.classes.Create(ActionOf(*item)) : nullptr;
    if (action && context_.Setup(*action, this)) Show(*item, action->ToStored());
}

void ActionPanel::Move(int step) {
    const int row = List().currentIndex().row();
    if (row < 0 || !List().topLevelItem(row + step)) return;
    List().insertTopLevelItem(row + step, List().takeTopLevelItem(row));
    List().setCurrentItem(List().topLevelItem(row + step));
}

void ActionPanel::Copy() {
    if (const QTreeWidgetItem* item = List().currentItem())
        QGuiApplication::clipboard()->setText(
            QString::fromStdString(kClipboardHeader + ActionOf(*item).ToLine()));
}

void ActionPanel::Paste() {
    const std::string text = ReadClipboardText().toStdString();
    if (!text.starts_with(Trim(kClipboardHeader))) return ShowMessage(this, Lng(NamedText::NothingToPaste));
    const std::vector<std::string_view> lines = SplitLines(text);
    for (std::size_t i = 1; i < lines.size(); ++i)
        if (const auto action = StoredAction::FromLine(lines[i]);
            lines[i].find(',') != lines[i].npos && context_.classes.CreateActionByKind(action.kind))
            Show(*new QTreeWidgetItem(&List()), action);
}

}
