/*
 * Lets the user choose folders and maintenance jobs, runs them one folder at a time and reports
 * totals. A single window serves manual runs, editing of a stored plan and scheduled runs; the
 * mode decides who supplies the folders, whether questions are asked and how the window closes.
 * Start() turns the choices into a queue of steps, and RunNextStep() takes one, hands it to the
 * job runner and is called again from its callback until Finish(). The updater carries progress
 * and the stop request between job and window, and a timer reads it to refresh the display.
 */
#include <QBoxLayout>
#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QStackedWidget>
#include <QTimer>
#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <set>

#include "core/CountText.h"
#include "core/LocalTime.h"
#include "core/OneLine.h"
#include "msglist/selector/FolderView.h"
#include "settings/preferences/PageSection.h"
#include "store/actions/FolderJobs.h"
#include "store/config/ConfigDB.h"
#include "store/folders/FolderIdList.h"
#include "tools/ui/CloseCountdown.h"
#include "tools/ui/TextNames.h"
#include "tools/ui/ToolDialogs.h"
#include "ui/base/Counts.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/TextMemo.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/RunningDialogs.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/RunInBackground.h"
#include "ui/shell/Services.h"

namespace mailer::tools {

namespace {

using namespace rows;

// The bits of TMiscOptions::kMaintenanceChoices.
enum : int { kCheck = 1, kDuplicates = 2, kPurge = 4, kCompact = 8 };
// Ties each check box to its bit, for reading and for writing the stored number: 5 means kCheck
// and kPurge.
constexpr std::pair<const char*, int> kChoices[] = {{"cbCheckIntegrity", kCheck},
                                                    {"cbKillDupes", kDuplicates},
                                                    {"cbPurge", kPurge},
                                                    {"cbCompress", kCompact}};

// Used in both directions, to fill the check boxes from a plan and to write them back, so an
// option added here is loaded and saved alike.
constexpr std::pair<const char*, bool MaintenancePlan::*> kPlanOptions[] = {
    {"cbCheckIntegrity", &MaintenancePlan::check},
    {"cbKillDupes", &MaintenancePlan::removeDuplicates},
    {"cbPurge", &MaintenancePlan::purge},
    {"cbCompress", &MaintenancePlan::compact},
    {"cbNoModality", &MaintenancePlan::isInBackground}};

// The names are the keys for the Get() and SetShown() calls below, so a renamed row must be
// renamed there too. The Custom row is an empty panel that receives the folder tree.
constexpr PageRow kSetup[] = {
    Heading("lFolders", NamedText::MntChooseFolders),
    Plain(PageRow::Custom, "pnFolders"),
    Button("bSelectAll", NamedText::MntSelectAll),
    SameLine(Button("bUnselectAll", NamedText::MntDeselectAll)),
    Heading("lActions", NamedText::MntActions),
    Plain(PageRow::Check, "cbCheckIntegrity", NamedText::MntCheck),
    Plain(PageRow::Check, "cbKillDupes", NamedText::MntDuplicates),
    Plain(PageRow::Check, "cbPurge", NamedText::MntPurge),
    Plain(PageRow::Check, "cbCompress", NamedText::MntCompact),
    Plain(PageRow::Check, "cbNoModality", NamedText::MntBackground),
};
constexpr PageRow kProcess[] = {
    Plain(PageRow::Custom, "pnProgress"),
    Heading("lTotals", NamedText::MntTotals),
    Plain(PageRow::Value, "lFoldersChecked", NamedText::MntFoldersChecked),
    Plain(PageRow::Value, "lDupes", NamedText::MntDuplicatesFound),
    Plain(PageRow::Value, "lPurged", NamedText::MntPurged),
    Plain(PageRow::Value, "lSaved", NamedText::MntSaved),
    Plain(PageRow::Value, "lDamaged", NamedText::MntDamaged),
    Plain(PageRow::Value, "lRecovered", NamedText::MntRecovered),
};

// Keeps the latest progress of the running job for the window's timer.
class TFolderMntUpdater final : public TTaskUpdater {
public:
    // A new maximum starts a new stage, so the position returns to zero. Maximum 200 followed by
    // two advances of 50 gives 100 of 200.
    void Notify(Progress what, std::int64_t value) override {
        if (what == Progress::Maximum) maximum = value, position = 0;
        if (what == Progress::Position) position = value;
        if (what == Progress::Advance) position += value;
    }
    void NotifyText(Progress what, std::string_view text) override {
        const std::lock_guard lock(mutex_);
        if (what == Progress::Text) text_ = text;
    }
    // Stopping is cooperative: the window only sets the flag, and the work ends when the job next
    // asks.
    bool CheckStop() override { return isStopped; }
    std::string GetText() {
        const std::lock_guard lock(mutex_);
        return text_;
    }

