/*
 * Finds the bytes for a picture address by trying the nearest source first: data within the
 * address, then a part of the message, then the cache or the download manager. The origin of the
 * document limits how far this goes. PictureContextOf supplies the folder, sender and subject that
 * the rules later compare.
 */
#include "viewer/downloads/PictureResolver.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "message/content/MsgContent.h"
#include "message/text/Url.h"
#include "viewer/downloads/DownloadManager.h"

namespace mailer::viewer {
namespace {

constexpr std::uint64_t kMaxPartSize = 32 * 1024 * 1024;
constexpr std::size_t kMaxContextText = 300;

// CutToken moves `address` past the comma, so "data:image/gif;base64,R0lG" leaves "R0lG", which
// decodes to "GIF". Spaces are removed after percent decoding, since "%0A" turns into a line break
// only then.
std::optional<std::string> DecodeDataAddress(std::string_view address) {
    if (!EndsWithNoCase(CutToken(address, ','), ";base64")) return std::nullopt;
    std::string digits = PercentDecode(address);
    std::erase_if(digits, IsSpace);
    return crypto::BytesOfBase64(digits);
}

std::optional<std::string> ReadPart(const TAttach& part) {
    // Fetching a part from the server would block the main thread.
    if (part.part.Headers().Has("X-IMAP-Size") && part.part.BodySize() == 0) return std::nullopt;
    if (part.GetSize().bytes > kMaxPartSize) return std::nullopt;
    const auto input = part.Open();
    if (!input) return std::nullopt;
    // The limit applies to the reading as well, so it does not depend on the size stated by the
    // part.
    Result<std::string> bytes = ReadAll(**input, kMaxPartSize);
    return bytes ? std::optional(std::move(*bytes)) : std::nullopt;
}

}

std::optional<std::string> ResolvePicture(std::string_view address, const PictureSource& source,
                                          const std::function<TDLManager&()>& downloads) {
    address = Trim(address);
    if (StartsWithNoCase(address, "data:image/")) return DecodeDataAddress(address);
    if (source.message) {
        const TAttach* part = source.message->FindByCID(address);
        // The identifier may be escaped in the document: "cid:a%40b" is looked up again as
        // "cid:a@b".
        if (!part && StartsWithNoCase(address, "cid:"))
            part = source.message->FindByCID(PercentDecode(address));
        // A part that is found settles the matter. If it cannot be read, the address is not tried
        // elsewhere.
        if (part) return ReadPart(*part);
    }
    if (source.origin == PictureOrigin::Decrypted) return std::nullopt;
    const std::string url = ResolveUrl(address, source.base);
    if (url.empty()) return std::nullopt;
    return source.origin == PictureOrigin::Received ? downloads().Request(url, source.context)
                                                    : downloads().Cache().Read(url);
}

PictureContext PictureContextOf(const TMsgContent& message, std::string folderName) {
    const TRFCAddressItem author = message.Headers().Author();
    // An author without a domain gives an empty sender, which matches no Email rule because empty
    // patterns are ignored.
    PictureContext context{std::move(folderName), author.domain.empty() ? "" : author.GetAddress(),
                           std::string(CutUtf8(message.GetHeaderText("Subject"), kMaxContextText))};
    std::erase_if(context.subject, [](unsigned char c) { return c < ' '; });
    // Replaced, not erased as in the subject: without its control character, a different address
    // could become equal to one named in a rule.
    std::ranges::replace_if(context.sender, [](unsigned char c) { return c < ' '; }, '?');
    return context;
}

}
