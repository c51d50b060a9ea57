#include "organizer/ui/notepad/NotepadFeature.h"

#include <QApplication>
#include <QCheckBox>
#include <algorithm>

#include "core/Log.h"
#include "organizer/TaskLists.h"
#include "organizer/pads/PadBackup.h"
#include "organizer/ui/notepad/TextNames.h"
#include "store/config/Settings.h"
#include "store/folders/PurgeGuard.h"
#include "ui/base/Desktop.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/GlobalHotKeys.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/RunInBackground.h"

namespace mailer::organizer {

// The notepad's section of the preferences.
class NotepadFeature::Options final : public PreferenceSection {
public:
    explicit Options(NotepadFeature& feature) : feature_(feature) {}

    QWidget* Widget() override {
        static constexpr PageRow kRows[] = {
            rows::Heading("lNotepad", NamedText::PadNotepad),
            rows::Plain(PageRow::Check, "cbShowInTaskBar", NamedText::PadShowInTaskbar),
            rows::Plain(PageRow::Check, "cbAlwaysOnTop", NamedText::PadAlwaysOnTop)};
        auto* page = new SettingsPage("Notepad", kRows, feature_.services_.secrets);
        const PadSettings settings = Read();
        taskbar_ = &page->Get<QCheckBox>("cbShowInTaskBar");
        onTop_ = &page->Get<QCheckBox>("cbAlwaysOnTop");
        taskbar_->setChecked(settings.showsInTaskbar);
        onTop_->setChecked(settings.staysOnTop);
        page->SetShown("cbAlwaysOnTop", WindowsMayChoosePlace());
        shown_ = {settings.showsInTaskbar, settings.staysOnTop};
        return page;
    }

    Status Commit(TDataContainer&) override {
        if (!taskbar_ || shown_ == std::pair(taskbar_->isChecked(), onTop_->isChecked())) return {};
        if (feature_.window_)
            return feature_.window_->ApplySmartPadOptions(taskbar_->isChecked(), onTop_->isChecked());
        PadSettings settings = Read();
        settings.showsInTaskbar = taskbar_->isChecked();
        settings.staysOnTop = onTop_->isChecked();
        return settings.Store();
    }

private:
    PadSettings Read() const { return {feature_.services_.files, feature_.services_.dataFolder}; }

    NotepadFeature& feature_;
    QCheckBox *taskbar_ = nullptr, *onTop_ = nullptr;
    std::pair<bool, bool> shown_; // the two boxes when the page was built
};

const Command<NotepadFeature> NotepadFeature::kCommands[] = {{"SmartPad"_id, &NotepadFeature::Toggle},
                                                             {"Scheduler"_id, &NotepadFeature::Toggle}};

NotepadFeature::NotepadFeature(Services& services)
    : services_(services),
      context_(services.interfaces.Get<OrganizerContext>()),
      runner_(*this, services.window.ListCommands(), kCommands) {
    if (auto* keys = services.interfaces.Find<GlobalHotKeys>())
        keys->SetHandler(HotKeyCommand::Notepad, [this] { ToggleSmartPad(TSmartJox::Page::Notepad); });
    if (auto* preferences = services.interfaces.Find<Preferences>())
        offers_.push_back(preferences->AddSection(PreferencePage::Organizer,
                                                  [this] { return std::make_unique<Options>(*this); }));
    const auto save = [this]() -> Result<std::vector<BackupEntry>> {
        PrepareExit(false);
        PadSettings settings(services_.files, services_.dataFolder);
        return SavePads(settings);
    };
    const auto restore = [this](const BackupEntry& entry) -> Status {
        if (window_ && window_->isVisible() && !window_->SaveAndClose())
            return Error(ErrorKind::Busy, GetLng(NamedText::PadStillOpen));
        PadSettings settings(services_.files, services_.dataFolder);
        return RestorePad(settings, services_.files, entry);
    };
    if (auto* sources = services.interfaces.Find<BackupSources>())
        offers_.push_back(sources->Add(
            {.save = save, .accepts = IsPadEntry, .acceptsFromAnybody = true, .restore = restore}));
}

NotepadFeature::~NotepadFeature() {
    if (auto* keys = services_.interfaces.Find<GlobalHotKeys>()) keys->SetHandler(HotKeyCommand::Notepad, {});
    delete window_;
}

bool NotepadFeature::PrepareExit(bool mayAsk) {
    return !window_ || !window_->isVisible() || window_->PrepareToClose(mayAsk);
}

void NotepadFeature::Toggle(TProperty& command) {
    ToggleSmartPad(command.Id() == "Scheduler"_id ? TSmartJox::Page::Scheduler : TSmartJox::Page::Notepad);
}

void NotepadFeature::ToggleSmartPad(TSmartJox::Page page) {
    // A tool window also counts as active while the main window is.
    if (window_ && window_ == QApplication::activeWindow()) {
        window_->SaveAndClose();
        return;
    }
    // A window that has been closed is about to delete itself.
    if (!window_ || !window_->isVisible()) window_ = new TSmartJox(context_);
    window_->Present(page);
    if (!std::exchange(hasPurged_, true)) PurgeAndBackupEvents();
}

void NotepadFeature::PurgeAndBackupEvents() {
    const bool purges = services_.settings.Get<"PurgeCompletedEvents">() && !IsClockFarAhead(services_.store);
    EventTime since = context_.Now() -
                      std::chrono::days(std::max(0, services_.settings.Get<"PurgeCompletedEventsAfter">()));
    // If the clock is only weeks ahead, what has seemingly been completed since the last run is still to
    // come.
    if (const auto ended = FindEndOfLastRun(services_.store)) since = std::min(since, ToEventTime(*ended));
    const auto work = [&events = context_.events, purges, since, week = context_.week] {
        return events.PurgeAndBackupEvents(
            [&](const TTimeTemplate& event) { return purges && IsCompleted(event, since, week); });
    };
    RunInBackground(services_.executor, &services_.window.Widget(), work, [](const Status& done) {
        if (!done) TellUser(done.error().text);
    });
}

}
