#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "store/folders/MailStore.h"

namespace mailer {

class TMailMessage;

// The account for a new message: the given one, else the default account, else the first that there is. Null
// when there is none.
struct ChooseOptions {
    bool onlyAccessible = false;
    // Asks the user when the first choice is not accessible; gets the account to begin with.
    std::function<Ref<TUser>(const Ref<TUser>&)> ask;
};
Ref<TUser> ChooseAccount(const AccountList& accounts, const Ref<TUser>& given,
                         const ChooseOptions& options = {});

// Returns the first account whose sender or reply-to address is among the message's recipients, or else is
// its sender. Null if there is none.
Ref<TUser> GuessAccount(const AccountList& accounts, const TMailMessage& message);

// What a "From" box offers: "name <address>" of every accessible account.
struct SenderChoice {
    std::string text;
    Ref<TUser> account;
};
std::vector<SenderChoice> GetSenderChoices(const AccountList& accounts);

// Returns whether the file is in the attachment folder of one of the accounts, where deleting a message may
// delete it.
bool IsInAttachmentDir(const AccountList& accounts, const std::filesystem::path& file);
// A stored attachment whose account moved: the file of that name in the account's attachment folder, else in
// that of another account. Empty when there is none.
std::filesystem::path FindAttachmentFile(const AccountList& accounts, const TUser& account,
                                         const std::filesystem::path& file);

}
