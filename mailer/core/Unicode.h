#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Text that people read: UTF-8 in std::string everywhere. Nothing here fails; what is not valid becomes
// U+FFFD.
namespace mailer {

bool IsValidUtf8(std::string_view text);
// The text with every broken sequence as one U+FFFD.
std::string CleanUtf8(std::string_view text);

void AppendUtf8(std::string& text, char32_t character);
// Takes the next character off the front of a text; U+FFFD and one byte for a broken sequence, 0 at the end.
char32_t TakeCharacter(std::string_view& text);

std::u16string Utf16Of(std::string_view text);
std::string Utf8Of(std::u16string_view text);
// Bytes in the given order of UTF-16.
std::string Utf8OfUtf16Bytes(std::string_view bytes, bool bigEndian);

// The longest beginning of at most `size` bytes that cuts no character.
std::string_view CutUtf8(std::string_view text, std::size_t size);

// Letter case by the rules of Unicode, without a language.
std::string FoldCase(std::string_view text);
std::string UpperCase(std::string_view text);
std::string LowerCase(std::string_view text);

// Order of texts as people of the interface's language sort them; letter case counts last. Safe from any
// thread.
int CompareText(std::string_view a, std::string_view b);
// Bytes whose plain order is the order of CompareText: computed once for a long list.
std::string SortKey(std::string_view text);
// The language by its code ("de", "pt-BR"); the system's own until it is called.
void SetTextLanguage(std::string_view languageCode);

// The one place where 8-bit text of unknown making becomes text: UTF-8 when it is valid UTF-8, otherwise in
// the legacy code page, which is "windows-1252" until a setting says another. False when ICU knows no such
// page.
std::string TextOfBytes(std::string_view rawText);
bool SetLegacyCodePage(std::string_view name);

}
