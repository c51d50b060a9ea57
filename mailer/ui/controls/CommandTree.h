#pragma once

#include <QWidget>
#include <optional>
#include <vector>

#include "ui/definitions/PropertyManager.h"

class QTreeWidget;
class QTreeWidgetItem;

namespace mailer {

// All commands of some collections, by collection and by group, with a field that searches them.
class CommandTree final : public QWidget {
    Q_OBJECT
public:
    CommandTree(const TPropertyManager& manager, const std::vector<const CollectionDefinition*>& collections);

    std::optional<ItemReference> Current() const;

signals:
    void Changed(); // another one is the current one
    void Chosen();  // by a double click

private:
    void Add(QTreeWidgetItem* root, const CollectionDefinition& collection, NameId name);
    void Filter(const QString& text);

    const TPropertyManager& manager_;
    QTreeWidget* tree_;
};

}
