#pragma once

#include <QObject>
#include <memory>
#include <optional>
#include <vector>

#include "plugins/Spam.h"
#include "plugins/antivirus/AntiVirus.h"
#include "plugins/mapi/Listener.h"
#include "plugins/ui/MapiDialogs.h"
#include "plugins/ui/ProgramWindows.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/MessageId.h"
#include "ui/shell/Notifier.h"

namespace mailer::plugins {

class PluginDraft;

// Loads the plug-ins and virus checkers in the background, connects them to mail, templates, rules and
// windows, and takes the requests of other programs. It provides AntiVirus, PluginList and the core bridge
// through Services::interfaces.
class PluginsFeature final : public QObject, public Feature {
public:
    explicit PluginsFeature(Services& services);
    ~PluginsFeature() override;

    void Begin() override;
    void StopThreads() override;

private:
    class ListCommands;
    static const Command<PluginsFeature> kCommands[];

    void InstallHooks();
    void AddPages();
    void Load();
    void Loaded();
    void Welcome(const Plugins& added);
    void NotifySelection();
    // Enables the commands for junk mail while a plug-in learns from them.
    void CheckLearners();

    void CheckFolders(TProperty&);
    bool HasCheckers(NameId) const { return !antiVirus_.GetCheckers().empty(); }

    Services& services_;
    templates::TemplateHelp& help_;
    Environment environment_;
    ProgramWindows windows_;
    PluginList plugins_;
    PluginEvents events_;
    const Held<kvx::IKVXCoreBridge> bridge_;
    AntiSpam antiSpam_;
    AntiVirus antiVirus_;
    MapiDialogs mapiDialogs_;
    mapi::MapiServer mapi_;
    std::optional<mapi::MapiListener> listener_;

    bool canLearn_ = false;
    Notifier<> pluginsChanged_;
    CommandRunner<PluginsFeature> runner_;
    std::unique_ptr<ListCommands> mainList_;
    std::weak_ptr<PluginDraft> draft_;
    bool hasBegun_ = false, isLoaded_ = false;
    std::uint32_t shownAccount_ = 0, shownFolder_ = 0; // as plug-ins were last told
    MessageId shownMessage_;
    std::stop_source stop_;
    std::vector<std::shared_ptr<void>> offers_;
    std::vector<EventWatcher> watchers_;
    platform::Thread loader_;
};

}