    // The two values are not updated as one unit, so a reader can meet a new maximum with the old
    // position. ShowProgress() limits the position to the maximum for that reason.
    std::atomic<std::int64_t> maximum = 0, position = 0;
    std::atomic<bool> isStopped = false;

private:
    std::mutex mutex_; // Guards text_.
    std::string text_;
};

class TFolderMaintenancer final : public QDialog {
public:
    TFolderMaintenancer(Services& services, QWidget* owner)
        : QDialog(owner),
          services_(services),
          options_(services.config.Single<TMiscOptions>()),
          setup_(new SettingsPage("Setup", kSetup, services.secrets)),
          process_(new SettingsPage("Process", kProcess, services.secrets)),
          tree_(new FolderView(services.store)) {
        setObjectName("FolderMaintenancer");
        setWindowTitle(Lng(NamedText::MntCaption));
        BuildSetupPage();
        BuildProcessPage();
        book_->addWidget(setup_);
        book_->addWidget(process_);
        auto* box = new QDialogButtonBox;
        // A button with ActionRole does not accept or reject the dialog by itself, so the given
        // action alone decides what a click does.
        const auto add = [&](const char* name, TextId caption, auto action) {
            QPushButton* button = box->addButton(Lng(caption), QDialogButtonBox::ActionRole);
            button->setObjectName(name);
            connect(button, &QPushButton::clicked, this, action);
            return button;
        };
        // The same button starts the work on the setup page and leads back to that page from the
        // results.
        start_ = add("bStart", NamedText::MntStart,
                     [this] { book_->currentWidget() == setup_ ? Start() : ShowSetup(); });
        stop_ = add("bStop", NamedText::MntStop, [this] { reject(); });
        close_ = add("bClose", NamedText::MntClose, [this] { reject(); });
        add("bHelp", NamedText::MntHelp, [this] { preferences::ShowHelp(services_); });
        auto* column = new QVBoxLayout(this);
        column->addWidget(book_);
        column->addWidget(box);
        connect(&timer_, &QTimer::timeout, this, &TFolderMaintenancer::ShowProgress);
        setup_->SetShown("cbNoModality", false);
        resize(640, 600);
    }

    // When WA_DeleteOnClose is set, exec() deletes the window before it returns, so no member may
    // be used after it.
    void Choose() {
        ShowSetup();
        exec();
    }

    // Only the given folder ends up checked, while the other job boxes keep their stored state. If
    // the tree cannot select the folder, nothing is checked and Start() reports that.
    void Repair(const TMailFolder& folder) {
        tree_->Nodes().SetCheckedTree(kNoNode, false);
        if (tree_->SelectFolder(folder)) tree_->Nodes().SetChecked(tree_->FindRow(folder.Number()), true);
        setup_->Get<QCheckBox>("cbCheckIntegrity").setChecked(true);
        Choose();
    }

