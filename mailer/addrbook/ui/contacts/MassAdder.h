#pragma once

#include <QPointer>
#include <list>
#include <string>
#include <vector>

#include "addrbook/ui/forms/BookContext.h"
#include "addrbook/ui/forms/Forms.h"
#include "message/rfc822/AddressList.h"

class QBoxLayout;

namespace mailer {
class TXTreeView;
}

namespace mailer::addrbook {

// Lets the user check addresses, choose their books and groups, and add them all at once.
class TABMassAdder final : public OkCancelDialog {
public:
    // The addresses must be distinct.
    TABMassAdder(BookContext& context, QWidget* owner, const std::vector<NameAndAddress>& addresses,
                 const BookPtr& defaultBook);

private:
    struct Row {
        std::string name, address, groups;
        BookPtr book;
        Contact existing;
        QPointer<QDialog> editor;

        std::string Cell(int column) const;
    };
    class TXTAddrAddColumns;

    void AddButtons(QBoxLayout& beside);
    std::vector<Row*> Selected() const;
    void Sort();
    void SetBook(const BookPtr& book);
    void ChooseGroups();
    void Edit(Row& row);
    bool AddChecked();

    BookContext& context_;
    std::list<Row> rows_;
    TXTreeView* const view_;
};

}
