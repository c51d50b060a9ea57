#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/Ascii.h"
#include "html/layout/FormatObjects.h"
#include "html/layout/ImageMap.h"

namespace mailer::html {

// One A element with a target.
struct Link {
    std::string_view href, title;
    TextRange range;
};

// The format object tree of one document, with everything its objects share. Views into texts point into
// the StyledDocument.
struct FormatDocument {
    std::unique_ptr<TFormatBox> body;

    // The characters of all inline items in document order, with white space already collapsed.
    std::u16string text;
    std::vector<TextRange> tabs;       // The spaces that stand for a tab, in document order.
    std::vector<TFormatInline*> items; // In document order. Their ranges cover `text` without gaps.
    std::vector<Word> words;
    int maxWordLength = LayoutOptions().maxWordLength;

    std::vector<Link> links;                           // In document order.
    std::vector<const TFormatInline*> controls;        // In document order.
    std::unordered_map<std::string_view, int> anchors; // The text position of each ID and NAME.
    std::map<std::string_view, std::vector<TImgArea>, LessNoCase> imageMaps;
    TStyleCollection<TBoxStyleInfo> adjustedStyles;

    // Changes when content or picture sizes change, which invalidates all remembered widths.
    int version = 0;
    // True if a limit or an error made part of the document lose its formatting.
    bool isSimplified = false;

    // The results of the last layout.
    std::vector<const TFormatLine*> lines; // In document order, without floated images and hidden lines.
    Size size;

    int Length() const { return static_cast<int>(text.size()); }
    TextRange Whole() const { return {0, Length()}; }
    std::u16string_view TextOf(TextRange range) const {
        return std::u16string_view(text).substr(range.start, range.Length());
    }
    std::span<const Word> WordsOf(const TFormatInline& item) const {
        return std::span(words).subspan(item.firstWord, item.wordCount);
    }
    // Returns the items that overlap the range.
    std::span<TFormatInline* const> ItemsIn(TextRange range) const {
        if (range.IsEmpty()) return {};
        const auto first =
            std::ranges::partition_point(items, [&](auto* item) { return item->range.end <= range.start; });
        const auto last =
            std::ranges::partition_point(items, [&](auto* item) { return item->range.start < range.end; });
        return {first, last};
    }
    // Returns null for a position outside the text.
    const TFormatInline* ItemAt(int position) const {
        if (position < 0 || position >= Length()) return nullptr;
        return ItemsIn({position, position + 1}).front();
    }
};

}
