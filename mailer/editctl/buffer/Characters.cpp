/*
 * Finds character boundaries and blank stretches in a line, and prepares text for storing and
 * comparing. Columns are UTF-16 units, and the boundary functions build on each other:
 * CharacterStart uses PreviousColumn and NextColumn, which leave the search for whole visible
 * characters to the grapheme functions. ChangeCase keeps the length of its text, so positions
 * found in the original also fit the result.
 */
#include "editctl/buffer/Characters.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include "core/Ascii.h"
#include "editctl/buffer/TextPosition.h"
#include "message/text/Signature.h"
#include "message/text/WordBreaks.h"

namespace mailer::editctl {

namespace {

UChar32 MapCase(UChar32 character, CaseChange change) {
    switch (change) {
        case CaseChange::Upper:
            return u_toupper(character);
        case CaseChange::Invert:
            // A character that upper case leaves alone is lowered: "A" becomes "a", "a" becomes
            // "A", and "1" stays.
            return u_toupper(character) == character ? u_tolower(character) : u_toupper(character);
        case CaseChange::Fold:
            return u_foldCase(character, U_FOLD_CASE_DEFAULT);
        default:
            return u_tolower(character);
    }
}

// Maps the character at `position` in place and returns the position after it.
std::size_t MapCaseAt(std::u16string& text, std::size_t position, CaseChange change) {
    std::size_t next = position;
    const UChar32 mapped =
        MapCase(static_cast<UChar32>(ReadCodePoint(std::u16string_view(text), next)), change);
    // Written back only if the mapped character takes as many UTF-16 units as the old one.
    // Otherwise the character stays as it was, since a different length would shift all later
    // positions.
    if (position + U16_LENGTH(mapped) == next) U16_APPEND_UNSAFE(text, position, mapped);
    return next;
}

}

int NextColumn(std::u16string_view line, int column) {
    // Beyond the end there are no characters, so each step is one column: in "ab", column 2 leads
    // to 3.
    return column >= Length(line) ? column + 1 : static_cast<int>(NextGrapheme(line, column));
}

int PreviousColumn(std::u16string_view line, int column) {
    return column > Length(line) ? column - 1 : static_cast<int>(PreviousGrapheme(line, column));
}

int CharacterStart(std::u16string_view line, int column) {
    if (column <= 0 || column >= Length(line) || (line[column] < 0x80 && line[column - 1] < 0x80))
        return column;
    // Steps back and forth again; arriving elsewhere means that the column was inside a character.
    // For "e" with a combining accent, column 1 leads back to 0 and on to 2, so the result is 0.
    const int previous = PreviousColumn(line, column);
    return NextColumn(line, previous) == column ? column : previous;
}

int SkipSpaces(std::u16string_view line, int from) {
    return static_cast<int>(std::min(line.find_first_not_of(u" \t", from), line.size()));
}

int LengthWithoutTrailingSpaces(std::u16string_view line) {
    // For a line of spaces only, npos + 1 wraps round to 0.
    return static_cast<int>(line.find_last_not_of(u" \t") + 1);
}

bool IsBlankLine(std::u16string_view line) { return line.find_first_not_of(u" \t\u00A0") == line.npos; }

bool IsSignatureLine(std::u16string_view line) {
    constexpr std::size_t kLongestSeparator = 5;
    // The cheap tests come first, so that only short lines with a leading hyphen are converted to
    // UTF-8.
    return line.size() <= kLongestSeparator && line.starts_with(u'-') && IsSignatureSeparator(Utf8Of(line));
}

// The entries are views into the caller's text, which must outlive them. A final LF gives an empty
// last entry.
std::vector<std::u16string_view> SplitAtBreaks(std::u16string_view text) {
    std::vector<std::u16string_view> lines;
    for (std::size_t end; (end = text.find(u'\n')) != text.npos; text.remove_prefix(end + 1))
        lines.push_back(text.substr(0, end));
    lines.push_back(text);
    return lines;
}

std::u16string NormaliseText(std::u16string_view text, bool flatten) {
    std::u16string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size();) {
        const std::size_t plain = i;
        while (i < text.size() && text[i] > u'\r') ++i;
        result.append(text, plain, i - plain);
        if (i == text.size()) break;
        const char16_t control = text[i++];
        if (control == u'\r' || control == u'\n') {
            const char16_t partner = control == u'\r' ? u'\n' : u'\r';
            // In LF CR LF the CR belongs to the second break.
            const bool startsNextBreak = partner == u'\r' && text.substr(i).starts_with(u"\r\n") &&
                                         !text.substr(i).starts_with(u"\r\n\r");
            // Takes both halves of a pair as one break. LF CR LF gives two breaks, LF and CR LF;
            // LF CR LF CR also gives two, both LF CR.
            if (i < text.size() && text[i] == partner && !startsNextBreak) ++i;
            result += flatten ? u' ' : u'\n';
        } else {
            result += control == 0 ? u' ' : control;
        }
    }
    return result;
}

std::u16string ChangeCase(std::u16string_view text, CaseChange change) {
    std::u16string result(text);
    const bool lowers = change != CaseChange::Upper && change != CaseChange::Invert;
    for (std::size_t i = 0; i < result.size();) {
        if (!lowers || result[i] >= 0x80) {
            i = MapCaseAt(result, i, change);
        } else { // searching folds every line, so plain ASCII takes a short cut
            result[i] = ToLowerAscii(static_cast<char>(result[i]));
            ++i;
        }
    }
    // All letters are lowered by now. The words are sought in the original, from its end to its
    // start.
    if (change == CaseChange::Capitalize)
        for (auto word = PrevWordStart(text, text.size()); word; word = PrevWordStart(text, word->begin))
            MapCaseAt(result, word->begin, CaseChange::Upper);
    return result;
}

}
