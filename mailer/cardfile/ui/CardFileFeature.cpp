/*
 * Registers the submission forms with the program's menus, preferences, backups and attachment
 * viewer, and runs submissions one at a time. A chosen menu item reaches ListCommands::Submit,
 * which adds a command to the feature's queue. The queue is worked off from the event loop, and
 * its front entry stays in place while it is served, which marks the queue as busy. The main
 * window gets its commands in the constructor, and list windows opened after Begin get theirs as
 * they open.
 */
#include "cardfile/ui/CardFileFeature.h"

#include <QTimer>

#include "cardfile/ListStore.h"
#include "cardfile/ui/FormImport.h"
#include "cardfile/ui/FormSupport.h"
#include "cardfile/ui/FormsPage.h"
#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "store/config/BackupSources.h"
#include "store/config/ConfigDB.h"
#include "ui/controls/CommandTable.h"
#include "ui/controls/GuiController.h"
#include "ui/definitions/PropertyManager.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"
#include "viewer/ViewerEnvironment.h"

namespace mailer::cardfile {

namespace {

// Shared by the dynamic items and the command that handles them: Items supplies storage ids, and
// Submit reads the chosen one back as the link.
constexpr NameId kQuery = "SubmitForm"_id;

bool IsCardFile(const TAttach& part) {
    // Experimental type names count as well: "application/x-cardfile" becomes
    // "application/cardfile". A part with some other type is still accepted if its name ends in
    // ".sbf".
    const std::string type = ReplaceAll(part.contentType, "/x-", "/");
    return type == "application/cardfile" || type == "text/cardfile" || EndsWithNoCase(part.fileName, ".sbf");
}

}

// The commands of one message list.
class CardFileFeature::ListCommands {
public:
    ListCommands(CardFileFeature& feature, QWidget& window, Selection& selection,
                 TPropertyCollection& commands)
        : feature_(feature), window_(window), selection_(selection), runner_(*this, commands, kCommands) {}

private:
    // The form is identified by its link, so the name stays empty. Account and focused message are
    // taken now, because the selection may change before the queue gets to this entry.
    void Submit(TProperty& choice) {
        feature_.QueueCardFileSubmission({.formName = {},
                                          .link = static_cast<std::uint32_t>(choice.GetInt()),
                                          .account = selection_.Account(),
                                          .context = selection_.FocusedMessage(),
                                          .owner = &window_});
    }

    void EditForms(TProperty&) {
        if (auto* preferences = feature_.services_.interfaces.Find<Preferences>())
            preferences->ExecuteGlobalPrefs(PreferencePage::SubmissionForms, &window_);
    }

    static constexpr Command<ListCommands> kCommands[] = {
        {"SubmitForm"_id, &ListCommands::Submit}, {"ActionEditSbmForms"_id, &ListCommands::EditForms}};

    CardFileFeature& feature_;
    QWidget& window_;
    Selection& selection_;
    CommandRunner<ListCommands> runner_;
};

CardFileFeature::CardFileFeature(Services& services)
    : services_(services),
      commands_(std::make_unique<ListCommands>(*this, services.window.Widget(), services.selection,
                                               services.window.ListCommands())),
      offer_(services.interfaces.Provide<FormSubmissions>(*this)) {
    services.controller.Manager().AddDynamicProvider(kQuery, this);
    // The page callback reads allowsDesign_ when it runs, so a switch handled after construction
    // still has an effect.
    if (auto* preferences = services.interfaces.Find<Preferences>())
        page_ = preferences->AddSection(PreferencePage::SubmissionForms,
                                        [this] { return MakeFormsPage(services_, allowsDesign_); });
    if (auto* sources = services.interfaces.Find<BackupSources>())
        backup_ = sources->Add(
            {.accepts = [](std::string_view name) { return EqualNoCase(name, DataFiles::ListData.plain); },
             .restore =
                 [&services](const BackupEntry& entry) {
                     return TListDataIO(services.files, services.dataFolder).ImportFile(entry.bytes);
                 }});
    if (auto* viewers = services.interfaces.Find<viewer::ViewerEnvironment>())
        viewers->attachments.AddOpener(
            [this](const viewer::AttachmentRequest& request, const Ref<TAttach>& part, const auto&) {
                if (!IsCardFile(*part)) return false;
                // The opener reports the part as handled and leaves the import to the event loop,
                // outside the viewer's call. The captured reference keeps the part alive until
                // then, and Qt drops the callback if this object is destroyed first.
                QTimer::singleShot(0, this, [this, part, owner = request.owner] {
                    const auto input = part->Open();
                    // A failure to open and a failure to read end in the same error, which is
                    // shown below. Reading is limited to TCardFile::kMaxBytes.
                    const Result<std::string> text =
                        input ? ReadAll(**input, TCardFile::kMaxBytes) : input.error();
                    text ? (void)ImportCardFile(services_, owner, *text) : ShowError(owner, text.error());
                });
                return true;
            });
}

// The manager was given a plain pointer to this object, so it has to be withdrawn here.
CardFileFeature::~CardFileFeature() { services_.controller.Manager().RemoveDynamicProvider(kQuery); }

void CardFileFeature::Begin() {
    if (auto* lists = services_.interfaces.Find<ListWindows>())
        listWatcher_ = lists->opening.Watch([this](ListWindow& window) {
            window.attached.push_back(
                std::make_shared<ListCommands>(*this, window.widget, window.selection, window.listCommands));
        });
}

bool CardFileFeature::RunSwitch(std::string_view line) {
    const bool isOurs = StartsWithNoCase(line, "/EDIT_SUBMISSION_FORMS");
    // The flag is only ever raised, so a later, unrelated switch does not take it back.
    allowsDesign_ |= isOurs;
    return isOurs;
}

std::vector<DynamicItem> CardFileFeature::Items(NameId) {
    std::vector<DynamicItem> items;
    for (const TCardFileLink* link : services_.config.All<TCardFileLink>())
        items.push_back({link->StorageId(), link->Get(TCardFileLink::kName)});
    return items;
}

void CardFileFeature::QueueCardFileSubmission(TSubmitCardFileCommand command) {
    queue_.push_back(std::move(command));
    // A size of 1 means that nothing was waiting or running. If a second command arrives while the
    // first one's dialog is open, the size is 2 and no further timer is started;
    // RunNextCardFileSubmission goes on to it afterwards.
    if (queue_.size() == 1) QTimer::singleShot(0, this, &CardFileFeature::RunNextCardFileSubmission);
}

void CardFileFeature::RunNextCardFileSubmission() {
    const TSubmitCardFileCommand command = queue_.front();
    QWidget* owner = command.owner ? command.owner.data() : &services_.window.Widget();
    const Status outcome = ShowCardFileSubmitter(services_, owner, command);
    // The callback receives success and failure alike; without one, just a failure is shown.
    if (command.done)
        command.done(outcome);
    else if (!outcome)
        ShowError(&services_.window.Widget(), outcome.error());
    // The entry is removed after the callback. A submission queued from within it therefore finds
    // the queue occupied and is started once, by the line below.
    queue_.pop_front();
    if (!queue_.empty()) QTimer::singleShot(0, this, &CardFileFeature::RunNextCardFileSubmission);
}

}
