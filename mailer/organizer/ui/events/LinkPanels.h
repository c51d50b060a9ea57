#pragma once

#include <QStringList>
#include <string>
#include <string_view>
#include <vector>

#include "organizer/ui/OrganizerContext.h"
#include "organizer/ui/events/ListPanel.h"

namespace mailer::organizer {

// A link and the columns that show it.
struct LinkRow {
    std::string link;
    QStringList cells;
};
// These make a row for each line that is not blank; a line that is no link is shown as it is.
std::vector<LinkRow> DescribeDocuments(std::string_view links); // name, date, size, link
std::vector<LinkRow> DescribePersons(std::string_view links);   // name, address; one row for each address

// A list of the page "Links".
class LinkPanel final : public ListPanel {
public:
    enum class Kind { Documents, Persons };
    LinkPanel(Services& services, Kind kind);

    void SetLinks(std::string_view links);
    std::string GetLinks(bool onlySelected = false) const;

private:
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
};

}
