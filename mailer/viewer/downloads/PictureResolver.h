#pragma once

#include <functional>
#include <optional>
#include <string>

#include "viewer/downloads/PictureRules.h"

namespace mailer {
class TMsgContent;
}

namespace mailer::viewer {

class TDLManager;

// Where a document comes from, which decides what its addresses may reach.
enum class PictureOrigin {
    Decrypted, // only the message's own parts
    Offline,   // also the cache; for printing and for quoting in the editor
    Received,  // also the network, as far as the rules or the user allow
};

struct PictureSource {
    PictureOrigin origin = PictureOrigin::Decrypted;
    const TMsgContent* message = nullptr;
    PictureContext context = {};
    std::string base = {}; // the document's BASE address
};

// Returns the bytes of the picture that an address in a document means, if they are at hand. No address ever
// reads a local file. `downloads` is called only for remote addresses. Main thread only.
std::optional<std::string> ResolvePicture(std::string_view address, const PictureSource& source,
                                          const std::function<TDLManager&()>& downloads);

PictureContext PictureContextOf(const TMsgContent& message, std::string folderName);

}
