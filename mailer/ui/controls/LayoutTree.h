#pragma once

#include <QStringList>
#include <vector>

#include "ui/definitions/PropertyManager.h"

class QTreeWidget;
class QTreeWidgetItem;

// Shows the nodes of layouts in the trees of the customisation window.
namespace mailer {

// Creates a tree with the program's row spacing. Without column titles it has no header.
QTreeWidget* MakeTree(const char* name, const QStringList& columns);

// Returns the caption of a node's command, selection entry or submenu, without its accelerator.
QString CaptionOfNode(const TPropertyManager& manager, const LayoutNode& node);

// Adds one item for each node, with the shortcuts in the second column.
void AddNodeItems(const TPropertyManager& manager, QTreeWidgetItem& parent,
                  const std::vector<LayoutNode>& nodes);

// Returns the indexes that lead from `root` to the item.
NodePath PathOfItem(const QTreeWidgetItem* root, QTreeWidgetItem* item);
// Returns the item at the path or, if that is gone or hidden, the nearest one. Null for an empty path.
QTreeWidgetItem* ItemNear(QTreeWidgetItem& root, const NodePath& path);

}
