#include "core/base/TextLookup.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <span>
#include <vector>

#include "core/base/TextSnapshot.h"
#include "core/base/TextTable.h"

namespace mailer {

namespace {

char Lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }

struct ByName {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const {
        return std::ranges::lexicographical_compare(a, b, {}, Lower, Lower);
    }
};

struct Replacements {
    std::shared_mutex mutex; // guards both maps
    std::map<std::uint32_t, std::string> numbered;
    std::map<std::string, std::string, ByName> named;
};

Replacements& TheReplacements() {
    static Replacements replacements;
    return replacements;
}

const detail::TextEntry* FindEntry(std::uint32_t number) {
    static const std::vector<const detail::TextEntry*> byNumber = [] {
        std::vector<const detail::TextEntry*> entries;
        for (const detail::TextEntry& entry : std::span(detail::kTexts, detail::kTextCount)) {
            if (entry.number == 0) continue;
            if (entry.number >= entries.size()) entries.resize(entry.number + 1);
            entries[entry.number] = &entry;
        }
        return entries;
    }();
    return number < byNumber.size() ? byNumber[number] : nullptr;
}

// Plurals follow the number before them: "%d message(s) (is|are) damaged" becomes "1 message is damaged".
struct PluralForms {
    std::string_view one, many;
    std::size_t length;
};

std::optional<PluralForms> FindPluralForms(std::string_view pattern, std::size_t at) {
    const auto isLetter = [](char c) {
        return static_cast<unsigned char>(c) >= 0x80 || std::isalpha(static_cast<unsigned char>(c));
    };
    const std::size_t end = pattern[at] == '(' ? pattern.find(')', at) : std::string_view::npos;
    if (end == std::string_view::npos) return std::nullopt;
    const std::string_view inside = pattern.substr(at + 1, end - at - 1);
    const std::size_t bar = inside.find('|');
    const bool isChoice = bar != std::string_view::npos;
    const auto belongs = [&](char c) { return isLetter(c) || (isChoice && (c == '|' || c == ' ')); };
    if (inside.empty() || !std::ranges::all_of(inside, belongs)) return std::nullopt;
    if (isChoice) return PluralForms{inside.substr(0, bar), inside.substr(bar + 1), inside.size() + 2};
    if (at == 0 || !isLetter(pattern[at - 1])) return std::nullopt;
    return PluralForms{{}, inside, inside.size() + 2};
}

}

std::optional<std::string> FindText(std::uint32_t number) {
    {
        Replacements& replacements = TheReplacements();
        const std::shared_lock lock(replacements.mutex);
        if (const auto found = replacements.numbered.find(number); found != replacements.numbered.end())
            return found->second;
    }
    const detail::TextEntry* entry = FindEntry(number);
    if (!entry) return std::nullopt;
    return entry->text;
}

std::optional<std::string> FindNamedText(std::string_view name) {
    {
        Replacements& replacements = TheReplacements();
        const std::shared_lock lock(replacements.mutex);
        if (const auto found = replacements.named.find(name); found != replacements.named.end())
            return found->second;
    }
    static const auto byName = [] {
        std::map<std::string_view, const char*, ByName> texts;
        for (const detail::TextEntry& entry : std::span(detail::kTexts, detail::kTextCount))
            if (entry.number == 0) texts.emplace(entry.name, entry.text);
        return texts;
    }();
    const auto found = byName.find(name);
    if (found == byName.end()) return std::nullopt;
    return found->second;
}

std::vector<std::string> GetAllTexts() {
    std::vector<std::string> texts;
    texts.reserve(detail::kTextCount);
    for (const detail::TextEntry& entry : std::span(detail::kTexts, detail::kTextCount))
        texts.push_back(
            (entry.number == 0 ? FindNamedText(entry.name) : FindText(entry.number)).value_or(""));
    return texts;
}

std::string GetLng(TextId text) {
    return (text.Name() ? FindNamedText(text.Name()) : FindText(text.Number())).value_or("");
}

std::string TextValue::Format(char kind, int width, int precision) const {
    char buffer[128] = "";
    if (const auto* text = std::get_if<std::string>(&value_)) {
        std::string padded(static_cast<std::size_t>(std::max(0, width - static_cast<int>(text->size()))),
                           ' ');
        return padded + *text;
    }
    const bool real = kind == 'f' || kind == 'n' || kind == 'g';
    if (const auto* number = std::get_if<std::int64_t>(&value_); number && !real) {
        if (kind == 'x')
            std::snprintf(buffer, sizeof buffer, "%*.*llX", width, std::max(precision, 1),
                          static_cast<unsigned long long>(*number));
        else
            std::snprintf(buffer, sizeof buffer, "%*.*lld", width, std::max(precision, 1),
                          static_cast<long long>(*number));
        return buffer;
    }
    const double value = std::holds_alternative<double>(value_)
                             ? std::get<double>(value_)
                             : static_cast<double>(std::get<std::int64_t>(value_));
    std::snprintf(buffer, sizeof buffer, "%*.*f", width, precision < 0 ? 2 : std::min(precision, 20), value);
    return buffer;
}

std::string FormatPattern(std::string_view pattern, std::initializer_list<TextValue> values) {
    std::string text, count; // the last number
    std::size_t next = 0;
    for (std::size_t i = 0; i < pattern.size(); ++i) {
        if (pattern[i] != '%') {
            const std::optional<PluralForms> forms =
                count.empty() ? std::nullopt : FindPluralForms(pattern, i);
            if (!forms) {
                text += pattern[i];
                continue;
            }
            text += count == "1" ? forms->one : forms->many;
            i += forms->length - 1;
            continue;
        }
        if (i + 1 < pattern.size() && pattern[i + 1] == '%') {
            text += '%';
            ++i;
            continue;
        }
        std::size_t at = i + 1;
        const auto number = [&] {
            int value = -1;
            while (at < pattern.size() && std::isdigit(static_cast<unsigned char>(pattern[at])) &&
                   value < 100)
                value = std::max(value, 0) * 10 + (pattern[at++] - '0');
            return value;
        };
        int width = number();
        std::size_t index = next;
        if (width >= 0 && at < pattern.size() && pattern[at] == ':') {
            index = static_cast<std::size_t>(width);
            ++at;
            width = number();
        }
        int precision = -1;
        if (at < pattern.size() && pattern[at] == '.') {
            ++at;
            precision = number();
        }
        const bool place = at < pattern.size() &&
                           std::string_view("sduxfngSDUX").find(pattern[at]) != std::string_view::npos;
        if (!place || index >= values.size()) {
            text += '%';
            continue;
        }
        const char kind = Lower(pattern[at]);
        const std::string value = values.begin()[index].Format(kind, std::max(width, 0), precision);
        text += value;
        if (kind == 'd' || kind == 'u' || kind == 'n') count = value;
        next = index + 1;
        i = at;
    }
    return text;
}

void ReplaceTexts(std::map<std::uint32_t, std::string> numbered,
                  const std::map<std::string, std::string>& named) {
    Replacements& replacements = TheReplacements();
    const std::unique_lock lock(replacements.mutex);
    replacements.numbered.swap(numbered);
    replacements.named = {named.begin(), named.end()};
}

}
