#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Unicode helpers for UTF-8 in std::string. They never fail: invalid input becomes U+FFFD.
namespace mailer {

// Returns the number of ASCII characters at the start.
std::size_t AsciiLength(std::string_view text);
bool IsValidUtf8(std::string_view text);
// Replaces each invalid sequence with one U+FFFD.
std::string CleanUtf8(std::string_view text);

void AppendUtf8(std::string& text, char32_t character);
// Removes and returns the first code point. An invalid sequence consumes one byte and yields U+FFFD; an empty
// text yields 0.
char32_t TakeCharacter(std::string_view& text);

std::u16string Utf16Of(std::string_view text);
std::string Utf8Of(std::u16string_view text);
// Decodes UTF-16 bytes of the given byte order.
std::string Utf8OfUtf16Bytes(std::string_view bytes, bool bigEndian);

// Returns the longest prefix of at most `size` bytes that does not split a code point.
std::string_view CutUtf8(std::string_view text, std::size_t size);

// Language-independent Unicode case mapping.
std::string FoldCase(std::string_view text);
std::string UpperCase(std::string_view text);
std::string LowerCase(std::string_view text);

// Compares by the collation of the interface language; case only breaks ties. Thread-safe.
int CompareText(std::string_view a, std::string_view b);
// Returns a key whose byte order equals the order of CompareText, for sorting long lists.
std::string SortKey(std::string_view text);
// Sets the collation language ("de", "pt-BR"). The system's language is the default and the empty code.
void SetTextLanguage(std::string_view languageCode);

// Decodes 8-bit text of unknown encoding: as UTF-8 if it is valid, otherwise in the legacy code page
// ("windows-1252" by default). SetLegacyCodePage returns false if ICU does not know the name.
std::string TextOfBytes(std::string_view rawText);
bool SetLegacyCodePage(std::string_view name);

}
