#include <QBoxLayout>
#include <QCheckBox>
#include <QDialog>
#include <QLabel>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QTimer>
#include <algorithm>
#include <mutex>
#include <utility>

#include "core/AccountEvents.h"
#include "filters/run/RuleRunner.h"
#include "filters/run/RunContext.h"
#include "msglist/model/HolderRegistry.h"
#include "settings/preferences/PageSection.h"
#include "tools/ui/CloseCountdown.h"
#include "tools/ui/TextNames.h"
#include "tools/ui/ToolDialogs.h"
#include "ui/base/Counts.h"
#include "ui/base/Lng.h"
#include "ui/base/TextMemo.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/Services.h"

namespace mailer::tools {

namespace {

using namespace rows;
using filters::RuleSetKind;
using RuleSets = FolderWindows::RuleSets;

constexpr PageRow kRefilterStart[] = {
    Heading("lSets", NamedText::RefilterSets),
    Plain(PageRow::Check, "cbReceived", NamedText::RefilterIncoming),
    Plain(PageRow::Check, "cbOutgoing", NamedText::RefilterOutgoing),
    Plain(PageRow::Check, "cbRead", NamedText::RefilterRead),
    Plain(PageRow::Check, "cbReply", NamedText::RefilterReplied),
    Heading("lOptions", NamedText::RefilterOptions),
    Plain(PageRow::Check, "cbManual", NamedText::RefilterManual),
    Plain(PageRow::Check, "cbLog", NamedText::RefilterLog),
    Plain(PageRow::Check, "cbSelected", NamedText::RefilterSelected),
};
constexpr PageRow kRefilterProcess[] = {
    Heading("lRefComplete", NamedText::RefilterComplete),
    Plain(PageRow::Value, "lProcessed", NamedText::RefilterProcessed),
    Plain(PageRow::Value, "lFiltered", NamedText::RefilterFiltered),
    Plain(PageRow::Value, "lFailed", NamedText::RefilterFailed),
    Plain(PageRow::Custom, "pnLog"),
};

// In the order in which they run.
constexpr struct {
    const char* box;
    bool RuleSets::* choice;
    RuleSetKind kind;
} kSets[] = {{"cbReceived", &RuleSets::incoming, RuleSetKind::Incoming},
             {"cbRead", &RuleSets::read, RuleSetKind::Read},
             {"cbReply", &RuleSets::replied, RuleSetKind::Replied},
             {"cbOutgoing", &RuleSets::outgoing, RuleSetKind::Outgoing}};

RuleSets UsualSets(const TMailFolder* folder) {
    const StandardFolder kind = folder ? folder->GetStandardFolder() : StandardFolder::Inbox;
    const bool isJunk = kind == StandardFolder::Junk, isSent = kind == StandardFolder::Sent;
    return {.incoming = isJunk || kind == StandardFolder::Inbox,
            .outgoing = isSent,
            .read = !isJunk && !isSent,
            .replied = !isJunk && !isSent};
}

// Filters the given messages, and all messages of the given folders, on a thread of its own.
class TMsgHunterThread {
public:
    struct Work {
        std::vector<ArrivedMessage> messages;
        std::vector<Ref<FolderHandle>> folders;
        filters::RuleRunner::Request request;
        std::vector<std::string> ruleIds = {}; // If there are any, these run in place of the request's sets.
        bool logs = true;                      // whether the lines also go to the account's log
    };
    struct State {
        std::size_t total = 0, processed = 0, filtered = 0, failed = 0; // The last two exclude each other.
        std::vector<std::string> lines;                                 // since the last TakeState
        bool isFinished = false;
    };

    TMsgHunterThread(filters::RuleRunner& runner, const platform::Clock& clock, Work work)
        : runner_(runner),
          clock_(clock),
          work_(std::move(work)),
          thread_("refilter", [this](std::stop_token stop) { Run(stop); }) {}

    void Stop() { thread_.RequestStop(); }
    State TakeState() {
        const std::lock_guard lock(mutex_);
        State state = state_;
        state_.lines.clear();
        return state;
    }

private:
    void Run(std::stop_token stop) {
        try {
            if (work_.ruleIds.empty()) RunPass(stop);
            for (const std::string& id : work_.ruleIds) {
                work_.request.ruleUid = id;
                work_.messages.clear();
                RunPass(stop);
            }
        } catch (const std::exception& exception) {
            Log(exception.what());
        }
        const std::lock_guard lock(mutex_);
        state_.isFinished = true;
    }

