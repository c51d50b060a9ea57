#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/NameTable.h"
#include "templates/TemplateProcessor.h"

// The tables of macros, for the processor and its contexts. Each Expand function returns nothing for a name
// that is not in its group.
namespace mailer::templates {

using Params = TMacroParams;
using Processor = TTemplateProcessor;

template <class Context>
using MacroOf = std::string (*)(Context&, Params&);
using Macro = MacroOf<Processor>;
// A macro that yields nothing.
using Setter = void (*)(Processor&, Params&);

// In the text for an editor, these stand for the caret and for a piece of rich text.
inline constexpr char kCursorMark = '\x01', kRichTextMark = '\x02';

// Returns the result of a macro that reads a message or a contact.
TemplateText OutsideText(std::string text, TextOrigin origin = TextOrigin::Outside);
// Returns the result of a macro that only depends on its parameters and the user's own data.
TemplateText OwnText(std::string text, const Params& params);

// Reports an error of the template, and returns its text for the result.
std::string Problem(Processor& processor, std::string text);

// Whether only some contexts have the macro. Elsewhere it yields nothing.
bool IsContextMacro(std::string_view name);
bool IsAccountMacro(std::string_view name);
bool IsEditorMacro(std::string_view name);
bool IsRuleMacro(std::string_view name);
bool IsListMacro(std::string_view name);

inline std::string OneIf(bool condition) { return condition ? "1" : ""; }
inline std::string OneOrZero(bool condition) { return condition ? "1" : "0"; }

// Returns the name under which the tables list a macro.
std::string_view ResolveSynonym(std::string_view name);

std::optional<TemplateText> ExpandHeaderMacro(Processor& processor, std::string_view name, Params& params);
std::optional<TemplateText> ExpandTextMacro(Processor& processor, std::string_view name, Params& params);
std::optional<TemplateText> ExpandDateMacro(Processor& processor, std::string_view name, Params& params);
std::optional<TemplateText> ExpandFileMacro(Processor& processor, std::string_view name, Params& params);
std::optional<TemplateText> ExpandOptionMacro(Processor& processor, std::string_view name, Params& params);
std::optional<TemplateText> ExpandSystemMacro(Processor& processor, std::string_view name, Params& params);
// Expands HDR..., OHDR..., _..., VAR... and AB..., whose names go on with that of a header, variable or
// field.
std::optional<TemplateText> ExpandPrefixedMacro(Processor& processor, std::string_view name, Params& params);

// Returns a random line that is not empty; empty if there is none.
std::string PickRandomLine(std::string_view text);
// Reads a random line of a file. A line "#name" stands for a line of that file.
std::string ReadCookieFile(Processor& processor, std::string_view fileName, std::string_view charsetName);

// Returns a random number below `limit`, which must be above 0.
std::uint32_t RandomBelow(std::uint64_t limit);

// Returns the "msgid:" link of a stored message; empty without a store.
std::string GetMessageUrl(Processor& processor, const TMsgContent& content);

}
