#include "filters/ui/conditions/ConditionFrame.h"

#include <QAction>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QScrollArea>
#include <QTimer>
#include <algorithm>

#include "filters/ui/conditions/ConditionItems.h"
#include "filters/ui/conditions/TextNames.h"
#include "settings/preferences/PageSection.h"
#include "ui/base/ActionsMenu.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/OkCancelDialog.h"

namespace mailer::filters {

namespace {

struct FrameCommand {
    const char *button, *menuItem;
    TextId buttonCaption, menuCaption;
    QKeyCombination key;
    void (TConditionFrame::*run)();
};
constexpr FrameCommand kCommands[] = {
    {"bAdd", "mAddCondition", NamedText::ConditionAdd, NamedText::ConditionAdd, Qt::Key_Insert,
     &TConditionFrame::AddCondition},
    {"bBlock", "mlNewBlock", NamedText::ConditionAddBlock, NamedText::ConditionNewBlock,
     QKeyCombination(Qt::CTRL, Qt::Key_Insert), &TConditionFrame::AddBlock},
    {"bDelete", "mDel", NamedText::ConditionDelete, NamedText::ConditionDeleteItem,
     QKeyCombination(Qt::CTRL, Qt::Key_Delete), &TConditionFrame::DeleteCondition},
};

bool HasSelectedText(const QObject* control) {
    if (const auto* memo = qobject_cast<const QPlainTextEdit*>(control))
        return memo->textCursor().hasSelection();
    const auto* edit = qobject_cast<const QLineEdit*>(control);
    return edit && edit->hasSelectedText();
}

TIFContainer* ItemOf(QObject* control) {
    for (; control; control = control->parent())
        if (auto* item = dynamic_cast<TIFContainer*>(control)) return item;
    return nullptr;
}

}

TConditionFrame::TConditionFrame(Services& services, unsigned editors, QWidget* parent)
    : QWidget(parent),
      editing_(new ConditionEditing{services, editors, [this] { NoteChange(); },
                                    [this](TIFContainer& item) { Restructure([&] { Delete(item); }); },
                                    [this](QWidget& control) { control.installEventFilter(this); }}),
      scrollBox_(new QScrollArea(this)) {
    setObjectName("CFrame");
    scrollBox_->setObjectName("sbIF");
    scrollBox_->setWidgetResizable(true);
    scrollBox_->setFocusPolicy(Qt::ClickFocus);
    OfferActionsInMenu(*scrollBox_);
    scrollBox_->installEventFilter(this);

    auto* row = new QHBoxLayout;
    for (const FrameCommand& command : kCommands) {
        const auto run = [this, &command] { Restructure([&] { (this->*command.run)(); }); };
        auto* button = new QPushButton(Lng(command.buttonCaption), this);
        button->setObjectName(command.button);
        button->setAutoDefault(false);
        button->setFocusPolicy(Qt::TabFocus);
        connect(button, &QPushButton::clicked, this, run);
        row->addWidget(buttons_.emplace_back(button));

        // The key is only shown here; eventFilter handles it.
        auto* action = new QAction(
            Lng(command.menuCaption) + u'\t' + QKeySequence(command.key).toString(QKeySequence::NativeText),
            this);
        action->setObjectName(command.menuItem);
        connect(action, &QAction::triggered, this, run);
        scrollBox_->addAction(action);
    }
    row->addStretch();
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(scrollBox_, 1);
    column->addLayout(row);
    SetConditionText({});
}

TConditionFrame::~TConditionFrame() {
    blockSignals(true); // A focused control may still report a change.
    delete root_;
}

QSize TConditionFrame::sizeHint() const {
    return {fontMetrics().averageCharWidth() * 100, fontMetrics().height() * 12};
}

void TConditionFrame::SetRootContext(unsigned editors) { editing_->editors = editors; }

void TConditionFrame::SetConditionText(const std::string& text) {
    {
        const QSignalBlocker quiet(this);
        current_ = nullptr;
        delete scrollBox_->takeWidget();
    }
    root_ = new TIFContainerList(*editing_, nullptr, Connective::And, TMsgComplexFilter::Parse(text));
    scrollBox_->setWidget(root_);
    SetTabOrders();
    isModified_ = false;
}

std::string TConditionFrame::GetConditionText() const { return root_->GetText({}).value_or("{\r\n}"); }

void TConditionFrame::NoteChange() {
    isModified_ = true;
    emit Changed();
}

void TConditionFrame::Restructure(const std::function<void()>& change) {
    const std::string before = GetConditionText();
    change();
    emit Restructured(before);
}

void TConditionFrame::SetTabOrders() {
    std::vector<QWidget*> controls;
    root_->CollectControls(controls);
    controls.insert(controls.end(), buttons_.begin(), buttons_.end());
    QWidget* previous = scrollBox_;
    for (QWidget* control : controls) setTabOrder(std::exchange(previous, control), control);
    setFocusProxy(root_->GetFirstSelector());
}

void TConditionFrame::AddItem(bool asBlock) {
    TIFContainerList& block = current_ ? *current_->Block() : *root_;
    TIFContainer& item = asBlock ? block.AddBlock() : block.AddLine();
    SetTabOrders();
    current_ = ItemOf(item.GetFirstSelector());
    item.GetFirstSelector()->setFocus();
    QTimer::singleShot(0, &item, [this, &item] { scrollBox_->ensureWidgetVisible(&item); });
    NoteChange();
}

void TConditionFrame::DeleteCondition() {
    if (current_) Delete(*current_);
}

void TConditionFrame::Delete(TIFContainer& item) {
    TIFContainerList& block = *item.Block();
    // An empty block could not take the focus, so it goes with its last item.
    if (block.Items().size() == 1 && &block != root_) return Delete(block);
    const auto index = std::ranges::find(block.Items(), &item) - block.Items().begin();
    scrollBox_->setFocus();
    block.Remove(item);
    SetTabOrders();
    QWidget* next = block.Items().empty()
                        ? scrollBox_
                        : block.Items()[std::min(index, std::ssize(block.Items()) - 1)]->GetFirstSelector();
    current_ = ItemOf(next);
    next->setFocus();
    NoteChange();
}

bool TConditionFrame::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::FocusIn && watched != scrollBox_) current_ = ItemOf(watched);
    if (event->type() != QEvent::ShortcutOverride && event->type() != QEvent::KeyPress) return false;
    const auto& key = static_cast<const QKeyEvent&>(*event);
    const auto command = std::ranges::find(
        kCommands, QKeyCombination(key.modifiers() & ~Qt::KeypadModifier, Qt::Key(key.key())),
        &FrameCommand::key);
    if (command == std::end(kCommands) || (key.matches(QKeySequence::Copy) && HasSelectedText(watched)))
        return false;
    event->accept();
    if (event->type() == QEvent::KeyPress) Restructure([&] { (this->*command->run)(); });
    return true;
}

std::optional<std::string> EditDisplayFilter(Services& services, QWidget* owner,
                                             const std::string& condition) {
    OkCancelDialog dialog(owner, "SetMsgFilterDlg", Lng(NamedText::DisplayFilterTitle));
    auto* frame = new TConditionFrame(services, ConditionEditor::Search);
    dialog.Add(frame, 1);
    frame->SetConditionText(condition);
    preferences::AddHelpButton(dialog, services);
    LoadFormSizes(dialog, "\\Other", {}, FormKeeps::SizeAndPosition, "AdvFilter");
    const bool accepted = dialog.Run();
    SaveFormSizes(dialog, "\\Other", {}, FormKeeps::SizeAndPosition, "AdvFilter");
    return accepted ? std::optional(frame->GetConditionText()) : std::nullopt;
}

}
