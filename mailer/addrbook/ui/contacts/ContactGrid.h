#pragma once

#include <QString>
#include <functional>
#include <unordered_map>
#include <vector>

#include "addrbook/AddressBook.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "ui/tree/XTreeView.h"

namespace mailer {
class FormIntegers;
}

namespace mailer::addrbook {

// Returns the caption of a field's column.
QString FieldCaption(int code);
// Returns the birthday in the long date format, or an empty text.
QString BirthdayText(const TAddressItem& contact);

// A list of contacts with one column for each field. It holds snapshots, so a contact may be deleted at any
// time. Contacts without a book, such as the hits of a directory, need distinct ids and cannot be edited.
class TAddressBookGrid final : public TXTreeView {
public:
    TAddressBookGrid();

    // Contacts that were shown before keep their selection.
    void SetEntries(std::vector<Contact> contacts);
    // Shows only the entries whose name or address contains the text.
    void Filter(const QString& text);
    void SetSort(int code, bool descending);

    Contact CurrentEntry() const { return EntryOf(GetFocusedData()); }
    std::vector<Contact> GetSelected() const;
    bool SelectEntry(const BookPtr& book, EntryId id);

    void LoadLayout(FormIntegers& stored);
    void SaveLayout(FormIntegers& stored) const;

    // Called after the user has changed a contact in its row.
    std::function<void(const TAddressItem& before, const TAddressItem& after)> onEdited;
    // The text of a grid without entries. Takes effect with the next entries.
    TextId emptyText = NamedText::AbNoContacts;

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    class FieldColumns;

    Contact EntryOf(NodeData data) const;
    NodeData KeyOf(const BookPtr& book, EntryId id);
    void Sort();
    void ShowRows();
    bool StoreCellText(const Contact& contact, int code, const QString& text);
    void ToggleFavourite(NodeData data);

    std::vector<BookPtr> books_; // A book's position is part of its rows' keys.
    std::unordered_map<std::uint64_t, Contact> entries_;
    std::vector<NodeData> order_;
    std::string filter_;
};

}
