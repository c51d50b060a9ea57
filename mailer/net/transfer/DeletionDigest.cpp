#include "net/transfer/DeletionDigest.h"

#include <algorithm>

#include "crypto/Hash.h"
#include "net/pop3/MessageList.h"

namespace mailer {

namespace {

// The first character of a digest tells what the rest covers. The fields that a server adds or changes once a
// message was fetched are always left out.
constexpr char kTextDigest = 't';   // The header and the beginning of the text. The next digest follows.
constexpr char kHeaderDigest = 'h'; // Only the header.
constexpr char kLargeDigest = 'l';  // The header of a large message of which only the beginning was fetched.
// Less than what is read for the digest, so that a field that the server adds does not change the end.
constexpr std::size_t kMaxDigestedText = 1 << 19;

std::string Digest(std::string_view text) {
    return crypto::LowerHex(crypto::Hash(crypto::HashKind::Sha256, text));
}

}

// Messages without a date may have the same header.
std::string DigestFetchedMessage(std::string_view beginning) {
    const std::size_t end = std::min(beginning.find("\r\n\r\n"), beginning.size());
    return kTextDigest + Digest(net::MakeUidl(beginning).append(beginning.substr(end, kMaxDigestedText))) +
           DigestUnfetchedMessage(beginning);
}

std::string DigestLargeMessage(std::string_view beginning) { return kLargeDigest + net::MakeUidl(beginning); }

std::string DigestUnfetchedMessage(std::string_view header) { return kHeaderDigest + net::MakeUidl(header); }

bool IsDigestOf(std::string_view recorded, std::string_view digest, std::string_view beginning,
                bool isHeaderUnique) {
    const std::string header = DigestUnfetchedMessage(beginning);
    // If the message is above the size limit, only its header has arrived this time.
    const bool isSameLarge = digest.starts_with(kLargeDigest) && isHeaderUnique && recorded.ends_with(header);
    // ReusedIds records net::DigestHeader, which the list of received mail has too. Earlier versions recorded
    // that or Digest, or left out the digest of the header at the end.
    return digest.starts_with(recorded) || recorded == header || isSameLarge ||
           recorded == net::DigestHeader(beginning) || recorded == Digest(beginning);
}

}