    void RunPass(std::stop_token stop) {
        Collect();
        constexpr std::size_t kBatchSize = 200;
        for (std::span rest = work_.messages; !rest.empty() && !stop.stop_requested();) {
            const std::span batch = rest.first(std::min(rest.size(), kBatchSize));
            Filter(batch, stop);
            rest = rest.subspan(batch.size());
        }
    }

    // All messages are listed first, so that one which a rule moves to a later folder is not filtered twice.
    void Collect() {
        for (const Ref<FolderHandle>& folder : work_.folders) {
            const Status listed = folder->OpenBase()->ForEach({}, [&](const MessageRow& row) {
                work_.messages.push_back({folder, row.Record().number});
                return true;
            });
            if (!listed) Log(folder->DisplayName() + ": " + listed.error().text);
        }
        const std::lock_guard lock(mutex_);
        state_.total += work_.messages.size();
    }

    void Filter(std::span<ArrivedMessage> batch, std::stop_token stop) {
        std::vector<Ref<TMailMessage>> before; // The rules may move or delete them.
        for (const ArrivedMessage& message : batch)
            before.push_back(message.folder->OpenBase()->GetMessage(message.number).ValueOr(nullptr));
        const std::vector<std::string> failures = runner_.FilterMessages(batch, work_.request, stop);
        for (std::size_t i = 0; i < batch.size(); ++i) {
            if (!before[i] || (batch[i].log.empty() && failures[i].empty())) continue;
            const std::string message = FormatText(Text::MessageFromSubjectSizeBytes, before[i]->SenderName(),
                                                   before[i]->Subject(), before[i]->record.size);
            const std::string line =
                std::string(Trim(message)) + (work_.request.mode & filters::RunMode::TestOnly
                                                  ? "\n    " + Join(batch[i].log, "\n    ")
                                                  : batch[i].report);
            const TUser& account = batch[i].folder->Account();
            // Failures are in that log already.
            if (work_.logs && !batch[i].log.empty())
                PostLogEvent({.time = std::chrono::floor<std::chrono::seconds>(clock_.Now()),
                              .account = account.Number(),
                              .accountName = account.GetName(),
                              .category = LogCategory::Filter,
                              .text = line});
            Log(failures[i].empty() ? line : line + "\n    " + ReplaceAll(failures[i], "\n", "\n    "));
        }
        const std::lock_guard lock(mutex_);
        for (std::size_t i = 0; i < batch.size(); ++i) {
            state_.processed += !batch[i].postponed;
            state_.failed += !failures[i].empty();
            state_.filtered += failures[i].empty() && !batch[i].log.empty();
        }
    }

    void Log(std::string line) {
        const std::lock_guard lock(mutex_);
        state_.lines.push_back(std::move(line));
    }

    filters::RuleRunner& runner_;
    const platform::Clock& clock_;
    Work work_;
    std::mutex mutex_; // Guards state_.
    State state_;
    platform::Thread thread_; // Last, because it uses the other members.
};

class TMsgHunter final : public OkCancelDialog {
public:
    TMsgHunter(Services& services, QWidget* owner, const RefilterRequest& request)
        : OkCancelDialog(owner, "MsgHunter", CaptionOf(request)),
          services_(services),
          selected_(request.selected),
          isTest_(request.isTest),
          start_(new SettingsPage("tsStart", kRefilterStart, services.secrets)),
          process_(new SettingsPage("tsProcess", kRefilterProcess, services.secrets)) {
        for (const TMailFolder* folder : request.folders) folders_.push_back(folder->Number());
        const RuleSets sets =
            request.sets.value_or(UsualSets(request.folders.empty() ? nullptr : request.folders.front()));
        for (const auto& set : kSets) Box(set.box).setChecked(sets.*set.choice);
        Box("cbManual").setChecked(sets.manualOnly);
        Box("cbLog").setChecked(true);
        start_->SetEnabled("cbLog", !isTest_);
        start_->SetShown("cbSelected", !selected_.empty());
        Box("cbSelected").setChecked(selected_.size() > (isTest_ ? 0 : 1));
        bar_->setObjectName("pBar");
        log_->setObjectName("eLog");
        log_->setReadOnly(true);
        log_->setAccessibleName(windowTitle());
        for (QWidget* widget : std::initializer_list<QWidget*>{bar_, log_})
            process_->Get<QWidget>("pnLog").layout()->addWidget(widget);
        if (isTest_) process_->Get<QLabel>("lRefComplete").setText(Lng(NamedText::RefilterTestOnly));
        process_->SetShown("lRefComplete", isTest_);
        process_->SetShown("lFailed", false);
        Add(start_, 1);
        Add(process_, 1);
        process_->hide();
        canAccept = [this] {
            if (start_->isHidden()) return true;
            Start();
            return false;
        };
        preferences::AddHelpButton(*this, services);
        connect(&timer_, &QTimer::timeout, this, &TMsgHunter::ShowState);
        resize(560, 400);
    }