    // Returns false and leaves the plan untouched when the user cancels.
    bool EditPlan(MaintenancePlan& plan) {
        mode_ = Mode::Edit;
        ShowPlan(plan);
        ShowSetup();
        setup_->SetShown("cbNoModality", true);
        stop_->hide();
        // ShowSetup() writes its own caption on this button, so the new one has to be set after
        // that call.
        start_->setText(Lng(Text::OkButton));
        close_->setText(Lng(Text::Cancel));
        if (!RunLocalDialog(*this)) return false;
        TFolderIDList folders;
        for (const TMailFolder* folder : tree_->CheckedFolders()) folders.Add(*folder);
        // The tree does not list the folders of locked accounts, so they are kept.
        for (const TMailFolder* folder :
             TFolderIDList(services_.store, plan.folders).GetFolders(services_.store))
            if (!tree_->FindRow(folder->Number())) folders.Add(*folder);
        plan.folders = folders.GetText(services_.store);
        for (const auto& [name, option] : kPlanOptions)
            plan.*option = setup_->Get<QCheckBox>(name).isChecked();
        return true;
    }

    // Returns while the work is still going on; the window deletes itself when it closes. The mode
    // has to be set before Start(), which uses it to decide whether duplicates are removed at once
    // or only counted.
    void RunPlan(const MaintenancePlan& plan) {
        mode_ = Mode::Scheduled;
        ShowPlan(plan);
        setAttribute(Qt::WA_DeleteOnClose);
        setAttribute(Qt::WA_ShowWithoutActivating, plan.isInBackground);
        setModal(!plan.isInBackground);
        start_->hide();
        // The folders come from the plan and not from the tree's check marks. If none is
        // accessible, the queue stays empty and the run goes straight to Finish().
        std::vector<TMailFolder*> folders =
            TFolderIDList(services_.store, plan.folders).GetFolders(services_.store);
        std::erase_if(folders, [](const TMailFolder* folder) { return !folder->Account().IsAccessible(); });
        show();
        Start(folders);
    }

    // A job or recount may still be running at this point. Both are told to stop, and the job's
    // callback finds its QPointer null.
    ~TFolderMaintenancer() override {
        if (updater_) updater_->isStopped = true;
        counting_.request_stop();
    }

    // While the work runs, this only stops it.
    void reject() override {
        // Stop, Escape and the title bar's close button all arrive here. The window stays open
        // until the running step returns and Finish() clears updater_; only the next call closes
        // it.
        if (updater_) {
            updater_->isStopped = true;
            return;
        }
        // Only a manual run remembers its choices, since in the other modes the boxes show those
        // of a plan. If storing fails, the error is shown and the window still closes.
        if (mode_ != Mode::Manual) return QDialog::reject();
        options_.Set(TMiscOptions::kMaintenanceChoices, Choices());
        if (const Status stored = services_.config.Write(options_); !stored) ShowError(this, stored.error());
        QDialog::reject();
    }

private:
    enum class Mode { Manual, Edit, Scheduled };
    // Holds the folder's number and not a pointer, because the folder can disappear before its
    // turn comes.
    struct Step {
        std::string_view job;
        std::uint32_t folder;
        bool onlyCounts = false;
    };
    struct Totals {
        // A set, because a folder that goes through several jobs must count once.
        std::set<std::uint32_t> folders;
        std::int64_t duplicates = 0, purged = 0, bytes = 0, damaged = 0, recovered = 0;
    };

