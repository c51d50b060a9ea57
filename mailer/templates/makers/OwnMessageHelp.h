#pragma once

#include "addrbook/AddressBooks.h"
#include "message/content/AttachmentFiles.h"
#include "message/rfc822/SendableMessage.h"
#include "templates/TemplateHelp.h"

namespace mailer::templates {

// Completes a stored message that only names its attachments or its address lists.
class OwnMessageHelp final : public SendingHelp {
public:
    OwnMessageHelp(const TemplateHelp& help, TUser& account)
        : files_({account.GetAttachmentDir()}, account.Context().dataFolder),
          books_(help.books),
          account_(&account) {}

    std::optional<std::filesystem::path> Find(std::string_view name, bool isOurs) const override {
        return files_.Find(name, isOurs);
    }
    std::string ContentTypeOf(const std::filesystem::path& file) const override {
        return files_.ContentTypeOf(file);
    }
    std::vector<std::string> EntriesOfList(std::string_view name) const override {
        return books_ ? books_->ExpandAddressBookList(name, account_.get()) : std::vector<std::string>();
    }

private:
    const AttachmentFolders files_;
    addrbook::AddressBooks* const books_;
    const Ref<TUser> account_;
};

}
