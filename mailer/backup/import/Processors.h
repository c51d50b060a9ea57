#pragma once

#include <filesystem>
#include <span>

#include "backup/import/ImportSink.h"
#include "backup/import/Outlook.h"
#include "core/base/TextId.h"

namespace mailer::backup {

struct FoundMailboxes {
    ImportFolders folders;
    std::vector<TMyMsOutlook> outlookStores = {}; // for their contacts
};

// What is known about the store of one other mail program.
struct TMailboxImportProcessor {
    TextId name;
    // Where it usually is, below the home folder. A name "*" stands for any directory.
    std::vector<std::string_view> places;
    // Adds the mailboxes in a directory, or in a file if `fileMasks` is set.
    void (*read)(const std::filesystem::path& place, FoundMailboxes& found);
    TextId title, prompt;            // for asking the user where it is
    TextId notFound;                 // has a placeholder for the place, or none
    std::string_view fileMasks = {}; // set if the store is one file

    // Looks in the usual places. The result is empty if the user has to be asked.
    FoundMailboxes FindMailboxes(const std::filesystem::path& home) const;
};

// Returns the processors in the order in which they are offered.
std::span<const TMailboxImportProcessor> ImportProcessors();

// Returns whether a mail program from which mail can be imported has left its directory in the usual place.
bool HasOtherMailProgram(const std::filesystem::path& home);

}
