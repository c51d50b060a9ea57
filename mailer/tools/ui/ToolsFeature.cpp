#include "tools/ui/ToolsFeature.h"

#include <QApplication>
#include <algorithm>

#include "core/Log.h"
#include "core/UserPrompts.h"
#include "core/platform/RequestQueue.h"
#include "imap/folders/ImapService.h"
#include "imap/folders/ServerSearch.h"
#include "store/folders/FolderIdList.h"
#include "store/msgbase/DamageReport.h"
#include "tools/ui/TextNames.h"
#include "tools/ui/ToolDialogs.h"
#include "tools/ui/properties/FolderEditor.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/CommandFolder.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"
#include "ui/shell/UserRights.h"

namespace mailer::tools {

// The commands of one window's message list.
class ToolsFeature::ListCommands {
public:
    ListCommands(ToolsFeature& feature, QWidget& window, Selection& selection, TPropertyCollection& commands)
        : feature_(feature),
          window_(window),
          selection_(selection),
          runner_(*this, commands, kCommands),
          watcher_(selection.stateChanged.Watch([this] { runner_.UpdateEnabled(); })) {
        runner_.UpdateEnabled();
    }

private:
    bool HasMessage(NameId) const { return static_cast<bool>(selection_.FocusedMessage()); }
    void Search(TProperty&) { feature_.finders_.ShowMessageFinder(selection_.Folder()); }
    void FindReply(TProperty&) {
        FindReplyOrRepliedMessage(feature_.services_, window_, selection_.FocusedMessage());
    }
    void TestFilters(TProperty&) {
        const MessageId focused = selection_.FocusedMessage();
        TMailFolder* folder = selection_.Folder()
                                  ? selection_.Folder()
                                  : feature_.services_.store.FindFolderByNumber(focused.folder);
        if (!folder || !focused) return;
        const std::uint32_t number = folder->Number();
        const std::vector<MessageId> selected =
            selection_.MessageCount() > 1 ? selection_.AwaitMessages() : std::vector{focused};
        folder = feature_.services_.store.FindFolderByNumber(number); // The selection may have taken a while.
        if (!folder || selected.empty()) return;
        RunRefilterDialog(feature_.services_, &window_,
                          {.folders = {folder}, .selected = selected, .isTest = true});
    }

    static constexpr Command<ListCommands> kCommands[] = {
        {"FindReply"_id, &ListCommands::FindReply, &ListCommands::HasMessage},
        {"MsgSearch"_id, &ListCommands::Search},
        {"TestFilters"_id, &ListCommands::TestFilters, &ListCommands::HasMessage},
    };

    ToolsFeature& feature_;
    QWidget& window_;
    Selection& selection_;
    CommandRunner<ListCommands> runner_;
    EventWatcher watcher_;
};

const Command<ToolsFeature> ToolsFeature::kCommands[] = {
    {"FolderAction"_id, &ToolsFeature::RunFolderAction},
    {"FolderEditAction"_id, &ToolsFeature::Edit, &ToolsFeature::CanEdit},
    {"FolderManage"_id, &ToolsFeature::Maintain},
};

ToolsFeature::ToolsFeature(Services& services)
    : services_(services),
      virtualFolders_(services.interfaces.Get<msglist::TMLHolders>(),
                      services.interfaces.Get<filters::SourceContext>(), services.jobs, services.actions,
                      MakeServerSearch()),
      finders_(services, MakeServerSearch(), std::bind_front(&ToolsFeature::SaveSearch, this)),
      runner_(*this, services.window.Commands(), kCommands),
      mainList_(new ListCommands(*this, services.window.Widget(), services.selection,
                                 services.window.ListCommands())) {
    watchers_.push_back(services.selection.stateChanged.Watch([this] { runner_.UpdateEnabled(); }));
    watchers_.push_back(services.interfaces.Get<ListWindows>().opening.Watch([this](ListWindow& list) {
        list.attached.push_back(
            std::make_shared<ListCommands>(*this, list.widget, list.selection, list.listCommands));
    }));
    offers_ = {services.interfaces.Provide<FolderWindows>(*this),
               services.interfaces.Provide<VirtualFolderWindows>(*this)};
    runner_.UpdateEnabled();
    SetDamageReporter(
        [this, &queue = services.mainQueue](const std::filesystem::path& dataFile, std::string report) {
            queue.Post([this, dataFile, report = std::move(report)] { OfferRepair(dataFile, report); });
        });
}

ToolsFeature::~ToolsFeature() {
    SetDamageReporter({});
    virtualFolders_.SaveStates();
}

void ToolsFeature::StopThreads() {
    finders_.StopSearches(false);
    for (const QPointer<QWidget>& window : extractors_) delete window;
}

ServerSearch ToolsFeature::MakeServerSearch() const {
    const auto* imap = services_.interfaces.Find<imap::ImapService>();
    if (!imap) return {};
    return [imap, &clock = services_.clock, &context = services_.interfaces.Get<filters::SourceContext>()](
               FolderHandle& folder, const MessageQuery& query, const AnnounceStep& announce,
               std::stop_token stop) -> Result<ServerHits> {
        const auto place = imap->Locate(folder);
        if (!place) return ServerHits{};
        auto plan = imap::PrepareFolderSearch(
            *place.account, place.mirror,
            query.GetImapCriteria(std::chrono::floor<std::chrono::seconds>(clock.Now()), folder, context),
            query.GetNeededParts(), announce, stop);
        if (!plan) return plan.error();
        return ServerHits{std::move(plan->candidates), plan->isExact, plan->searchesSource};
    };
}

bool ToolsFeature::HasFolder(NameId) const {
    const TMailFolder* folder = CommandFolder(services_);
    return folder && !folder->IsRoot() && !folder->IsTemporary() && folder->Account().IsAccessible();
}

// The row of an account stands for its root folder. The account's dialog itself asks for the password.
bool ToolsFeature::CanEdit(NameId command) const {
    const TMailFolder* folder = CommandFolder(services_);
    if (folder && folder->IsRoot()) return !folder->Account().IsRoot();
    return HasFolder(command) && !IsRestricted(services_.interfaces, Restriction::Folders);
}

void ToolsFeature::Edit(TProperty& command) {
    if (!CanEdit(command.Id())) return;
    TMailFolder& folder = *CommandFolder(services_);
    QWidget* const owner = &services_.window.Widget();
    if (!folder.IsRoot())
        EditFolder(services_, owner, folder);
    else if (auto* accounts = services_.interfaces.Find<AccountEditor>())
        accounts->EditAccountProperties(folder.Account(), AccountEditor::Page::Last, owner);
}

void ToolsFeature::Maintain(TProperty&) { RunMaintenanceCentre(services_, &services_.window.Widget()); }

void ToolsFeature::OfferRepair(const std::filesystem::path& dataFile, const std::string& report) {
    const auto find = [&]() -> TMailFolder* {
        std::vector<const TUser*> accounts{&services_.store.Root()};
        for (const Ref<TUser>& account : services_.store.Accounts().All()) accounts.push_back(account.get());
        for (const TUser* account : accounts)
            for (TMailFolder* folder : services_.store.Folders(*account).All())
                if (folder->Handle()->AcceptsChanges(dataFile)) return folder;
        return nullptr;
    };
    const bool isRepairing = std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget* window) {
        return window->isVisible() && window->objectName() == "FolderMaintenancer";
    });
    if (isRepairing || !find()) return TellUser(report);
    const Prompt question{.text = GetLng(NamedText::MntRepairNow),
                          .buttons = Buttons::YesNo,
                          .icon = PromptIcon::Warning,
                          .preset = Answer::No,
                          .details = report};
    if (services_.prompts.Ask(question) != Answer::Yes) return;
    if (const TMailFolder* folder = find())
        OpenForFolderRepair(services_, &services_.window.Widget(), *folder);
}

