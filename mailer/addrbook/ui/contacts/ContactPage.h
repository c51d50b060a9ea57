#pragma once

#include <string>

#include "addrbook/AddressBook.h"
#include "addrbook/ui/forms/PhotoCache.h"
#include "html/view/ViewerCss.h"

namespace mailer::addrbook {

// Returns the HTML page of a contact's filled fields. Every value is escaped.
std::string ContactPageHtml(const TAddressItem& contact, bool withPhoto);

// Shows the page of one contact. It loads nothing but that contact's photo.
class ContactPage final : public html::TViewerCss {
public:
    ContactPage();

    // The contact need not have a book. An empty one clears the page.
    void ShowContact(Contact contact);
    // Asks for a printer and prints the page.
    void PrintPage();

    QColor textColor; // invalid for the theme's

protected:
    void changeEvent(QEvent* event) override;

private:
    void LoadInto(html::TViewerCss& view);

    Contact contact_;
    PhotoCache photos_;
};

}
