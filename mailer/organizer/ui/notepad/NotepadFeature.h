#pragma once

#include <QPointer>
#include <memory>
#include <vector>

#include "organizer/ui/notepad/SmartJox.h"
#include "ui/shell/Feature.h"

namespace mailer::organizer {

// Opens the notepad for its commands and its hot key. It starts after SchedulerFeature and the hot keys.
class NotepadFeature final : public Feature {
public:
    explicit NotepadFeature(Services& services);
    ~NotepadFeature() override;

    bool PrepareExit(bool mayAsk) override;
    void StopThreads() override { delete window_; }

    // Closes the notepad if it is the active window, and otherwise shows it at this page.
    void ToggleSmartPad(TSmartJox::Page page);

private:
    class Options;
    static const Command<NotepadFeature> kCommands[];

    void Toggle(TProperty& command);
    void PurgeAndBackupEvents();

    Services& services_;
    OrganizerContext& context_;
    QPointer<TSmartJox> window_;
    bool hasPurged_ = false;
    CommandRunner<NotepadFeature> runner_;
    std::vector<std::shared_ptr<void>> offers_;
};

}
