/*
 * Two preference pages edit one PluginDraft, a copy of the plug-in list taken when the draft is
 * made. Adding, deleting or configuring a plug-in on either page changes the draft and fires its
 * `changed` event, which makes both pages redraw. The stored PluginList stays as it was until a
 * page's Commit passes the spam options and the draft's list to it. Both pages own the draft
 * jointly, so it ends with the last of them, releases its plug-ins and then calls `closed`.
 */
#include <QLayout>
#include <algorithm>

#include "core/Ascii.h"
#include "core/OneLine.h"
#include "plugins/antivirus/TextNames.h"
#include "plugins/ui/LibraryList.h"
#include "plugins/ui/Pages.h"
#include "plugins/ui/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/Confirm.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/Notifier.h"
#include "ui/shell/Services.h"

namespace mailer::plugins {

class PluginDraft {
public:
    // Members are initialised in the order of their declaration, so the wait for the gate comes
    // before the copy of the list. Declaring `plugins` above `isLoaded` would copy the list before
    // the wait.
    PluginDraft(PluginList& itsList, std::function<void(const Plugins&)> committed,
                std::function<void()> closed)
        : list(itsList),
          isLoaded(list.gate.Wait()),
          plugins(list.GetPlugins()),
          committed_(std::move(committed)),
          closed_(std::move(closed)) {}
    // The draft's own references go first, so that `closed_` runs when they no longer keep a
    // deleted plug-in loaded.
    ~PluginDraft() {
        plugins.clear();
        closed_();
    }

    PluginList& list;
    const bool isLoaded; // Otherwise the list is not complete, and must not be stored.
    Plugins plugins;
    // Set once a plug-in's setup has succeeded. The change is inside the plug-in object, so
    // comparing the two lists would not reveal it and Commit would skip the save.
    bool isConfigured = false;
    Notifier<> changed;

    // Each page calls it.
    Status Commit(const SpamOptions& options) {
        // The plug-in page passes the stored options unchanged, so for it only a different list or
        // a configured plug-in leads to a save.
        if (!isLoaded || (!isConfigured && options == list.GetOptions() && plugins == list.GetPlugins()))
            return {};
        // What is new is worked out before the save, against the list as it was. If the list holds
        // A and B and the draft holds B and C, `added` is just C.
        Plugins added = plugins;
        std::erase_if(added, [before = list.GetPlugins()](const auto& each) {
            return std::ranges::count(before, each) > 0;
        });
        const Status saved = list.SavePluginSettings(options, plugins);
        committed_(added);
        return saved;
    }

private:
    const std::function<void(const Plugins&)> committed_;
    const std::function<void()> closed_;
};

namespace {

// Each property ties a row of kSpamRows to a member of SpamOptions. A new option needs a property,
// an entry in kNumbers or kSwitches and a row; without the table entry its control is neither
// filled from the options nor written back.
constexpr Property<std::int32_t> kScoreType{1}, kDeleteScore{2}, kJunkScore{3};
constexpr Property<bool> kDeletes{4}, kMovesJunk{5}, kMarksRead{6}, kMovesMarked{7}, kCommonFolder{8};
constexpr std::pair<Property<std::int32_t>, Int SpamOptions::*> kNumbers[] = {
    {kScoreType, &SpamOptions::scoreType},
    {kDeleteScore, &SpamOptions::deleteScore},
    {kJunkScore, &SpamOptions::junkScore}};
constexpr std::pair<Property<bool>, bool SpamOptions::*> kSwitches[] = {
    {kDeletes, &SpamOptions::deletes},
    {kMovesJunk, &SpamOptions::movesJunk},
    {kMarksRead, &SpamOptions::markJunkRead},
    {kMovesMarked, &SpamOptions::markJunkToJunk},
    {kCommonFolder, &SpamOptions::globalJunkFolder}};

// The row "pnPlugins" is an empty place into which Widget puts the plug-in list. The three radio
// buttons share kScoreType and differ in the value that each stands for.
constexpr PageRow kSpamRows[] = {
    rows::Plain(PageRow::Custom, "pnPlugins"),
    rows::Heading("rgSpamScoreType", NamedText::SpamScoreType),
    rows::Radio("rbAverage", NamedText::SpamAverage, kScoreType, SpamOptions::Average),
    rows::SameLine(rows::Radio("rbMaximal", NamedText::SpamMaximal, kScoreType, SpamOptions::Maximum)),
    rows::SameLine(rows::Radio("rbMinimal", NamedText::SpamMinimal, kScoreType, SpamOptions::Minimum)),
    rows::Check("cbDeleteJunk", NamedText::SpamDelete, kDeletes),
    rows::Beside("cbDeleteJunk", rows::Number("eDelJunk", {}, kDeleteScore, {0, 99})),
    rows::Check("cbMoveJunk", NamedText::SpamMove, kMovesJunk),
    rows::Beside("cbMoveJunk", rows::Number("eMoveJunk", {}, kJunkScore, {0, 99})),
    rows::Under("cbMoveJunk", rows::Check("cbMarkJunkRead", NamedText::SpamMarkRead, kMarksRead)),
    rows::Check("cbMoveJunkToJunk", NamedText::SpamMoveMarked, kMovesMarked),
    rows::Check("cbGlobalJunk", NamedText::SpamCommonFolder, kCommonFolder),
};

// A plug-in with both abilities gets both names with a comma between them; one with neither adds
// no name.
std::string ScopeOf(const TJoxPlugin& plugin) {
    std::vector<std::string> scopes;
    if (plugin.Has(TJoxPlugin::ScoresSpam)) scopes.push_back(GetLng(Text::AntiSpam));
    if (plugin.Has(TJoxPlugin::HasMacros)) scopes.push_back(GetLng(Text::Macros));
    return Join(scopes, ", ");
}

// Either page. That for spam lists only the plug-ins that score, and has the options.
class PluginPage final : public PreferenceSection {
public:
    PluginPage(Services& services, std::shared_ptr<PluginDraft> draft, bool isSpam)
        : services_(services), draft_(std::move(draft)), isSpam_(isSpam) {}

