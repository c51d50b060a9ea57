#pragma once

#include <span>
#include <string>
#include <vector>

#include "addrbook/ui/forms/BookContext.h"
#include "addrbook/ui/forms/Forms.h"

class QLineEdit;

namespace mailer {
class TXTreeView;
}

namespace mailer::addrbook {

// The picker: lists groups and every address of every contact, and adds the chosen ones to address lists.
class TAddressSelector final : public OkCancelDialog {
public:
    // `lists` holds one list, or To, CC and BCC. Without any, the selected rows are the result.
    TAddressSelector(BookContext& context, QWidget* owner, const TUser* account,
                     std::span<const std::string> lists, std::size_t current);

    std::string ListText(std::size_t index) const;
    // Returns the links of the selected contacts and groups.
    std::vector<std::string> SelectedLinks() const;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override; // for the search field
    void done(int result) override;

private:
    // A group, or one address of a contact.
    struct Row {
        Contact contact;
        int address = 0;
        Group group;

        std::string Cell(int column) const;
    };
    class RowColumns;

    void AddListRows(std::span<const std::string> lists);
    BookPtr ChosenBook() const;
    void Fill(const std::vector<Contact>& fromDirectory = {});
    void Sort();
    bool Matches(const Row& row, const std::string& key) const;
    void Filter();
    void LookUp();
    std::vector<const Row*> Selected() const;
    void AddSelected(std::size_t list);

    BookContext& context_;
    const std::vector<BookPtr> books_; // They follow "All address books" in the combo.
    std::vector<Row> rows_;            // sorted; a node's data is the index plus 1
    std::size_t current_;
    bool hasChoice_ = false;   // The user has moved or searched since last adding.
    bool hasLookedUp_ = false; // The directory has answered the present search text.
    QLineEdit* const search_;
    QComboBox* const book_;
    QPushButton* lookUp_;
    TXTreeView* const view_;
    std::vector<QLineEdit*> lists_;
};

}
