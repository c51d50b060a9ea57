/*
 * Lays out a bold heading above a list with a column of buttons at its side. AddButton and
 * AddCommand pass their control to Follow, which enables or disables it as the selection of the
 * list changes.
 */
#include "organizer/ui/events/ListPanel.h"

#include <QAction>
#include <QBoxLayout>
#include <QEvent>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>

#include "organizer/ui/Controls.h"
#include "ui/base/Lng.h"

namespace mailer::organizer {

ListPanel::ListPanel(const char* listName, TextId heading, std::initializer_list<TextId> columns)
    : list_(MakeList(listName, columns)), buttons_(new QVBoxLayout) {
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins({});
    auto* label = new QLabel(Lng(heading));
    QFont bold = font();
    bold.setBold(true);
    label->setFont(bold);
    label->setBuddy(list_);
    grid->addWidget(label, 0, 0, 1, 2);
    grid->addWidget(list_, 1, 0);
    grid->addLayout(buttons_, 1, 1);
    buttons_->addStretch();
    list_->installEventFilter(this);
}

template <class Control>
void ListPanel::Follow(Control& control, Needs needs) {
    if (needs == Needs::Nothing) return;
    control.setEnabled(false);
    // Adding up the heights of the ranges avoids building a list of all selected items: rows 2 to
    // 6 are one range of height 5. With the control as context, the connection ends when the
    // control is destroyed.
    connect(list_, &QTreeWidget::itemSelectionChanged, &control, [list = list_, &control, needs] {
        int count = 0;
        for (const QItemSelectionRange& range : list->selectionModel()->selection()) count += range.height();
        control.setEnabled(count == 1 || (count > 1 && needs == Needs::Rows));
    });
}

QPushButton& ListPanel::AddButton(const char* name, TextId caption, Needs needs, std::function<void()> run) {
    auto* button = new QPushButton(Lng(caption));
    button->setObjectName(name);
    button->setAutoDefault(false);
    if (run) connect(button, &QPushButton::clicked, this, std::move(run));
    // The last entry is the stretch from the constructor. Inserting before it keeps the buttons
    // together at the top, in the order of the calls.
    buttons_->insertWidget(buttons_->count() - 1, button);
    Follow(*button, needs);
    return *button;
}

QAction& ListPanel::AddCommand(const char* name, TextId caption, const QList<QKeySequence>& keys, Needs needs,
                               std::function<void()> run) {
    QAction& action = AddListCommand(*list_, name, caption, keys, std::move(run));
    Follow(action, needs);
    return action;
}

// Selects the first row when the list gets the focus with nothing selected, so that the keyboard
// has a row to act on. Returning false lets the list handle the event as well.
bool ListPanel::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::FocusIn && list_->selectedItems().isEmpty())
        list_->setCurrentItem(list_->topLevelItem(0));
    return false;
}

}