    void reject() override { thread_ ? thread_->Stop() : OkCancelDialog::reject(); }

    // Shows the window and starts the work. The window closes and deletes itself some time after the work is
    // done, unless the user wants to read the log.
    void RunUnattended(TMsgHunterThread::Work work) {
        isUnattended_ = true;
        setAttribute(Qt::WA_ShowWithoutActivating);
        connect(this, &QDialog::finished, this, &QObject::deleteLater);
        Begin(std::move(work));
        show();
    }

private:
    static QString CaptionOf(const RefilterRequest& request) {
        if (request.isTest) return Lng(NamedText::RefilterTestCaption);
        if (request.folders.size() != 1) return Lng(NamedText::RefilterCaption);
        return QString::fromStdString(
            FormatText(NamedText::RefilterFolderCaption, request.folders.front()->GetDisplayName()));
    }

    QCheckBox& Box(const char* name) const { return start_->Get<QCheckBox>(name); }

    void Start() {
        using namespace filters::RunMode;
        TMsgHunterThread::Work work{
            .request = {{},
                        Manual | (Box("cbManual").isChecked() ? OnlyManual : 0) | (isTest_ ? TestOnly : 0)},
            .logs = Box("cbLog").isChecked() && !isTest_};
        for (const auto& set : kSets)
            if (Box(set.box).isChecked()) work.request.kinds.push_back(set.kind);
        std::vector<MessageId> messages;
        if (Box("cbSelected").isChecked())
            messages = selected_;
        else
            for (const std::uint32_t number : folders_) {
                const TMailFolder* folder = services_.store.FindFolderByNumber(number);
                if (folder && !folder->IsVirtual()) work.folders.push_back(folder->Handle());
                if (!folder || !folder->IsVirtual()) continue;
                if (const auto holder =
                        services_.interfaces.Get<msglist::TMLHolders>().AcquireFolderHolder(*folder))
                    for (const auto& entry : holder->GetEntries())
                        messages.push_back(
                            {msglist::FolderOf(entry->Key()), msglist::NumberOf(entry->Key())});
            }
        for (const MessageId message : messages)
            if (Ref<FolderHandle> folder = services_.store.FindHandle(message.folder))
                work.messages.push_back({std::move(folder), message.number});
        Begin(std::move(work));
    }

    void Begin(TMsgHunterThread::Work work) {
        start_->hide();
        process_->show();
        OkButton().setEnabled(false);
        thread_.emplace(services_.interfaces.Get<filters::RuleRunner>(), services_.clock, std::move(work));
        timer_.start(std::chrono::milliseconds(100));
        ShowState();
    }

    void ShowState() {
        const TMsgHunterThread::State state = thread_->TakeState();
        bar_->setMaximum(static_cast<int>(state.total));
        bar_->setValue(static_cast<int>(state.processed));
        process_->Get<QLabel>("lProcessed").setText(CountText(static_cast<std::int64_t>(state.processed)));
        process_->Get<QLabel>("lFiltered").setText(CountText(static_cast<std::int64_t>(state.filtered)));
        process_->Get<QLabel>("lFailed").setText(CountText(static_cast<std::int64_t>(state.failed)));
        process_->SetShown("lFailed", state.failed > 0);
        if (!state.lines.empty()) log_->appendPlainText(QString::fromStdString(Join(state.lines, "\n")));
        if (!state.isFinished) return;
        timer_.stop();
        thread_.reset();
        bar_->hide();
        process_->SetShown("lRefComplete", true);
        OkButton().setText(Lng(NamedText::RefilterClose));
        OkButton().setEnabled(true);
        OkButton().setFocus();
        CancelButton().setEnabled(false);
        if (isUnattended_) countdown_.Start();
    }

