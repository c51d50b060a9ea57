#pragma once

#include "store/actions/FolderJobs.h"

namespace mailer::imap {

class ImapService;

// Registers the folder jobs of IMAP folders. Jobs that delete first bring the local copy up to date and then
// choose the messages as local folders do. Compacting expunges on the server, and only then changes the local
// base.
void RegisterFolderMaintenance(const ImapService& service, FolderJobs& jobs);

}
