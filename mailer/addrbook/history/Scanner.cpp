/*
 * Collects one TCollectedAddr for each address found in the headers of messages. AddFolder feeds
 * the messages of a folder to AddMessage, which merges names and dates, and Finish copies the
 * result out. Several folders can be added before Finish, as the totals run on.
 */
#include "addrbook/history/Scanner.h"

#include <algorithm>

#include "addrbook/formats/Entries.h"
#include "core/MailAddress.h"
#include "message/charsets/Charset.h"
#include "message/rfc822/AddressList.h"

namespace mailer::addrbook {

void TAddrHistoryCollector::AddMessage(const AddressLists& lists, std::chrono::sys_seconds date,
                                       std::uint32_t charsetKey) {
    using enum AddressListKind;
    // Counted before the lists are read, so the number is at least 1 and differs from the initial
    // lastMessage of a new address.
    ++messages_;
    const std::optional when = std::min(date, now_);
    for (const AddressListKind kind : {From, ReplyTo, To, Cc, Bcc, Sender}) {
        for (const TRFCAddressItem& entry : TRFCAddressList(lists[kind])) {
            if (entry.domain.empty() || entry.localPart.empty()) continue;
            const std::string address = MatchKey(WithReadableDomains(entry.GetAddress()));
            TCollectedAddr& known = addresses_[address];
            // An address counts once in each message. The first list that names it, in the order
            // above, decides which date is moved.
            if (std::exchange(known.lastMessage, messages_) == messages_) continue;
            const std::string name = entry.GetDisplayName(FindCharsetByKey(charsetKey));
            known.item.address = address;
            if (known.item.name.empty()) known.item.name = name;
            auto& last = kind == From || kind == ReplyTo ? known.item.lastFrom : known.item.lastTo;
            last = std::max(last, when);
            // Hashes are no longer added at 11 names, so lists_ grows once for an address, when
            // its eleventh different name arrives.
            if (known.nameHashes.size() < kNamesOfAList) {
                known.nameHashes.insert(std::hash<std::string>()(MatchKey(name)));
                lists_ += known.nameHashes.size() == kNamesOfAList;
            }
        }
    }
}

Status TAddrHistoryCollector::AddFolder(FolderHandle& folder, std::stop_token stop,
                                        const std::function<void(int)>& progress) {
    FolderBase base = folder.OpenBase();
    int count = 0;
    return base->ForEach({}, [&](const MessageRow& row) {
        if (const auto lists = GetAddressLists(base.base, *row.Message()))
            AddMessage(*lists, TimeOf(row.Record().date ? row.Record().date : row.Record().received),
                       row.GetCharsetKey());
        // Counts messages without address lists too, so it may exceed the messages of GetCounts. A
        // stop takes effect after the current message.
        progress(++count);
        return !stop.stop_requested();
    });
}

std::vector<TMailHistoryItem> TAddrHistoryCollector::Finish() const {
    std::vector<TMailHistoryItem> items;
    for (const auto& [address, collected] : addresses_) items.push_back(collected.item);
    std::ranges::sort(items, {}, &TMailHistoryItem::LastDate);
    return items;
}

}
