#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The digests in an account's deletion list. Until the server has confirmed the deletion of a message, they
// tell the next check whether that message is still there, or a new one has got its id. See
// RetrievalHistory::unconfirmedDeletions.
namespace mailer {

// The functions below take this much of a message, or all of a shorter one.
inline constexpr std::uint64_t kMaxDigestedHeader = 1 << 20;

// Returns the digest of a message that was fetched as a whole.
std::string DigestFetchedMessage(std::string_view beginning);
// Returns the digest of a large message of which only the beginning was fetched.
std::string DigestLargeMessage(std::string_view beginning);
// Returns the digest of a message that is deleted without being fetched.
std::string DigestUnfetchedMessage(std::string_view header);

// Returns whether `recorded`, which is not empty, belongs to the message that has now arrived with the same
// id. `digest` is what one of the first two functions has returned for it. `isHeaderUnique` tells that no
// other message can have the same header and id.
bool IsDigestOf(std::string_view recorded, std::string_view digest, std::string_view beginning,
                bool isHeaderUnique);

}
