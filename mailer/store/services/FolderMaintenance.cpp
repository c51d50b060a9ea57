/*
 * Picks the messages of a folder that emptying, marking as read, purging or removing duplicates
 * concerns, and hands their numbers to the store's actions. The Find functions walk the message
 * base and only gather numbers; the functions that take a TMailFolder start a flag or delete
 * action with such a list. A failed walk comes back as an error before any action begins. An empty
 * list starts no action and counts as a success with 0 messages.
 */
#include "store/services/FolderMaintenance.h"

#include <algorithm>
#include <unordered_map>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"

namespace mailer {

namespace {

Result<std::vector<MessageNumber>> Select(FolderHandle& folder, const RowSelection& selection) {
    std::vector<MessageNumber> numbers;
    const Status walked = folder.OpenBase()->ForEach(selection, [&](const MessageRow& row) {
        numbers.push_back(row.Record().number);
        return true;
    });
    if (!walked) return walked.error();
    return numbers;
}

// The digest of what follows the header; empty when the text can't be read.
std::string BodyDigest(TUnixMsgBase& base, MessageNumber number) {
    const auto stream = base.OpenMessageStream(number);
    if (!stream) return {};
    const auto text = ReadAll(**stream);
    if (!text) return {};
    // Without a blank line both finds give npos and min falls back on the text's size, so substr
    // can't throw and an empty body is hashed. The blank line's own bytes belong to the digest.
    const std::size_t crlf = text->find("\r\n\r\n"), lf = text->find("\n\n");
    return crypto::Hash(crypto::HashKind::Sha256,
                        std::string_view(*text).substr(std::min({crlf, lf, text->size()})));
}

// Having nothing to do is a success with 0; an action that did not start is an error only when
// there were messages for it.
Result<int> Begun(bool begun, std::size_t messages) {
    if (messages != 0 && !begun)
        return Error(ErrorKind::Refused, "No action for this folder could be started");
    return static_cast<int>(messages);
}

Result<int> Flag(TMailFolder& folder, Result<std::vector<MessageNumber>> numbers, std::uint32_t flag) {
    if (!numbers) return numbers.error();
    // Counted before the list is moved into the action.
    const std::size_t count = numbers->size();
    return Begun(count != 0 && folder.Store().Actions().Flag(folder, *std::move(numbers), flag, 0), count);
}

}

Result<std::vector<MessageNumber>> FindMessagesToEmpty(FolderHandle& folder) {
    return Select(folder, {.exclude = MessageFlag::Deleted | MessageFlag::Parked});
}

Result<std::vector<MessageNumber>> FindUnreadMessages(FolderHandle& folder) {
    return Select(folder, {.exclude = MessageFlag::Deleted | MessageFlag::Read});
}

Result<std::vector<MessageNumber>> FindMessagesToPurge(FolderHandle& folder, const PurgeLimits& limits,
                                                       std::chrono::sys_seconds now) {
    std::vector<MessageRecord> messages;
    const Status walked = folder.OpenBase()->ForEach({}, [&](const MessageRow& row) {
        messages.push_back(row.Record());
        return true;
    });
    if (!walked) return walked.error();
    std::vector<MessageNumber> purged;
    // Decides and records in one step. A refused message stays in the list and so still counts
    // towards the limit in messages below.
    const auto purge = [&](const MessageRecord& message) {
        if (message.Is(MessageFlag::Parked) || (message.Unread() && !limits.unreadToo)) return false;
        purged.push_back(message.number);
        return true;
    };
    if (limits.days > 0) {
        const auto limit = now - std::chrono::days(limits.days);
        std::erase_if(messages,
                      [&](const MessageRecord& m) { return TimeOf(m.received) < limit && purge(m); });
    }
    // A negative count sets no limit and must not reach the unsigned cast. With five messages, a
    // count of 3 and the first two spared as parked and unread, the third and fourth go: left
    // falls from 5 to 3 and the loop ends before the fifth.
    if (limits.count >= 0) {
        std::size_t left = messages.size();
        for (const MessageRecord& message : messages) {
            if (left <= static_cast<std::size_t>(limits.count)) break;
            if (purge(message)) --left;
        }
    }
    return purged;
}

Result<std::vector<MessageNumber>> FindDuplicates(FolderHandle& folder, const DuplicateRules& rules,
                                                  TTaskUpdater* updater) {
    struct Candidate {
        MessageRecord record;
        std::string key;
        bool byText;
    };
    std::vector<Candidate> candidates;
    std::unordered_map<std::string, int> uses;
    FolderBase base = folder.OpenBase();
    const Status walked = base->ForEach({}, [&](const MessageRow& row) {
        const std::string_view id = Trim(row.Text(MessageField::MessageId));
        // Either rule makes the text decide, even for a message that has an id.
        const bool byText = id.empty() || rules.ignoreMessageId || rules.ignoreRecipients;
        std::string key(byText ? row.Text(MessageField::RawSubject) : id);
        // The separator keeps neighbouring fields apart, so that "ab" and "c" differ from "a" and
        // "bc".
        key += '\x01' + std::string(row.Text(MessageField::SenderAddress)) + '\x01' +
               std::to_string(row.Record().date);
        if (!rules.ignoreRecipients) key += '\x01' + std::string(row.Text(MessageField::RecipientAddresses));
        key = crypto::Hash(crypto::HashKind::Sha256, UpperCase(key) + (byText ? "T" : "I"));
        ++uses[key];
        candidates.push_back({row.Record(), std::move(key), byText});
        return !updater || !updater->CheckStop();
    });
    if (!walked) return walked.error();

    // A key used once has no double, so the text of such a message need not be read.
    std::erase_if(candidates, [&](const Candidate& c) { return uses[c.key] == 1; });
    if (updater) updater->Notify(Progress::Maximum, static_cast<std::int64_t>(candidates.size()));
    // Points into candidates, which must not change in size from here on.
    std::unordered_map<std::string, const MessageRecord*> kept;
    std::vector<MessageNumber> duplicates;
    for (Candidate& candidate : candidates) {
        // A stop here still returns the duplicates found so far.
        if (updater && updater->CheckStop()) break;
        if (updater) updater->Notify(Progress::Advance, 1);
        if (candidate.byText) {
            const std::string digest = BodyDigest(base.base, candidate.record.number);
            if (digest.empty()) continue; // nobody knows whether it is the same
            candidate.key += digest;
        }
        const MessageRecord*& first = kept[candidate.key];
        const MessageRecord& record = candidate.record;
        // A parked record is not reported, and it takes the kept place only when that is free.
        if (!first || record.Is(MessageFlag::Parked)) {
            if (!first) first = &record;
        } else if (!first->Is(MessageFlag::Parked) && first->Unread() && !record.Unread()) {
            duplicates.push_back(first->number);
            first = &record;
        } else {
            duplicates.push_back(record.number);
        }
    }
    return duplicates;
}

Result<int> EmptyFolder(TMailFolder& folder) {
    return Flag(folder, FindMessagesToEmpty(*folder.Handle()), MessageFlag::Deleted);
}

Result<int> MarkAllRead(TMailFolder& folder) {
    return Flag(folder, FindUnreadMessages(*folder.Handle()), MessageFlag::Read);
}

Result<int> PurgeFolder(TMailFolder& folder) {
    const PurgeLimits limits = folder.GetPurgeLimits();
    auto numbers = FindMessagesToPurge(*folder.Handle(), limits, folder.Store().Context().clock.NowSeconds());
    if (!numbers) return numbers.error();
    const std::size_t count = numbers->size();
    return Begun(
        count != 0 && folder.Store().Actions().Delete(folder, *std::move(numbers), limits.alternative),
        count);
}

Result<int> DeleteDuplicates(TMailFolder& folder, const std::vector<MessageNumber>& duplicates) {
    return Flag(folder, duplicates, MessageFlag::Deleted);
}

}
