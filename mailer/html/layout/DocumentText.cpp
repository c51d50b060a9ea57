/*
 * Extracts a document's text as UTF-8, finds word boundaries and searches the text. Positions are
 * UTF-16 indexes into `document.text`; the regex search works on UTF-8 blocks and counts its way
 * back to such indexes. Extraction walks the inline items of a range and passes their characters
 * through one function, which adds line breaks and prefixes. Both searches view the text through
 * Searchable, which replaces one unit by one unit and so leaves positions intact.
 */
#include "html/layout/DocumentText.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <functional>
#include <unordered_set>
#include <utility>

#include "core/Pcre.h"
#include "core/Unicode.h"

namespace mailer::html {
namespace {

constexpr char16_t kNoBreakSpace = 0xA0;

// Quotation marks and apostrophes are not delimiters, so "don't" is one word. The underscore is
// one here, although the whole-word test in FindText treats it as part of a word.
bool IsDelimiter(char16_t c) {
    constexpr std::u16string_view kDelimiters = u" \u00A0,.:;()~`!@#$%^&*-=_+[]/\\?|";
    return EndsParagraph(c) || c == kObjectChar || kDelimiters.find(c) != std::u16string_view::npos;
}

// Searches see a space for a no-break space or an object, and a line feed for a break.
char16_t Searchable(char16_t c) {
    return c == kNoBreakSpace || c == kObjectChar ? u' ' : c == kBreakChar ? u'\n' : c;
}

// Serves a single Extract call, because the line state and the set of marked items are not reset.
class TextExtractor {
public:
    explicit TextExtractor(const FormatDocument& document) : document_(document) {}

    std::string Extract(TextRange range) {
        // Reserved memory costs nothing until it is used, whereas growing would briefly hold the text twice.
        result_.reserve(std::size_t{3} * range.Length());
        // A part of a single paragraph is copied without its prefix.
        const std::u16string_view inner = document_.TextOf({range.start, range.end - 1});
        // The last character is left out of the test, so one paragraph selected together with its
        // break still counts as a single paragraph. The range must not be empty.
        isAtLineStart_ = range == document_.Whole() || std::ranges::any_of(inner, EndsParagraph);
        int inlineEnd = -1;
        for (const TFormatInline* item : document_.ItemsIn(range)) {
            if (item->kind == FormatKind::Image) {
                AddImage(item->As<TFormatIMG>());
                continue;
            }
            // A button or label in a line of text does not end the line.
            if (item->kind == FormatKind::InlineBox)
                inlineEnd = item->As<TFormatInlineBox>().content->range.end;
            // The break that closes the box's content is recognised by ending where the content
            // ends.
            if (item->kind == FormatKind::VirtualBreak && item->range.end == inlineEnd) continue;
            AddText(*item, item->range.Intersect(range));
        }
        return std::move(result_ += Utf8Of(out_));
    }

private:
    void AddImage(const TFormatIMG& image) {
        const bool hasBrackets =
            EqualNoCase(Trim(image.element->PropertyText(Property::HrefAddBrackets)), "yes");
        // Without ALT text, the space keeps the words on both sides of the picture apart.
        const std::u16string text = image.alt.empty() ? u" "
                                    : hasBrackets     ? u'[' + image.alt + u']'
                                                      : image.alt;
        for (const char16_t c : text) Add(image, c);
    }

    void AddText(const TFormatInline& item, TextRange range) {
        ForEachCharacter(document_, range, [&](char16_t c) { Add(item, c); });
    }

    // A break only sets a flag, and its CR LF is written when the next character arrives. Thus
    // "a", two breaks and "b" give two CR LF between the letters, and a final break adds nothing.
    void Add(const TFormatInline& item, char16_t c) {
        if (isAtLineStart_) {
            if (hasLine_) out_ += u"\r\n";
            out_ += LinePrefix(item.parent);
        }
        hasLine_ = true;
        isAtLineStart_ = EndsParagraph(c);
        if (!isAtLineStart_) out_ += Searchable(c);
        // After a lead surrogate the flush waits for the other half, since a split pair cannot be
        // converted.
        if (out_.size() >= kBufferLength && !U16_IS_LEAD(c)) result_ += Utf8Of(std::exchange(out_, {}));
    }

    // Builds the prefix from the outermost box inwards by recursion.
    std::u16string LinePrefix(const TFormatBox* box) {
        constexpr std::size_t kMaxPrefixLength = 100;
        while (box && box->kind != FormatKind::ListItem && box->kind != FormatKind::Quote) box = box->parent;
        if (!box) return {};
        std::u16string prefix = LinePrefix(box->parent);
        // A list item has its marker only on its first line.
        const bool isItem = box->kind == FormatKind::ListItem;
        if ((isItem && !markedItems_.insert(box).second) || prefix.size() > kMaxPrefixLength) return prefix;
        // Markers that share a line get one tab at the end: "1." around "a." gives "1.a." and a
        // tab.
        if (prefix.ends_with(u'\t')) prefix.pop_back();
        for (const char16_t c : box->As<TFormatPrefixedBox>().prefix) prefix += Searchable(c);
        if (isItem) prefix += u'\t';
        return prefix;
    }

