#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "core/MailAddress.h"
#include "core/Ref.h"
#include "core/base/Result.h"

// Notes of the mail that rules have sent, so that a message that arrives again is not answered or passed on
// again. They are kept for a year in TUser::Retrieved(), between the lines described in ReceivedList.h.
namespace mailer {

class TUser;

// Returns whether a line of TUser::Retrieved() is such a note and still counts on this day, which is given in
// days since 1 January 1970 in local time. Whatever cleans, replaces or merges the list keeps these lines.
bool IsNoteOfSentMail(std::string_view line, std::int64_t today);

// A restore may have a message fetched again that the rules have had before. Earlier versions did not note
// what they sent then, so a note with the server's id keeps the rules from sending anything when it arrives.
// Short ids count only until a check has fetched everything after the restore, and not for messages whose
// Date is later than the note, because servers give such ids to new mail.
std::string NoteOfRepeatedMail(std::string_view uidl, std::int64_t today);
bool IsRepeatedMail(TUser& account, std::string_view uidl, std::chrono::sys_seconds date);

// Decides and notes what one run of the rules may send because of one message. Use it from one thread; other
// runs for the same account may go on meanwhile.
class SentByRules {
public:
    enum class Kind : char { Answer = 'a', Confirmation = 'c', Forward = 'f', Redirection = 'r', New = 'n' };
    // All rules together send an address this many answers a day. Otherwise, two programs that answer each
    // other would never end.
    static constexpr std::size_t kMostAnswersADay = 10;

    // `messageKey` must be the same whenever the message arrives, and differ from that of any other message.
    // A run that repeats an interrupted one sends only what that has not sent. The program may have been
    // killed while a mail was being stored, so `outgoing` has the ids of all mail that is, or lately was, in
    // an Outbox. It must outlive this object.
    using MailIds = std::set<std::string, std::less<>>;
    // The notes of `others` count too, but new ones are made for the account.
    using Accounts = std::vector<Ref<TUser>>;
    SentByRules(TUser& account, std::string_view messageKey, const MailIds* outgoing = nullptr,
                Accounts others = {});

    enum class Decision { Send, SentBefore, TooManyAnswers };
    // Decides for each address, and notes those that the mail with this id may go to. Call this before the
    // mail is stored in the Outbox, and then OnStored or TakeBack. If the user has requested the mail, it may
    // go to all of them. What goes to one of the `returners` counts as an answer, whatever its kind is.
    Result<std::vector<Decision>> Note(Kind kind, const std::vector<std::string>& addresses, bool isRequested,
                                       const std::string& mailId = {},
                                       const std::set<std::string, LessAddress>& returners = {});
    // Returns whether rules have sent the mail with this id to the address because of any message of the
    // account.
    bool WentTo(const std::string& address, const std::string& mailId) const;
    Status OnStored();
    // Takes back what the last call of Note has noted, because the mail was not stored.
    Status TakeBack();

private:
    struct Count {
        std::size_t earlier; // sent by other runs
        bool isNotedElsewhere;
        std::size_t present = 0;
    };
    Result<std::size_t> CountEarlier(const std::string& note, std::int64_t today);
    bool IsNotedElsewhere(const std::string& note, std::int64_t today) const;

    TUser& account_;
    const std::string message_;     // a digest
    const MailIds* const outgoing_; // set for a repeated run
    const Accounts others_;
    std::map<std::string, Count> counts_; // by note, without the day
    std::vector<std::string> lastNotes_;  // of the last call of Note, with the day
};

}
