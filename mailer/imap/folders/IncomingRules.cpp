#include "imap/folders/IncomingRules.h"

#include "core/Log.h"
#include "core/Texts.h"
#include "filters/conditions/Condition.h"
#include "imap/folders/ContentTasks.h"
#include "imap/folders/TextNames.h"

namespace mailer::imap {

namespace {

constexpr std::size_t kBatch = 200;

Status FilterBatch(ImapAccount& account, const Mirror& mirror, std::vector<MessageNumber> numbers,
                   MessageNumber firstNew, std::optional<Content> needed, std::stop_token stop) {
    const FolderHandle& folder = *mirror->Folder();
    std::map<MessageNumber, KnownMessages::Key> keys;
    for (const MessageNumber number : numbers)
        if (const auto message = mirror->Folder()->OpenBase()->GetMessage(number))
            keys[number] =
                account.Arrived().FindKey(folder, (*message)->record.imapUid).value_or(KeyOf(**message));
    // These do not wait for their texts. If the program ended meanwhile, they would meet the rules again.
    std::vector<MessageNumber> copies;
    std::erase_if(numbers, [&](MessageNumber number) {
        const auto key = keys.find(number);
        const bool isCopy = key != keys.end() && account.Arrived().MeetsRulesElsewhere(folder, key->second);
        if (isCopy) copies.push_back(number);
        return isCopy;
    });
    if (auto marked = MarkRulesApplied(*mirror->Folder(), copies); !marked || numbers.empty()) return marked;
    if (needed) {
        const auto fetching = std::make_shared<TImapGetMessageContentTask>(
            TImapCmdTask::Traits{NamedText::ImapFilterFolder, 11}, account, mirror, numbers, *needed);
        fetching->WaitWhileBusy();
        // What could not be fetched shows in the records.
        (void)account.Run(fetching, std::nullopt, [&] { return stop.stop_requested(); });
    }
    const auto records = mirror->Resolve(numbers);
    if (!records) return records.error();
    numbers.clear();
    std::vector<ArrivedMessage> arrived;
    std::vector<KnownMessages::Key> deleted;
    for (const MessageRecord& record : *records) {
        const auto key = keys.find(record.number);
        if (record.Live() && needed && Lacks(record, *needed)) {
            account.NoteWaiting(mirror); // The server may send it later.
            continue;
        }
        // If the rules have begun with a message, it is known already.
        if (!record.Live() && key != keys.end() && !account.Known().Contains(key->second))
            deleted.push_back(key->second);
        if (!record.Live() ||
            (key != keys.end() && !account.Arrived().BeginRules(*mirror->Folder(), key->second)))
            numbers.push_back(record.number);
        else
            arrived.push_back({.folder = mirror->Folder(),
                               .number = record.number,
                               .isRetry = firstNew == 0 || record.number < firstNew});
    }
    const TransferContext& transfer = account.Context().transfer;
    // Another program may have filed them by copying and deleting. Then the copies are new.
    account.Arrived().AddUnfiltered(deleted, transfer.clock.Steady());
    TUser& user = account.User();
    for (const auto& hook : transfer.actions.Arrivals().CreateHooks(user, stop)) {
        try {
            hook->AfterStore(arrived);
        } catch (const std::exception& exception) {
            LogError("IMAP", "arrival hook", &exception);
        }
    }
    std::vector<KnownMessages::Key> filtered;
    // This comes before the exit, because the user may move them before the next start.
    for (const ArrivedMessage& message : arrived)
        if (const auto key = keys.find(message.number); message.hasBegun && key != keys.end())
            filtered.push_back(key->second);
    account.Known().Add(std::exchange(filtered, {}));
    if (stop.stop_requested()) return {};
    for (const ArrivedMessage& message : arrived) {
        if (!message.postponed) {
            numbers.push_back(message.number);
        } else if (!message.hasBegun) {
            account.NoteWaiting(mirror);
            if (const auto key = keys.find(message.number); key != keys.end())
                account.Arrived().PostponeRules(key->second);
        }
        for (const std::string& line : message.log)
            PostLogEvent({transfer.clock.NowSeconds(), user.Number(), user.GetName(), 0,
                          LogLevel::Information, LogCategory::Filter, line});
    }
    for (const MessageNumber number : numbers)
        if (const auto key = keys.find(number); key != keys.end()) filtered.push_back(key->second);
    account.Known().Add(std::move(filtered));
    return MarkRulesApplied(*mirror->Folder(), numbers);
}

}

Status FilterNewMessages(ImapAccount& account, const Mirror& mirror, MessageNumber firstNew,
                         std::stop_token stop) {
    using filters::ConditionFlag::Content, filters::ConditionFlag::HeaderBlock;
    const std::uint32_t validity = mirror->UidValidity();
    const Uid uidNext = mirror->GetState().uidNext;
    auto entries = mirror->ReadEntries(stop);
    if (!entries) return entries.error();
    const auto& ruleFlags = account.Context().incomingRuleFlags;
    const unsigned flags = ruleFlags ? ruleFlags(*mirror->Folder(), stop).value_or(0) : 0;
    std::optional<imap::Content> needed;
    if (flags & (Content | HeaderBlock))
        needed = flags & Content ? imap::Content::Whole : imap::Content::Header;

    for (auto entry = entries->begin(); entry != entries->end() && !stop.stop_requested();) {
        std::vector<MessageNumber> batch;
        for (; entry != entries->end() && batch.size() < kBatch; ++entry)
            if (entry->flags & MessageFlag::AwaitsRules) batch.push_back(entry->number);
        if (batch.empty()) break;
        if (auto done = FilterBatch(account, mirror, std::move(batch), firstNew, needed, stop); !done)
            return done;
    }

    if (!(entries = mirror->ReadEntries(stop))) return entries.error();
    Uid firstUnfiltered = uidNext;
    for (const auto& entry : *entries)
        if (entry.flags & MessageFlag::AwaitsRules) firstUnfiltered = std::min(firstUnfiltered, entry.uid);
    if (firstUnfiltered != 0 && validity == mirror->UidValidity()) mirror->NoteFiltered(firstUnfiltered - 1);
    // The next connection looks for messages that still await the rules, even if the folder has not changed.
    if (firstUnfiltered != uidNext && !account.IsConnected()) mirror->NoteInStep({}, 0);
    return {};
}

}
