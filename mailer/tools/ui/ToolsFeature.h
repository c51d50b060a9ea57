#pragma once

#include <QPointer>
#include <QWidget>

#include "tools/VirtualHolder.h"
#include "tools/ui/finder/FinderWindows.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/FolderWindows.h"
#include "ui/shell/Services.h"
#include "ui/shell/VirtualFolderWindows.h"

namespace mailer::tools {

// The message finder, virtual folders and the folder tools. It provides FolderWindows and
// VirtualFolderWindows, and starts after the message lists.
class ToolsFeature final : public Feature, public FolderWindows, public VirtualFolderWindows {
public:
    explicit ToolsFeature(Services& services);
    ~ToolsFeature() override;

    void Begin() override { virtualFolders_.FollowAll(); }
    bool PrepareExit(bool mayAsk) override { return finders_.StopSearches(mayAsk); }
    void StopThreads() override;

    TMailFolder* CreateFolder(QWidget* owner, TMailFolder& parent, FolderKind kind) override;
    void Refilter(QWidget* owner, const std::vector<TMailFolder*>& folders, const RuleSets& sets) override;
    void ExtractAttachments(QWidget* owner, std::vector<MessageId> messages, bool showOptions) override;
    TMailFolder* CreateCommonVirtualFolder(QWidget* owner, const Proposal& proposal) override;
    bool EditVirtualFolder(QWidget* owner, TMailFolder& folder) override;

private:
    class ListCommands;

    ServerSearch MakeServerSearch() const;
    void SaveSearch(QWidget& owner, const TFindMsgParams& params, const std::vector<TMailFolder*>& folders);
    void Edit(TProperty&);
    void Maintain(TProperty&);
    void OfferRepair(const std::filesystem::path& dataFile, const std::string& report);
    void RunFolderAction(TProperty& action);
    bool HasFolder(NameId) const;
    bool CanEdit(NameId) const;
    static const Command<ToolsFeature> kCommands[];

    Services& services_;
    VirtualFolderLists virtualFolders_;
    FinderWindows finders_;
    CommandRunner<ToolsFeature> runner_;
    std::unique_ptr<ListCommands> mainList_;
    std::vector<QPointer<QWidget>> extractors_;
    std::vector<EventWatcher> watchers_;
    std::vector<Interfaces::Offer> offers_;
};

}
