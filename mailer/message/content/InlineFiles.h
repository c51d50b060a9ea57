#pragma once

#include <optional>
#include <vector>

#include "message/content/Attachment.h"

namespace mailer {

// Files that stand uuencoded in a plain text, as mail brought them before there were attachments.
struct InlineFiles {
    BodyRef text; // without them
    std::vector<Ref<TAttach>> files;
};

// Nothing when there is none; a text that only talks about "begin 644 x" keeps all of its lines.
std::optional<InlineFiles> FindInlineFiles(const BodyRef& text);

}
