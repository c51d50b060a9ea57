#pragma once

#include <QWidget>
#include <map>
#include <optional>
#include <vector>

#include "ui/definitions/PropertyManager.h"

class QTreeWidget;
class QTreeWidgetItem;

namespace mailer {

// Lists the commands that can be put on a menu or toolbar, by collection and by group, below a search field.
class CommandTree final : public QWidget {
    Q_OBJECT
public:
    // A command's caption is prefixed with the submenu or popup menu in which one of the `layouts` has it.
    CommandTree(const TPropertyManager& manager, const std::vector<const CollectionDefinition*>& collections,
                const std::vector<NameId>& layouts);

    // Returns a layout node for the current command or selection entry.
    std::optional<LayoutNode> Current() const;

signals:
    void Changed(); // The current command changed.
    void Chosen();  // by a double click or Enter

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void FindSubmenus(const std::vector<LayoutNode>& nodes, const QString& submenu);
    void Add(QTreeWidgetItem* root, const CollectionDefinition& collection, NameId name);
    QTreeWidgetItem* AddItem(QTreeWidgetItem* parent, const LayoutNode& node, const QString& caption,
                             const TGuiTag& tag);

    const TPropertyManager& manager_;
    QTreeWidget* tree_;
    std::map<std::pair<NameId, NameId>, QString> submenus_; // by collection and item
    std::vector<LayoutNode> nodes_;                         // Tree items hold indexes into this.
};

}
