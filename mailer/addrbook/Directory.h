#pragma once

#include <cstddef>
#include <stop_token>
#include <vector>

#include "addrbook/ContactSearch.h"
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

// Finds the people below the search base that match. It waits for the server, so it belongs on a worker
// thread.
Result<DirectoryHits> SearchDirectory(const DirectorySettings& directory, const ContactSearch& search,
                                      const NetworkAccess& access, std::stop_token stop);

}
