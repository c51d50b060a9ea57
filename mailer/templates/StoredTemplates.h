#pragma once

#include "addrbook/AddressBook.h"
#include "store/msgbase/MailMessage.h"
#include "templates/TemplateProcessor.h"

// The contexts of the hint pages for a row of the message list and for a contact.
namespace mailer::templates {

// Knows what the index holds of a message, without loading the message.
class TLowMsgTemplate : public TTemplateProcessor {
public:
    using TTemplateProcessor::TTemplateProcessor;
    void SetMessage(Ref<TMailMessage> message) { message_ = std::move(message); }

protected:
    TemplateText ExpandMacro(std::string_view name, TMacroParams& params) override;

private:
    std::string GetLink();

    Ref<TMailMessage> message_;
};

class TTAddressItemTemplate final : public TLowMsgTemplate {
public:
    using TLowMsgTemplate::TLowMsgTemplate;
    void SetAddressItem(addrbook::Contact contact) { contact_ = std::move(contact); }

protected:
    TemplateText ExpandMacro(std::string_view name, TMacroParams& params) override;

private:
    addrbook::Contact contact_;
};

}
