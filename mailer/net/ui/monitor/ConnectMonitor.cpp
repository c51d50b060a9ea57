/*
 * Shows the running and kept jobs of services_.connections, with details of the focused one, and
 * lets the user stop or keep them. ScheduleRefresh leads to Refresh, which rebuilds the list when
 * the job numbers differ from listed_, and then to RefreshTaskDisplay, which fills the details.
 * The nodes hold job numbers rather than pointers, so a job is looked up again at each use and may
 * be gone. A second concern is the keyboard: FollowFocus works out whether the user or the desktop
 * chose this window, and the key handlers depend on its verdict.
 */
#include "net/ui/monitor/ConnectMonitor.h"

#include <QFormLayout>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QResizeEvent>
#include <QScreen>
#include <QScrollBar>
#include <QSplitter>
#include <QStackedWidget>
#include <QStyle>
#include <algorithm>

#include "core/LocalTime.h"
#include "net/transfer/MailJob.h"
#include "net/ui/dialup/DialUpFeature.h"
#include "net/ui/monitor/TaskColumns.h"
#include "net/ui/monitor/TextNames.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/base/Counts.h"
#include "ui/base/Desktop.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/TextMemo.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/MessageCommands.h"
#include "ui/controls/PressKey.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/Gauge.h"

namespace mailer {

namespace {

constexpr std::string_view kFormSection = "\\Connection Centre";
// The short interval paces redraws while progress is reported; the long one keeps the elapsed time
// moving when nothing is.
constexpr std::chrono::milliseconds kUpdateInterval{250}, kSecond{1000};
constexpr int kChoiceTimeMs = 1000; // A desktop chooses the next window sooner.
constexpr int kUsualWidth = 840, kDialUpWidth = 960, kUsualDetailHeight = 280, kPieSize = 48;

// An empty result hides the transfer row. With a total of 5000, nothing done gives the expected
// volume, and 1200 done gives both numbers, with the speed added once it is known.
QString TransferText(const TMailConnectionCentreTask::JobStatus& status) {
    if (status.total == 0) return {};
    const QString total = CountText(std::int64_t(status.total));
    if (status.done == 0) return Lng(Text::ExpectedVolumeBytes, total);
    const QString volume = Lng(Text::BytesBytes, CountText(std::int64_t(status.done)), total);
    return status.bytesPerSecond ? Lng(Text::CPS, volume, *status.bytesPerSecond) : volume;
}

// A window that has grown at the bottom of the screen moves up, so that its buttons stay within reach.
void KeepBottomInView(QWidget& window) {
    if (window.isMinimized()) return; // Under X11, Qt would restore it.
    const QRect desk = window.screen()->availableGeometry();
    int frame = window.frameGeometry().height() - window.height();
    // Before the window system has added a frame, both heights are equal, so the title bar height
    // of the style stands in for it.
    if (frame == 0) frame = window.style()->pixelMetric(QStyle::PM_TitleBarHeight, nullptr, &window);
    // QRect::bottom() is the last row inside the desk, hence the 1. On a desk of rows 0 to 999, a
    // window at 700 with a height of 300 and a frame of 30 has 30 rows hidden and moves to 670.
    const int hidden = window.y() + window.height() + frame - (desk.bottom() + 1);
    // A window taller than the desk stops at its top edge, which keeps the title bar visible.
    if (hidden > 0) window.move(window.x(), std::max(desk.top(), window.y() - hidden));
}

}

const Command<TConnectMonitor> TConnectMonitor::kCommands[] = {
    {"AbortAllTasks"_id, &TConnectMonitor::AbortAll, &TConnectMonitor::HasJobs},
    {"DeleteTask"_id, &TConnectMonitor::DeleteTask, &TConnectMonitor::HasFocusedJob},
    {"KeepTask"_id, &TConnectMonitor::KeepTask, &TConnectMonitor::HasFocusedJob},
};

TConnectMonitor::TConnectMonitor(Services& services)
    : services_(services),
      commands_(services.controller.Manager().CreateInstance("ConnectionCentre"_id)),
      runner_(*this, *commands_, kCommands),
      list_(new TXTreeView),
      columns_(new TXTTaskColumns(services.connections, services.clock)),
      splitter_(new QSplitter(Qt::Vertical)) {
    setObjectName("TConnectMonitor");
    setWindowTitle(Lng(NamedText::MonitorCaption));
    // An open monitor must not keep the program running after its last other window has closed.
    setAttribute(Qt::WA_QuitOnClose, false);
    list_->setObjectName("xTasks");
    list_->setAccessibleName(Lng(NamedText::MonitorTask));
    // The list owns the columns from here on; columns_ is a plain pointer to the same object.
    list_->SetColumns(std::unique_ptr<TXTVColumns>(columns_));
    list_->SetOptions(xtoHeaderHotTrack);
    list_->SetShowHeader(true);
    list_->SetEveryClickCounts(true);
    list_->SetEmptyState(Glyph("network_connect"), Lng(NamedText::MonitorEmpty));
    const auto* dialler = services.interfaces.Find<dialup::Dialler>();
    const bool usesDialUp = dialler && dialler->IsDialUpInUse(); // This adds a column.
    columns_->AddColumns(services.settings.Get<"CC Columns">().bytes, usesDialUp);
    details_ = new QStackedWidget;
    details_->addWidget(MakeDetails());
    splitter_->addWidget(list_);
    splitter_->addWidget(details_);
    splitter_->setChildrenCollapsible(false);
    splitter_->setStretchFactor(1, 1);
    details_->hide();
    auto* all = new QVBoxLayout(this);
    all->addWidget(splitter_, 1);
    if (auto* dialUp = services.interfaces.Find<dialup::DialUpFeature>())
        all->addWidget(dialUp->CreatePanel(this));
    all->addLayout(MakeButtons());
    resize(kUsualWidth, 200);
    LoadFormSizes(*this, kFormSection);
    // A width that still equals the usual one is taken to mean that no other was stored, so the
    // window gets room for the additional column. A different width is left alone.
    if (usesDialUp && width() == kUsualWidth) resize(kDialUpWidth, height());
    services.controller.ApplyLayoutCollection("ConnectionCentre"_id, this, {commands_.get()});

    // Each Refresh decides whether another one is due, so the timer stops by itself when no job is
    // busy.
    update_.setSingleShot(true);
    connect(&update_, &QTimer::timeout, this, &TConnectMonitor::Refresh);
    connect(qApp, &QGuiApplication::focusWindowChanged, this, &TConnectMonitor::FollowFocus);
    // The signal reports later changes alone, so the window that has the focus now is noted by
    // hand.
    FollowFocus(QGuiApplication::focusWindow());
    connect(list_, &TXTreeView::SelectionChanged, this, &TConnectMonitor::RefreshTaskDisplay);
    connect(list_, &TXTreeView::ItemClicked, this, [this](TreeNode node, int column) {
        isClicked_ = true;
        const QRect cell = list_->GetCellRect(node, columns_->FindColumn(column));
        const int x = list_->viewport()->mapFromGlobal(QCursor::pos()).x();
        // The distance is measured from the leading edge, where the glyphs are. In a cell from 100
        // to 399, a click at 110 gives 10; from right to left, a click at 390 gives 9. A click
        // within the width of the glyphs toggles the keep mark.
        const int offset = isRightToLeft() ? cell.right() - x : x - cell.left();
        if (column == TXTTaskColumns::kTask && offset >= 0 && offset < columns_->GlyphsWidth())
            commands_->SetBool("KeepTask"_id, !commands_->GetBool("KeepTask"_id));
    });
}

// While the base class is being destroyed, hideEvent of this class no longer runs, so a visible
// window stores its sizes here. The connections are cut because the list and the application could
// otherwise still call a method of an object whose members are gone.
TConnectMonitor::~TConnectMonitor() {
    if (isVisible()) StoreSizes();
    list_->disconnect(this);
    qApp->disconnect(this);
}

QWidget* TConnectMonitor::MakeDetails() {
    constexpr std::pair<const char*, TextId> kRows[] = {{"lcServer", NamedText::MonitorServer},
                                                        {"lcStatus", NamedText::MonitorStatus},
                                                        {"lcMessage", NamedText::MonitorMessage},
                                                        {"lcXfer", NamedText::MonitorTransfer},
                                                        {"lcTime", NamedText::MonitorTime}};
    texts_ = new QFormLayout;
    // The rows must agree in number and order with values_ and with the texts that
    // RefreshTaskDisplay puts together.
    for (std::size_t i = 0; i < values_.size(); ++i) {
        QLabel* value = values_[i] = MakeLiteralLabel({});
        value->setObjectName(kRows[i].first);
        value->setWordWrap(true);
        value->setMinimumWidth(1); // A server's text must not make the window wide.
        texts_->addRow(Lng(kRows[i].second), value);
    }
    bar_ = new TJoxGauge;
    bar_->setObjectName("Bar");
    bar_->setAccessibleName(Lng(NamedText::MonitorMessage));
    bar_->setTextVisible(false);
    size_ = new QLabel;
    size_->setObjectName("lSize");
    // The size is the label of the bar's row, so hiding that row hides both. The bar stands for
    // the current message and the pie for the whole job.
    texts_->addRow(size_, bar_);
    pie_ = new TJoxGauge;
    pie_->setObjectName("gProgress");
    pie_->setAccessibleName(Lng(NamedText::MonitorProgress));
    pie_->SetKind(gkPie);
    pie_->SetAnimated(true);
    pie_->setTextVisible(false);
    pie_->setFixedSize(kPieSize, kPieSize);
    log_ = new TextMemo;
    log_->setObjectName("eLog");
    log_->setAccessibleName(Lng(NamedText::MonitorLog));
    log_->setReadOnly(true);
    log_->setLineWrapMode(QPlainTextEdit::NoWrap);

    auto* top = new QHBoxLayout;
    top->addLayout(texts_, 1);
    top->addWidget(pie_, 0, Qt::AlignTop);
    auto* pane = new QWidget;
    pane->setObjectName("pnScroll");
    auto* all = new QVBoxLayout(pane);
    all->setContentsMargins(0, TXTVColumns::kCellMargin, 0, 0);
    all->addLayout(top);
    all->addWidget(log_, 1);
    // Takes up the free height when the log is hidden, so that the rows stay at the top.
    all->addStretch();
    return pane;
}

QLayout* TConnectMonitor::MakeButtons() {
    auto* row = new QHBoxLayout;
    const auto add = [&](const char* name, TextId caption, auto action) {
        auto* button = new QPushButton(Lng(caption), this);
        button->setObjectName(name);
        connect(button, &QPushButton::clicked, this, action);
        row->addWidget(button);
        return button;
    };
    // The buttons fire the command properties instead of calling the methods, so a button and its
    // command take the same path.
    add("bDelete", NamedText::MonitorDelete, [this] { commands_->FindProperty("DeleteTask"_id)->Fire(); });
    add("bAbort", NamedText::MonitorAbort, [this] { commands_->FindProperty("AbortAllTasks"_id)->Fire(); });
    row->addStretch();
    add("bDetails", NamedText::MonitorDetails, [this](bool on) { ShowDetails(on); })->setCheckable(true);
    add("bHide", NamedText::MonitorHide, [this] { hide(); });
    return row;
}

// Opens or closes the details by changing the height of the window, so that the list keeps its
// own. With a stored detail height of 280 and a handle of 5, a window of 200 grows to 485 and
// shrinks back by the same rule.
void TConnectMonitor::ShowDetails(bool shown) {
    // This must come before the visibility changes, because StoreSizes saves different heights for
    // the two states. It also refreshes the list height that is read below.
    StoreSizes();
    const int stored = services_.settings.Get<"RAS Detail Height">();
    const int detailHeight = stored > 0 ? stored : kUsualDetailHeight;
    const int listHeight = services_.settings.Get<"RAS Task Height">();
    const int change = detailHeight + splitter_->handleWidth(), before = height();
    details_->setVisible(shown);
    splitter_->refresh();
    layout()->activate();
    resize(width(), shown ? before + change : before - change);
    if (shown) KeepBottomInView(*this);
    // The splitter can share out the heights only after the window has its new size.
    if (shown) splitter_->setSizes({listHeight, detailHeight});
    RefreshTaskDisplay();
}

void TConnectMonitor::StoreSizes() {
    Settings& settings = services_.settings;
    settings.Set<"CC Columns">(Binary{columns_->StoredWidths()});
    settings.Set<"RAS Task Height">(list_->height());
    // The window starts without details, so only that size is of use later.
    if (details_->isHidden())
        SaveFormSizes(*this, kFormSection);
    else
        settings.Set<"RAS Detail Height">(details_->height());
}

// Starts the period in which a focus change is put down to the desktop. A spontaneous event comes
// from the window system, as when a minimized window is restored, and then the user is taken to
// have asked for it.
void TConnectMonitor::showEvent(QShowEvent* event) {
    isRestored_ = event->spontaneous();
    sinceShown_.start();
    isClicked_ = false;
    KeepBottomInView(*this); // The dial-up panel may be new since the size was stored.
    Refresh();
}

void TConnectMonitor::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    // The dial-up panel needs more room once an account dials.
    if (isVisible() && height() > event->oldSize().height() && height() == minimumSizeHint().height())
        KeepBottomInView(*this);
}

