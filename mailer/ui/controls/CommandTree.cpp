#include "ui/controls/CommandTree.h"

#include <QLineEdit>
#include <QTreeWidget>
#include <QVBoxLayout>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/TextNames.h"

namespace mailer {
namespace {

constexpr int kCollection = Qt::UserRole;
constexpr int kItem = Qt::UserRole + 1;

QString Plain(const std::string& caption) { return QString::fromStdString(caption).remove(u'&'); }

}

CommandTree::CommandTree(const TPropertyManager& manager,
                         const std::vector<const CollectionDefinition*>& collections)
    : manager_(manager), tree_(new QTreeWidget) {
    tree_->setObjectName(QStringLiteral("xtvAction"));
    tree_->setHeaderLabel(Lng(NamedText::AllActions));
    tree_->setUniformRowHeights(true);
    auto* filter = new QLineEdit;
    filter->setPlaceholderText(Lng(NamedText::CstSearchCommands));
    filter->setClearButtonEnabled(true);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(filter);
    column->addWidget(tree_);

    std::map<NameId, QTreeWidgetItem*> groups;
    for (const CollectionDefinition* collection : collections) {
        const std::string caption = collection->caption.Get();
        auto* root = new QTreeWidgetItem(
            tree_, {Plain(caption.empty() ? manager_.Names().NameOf(collection->id) : caption)});
        for (const auto& [id, item] : collection->items) Add(root, *collection, id);
        for (const PropertyDefinition& property : collection->properties) {
            if (!collection->items.contains(property.id)) Add(root, *collection, property.id);
            for (const NameId group : property.groups) {
                QTreeWidgetItem*& groupRoot = groups[group];
                if (!groupRoot) groupRoot = new QTreeWidgetItem({Plain(manager_.GroupCaption(group))});
                Add(groupRoot, *collection, property.id);
            }
        }
    }
    for (const auto& [id, root] : groups) tree_->addTopLevelItem(root);
    for (int i = 0; i < tree_->topLevelItemCount(); ++i) {
        tree_->topLevelItem(i)->sortChildren(0, Qt::AscendingOrder);
        tree_->topLevelItem(i)->setExpanded(i < static_cast<int>(collections.size()));
    }
    connect(filter, &QLineEdit::textChanged, this, &CommandTree::Filter);
    connect(tree_, &QTreeWidget::currentItemChanged, this, &CommandTree::Changed);
    connect(tree_, &QTreeWidget::itemDoubleClicked, this, &CommandTree::Chosen);
}

void CommandTree::Add(QTreeWidgetItem* root, const CollectionDefinition& collection, NameId name) {
    LayoutNode node;
    node.reference = {collection.id, name};
    const auto bound = manager_.Bind(node);
    if (!bound || !manager_.IsBuilt(node.reference) || !manager_.IsBuilt(bound->property)) return;
    const std::string caption = bound->attributes.tag.Caption();
    if (caption.empty() || bound->attributes.hidden) return;
    auto* item = new QTreeWidgetItem(root, {Plain(caption)});
    item->setIcon(0, Glyph(bound->attributes.tag.image, manager_.Names()));
    item->setToolTip(0, Plain(bound->attributes.tag.Hint()));
    item->setData(0, kCollection, collection.id);
    item->setData(0, kItem, name);
}

void CommandTree::Filter(const QString& text) {
    for (int i = 0; i < tree_->topLevelItemCount(); ++i) {
        QTreeWidgetItem* root = tree_->topLevelItem(i);
        for (int j = 0; j < root->childCount(); ++j)
            root->child(j)->setHidden(!root->child(j)->text(0).contains(text, Qt::CaseInsensitive));
    }
}

std::optional<ItemReference> CommandTree::Current() const {
    const QTreeWidgetItem* item = tree_->currentItem();
    if (!item || !item->parent()) return std::nullopt;
    return ItemReference{item->data(0, kCollection).toUInt(), item->data(0, kItem).toUInt()};
}

}
