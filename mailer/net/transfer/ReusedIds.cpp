#include "net/transfer/ReusedIds.h"

#include <algorithm>

#include "core/Ascii.h"
#include "message/rfc822/MessageFile.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"

namespace mailer {

std::string DigestShownHeader(const net::TPopMsgRecord& record) {
    return record.isHeaderRefused || Trim(record.header).empty() ? std::string()
                                                                 : net::DigestHeader(record.header);
}

void ReusedIds::ListKnown() {
    for (const auto& entry : history_.known)
        if (!IsLongId(entry.uidl) && (entry.day != 0 || history_.headers.contains(entry.uidl)) &&
            !history_.unconfirmedDeletions.contains(entry.uidl)) {
            ReceivedEntry& newest = known_.try_emplace(entry.uidl, entry).first->second;
            if (entry.day > newest.day) newest = entry;
        }
    if (known_.empty()) return;
    for (std::size_t i = 0; i < list_.records.size(); ++i)
        if (known_.contains(list_.records[i].uidl)) listed_.push_back(i);
}

bool ReusedIds::IsToBeDeleted(std::string_view id) const {
    const ReceivedEntry& entry = known_.find(id)->second;
    const bool isOld = !rules_.deleteRetrieved && rules_.keepDays && entry.day != 0 &&
                       entry.day + *rules_.keepDays < rules_.today;
    return isOld || pending_.contains(id);
}

Status ReusedIds::Find(net::TPopSession& session) {
    ListKnown();
    if (listed_.empty()) return {};
    // The list may come from an archive that is older than the present messages.
    const bool isRestored =
        account_.Get(AccountProperty::ExpectsRepeatedMail) && !account_.Get(AccountProperty::HasCompleteList);
    // If the server has begun again with 1, or goes on from its highest number, the first or the last message
    // shows it. Every other one is looked at before it is deleted without being fetched.
    std::vector<std::size_t> doubtful;
    std::ranges::copy_if(listed_, std::back_inserter(doubtful), [&](std::size_t i) {
        return isRestored || i == listed_.front() || i == listed_.back() ||
               IsToBeDeleted(list_.records[i].uidl);
    });
    if (auto examined = Examine(session, doubtful, isRestored ? Reuse::Likely : Reuse::Unlikely);
        !examined || reused_.empty())
        return examined;
    // Only after a restore, because all mail that was deleted on the day it came would come back.
    return Examine(session, listed_, isRestored ? Reuse::LikelyOnSameDay : Reuse::Likely);
}

Status ReusedIds::Examine(net::TPopSession& session, const std::vector<std::size_t>& indexes, Reuse reuse) {
    if (auto read = session.ReadHeaders(list_, indexes, account_.Get(AccountProperty::PreviewLines)); !read)
        return read;
    for (const std::size_t i : indexes)
        if (Compare(list_.records[i], reuse)) reused_.insert(list_.records[i].uidl);
    return {};
}

bool ReusedIds::Compare(const net::TPopMsgRecord& record, Reuse reuse) {
    const ReceivedEntry& entry = known_.find(record.uidl)->second;
    const std::string digest = DigestShownHeader(record);
    const auto [first, last] = history_.headers.equal_range(record.uidl);
    if (digest.empty()) {
        if (IsToBeDeleted(record.uidl))
            unshown_.emplace(record.uidl, first != last ? first->second : DigestCopy(record.uidl));
        return reuse != Reuse::Unlikely;
    }
    if (first == last) {
        unnoted_[record.uidl] = LineOf(HeaderNote{digest, record.uidl});
        return DiffersFromCopies(record, entry, reuse);
    }
    const auto isNoted = [&](std::string_view header) {
        return std::any_of(first, last, [&](const auto& each) { return each.second == header; });
    };
    if (isNoted(digest)) return false;
    // Only the time of its arrival tells anything about a message whose header varies.
    return !isNoted("") || (entry.day != 0 && HasArrivedLater(record, entry, Reuse::Unlikely));
}

const KnownMail::Copies& ReusedIds::Copies() {
    if (!copies_)
        copies_ = here_.Find(RowSelection::All(), [&](std::string_view id) { return known_.contains(id); });
    return *copies_;
}

std::string ReusedIds::DigestCopy(std::string_view id) {
    // What came from another computer has no note. Without a copy, it may be a new message.
    const auto copy = Copies().find(id);
    return copy == Copies().end() ? std::string() : net::DigestHeader(copy->second.ReadHeader());
}

bool ReusedIds::DiffersFromCopies(const net::TPopMsgRecord& record, const ReceivedEntry& known, Reuse reuse) {
    const std::string digest = net::DigestHeader(record.header);
    bool isOther = false;
    const auto [first, last] = Copies().equal_range(record.uidl);
    for (auto copy = first; copy != last; ++copy) {
        const std::string header = copy->second.ReadHeader();
        if (header.empty()) continue;
        // If it came later than the known message, the day of that must not have it deleted on the server. It
        // is fetched again, recognised as a copy, and gets a day of its own.
        if (net::DigestHeader(header) == digest) return copy->second.day > known.day + 1;
        // What was received earlier had the id before the known message. If that was deleted, so was its
        // copy.
        isOther |= copy->second.day >= known.day && (known.copies != 0 || copy->second.isDeleted);
    }
    return isOther || HasArrivedLater(record, known, reuse);
}

bool ReusedIds::HasArrivedLater(const net::TPopMsgRecord& record, const ReceivedEntry& known,
                                Reuse reuse) const {
    const std::chrono::sys_seconds arrived = FindArrivalTime(MemoryFile(record.header));
    if (arrived == std::chrono::sys_seconds()) return reuse != Reuse::Unlikely;
    // The day may have been noted in another time zone.
    const int margin = reuse == Reuse::Unlikely ? 1 : reuse == Reuse::Likely ? 0 : -1;
    return GetDay(arrived) > known.day + margin && GetDay(arrived) <= rules_.today + 1;
}

Result<std::set<std::string>> ReusedIds::Forget(const ActionRegistry& actions) {
    std::set<std::string> receivedHeaders;
    if (listed_.empty()) return receivedHeaders;
    // A server without TOP must send the whole message, as after an unconfirmed deletion. It is then deleted
    // if it is the known one, and stored otherwise.
    std::vector<std::string> deletions;
    for (const auto& [id, digest] : unshown_)
        if (reused_.insert(id).second) {
            history_.unconfirmedDeletions.emplace(id, digest);
            deletions.push_back(net::RetrievalHistory::UnconfirmedLine(id, digest));
        }
    if (auto noted = account_.DeleteFromServer().Add(deletions); !noted) return noted.error();
    std::vector<std::string> notes;
    for (auto& [id, note] : unnoted_)
        if (!reused_.contains(id)) notes.push_back(std::move(note));
    if (auto noted = account_.Retrieved().Add(notes); !noted) return noted.error();
    if (reused_.empty()) return receivedHeaders;
    // If this check is interrupted, the next one finds nothing in the history.
    account_.Set(AccountProperty::HasReusedIds, true);
    if (auto saved = account_.SaveSettings(); !saved) return saved.error();

    for (const auto& [id, digest] : history_.headers) receivedHeaders.insert(digest);
    // Otherwise, deleting an old message here would count for the new one.
    std::map<Ref<FolderHandle>, std::vector<MessageNumber>> old;
    const auto isOld = [&](std::string_view id) { return reused_.contains(GetIdOnServer(id)); };
    for (const auto& [id, copy] : here_.Find(RowSelection::All(), isOld))
        old[copy.folder].push_back(copy.number);
    for (const auto& [folder, numbers] : old)
        if (const auto action = actions.SetValues(folder, numbers, {.serverId = ""}))
            action->ExecuteAndWait();
    std::erase_if(history_.known, [&](const auto& entry) { return reused_.contains(entry.uidl); });
    const Status kept = account_.Retrieved().Keep(
        [&](const std::string& line) { return !reused_.contains(std::string(GetIdOfLine(line))); });
    if (!kept) return kept.error();
    return receivedHeaders;
}

}
