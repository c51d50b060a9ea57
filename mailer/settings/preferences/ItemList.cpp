/*
 * Shows rows in a tree view used as a flat list, beside a column of buttons. Each action is a
 * QAction of the view, and a click on its button triggers that same QAction. The list knows only
 * texts: callers get row numbers through their callbacks and fill the view again with SetRows.
 * Which actions are enabled is worked out anew when the current row changes or the rows are
 * replaced.
 */
#include "settings/preferences/ItemList.h"

#include <QAction>
#include <QHBoxLayout>
#include <QHeaderView>
#include <QKeyEvent>
#include <QPushButton>
#include <QTreeWidget>
#include <algorithm>

#include "settings/preferences/PageSection.h"
#include "settings/preferences/TextNames.h"
#include "ui/base/ActionsMenu.h"
#include "ui/base/EmptyPane.h"
#include "ui/base/Lng.h"

namespace mailer::preferences {

ItemList::ItemList(const char* name, std::initializer_list<TextId> columns)
    : view_(MakeTree(name, *columns.begin())),
      buttons_(new QVBoxLayout),
      empty_(new EmptyPane("pnEmpty", "view_list_text", Lng(NamedText::PfNothingHasBeen))) {
    QStringList titles;
    for (const TextId column : columns) titles += Lng(column);
    view_->setHeaderLabels(titles);
    view_->setHeaderHidden(titles.size() == 1);
    view_->setRootIsDecorated(false);
    OfferActionsInMenu(*view_);
    view_->header()->setSectionsMovable(false);
    view_->header()->setStretchLastSection(false);
    view_->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    view_->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    auto* line = new QHBoxLayout(this);
    line->setContentsMargins({});
    line->addWidget(view_, 1);
    line->addLayout(buttons_);
    buttons_->addStretch();
    (new QVBoxLayout(view_->viewport()))->addWidget(empty_);
    connect(view_, &QTreeWidget::currentItemChanged, this, &ItemList::UpdateEnabled);
}

// `run` gets the current row, or -1 if there is none. An action without `appliesTo` stays enabled
// in an empty list and must expect that -1.
void ItemList::AddAction(Action action) {
    auto* button = new QPushButton(Lng(action.caption));
    button->setObjectName(action.name);
    button->setAutoDefault(false);
    // The last item is the stretch, so the buttons stay above it in the order of the calls.
    buttons_->insertWidget(buttons_->count() - 1, button);
    QAction* entry = view_->addAction(button->text());
    entry->setShortcut(action.key);
    entry->setShortcutContext(Qt::WidgetShortcut);
    connect(entry, &QAction::triggered, this, [this, run = std::move(action.run)] { run(Current()); });
    connect(button, &QPushButton::clicked, entry, &QAction::trigger);
    if (action.key == Qt::Key_Return) connect(view_, &QTreeWidget::doubleClicked, entry, &QAction::trigger);
    if (!action.appliesTo) return;
    updates_.push_back([this, button, entry, appliesTo = std::move(action.appliesTo)] {
        entry->setEnabled(Current() >= 0 && appliesTo(Current()));
        // The focus is moved before the button is disabled, since Qt would otherwise pass it on to
        // another widget.
        if (!entry->isEnabled() && button->hasFocus()) view_->setFocus();
        button->setEnabled(entry->isEnabled());
    });
    updates_.back()();
}

void ItemList::AddMoveActions(const char* upName, TextId up, const char* downName, TextId down,
                              const std::function<void(int, int)>& swap,
                              const std::function<bool(int, int)>& maySwap) {
    const auto add = [&](const char* name, TextId caption, Qt::Key key, int step) {
        AddAction({name, caption, Qt::CTRL | key, [=](int row) { swap(row, row + step); },
                   [=, this](int row) {
                       // With three rows, row 2 cannot move down, as 3 is outside, and row 0
                       // cannot move up to -1.
                       const int to = row + step;
                       return to >= 0 && to < view_->topLevelItemCount() && (!maySwap || maySwap(row, to));
                   }});
    };
    add(upName, up, Qt::Key_Up, -1);
    add(downName, down, Qt::Key_Down, 1);
    view_->installEventFilter(this);
}

bool ItemList::eventFilter(QObject*, QEvent* event) {
    if (event->type() != QEvent::KeyPress) return false;
    const auto& press = static_cast<const QKeyEvent&>(*event);
    // An enabled shortcut is taken before the key press arrives here. A press that does arrive, at
    // the first or last row for example, is swallowed, so that the view does not act on it.
    return press.modifiers() & Qt::ControlModifier &&
           (press.key() == Qt::Key_Up || press.key() == Qt::Key_Down);
}

void ItemList::SetRows(const std::vector<QStringList>& rows, int selected) {
    {
        // Keeps currentItemChanged from firing while the rows are replaced, which is why
        // UpdateEnabled is called directly below.
        const QSignalBlocker quiet(view_);
        view_->clear();
        QList<QTreeWidgetItem*> items;
        for (const QStringList& texts : rows) items += new QTreeWidgetItem(texts);
        view_->addTopLevelItems(items);
        // A row outside the list is moved to the nearest one: among three rows 5 becomes 2, and -1
        // becomes 0.
        if (!rows.empty()) view_->setCurrentItem(&Row(std::clamp<int>(selected, 0, rows.size() - 1)));
    }
    empty_->setVisible(rows.empty());
    UpdateEnabled();
}

int ItemList::Current() const { return view_->currentIndex().row(); }
QTreeWidgetItem& ItemList::Row(int row) const { return *view_->topLevelItem(row); }

void ItemList::UpdateEnabled() {
    for (const auto& update : updates_) update();
}

}
