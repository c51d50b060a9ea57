#pragma once

#include <string>
#include <string_view>
#include <vector>

// The codes by which all engines, settings and templates name languages, such as "AM" or "RU".
namespace mailer::editctl {

// Splits a list of codes at spaces, commas and semicolons.
std::vector<std::string_view> LanguageTokens(std::string_view list);
// The comparison is case-sensitive.
bool ContainsWordToken(std::string_view word, std::string_view list);

// Returns the other codes that engines use for the same language.
std::vector<std::string_view> LanguageAliases(std::string_view code);
// Returns the language's name, or the code if it has none.
std::string LanguageCaption(std::string_view code);

}
