#include "core/Ascii.h"
#include "core/Texts.h"
#include "tools/SearchParams.h"

namespace mailer::tools {

namespace {

using namespace std::chrono;
using P = TFindMsgParams;

constexpr int kControlShift = 97; // A control character is stored as the letter this much above it.

// The stored names, in their stored order.
constexpr std::pair<std::string_view, bool P::*> kSwitches[] = {
    {"cbReplied", &P::notReplied},     {"cbUnread", &P::unread},        {"cbParked", &P::parked},
    {"cbAttach", &P::withAttachments}, {"cbBefore", &P::testsBefore},   {"cbAfter", &P::testsAfter},
    {"cbLarger", &P::testsLarger},     {"cbSmaller", &P::testsSmaller}, {"cbIsColor", &P::testsColour},
    {"cbFlagged", &P::flagged},        {"cbCase", &P::matchCase},       {"cbWords", &P::wholeWords},
    {"cbEncrypted", &P::inEncrypted}};

std::string Field(std::string_view text) {
    std::string field;
    for (const char c : text) {
        const bool isControl = static_cast<unsigned char>(c) < ' ';
        // The shifted forms of these would read as other characters, or would not be valid UTF-8.
        if (c == 0 || c == '|' - kControlShift || c == 31) continue;
        if (isControl || c == '\\' || c == '|') field += '\\';
        field += isControl ? static_cast<char>(c + kControlShift) : c;
    }
    return field + '|';
}

std::string TakeField(std::string_view& entry) {
    std::string field;
    while (!entry.empty()) {
        int c = static_cast<unsigned char>(entry.front());
        entry.remove_prefix(1);
        if (c == '|') break;
        if (c == '\\' && !entry.empty()) {
            c = static_cast<unsigned char>(entry.front());
            entry.remove_prefix(1);
            if (c > kControlShift && c < kControlShift + ' ' && c != '|') c -= kControlShift;
        }
        field += static_cast<char>(c);
    }
    return field;
}

}

std::string TSearchHistoryItem::ToText() const {
    std::string entry = Field(params.searchText) + Field(Join(folders, "\r\n")) + Field("0");
    for (const auto& [name, isOn] : kSwitches) entry += Field((params.*isOn ? "+" : " ") + std::string(name));
    const auto add = [&](bool isOn, char marker, std::int64_t value) {
        if (isOn) entry += Field(marker + std::to_string(value));
    };
    add(params.testsBefore, '[', sys_seconds(params.before).time_since_epoch().count());
    add(params.testsAfter, ']', sys_seconds(params.after).time_since_epoch().count());
    add(params.testsLarger, '>', params.largerThanKB);
    add(params.testsSmaller, '<', params.smallerThanKB);
    add(params.testsColour, '%', params.colour);
    return entry;
}

TSearchHistoryItem TSearchHistoryItem::FromText(std::string_view entry) {
    TSearchHistoryItem item{{.searchText = TakeField(entry)}};
    const std::string folders = TakeField(entry);
    for (const std::string_view path : Split(folders, '\n'))
        if (!Trim(path).empty()) item.folders.emplace_back(Trim(path));
    while (!entry.empty()) {
        const std::string field = TakeField(entry);
        if (field.empty()) continue;
        const std::int64_t value = ParseInteger<std::int64_t>(field.substr(1)).value_or(0);
        for (const auto& [name, isOn] : kSwitches)
            if (field.substr(1) == name) item.params.*isOn = field[0] == '+';
        if (field[0] == '[') item.params.before = floor<days>(sys_seconds(seconds(value)));
        if (field[0] == ']') item.params.after = floor<days>(sys_seconds(seconds(value)));
        if (field[0] == '>') item.params.largerThanKB = static_cast<std::int32_t>(value);
        if (field[0] == '<') item.params.smallerThanKB = static_cast<std::int32_t>(value);
        if (field[0] == '%') item.params.colour = static_cast<std::int32_t>(value);
    }
    return item;
}

std::string TSearchHistoryItem::GetCaption() const {
    const std::string& text = params.searchText;
    if (!text.starts_with('&') && !text.starts_with('|')) {
        std::size_t size = std::min<std::size_t>(text.size(), 40);
        while (size < text.size() && (text[size] & 0xC0) == 0x80) ++size; // ends with a whole character
        return FormatText(NamedText::FinderCmplFilter,
                          ReplaceAll(ReplaceAll(text.substr(0, size), "\r", " "), "\n", ""));
    }
    std::vector<std::string> quoted;
    for (const std::string_view line : Split(BodyOfSearchText(text), '\n'))
        if (line.size() > 3 && !Trim(line.substr(3)).empty())
            quoted.push_back('"' + std::string(Trim(line.substr(3))) + '"');
    if (quoted.empty()) return GetLng(NamedText::FinderSHMsgAttrs);
    return GetLng(NamedText::FinderSHMsgText) +
           Join(quoted,
                " " + GetLng(text.starts_with('&') ? NamedText::FinderAND : NamedText::FinderOR) + " ");
}

}
