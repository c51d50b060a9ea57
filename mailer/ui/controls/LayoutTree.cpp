/*
 * Fills trees with the nodes of layouts and converts between tree items and index paths.
 * AddNodeItems walks the nodes recursively, and Describe fills each item from what the property
 * manager binds to its node. Items are appended in node order, one for each node, so in a tree
 * that started empty a path from PathOfItem also leads to the node. ItemNear goes the other way
 * and tolerates a tree that has changed since the path was taken.
 */
#include "ui/controls/LayoutTree.h"

#include <QHeaderView>
#include <QStyledItemDelegate>
#include <QTreeWidget>
#include <algorithm>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/PropertyItems.h"
#include "ui/controls/Shortcuts.h"
#include "ui/controls/TextNames.h"

namespace mailer {
namespace {

constexpr int kRowPadding = 4, kIndent = 16;

// Gives rows a minimum height of one text line plus padding: a font height of 16 makes 16 + 2 * 4
// = 24 pixels. Rows that are already taller keep their height, and the 0 leaves the width alone.
class SpacedRows final : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
        return QStyledItemDelegate::sizeHint(option, index)
            .expandedTo({0, option.fontMetrics.height() + 2 * kRowPadding});
    }
};

// Returns null if the collection or the property in it is unknown, so callers must check.
const PropertyDefinition* PropertyOf(const TPropertyManager& manager, const BoundItem& item) {
    const CollectionDefinition* collection = manager.FindCollection(item.property.collection);
    return collection ? collection->FindProperty(item.property.item) : nullptr;
}

// The item must already be in a tree, because the grey comes from the palette of its tree widget.
// Marks and nodes that cannot be bound get a caption but neither icon nor shortcuts.
void Describe(const TPropertyManager& manager, const LayoutNode& node, QTreeWidgetItem& item) {
    const QBrush grey = item.treeWidget()->palette().placeholderText();
    item.setText(0, CaptionOfNode(manager, node));
    if (node.IsMark()) return item.setForeground(0, grey);
    const auto bound = manager.Bind(node);
    if (!bound) return;
    const PropertyDefinition* property = PropertyOf(manager, *bound);
    const QIcon glyph = Glyph(bound->attributes.tag.image, manager.Names());
    const bool isSwitch = property && property->kind == ValueKind::Boolean;
    // An invisible glyph keeps the captions in line.
    item.setIcon(0, !glyph.isNull() ? glyph : isSwitch ? Glyph("cbChecked") : GlyphWithOverlays({}, {}, 0));
    QStringList keys;
    for (const std::string& shortcut : bound->attributes.shortcuts)
        keys += KeyOf(shortcut).toString(QKeySequence::NativeText);
    item.setText(1, keys.join(", "));
    if (bound->attributes.hidden) item.setForeground(0, grey);
}

}

QTreeWidget* MakeTree(const char* name, const QStringList& columns) {
    auto* tree = new QTreeWidget;
    tree->setObjectName(name);
    tree->setHeaderLabels(columns);
    tree->setHeaderHidden(columns.isEmpty());
    tree->setAccessibleName(columns.value(0));
    tree->setUniformRowHeights(true);
    tree->setIndentation(kIndent);
    // A view does not take ownership of its delegate, so the tree is made its parent.
    tree->setItemDelegate(new SpacedRows(tree));
    if (columns.size() > 1) {
        // The last section would otherwise take the spare width, which is meant for the captions.
        // The second column gets just what its contents need.
        tree->header()->setStretchLastSection(false);
        tree->header()->setSectionResizeMode(0, QHeaderView::Stretch);
        tree->header()->setSectionResizeMode(1, QHeaderView::ResizeToContents);
    }
    return tree;
}

// Marks and system entries are handled first because their captions don't come from a binding. For
// other nodes the caption is tried first, then the hint, then the bare name; a name between
// question marks means that the node could not be bound.
QString CaptionOfNode(const TPropertyManager& manager, const LayoutNode& node) {
    if (node.IsMark())
        return QStringLiteral("\u2014\u2014 %1 \u2014\u2014")
            .arg(Lng(node.kind == LayoutNode::Kind::Tab ? NamedText::CstSpace : NamedText::CstSeparatorItem));
    if (node.kind == LayoutNode::Kind::System)
        return u'[' +
               Lng(node.reference.item == "TOOLBAR_MENU"_id ? Text::Toolbars
                                                            : NamedText::CstUnknownSystemItem) +
               u']';
    const QString name = QString::fromStdString(manager.Names().NameOf(node.reference.item));
    const auto bound = manager.Bind(node);
    if (!bound) return u'?' + name + u'?';
    std::string caption = bound->attributes.tag.Caption();
    if (caption.empty()) caption = bound->attributes.tag.Hint(); // such as a search box without a label
    return caption.empty() ? name : WithoutAccelerator(QString::fromStdString(caption));
}

void AddNodeItems(const TPropertyManager& manager, QTreeWidgetItem& parent,
                  const std::vector<LayoutNode>& nodes) {
    for (const LayoutNode& node : nodes) {
        // The constructor appends the item to its parent, which gives Describe the tree widget
        // that it needs.
        auto* item = new QTreeWidgetItem(&parent);
        Describe(manager, node, *item);
        AddNodeItems(manager, *item, node.children);
    }
}

// Climbs from the item and puts each index in front, so the path reads from the top: the second
// child of the third top-level item gives {2, 1}. Reaching `root` ends the climb, so it must be an
// ancestor of the item; for a whole tree that is the invisible root item, which parent() does not
// report. A null item gives an empty path.
NodePath PathOfItem(const QTreeWidgetItem* root, QTreeWidgetItem* item) {
    NodePath path;
    while (item && item != root) {
        QTreeWidgetItem* parent = item->parent() ? item->parent() : item->treeWidget()->invisibleRootItem();
        path.insert(path.begin(), static_cast<std::size_t>(parent->indexOfChild(item)));
        item = parent;
    }
    return path;
}

// On each level this takes the first visible child at or after the wanted index, or else the last
// visible one before it. With three visible children, index 5 leads to child 2; if child 1 is
// hidden, index 1 leads to child 2 as well. Where a level has no visible child, the item found so
// far is the result.
QTreeWidgetItem* ItemNear(QTreeWidgetItem& root, const NodePath& path) {
    QTreeWidgetItem* found = nullptr;
    for (const std::size_t wanted : path) {
        const QTreeWidgetItem& parent = found ? *found : root;
        QTreeWidgetItem* nearest = nullptr;
        for (int i = 0; i < parent.childCount(); ++i) {
            if (parent.child(i)->isHidden()) continue;
            nearest = parent.child(i);
            if (i >= int(wanted)) break;
        }
        if (!nearest) break;
        found = nearest;
    }
    return found;
}

}
