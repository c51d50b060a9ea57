#pragma once

#include <map>

#include "store/folders/FolderHandle.h"

namespace mailer {

// Messages of a folder that don't say which one on the server they are. A check that was ended by force may
// have left the text of a message without anything that was noted about it; when the same one arrives again,
// it must not be stored twice. It is the same one when every byte is.
class ForgottenMessages {
public:
    void Add(MessageNumber number, std::uint64_t size) { bySize_.emplace(size, number); }
    // The message that holds exactly this text, once; 0 when there is none.
    MessageNumber Take(FolderHandle& folder, const ByteFile& raw);

private:
    std::multimap<std::uint64_t, MessageNumber> bySize_;
};

}
