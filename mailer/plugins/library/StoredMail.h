#pragma once

#include <stop_token>
#include <vector>

#include "message/rfc822/Message.h"
#include "store/actions/MailActions.h"

// Reading and changing stored mail from a thread that may wait.
namespace mailer::plugins {

// Fetches the message first if it is only on a server.
Result<TRFCMessage> ReadStoredMessage(FolderHandle& folder, MessageNumber number);

// Asks the main thread for the action. Returns null if the folder is gone or cannot delete.
MailActions::Action MakeDeleteAction(MailStore& store, MailActions& actions, const Ref<FolderHandle>& folder,
                                     std::vector<MessageNumber> numbers, MailActions::DeleteHow how,
                                     bool evenParked);

// Runs the action to its end. Fails for null, and unless it did every message. Not for the main thread.
Status RunAction(const MailActions::Action& action, std::stop_token stop = {});

}
