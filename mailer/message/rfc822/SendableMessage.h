#pragma once

#include <chrono>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/LocalFiles.h"

namespace mailer {

// What a stored message needs from the rest of the program before it can leave.
class SendingHelp : public LocalFileFinder {
public:
    // The entries, "Ann <ann@example.org>", of an address list by its name.
    // A list without entries is an error for MakeSendableMessage.
    virtual std::vector<std::string> EntriesOfList(std::string_view name) const = 0;
};

struct SendableOptions {
    // The record is marked as written by this program. Only then are lists and files of addresses put in for
    // the recipients "LIST" and "FILE".
    bool isOurs = false;
    bool writeBcc = false;         // otherwise these recipients stand in the envelope alone
    bool skipMissingFiles = false; // otherwise a missing file is an error
    bool allowEightBit = false;    // for the files that are put in
    HeaderEncoding headerEncoding = HeaderEncoding::Automatic;
    std::chrono::sys_seconds now; // the date of a message that waited on purpose
};

struct Envelope {
    std::string sender;                       // empty for reports
    std::vector<std::string> recipients;      // each address once
    std::map<std::string, std::string> names; // the display names of the recipients, by address
};

// Writes a stored message as it goes to the server: recipients in full, files that it only names put in,
// fields that are for this program alone left out, CR LF at the end of every line. Everything else stays as
// it was stored. A redirected message, one of ours that begins with Resent- fields, goes to those whom they
// name and to nobody else. On an error what was written is not to be sent.
Result<Envelope> MakeSendableMessage(const TRFCMessage& message, const SendingHelp& help,
                                     OutputStream& output, const SendableOptions& options);

// True for an entry that MakeSendableMessage would replace by a list or a file. Whoever takes recipients from
// a received message, a link or a command line drops such entries.
bool IsLocalRecipient(const TRFCAddressItem& item);

}