void TConnectMonitor::hideEvent(QHideEvent*) {
    update_.stop();
    StoreSizes();
}

// Most desktops give the focus to this window when another one closes, such as an editor after Send. But the
// user goes on in the window before, and Del would stop here what is being sent.
void TConnectMonitor::FollowFocus(QWindow* window) {
    // A null window means that no window of this program has the focus.
    if (!window) return NoteLostFocus();
    // The user may have chosen this window while another program had the focus.
    const bool isLate = sinceLost_.isValid() && sinceLost_.hasExpired(kChoiceTimeMs);
    sinceLost_.invalidate();
    // After a dialog, such as a login, the user goes on where it appeared, perhaps here.
    if (window->type() == Qt::Popup || window->modality() != Qt::NonModal) return;
    // sinceShown_ is valid for the first focus change after showing and is cleared below, so later
    // changes do not count as new. Popups and modal dialogs return above and leave it untouched.
    const bool isNew = sinceShown_.isValid();
    const bool isByDesktop = isNew && !isRestored_ && !sinceShown_.hasExpired(kChoiceTimeMs);
    sinceShown_.invalidate();
    if (window != windowHandle()) {
        // Qt does not report that a window has lost the focus by closing.
        connect(window, &QWindow::visibleChanged, this, &TConnectMonitor::NoteLostFocus,
                Qt::UniqueConnection);
        // The most recently used window is the last in used_, and each window is there once.
        used_.removeOne(window);
        used_.push_back(window);
        return;
    }
    const auto isClosed = [](const QWindow* each) { return !each || !each->isVisible(); };
    const bool isChosen = isNew || isLate || !testAttribute(Qt::WA_ShowWithoutActivating);
    // This has to be read before the closed windows are removed, since the closed window at the
    // end is the evidence. A null entry counts as closed.
    const bool hasClosed = !used_.empty() && isClosed(used_.back());
    used_.removeIf(isClosed);
    // If an editor closes and the focus arrives 50 ms later, isLate is false and hasClosed is
    // true, so the user is not taken to be here. After more than a second without focus, the
    // choice counts as the user's own.
    hasUser_ = isLate || !(isByDesktop || hasClosed);
    if (isChosen || !hasClosed) return;
    // With no other window to return to, or a minimized one, the focus stays here.
    if (used_.empty() || used_.back()->windowStates() & Qt::WindowMinimized) return;
    // GNOME ignores a window that asks for the focus.
    if (!WindowsMayChoosePlace() && services_.settings.Get<"Monitor show">() == 0)
        return QTimer::singleShot(0, this, &QWidget::hide);
    if (QWidget* last = QWidget::find(used_.back()->winId())) TakeFocusBack(*last);
}

