/*
 * Walks the user through choosing folders, scans them on a separate thread for correspondents, and
 * adds the recent ones to the address history. Next and Back pick the page to show from the
 * current page, the purpose and the user's choices. StartScan hands the checked folders to Scan,
 * which posts its progress and result to the GUI thread, where ScanEnded keeps the result in
 * found_. Recent cuts found_ down to the chosen age, and Complete stores that part. When setting
 * up, Complete then saves the accounts and settings to collect from.
 */
#include "addrbook/ui/history/HistoryScanner.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QStackedLayout>
#include <algorithm>

#include "addrbook/history/Collector.h"
#include "addrbook/ui/forms/Forms.h"
#include "addrbook/ui/history/TextNames.h"
#include "core/Ascii.h"
#include "core/CountText.h"
#include "msglist/selector/FolderView.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/base/Counts.h"
#include "ui/shell/Services.h"
#include "ui/widgets/SpinEdit.h"

namespace mailer::addrbook {

using namespace NamedText;
using namespace std::chrono_literals;

namespace {

QCheckBox* AddCheck(QBoxLayout& layout, const char* name, TextId caption, bool isChecked) {
    auto* check = Named<QCheckBox>(name, Lng(caption));
    check->setChecked(isChecked);
    layout.addWidget(check);
    return check;
}

}

// Lists only the accessible accounts and records each in accounts_ as its row is added, so line n
// of the list belongs to accounts_[n]. Store relies on this match. With checksAll every row starts
// checked; otherwise a row shows the account's saved choice.
CollectingAccounts::CollectingAccounts(MailStore& store, const char* name, bool checksAll) {
    setObjectName(name);
    setAccessibleName(Lng(AhTheseAccounts));
    SetEmptyState({}, Lng(Text::NoUsersAvailable));
    for (const Ref<TUser>& account : store.Accounts().All()) {
        if (!account->IsAccessible()) continue;
        AddItem(ToQt(account->GetName()), {}, checksAll || account->Get(kCollectAddresses));
        accounts_.push_back(account);
    }
}

void CollectingAccounts::Store() const {
    for (int line = 0; const Ref<TUser>& account : accounts_)
        if (const bool collects = IsChecked(line++); collects != account->Get(kCollectAddresses))
            account->Set(kCollectAddresses, collects);
}

TAddrHistoryScanner::TAddrHistoryScanner(Services& services, TMailHistory& history, QWidget* owner,
                                         Purpose purpose)
    : QDialog(owner), services_(services), history_(history), purpose_(purpose), pages_(new QStackedLayout) {
    setObjectName("AddrHistoryScanner");
    setWindowTitle(Lng(AhSetupCaption));
    auto* column = new QVBoxLayout(this);
    auto* line = new QHBoxLayout;
    column->addLayout(pages_, 1);
    column->addLayout(line);
    // The pages must be added in the order of the Page enumerators, because ShowPage, Next and
    // Back use those values as indexes into pages_.
    AddGeneralPage();
    AddFolderPages();
    AddProgressPage();
    AddResultPages();
    line->addStretch();
    line->addWidget(back_ = MakeButton("bBack", AhBack, [this] { Back(); }));
    line->addWidget(next_ = MakeButton("bNext", Text::NextButton, [this] { Next(); }));
    line->addWidget(MakeButton("bCancel", Text::Cancel, [this] { reject(); }));
    next_->setDefault(true);
    resize(560, 440);
    // This must come after the buttons are made, since ShowPage changes back_ and next_. A plain
    // scan skips the General page.
    ShowPage(purpose == Purpose::SetUp ? General : Folders);
}

QVBoxLayout& TAddrHistoryScanner::AddPage(const char* name, const QString& note) {
    auto* page = Named<QWidget>(name);
    auto* column = new QVBoxLayout(page);
    column->setContentsMargins({});
    if (!note.isEmpty()) column->addWidget(MakeNote("lNote", note));
    pages_->addWidget(page);
    return *column;
}

void TAddrHistoryScanner::AddGeneralPage() {
    QVBoxLayout& page = AddPage("tsGeneral", Lng(AhIntroduction));
    scanNow_ = AddCheck(page, "cbScanNow", AhScanNow, true);
    page.addSpacing(fontMetrics().height());
    page.addWidget(MakeHeading(AhCollectHeading));
    fromIncoming_ =
        AddCheck(page, "cbFromIn", AhFromIncoming, services_.settings.Get<"AddressHistoryTrackIn">());
    fromOutgoing_ = AddCheck(page, "cbFromOUt", AhFromOutgoing, true);
    page.addStretch();
}

void TAddrHistoryScanner::AddFolderPages() {
    QVBoxLayout& page = AddPage("tsFolders", Lng(AhSelectFolders));
    auto* line = new QHBoxLayout;
    page.addWidget(folders_ = new FolderView(services_.store), 1);
    page.addLayout(line);
    line->addWidget(MakeButton("bSelectAll", AhSelectAll, [this] { SelectAll(); }));
    line->addWidget(MakeButton("bUnselectAll", AhDeselectAll,
                               [this] { folders_->Nodes().SetCheckedTree(kNoNode, false); }));
    line->addStretch();
    folders_->Columns().AddColumn(FolderColumn::Name);
    folders_->SetShowHeader(false);
    // Root and virtual folders get no check box, so they can't be chosen for a scan themselves.
    folders_->ShowTree(
        {.isListed = [](const TMailFolder& folder) { return folder.Account().IsAccessible(); },
         .hasCheckBox = [](const TMailFolder& folder) { return !folder.IsRoot() && !folder.IsVirtual(); }});
    SelectAll();

    QVBoxLayout& imap = AddPage("tsIMAP", Lng(AhImapNote));
    auto* cached = Named<QRadioButton>("rbScanCache", Lng(AhScanCache));
    imap.addWidget(cached);
    // Both buttons share a parent, so Qt lets only one be checked, and skipImap_ alone is enough
    // to read the choice.
    imap.addWidget(skipImap_ = Named<QRadioButton>("rbDontScanIMAP", Lng(AhSkipImap)));
    imap.addStretch();
    cached->setChecked(true);
}

void TAddrHistoryScanner::AddProgressPage() {
    QVBoxLayout& page = AddPage("tsProgress", Lng(AhPleaseWait));
    auto* form = new QFormLayout;
    page.addLayout(form);
    page.addStretch();
    form->addRow(Lng(AhProcessingFolder), folderName_ = MakeNote("lbCurFolder", {}));
    form->addRow(QString(), inFolder_ = Named<QProgressBar>("pbFolders"));
    form->addRow(Lng(AhOverallProgress), overall_ = Named<QProgressBar>("pbAll"));
    form->addRow(Lng(AhMessagesProcessed), messages_ = MakeNote("lbMsgs", "0"));
    form->addRow(Lng(AhCorrespondentsFound), correspondents_ = MakeNote("lbAddrs", "0"));
    form->addRow(Lng(AhListsFound), lists_ = MakeNote("lbLists", "0"));
}

void TAddrHistoryScanner::AddResultPages() {
    constexpr int kMaxAge = 10'000'000, kUsualAge = 6;
    QVBoxLayout& page = AddPage("tsResults", {});
    auto* line = new QHBoxLayout;
    page.addWidget(summary_ = MakeNote("lbFinish", {}));
    page.addLayout(line);
    isLimited_ = AddCheck(*line, "cbTrackLimit", AhAddForLast, true);
    line->addWidget(age_ = Named<TXSpinEdit>("eTrackTime"));
    line->addWidget(ageUnit_ = MakeCombo("cbTrackTime", {AhDays, AhWeeks, AhMonths}));
    line->addStretch();
    page.addWidget(addCount_ = MakeNote("lbAddCount", {}));
    page.addStretch();
    age_->SetLimits(1, kMaxAge);
    age_->setValue(kUsualAge);
    // Index 2 is months, so the page starts at the last 6 months. The signals are connected after
    // these values are set, so ShowAddCount doesn't run while the page is being built.
    ageUnit_->setCurrentIndex(2);
    connect(isLimited_, &QCheckBox::toggled, this, &TAddrHistoryScanner::ShowAddCount);
    connect(age_, &QSpinBox::valueChanged, this, &TAddrHistoryScanner::ShowAddCount);
    connect(ageUnit_, &QComboBox::currentIndexChanged, this, &TAddrHistoryScanner::ShowAddCount);

    AddPage("tsFinish", Lng(AhSelectAccounts))
        .addWidget(accounts_ = new CollectingAccounts(services_.store, "lUsers", true), 1);
}

// Checks each folder that has a check box, except quarantine, junk and trash, which it unchecks
// even if the user had checked them.
void TAddrHistoryScanner::SelectAll() {
    using enum StandardFolder;
    folders_->Nodes().ForEachNode([this](TreeNode node) {
        const TMailFolder* folder = folders_->FolderAt(node);
        const StandardFolder kind = folder ? folder->GetStandardFolder() : None;
        if (folders_->Nodes().HasCheckBox(node))
            folders_->Nodes().SetChecked(node, kind != Quarantine && kind != Junk && kind != Trash);
        return true;
    });
}

// Back is off during a scan and on the first page, which depends on the purpose. The last page is
// Finish when setting up and Results otherwise, and there Next gets the finish caption.
void TAddrHistoryScanner::ShowPage(Page page) {
    pages_->setCurrentIndex(page);
    back_->setEnabled(page != Progress && page != (purpose_ == Purpose::SetUp ? General : Folders));
    next_->setEnabled(page != Progress);
    next_->setText(
        Lng(page == (purpose_ == Purpose::SetUp ? Finish : Results) ? Text::FinishButton : Text::NextButton));
    next_->setFocus();
}

void TAddrHistoryScanner::Next() {
    switch (pages_->currentIndex()) {
        case General:
            return ShowPage(scanNow_->isChecked() ? Folders : Finish);
        case Folders:
            // The IMAP question is asked only if an IMAP folder is checked. Otherwise passing
            // false leaves no folder out.
            return std::ranges::any_of(folders_->CheckedFolders(), &TMailFolder::IsImap) ? ShowPage(Imap)
                                                                                         : StartScan(false);
        case Imap:
            return StartScan(!skipImap_->isChecked());
        case Results:
            return purpose_ == Purpose::SetUp ? ShowPage(Finish) : Complete();
        case Finish:
            return Complete();
    }
}

void TAddrHistoryScanner::Back() {
    switch (pages_->currentIndex()) {
        case Finish:
            return ShowPage(scanNow_->isChecked() ? Results : General);
        case Results:
            if (!Confirm(this, GetLng(Text::OKToAbandonResults))) return;
            // The results must go, or a user who returns to General and turns the scan off would
            // still have them added by Complete.
            found_.clear();
            return ShowPage(Folders);
        default:
            // Reached from Imap, which goes back to Folders, and from Folders, which goes back to
            // General. Back is disabled on General and Progress.
            return ShowPage(Page(pages_->currentIndex() - 1));
    }
}

// Cancel, Escape and closing the window all end here. Scan checks the stop request between folders
// and before it posts its result, so a scan stopped in time doesn't bring up the results page.
void TAddrHistoryScanner::reject() {
    if (pages_->currentIndex() == Progress && !Confirm(this, GetLng(Text::OKToStopScanning), Buttons::YesNo))
        return;
    thread_.RequestStop();
    QDialog::reject();
}

void TAddrHistoryScanner::StartScan(bool withImap) {
    std::vector<Ref<FolderHandle>> folders;
    // Handles are taken here, on the GUI thread, so Scan works without the folder tree or its
    // TMailFolder pointers.
    for (const TMailFolder* folder : folders_->CheckedFolders())
        if (withImap || !folder->IsImap()) folders.push_back(folder->Handle());
    // QProgressBar treats a range of 0 to 0 as busy, so an empty selection gets 0 to 1.
    overall_->setRange(0, std::max(static_cast<int>(folders.size()), 1));
    ShowPage(Progress);
    thread_ =
        platform::Thread("Address scan", [this, folders](std::stop_token stop) { Scan(folders, stop); });
}

// Runs on the scanning thread.
void TAddrHistoryScanner::Scan(const std::vector<Ref<FolderHandle>>& folders, std::stop_token stop) {
    TAddrHistoryCollector collector(services_.clock.NowSeconds());
    std::vector<std::string> skipped;
    // Starting at the current time lets the first callback report at once. Later reports are at
    // least 250 ms apart, so the GUI thread isn't flooded.
    auto nextReport = services_.clock.Steady();
    for (int index = 0; index < std::ssize(folders) && !stop.stop_requested(); ++index) {
        FolderHandle& folder = *folders[index];
        const Status read = collector.AddFolder(folder, stop, [&](int position) {
            if (services_.clock.Steady() < nextReport) return;
            nextReport = services_.clock.Steady() + 250ms;
            // Widgets may be used only on the GUI thread, so the update is queued there. Its
            // values are copied now, because the scan goes on before the update runs.
            QMetaObject::invokeMethod(this, [this, index, position, counts = collector.GetCounts(),
                                             name = folder.DisplayName(), total = folder.GetCounts().total] {
                folderName_->setText(ToQt(name));
                // setValue ignores a value outside the range, so the maximum is raised if the
                // position has passed the folder's count: at position 120 of 100 the range becomes
                // 0 to 120.
                inFolder_->setRange(0, std::max(total, position));
                inFolder_->setValue(position);
                overall_->setValue(index);
                messages_->setText(CountText(counts.messages));
                correspondents_->setText(CountText(counts.correspondents));
                lists_->setText(CountText(counts.lists));
            });
        });
        // A folder that can't be read doesn't end the scan. Its name is kept for the summary that
        // ScanEnded shows.
        if (!read) skipped.push_back(folder.DisplayName());
    }
    std::vector<TMailHistoryItem> found = collector.Finish();
    std::erase_if(found,
                  [this](const TMailHistoryItem& item) { return !history_.ShouldTrack(item.address); });
    if (!stop.stop_requested())
        QMetaObject::invokeMethod(this,
                                  [this, found = std::move(found), skipped] { ScanEnded(found, skipped); });
}

void TAddrHistoryScanner::ScanEnded(std::vector<TMailHistoryItem> found,
                                    const std::vector<std::string>& skipped) {
    found_ = std::move(found);
    QString text = Lng(Text::ScanningOfMessageBaseFinished, FormatCount(found_.size()));
    if (!skipped.empty()) text += "\n\n" + Lng(AhFoldersSkipped, Join(skipped, ", "));
    summary_->setText(text.replace(u'\r', u'\n'));
    ShowAddCount();
    ShowPage(Results);
}

// Finds the entries newer than the limit by binary search, which needs found_ in ascending order
// of LastDate; erase_if in Scan keeps the order that the collector delivers. An entry dated
// exactly at the limit is left out, and so is one with an empty date, because an empty optional
// sorts before any value.
std::vector<TMailHistoryItem> TAddrHistoryScanner::Recent() const {
    constexpr std::int64_t kDaysOfUnit[] = {1, 7, 30};
    if (!isLimited_->isChecked()) return found_;
    // Months count as 30 days: an age of 6 with unit index 2 gives 6 * 30 = 180 days. The factors
    // follow the order of the captions in ageUnit_.
    const auto limit = services_.clock.NowSeconds() -
                       std::chrono::days(age_->Value() * kDaysOfUnit[ageUnit_->currentIndex()]);
    return {std::ranges::upper_bound(found_, std::optional(limit), {}, &TMailHistoryItem::LastDate),
            found_.end()};
}

// With an empty result both counts are 0, so the text for all items is shown.
void TAddrHistoryScanner::ShowAddCount() {
    const std::size_t count = Recent().size();
    age_->setEnabled(isLimited_->isChecked());
    ageUnit_->setEnabled(isLimited_->isChecked());
    addCount_->setText(count == found_.size() ? Lng(Text::AllItemsWillBeTracked)
                                              : Lng(Text::ItemsWillBeTracked, FormatCount(count)));
}

void TAddrHistoryScanner::Complete() {
    const std::vector<TMailHistoryItem> recent = Recent();
    // If storing fails, the wizard stays open with found_ and the settings unchanged, so the user
    // can try again. Without a scan found_ is empty, and an empty list is added.
    if (!Succeeded(this, RunWithProgress(this, AhSetupCaption,
                                         [&](const WorkControl&) { return history_.AddCollected(recent); })))
        return;
    if (purpose_ == Purpose::SetUp) {
        accounts_->Store();
        services_.settings.Set<"AddressHistoryTrackIn">(fromIncoming_->isChecked());
        services_.settings.Set<"AddressHistoryTrackOut">(fromOutgoing_->isChecked());
        services_.settings.Set<"AddressHistoryInvite">(false);
    }
    accept();
}

}