    QWidget* Widget() override {
        list_ = MakeLibraryList(isSpam_ ? "lSpam" : "lvPlugIns", !isSpam_);
        // The actions below index `shown_` directly, so those that need a plug-in take this as
        // their condition. It must come first in the test for configuring, which itself reads the
        // row.
        const auto isRow = [this](int row) { return IsIndexOf(row, shown_); };
        list_->AddAction({isSpam_ ? "bAddSpam" : "bAddPlugin", NamedText::LibraryAdd, Qt::Key_Insert,
                          [this](int) { AddPlugins(); }});
        list_->AddAction({isSpam_ ? "bConfigSpam" : "bConfigPlugin", NamedText::LibraryConfigure,
                          Qt::Key_Return,
                          [this](int row) {
                              // With |= a setup that is cancelled later does not undo the mark of
                              // an earlier successful one, and Setup still runs when the mark is
                              // already set.
                              draft_->isConfigured |= shown_[row]->Setup();
                              draft_->changed.Notify();
                          },
                          [=, this](int row) { return isRow(row) && shown_[row]->NeedConfig(); }});
        list_->AddAction({isSpam_ ? "bDeleteSpam" : "bDelPlugin", NamedText::LibraryDelete, Qt::Key_Delete,
                          [this](int row) { Delete(shown_[row]); }, isRow});
        list_->AddAction({isSpam_ ? "bInfoSpam" : "bInfoPlugIn",
                          NamedText::LibraryInformation,
                          {},
                          [this](int row) { ShowInfo(*shown_[row]); },
                          isRow});
        // The redraw may be caused by the other page, so the current row is kept. With no current
        // row, -1 becomes 0.
        watcher_ = draft_->changed.Watch([this] { Show(std::max(list_->Current(), 0)); });
        Show(0);
        if (!draft_->isLoaded) ShowAsLoading(*list_);
        if (!isSpam_) return list_;
        options_ = new SettingsPage("tsAntispam", kSpamRows, services_.secrets);
        options_->Get<QWidget>("pnPlugins").layout()->addWidget(list_);
        // The number boxes have no caption of their own, so assistive software is given the text
        // of the check box beside each.
        options_->Get<QWidget>("eDelJunk").setAccessibleName(Lng(NamedText::SpamDelete));
        options_->Get<QWidget>("eMoveJunk").setAccessibleName(Lng(NamedText::SpamMove));
        // The draft holds no spam options; they come from the stored list and live in the controls
        // until Commit.
        options_->Fill(ValuesOf(draft_->list.GetOptions()));
        options_->setEnabled(draft_->isLoaded);
        return options_;
    }

    // The container of the dialog is not used, because these settings are stored through
    // PluginList. Starting from the stored options keeps any member that the tables do not name,
    // and gives the plug-in page, which has no controls for them, an unchanged set to pass on.
    Status Commit(TDataContainer&) override {
        SpamOptions options = draft_->list.GetOptions();
        TDataContainer values = ValuesOf(options);
        if (options_) options_->Store(values);
        for (const auto& [property, member] : kNumbers) options.*member = values.Get(property);
        for (const auto& [property, member] : kSwitches) options.*member = values.Get(property);
        return draft_->Commit(options);
    }

private:
    static TDataContainer ValuesOf(const SpamOptions& options) {
        TDataContainer values;
        for (const auto& [property, member] : kNumbers) values.Set(property, options.*member);
        for (const auto& [property, member] : kSwitches) values.Set(property, options.*member);
        return values;
    }

    // Rows are built from `shown_` in its order, one for each plug-in, so a row number is also an
    // index into `shown_`. Anything that changes the draft must lead here, or the actions would
    // reach the wrong plug-in.
    void Show(int selected) {
        shown_ = draft_->plugins;
        std::erase_if(shown_,
                      [this](const auto& plugin) { return isSpam_ && !plugin->Has(TJoxPlugin::ScoresSpam); });
        std::vector<LibraryRow> rows;
        for (const auto& plugin : shown_)
            rows.push_back({plugin->GetName(), plugin->GetVersion(), plugin->GetStatus(),
                            plugin->GetProblem(), plugin->GetPath(), ScopeOf(*plugin)});
        ShowLibraries(*list_, rows, selected);
    }

