#pragma once

#include <functional>
#include <span>
#include <stop_token>

#include "msglist/model/EntryTexts.h"
#include "msglist/model/ListEntry.h"
#include "msglist/model/SearchWords.h"

namespace mailer {
struct FolderBase;
class MailStore;
}

namespace mailer::msglist {

// Reads the texts of listed messages, which the lists do not keep. Any thread may use it.
class TextSource {
public:
    // `slice` is below kMaxSlices. Calls with the same one come from one thread.
    using Visit = std::function<void(std::size_t slice, std::size_t index, const StoredTexts& texts)>;

    virtual ~TextSource() = default;

    // Calls `visit` for each entry whose message can still be read, on several threads at once. The entries
    // must be sorted by key.
    virtual void ReadAll(std::span<const Ref<const ListEntry>> entries, const Visit& visit,
                         std::stop_token stop = {}) const = 0;
};

// Reads them from the message bases.
class FolderTexts final : public TextSource {
public:
    explicit FolderTexts(const MailStore& store) : store_(store) {}

    void ReadAll(std::span<const Ref<const ListEntry>> entries, const Visit& visit,
                 std::stop_token stop = {}) const override;

private:
    void ReadFolder(std::span<const Ref<const ListEntry>> entries, const TextSource::Visit& visit,
                    std::size_t slice, std::size_t first, const std::stop_token& stop) const;

    const MailStore& store_;
};

// Returns the position of the first message with this number or a higher one.
int PositionOf(FolderBase& base, MessageNumber number);

// Returns the sorted keys of the entries in which the fields from `first` to `last` match the words. The
// entries must be sorted by key.
std::vector<MessageKey> FindText(const TextSource& source, const Entries& entries, EntryTexts::Field first,
                                 EntryTexts::Field last, const SearchWords& words, std::stop_token stop = {});

// Returns the first message with this Message-ID, or 0. Brackets and case do not count.
MessageKey FindMessageId(const TextSource& source, const Entries& entries, std::string_view messageId,
                         std::stop_token stop = {});

}
