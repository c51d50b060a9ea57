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

// The lines from "begin" to "end", with the line end after that. Without an "end", the block ends with its
// data.
struct UuencodedBlock {
    std::string name; // Untrusted.
    std::uint64_t begin = 0, end = 0;
};

// Returns the first `limit` blocks. `mayBeIndented` also accepts spaces before "begin".
std::vector<UuencodedBlock> FindUuencodedBlocks(InputStream& text, std::size_t limit, bool mayBeIndented);

// Returns nothing if the text has no uuencoded block.
std::optional<InlineFiles> FindInlineFiles(const BodyRef& text);

}
