/*
 * Finds the boundaries of words and graphemes in Unicode text with ICU, and sorts characters into
 * the classes and sets that this needs. The functions at the end build a short-lived object over
 * the caller's text, which points the thread's shared ICU iterator at that text, and then step
 * through code points until a boundary is met. Word boundaries are ICU's with corrections for "@",
 * full stops and Katakana. Positions are offsets in code units, so they count bytes in UTF-8 text.
 */
#include "message/text/WordBreaks.h"

#include <unicode/brkiter.h>
#include <unicode/uchar.h>
#include <unicode/utext.h>

#include <algorithm>
#include <memory>

namespace mailer {
namespace {

bool HasAny(char32_t character, std::initializer_list<UProperty> properties) {
    return std::ranges::any_of(properties, [&](UProperty property) {
        return u_hasBinaryProperty(static_cast<UChar32>(character), property);
    });
}

enum class Unit { Word, Grapheme };

// Creating an iterator is slow, so each thread keeps one of each kind.
icu::BreakIterator* IteratorOf(Unit unit) {
    // The iterators belong to the thread, so callers must neither delete the returned pointer nor
    // pass it to another thread.
    thread_local std::unique_ptr<icu::BreakIterator> words, graphemes;
    auto& iterator = unit == Unit::Word ? words : graphemes;
    // After a failed creation the pointer stays null, so the next call tries again and the caller
    // has to cope with null.
    if (!iterator) {
        UErrorCode error = U_ZERO_ERROR;
        iterator.reset(unit == Unit::Word
                           ? icu::BreakIterator::createWordInstance(icu::Locale::getRoot(), error)
                           : icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), error));
    }
    return iterator.get();
}

// The boundaries of one text. A thread may use only one object of each unit at a time.
template <class Char>
class Boundaries {
public:
    // Only a view of the text is kept, so the characters must outlive this object.
    Boundaries(std::basic_string_view<Char> text, Unit unit) : text_(text), iterator_(IteratorOf(unit)) {
        UErrorCode error = U_ZERO_ERROR;
        // ICU needs this initial value to recognise a UText on the stack that it has not opened
        // yet.
        UText view = UTEXT_INITIALIZER;
        const auto size = static_cast<std::int64_t>(text.size());
        // Each opener makes ICU count in the units of Char, so positions in text_ need no
        // conversion.
        if constexpr (sizeof(Char) == 1)
            utext_openUTF8(&view, text.data(), size, &error);
        else
            utext_openUChars(&view, text.data(), size, &error);
        // The iterator keeps a shallow clone of the view, which is why the view can be closed
        // right after this, while the characters must stay.
        if (iterator_) iterator_->setText(&view, error);
        utext_close(&view);
        if (U_FAILURE(error)) iterator_ = nullptr;
    }

    // Without ICU's data every code point counts as a unit of its own.
    bool IsAt(std::size_t position) const {
        // Both ends are boundaries, even of an empty text. This also keeps the index in the next
        // line within the text.
        if (position == 0 || position >= text_.size()) return true;
        if (IsTrailUnit(text_[position])) return false;
        return !iterator_ || iterator_->isBoundary(static_cast<std::int32_t>(position));
    }

private:
    std::basic_string_view<Char> text_;
    icu::BreakIterator* iterator_;
};

// Moves at least one code point forward, even from a boundary, so that repeated calls make
// progress. The test can be Boundaries or Words, as both have IsAt.
template <class Char, class Test>
std::size_t BoundaryAfter(std::basic_string_view<Char> text, std::size_t position, const Test& boundaries) {
    do ReadCodePoint(text, position);
    while (!boundaries.IsAt(position));
    return std::min(position, text.size());
}

// Finds the nearest boundary strictly before the position, or 0 at the start. A position past the
// end counts as the end.
template <class Char, class Test>
std::size_t BoundaryBefore(std::basic_string_view<Char> text, std::size_t position, const Test& boundaries) {
    position = std::min(position, text.size());
    while (position > 0) {
        position = PreviousCodePoint(text, position);
        if (boundaries.IsAt(position)) break;
    }
    return position;
}

