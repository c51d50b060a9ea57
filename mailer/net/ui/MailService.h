#pragma once

#include <map>
#include <memory>
#include <string_view>

#include "net/transfer/MailRounds.h"
#include "net/ui/WakingTimer.h"
#include "store/sounds/Sounds.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

class ServerQuestions;
class TransferCommands;

// The feature that fetches and sends mail: the transfer engine, its commands and switches, and the timer for
// periodic checks. Other features find it through Services::interfaces.
class MailService final : public Feature {
public:
    explicit MailService(Services& services);
    ~MailService() override;

    const TransferContext& Context() const { return *context_; }
    MailRounds& Rounds() { return rounds_; }
    MailTransfer& Transfer() { return transfer_; }
    MailCheckers& Checkers() { return checkers_; }
    ServerQuestions& Questions() { return *questions_; }
    EventSounds& Sounds() { return sounds_; }
    // Features set its callbacks at start-up, before any job runs.
    TransferContext& Context() { return *context_; }
    // Call it at start-up. The rules must outlive all jobs.
    void SetRules(TransferRules& rules) { context_->rules = &rules; }

    // Starts the checks at start-up and the periodic ones.
    void Begin() override;
    // Handles "/CHECKALL", "/SENDALL", "/CHECK names" and "/SEND names".
    bool RunSwitch(std::string_view line) override;
    // Stops or resumes the periodic checks, which would keep a pending exit waiting.
    void SuspendPeriodicChecks(bool suspended);
    // Returns the number of messages received since the program started.
    int ReceivedCount() const { return received_; }

private:
    void SetTimer();
    void NewMail(const std::map<Ref<FolderHandle>, int>& newMail);

    MailStore& store_;
    const std::shared_ptr<ServerQuestions> questions_;
    const std::unique_ptr<TransferContext> context_;
    MailCheckers checkers_;
    MailTransfer transfer_;
    MailRounds rounds_;
    EventSounds sounds_;
    WakingTimer due_;
    int received_ = 0;
    bool isSuspended_ = false;
    std::unique_ptr<TransferCommands> commands_;
    Interfaces::Offer offer_, soundsOffer_, networkOffer_;
    std::shared_ptr<void> backup_, section_;
    EventWatcher watcher_, removalWatcher_;
};

}