    void BuildSetupPage() {
        tree_->setObjectName("xtFolders");
        tree_->SetOptions(tree_->Options() | xtoCheckChildren);
        for (const int column :
             {FolderColumn::Name, FolderColumn::OwnTotal, FolderColumn::Size, FolderColumn::Deleted})
            tree_->Columns().AddColumn(column);
        tree_->SetShowHeader(true);
        tree_->ShowTree(
            {.isListed = [](const TMailFolder& folder) { return folder.Account().IsAccessible(); },
             .hasCheckBox = [](const TMailFolder&) { return true; },
             .expandAsStored = true});
        tree_->Nodes().SetCheckedTree(kNoNode, true);
        setup_->Get<QWidget>("pnFolders").layout()->addWidget(tree_);
        for (const auto& [name, checks] : {std::pair("bSelectAll", true), {"bUnselectAll", false}})
            connect(&setup_->Get<QPushButton>(name), &QPushButton::clicked, this,
                    [this, checks] { tree_->Nodes().SetCheckedTree(kNoNode, checks); });
        // A stored 9 checks the boxes for kCheck (1) and kCompact (8) and clears the other two.
        for (const auto& [name, bit] : kChoices)
            setup_->Get<QCheckBox>(name).setChecked(options_.Get(TMiscOptions::kMaintenanceChoices) & bit);
        // Connected after the boxes have their first values, because start_ is still null here and
        // the handler uses it.
        connect(setup_, &SettingsPage::Changed, this, [this] { start_->setEnabled(Choices() != 0); });
    }

    void ShowPlan(const MaintenancePlan& plan) {
        tree_->Nodes().SetCheckedTree(kNoNode, false);
        for (const TMailFolder* folder :
             TFolderIDList(services_.store, plan.folders).GetFolders(services_.store))
            tree_->Nodes().SetChecked(tree_->FindRow(folder->Number()), true);
        for (const auto& [name, option] : kPlanOptions) setup_->Get<QCheckBox>(name).setChecked(plan.*option);
    }

    void BuildProcessPage() {
        QFont bold = font();
        bold.setBold(true);
        line_->setFont(bold);
        line_->setWordWrap(true);
        log_->setReadOnly(true);
        auto* report = new QLabel(Lng(NamedText::MntReport));
        report->setBuddy(log_);
        const std::pair<const char*, QWidget*> parts[] = {
            {"lCurProcess", line_},  {"pbCurProgress", current_}, {"lOverall", overallLabel_},
            {"pbOverall", overall_}, {"lReport", report},         {"eLog", log_}};
        for (const auto& [name, widget] : parts) {
            widget->setObjectName(name);
            process_->Get<QWidget>("pnProgress").layout()->addWidget(widget);
        }
    }

    // The inverse of the loop that sets the boxes: kCheck and kCompact together give 1 | 8 = 9.
    // The background option is not a job and has no bit, so it alone does not enable the start
    // button.
    int Choices() const {
        int choices = 0;
        for (const auto& [name, bit] : kChoices)
            if (setup_->Get<QCheckBox>(name).isChecked()) choices |= bit;
        return choices;
    }

    // Also the way back from the results, so the folder numbers are counted anew after a run has
    // changed them.
    void ShowSetup() {
        book_->setCurrentWidget(setup_);
        start_->setText(Lng(NamedText::MntStart));
        start_->setEnabled(Choices() != 0);
        start_->setDefault(true);
        stop_->setEnabled(false);
        std::vector<Ref<FolderHandle>> handles;
        // The tree is walked here, before the background work starts, so the worker needs only the
        // handles and never touches the widget.
        tree_->Nodes().ForEachNode([&](TreeNode node) {
            if (const TMailFolder* folder = tree_->FolderAt(node); folder && folder->Handle()->HasBase())
                handles.push_back(folder->Handle());
            return true;
        });
        // A folder that cannot be counted keeps its old numbers; the integrity check reports it.
        const auto count = [handles, stop = counting_.get_token()] {
            for (const Ref<FolderHandle>& handle : handles)
                if (!stop.stop_requested()) (void)handle->Recount();
        };
        RunInBackground(services_.executor, this, count, [this](const Status&) { tree_->Recalc(); });
    }

    // An empty selection is refused in Edit mode too, so a plan cannot be accepted without a
    // checked folder.
    void Start() {
        const std::vector<TMailFolder*> folders = tree_->CheckedFolders();
        if (folders.empty()) return ShowMessage(this, Lng(NamedText::MntNoFolders), PromptIcon::Error);
        mode_ == Mode::Edit ? accept() : Start(folders);
    }

