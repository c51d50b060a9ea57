#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "store/folders/MailStore.h"

namespace mailer {

class HeaderFields;
class TMailMessage;

// Returns the account for a new message: the given one, else the default account, else the first. With
// `onlyAccessible`, an account that is locked or unavailable is replaced by the first that can be used. Null
// if there is none.
Ref<TUser> ChooseAccount(const AccountList& accounts, const Ref<TUser>& given, bool onlyAccessible = false);

// The account that would answer a message which is in no account's folder, such as one in a common folder.
struct GuessedAccount {
    Ref<TUser> account; // the most likely one; null if there is no account
    // There is no other account, this one has received the message, or only this one was written to. Of a
    // message that the user has sent, only this one is the sender.
    bool isClear = false;
};
// What a message shows about its account.
struct AccountTraces {
    std::string senders, recipients; // The address lists of From, and of To, Cc and Bcc together.
    bool isOurs = false;
    std::int64_t receiver = 0; // See TMailMessage::GetReceiver.
    // Of redirected mail, the addresses do not name the user. This is called only if they seem clear.
    std::function<bool()> isRedirected;
};
GuessedAccount GuessAccount(const AccountList& accounts, const AccountTraces& traces);
GuessedAccount GuessAccount(const AccountList& accounts, FolderHandle& folder, const TMailMessage& message);
// Returns whether somebody has redirected the message.
bool HasResentFields(const HeaderFields& fields);

// Returns the default account, or the only one. Null if neither exists.
Ref<TUser> FindDefaultAccount(const AccountList& accounts);

// Returns the folder whose templates and sender apply to messages of the account: the given one if it belongs
// to the account or is a common folder, and otherwise the account's Inbox. Main thread only.
TMailFolder* FindSenderFolder(MailStore& store, const TUser& account, std::uint32_t folder);

enum class TemplateUse { NewMessage, Reply, Forward, Confirmation };
// Returns the template for a message that the account writes from the folder, which may be null. Common
// folders have the built-in templates until the user changes them. These lack the account's signature, so the
// account's own template replaces them. Main thread only.
std::string FindTemplate(const TUser& account, const TMailFolder* folder, TemplateUse use);

// What a "From" box offers: "name <address>" of every accessible account.
struct SenderChoice {
    std::string text;
    Ref<TUser> account;
};
std::vector<SenderChoice> GetSenderChoices(const AccountList& accounts);

}
