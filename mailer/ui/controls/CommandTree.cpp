#include "ui/controls/CommandTree.h"

#include <QCoreApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/LayoutTree.h"
#include "ui/controls/PropertyItems.h"
#include "ui/controls/TextNames.h"

namespace mailer {
namespace {

QString PlainCaption(const std::string& caption) {
    return WithoutAccelerator(QString::fromStdString(caption));
}

QTreeWidgetItem* FirstVisibleCommand(const QTreeWidget& tree) {
    for (int i = 0; i < tree.topLevelItemCount(); ++i)
        for (int j = 0; j < tree.topLevelItem(i)->childCount(); ++j)
            if (QTreeWidgetItem* item = tree.topLevelItem(i)->child(j); !item->isHidden()) return item;
    return nullptr;
}

// Hides what does not match the text and has no matching child. Returns whether any child is left.
bool Filter(QTreeWidgetItem& parent, const QString& text) {
    bool any = false;
    for (int i = 0; i < parent.childCount(); ++i) {
        QTreeWidgetItem& item = *parent.child(i);
        const bool matches = item.parent() && item.text(0).contains(text, Qt::CaseInsensitive);
        const bool hasMatch = Filter(item, matches ? QString() : text);
        item.setHidden(!matches && !hasMatch);
        if (hasMatch && !matches && !text.isEmpty()) item.setExpanded(true);
        any |= matches || hasMatch;
    }
    return any;
}

}

CommandTree::CommandTree(const TPropertyManager& manager,
                         const std::vector<const CollectionDefinition*>& collections,
                         const std::vector<NameId>& layouts)
    : manager_(manager), tree_(MakeTree("xtvAction", {Lng(NamedText::AllActions)})) {
    auto* filter = new QLineEdit;
    filter->setObjectName("eActionFilter");
    filter->setPlaceholderText(Lng(NamedText::CstSearchCommands));
    filter->setAccessibleName(filter->placeholderText());
    filter->setClearButtonEnabled(true);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(filter);
    column->addWidget(tree_);

    for (const NameId id : layouts)
        if (const auto layout = manager.GetLayout(id, false))
            FindSubmenus(layout->nodes, layout->type == LayoutType::PopupMenu
                                            ? PlainCaption(layout->caption.Get())
                                            : QString());
    std::map<NameId, QTreeWidgetItem*> groups;
    for (const CollectionDefinition* collection : collections) {
        const std::string caption = collection->caption.Get();
        auto* root = new QTreeWidgetItem(
            tree_, {PlainCaption(caption.empty() ? manager.Names().NameOf(collection->id) : caption)});
        for (const auto& [id, item] : collection->items) Add(root, *collection, id);
        for (const PropertyDefinition& property : collection->properties) {
            if (!collection->items.contains(property.id)) Add(root, *collection, property.id);
            for (const NameId group : property.groups) {
                QTreeWidgetItem*& groupRoot = groups[group];
                if (!groupRoot) groupRoot = new QTreeWidgetItem({PlainCaption(manager.GroupCaption(group))});
                Add(groupRoot, *collection, property.id);
            }
        }
    }
    for (const auto& [id, root] : groups) tree_->addTopLevelItem(root);
    for (int i = 0; i < tree_->topLevelItemCount(); ++i) {
        QTreeWidgetItem* root = tree_->topLevelItem(i);
        // Sorted by hand, because the entries of a selection keep their order.
        QList<QTreeWidgetItem*> commands = root->takeChildren();
        std::ranges::stable_sort(commands,
                                 [](const QTreeWidgetItem* a, const QTreeWidgetItem* b) { return *a < *b; });
        root->addChildren(commands);
        root->setExpanded(i < std::ssize(collections));
    }
    Filter(*tree_->invisibleRootItem(), {});
    connect(filter, &QLineEdit::textChanged, this, [this](const QString& text) {
        Filter(*tree_->invisibleRootItem(), text);
        if (!text.isEmpty()) tree_->setCurrentItem(FirstVisibleCommand(*tree_));
    });
    filter->installEventFilter(this);
    tree_->installEventFilter(this);
    connect(tree_, &QTreeWidget::currentItemChanged, this, &CommandTree::Changed);
    connect(tree_, &QTreeWidget::itemDoubleClicked, this, &CommandTree::Chosen);
}

// Enter inserts the current command instead of closing the dialog, and the arrow keys work in the search
// field.
bool CommandTree::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::KeyPress) return false;
    const auto* pressed = static_cast<QKeyEvent*>(event);
    const int key = pressed->key();
    if (key == Qt::Key_Return || key == Qt::Key_Enter) {
        if (Current()) emit Chosen();
        return true;
    }
    const bool moves =
        key == Qt::Key_Up || key == Qt::Key_Down || key == Qt::Key_PageUp || key == Qt::Key_PageDown;
    if (watched == tree_ || !moves) return false;
    const std::unique_ptr<QKeyEvent> copy(pressed->clone());
    QCoreApplication::sendEvent(tree_, copy.get());
    return true;
}

void CommandTree::FindSubmenus(const std::vector<LayoutNode>& nodes, const QString& submenu) {
    for (const LayoutNode& node : nodes) {
        if (node.IsMark()) continue;
        if (!submenu.isEmpty())
            submenus_.try_emplace({node.reference.collection, node.reference.item}, submenu);
        if (!node.children.empty()) FindSubmenus(node.children, CaptionOfNode(manager_, node));
    }
}

QTreeWidgetItem* CommandTree::AddItem(QTreeWidgetItem* parent, const LayoutNode& node, const QString& caption,
                                      const TGuiTag& tag) {
    auto* item = new QTreeWidgetItem(parent, {caption});
    const QIcon glyph = Glyph(tag.image, manager_.Names());
    item->setIcon(0, glyph.isNull() ? GlyphWithOverlays({}, {}, 0) : glyph);
    item->setToolTip(0, LiteralToolTip(tag.hint.IsSet() ? PlainCaption(tag.Hint()) : caption));
    item->setData(0, Qt::UserRole, int(nodes_.size()));
    nodes_.push_back(node);
    return item;
}

void CommandTree::Add(QTreeWidgetItem* root, const CollectionDefinition& collection, NameId name) {
    LayoutNode node;
    node.reference = {collection.id, name};
    const auto bound = manager_.Bind(node);
    if (!bound || bound->attributes.hidden || bound->attributes.tag.Caption().empty()) return;
    QString caption = CaptionOfNode(manager_, node);
    if (const auto submenu = submenus_.find({collection.id, name});
        submenu != submenus_.end() && submenu->second != caption)
        caption = Lng(NamedText::CstCommandInMenu, submenu->second, caption);
    QTreeWidgetItem* item = AddItem(root, node, caption, bound->attributes.tag);

    // Values that the program supplies at run time are left out, because they may mean something else later.
    const PropertyDefinition* property = collection.FindProperty(bound->property.item);
    if (!property || bound->with || bound->attributes.value) return;
    for (const SelectionList::Entry& entry : collection.ListOf(*property).entries) {
        if (entry.query) continue;
        node.attributes.value = entry.value;
        AddItem(item, node, CaptionOfNode(manager_, node), entry.attributes.tag);
    }
}

std::optional<LayoutNode> CommandTree::Current() const {
    const QTreeWidgetItem* item = tree_->currentItem();
    if (!item || !item->parent()) return std::nullopt;
    return nodes_[item->data(0, Qt::UserRole).toInt()];
}

}
