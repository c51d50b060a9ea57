#pragma once

#include "addrbook/AddressBooks.h"
#include "message/content/AccountSendingHelp.h"
#include "templates/TemplateHelp.h"

namespace mailer::templates {

// Completes a stored message that only names its attachments or its address lists.
class OwnMessageHelp final : public AccountSendingHelp {
public:
    OwnMessageHelp(const TemplateHelp& help, TUser& account)
        : AccountSendingHelp({account.GetAttachmentDir()}, account.Context().dataFolder,
                             [books = help.books, kept = Ref<TUser>(&account)](std::string_view name) {
                                 return books ? books->ExpandAddressBookList(name, kept.get())
                                              : std::vector<std::string>();
                             }) {}
};

}
