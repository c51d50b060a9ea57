#pragma once

#include "core/Texts.h"
#include "store/folders/MailFolder.h"

namespace mailer {

// Shows the address book among the mail folders. The root user has one; see MailStore::GetContactsFolder.
class TMyContactsFolder final : public TMailFolder {
public:
    static constexpr std::uint32_t kClassId = 1212433540;
    static constexpr std::string_view kName = "$$CONTACT$$";

    TMyContactsFolder() : TMailFolder(kClassId) {}
    bool HasMessageBase() const override { return false; }
    std::string GetTitle() const override { return GetLng(Text::MyContacts); }
};

}
