#include "store/folders/AccountChoice.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "message/rfc822/AddressList.h"

namespace mailer {

Ref<TUser> ChooseAccount(const AccountList& accounts, const Ref<TUser>& given, bool onlyAccessible) {
    const auto all = accounts.All();
    const auto isDefault = [](const Ref<TUser>& a) { return a->Get(AccountProperty::DefaultAccount); };
    const auto isAccessible = [](const Ref<TUser>& a) { return a->IsAccessible(); };
    Ref<TUser> chosen = given && !given->IsRoot() ? given : nullptr;
    if (!chosen) {
        // A locked default account still comes before the others.
        const auto standard = std::ranges::find_if(all, isDefault);
        chosen = standard != all.end() ? *standard : all.empty() ? nullptr : all.front();
    }
    if (!onlyAccessible || (chosen && chosen->IsAccessible())) return chosen;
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

}
