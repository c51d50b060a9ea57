#pragma once

#include <QTimer>
#include <memory>
#include <string_view>

#include "net/transfer/MailRounds.h"
#include "store/sounds/Sounds.h"

namespace mailer {

class ServerQuestions;

// Mail that comes and goes in the running program: everything that fetching and sending needs, and the one
// timer by which accounts are checked by themselves. The connection centre is shut down before this goes.
class MailService {
public:
    MailService(MailStore& store, ConnectionCentre& centre, UserPrompts& prompts);
    ~MailService();
    MailService(const MailService&) = delete;

    MailRounds& Rounds() { return rounds_; }
    MailCheckers& Checkers() { return checkers_; }
    EventSounds& Sounds() { return sounds_; }

    // From now on accounts are checked by themselves, beginning with those that want it at once.
    void Begin();
    // "/CHECKALL", "/SENDALL", "/CHECK names" and "/SEND names", as a command line has them. False for
    // anything else.
    bool RunLine(std::string_view line);
    // Messages that have come in this run.
    int ReceivedCount() const { return received_; }

private:
    void SetTimer();
    void NewMail(std::uint32_t folder, int count);

    MailStore& store_;
    const std::shared_ptr<ServerQuestions> questions_;
    const std::unique_ptr<TransferContext> context_;
    MailCheckers checkers_;
    MailTransfer transfer_;
    MailRounds rounds_;
    EventSounds sounds_;
    QTimer due_;
    int received_ = 0;
    EventWatcher watcher_;
};

}
