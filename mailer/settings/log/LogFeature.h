#pragma once

#include <QPointer>
#include <memory>

#include "ui/controls/CommandTable.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer {

class TLogForm;

// Owns the one log viewer, and the command that opens it.
class LogFeature final : public Feature, private AccountLogViewer {
public:
    explicit LogFeature(Services& services);
    ~LogFeature() override;

private:
    void ShowLogViewer(TUser& account, QWidget* owner) override;
    bool IsLogViewerVisible() const override;
    void HideLogViewer() override;

    void ViewLog(TProperty&);
    bool HasAccount(NameId) const;
    void UpdateCommands();
    static const Command<LogFeature> kCommands[];

    Services& services_;
    QPointer<TLogForm> window_; // It deletes itself when it is closed.
    std::unique_ptr<CommandRunner<LogFeature>> runner_;
    Interfaces::Offer offer_;
    EventWatcher stateWatcher_, removalWatcher_;
};

}