bool TConnectMonitor::event(QEvent* event) {
    // Until the user clicks a task in a window that has appeared by itself, Del may be meant for a message.
    if (event->type() == QEvent::ShortcutOverride &&
        static_cast<QKeyEvent*>(event)->matches(QKeySequence::Delete) && !IsClickedOrOpened()) {
        // Accepting the override makes Qt deliver the key as an ordinary key press instead of
        // running a shortcut. A plain Del is not a command in keyPressEvent, so no task is
        // stopped.
        event->accept();
        return true;
    }
    return QWidget::event(event);
}

// The window appears when the user gets mail, and some desktops give it the focus. The keys of the main
// window must go on working then.
void TConnectMonitor::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape) return hide();
    // Plain and shifted characters stay here; keys with Ctrl or Alt and the function keys are
    // offered to the main window.
    const bool isCommand = event->modifiers() & (Qt::ControlModifier | Qt::AltModifier) ||
                           (event->key() >= Qt::Key_F1 && event->key() <= Qt::Key_F35);
    if (!isCommand) return QWidget::keyPressEvent(event);
    // If the user has gone to this window, they do not mean the message that is selected there.
    const bool isInUse = hasUser_ || IsClickedOrOpened();
    MessageCommands onMessages(services_.window.ListCommands());
    // The message commands are out of use just while the key is passed on. They must be back in
    // use before the notification, so that listeners see the final state.
    if (isInUse) onMessages.SetInUse(false);
    const bool isTaken = PressKey(services_.window.Widget(), event->keyCombination());
    if (isInUse) {
        onMessages.SetInUse(true);
        services_.selection.stateChanged.Notify();
    }
    if (!isTaken) QWidget::keyPressEvent(event);
}

