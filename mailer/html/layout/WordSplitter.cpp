/*
 * Cuts the text of a paragraph's items into measured words for line layout, and finds boundaries
 * between visible characters. SplitIntoWords runs one line break iterator over the whole range, so
 * that a break rule sees across item borders, and hands each stretch to AddWords, which appends to
 * the document's words. Stretches beyond the length limit are cut further at character boundaries.
 * The ICU iterators are kept per thread and refer to the text without owning it, so the text must
 * not change during a pass.
 */
#include "html/layout/WordSplitter.h"

#include <unicode/ubrk.h>

#include <stdexcept>

namespace mailer::html {
namespace {

class BreakIterator {
public:
    explicit BreakIterator(UBreakIteratorType type) {
        UErrorCode status = U_ZERO_ERROR;
        iterator_.adoptInstead(ubrk_open(type, "", nullptr, 0, &status));
        if (U_FAILURE(status)) throw std::runtime_error(u_errorName(status));
    }

    UBreakIterator* On(std::u16string_view text) {
        UErrorCode status = U_ZERO_ERROR;
        ubrk_setText(iterator_.getAlias(), text.data(), static_cast<int>(text.size()), &status);
        return iterator_.getAlias();
    }

private:
    icu::LocalUBreakIteratorPointer iterator_;
};

// The result stays on this text only until the next call on the same thread. Line and character
// breaks have separate iterators, so cutting an overlong word does not move the line iterator that
// SplitIntoWords is still stepping.
UBreakIterator* LineBreaksOf(std::u16string_view text) {
    thread_local BreakIterator iterator(UBRK_LINE);
    return iterator.On(text);
}

UBreakIterator* CharactersOf(std::u16string_view text) {
    thread_local BreakIterator iterator(UBRK_CHARACTER);
    return iterator.On(text);
}

// Returns the length of the first piece of an overlong word.
int CutLength(std::u16string_view word, int most) {
    constexpr char16_t kFirstCombining = 0x300;
    // Without combining marks or surrogates on either side, the cut can be made here without
    // asking ICU.
    if (word[most - 1] < kFirstCombining && word[most] < kFirstCombining) {
        return most;
    }
    // Asking for the boundary before most + 1 allows a cut at exactly `most`. The extra characters
    // let ICU see what follows the cut.
    const int length = PreviousCharacterBoundary(word.substr(0, most + 2), most + 1);
    if (length > 0) return length;
    // A single cluster fills the whole piece and must be split, but a surrogate pair still stays
    // together.
    return U16_IS_TRAIL(word[most]) ? most - 1 : most;
}

void AddWords(FormatDocument& document, const TFormatInline& item, TextRange range, bool isBreakable,
              Precision precision) {
    while (!range.IsEmpty()) {
        std::u16string_view text = document.TextOf(range);
        Word word{.end = range.end, .isBreakable = isBreakable};
        if (text.back() == kLineEndChar) {
            word.isHardBreak = true;
            text.remove_suffix(1);
        }
        // With a limit of 10, a stretch of 25 characters becomes words of 10, 10 and 5. Replacing
        // `word` also clears the hard break, which then lands on the last piece.
        if (std::ssize(text) > document.maxWordLength) {
            text = text.substr(0, CutLength(text, document.maxWordLength));
            word = {.end = range.start + static_cast<int>(text.size()), .isBreakable = true};
        }
        // Trailing spaces are counted apart but included in the width, so the width without them
        // can still be derived.
        while (text.ends_with(u' ')) {
            text.remove_suffix(1);
            ++word.trailingSpaces;
        }
        word.width = precision == Precision::Exact ? item.font->Width(text) : item.font->EstimateWidth(text);
        word.width += word.trailingSpaces * item.font->spaceWidth;
        document.words.push_back(word);
        range.start = word.end;
    }
}

}

void SplitIntoWords(FormatDocument& document, std::span<TFormatInline* const> items, Precision precision) {
    if (items.empty()) return;
    const int minWordLength = precision == Precision::Rough ? 32 : 0;
    const TextRange all{items.front()->range.start, items.back()->range.end};
    UBreakIterator* breaks = LineBreaksOf(document.TextOf(all));
    const auto nextBreak = [&] {
        const int offset = ubrk_next(breaks);
        // The value after the last break lies beyond the end of every item, which stops the loops
        // below.
        return offset == UBRK_DONE ? all.end + 1 : all.start + offset;
    };

    int opportunity = nextBreak();
    for (TFormatInline* item : items) {
        item->firstWord = static_cast<int>(document.words.size());
        const WhiteSpace whiteSpace = item->TextStyle().whiteSpace;
        const bool wraps = whiteSpace != WhiteSpace::Pre && whiteSpace != WhiteSpace::NoWrap;
        int start = item->range.start;
        for (; opportunity < item->range.end; opportunity = nextBreak()) {
            const bool isHard = document.text[opportunity - 1] == kLineEndChar;
            // A skipped opportunity leaves `start` alone, so the text joins the next word. In
            // rough mode, breaks at 5, 20 and 40 give one word that ends at 40. Line ends are kept
            // in any mode.
            if (!isHard && (!wraps || opportunity - start < minWordLength)) continue;
            AddWords(document, *item, {start, opportunity}, true, precision);
            start = opportunity;
        }
        const bool endsAtOpportunity = opportunity == item->range.end;
        // An opportunity on the border is used up here, so that the next item starts with one that
        // lies behind its own start.
        if (endsAtOpportunity) opportunity = nextBreak();

        // ICU always reports the end of its text, although the paragraph may continue there.
        const bool isCut = item == items.back() && item->kind == FormatKind::Text &&
                           document.text[item->range.end - 1] != u' ';
        const bool isBreakable = wraps && endsAtOpportunity && !isCut;
        if (item->kind == FormatKind::Text) {
            AddWords(document, *item, {start, item->range.end}, isBreakable, precision);
        } else {
            document.words.push_back({.end = item->range.end, .isBreakable = isBreakable});
        }
        // Taken from the difference, because AddWords may add several words for one stretch.
        item->wordCount = static_cast<int>(document.words.size()) - item->firstWord;
    }
}

int NextCharacterBoundary(std::u16string_view text, int position) {
    const int boundary = ubrk_following(CharactersOf(text), position);
    return boundary == UBRK_DONE ? static_cast<int>(text.size()) : boundary;
}

int PreviousCharacterBoundary(std::u16string_view text, int position) {
    // ICU moves an offset inside a surrogate pair to the start of the pair, which would skip a boundary.
    if (position < static_cast<int>(text.size()) && position > 0 && U16_IS_TRAIL(text[position])) ++position;
    // ICU reports -1 when nothing precedes the position, which becomes 0.
    return std::max(0, ubrk_preceding(CharactersOf(text), position));
}

}
