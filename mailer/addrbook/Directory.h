#pragma once

#include <cstddef>
#include <stop_token>
#include <string_view>
#include <vector>

#include "addrbook/formats/Entries.h"
#include "core/base/Result.h"
#include "net/options/NetworkAccess.h"

namespace mailer::addrbook {

struct DirectoryHits {
    // No search returns more, whatever the book's result limit is.
    static constexpr std::size_t kMaxContacts = 10'000;

    std::vector<TAddressItem> contacts; // in no book, with their certificates as pending bytes
    bool hasMore = false;               // a limit has cut the list short
};

// Finds the people below the search base whose name or address contains the text; everyone for an empty text.
// It waits for the server, so it belongs on a worker thread.
Result<DirectoryHits> SearchDirectory(const DirectorySettings& directory, std::string_view text,
                                      const NetworkAccess& access, std::stop_token stop);

}
