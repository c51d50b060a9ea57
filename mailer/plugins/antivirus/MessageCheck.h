#pragma once

#include <stop_token>

#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Message.h"
#include "plugins/antivirus/Checker.h"

// Checks and cures with a list of checkers. Every checker is asked about every part. Any thread may call.
namespace mailer::plugins {

struct CheckOptions {
    // Finds the attachments of a stored message that are kept as files. Without it they are passed over.
    const LocalFileFinder* files = nullptr;
    bool isOurs = false;
    std::stop_token stop = {}; // A stop makes the check fail.
};

Verdict AVCheckFile(const Checkers& checkers, const std::filesystem::path& file);

// Checks every part, including those of attached messages and the files that are uuencoded in texts.
Verdict AVCheckMessageStream(const Checkers& checkers, const TRFCMessage& message,
                             const CheckOptions& options = {});

struct CuredMessage {
    std::shared_ptr<ByteFile> file;
    bool hasCuredParts = false, hasRemovedParts = false;

    // Returns what was done, for the user.
    std::string Describe() const;
};

// Rewrites the message with its infected parts cured, or replaced by a notice if they are incurable or
// `deleteOnly` is set. Every other byte stays. Fails unless all checkers find the result clean.
Result<CuredMessage> AVCureMessageStream(const Checkers& checkers, const TRFCMessage& message,
                                         bool deleteOnly, const CheckOptions& options = {});

// Returns the sentence that names an infected message and the finding.
std::string DescribeInfection(const TRFCMessage& message, const Verdict& verdict);
// Returns the sentence for a failed check, with the checkers' reports.
std::string DescribeFailure(const Verdict& verdict);

}