    const FormatDocument& document_;
    // Converting in pieces avoids a second copy of a huge text.
    static constexpr std::size_t kBufferLength = 64 * 1024;
    std::u16string out_;
    std::string result_;
    // Items whose marker has been handled; their later lines get only the prefix of the boxes
    // around them.
    std::unordered_set<const TFormatBox*> markedItems_;
    bool isAtLineStart_ = false, hasLine_ = false;
};

}

std::string GetRangeText(const FormatDocument& document, TextRange range) {
    // Extract relies on a non-empty range inside the document.
    range = range.Intersect(document.Whole());
    return range.IsEmpty() ? std::string() : TextExtractor(document).Extract(range);
}

TextRange WordBounds(const FormatDocument& document, int position) {
    if (document.text.empty()) return {};
    position = std::clamp(position, 0, document.Length() - 1);
    const std::u16string& text = document.text;
    // A break belongs to no run, so a word stops at its paragraph. In "one, two", position 3
    // yields the delimiters from 3 to 5.
    const auto belongs = [&](int index) {
        return !EndsParagraph(text[index]) && IsDelimiter(text[index]) == IsDelimiter(text[position]);
    };
    TextRange range{position, position + 1};
    if (EndsParagraph(text[position])) return range;
    while (range.start > 0 && belongs(range.start - 1)) --range.start;
    while (range.end < document.Length() && belongs(range.end)) ++range.end;
    return range;
}

// In "one, two", position 1 moves to 3 and then to 5. Breaks are delimiters, so the search
// continues into the next paragraph, or stops at the document's length.
int NextWordStart(const FormatDocument& document, int position) {
    while (position < document.Length() && !IsDelimiter(document.text[position])) ++position;
    while (position < document.Length() && IsDelimiter(document.text[position])) ++position;
    return position;
}

// Skips delimiters first, so from a word's start it reaches the previous word, and from inside a
// word that word's own start.
int PreviousWordStart(const FormatDocument& document, int position) {
    while (position > 0 && IsDelimiter(document.text[position - 1])) --position;
    while (position > 0 && !IsDelimiter(document.text[position - 1])) --position;
    return position;
}

std::vector<TextRange> FindText(const FormatDocument& document, std::string_view text, bool ignoresCase,
                                bool wholeWords) {
    const std::u16string needle = Utf16Of(text);
    std::vector<TextRange> matches;
    if (needle.empty()) return matches;

    const auto key = [=](char16_t c) -> char16_t {
        return ignoresCase ? u_foldCase(Searchable(c), U_FOLD_CASE_DEFAULT) : Searchable(c);
    };
    // Hash and comparison must use the same key, or the searcher could skip past characters that
    // compare equal. It also refers to `needle`, which has to outlive it.
    const std::boyer_moore_horspool_searcher searcher(
        needle.begin(), needle.end(), [=](char16_t c) -> std::size_t { return key(c); },
        [=](char16_t a, char16_t b) { return key(a) == key(b); });
    const std::u16string& all = document.text;
    const auto isWordCharacter = [&](int index) {
        return index >= 0 && index < document.Length() && (u_isalnum(all[index]) || all[index] == u'_');
    };
    for (auto from = all.begin(); matches.size() < kMaxMatches;) {
        const auto [first, last] = searcher(from, all.end());
        if (first == all.end()) break;
        const TextRange match{static_cast<int>(first - all.begin()), static_cast<int>(last - all.begin())};
        const bool counts = !wholeWords || (!isWordCharacter(match.start - 1) && !isWordCharacter(match.end));
        if (counts) matches.push_back(match);
        // A rejected match may overlap a valid one. Searching "xa a a" for the whole words "a a"
        // rejects 1 to 4, then finds 3 to 6.
        from = counts ? last : first + 1;
    }
    return matches;
}

Result<std::vector<TextRange>> FindRegex(const FormatDocument& document, std::string_view pattern,
                                         bool isCaseSensitive) {
    TPcre regex(pattern,
                TPcre::Utf8 | TPcre::MultiLine | TPcre::NotEmpty | (isCaseSensitive ? 0u : TPcre::Caseless));
    if (const Status status = regex.GetStatus(); !status) return status.error();

    // Every call of the matcher validates the rest of its subject, so the text is searched in blocks of whole
    // paragraphs.
    constexpr int kBlockLength = 16 * 1024;
    std::vector<TextRange> matches;
    for (int position = 0; position < document.Length();) {
        int end = std::min(position + kBlockLength, document.Length());
        // A block grows to the end of its paragraph, but to no more than 64 * 1024 units. No match
        // extends from one block into the next.
        const int limit = std::min(position + 4 * kBlockLength, document.Length());
        while (end < limit && !EndsParagraph(document.text[end - 1])) ++end;
        std::u16string units(document.TextOf({position, end}));
        std::ranges::transform(units, units.begin(), Searchable);
        const std::string block = Utf8Of(units);

        const auto lengthOf = [](std::string_view text) { return static_cast<int>(Utf16Of(text).size()); };
        for (std::size_t offset = 0; offset < block.size() && regex.Match(block, offset) > 0;) {
            const std::size_t found = regex.GetMatchPos(0);
            const std::string_view match = regex.GetMatch(0);
            // Such a match would not move `offset` forwards, so the rest of the block is given up.
            if (match.empty() || found < offset) break;
            // `position` and `offset` mark the same place in UTF-16 units and in bytes, so only
            // the text since the last match is counted. For "ab" in "é ab", `found` is 3 but
            // `start` is 2.
            const int start = position + lengthOf(std::string_view(block).substr(offset, found - offset));
            position = start + lengthOf(match);
            offset = found + match.size();
            matches.push_back({start, position});
            if (matches.size() == kMaxMatches) return matches;
        }
        position = end;
    }
    return matches;
}

}
