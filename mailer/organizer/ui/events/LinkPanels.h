#pragma once

#include <QStringList>
#include <QTreeWidgetItem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "organizer/ui/OrganizerContext.h"
#include "organizer/ui/events/ListPanel.h"

namespace mailer::organizer {

// A link to a document, as a row of a list. Its texts are made when it is first shown, because a reminder
// about many messages has tens of thousands of links.
class DocumentItem final : public QTreeWidgetItem {
public:
    enum Cell { Name, Date, Size, Url };

    // Makes an item for each line that is not blank; a line that is no link is shown as it is.
    static QList<QTreeWidgetItem*> MakeItems(std::string_view links, std::span<const Cell> columns);

    QVariant data(int column, int role) const override; // The link itself is in Qt::UserRole.

private:
    DocumentItem(std::string_view link, std::span<const Cell> columns);

    const QByteArray link_;
    const std::span<const Cell> columns_;
    mutable QStringList cells_; // Empty until the item is shown.
};

// A link to a person and the columns that show it.
struct LinkRow {
    std::string link;
    QStringList cells;
};
// Makes a row for each address, with the name and the address. A line that is no link is shown as it is.
std::vector<LinkRow> DescribePersons(std::string_view links);

// A list of the page "Links".
class LinkPanel final : public ListPanel {
public:
    enum class Kind { Documents, Persons };
    LinkPanel(Services& services, Kind kind);

    void SetLinks(std::string_view links);
    std::string GetLinks(bool onlySelected = false) const;

private:
    void showEvent(QShowEvent* event) override;
    void AddDocumentCommands();
    void AddPersonCommands();
    // Inserts at the end unless a row is given.
    void AddLinks(std::string_view links, int row = -1);
    std::string ChooseFiles(TextId title, const QString& present);
    std::string AskForUrl(const QString& preset);
    void Paste();
    void Edit();

    Services& services_;
    const Kind kind_;
    std::string unlisted_; // The documents of a panel that has not been shown yet, as GetLinks returns them.
};

}
