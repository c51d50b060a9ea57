#pragma once

#include <string>
#include <string_view>
#include <vector>

// Queries about one line of UTF-16 text. A column may be beyond the end of the line.
namespace mailer::editctl {

// Return the neighbouring column, stepping over one whole visible character (an emoji sequence, a letter with
// its combining marks).
int NextColumn(std::u16string_view line, int column);
int PreviousColumn(std::u16string_view line, int column);
// Returns the start of the visible character that contains the column.
int CharacterStart(std::u16string_view line, int column);

// In these queries a tab counts as a space.

// Returns the first column at or after `from` that holds no space, at most the length of the line.
int SkipSpaces(std::u16string_view line, int from = 0);
int LengthWithoutTrailingSpaces(std::u16string_view line);
// True when the line holds nothing but spaces and no-break spaces.
bool IsBlankLine(std::u16string_view line);
bool IsSignatureLine(std::u16string_view line);

// Splits at LF. The result has at least one entry.
std::vector<std::u16string_view> SplitAtBreaks(std::u16string_view text);

// Returns the text as the editor stores it: every kind of line break as LF (or as a space when `flatten` is
// set), and NUL as a space. Tabs stay, because patches and tables depend on them.
std::u16string NormaliseText(std::u16string_view text, bool flatten = false);

enum class CaseChange { Upper, Lower, Invert, Capitalize, Fold };
// Maps character by character, so the length and all positions stay the same.
std::u16string ChangeCase(std::u16string_view text, CaseChange change);

}
