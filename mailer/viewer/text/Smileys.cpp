#include "viewer/text/Smileys.h"

#include <algorithm>
#include <utility>

#include "core/FileNames.h"
#include "core/Pcre.h"
#include "crypto/Hash.h"
#include "html/parser/Entities.h"

namespace mailer::viewer {
namespace {

constexpr std::size_t kNone = std::string_view::npos;
constexpr std::size_t kMaxSmileyLength = 64;
constexpr int kMaxReplacements = 2000;

// Removes one field, which may be in double quotes, and the comma after it.
std::string_view CutField(std::string_view& text) {
    text = Trim(text);
    if (!text.starts_with('"')) return Trim(CutToken(text, ','));
    text.remove_prefix(1);
    const std::string_view field = CutToken(text, '"');
    CutToken(text, ',');
    return field;
}

// Returns the length of the separator at the start of the text, or 0.
std::size_t SeparatorAt(std::string_view text) {
    if (IsSpace(text.front())) return 1;
    return text.starts_with("\u00A0") ? 2 : text.starts_with("&nbsp;") ? 6 : 0;
}

// Returns the length of the tag at the start of the text, with the content of elements that hold no prose.
std::size_t MarkupLength(std::string_view text) {
    for (const std::string_view name : {"style", "script", "textarea", "title", "select"})
        if (StartsWithNoCase(text.substr(1), name))
            return std::min(FindNoCase(text, "</" + std::string(name)), text.size());
    for (std::size_t at = 1; at < text.size(); ++at) {
        if (text[at] == '>') return at + 1;
        if (text[at - 1] == '=' && (text[at] == '"' || text[at] == '\''))
            at = std::min(text.find(text[at], at + 1), text.size());
    }
    return text.size();
}

std::string ExpandReplacement(std::string_view replacement, const TPcre& pattern, int groups) {
    std::string expanded;
    for (std::size_t at = 0; at < replacement.size();) {
        const std::size_t end =
            std::min(replacement.find_first_not_of("0123456789", at + 1), replacement.size());
        if (replacement[at] != '\\' || end == at + 1) {
            expanded += replacement[at++];
            continue;
        }
        const int group = ParseInteger<int>(replacement.substr(at + 1, end - at - 1)).value_or(groups);
        if (group < groups) expanded += pattern.GetMatch(group);
        at = end;
    }
    return expanded;
}

}

TTextToImageDescrList::TTextToImageDescrList()
    : addressPrefix_("cid:smiley-" + crypto::LowerHex(crypto::RandomBytes(16)) + "-") {}

void TTextToImageDescrList::Add(TTextToImageDescr entry) {
    if (!entry.text.empty() && byText_.emplace(entry.text, entries_.size()).second)
        entries_.push_back(std::move(entry));
}

void TTextToImageDescrList::AddSet(std::string_view setText, const std::filesystem::path& pictureFolder) {
    bool areSenderPictures = false;
    for (std::string_view value : SplitLines(setText)) {
        const std::string_view key = Trim(CutToken(value, '='));
        if (EqualNoCase(key, "Type")) areSenderPictures |= EqualNoCase(CutField(value), "rogues");
        if (!EqualNoCase(key, "Smiley")) continue;
        const std::string file = ReplaceAll(std::string(CutField(value)), "\\", "/");
        value = Trim(value);
        value.remove_prefix(std::min(value.find_first_of(" ,"), value.size())); // an unused field
        if (value = Trim(value); value.starts_with(',')) value.remove_prefix(1);
        std::error_code ignored;
        if (!std::filesystem::is_regular_file(pictureFolder / file, ignored) ||
            !LiesIn(pictureFolder, pictureFolder / file))
            continue;
        for (const std::string_view text : Split(CutField(value), ' '))
            Add({std::string(text), file, areSenderPictures});
    }
}

const TTextToImageDescr* TTextToImageDescrList::Find(std::string_view text) const {
    const auto found = byText_.find(text);
    return found == byText_.end() ? nullptr : &entries_[found->second];
}

const TTextToImageDescr* TTextToImageDescrList::FindByAddress(std::string_view address) const {
    if (!address.starts_with(addressPrefix_)) return nullptr;
    const auto index = ParseInteger<std::size_t>(address.substr(addressPrefix_.size()));
    return index && *index < entries_.size() ? &entries_[*index] : nullptr;
}

std::string TTextToImageDescrList::ReplaceInHtml(std::string_view html) const {
    const std::size_t body = FindNoCase(html, "<BODY");
    std::string result;
    std::size_t copied = 0;
    int replacements = 0;
    for (std::size_t at = body == kNone ? 0 : body; at < html.size() && replacements < kMaxReplacements;) {
        if (const std::size_t gap =
                html[at] == '<' ? MarkupLength(html.substr(at)) : SeparatorAt(html.substr(at))) {
            at += gap;
            continue;
        }
        const std::size_t start = at;
        while (at < html.size() && html[at] != '<' && !SeparatorAt(html.substr(at))) ++at;
        if (at - start > kMaxSmileyLength) continue;
        const std::string text = html::DecodeEntities(html.substr(start, at - start));
        const TTextToImageDescr* entry = Find(text);
        if (!entry || entry->isSenderPicture) continue;
        result.append(html.substr(copied, start - copied));
        result += "<img src=\"" + addressPrefix_ + std::to_string(entry - entries_.data()) + "\" alt=\"" +
                  html::EscapeMarkup(text) + "\" brackets=\"no\" valign=\"center\">";
        copied = at;
        ++replacements;
    }
    return result.append(html.substr(copied));
}

std::string ApplyRewriteRules(std::string_view rules, std::string text) {
    for (std::string_view replacement : SplitLines(rules)) {
        if (replacement.find('=') == kNone || replacement.starts_with('=')) continue;
        TPcre pattern(CutToken(replacement, '='), TPcre::Caseless | TPcre::MultiLine);
        if (!pattern.GetStatus()) continue;
        std::string result;
        std::size_t copied = 0;
        while (const int groups = pattern.Match(text, copied)) {
            if (pattern.GetMatch(0).empty() && std::cmp_equal(pattern.GetMatchPos(0), copied)) break;
            result.append(text, copied, pattern.GetMatchPos(0) - copied)
                .append(ExpandReplacement(replacement, pattern, groups));
            copied = pattern.GetMatchPos(0) + pattern.GetMatch(0).size();
        }
        text = result.append(text, copied);
    }
    return text;
}

}
