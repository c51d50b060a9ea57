#include "ui/controls/ShortcutEditor.h"

#include <QDialogButtonBox>
#include <QKeySequenceEdit>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>

#include "ui/base/Lng.h"
#include "ui/controls/Shortcuts.h"
#include "ui/controls/TextNames.h"

namespace mailer {

ShortcutEditor::ShortcutEditor(QWidget* parent, const std::vector<std::string>& shortcuts,
                               const QKeySequence& proposed,
                               std::function<QString(const QKeySequence&)> ownerOf)
    : QDialog(parent),
      ownerOf_(std::move(ownerOf)),
      keys_(new QKeySequenceEdit),
      taken_(new QLabel),
      list_(new QListWidget) {
    setObjectName(QStringLiteral("fCustomizeScEdForm"));
    setWindowTitle(Lng(NamedText::ShortcutEditor));
    list_->setObjectName(QStringLiteral("ListBox"));
    auto* label = new QLabel(Lng(NamedText::CstPressKeys));
    label->setBuddy(keys_);

    auto* column = new QVBoxLayout;
    const auto button = [&](const char* name, TextId text, auto action) {
        auto* made = new QPushButton(Lng(text));
        made->setObjectName(QString::fromLatin1(name));
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, action);
        column->addWidget(made);
        return made;
    };
    add_ = button("btAdd", NamedText::CstAdd, [this] { Add(keys_->keySequence()); });
    remove_ = button("btRemove", NamedText::CstRemove, [this] {
        delete list_->currentItem();
        UpdateButtons();
    });
    up_ = button("btMoveUp", NamedText::CstMoveUp, [this] { Move(-1); });
    down_ = button("btMoveDown", NamedText::CstMoveDown, [this] { Move(1); });
    column->addStretch();

    auto* keyRow = new QHBoxLayout;
    keyRow->addWidget(label);
    keyRow->addWidget(keys_);
    auto* listRow = new QHBoxLayout;
    listRow->addWidget(list_);
    listRow->addLayout(column);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* all = new QVBoxLayout(this);
    all->addLayout(keyRow);
    all->addWidget(taken_);
    all->addLayout(listRow);
    all->addWidget(buttons);

    for (const std::string& shortcut : shortcuts) Add(KeyOf(shortcut));
    // Only the last key counts; commands here have no series of keys.
    connect(keys_, &QKeySequenceEdit::keySequenceChanged, this, [this](const QKeySequence& pressed) {
        if (pressed.count() > 1) keys_->setKeySequence(pressed[static_cast<uint>(pressed.count() - 1)]);
        UpdateButtons();
    });
    connect(list_, &QListWidget::currentRowChanged, this, &ShortcutEditor::UpdateButtons);
    keys_->setKeySequence(proposed);
    keys_->setFocus();
    UpdateButtons();
}

void ShortcutEditor::Add(const QKeySequence& key) {
    if (key.isEmpty()) return;
    list_->addItem(key.toString(QKeySequence::NativeText));
    list_->item(list_->count() - 1)->setData(Qt::UserRole, QVariant::fromValue(key));
    list_->setCurrentRow(list_->count() - 1);
    keys_->clear();
    keys_->setFocus();
}

void ShortcutEditor::Move(int distance) {
    const int row = list_->currentRow();
    list_->insertItem(row + distance, list_->takeItem(row));
    list_->setCurrentRow(row + distance);
}

void ShortcutEditor::UpdateButtons() {
    const QKeySequence key = keys_->keySequence();
    const int row = list_->currentRow();
    const QString owner = key.isEmpty() ? QString() : ownerOf_(key);
    taken_->setText(owner.isEmpty()
                        ? QString()
                        : QString::fromStdString(FormatText(NamedText::CstKeyTaken, owner.toStdString())));
    add_->setEnabled(!key.isEmpty() &&
                     list_->findItems(key.toString(QKeySequence::NativeText), Qt::MatchExactly).isEmpty());
    remove_->setEnabled(row >= 0);
    up_->setEnabled(row > 0);
    down_->setEnabled(row >= 0 && row + 1 < list_->count());
}

// A key that was pressed but not added yet was meant, too.
std::vector<std::string> ShortcutEditor::Shortcuts() const {
    std::vector<std::string> shortcuts;
    for (int i = 0; i < list_->count(); ++i)
        shortcuts.push_back(ShortcutOf(list_->item(i)->data(Qt::UserRole).value<QKeySequence>()));
    if (add_->isEnabled()) shortcuts.push_back(ShortcutOf(keys_->keySequence()));
    return shortcuts;
}

}