void TConnectMonitor::ScheduleRefresh() {
    if (!isVisible()) return;
    // New and removed jobs appear at once; progress at a steady pace.
    const auto numberOf = [](const ConnectionCentre::Job& job) {
        return NodeData(std::uint64_t(job->Number()));
    };
    if (!std::ranges::equal(services_.connections.Jobs(), listed_, {}, numberOf)) return Refresh();
    // A timer that fires within 250 ms is left to run, because restarting it on each report could
    // put the redraw off again and again. One with 900 ms left, set for the elapsed time, is
    // shortened to 250.
    const bool isSoon = update_.isActive() && update_.remainingTimeAsDuration() <= kUpdateInterval;
    if (!isSoon && !isMinimized()) update_.start(kUpdateInterval);
}

void TConnectMonitor::Refresh() {
    std::vector<NodeData> jobs;
    bool isRunning = false;
    for (const auto& job : services_.connections.Jobs()) {
        jobs.emplace_back(std::uint64_t(job->Number()));
        isRunning |= job->IsBusy();
    }
    if (jobs != listed_) {
        // The focused job has to be read before Clear empties the list. If it has ended and gone,
        // the first job gets the selection.
        const NodeData focused = list_->GetFocusedData();
        listed_ = jobs;
        list_->Nodes().Clear();
        list_->Nodes().AddChildren(kNoNode, jobs);
        if (!jobs.empty()) list_->SelectData(columns_->FindJob(focused) ? focused : jobs.front());
    }
    list_->viewport()->update();
    RefreshTaskDisplay();
    if (isRunning && !isMinimized()) update_.start(kSecond); // The elapsed time changes by itself.
}

