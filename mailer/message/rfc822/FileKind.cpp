#include "message/rfc822/FileKind.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"

namespace mailer {

namespace {

// Whether the part is a signed or encrypted message. A file that was signed or encrypted before it was
// attached has a name of its own.
bool IsSealedMessage(const TRFCMessagePart& part, std::string_view type) {
    const bool isSealed = type.ends_with("pkcs7-mime");
    if (!isSealed && type != "application/octet-stream") return false;
    const std::string name = part.FileName();
    return StartsWithNoCase(name, "smime.p7") || (isSealed && (name.empty() || !part.Parent()));
}

// Whether the part is the signature of the message. Some servers turn multipart/signed into multipart/mixed,
// so the usual names count too. The signature of an attached file has a name like "a.pdf.asc".
bool IsMessageSignature(const TRFCMessagePart& part, std::string_view type) {
    if (!type.ends_with("-signature")) return false;
    const std::string name = part.FileName();
    return part.Parent().MediaType() == "multipart/signed" || name.empty() ||
           EqualNoCase(name, "smime.p7s") || EqualNoCase(name, "signature.asc") ||
           StartsWithNoCase(name, "OpenPGP_signature");
}

// Signatures, ciphertext and reports.
bool IsForPrograms(const TRFCMessagePart& part, std::string_view type) {
    return part.Parent().MediaType() == "multipart/encrypted" || IsMessageSignature(part, type) ||
           IsSealedMessage(part, type) || type == "message/delivery-status" ||
           type == "message/disposition-notification";
}

// Whether the part is a picture that can be seen in the message. The viewer has no tab for others, such as
// TIFF and HEIC, so they must count as files.
bool IsPicture(const TRFCMessagePart& part, std::string_view type) {
    const std::string name = part.FileName();
    if (type == "image/svg+xml") return true; // Some programs add it to a PNG file of the same picture.
    // The browser shows these only inside an HTML text, as in newsletters.
    if (IsPictureForBrowser(type)) return part.Parent().MediaType() == "multipart/related";
    if (!type.starts_with("image/") && type != "application/octet-stream") return false;
    return std::ranges::any_of(std::initializer_list<std::string_view>{".png", ".jpeg", ".jpg", ".gif",
                                                                       ".bmp", ".ico", ".emf", ".wmf"},
                               [&](std::string_view extension) {
                                   return EndsWithNoCase(name, extension) ||
                                          type.substr(type.find('/') + 1) == extension.substr(1);
                               });
}

// Tells the text of a message from its files. The first text, in all its versions, is never a file.
struct FileSearch {
    explicit FileSearch(const TRFCMessagePart& top) { Walk(top, false); }

    void Walk(const TRFCMessagePart& part, bool isVersion) {
        const std::string type = part.MediaType();
        if (part.IsMultipart()) {
            isVersion = isVersion || (type == "multipart/alternative" && !hasText);
            for (TRFCMessagePart below = part.GetPart(0); below; below = below.NextPart())
                Walk(below, isVersion);
            return;
        }
        const bool isDeclared = part.Parent() && part.ContentDisposition().Value() == "attachment";
        if (type.starts_with("text/") && !isDeclared) {
            const bool isBody = isVersion || !hasText;
            hasText = true;
            hasHtml |= (type == "text/html" || type == "text/x-html") && (isBody || part.FileName().empty());
            if (isBody && type != "text/calendar") return;
        }
        const FileKind kind = GetFileKind(part);
        hasFile |= kind == FileKind::File;
        hasPicture |= kind == FileKind::Picture;
    }

    bool hasText = false, hasHtml = false, hasPicture = false, hasFile = false;
};

}

bool IsPictureForBrowser(std::string_view type) { return type == "image/webp" || type == "image/avif"; }

FileKind GetFileKind(const TRFCMessagePart& part) {
    if (!part || part.IsMultipart()) return FileKind::None;
    const std::string type = part.MediaType();
    if (IsForPrograms(part, type)) return FileKind::None;
    // An invitation is a version of the text, but must be opened or saved to get into a calendar.
    if (part.ContentDisposition().Value() == "attachment" || type == "text/calendar") return FileKind::File;
    if (type.starts_with("text/"))
        return part.FileName().empty() || !part.ContentId().empty() ? FileKind::None : FileKind::File;
    const bool mayBeShown = !part.ContentId().empty() || part.Headers().Has("Content-Location");
    return mayBeShown && IsPicture(part, type) ? FileKind::Picture : FileKind::File;
}

bool HasHtmlText(const TRFCMessagePart& top) { return FileSearch(top).hasHtml; }

bool HasFile(const TRFCMessagePart& top) {
    const FileSearch search(top);
    return search.hasFile || (search.hasPicture && !search.hasHtml);
}

}
