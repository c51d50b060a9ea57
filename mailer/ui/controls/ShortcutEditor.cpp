/*
 * Lets the user change an ordered list of keys in a dialog and hands it back as text. Each list
 * item holds its QKeySequence beside the text it shows, and Shortcuts() builds the result from
 * those keys plus one still waiting in the key field. UpdateButtons() runs when the field or the
 * current row changes, and the enabled state it sets is what Move(), RunCommandKey() and
 * Shortcuts() rely on. Closing compares the present result with the one taken during construction.
 */
#include "ui/controls/ShortcutEditor.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QShortcut>
#include <QVBoxLayout>

#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/Shortcuts.h"
#include "ui/controls/TextNames.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer {

ShortcutEditor::ShortcutEditor(QWidget* parent, const std::vector<std::string>& shortcuts,
                               const QKeySequence& proposed,
                               std::function<QString(const QKeySequence&)> ownerOf)
    : QDialog(parent),
      ownerOf_(std::move(ownerOf)),
      keys_(new TXShortcutEditor),
      taken_(MakeLiteralLabel({})),
      list_(new QListWidget) {
    setObjectName(QStringLiteral("fCustomizeScEdForm"));
    setWindowTitle(Lng(NamedText::ShortcutEditor));
    list_->setObjectName(QStringLiteral("ListBox"));
    keys_->setObjectName("eShortcut");
    taken_->setWordWrap(true);
    auto* label = new QLabel(Lng(NamedText::CstPressKeys));
    label->setBuddy(keys_);

    auto* column = new QVBoxLayout;
    const auto button = [&](const char* name, TextId text, auto action) {
        auto* made = new QPushButton(Lng(text));
        made->setObjectName(QString::fromLatin1(name));
        // Push buttons in a dialog are auto-default unless told otherwise, and Return could then
        // press one of these.
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, action);
        column->addWidget(made);
        return made;
    };
    add_ = button("btAdd", NamedText::CstAdd, [this] { Add(keys_->ShortCut()); });
    // Deleting the item also takes it out of the list. The count and the check for duplicates have
    // changed then, so the buttons are worked out again.
    remove_ = button("btRemove", NamedText::CstRemoveShortcut, [this] {
        delete list_->currentItem();
        UpdateButtons();
    });
    up_ = button("btMoveUp", NamedText::CstShortcutUp, [this] { Move(-1); });
    down_ = button("btMoveDown", NamedText::CstShortcutDown, [this] { Move(1); });
    column->addStretch();

    auto* keyRow = new QHBoxLayout;
    keyRow->addWidget(label);
    keyRow->addWidget(keys_);
    auto* listRow = new QHBoxLayout;
    listRow->addWidget(list_);
    listRow->addLayout(column);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Close);
    buttons->button(QDialogButtonBox::Close)->setObjectName("btClose");
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* all = new QVBoxLayout(this);
    all->addLayout(keyRow);
    all->addWidget(taken_);
    all->addLayout(listRow);
    all->addWidget(buttons);

    for (const std::string& shortcut : shortcuts) Add(KeyOf(shortcut));
    keys_->onCommandKey = [this](QKeyCombination key) { return RunCommandKey(key); };
    new QShortcut(QKeySequence(Qt::Key_Delete), list_, [this] { remove_->click(); }, Qt::WidgetShortcut);
    connect(keys_, &TXShortcutEditor::Changed, this, &ShortcutEditor::UpdateButtons);
    connect(list_, &QListWidget::currentRowChanged, this, &ShortcutEditor::UpdateButtons);
    // All buttons start enabled, and Shortcuts() takes an enabled Add button to mean a pending
    // key. This must therefore run before the snapshot below, and the proposed key goes in after
    // it so that it is not part of the original list.
    UpdateButtons();
    original_ = Shortcuts();
    keys_->SetShortCut(proposed);
    keys_->setFocus();
}

void ShortcutEditor::Add(const QKeySequence& key) {
    if (key.isEmpty()) return;
    list_->addItem(key.toString(QKeySequence::NativeText));
    // The shown text is in the platform's own notation, which may differ from what KeyOf() reads,
    // so the key itself is kept with the item.
    list_->item(list_->count() - 1)->setData(Qt::UserRole, QVariant::fromValue(key));
    list_->setCurrentRow(list_->count() - 1);
    keys_->SetShortCut({});
    keys_->setFocus();
}

void ShortcutEditor::Move(int distance) {
    const int row = list_->currentRow();
    // Taking the item out first shifts those below it up: from row 1, a move by 1 inserts at 2,
    // behind the former row 2. Only the enabled state of the buttons keeps the target inside the
    // list.
    list_->insertItem(row + distance, list_->takeItem(row));
    list_->setCurrentRow(row + distance);
}

bool ShortcutEditor::RunCommandKey(QKeyCombination key) {
    // click() does nothing on a disabled button, so keys obey the same conditions as the mouse;
    // the result is still true.
    if (key == QKeyCombination(Qt::Key_Return) || key == QKeyCombination(Qt::Key_Insert))
        add_->click();
    else if (key == QKeyCombination(Qt::Key_Delete))
        remove_->click();
    else if (key == (Qt::CTRL | Qt::Key_Return))
        accept();
    else
        return false;
    return true;
}

void ShortcutEditor::reject() {
    if (Shortcuts() == original_) return QDialog::reject();
    const Answer answer = ShowConfirmation(
        this, {.text = GetLng(NamedText::ShortcutEditor) + "\n\n" + GetLng(NamedText::ApplyModSetsQ),
               .buttons = Buttons::YesNoCancel,
               .icon = PromptIcon::Question,
               .preset = Answer::Yes});
    // Cancel matches neither line, so the dialog stays open with its changes.
    if (answer == Answer::Yes) accept();
    if (answer == Answer::No) QDialog::reject();
}

void ShortcutEditor::UpdateButtons() {
    const QKeySequence key = keys_->ShortCut();
    const int row = list_->currentRow();
    const QString owner = key.isEmpty() ? QString() : ownerOf_(key);
    taken_->setText(owner.isEmpty() ? QString() : Lng(NamedText::CstKeyTaken, owner));
    // A key owned by another command only causes the warning above; just an empty key or one
    // already listed blocks Add.
    add_->setEnabled(!key.isEmpty() &&
                     list_->findItems(key.toString(QKeySequence::NativeText), Qt::MatchExactly).isEmpty());
    remove_->setEnabled(row >= 0);
    up_->setEnabled(row > 0);
    down_->setEnabled(row >= 0 && row + 1 < list_->count());
}

std::vector<std::string> ShortcutEditor::Shortcuts() const {
    std::vector<std::string> shortcuts;
    for (int i = 0; i < list_->count(); ++i)
        shortcuts.push_back(ShortcutOf(list_->item(i)->data(Qt::UserRole).value<QKeySequence>()));
    if (add_->isEnabled()) shortcuts.push_back(ShortcutOf(keys_->ShortCut()));
    return shortcuts;
}

}