void TConnectMonitor::SelectSession(const TUser& account) {
    // A session that has just started needs its node before it can be selected.
    Refresh();
    for (const auto& job : services_.connections.Jobs())
        if (job->IsLasting() && job->Account() == account.Number())
            list_->SelectData(NodeData(std::uint64_t(job->Number())));
}

void TConnectMonitor::RefreshTaskDisplay() {
    const auto job = FocusedJob();
    runner_.UpdateEnabled();
    commands_->SetBool("KeepTask"_id, job && job->IsKept(), &runner_);
    findChild<QWidget*>("bDelete")->setEnabled(bool(job));
    findChild<QWidget*>("bAbort")->setEnabled(HasJobs(0));
    // While the details are hidden, ShowJobPane is not reached, so no pane is built for a job
    // then. A job with its own pane needs none of the texts below.
    if (details_->isHidden() || ShowJobPane(job.get())) return;

    const auto status = job ? job->GetStatus() : TMailConnectionCentreTask::JobStatus();
    const auto column = [&](int id) { return job ? columns_->GetColumnText(*job, id) : QString(); };
    const QString elapsed = column(TXTTaskColumns::kElapsed), estimated = column(TXTTaskColumns::kEstimated);
    const QString texts[] = {
        QString::fromStdString(status.server),
        QString::fromStdString(status.error.empty() ? status.text : status.error),
        status.count > 0 && status.messages == 0 ? Lng(Text::Total, status.count)
                                                 : column(TXTTaskColumns::kMessage),
        TransferText(status),
        elapsed.isEmpty()     ? QString()
        : estimated.isEmpty() ? Lng(Text::Elapsed, elapsed)
                              : Lng(Text::ElapsedEstimated, elapsed, estimated),
    };
    for (std::size_t i = 0; i < values_.size(); ++i) {
        values_[i]->setText(texts[i]);
        texts_->setRowVisible(values_[i], !texts[i].isEmpty());
    }
    // Without a job, the default status must have a total of 0, since that is what keeps the null
    // pointer from being used here.
    const bool hasProgress = status.total > 0 && job->IsBusy();
    texts_->setRowVisible(bar_, hasProgress);
    pie_->setVisible(hasProgress);
    size_->setText(Lng(NamedText::MonitorBytes, CountText(std::int64_t(status.currentSize))));
    bar_->SetLimits(0, std::int64_t(status.currentSize));
    bar_->SetProgress(double(status.currentDone));
    pie_->SetLimits(0, std::int64_t(status.total));
    pie_->SetProgress(double(status.done));
    ShowLog(job.get());
}

