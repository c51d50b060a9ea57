#pragma once

#include <string>
#include <string_view>

// What sending jobs add to the memos of messages that stay in the Outbox.
namespace mailer {

// Returns the text as it is added to a memo.
std::string MakeSendNote(std::string_view text);

// Returns only the notes in a memo, one on each line. They explain why the message is still in the Outbox.
std::string GetSendNotes(std::string_view memo);

// Returns only what the user has written. The notes are out of date once the message is sent again.
std::string WithoutSendNotes(std::string memo);

}
