#pragma once

#include <QPointer>
#include <map>
#include <memory>
#include <vector>

#include "core/base/Streams.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Interfaces.h"
#include "ui/shell/ServerLinks.h"
#include "ui/shell/Services.h"

namespace mailer {

class DispatchRound;
class TFetchMgr;
class TTmpMailFolder;

// The commands that start the mail dispatcher, and its windows. It needs MailService.
class DispatcherFeature final : public Feature, public ServerLinks {
public:
    explicit DispatcherFeature(Services& services);
    ~DispatcherFeature() override;

    bool OpenServerLink(std::string_view url, QWidget* owner) override;

private:
    void StartDispatch(const std::shared_ptr<DispatchRound>& round);
    void UseMessage(TUser& account, std::shared_ptr<ByteFile> raw, NameId action);

    void Dispatch(TProperty& command);
    bool HasPop3Account(NameId) const;
    void UpdateCommands();
    static const Command<DispatcherFeature> kCommands[];

    Services& services_;
    std::vector<QPointer<TFetchMgr>> windows_;
    // These hold the messages that were fetched for viewing, by account number. Their windows may outlive the
    // dispatcher.
    std::map<std::uint32_t, std::shared_ptr<TTmpMailFolder>> viewed_;
    std::unique_ptr<CommandRunner<DispatcherFeature>> runner_;
    EventWatcher stateWatcher_, removalWatcher_;
    Interfaces::Offer offer_;
};

}
