/*
 * Keeps at most one protocol handler per account and starts work through it. Factories are
 * registered by protocol; the first request for an account runs the matching one, and later
 * requests reuse the result. Checking and dispatching share the same conditions: an unlocked
 * account, a handler, and a server to connect to.
 */
#include "net/transfer/MailCheckers.h"

#include "core/Ascii.h"
#include "core/Texts.h"

namespace mailer {

std::string_view ProtocolName(MailProtocol protocol) {
    constexpr std::string_view kNames[] = {"POP3", "IMAP4",     "Exchange",     "NNTP",
                                           "RSS",  "ImapToPOP", "SocialNetwork"};
    const auto index = static_cast<std::size_t>(protocol);
    // The names stand in the order of the enum's values. An index of 7 or more gives an empty
    // name.
    return index < std::size(kNames) ? kNames[index] : std::string_view();
}

TProtocolHandler* MailCheckers::GetMailChecker(TUser& account) {
    const MailProtocol protocol = account.GetProtocol();
    const auto present = handlers_.find(account.Number());
    if (present != handlers_.end() && present->second.protocol == protocol)
        return present->second.handler.get();
    // This destroys a handler made for an earlier protocol, even if the new one has no factory, so
    // pointers to it must not be kept.
    Forget(account);
    const auto factory = factories_.find(protocol);
    if (factory == factories_.end()) return nullptr;
    Entry& entry = handlers_[account.Number()] = {protocol, factory->second(Ref(&account))};
    return entry.handler.get();
}

bool MailCheckers::CheckMail(TUser& account, bool interactive) {
    // The order matters: a locked account creates no handler, and one without a handler causes no
    // prompt about its server.
    TProtocolHandler* handler = account.IsUnlocked() ? GetMailChecker(account) : nullptr;
    return handler && CheckServerSpecified(account) && handler->CheckMail(interactive);
}

bool MailCheckers::Dispatch(TUser& account, bool allMessages) {
    TProtocolHandler* handler = account.IsUnlocked() ? GetMailChecker(account) : nullptr;
    if (!handler || !CheckServerSpecified(account)) return false;
    handler->DispatchOnServer(allMessages);
    return true;
}

bool MailCheckers::CheckServerSpecified(const TUser& account) {
    if (!Trim(account.Get(AccountProperty::MailServer)).empty()) return true;
    // An Exchange account can name a profile instead of a server.
    if (account.GetProtocol() == MailProtocol::Exchange &&
        !account.Get(AccountProperty::ExchangeProfile).empty())
        return true;
    const std::string_view protocol = ProtocolName(account.GetProtocol());
    prompts_.Ask({.caption = FormatText(Text::NoServerSpecified, protocol),
                  .text = FormatText(Text::YouHaventSpecifiedServerFor, protocol, account.GetName()),
                  .icon = PromptIcon::Error});
    return false;
}

}