    // Queues each job for all folders before the next job. With all four choices and folders A and
    // B there are six steps: check A, check B, undupe A, undupe B, then purge and compact A and B,
    // where the last two choices share one job.
    void Start(const std::vector<TMailFolder*>& folders) {
        const int choices = Choices();
        std::vector<std::string_view> jobs;
        if (choices & kCheck) jobs.push_back(FolderJob::kCheckIntegrity);
        if (choices & kDuplicates) jobs.push_back(FolderJob::kUndupe);
        if (choices & kPurge)
            jobs.push_back(choices & kCompact ? FolderJob::kPurgeCompress : FolderJob::kPurge);
        else if (choices & kCompact)
            jobs.push_back(FolderJob::kCompress);
        // An unattended run cannot ask questions.
        for (const std::string_view job : jobs)
            for (const TMailFolder* folder : folders)
                if (folder->HasMessageBase())
                    steps_.push_back(
                        {job, folder->Number(), job == FolderJob::kUndupe && mode_ == Mode::Manual});
        // A stopped run can leave counts behind, which must not lead to a question in this one.
        duplicates_.clear();

        totals_ = {};
        // Each run gets a new updater, so an earlier stop request does not carry over. From here
        // until Finish() a non-null pointer marks the work as running, which reject() relies on.
        updater_ = MakeRef<TFolderMntUpdater>();
        overall_->setRange(0, static_cast<int>(steps_.size()));
        overall_->setVisible(folders.size() > 1);
        overallLabel_->setVisible(folders.size() > 1);
        current_->show();
        for (const char* name : {"lDamaged", "lRecovered"}) process_->SetShown(name, choices & kCheck);
        log_->clear();
        book_->setCurrentWidget(process_);
        if (!testAttribute(Qt::WA_ShowWithoutActivating)) log_->setFocus();
        // Must come before RunNextStep(), which can reach Finish() within the same call and would
        // otherwise have its button states overwritten.
        SetRunning(true);
        RunNextStep();
    }

    void SetRunning(bool isRunning) {
        start_->setEnabled(!isRunning);
        close_->setEnabled(!isRunning);
        stop_->setEnabled(isRunning);
        (isRunning ? stop_ : close_)->setDefault(true);
        isRunning ? timer_.start(std::chrono::milliseconds(100)) : timer_.stop();
    }

    // Each folder is a run of its own, so that the report and the totals grow while the work goes on.
    void RunNextStep() {
        // The question about duplicates runs its own event loop, in which this window can be
        // destroyed, so no member may be used before the test below.
        const QPointer isOpen(this);
        for (;;) {
            // Asks when the last counting step is done and before the next job starts. With count
            // A, count B, purge A queued, the question comes once purge A is at the front, so
            // agreed removals still run ahead of the purge.
            if (!duplicates_.empty() && (steps_.empty() || !steps_.front().onlyCounts)) AskAboutDuplicates();
            if (!isOpen) return;
            if (steps_.empty() || updater_->isStopped) break;
            ShowProgress();
            const Step step = steps_.front();
            steps_.pop_front();
            TMailFolder* folder = services_.store.FindFolderByNumber(step.folder);
            // A folder that has vanished, or one for which no actions result, is passed over
            // without ending the run.
            if (!folder) continue;
            FolderJobSettings settings{.onlyCounts = step.onlyCounts};
            if (mode_ == Mode::Manual) settings.confirmPurge = AskBeforePurge(services_.prompts);
            auto actions = services_.jobs.CreateFolderActions(step.job, {folder}, false, settings);
            if (!actions || actions->empty()) continue;
            // One step runs at a time. Its callback adds up the result and calls this method
            // again, so the loop itself goes round only for skipped steps.
            services_.jobs.Run(
                std::move(*actions),
                [this, step, alive = QPointer(this)](const FolderJobResult& result) {
                    if (!alive) return;
                    Count(step, result);
                    RunNextStep();
                },
                updater_);
            return;
        }
        Finish();
    }

