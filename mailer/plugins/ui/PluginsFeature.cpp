/*
 * Connects the plug-ins and virus checkers to the rest of the program and follows them from
 * loading to unloading. The constructor installs the hooks and pages, closes the gates and starts
 * a thread that loads the libraries, while the window goes on without waiting. Start-up is
 * complete when both Begin and the load are done, in either order; plug-ins are then told of the
 * window, and later of changes in the selection. StopThreads must run before destruction, which
 * takes back hooks and unloads the plug-ins while their bridge still exists.
 */
#include "plugins/ui/PluginsFeature.h"

#include <QCoreApplication>
#include <algorithm>

#include "core/DataFiles.h"
#include "core/Texts.h"
#include "core/startup/StartOptions.h"
#include "editor/draft/Assembly.h"
#include "net/ui/MailService.h"
#include "plugins/Macros.h"
#include "plugins/TextNames.h"
#include "plugins/antivirus/TextNames.h"
#include "plugins/ui/FolderVirusCheck.h"
#include "plugins/ui/Pages.h"
#include "plugins/ui/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/controls/PresentCaptions.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/RunInBackground.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"
#include "viewer/attachments/AttachmentActions.h"

namespace mailer::plugins {

// The commands of one window's message list.
class PluginsFeature::ListCommands {
public:
    // The first Update runs at the end, when the runner, captions and watchers exist. For the main
    // window this happens inside the feature's own constructor, so the feature's members used here
    // must be declared before `mainList_`.
    ListCommands(PluginsFeature& feature, QWidget& window, Selection& selection,
                 TPropertyCollection& commands)
        : feature_(feature),
          window_(window),
          selection_(selection),
          runner_(*this, commands, kCommands),
          captions_(commands),
          watchers_{selection.stateChanged.Watch([this] { runner_.UpdateEnabled(); }),
                    feature.pluginsChanged_.Watch([this] { Update(); })} {
        Update();
    }

private:
    // While no plug-in learns, the command is disabled through CanMark and also carries a text
    // that says why.
    void Update() {
        captions_.Set("MarkSpam"_id, {},
                      feature_.canLearn_ ? std::string() : GetLng(NamedText::NoLearningPlugins));
        runner_.UpdateEnabled();
    }
    // Junk may be moved, but a message file that was opened stays where it is.
    bool CanMark(NameId) const {
        // The folder of the focused message decides for the whole selection. If no folder is
        // found, that does not disable the command.
        const TMailFolder* folder =
            feature_.services_.store.FindFolderByNumber(selection_.FocusedMessage().folder);
        return feature_.canLearn_ && selection_.MessageCount() > 0 && !(folder && folder->IsTemporary());
    }

    void MarkSpam(TProperty& command) {
        std::vector<MessageRef> messages;
        const std::vector<MessageId> selected = selection_.AwaitMessages();
        if (selected.empty()) return; // The list may have been closed meanwhile, and this object with it.
        for (const MessageId message : selected) messages.push_back({message.folder, message.number});
        // Announced before the work starts, because learning may move the messages out of the
        // list.
        selection_.removalExpected.Notify(selected);
        // The task holds copies and references to the feature's members, not to this object, which
        // may go with its window while the task runs. One command serves both directions: a value
        // of 0 teaches that the messages are not spam, any other that they are.
        const auto feed = [&antiSpam = feature_.antiSpam_, messages, isSpam = command.GetInt() != 0,
                           stop = feature_.stop_.get_token()] {
            return antiSpam.FeedSpam(messages, isSpam, stop);
        };
        RunInBackground(feature_.services_.executor, &window_, feed, [window = &window_](const Status& fed) {
            if (!fed) ShowError(window, fed.error());
        });
    }

    static constexpr Command<ListCommands> kCommands[] = {
        {"MarkSpam"_id, &ListCommands::MarkSpam, &ListCommands::CanMark}};

