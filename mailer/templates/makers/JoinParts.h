#pragma once

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "message/rfc822/Message.h"
#include "store/actions/ArrivalHook.h"
#include "templates/TemplateHelp.h"

// Joins the parts of messages that were split for sending (message/partial).
namespace mailer::templates {

// Checks a joined message, because a virus may be spread over several parts. Any thread may call.
class JoinedMessageScanner {
public:
    // The numbers are stored.
    enum class Action { Cure = 0, DeleteParts = 1, ForwardToSelf = 2, Delete = 3, Quarantine = 4 };
    struct Infection {
        std::string report;
        Action action = Action::Quarantine;
        bool alertsSender = false; // the sender of a virus is usually forged
        bool isUnchecked = false;  // The check failed. The message is stored with the report as its memo.
    };

    virtual ~JoinedMessageScanner() = default;
    // Returns nothing for a clean message, and when joined messages are not to be checked.
    virtual std::optional<Infection> Check(const TRFCMessage& message) = 0;
    // Writes a clean copy, with the infected parts cured or deleted. An error puts the message in quarantine.
    virtual Status Cure(const TRFCMessage& message, Action action, OutputStream& output) = 0;
};

// Joins every complete set of parts in a folder and returns the numbers of the new messages. Parts are
// deleted only after the joined message is stored; those of an infected message are marked so that they are
// handled once. Failures go to the account's log and leave the parts as they are. Not for the main thread.
std::vector<MessageNumber> JoinPartialMessages(const Ref<FolderHandle>& folder, const TemplateHelp& help,
                                               std::stop_token stop = {});

// Has arriving parts joined in the folder where the sorting office left them. `help` must outlive all
// sessions.
void RegisterJoining(ArrivalHooks& hooks, const TemplateHelp& help);

}