    // Removes the duplicates that were counted if the user agrees.
    void AskAboutDuplicates() {
        constexpr std::size_t kMaxLines = 12;
        // Emptied before asking, since RunNextStep() would otherwise put the same question again
        // after a refusal.
        const auto found = std::exchange(duplicates_, {});
        if (updater_->isStopped) return;
        std::vector<std::string> lines;
        std::int64_t total = 0;
        for (const auto& [number, count] : found) {
            total += count;
            if (const TMailFolder* folder = services_.store.FindFolderByNumber(number);
                folder && lines.size() < kMaxLines)
                lines.push_back(OnOneLine(folder->GetDisplayPath(), kMostPathBytes) + ": " +
                                FormatCount(static_cast<std::uint64_t>(count)));
        }
        // With 14 folders the list shows 12 lines and this mark, while the total covers all 14.
        if (found.size() > lines.size()) lines.push_back("…");
        const QPointer alive(this);
        const bool agreed =
            AskToConfirm(this, FormatText(NamedText::MntAskDuplicates, MessageCountText(total).toStdString()),
                         Buttons::OkCancel, Answer::Cancel, Join(lines, "\n"));
        if (!alive || !agreed) return;
        // Pushing to the front puts the removals before the remaining jobs, in reverse order:
        // folders 3 and 7 run as 7, then 3. These steps leave onlyCounts false, so they delete.
        for (const auto& [number, count] : found) steps_.push_front({FolderJob::kUndupe, number});
        // The bar shows the maximum less the steps left, so both must grow together. With 2 of 4
        // steps left, two more give 6 and 4, and the bar still stands at 2.
        overall_->setMaximum(overall_->maximum() + static_cast<int>(found.size()));
    }

    // Duplicates enter the total once. If a manual run counts 5 and then removes them, only the
    // counting step adds 5; in a scheduled run the removal itself adds them.
    void Count(const Step& step, const FolderJobResult& result) {
        if (step.onlyCounts && result.duplicates > 0)
            duplicates_[step.folder] = static_cast<std::int64_t>(result.duplicates);
        totals_.folders.insert(step.folder);
        if (step.job != FolderJob::kUndupe)
            totals_.purged += static_cast<std::int64_t>(result.removed);
        else if (step.onlyCounts || mode_ != Mode::Manual) // A manual run has counted them before.
            totals_.duplicates += static_cast<std::int64_t>(result.duplicates);
        totals_.bytes += result.bytesGained;
        // Adds 0 or 1, so this is the number of damaged folders and not of problems.
        totals_.damaged += step.job == FolderJob::kCheckIntegrity && result.problems > 0;
        totals_.recovered += static_cast<std::int64_t>(result.recovered);
        for (const std::string& line : result.report) log_->appendPlainText(QString::fromStdString(line));
    }

    void ShowProgress() {
        constexpr int kBarSteps = 10'000;
        // At least 1, because it is the divisor below before a job has reported its maximum.
        const std::int64_t maximum = std::max<std::int64_t>(1, updater_->maximum);
        // The bar takes int values, so 64-bit progress is scaled to a fixed range: 3,000,000 of
        // 12,000,000 becomes 2,500 of 10,000.
        current_->setMaximum(kBarSteps);
        current_->setValue(
            static_cast<int>(std::min<std::int64_t>(updater_->position, maximum) * kBarSteps / maximum));
        // The running step has already left the queue and counts as done: during the first of 6
        // steps a timer tick shows 1.
        overall_->setValue(overall_->maximum() - static_cast<int>(steps_.size()));
        line_->setText(updater_->isStopped ? Lng(NamedText::FldProcTerminating)
                                           : QString::fromStdString(updater_->GetText()));
        const std::pair<const char*, std::int64_t> counts[] = {
            {"lFoldersChecked", std::ssize(totals_.folders)},
            {"lDupes", totals_.duplicates},
            {"lPurged", totals_.purged},
            {"lDamaged", totals_.damaged},
            {"lRecovered", totals_.recovered}};
        for (const auto& [name, count] : counts) process_->Get<QLabel>(name).setText(CountText(count));
        // The balance can be zero or negative, and a negative value would become huge in the
        // unsigned cast, so both show as 0.
        process_->Get<QLabel>("lSaved").setText(
            totals_.bytes > 0
                ? QString::fromStdString(FormatByteSize(static_cast<std::uint64_t>(totals_.bytes)))
                : CountText(0));
    }

