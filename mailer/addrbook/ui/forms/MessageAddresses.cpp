/*
 * Gathers the addresses of messages or of a typed list, without duplicates and in the order in
 * which they are first met. AddressSet does the merging for all three entry points.
 * CollectAddresses fills it on the thread of RunWithProgress and takes the entries only after that
 * thread's work has ended, so the set needs no lock.
 */
#include "addrbook/ui/forms/MessageAddresses.h"

#include <unordered_map>

#include "addrbook/formats/Entries.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/MailAddress.h"
#include "message/charsets/Charset.h"
#include "store/folders/MailStore.h"

namespace mailer::addrbook {

namespace {

struct AddressSet {
    void Add(std::string_view rawList, const Charset* charset) {
        for (const TRFCAddressItem& item : TRFCAddressList(rawList)) {
            // Items without a domain, such as a bare name, are no usable addresses.
            if (item.domain.empty()) continue;
            // The map leads from an address's match key to its index in `entries`. An address
            // already known keeps its old index, since emplace changes nothing then.
            const auto [at, isNew] = positions.emplace(AddressMatchKey(item.GetAddress()), entries.size());
            if (isNew) entries.push_back({.address = WithReadableDomains(item.GetAddress())});
            if (std::string& name = entries[at->second].name; name.empty())
                name = item.GetDisplayName(charset);
        }
    }

    Status Add(const MailStore& store, MessageId id, const std::vector<AddressListKind>& kinds) {
        const Ref<FolderHandle> folder = store.FindHandle(id.folder);
        if (!folder) return {};
        FolderBase base = folder->OpenBase();
        const auto message = base->GetMessage(id.number);
        const auto lists = message ? GetAddressLists(base.base, **message) : message.error();
        // A message that is gone counts as one without addresses. Other errors are passed on.
        if (!lists) return lists.error().kind == ErrorKind::NotFound ? Status() : lists.error();
        // The lists exist only if the message was read, so `message` may be dereferenced here.
        for (const AddressListKind kind : kinds)
            Add((*lists)[kind], FindCharsetByKey((*message)->GetCharsetKey()));
        return {};
    }

    std::vector<NameAndAddress> entries;
    std::unordered_map<std::string, std::size_t> positions;
};

}

Result<std::vector<NameAndAddress>> CollectAddresses(QWidget* owner, const MailStore& store,
                                                     const std::vector<MessageId>& messages,
                                                     const std::vector<AddressListKind>& kinds) {
    AddressSet found;
    const Status done = RunWithProgress(owner, Text::Addresses, [&](const WorkControl& control) -> Status {
        for (const MessageId id : messages) {
            // Checked between messages. After a cancel the caller gets the error, not the
            // addresses found so far.
            if (control.stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
            if (auto added = found.Add(store, id, kinds); !added) return added;
        }
        return {};
    });
    if (!done) return done.error();
    return std::move(found.entries);
}

std::vector<NameAndAddress> AddressesOf(const MailStore& store, MessageId message,
                                        const std::vector<AddressListKind>& kinds) {
    AddressSet found;
    if (!found.Add(store, message, kinds)) return {};
    return std::move(found.entries);
}

std::vector<NameAndAddress> DistinctAddresses(std::string_view addressList) {
    AddressSet found;
    found.Add(addressList, nullptr);
    return std::move(found.entries);
}

std::string RecipientText(const NameAndAddress& entry) {
    // An entry named by its own address is written without a name, so that the address does not
    // appear twice.
    const std::string_view name = entry.name == entry.address ? std::string_view() : entry.name;
    return TAddressItem(name, entry.address).GetQuotedNameAndAddress();
}

}