void ToolsFeature::RunFolderAction(TProperty& action) {
    if (static_cast<NameId>(action.GetInt()) != "FolderRefilter"_id || !HasFolder(action.Id())) return;
    const Selection& selection = services_.selection;
    const bool isSelected = CommandFolder(services_) == selection.Folder();
    const bool hasMessages = isSelected && selection.MessageCount() > 0;
    const std::vector<MessageId> selected =
        hasMessages ? selection.AwaitMessages() : std::vector<MessageId>();
    if (selected.empty() && hasMessages) return; // The user has cancelled the wait for them.
    if (TMailFolder* folder = CommandFolder(services_))
        RunRefilterDialog(services_, &services_.window.Widget(), {.folders = {folder}, .selected = selected});
}

TMailFolder* ToolsFeature::CreateFolder(QWidget* owner, TMailFolder& parent, FolderKind kind) {
    return EditNewFolder(services_, owner, parent, {.isVirtual = kind == FolderKind::Virtual});
}

void ToolsFeature::Refilter(QWidget* owner, const std::vector<TMailFolder*>& folders, const RuleSets& sets) {
    RunRefilterDialog(services_, owner, {.folders = folders, .sets = sets});
}

void ToolsFeature::ExtractAttachments(QWidget* owner, std::vector<MessageId> messages, bool showOptions) {
    std::erase(extractors_, nullptr);
    extractors_.emplace_back(OpenAttachmentExtractor(services_, owner, std::move(messages), showOptions));
}

void ToolsFeature::SaveSearch(QWidget& owner, const TFindMsgParams& params,
                              const std::vector<TMailFolder*>& folders) {
    if (IsRestricted(services_.interfaces, Restriction::Folders)) return;
    TMailFolder* parent = services_.selection.Folder();
    if (!parent || !parent->Account().IsAccessible() || parent->IsTemporary())
        parent = &services_.store.Folders(services_.store.Root()).Root();
    // Without folders, the user chooses them now.
    const bool hasLocalFolders = folders.empty() || !std::ranges::all_of(folders, &TMailFolder::IsImap);
    const TMailFolder* made = EditNewFolder(services_, &owner, *parent,
                                            {.isVirtual = true,
                                             .condition = ConditionOfSearch(params, hasLocalFolders),
                                             .fastSearch = FastSearchOf(params),
                                             .sources = folders});
    if (made) services_.selection.SelectFolder(made);
}

TMailFolder* ToolsFeature::CreateCommonVirtualFolder(QWidget* owner, const Proposal& proposal) {
    MailStore& store = services_.store;
    const TFolderIDList list(store, proposal.folders);
    std::vector<TMailFolder*> sources =
        proposal.withSubfolders ? list.GetFoldersAndBelow(store) : list.GetFolders(store);
    if (list.empty()) {
        sources = store.Folders(store.Root()).All();
        for (const Ref<TUser>& account : store.Accounts().All())
            if (account->IsAccessible())
                std::ranges::copy(store.Folders(*account).All(), std::back_inserter(sources));
    }
    return EditNewFolder(
        services_, owner, store.Folders(store.Root()).Root(),
        {.isVirtual = true, .name = proposal.name, .condition = proposal.condition, .sources = sources});
}

bool ToolsFeature::EditVirtualFolder(QWidget* owner, TMailFolder& folder) {
    return EditFolder(services_, owner, folder);
}

}
