#pragma once

#include <optional>
#include <vector>

#include "message/content/Attachment.h"

namespace mailer {

// Files that are uuencoded inside a plain text, as in mail from before MIME.
struct InlineFiles {
    BodyRef text; // The text without the files.
    std::vector<Ref<TAttach>> files;
};

// Returns nothing if the text has no complete uuencoded block.
std::optional<InlineFiles> FindInlineFiles(const BodyRef& text);

}
