#pragma once

#include <memory>
#include <span>
#include <string>

#include "filters/run/RunContext.h"

namespace mailer::templates {
class TMsgAutoMaker;
}

namespace mailer::filters {

// The mail that one rule sends because of one message: answers, confirmations, forwards, redirections and new
// messages.
//
// A message may be filtered several times: it may arrive again, a run may be repeated after a crash, or the
// user may have the folder filtered every day. Unless the user wants it, nobody gets the same mail twice;
// SentByRules has the notes of what was sent.
class RuleMail {
public:
    // All arguments must outlive this object. The content of the message must be readable.
    RuleMail(RunContext& context, TBaseMsgSource& message, const TMessageFilter& rule, RunCause cause);

    // Performs an action that has MailSettings. Succeeds also if the mail may not be sent or was sent before,
    // and writes that to the account's log. The error is of kind Cancelled if the whole run is to end.
    Status Send(ActionType type, const MailSettings& mail, SendMode sendMode);

private:
    // Returns whether the message may get an automatic answer, and logs if not.
    bool MayAnswer() const;
    bool IsOldOrAnswered() const;
    std::chrono::sys_seconds ArrivalTime() const;
    // Returns whether an earlier check of the account must have fetched the message.
    bool WasThereBefore() const;
    // Returns null if the rule confirms the reading, and the message doesn't ask for that or the user would
    // have to be asked. This is logged.
    std::shared_ptr<templates::TMsgAutoMaker> CreateMaker(ActionType type, const MailSettings& mail,
                                                          std::shared_ptr<TMessageMakerSource> source) const;
    // Returns the accounts, other than that of the rules, whose notes of sent mail count.
    SentByRules::Accounts FindOtherNotes() const;
    // Removes the recipients to whom the rules may not send this mail, and notes the others. Returns false if
    // that leaves none.
    Result<bool> ChooseRecipients(ActionType type, std::span<TRFCAddressList> recipients,
                                  const std::string& mailId);
    void Log(std::string text) const {
        LogForRules(message_.Account(), LogLevel::Information, std::move(text));
    }

    RunContext& context_;
    const RuleServices& services_;
    TBaseMsgSource& message_;
    const TMessageFilter& rule_;
    const RunCause cause_;
};

}