    PluginsFeature& feature_;
    QWidget& window_;
    Selection& selection_;
    CommandRunner<ListCommands> runner_;
    PresentCaptions captions_;
    const std::vector<EventWatcher> watchers_;
};

// The constructor passes the length of this table as a literal 1, so a further row also needs that
// number raised.
const Command<PluginsFeature> PluginsFeature::kCommands[] = {
    {"FolderVirusCheck"_id, &PluginsFeature::CheckFolders, &PluginsFeature::HasCheckers}};

// Members are built in the order of the header, which must keep each one after those it receives:
// the bridge, for example, takes the environment, the plug-ins, the events and the windows.
PluginsFeature::PluginsFeature(Services& services)
    : services_(services),
      help_(services.interfaces.Get<templates::TemplateHelp>()),
      environment_(help_),
      windows_(services, environment_),
      plugins_(services.store.Context()),
      events_(environment_, plugins_),
      bridge_(MakePluginBridge(environment_, plugins_, events_, windows_)),
      antiSpam_(plugins_, help_),
      antiVirus_(help_),
      mapiDialogs_(services),
      mapi_(help_, mapiDialogs_),
      runner_(*this, services.window.Commands(), {kCommands, 1}),
      mainList_(new ListCommands(*this, services.window.Widget(), services.selection,
                                 services.window.ListCommands())) {
    // Each further list window gets its own commands, kept in the window's `attached` so that they
    // last as long as the list does.
    watchers_.push_back(services.interfaces.Get<ListWindows>().opening.Watch([this](ListWindow& list) {
        list.attached.push_back(
            std::make_shared<ListCommands>(*this, list.widget, list.selection, list.listCommands));
    }));
    offers_ = {services.interfaces.Provide(antiVirus_), services.interfaces.Provide(plugins_),
               services.interfaces.Provide(*bridge_.get())};
    runner_.UpdateEnabled();
    InstallHooks();
    AddPages();
    // The gates are closed before the thread starts, so that whoever waits at them, such as
    // PluginDraft, cannot pass before loading has begun. The thread comes last because Load uses
    // the members and hooks set up above.
    plugins_.gate.Close();
    antiVirus_.gate.Close();
    loader_ = platform::Thread("plug-ins", [this](std::stop_token) { Load(); });
}

// The template help and the rule services live outside this object, so their pointers into its
// members are cleared before those members go.
PluginsFeature::~PluginsFeature() {
    help_.expandPluginMacro = {};
    help_.virusScanner = nullptr;
    services_.interfaces.Get<filters::RuleServices>().plugins = nullptr;
    plugins_.Unload(); // They may use the bridge while they finish.
}

void PluginsFeature::InstallHooks() {
    MailService& mail = services_.interfaces.Get<MailService>();
    antiSpam_.playSound =
        antiVirus_.playSound = [&mail](std::string_view event) { mail.Sounds().Play(event); };
    antiVirus_.RegisterStoreHook(services_.actions.Arrivals());
    antiSpam_.RegisterStoreHook(services_.actions.Arrivals());
    mail.Context().checkForViruses = services_.interfaces.Get<editor::EditorHooks>().checkForViruses =
        std::bind_front(&AntiVirus::CheckOutgoing, &antiVirus_);
    // A file without an account is checked under the root of the store.
    services_.interfaces.Get<viewer::AttachmentActions>().virusCheck =
        [this](const std::filesystem::path& file, bool isOpening, const TUser* account) {
            return antiVirus_.CheckAttachment(file, isOpening, account ? *account : services_.store.Root());
        };
    help_.virusScanner = &antiVirus_;
    // The list is passed by reference, so a macro is looked up among the plug-ins present when it
    // is expanded, not those of now, when none are loaded.
    help_.expandPluginMacro = std::bind_front(ExpandPluginMacro, std::cref(plugins_));
    filters::RuleServices& rules = services_.interfaces.Get<filters::RuleServices>();
    rules.plugins = &events_;
    // The function in `rules` is looked up at each call, so it may be set after this one. While it
    // is empty, the path is returned unchanged.
    environment_.makeServerFolder = [&rules](const TUser& account, const std::string& path) {
        return rules.makeServerFolder ? rules.makeServerFolder(account, path, {}) : Result(path);
    };
}

void PluginsFeature::AddPages() {
    auto* preferences = services_.interfaces.Find<Preferences>();
    if (!preferences) return;
    offers_.push_back(preferences->AddSection(PreferencePage::AntiVirus, [this] {
        // OK may have added the first checker or removed the last, on which the folder check
        // command depends.
        return MakeAntiVirusPage(services_, antiVirus_, [this] { runner_.UpdateEnabled(); });
    }));
    for (const PreferencePage page : {PreferencePage::AntiSpam, PreferencePage::PlugIns})
        offers_.push_back(preferences->AddSection(page, [this, page] {
            // The first page to be made creates the draft and the second finds it here. The weak
            // pointer does not keep it alive, so once both pages are gone the next dialog starts
            // from a new copy.
            std::shared_ptr<PluginDraft> draft = draft_.lock();
            if (!draft)
                draft_ = draft =
                    MakePluginDraft(plugins_, std::bind_front(&PluginsFeature::Welcome, this), [this] {
                        // This is called from the draft's destructor. Posting the work lets the
                        // destruction finish before toolbars are removed and the learning plug-ins
                        // are looked for again.
                        services_.mainQueue.Post([this] {
                            windows_.menus.RemoveOrphans();
                            CheckLearners();
                        });
                    });
            return MakePluginPage(services_, draft, page);
        }));
}

// Runs on its own thread.
void PluginsFeature::Load() {
    const bool removesAll = services_.options.removeAllPlugins;
    // For a script this would count as a failure.
    if (removesAll && !services_.options.exitWhenIdle) TellUser(GetLng(Text::PreviousAttemptToLoadPlugins));
    antiVirus_.LoadAVSettings(removesAll);
    plugins_.LoadPlugins(bridge_.get(), removesAll);
    // Posted to the main queue so that the flags and commands are changed there and need no lock.
    // If Begin has already run, this calls Loaded; otherwise Begin finds `isLoaded_` set and does
    // so.
    services_.mainQueue.Post([this] {
        runner_.UpdateEnabled();
        CheckLearners();
        isLoaded_ = true;
        if (hasBegun_) Loaded();
    });
}

void PluginsFeature::Begin() {
    // Exchange returns the old value, so a second call ends here and neither restarts the listener
    // nor repeats Loaded.
    if (std::exchange(hasBegun_, true)) return;
    // A listener that cannot start is logged, and the program continues without it.
    if (const Status listens = listener_.emplace(mapi_).Listen(mapi::MapiSocketOf(services_.dataFolder));
        !listens)
        LogError("MAPIAuto", listens.error().text);
    if (isLoaded_) Loaded();
}

// The window does not wait for the plug-ins, so they are notified of its start afterwards.
void PluginsFeature::Loaded() {
    events_.NotifyPlugins(kvx::kMainWindowCreated);
    for (const auto& plugin : plugins_.GetPlugins()) plugin->MainWindowLoaded();
    events_.NotifyPlugins(kvx::kMainWindowShowing);
    events_.NotifyPlugins(kvx::kMainWindowShown);
    connect(qApp, &QCoreApplication::aboutToQuit, this,
            [this] { events_.NotifyPlugins(kvx::kMainWindowClosing); });
    // Plug-ins may change mail, which they must not do in the middle of the list's own update.
    const auto later = [this] {
        QMetaObject::invokeMethod(this, &PluginsFeature::NotifySelection, Qt::QueuedConnection);
    };
    // Watching starts after the window events, so plug-ins hear of no selection before
    // kMainWindowShown. The call below then reports the one that already exists.
    watchers_.push_back(services_.selection.folderChanged.Watch(later));
    watchers_.push_back(services_.selection.messagesChanged.Watch(later));
    NotifySelection();
}

void PluginsFeature::CheckLearners() {
    canLearn_ = std::ranges::any_of(plugins_.GetPlugins(),
                                    [](const auto& plugin) { return plugin->Has(TJoxPlugin::Learns); });
    pluginsChanged_.Notify();
}

// Plug-ins added in the preferences missed Loaded, so they get the bridge and the window call
// here. One that refuses the bridge does not get the call.
void PluginsFeature::Welcome(const Plugins& added) {
    for (const auto& plugin : added)
        if (plugin->SetBridge(bridge_.get())) plugin->MainWindowLoaded();
}

// Each value is stored before its event is sent, so a repeated call with the same selection sends
// nothing. No folder counts as 0, and so does the root: going from folder 5 of account 2 to the
// root of account 3 sends both the account and the folder event.
void PluginsFeature::NotifySelection() {
    const TMailFolder* folder = services_.selection.Folder();
    const std::uint32_t account = folder ? folder->Account().Number() : 0;
    const std::uint32_t number = folder && !folder->IsRoot() ? folder->Number() : 0;
    const MessageId message = services_.selection.FocusedMessage();
    if (std::exchange(shownAccount_, account) != account) events_.NotifyPlugins(kvx::kAccountChanged);
    if (std::exchange(shownFolder_, number) != number) events_.NotifyPlugins(kvx::kFolderChanged);
    if (std::exchange(shownMessage_, message) != message) events_.NotifyPlugins(kvx::kMessageChanged);
}

void PluginsFeature::CheckFolders(TProperty& command) {
    QWidget* owner = ActiveOwner() ? ActiveOwner() : &services_.window.Widget();
    // The checkers are looked up again when the command runs, and the user gets a message in place
    // of an empty check.
    if (!HasCheckers(command.Id())) return ShowMessage(owner, Lng(NamedText::NoCheckers));
    OpenFolderVirusCheck(services_, antiVirus_, owner);
}

// The stop request reaches the learning tasks through their token. Load does not take one, so Join
// waits until it returns; without that wait it could still use members that are being destroyed.
void PluginsFeature::StopThreads() {
    stop_.request_stop();
    listener_.reset();
    loader_.Join();
    events_.NotifyPlugins(kvx::kMainWindowClosing); // unless the end of the event loop has sent it
}

}
