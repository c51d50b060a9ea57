#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "message/content/Attachment.h"
#include "secure/Context.h"

// The MIME structures that both methods use (RFC 1847).
namespace mailer::secure {

Status WriteBody(const BodySource& body, OutputStream& output);
Result<std::string> ReadBody(const BodySource& body);

struct Recipient {
    std::string address;
    bool isBlind = false;
};

// A message that is about to be protected.
struct PlainMessage {
    // Address lists are expanded as they will be when the message is sent.
    static Result<PlainMessage> Read(std::shared_ptr<const ByteFile> file, const TUser& account,
                                     addrbook::AddressBooks& books);

    TRFCMessage message;
    std::string header;               // The fields that stay outside, each with its line end.
    BodyRef entity;                   // The content fields and the body, with CR LF line ends.
    std::vector<std::string> senders; // The most suitable address for signing comes first.
    std::vector<Recipient> recipients;
    bool isAutomatic = false; // The user cannot be asked to accept a doubtful key.
};

// Writes the Content-Type field and the body of a multipart with these two parts. `type` has all parameters
// but the boundary.
Status WriteTwoParts(std::string_view type, const BodySource& first, std::string_view secondHeader,
                     const BodySource& second, OutputStream& output);

// The two parts of a multipart/signed.
struct SignedParts {
    // Returns nothing unless the multipart has exactly the signed part and a signature of this subtype of
    // "application", which may have the prefix "x-".
    static std::optional<SignedParts> Read(const TRFCMessage& message, const TRFCMessagePart& multipart,
                                           std::string_view subtype);

    BodyRef content;   // The exact bytes that were signed, with CR LF line ends.
    TRFCMessage inner; // Parsed from those bytes, so that nothing else can be shown.
    BodyRef signature;
};

}
