/*
 * Keeps lists of typed texts in memory and converts them to and from one length-prefixed binary
 * form. Callers' list names pass through KeyOf(), so different spellings reach the same list.
 * Changes set modified_, which SaveToFile() checks before it writes, and the result of the last
 * load is kept in loaded_ to guard the file. Entries are matched without regard to case, but pins
 * are a separate set matched by exact spelling.
 */
#include "store/config/InputHistory.h"

#include <algorithm>

#include "core/ByteReader.h"
#include "core/Unicode.h"

namespace mailer {
namespace {

// Marks a stored entry as UTF-8. Entries without it are ASCII, or 8-bit text from an older file.
constexpr std::string_view kUtf8Tag = ":w8:";

std::string KeyOf(std::string_view name) {
    // The cast keeps bytes of UTF-8 letters, negative where char is signed, from counting as
    // blanks. Control characters are trimmed along with spaces.
    const auto isBlank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
    while (!name.empty() && isBlank(name.front())) name.remove_prefix(1);
    while (!name.empty() && isBlank(name.back())) name.remove_suffix(1);
    return UpperCase(name);
}

std::string Tagged(std::string_view text) {
    // A text that itself begins with the tag gets a second one, so that Untagged() strips just the
    // added one: ":w8:x" is stored as ":w8::w8:x" and comes back whole.
    const bool needsTag = text.starts_with(kUtf8Tag) || std::ranges::any_of(text, [](char c) {
                              return static_cast<unsigned char>(c) > 127;
                          });
    return std::string(needsTag ? kUtf8Tag : "").append(text);
}

std::string Untagged(std::string_view raw) {
    return raw.starts_with(kUtf8Tag) ? CleanUtf8(raw.substr(kUtf8Tag.size())) : TextOfBytes(raw);
}

void WriteString(ByteWriter& writer, std::string_view raw) {
    writer.U32(static_cast<std::uint32_t>(raw.size()));
    writer.Bytes(raw);
}

void WriteStrings(ByteWriter& writer, const std::vector<std::string>& raws) {
    writer.U32(static_cast<std::uint32_t>(raws.size()));
    for (const std::string& raw : raws) WriteString(writer, raw);
}

std::vector<std::string> ReadTexts(ByteReader& reader) {
    std::vector<std::string> texts;
    // The count comes from the file. A negative one reads as an empty list, and Ok() stops a count
    // that is larger than the data.
    for (std::int32_t left = reader.I32(); left > 0 && reader.Ok(); --left)
        texts.push_back(Untagged(reader.Bytes(reader.U32())));
    return texts;
}

auto FindEntry(std::vector<std::string>& entries, std::string_view text) {
    return std::ranges::find(entries, FoldCase(text),
                             [](const std::string& entry) { return FoldCase(entry); });
}

}

const TInputHistory::List* TInputHistory::FindList(std::string_view name) const {
    const auto found = lists_.find(KeyOf(name));
    return found == lists_.end() ? nullptr : &found->second;
}

std::vector<std::string> TInputHistory::GetHistory(std::string_view name) const {
    const List* list = FindList(name);
    return list ? list->entries : std::vector<std::string>();
}

std::vector<TInputHistory::Entry> TInputHistory::GetMarkedHistory(std::string_view name) const {
    std::vector<Entry> entries;
    if (const List* list = FindList(name))
        for (const std::string& text : list->entries) entries.push_back({text, list->pins.contains(text)});
    return entries;
}

void TInputHistory::AddEntry(std::string_view name, std::string_view text) {
    if (text.empty()) return;
    List& list = lists_[KeyOf(name)];
    auto& entries = list.entries;
    if (const auto old = FindEntry(entries, text); old != entries.end()) {
        // The pin follows the new spelling.
        if (list.pins.erase(*old)) list.pins.emplace(text);
        entries.erase(old);
    }
    entries.emplace(entries.begin(), text);
    const int limit = list.limit.value_or(defaultLimit_);
    // Goes from the oldest entry towards the newest and stops before index 0, so the text just
    // added stays even with a limit of 0. With limit 3 and D, C, B, A, where A is pinned, A is
    // passed over and B is dropped. If too many are pinned, the list stays longer than its limit.
    for (auto i = std::ssize(entries) - 1; i > 0 && std::ssize(entries) > limit; --i)
        if (!list.pins.contains(entries[i])) entries.erase(entries.begin() + i);
    modified_ = true;
}

void TInputHistory::RemoveEntry(std::string_view name, std::string_view text) {
    const auto found = lists_.find(KeyOf(name));
    if (found == lists_.end()) return;
    List& list = found->second;
    const auto entry = FindEntry(list.entries, text);
    // Either spelling may be the pinned one, so both the given text and the stored entry are
    // checked.
    if (entry == list.entries.end() || list.pins.contains(text) || list.pins.contains(*entry)) return;
    list.entries.erase(entry);
    modified_ = true;
}

void TInputHistory::SetPinned(std::string_view name, std::string_view text, bool pinned) {
    auto& pins = lists_[KeyOf(name)].pins;
    // Setting a pin that is already there, or clearing one that is not, does not mark the history
    // as changed.
    modified_ |= pinned ? pins.emplace(text).second : pins.erase(std::string(text)) > 0;
}

// Loading clears the lists together with their limits, so call this after LoadFromFile().
// modified_ stays as it is because limits are not stored.
void TInputHistory::SetLimit(std::string_view name, int limit) { lists_[KeyOf(name)].limit = limit; }

std::string TInputHistory::ToBytes() const {
    std::string bytes;
    ByteWriter writer(bytes);
    writer.U32(static_cast<std::uint32_t>(lists_.size()));
    for (const auto& [name, list] : lists_) {
        std::vector<std::string> entries, pins;
        std::ranges::transform(list.entries, std::back_inserter(entries), Tagged);
        std::ranges::transform(list.pins, std::back_inserter(pins), Tagged);
        // Tagging changes the order, so the set's own order is not enough: "é" sorts after "A",
        // but ":w8:é" sorts before it.
        std::ranges::sort(pins);
        WriteString(writer, name);
        WriteStrings(writer, entries);
        WriteStrings(writer, pins);
    }
    return bytes;
}

bool TInputHistory::FromBytes(std::string_view bytes) {
    lists_.clear();
    ByteReader reader(bytes);
    for (std::int32_t left = reader.I32(); left > 0 && reader.Ok(); --left) {
        const std::string name = KeyOf(TextOfBytes(reader.Bytes(reader.U32())));
        List list;
        list.entries = ReadTexts(reader);
        for (std::string& pin : ReadTexts(reader)) list.pins.insert(std::move(pin));
        // If two stored names give the same key, such as "to" and "TO", the first list is kept.
        lists_.try_emplace(name, std::move(list));
    }
    if (!reader.Ok()) lists_.clear();
    return reader.Ok();
}

Status TInputHistory::LoadFromFile(StoredFiles& files, const std::filesystem::path& file) {
    // The check fills the lists as it runs, so accepted bytes are already loaded when this
    // returns.
    const auto read = files.ReadOrRecover(file, [this](std::string_view bytes) { return FromBytes(bytes); });
    modified_ = false;
    loaded_ = read ? Status() : Status(read.error());
    return loaded_;
}

Status TInputHistory::SaveToFile(StoredFiles& files, const std::filesystem::path& file) {
    if (!modified_) return {};
    // This comes after the test of modified_, so an unchanged history reports success even when
    // its loading failed.
    if (!loaded_) return loaded_;
    // No previous version is kept: an entry that the user deleted must be gone.
    const Status written = files.Replace(file, ToBytes(), platform::Previous::Drop);
    // A failed write leaves the mark set, and the next call tries again.
    modified_ = !written;
    return written;
}

}
