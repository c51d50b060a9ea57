#pragma once

#include <string>
#include <vector>

#include "core/base/Result.h"
#include "message/content/MsgContent.h"

// Some programs cut the text of a message into pieces around pictures and files, and some servers put a
// notice before it.
namespace mailer {

// Whether the part is a version or a piece of the message's text that has no name of its own, and no file.
bool IsUnnamedText(const TAttach& part);
// Whether the part is a file that came with the message, and neither a version nor a piece of its text.
bool IsAttachedFile(const TAttach& part);

// Returns the pieces after the first text, each in one version. `chosen` replaces the first text if it is
// set.
std::vector<const TAttach*> FindLaterTexts(const TMsgContent& content, const TAttach* chosen = nullptr,
                                           bool prefersHtml = false);

// Returns the enclosed message that the user sees in place of the outer one, or null: the only one, which a
// mailing list has put before its footer, or which has no text around it.
Ref<TAttach> FindWrappedMessage(const TMsgContent& content);

// These return the text, or the source of an HTML part, with the later pieces. They leave out those that are
// attachments, too.
Result<std::string> ReadWholeText(const TMsgContent& content);
Result<std::string> ReadWholeHtml(const TMsgContent& content, const TAttach& first);
// Returns the source of an HTML part with all later pieces, for a quotation.
Result<std::string> ReadQuotableHtml(const TMsgContent& content, const TAttach& first);

}
