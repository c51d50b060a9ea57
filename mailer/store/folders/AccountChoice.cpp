#include "store/folders/AccountChoice.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "message/rfc822/AddressList.h"

namespace mailer {

namespace fs = std::filesystem;

Ref<TUser> ChooseAccount(const AccountList& accounts, const Ref<TUser>& given, const ChooseOptions& options) {
    const auto all = accounts.All();
    const auto isDefault = [](const Ref<TUser>& a) { return a->Get(AccountProperty::DefaultAccount); };
    const auto isAccessible = [](const Ref<TUser>& a) { return a->IsAccessible(); };
    Ref<TUser> chosen = given && !given->IsRoot() ? given : nullptr;
    if (!chosen) {
        // A locked default account still comes before the others.
        const auto standard = std::ranges::find_if(all, isDefault);
        chosen = standard != all.end() ? *standard : all.empty() ? nullptr : all.front();
    }
    if (!options.onlyAccessible || (chosen && chosen->IsAccessible())) return chosen;
    if (options.ask) return options.ask(chosen);
    const auto other = std::ranges::find_if(all, isAccessible);
    return other == all.end() ? nullptr : *other;
}

Ref<TUser> GuessAccount(const AccountList& accounts, const TMailMessage& message) {
    const std::vector<Ref<TUser>> all = accounts.All();
    for (const MessageField field : {MessageField::RecipientAddresses, MessageField::SenderAddress})
        for (const TRFCAddressItem& item : TRFCAddressList(message.Get(field))) {
            const std::string address = FoldCase(item.GetAddress());
            if (address.empty()) continue;
            for (const Ref<TUser>& account : all)
                if (address == FoldCase(Trim(account->Get(AccountProperty::FromAddress))) ||
                    address == FoldCase(Trim(account->Get(AccountProperty::ReplyAddress))))
                    return account;
        }
    return nullptr;
}

std::vector<SenderChoice> GetSenderChoices(const AccountList& accounts) {
    std::vector<SenderChoice> choices;
    for (const auto& account : accounts.All()) {
        if (!account->IsAccessible()) continue;
        choices.push_back(
            {FullAddress(account->Get(AccountProperty::FromName), account->Get(AccountProperty::FromAddress)),
             account});
    }
    return choices;
}

bool IsInAttachmentDir(const AccountList& accounts, const fs::path& file) {
    const fs::path folder = file.lexically_normal().parent_path();
    return std::ranges::any_of(accounts.All(), [&](const Ref<TUser>& account) {
        return (account->GetAttachmentDir() / "").lexically_normal().parent_path() == folder;
    });
}

fs::path FindAttachmentFile(const AccountList& accounts, const TUser& account, const fs::path& file) {
    std::vector<fs::path> folders;
    if (!account.IsRoot()) folders.push_back(account.GetAttachmentDir());
    for (const auto& other : accounts.All()) folders.push_back(other->GetAttachmentDir());
    std::error_code ignored;
    for (const fs::path& folder : folders)
        if (fs::is_regular_file(folder / file.filename(), ignored)) return folder / file.filename();
    return {};
}

}