    void ShowCountdown(int secondsLeft) {
        process_->Get<QLabel>("lRefComplete")
            .setText(secondsLeft > 0 ? Lng(NamedText::RefilterClosesInSeconds, secondsLeft)
                                     : Lng(NamedText::RefilterComplete));
    }

    Services& services_;
    std::vector<std::uint32_t> folders_;
    const std::vector<MessageId> selected_;
    const bool isTest_;
    bool isUnattended_ = false;
    SettingsPage *const start_, *const process_;
    QProgressBar* const bar_ = new QProgressBar;
    QPlainTextEdit* const log_ = new TextMemo;
    QTimer timer_;
    CloseCountdown countdown_{*this, [this](int secondsLeft) { ShowCountdown(secondsLeft); }};
    std::optional<TMsgHunterThread> thread_;
};

// Runs a scheduled re-filtering. Hiding the window lets the work go on.
class TReFiltProgress final : public OkCancelDialog {
public:
    TReFiltProgress(Services& services, TMsgHunterThread::Work work)
        : OkCancelDialog(nullptr, "ReFiltProgress", Lng(NamedText::RefilterProgress)),
          page_(new SettingsPage("Page", kProgress, services.secrets)),
          thread_(services.interfaces.Get<filters::RuleRunner>(), services.clock, std::move(work)) {
        setWindowFlag(Qt::WindowStaysOnTopHint);
        setAttribute(Qt::WA_ShowWithoutActivating);
        Add(page_);
        Add(bar_);
        OkButton().setText(Lng(NamedText::RefilterHide));
        connect(&CancelButton(), &QPushButton::clicked, this, [this] { thread_.Stop(); });
        connect(this, &QDialog::finished, this, [this] { SaveFormSizes(*this, kSection); });
        connect(&timer_, &QTimer::timeout, this, &TReFiltProgress::ShowState);
        timer_.start(std::chrono::milliseconds(100));
        LoadFormSizes(*this, kSection);
    }

private:
    static constexpr std::string_view kSection = "\\ReFiltProgress";
    static constexpr PageRow kProgress[] = {
        Plain(PageRow::Value, "lb_total", NamedText::RefilterTotal),
        Plain(PageRow::Value, "lb_current", NamedText::RefilterProcessed),
        Plain(PageRow::Value, "lb_filtered", NamedText::RefilterFiltered),
    };

    void ShowState() {
        const TMsgHunterThread::State state = thread_.TakeState();
        bar_->setMaximum(static_cast<int>(state.total));
        bar_->setValue(static_cast<int>(state.processed));
        for (const auto& [name, count] : {std::pair("lb_total", state.total),
                                          {"lb_current", state.processed},
                                          {"lb_filtered", state.filtered}})
            page_->Get<QLabel>(name).setText(CountText(static_cast<std::int64_t>(count)));
        if (!state.isFinished) return;
        timer_.stop();
        if (isVisible()) accept();
        deleteLater();
    }

    SettingsPage* const page_;
    QProgressBar* const bar_ = new QProgressBar;
    QTimer timer_;
    TMsgHunterThread thread_;
};

}

QWidget* StartRefilter(Services& services, const std::vector<TMailFolder*>& folders, const RuleSets& sets,
                       std::vector<std::string> ruleIds, RefilterWindow kind) {
    TMsgHunterThread::Work work{.request = {{}, filters::RunMode::Manual}, .ruleIds = std::move(ruleIds)};
    for (const auto& set : kSets)
        if (sets.*set.choice) work.request.kinds.push_back(set.kind);
    for (const TMailFolder* folder : folders)
        if (!folder->IsVirtual()) work.folders.push_back(folder->Handle());
    if (kind == RefilterWindow::WithLog) {
        auto* window = new TMsgHunter(services, nullptr, {.folders = folders, .sets = sets});
        window->RunUnattended(std::move(work));
        return window;
    }
    auto* window = new TReFiltProgress(services, std::move(work));
    if (kind == RefilterWindow::ProgressBar) window->show();
    return window;
}

void RunRefilterDialog(Services& services, QWidget* owner, const RefilterRequest& request) {
    TMsgHunter(services, owner, request).Run();
}

}