// Swaps in a job's own pane and tells whether there is one. Page 0 is the usual pane and page 1,
// if present, belongs to the job detailedJob_. The number 0 stands for no special pane, so a job
// that ends or fails falls back to the usual one.
bool TConnectMonitor::ShowJobPane(TMailConnectionCentreTask* job) {
    // The usual pane shows why a job has failed.
    const std::uint32_t number = job && job->IsBusy() && job->GetStatus().error.empty() ? job->Number() : 0;
    // The number is remembered even if no pane was made, so the request is not repeated at each
    // refresh.
    if (std::exchange(detailedJob_, number) != number) {
        delete details_->widget(1);
        auto* panes = services_.interfaces.Find<JobDetails>();
        if (QWidget* pane = number != 0 && panes ? panes->CreateJobPane(*job, details_) : nullptr)
            details_->setCurrentIndex(details_->addWidget(pane));
    }
    return details_->count() > 1;
}

void TConnectMonitor::ShowLog(const TMailConnectionCentreTask* job) {
    const auto account = job ? services_.store.Accounts().FindByNumber(job->Account()) : nullptr;
    // The log of an account that is not accessible stays hidden, and its text is cleared too. A
    // job whose account is not found shows its log.
    const bool isOpen = job && (!account || account->IsAccessible());
    log_->setVisible(isOpen);
    QString text;
    for (const TLogEvent& event : isOpen ? job->LogLines() : std::vector<TLogEvent>()) {
        const QTime time = QTime(0, 0).addSecs(int(ToLocal(event.time).sinceMidnight.count()));
        text += time.toString("HH:mm:ss  ") + QString::fromStdString(event.text) + u'\n';
    }
    // Setting the same text again each second would undo the user's selection.
    if (text == shownLog_) return;
    QScrollBar& bar = *log_->verticalScrollBar();
    const int position = bar.value();
    // Read before the text is replaced. A view at the end, 40 of 40, moves on to a new end of 43;
    // one at 12 stays there.
    const bool follows = position == bar.maximum();
    log_->setPlainText(shownLog_ = text);
    bar.setValue(follows ? bar.maximum() : position);
}

ConnectionCentre::Job TConnectMonitor::FocusedJob() const {
    return columns_->FindJob(list_->GetFocusedData());
}

bool TConnectMonitor::HasJobs(NameId) const { return !services_.connections.Jobs().empty(); }

// The keep mark goes even if the job has already ended, but only one that has not ended is
// disconnected. A mail job is told of the cancellation first, so that it knows the reason when the
// connection breaks.
void TConnectMonitor::Stop(TMailConnectionCentreTask& job) {
    job.SetKeep(false);
    if (auto* mail = dynamic_cast<MailJob*>(&job)) mail->NoteCancelled();
    if (!job.HasEnded()) services_.connections.Disconnect(job, DisconnectKind::Abort);
}

void TConnectMonitor::DeleteTask(TProperty&) {
    if (const auto job = FocusedJob()) Stop(*job);
    services_.connections.Update();
}

void TConnectMonitor::AbortAll(TProperty&) {
    // Works on a copy of the list, because stopping a job may change the original during the loop.
    for (const auto& job : std::vector(services_.connections.Jobs())) Stop(*job);
    if (auto* dialler = services_.interfaces.Find<dialup::Dialler>()) dialler->DisconnectWhenFinished();
    services_.connections.Update();
}

// Reached from the command as well as from a click on the glyphs, which sets the same property.
// The list is repainted to show the new mark.
void TConnectMonitor::KeepTask(TProperty& keep) {
    if (const auto job = FocusedJob()) job->SetKeep(keep.GetBool());
    list_->viewport()->update();
    services_.connections.Update();
}

}
