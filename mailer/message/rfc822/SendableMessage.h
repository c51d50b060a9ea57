#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/LocalFiles.h"

namespace mailer {

// Finds the files and address lists that a queued message refers to.
class SendingHelp : public LocalFileFinder {
public:
    // Returns the entries ("Ann <ann@example.org>") of the named address list. MakeSendableMessage fails if
    // there are none.
    virtual std::vector<std::string> EntriesOfList(std::string_view name) const = 0;
};

struct SendableOptions {
    // True if this program wrote the message. Only then are "LIST" and "FILE" recipients expanded.
    bool isOurs = false;
    // True if the message leaves from an Outbox. Another computer may have redirected it and stored it there.
    bool isOutgoing = false;
    bool writeBcc = false;         // Otherwise Bcc recipients appear only in the envelope.
    bool skipMissingFiles = false; // otherwise a missing file is an error
    bool allowEightBit = false;    // Attached text files may be sent as 8bit.
    bool uuencodeFiles = false;    // Attached files that need an encoding are uuencoded.
    HeaderEncoding headerEncoding = HeaderEncoding::Automatic;
    // The new date of a message that was postponed or is late. If unset, the message keeps its date. So does
    // one that is signed or encrypted, because a signature names the time, too.
    std::optional<std::chrono::sys_seconds> now;
    bool isLate = false; // True if the user has released the message or sent it again.
};

struct Envelope {
    std::string sender;                       // empty for reports
    std::vector<std::string> recipients;      // each address once
    std::map<std::string, std::string> names; // the display names of the recipients, by address
};

// Writes a stored message in the form that is sent: lists expanded, named files attached, private fields
// removed, binary bodies encoded, and every line ended with CR LF. Everything else is unchanged. An outgoing
// message, or one of ours, that starts with Resent- fields goes only to the recipients in those fields. After
// an error, the output must be discarded.
Result<Envelope> MakeSendableMessage(const TRFCMessage& message, const SendingHelp& help,
                                     OutputStream& output, const SendableOptions& options);

}
