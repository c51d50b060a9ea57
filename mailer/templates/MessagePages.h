#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "core/base/Streams.h"
#include "templates/TemplateHelp.h"
#include "templates/TemplateState.h"

// A loaded message as text to save, and the names of its hint pages.
namespace mailer::templates {

class TAccountTemplate;

// Makes the macros with and without "O" read the message.
void BindMessage(TAccountTemplate& processor, const Ref<TMsgContent>& content);

// Writes a message through a template; without one, through the save template of its folder or account. The
// text is written in the charset that the template sets with %CHARSET, else in the named one, or as UTF-16LE
// with a byte order mark if the name is "*", "UNICODE" or unknown. `heading` is written first.
// `account` and `folder` replace those of the message.
struct SaveOptions {
    std::string templateText{}, charset{}, heading{};
    Ref<TUser> account{};
    Ref<FolderHandle> folder{};
    std::stop_token stop{};
};
Status RenderWithSaveTemplate(const Ref<TMsgContent>& content, OutputStream& output,
                              const SaveOptions& options, const TemplateHelp& help);

// Returns the name of the hint page for a column of the message list, or for the whole message if there is no
// column. Empty for a column without a hint.
std::string GetHintPageName(std::optional<int> column);

}