    // The order matters. ShowProgress() needs updater_ and also sets line_, so it comes first; the
    // queue is cleared after it, so the overall bar of a stopped run stays where the work ended.
    void Finish() {
        ShowProgress();
        updater_ = nullptr;
        steps_.clear();
        line_->setText(Lng(NamedText::MntFinished, FormatCount(totals_.folders.size())));
        log_->appendPlainText(line_->text());
        current_->hide();
        start_->setText(Lng(NamedText::MntBack));
        SetRunning(false);
        close_->setFocus();
        if (mode_ != Mode::Scheduled) return;
        // An unattended run stays on the screen only if it has found damage.
        if (totals_.damaged == 0) countdown_.Start();
    }

    // Zero arrives when the user has stopped the countdown, and the closing message then returns
    // in its place.
    void ShowCountdown(int secondsLeft) {
        line_->setText(secondsLeft > 0 ? Lng(NamedText::MntClosesInSeconds, secondsLeft)
                                       : Lng(NamedText::MntFinished, FormatCount(totals_.folders.size())));
    }

    Services& services_;
    TMiscOptions& options_;
    // These widgets are created without a parent and belong to the window once they are added to
    // its layouts and pages, so nothing here deletes them.
    QStackedWidget* const book_ = new QStackedWidget;
    SettingsPage *const setup_, *const process_;
    FolderView* const tree_;
    QLabel *const line_ = MakeLiteralLabel({}), *const overallLabel_ = new QLabel(Lng(NamedText::MntOverall));
    QProgressBar *const current_ = new QProgressBar, *const overall_ = new QProgressBar;
    QPlainTextEdit* const log_ = new TextMemo;
    QPushButton *start_ = nullptr, *stop_ = nullptr, *close_ = nullptr;
    QTimer timer_;
    CloseCountdown countdown_{*this, [this](int secondsLeft) { ShowCountdown(secondsLeft); }};
    // Serves all recounts of this window. A stop request cannot be withdrawn, so it is made only
    // in the destructor.
    std::stop_source counting_;
    Ref<TFolderMntUpdater> updater_; // null unless the work is running
    std::deque<Step> steps_;
    std::map<std::uint32_t, std::int64_t> duplicates_; // The number for each folder that has some.
    Totals totals_;
    Mode mode_ = Mode::Manual;
};

}

void RunMaintenanceCentre(Services& services, QWidget* owner) {
    auto* dialog = new TFolderMaintenancer(services, owner);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->Choose();
}

// The window deletes itself at the end of exec(), as in the function above, so the pointer is dead
// after this call.
void OpenForFolderRepair(Services& services, QWidget* owner, const TMailFolder& folder) {
    auto* dialog = new TFolderMaintenancer(services, owner);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->Repair(folder);
}

// Lives on the stack without WA_DeleteOnClose, because EditPlan() still reads the tree and the
// check boxes after the dialog has closed.
bool EditMaintenancePlan(Services& services, QWidget* owner, MaintenancePlan& plan) {
    return TFolderMaintenancer(services, owner).EditPlan(plan);
}

// The returned window is still working and later deletes itself, so a caller that keeps the
// pointer has to watch for its destruction.
QWidget* StartMaintenance(Services& services, const MaintenancePlan& plan) {
    auto* window = new TFolderMaintenancer(services, nullptr);
    window->RunPlan(plan);
    return window;
}

}