    void AddPlugins() {
        const TextId title = isSpam_ ? Text::AddAntiSpamPlugIn : Text::AddPlugIn;
        for (const auto& path :
             ChooseLibraries(list_, title, Text::VeloraPlugInsKVXKVX, services_.dataFolder)) {
            // A library must not be initialised twice.
            if (FindLoaded(draft_->plugins, path)) continue;
            // A plug-in deleted in this dialog is still loaded by the stored list until OK. Adding
            // it again takes up the same object, and Commit then does not count it as new.
            std::shared_ptr<TJoxPlugin> plugin = FindLoaded(draft_->list.GetPlugins(), path);
            if (!plugin && !(plugin = Load(path))) continue;
            // After Yes the plug-in joins the draft but appears on the other page, since Show
            // filters it out here. After No the remaining files are still handled.
            if (isSpam_ && !plugin->Has(TJoxPlugin::ScoresSpam) &&
                !AskToConfirm(list_, GetLng(Text::ThisPlugInDoesNot), Buttons::YesNo, Answer::No))
                continue;
            // No loaded plug-in of this path was found in the draft, so an entry that still has
            // the path is one that failed to load. It is replaced, not listed twice.
            std::erase_if(draft_->plugins, [&](const auto& other) { return other->GetPath() == path; });
            draft_->plugins.push_back(plugin);
            draft_->changed.Notify();
            Show(int(shown_.size()));
        }
    }

    std::shared_ptr<TJoxPlugin> Load(const std::filesystem::path& path) {
        const auto plugin = std::make_shared<TJoxPlugin>(path);
        ForgetCrash(services_.dataFolder, path);
        const Status loaded =
            LoadWatched(services_.dataFolder, path, [&] { return plugin->Load(std::nullopt); });
        // A plug-in that needs configuring is accepted only if its setup succeeds. If not, null is
        // returned without an error message; the message below is for a library that failed to
        // load or reports a bad status.
        if (loaded && plugin->GetStatus()) return !plugin->NeedConfig() || plugin->Setup() ? plugin : nullptr;
        ShowError(list_, Error(ErrorKind::Other, GetLng(Text::CouldNotInitialiseThePlug),
                               loaded ? path.string() : loaded.error().text));
        return nullptr;
    }

    // The pointer is taken by value, since the notification rebuilds `shown_`, where the caller
    // found it. Only the draft loses the plug-in, so leaving the dialog without OK keeps it.
    void Delete(std::shared_ptr<TJoxPlugin> plugin) {
        std::string version = plugin->GetVersion();
        if (version.empty()) version = GetLng(NamedText::UnknownCheckerVersion); // It could not be loaded.
        if (!AskToConfirm(list_,
                          FormatText(NamedText::PluginRemovalConfirmation, OnOneLine(plugin->GetName()),
                                     OnOneLine(version)),
                          Buttons::YesNo, Answer::No))
            return;
        std::erase(draft_->plugins, plugin);
        draft_->changed.Notify();
    }

    void ShowInfo(const TJoxPlugin& plugin) {
        const std::string text = plugin.GetInfo();
        // The plug-in has shown its information itself, so no window is opened.
        if (EqualNoCase(Trim(text), "<selfdisplay>")) return;
        // The text counts as HTML if its first "<" begins "<HTML" in any case: "Info <html>" does,
        // "a < b <html>" does not. The test for npos must come first, because substr would throw
        // on it.
        const std::size_t tag = text.find('<');
        ShowTextWindow(list_, Lng(Text::PlugInInformation), QString::fromStdString(text),
                       tag != text.npos && StartsWithNoCase(text.substr(tag), "<HTML"));
    }

    Services& services_;
    // Declared before `shown_` and `watcher_`, and so destroyed after them: when the last page
    // lets go of the draft, neither its rows nor its watcher are left.
    const std::shared_ptr<PluginDraft> draft_;
    const bool isSpam_;
    Plugins shown_;
    preferences::ItemList* list_ = nullptr;
    // Stays null on the plug-in page, by which Commit knows that there are no controls to read.
    SettingsPage* options_ = nullptr;
    EventWatcher watcher_;
};

}

std::shared_ptr<PluginDraft> MakePluginDraft(PluginList& plugins,
                                             std::function<void(const Plugins&)> committed,
                                             std::function<void()> closed) {
    return std::make_shared<PluginDraft>(plugins, std::move(committed), std::move(closed));
}

std::unique_ptr<PreferenceSection> MakePluginPage(Services& services, std::shared_ptr<PluginDraft> draft,
                                                  PreferencePage page) {
    return std::make_unique<PluginPage>(services, std::move(draft), page == PreferencePage::AntiSpam);
}

}
