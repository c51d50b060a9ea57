#pragma once

#include <chrono>
#include <filesystem>
#include <optional>

#include "backup/import/ImportSink.h"

// Mailboxes that are one text file.
namespace mailer::backup {

struct FromLineDate {
    std::optional<std::chrono::sys_seconds> time; // needs a valid day and month; other parts default to now
    bool complete = false;                        // It has year, month, day, hour and minute.
    bool hasOtherWords = false;                   // other than time zones
};
// Reads the local time after the sender of a "From " line.
FromLineDate GetUMboxDateEx(std::string_view line, std::chrono::sys_seconds now);

// Returns whether the line separates two messages. Ordinary text may also begin with "From ", so its
// neighbours count too. `afterEmptyLine` is also true for the first line of a file.
bool IsFromLine(std::string_view line, bool afterEmptyLine, std::string_view nextLine);

enum class MailboxKind {
    Unix,
    Eudora,  // The separator may follow text on the same line.
    Pegasus, // The character 26 separates messages.
};

struct MailboxOptions {
    MailboxKind kind = MailboxKind::Unix;
    std::uint32_t flags = 0; // for messages without an X-Mozilla-Status field
    // The only directory from which files named by "Attachment converted" lines are taken.
    std::filesystem::path attachments = {};
};

Status ReadMailbox(std::shared_ptr<const ByteFile> file, const MailboxOptions& options, ImportSink& sink);
Status ReadMailbox(const std::filesystem::path& file, const MailboxOptions& options, ImportSink& sink);

// Reads a Unix mailbox. Converted attachments are taken from the directory "attach" beside it.
Status ImportUnixMailbox(const std::filesystem::path& file, bool markRead, ImportSink& sink);

}
