#pragma once

#include <string>

// Protects mail from being purged because the computer's clock is wrong.
namespace mailer {

class MailStore;
class TUser;

// Returns true if the clock is so far ahead of the last run that nothing should be deleted for its age unless
// the user asks for it.
bool IsClockFarAhead(const MailStore& store);
void NoteEndOfRun(MailStore& store);
// The same for messages on a POP3 server, compared with the last call for this account. Any thread.
bool IsClockFarAheadOfLastCheck(TUser& account);

// Keeps a line about a folder that was not purged, which the next start shows to the user.
void NoteNotPurged(TUser& account, const std::string& line);
void ReportNotPurged(TUser& account);

}
