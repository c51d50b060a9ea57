#pragma once

#include <optional>
#include <string>
#include <string_view>

// The links of hint pages are commands: "command;argument;action;extra1;extra2".
//
// Only the semicolons that a page's template spells out separate fields. They are replaced by a secret of
// this run before the template is expanded, so a value from a message can neither make a link nor add a field
// to one. A marked text must therefore never leave the program.
namespace mailer::html {

struct HintLink {
    std::string command, argument, action, extra1, extra2;

    // These ignore the letter case.
    bool Is(std::string_view wantedCommand) const;
    bool Does(std::string_view wantedAction) const;
};

// Marks the separators in the HREF attributes and mouse commands of a template.
std::string MarkHintLinks(std::string_view pageTemplate);

// Returns nothing unless the link has at least three fields that were marked.
std::optional<HintLink> ParseHintLink(std::string_view link);

// Returns a name as it arrives in a field: trimmed, and with ordinary spaces.
std::string AsLinkField(std::string_view name);

}