// Holds one iterator of each unit, so a thread must not have two of these objects in use at once.
template <class Char>
class Words {
public:
    explicit Words(std::basic_string_view<Char> text)
        : text_(text), words_(text, Unit::Word), graphemes_(text, Unit::Grapheme) {}

    bool IsAt(std::size_t position) const {
        if (position == 0 || position >= text_.size()) return true;
        const std::size_t previous = PreviousCodePoint(text_, position);
        if (IsSplitter(position) || IsSplitter(previous)) return graphemes_.IsAt(position);
        // ICU's dictionary would cut a run of Katakana into its components.
        if (ClassAt(position) == WordBreakClass::Katakana && ClassAt(previous) == WordBreakClass::Katakana)
            return false;
        return words_.IsAt(position);
    }

    // Leaves the unit at the position first, so a word that starts exactly there is not returned.
    // In "ab, cd", position 0 leads to 2, the separators are skipped up to 4, and the result is
    // the range from 4 to 6.
    std::optional<TextRange> Next(std::size_t position) const {
        const std::size_t begin = SkipSeparators(BoundaryAfter(text_, position, *this));
        if (begin >= text_.size()) return std::nullopt;
        return TextRange{begin, BoundaryAfter(text_, begin, *this)};
    }

    // Steps back until a unit does not start with a separator. In "ab, cd", position 4 passes 3
    // and 2 and gives the range from 0 to 2, while position 5 gives the word around it, from 4 to
    // 6.
    std::optional<TextRange> Previous(std::size_t position) const {
        for (position = std::min(position, text_.size()); position > 0;) {
            position = BoundaryBefore(text_, position, *this);
            if (!IsSeparator(position)) return TextRange{position, BoundaryAfter(text_, position, *this)};
        }
        return std::nullopt;
    }

    // On a word this is the end of that word; on a separator it is the end of the whole run. In
    // "ab, cd", 0 gives 2, and 2 gives 4.
    std::size_t End(std::size_t position) const {
        if (position >= text_.size()) return text_.size();
        // Going back to the start of the grapheme lets its base character, not a combining mark,
        // decide whether this is a separator.
        if (!graphemes_.IsAt(position)) position = BoundaryBefore(text_, position, graphemes_);
        return IsSeparator(position) ? SkipSeparators(position) : BoundaryAfter(text_, position, *this);
    }

private:
    WordBreakClass ClassAt(std::size_t position) const {
        return GetWordBreakClass(CodePointAt(text_, position));
    }
    bool IsSeparator(std::size_t position) const {
        return HasProperty(CodePointAt(text_, position), CharacterSet::Separators);
    }
    // A full stop between two digits does not split, so "3.14" stays whole, but the one in "1.x"
    // does. Comparing single units works in both encodings, as an ASCII value is never part of a
    // longer sequence. The position must be inside the text.
    bool IsSplitter(std::size_t position) const {
        if (text_[position] == '@') return true;
        return text_[position] == '.' &&
               (position == 0 || ClassAt(PreviousCodePoint(text_, position)) != WordBreakClass::Numeric ||
                ClassAt(position + 1) != WordBreakClass::Numeric);
    }
    // Stepping by graphemes skips the combining marks on a separator along with it.
    std::size_t SkipSeparators(std::size_t position) const {
        while (position < text_.size() && IsSeparator(position))
            position = BoundaryAfter(text_, position, graphemes_);
        return position;
    }

    std::basic_string_view<Char> text_;
    Boundaries<Char> words_, graphemes_;
};

}

