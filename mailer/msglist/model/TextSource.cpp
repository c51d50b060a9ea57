#include "msglist/model/TextSource.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"
#include "msglist/model/Slices.h"
#include "store/folders/MailStore.h"
#include "store/msgbase/StoppableReads.h"

namespace mailer::msglist {
namespace {

// Up to this many messages, or if there are as many others between them, each is read by itself.
constexpr int kMaxSingleReads = 100;

}

int PositionOf(FolderBase& base, MessageNumber number) {
    int low = 0, high = base->Count().ValueOr(0);
    while (low < high) {
        const int middle = low + (high - low) / 2;
        base->NumberAt(middle).ValueOr(0) < number ? low = middle + 1 : high = middle;
    }
    return low;
}

void FolderTexts::ReadAll(std::span<const Ref<const ListEntry>> entries, const Visit& visit,
                          std::stop_token stop) const {
    ForEachSlice(entries.size(), [&](std::size_t slice, std::size_t first, std::size_t end) {
        while (first < end && !stop.stop_requested()) {
            const auto rest = entries.subspan(first, end - first);
            const auto next = std::ranges::upper_bound(rest, rest.front()->Folder(), {},
                                                       [](const auto& entry) { return entry->Folder(); });
            const auto count = static_cast<std::size_t>(next - rest.begin());
            ReadFolder(rest.first(count), visit, slice, first, stop);
            first += count;
        }
    });
}

// `first` is the index of the first of these entries, which are all in one folder.
void FolderTexts::ReadFolder(std::span<const Ref<const ListEntry>> entries, const Visit& visit,
                             std::size_t slice, std::size_t first, const std::stop_token& stop) const {
    const Ref<FolderHandle> folder = store_.FindHandle(entries.front()->Folder());
    if (!folder) return;
    const StoppableReads stoppable(stop);
    FolderBase base = folder->OpenBase();
    const auto count = static_cast<std::int64_t>(entries.size());
    const MessageNumber from = entries.front()->number, to = entries.back()->number;
    if (count <= kMaxSingleReads || (std::int64_t{to} - from) / kMaxSingleReads > count) {
        for (std::size_t i = 0; i < entries.size() && !stop.stop_requested(); ++i)
            if (const auto message = base->GetMessage(entries[i]->number)) visit(slice, first + i, **message);
        return;
    }
    RowSelection selection = RowSelection::All();
    selection.first = PositionOf(base, from);
    std::size_t next = 0;
    selection.accept = [&](const MessageRecord& record) {
        while (next < entries.size() && entries[next]->number < record.number) ++next;
        return next == entries.size() || entries[next]->number == record.number;
    };
    // The holder reports a base that cannot be read.
    (void)base->ForEach(selection, [&](const MessageRow& row) {
        if (next == entries.size()) return false;
        visit(slice, first + next, row);
        return !stop.stop_requested();
    });
}

std::vector<MessageKey> FindText(const TextSource& source, const Entries& entries, EntryTexts::Field first,
                                 EntryTexts::Field last, const SearchWords& words, std::stop_token stop) {
    std::array<std::vector<MessageKey>, kMaxSlices> found;
    source.ReadAll(
        entries,
        [&](std::size_t slice, std::size_t index, const StoredTexts& stored) {
            thread_local EntryTexts texts;
            texts.Read(stored, first, last);
            if (words.Match(texts.Texts(first, last))) found[slice].push_back(entries[index]->Key());
        },
        stop);
    std::vector<MessageKey> all;
    for (const auto& part : found) all.insert(all.end(), part.begin(), part.end());
    return all;
}

MessageKey FindMessageId(const TextSource& source, const Entries& entries, std::string_view messageId,
                         std::stop_token stop) {
    std::array<MessageKey, kMaxSlices> found{};
    source.ReadAll(
        entries,
        [&](std::size_t slice, std::size_t index, const StoredTexts& stored) {
            if (found[slice] == 0 &&
                EqualNoCase(BareMessageId(stored.Get(MessageField::MessageId)), BareMessageId(messageId)))
                found[slice] = entries[index]->Key();
        },
        stop);
    const auto first = std::ranges::find_if(found, [](MessageKey key) { return key != 0; });
    return first == found.end() ? 0 : *first;
}

}
