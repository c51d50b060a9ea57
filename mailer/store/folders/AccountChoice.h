#pragma once

#include <string>
#include <vector>

#include "store/folders/MailStore.h"

namespace mailer {

class TMailMessage;

// Returns the account for a new message: the given one, else the default account, else the first. With
// `onlyAccessible`, an account that is locked or unavailable is replaced by the first that can be used. Null
// if there is none.
Ref<TUser> ChooseAccount(const AccountList& accounts, const Ref<TUser>& given, bool onlyAccessible = false);

// Returns the first account whose sender or reply-to address is among the message's recipients, or else is
// its sender. Null if there is none.
Ref<TUser> GuessAccount(const AccountList& accounts, const TMailMessage& message);

// What a "From" box offers: "name <address>" of every accessible account.
struct SenderChoice {
    std::string text;
    Ref<TUser> account;
};
std::vector<SenderChoice> GetSenderChoices(const AccountList& accounts);

}