// Folds ICU's finer values into fewer classes: Hebrew letters count as letters, and values without
// a case here, such as line breaks, become Other.
WordBreakClass GetWordBreakClass(char32_t character) {
    switch (u_getIntPropertyValue(static_cast<UChar32>(character), UCHAR_WORD_BREAK)) {
        case U_WB_FORMAT:
            return WordBreakClass::Format;
        case U_WB_KATAKANA:
            return WordBreakClass::Katakana;
        case U_WB_ALETTER:
        case U_WB_HEBREW_LETTER:
            return WordBreakClass::ALetter;
        case U_WB_MIDLETTER:
        case U_WB_SINGLE_QUOTE:
            return WordBreakClass::MidLetter;
        case U_WB_MIDNUMLET:
            // These signs can join letters as well as digits, but one class has to be chosen: the
            // typographic apostrophe goes with letters, and the others, such as ".", go with
            // numbers.
            return character == U'\u2019' ? WordBreakClass::MidLetter : WordBreakClass::MidNum;
        case U_WB_MIDNUM:
            return WordBreakClass::MidNum;
        case U_WB_NUMERIC:
            return WordBreakClass::Numeric;
        case U_WB_EXTENDNUMLET:
            return WordBreakClass::ExtendNumLet;
        default:
            return WordBreakClass::Other;
    }
}

// Accepts letters, marks, decimal digits, letter numbers and connecting punctuation. So "_" and a
// Roman numeral sign count, but a superscript two does not.
bool IsWordCharacter(char32_t character) {
    constexpr auto kCategories = U_GC_L_MASK | U_GC_M_MASK | U_GC_ND_MASK | U_GC_NL_MASK | U_GC_PC_MASK;
    return (U_GET_GC_MASK(static_cast<UChar32>(character)) & kCategories) != 0;
}

// One matching property is enough. The underscore has neither property of Separators, so it does
// not end a word.
bool HasProperty(char32_t character, CharacterSet set) {
    switch (set) {
        case CharacterSet::Separators:
            return HasAny(character, {UCHAR_PATTERN_SYNTAX, UCHAR_WHITE_SPACE});
        case CharacterSet::LinkBreakers:
            return HasAny(character, {UCHAR_NONCHARACTER_CODE_POINT, UCHAR_DEFAULT_IGNORABLE_CODE_POINT,
                                      UCHAR_PATTERN_WHITE_SPACE, UCHAR_QUOTATION_MARK, UCHAR_WHITE_SPACE});
        case CharacterSet::TrailingPunctuation:
            return HasAny(character, {UCHAR_DASH, UCHAR_EXTENDER, UCHAR_HYPHEN, UCHAR_NONCHARACTER_CODE_POINT,
                                      UCHAR_PATTERN_SYNTAX, UCHAR_PATTERN_WHITE_SPACE, UCHAR_QUOTATION_MARK,
                                      UCHAR_TERMINAL_PUNCTUATION, UCHAR_WHITE_SPACE});
    }
    return false;
}

// The view ends before the literal's terminating null, so U+0000 is not taken for a sentence end.
bool IsSentenceEnd(char32_t character) {
    constexpr std::u32string_view kEnds = U"!.?\u0387\u2026\u203C\uFE15\uFE16\uFE52\uFE56\uFE57\uFF01\uFF0E";
    return kEnds.find(character) != kEnds.npos;
}

// The temporary Words object is gone when the call returns, which frees the thread's iterators for
// the next text.
std::optional<TextRange> NextWordStart(std::u16string_view text, std::size_t position) {
    return Words(text).Next(position);
}

std::optional<TextRange> PrevWordStart(std::u16string_view text, std::size_t position) {
    return Words(text).Previous(position);
}

std::size_t WordEnd(std::u16string_view text, std::size_t position) { return Words(text).End(position); }

// For "e" with a combining acute accent, position 0 leads to 3 here, in bytes, and to 2 in the
// UTF-16 overload.
std::size_t NextGrapheme(std::string_view text, std::size_t position) {
    return BoundaryAfter(text, position, Boundaries(text, Unit::Grapheme));
}
std::size_t NextGrapheme(std::u16string_view text, std::size_t position) {
    return BoundaryAfter(text, position, Boundaries(text, Unit::Grapheme));
}

std::size_t PreviousGrapheme(std::u16string_view text, std::size_t position) {
    return BoundaryBefore(text, position, Boundaries(text, Unit::Grapheme));
}

}
