#include "store/folders/AccountChoice.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/HeaderFields.h"
#include "store/accounts/TextNames.h"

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

GuessedAccount GuessAccount(const AccountList& accounts, const AccountTraces& traces) {
    const std::vector<Ref<TUser>> all = accounts.All();
    const auto receiver = std::ranges::find_if(all, [&](const Ref<TUser>& account) {
        return traces.receiver != 0 && account->Get(AccountProperty::AccountId) == traces.receiver;
    });
    if (receiver != all.end()) return {*receiver, true};

    const TRFCAddressList from(traces.senders), to(traces.recipients);
    const auto names = [](const TRFCAddressList& list, const TUser& account) {
        return std::ranges::any_of(list, [&](const TRFCAddressItem& item) {
            const std::string address = FoldCase(WithAsciiDomain(item.GetAddress()));
            const auto isThat = [&](const Property<std::string>& own) {
                return address == FoldCase(WithAsciiDomain(Trim(account.Get(own))));
            };
            return !address.empty() &&
                   (isThat(AccountProperty::FromAddress) || isThat(AccountProperty::ReplyAddress));
        });
    };
    // An alias usually has the domain of its account.
    const auto sharesDomain = [](const TRFCAddressList& list, const TUser& account) {
        const std::string own = WithAsciiDomain(Trim(account.Get(AccountProperty::FromAddress)));
        const std::string_view domain = std::string_view(own).substr(std::min(own.find('@'), own.size()));
        return !domain.empty() && std::ranges::any_of(list, [&](const TRFCAddressItem& item) {
            return EndsWithNoCase(WithAsciiDomain(item.GetAddress()), domain);
        });
    };
    GuessedAccount guessed;
    int highest = -1, matches = 0;
    for (const Ref<TUser>& account : all) {
        const bool isSender = names(from, *account);
        const bool isMatch = traces.isOurs ? isSender : names(to, *account);
        // Nobody answers their own message.
        const int rank = 8 * isMatch + 4 * !isSender + 2 * sharesDomain(traces.isOurs ? from : to, *account) +
                         account->Get(AccountProperty::DefaultAccount);
        matches += isMatch;
        if (rank <= highest) continue;
        highest = rank;
        guessed.account = account;
    }
    guessed.isClear = all.size() == 1 || (matches == 1 && !(traces.isRedirected && traces.isRedirected()));
    return guessed;
}

GuessedAccount GuessAccount(const AccountList& accounts, FolderHandle& folder, const TMailMessage& message) {
    const auto isRedirected = [&] {
        constexpr std::uint64_t kMostBytes = 64 * 1024; // Those fields are at the top.
        const auto body = folder.OpenBase()->FindBody(message.record.number, TUnixMsgBase::Need::Unverified);
        const auto raw = body ? body->file->ReadExactly(body->offset, std::min(body->size, kMostBytes))
                              : Result<std::string>(body.error());
        HeaderBlock header;
        if (raw) header.Read(*raw);
        return HasResentFields(header.Fields());
    };
    return GuessAccount(accounts, {.senders = std::string(message.Get(MessageField::SenderAddress)),
                                   .recipients = std::string(message.Get(MessageField::RecipientAddresses)),
                                   .isOurs = !message.Get(MessageField::IsOurs).empty(),
                                   .receiver = message.GetReceiver(),
                                   .isRedirected = isRedirected});
}

bool HasResentFields(const HeaderFields& fields) {
    for (std::size_t i = 0; i < fields.Count(); ++i)
        if (StartsWithNoCase(fields.Name(i), "Resent-")) return true;
    return false;
}

Ref<TUser> FindDefaultAccount(const AccountList& accounts) {
    const std::vector<Ref<TUser>> all = accounts.All();
    const auto standard =
        std::ranges::find_if(all, [](const auto& a) { return a->Get(AccountProperty::DefaultAccount); });
    return standard != all.end() ? *standard : all.size() == 1 ? all.front() : nullptr;
}

TMailFolder* FindSenderFolder(MailStore& store, const TUser& account, std::uint32_t number) {
    TMailFolder* folder = store.FindFolderByNumber(number);
    const bool applies = folder && (&folder->Account() == &account || folder->Account().IsRoot());
    return applies ? folder : store.Folders(account).Inbox();
}

std::string FindTemplate(const TUser& account, const TMailFolder* folder, TemplateUse use) {
    // In the order of TemplateUse.
    constexpr struct {
        std::string (TMailFolder::*ofFolder)() const;
        const Property<std::string>* ofAccount;
        TextId builtIn;
    } kSources[] = {
        {&TMailFolder::GetNewMessageTemplate, &AccountProperty::NewMessageTemplate,
         Text::DefaultNewMessageTemplate},
        {&TMailFolder::GetReplyTemplate, &AccountProperty::ReplyTemplate, Text::DefaultReplyTemplate},
        {&TMailFolder::GetForwardTemplate, &AccountProperty::ForwardTemplate, Text::DefaultForwardTemplate},
        {&TMailFolder::GetConfirmationTemplate, &AccountProperty::ConfirmationTemplate,
         Text::DefaultConfirmationTemplate}};
    const auto& source = kSources[static_cast<int>(use)];
    const std::string text = folder ? (folder->*source.ofFolder)() : "";
    const std::string builtIn = GetLng(source.builtIn);
    // After "Restore Default Template", the settings dialogs store other line ends.
    const bool isBuiltIn =
        folder && folder->Account().IsRoot() && SplitLines(Trim(text)) == SplitLines(Trim(builtIn));
    return isBuiltIn || Trim(text).empty() ? account.GetTemplate(*source.ofAccount) : text;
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
