#include "tools/ui/finder/MessageFinder.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCloseEvent>
#include <QLabel>
#include <QMenu>
#include <QProgressBar>
#include <QStatusBar>
#include <QTabWidget>
#include <QToolButton>
#include <algorithm>

#include "core/CountText.h"
#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageLists.h"
#include "settings/preferences/PageSection.h"
#include "store/config/InputHistory.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "tools/ui/finder/SearchForm.h"
#include "tools/ui/finder/TextNames.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::tools {

namespace {

using Mode = SearchForm::Mode;

constexpr std::string_view kHistoryName = "MessageFinderSearches";
enum Page { kOptions, kResults, kAttributes };

constexpr std::pair<NameId, Mode> kModes[] = {
    {"SimpleView"_id, Mode::Simple}, {"AdvancedView"_id, Mode::Advanced}, {"WebStyleView"_id, Mode::WebLike}};

}

const Command<TMessageFinder> TMessageFinder::kCommands[] = {
    {"AdvancedView"_id, &TMessageFinder::SwitchMode},
    {"Close"_id, &TMessageFinder::Close, &TMessageFinder::IsEnabled},
    {"Help"_id, &TMessageFinder::ShowHelp},
    {"SearchHistoryItems"_id, &TMessageFinder::RestoreSearch},
    {"SimpleView"_id, &TMessageFinder::SwitchMode},
    {"Start"_id, &TMessageFinder::Start, &TMessageFinder::IsEnabled},
    {"Stop"_id, &TMessageFinder::Stop, &TMessageFinder::IsEnabled},
    {"VFolder"_id, &TMessageFinder::SaveAsFolder, &TMessageFinder::IsEnabled},
    {"WebStyleView"_id, &TMessageFinder::SwitchMode},
    {"fSelectAccount"_id, &TMessageFinder::CheckFolders},
    {"fSelectAll"_id, &TMessageFinder::CheckFolders},
    {"fSubSelect"_id, &TMessageFinder::CheckFolders},
};

TMessageFinder::TMessageFinder(FinderWindows& all, const TMailFolder* folder)
    : all_(all),
      services_(all.services_),
      account_(folder ? &folder->Account() : &services_.store.Root()),
      selection_(services_.store),
      commands_(services_.controller.Manager().CreateInstance("MessageFinder"_id)),
      listCommands_(services_.controller.Manager().CreateInstance("MsgCtl"_id)),
      viewerCommands_(services_.controller.Manager().CreateInstance("ViewFrame"_id)),
      book_(new QTabWidget),
      form_(new SearchForm(services_, account_)),
      frame_(new msglist::TMessageListFrame(services_.interfaces.Get<msglist::MessageLists>(),
                                            msglist::ListRole::Finder, selection_, *listCommands_)),
      splitter_(new QSplitter(Qt::Vertical)),
      problems_(MakeLiteralLabel({})),
      status_(MakeLiteralLabel(Lng(Text::EnterTheSearchCriteria))),
      found_(new QLabel(Lng(Text::Found0))),
      counters_(new QLabel),
      bar_(new QProgressBar),
      filter_(new QToolButton),
      shared_{*this, selection_, *listCommands_},
      resultCommands_(*listCommands_),
      runner_(*this, *commands_, kCommands) {
    setObjectName("MessageFinder");
    setWindowTitle(Lng(NamedText::MessageFinderCaption));
    setAttribute(Qt::WA_DeleteOnClose);
    setAttribute(Qt::WA_QuitOnClose, false);
    setMinimumSize(640, 470);
    book_->setObjectName("Book");
    book_->setDocumentMode(true);
    book_->addTab(form_, Lng(NamedText::FinderOptionsPage));
    book_->addTab(BuildResultsPage(), Lng(NamedText::FinderResultsPage));
    book_->addTab(&form_->AttributesPage(), Lng(NamedText::FinderAdvancedPage));
    setCentralWidget(book_);
    BuildStatusBar();

    services_.interfaces.Get<ListWindows>().opening.Notify(shared_);
    const std::vector<NameId> handled = listCommands_->HandledCommands();
    for (const auto& property : listCommands_->Properties())
        if (std::ranges::count(handled, property->Id()) == 0) property->SetVisible(false);
    all_.active_ = this;
    services_.controller.ApplyLayoutCollection("MessageFinder"_id, this,
                                               {commands_.get(), listCommands_.get(), viewerCommands_.get()});
    watcher_ = frame_->stateChanged.Watch([this] { ShowCounters(); });
    const auto followPage = [this] {
        resultCommands_.SetInUse(book_->currentIndex() == kResults);
        frame_->stateChanged.Notify();
        selection_.stateChanged.Notify();
    };
    connect(book_, &QTabWidget::currentChanged, this, followPage);
    followPage();

    RestorePlace();
    if (!all_.lastSearchText_.starts_with('?')) form_->SetSearchText(all_.lastSearchText_);
    form_->CheckOnly(folder);
    ShowMode();
    ShowCounters();
    runner_.UpdateEnabled();
}

namespace {

// Returns whether the only condition of the Simple form is about the text, which leaves the subject out.
bool SearchesOnlyTexts(std::string_view searchText) {
    if (!searchText.starts_with('&') && !searchText.starts_with('|')) return false;
    bool hasText = false;
    for (const std::string_view line : SplitLines(BodyOfSearchText(searchText))) {
        if (line.size() <= 3 || line[2] != ':' || Trim(line.substr(3)).empty()) continue;
        if (line[0] != '0') return false;
        hasText = true;
    }
    return hasText;
}

}

TMessageFinder::~TMessageFinder() {
    watcher_ = {};
    book_->disconnect(this);
    if (results_) results_->onStateChanged = {};
    StopSearch(false);
    services_.controller.ReleaseLayoutCollection("MessageFinder"_id, this);
    shared_.attached.clear();
    delete frame_; // It uses members of this class.
}

QWidget* TMessageFinder::BuildResultsPage() {
    auto* list = new QVBoxLayout(new QWidget);
    list->parentWidget()->setObjectName("LFrame");
    list->setContentsMargins({});
    list->setSpacing(0);
    problems_->setObjectName("lProblems");
    problems_->setWordWrap(true);
    problems_->setMargin(8);
    problems_->hide();
    list->addWidget(problems_);
    list->addWidget(frame_, 1);
    splitter_->setObjectName("tsResult");
    splitter_->setChildrenCollapsible(false);
    splitter_->addWidget(list->parentWidget());
    if (auto* viewers = services_.interfaces.Find<MessageViewers>()) {
        viewer_ = viewers->CreateView(ViewerPlace::Finder, selection_, *listCommands_, *viewerCommands_);
        splitter_->addWidget(&viewer_->Widget());
        splitter_->setSizes({260, 300});
        frame_->SetViewer(*viewer_, *viewerCommands_);
    }
    return splitter_;
}

void TMessageFinder::BuildStatusBar() {
    statusBar()->setObjectName("StatusBar");
    status_->setObjectName("sbStatus");
    status_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    bar_->setMaximumWidth(160);
    bar_->setTextVisible(false);
    counters_->setToolTip(Lng(NamedText::CountersStatusHint));
    filter_->setToolTip(Lng(NamedText::FilterStatusHint));
    filter_->setIcon(Glyph("view_filter"));
    filter_->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    filter_->setAutoRaise(true);
    connect(filter_, &QToolButton::clicked, this, [this] {
        if (QMenu* popup = frame_->PopupMenu("MailerForm_FilterPopup"_id)) popup->popup(QCursor::pos());
    });
    statusBar()->addWidget(bar_);
    statusBar()->addWidget(status_, 1);
    for (QWidget* widget : std::initializer_list<QWidget*>{found_, filter_, counters_})
        statusBar()->addPermanentWidget(widget);
    bar_->hide();
}

std::vector<std::string> TMessageFinder::GetSearchHistory() const {
    return services_.store.History(*account_)->GetHistory(kHistoryName);
}

void TMessageFinder::StartSearch() {
    if (IsSearching()) return;
    TSearchHistoryItem search{form_->GetParams(), {}};
    std::vector<Ref<FolderHandle>> handles;
    for (const TMailFolder* folder : form_->GetFolders()) {
        handles.push_back(folder->Handle());
        search.folders.push_back(folder->GetPath());
    }
    if (handles.empty())
        return ShowMessage(this, Lng(Text::PleaseSelectFoldersToSearch), PromptIcon::Warning);
    services_.store.History(*account_)->AddEntry(kHistoryName, search.ToText());
    form_->AddTextsToHistory();
    commands_->RefreshDynamic("QuerySearchHistory"_id);
    all_.lastSearchText_ = search.params.searchText;
    narrowedBy_ = form_->GetNarrowingBoxes();

    if (results_) results_->onStateChanged = {};
    results_ = std::static_pointer_cast<TMsgFinderHolder>(
        frame_->Lists().Holders().AcquireHolder(msglist::HolderKind::SearchResults, {}));
    results_->onStateChanged = [this] {
        ShowSearchState();
        if (!IsSearching()) QApplication::beep();
    };
    results_->Start(search.params, std::move(handles), services_.interfaces.Get<filters::SourceContext>(),
                    all_.searchServer_);
    frame_->SetSource(results_);
    book_->setCurrentIndex(kResults);
    frame_->setFocus();
    ShowSearchState();
}

bool TMessageFinder::StopSearch(bool mayAsk) {
    const Prompt question{.text = GetLng(Text::SearchIsStillInProgress),
                          .buttons = Buttons::YesNo,
                          .icon = PromptIcon::Question,
                          .preset = Answer::No};
    if (IsSearching() && mayAsk && ShowConfirmation(this, question) != Answer::Yes) return false;
    if (results_) results_->Stop();
    return true;
}

void TMessageFinder::ShowSearchState() {
    const TMsgFinderHolder::State& state = results_->GetState();
    const std::string found = FormatCount(static_cast<std::uint64_t>(state.found));
    std::string status =
        state.isRunning    ? state.step
        : state.wasStopped ? FormatText(NamedText::FinderStopped, found)
        : state.found > 0  ? FormatText(Text::SearchFinishedFoundMessagesIn, found, state.foundFolders.size())
                           : GetLng(Text::SearchFinishedNothingWasFound);
    status_->setText(QString::fromStdString(status));
    found_->setText(QString::fromStdString(FormatText(Text::Found, found)));
    bar_->setVisible(state.isRunning);
    bar_->setMaximum(state.total);
    bar_->setValue(state.position);

    constexpr std::size_t kMaxLines = 4; // The tooltip has all of them.
    std::vector<std::string> lines = state.problems;
    const bool isComplete = !state.isRunning && !state.wasStopped;
    if (isComplete && SearchesOnlyTexts(all_.lastSearchText_))
        lines.insert(lines.begin(), GetLng(NamedText::FinderNoSubjects));
    if (isComplete && state.found == 0 && !narrowedBy_.empty())
        lines.insert(lines.begin(), FormatText(NamedText::FinderNarrowed, narrowedBy_));
    problems_->setToolTip(LiteralToolTip(QString::fromStdString(Join(lines, "\n"))));
    if (const std::size_t count = lines.size(); count > kMaxLines) {
        lines.resize(kMaxLines);
        lines.back() = FormatText(NamedText::FinderMoreProblems, count - kMaxLines + 1);
    }
    problems_->setText(QString::fromStdString(Join(lines, "\n")));
    problems_->setVisible(!lines.empty());
    runner_.UpdateEnabled();
}

void TMessageFinder::ShowCounters() {
    const auto [selected, total, shown] = frame_->GetCounters();
    counters_->setText(CountText(selected) + " / " + CountText(total));
    filter_->setText(CountText(shown));
    filter_->setVisible(shown != total);
}

void TMessageFinder::ShowMode() {
    const CommandRunner<TMessageFinder>::Quiet quiet(runner_);
    for (const auto& [command, mode] : kModes)
        commands_->SetBool(command, mode == form_->GetMode(), &runner_);
    book_->setTabVisible(kAttributes, form_->GetMode() != Mode::Advanced);
    book_->setCurrentIndex(kOptions);
    form_->FocusText();
}

bool TMessageFinder::IsEnabled(NameId command) const {
    return command == "VFolder"_id ? results_ != nullptr : IsSearching() == (command == "Stop"_id);
}

void TMessageFinder::Close(TProperty&) { close(); }
void TMessageFinder::ShowHelp(TProperty&) { preferences::ShowHelp(services_); }
void TMessageFinder::SaveAsFolder(TProperty&) {
    all_.saveSearch_(*this, form_->GetParams(), form_->GetFolders());
}

void TMessageFinder::SwitchMode(TProperty& command) {
    for (const auto& [id, mode] : kModes)
        if (id == command.Id()) form_->SetMode(mode);
    ShowMode();
}

void TMessageFinder::RestoreSearch(TProperty& item) {
    const std::vector<std::string> history = GetSearchHistory();
    if (item.GetInt() < 1 || item.GetInt() > std::ssize(history)) return;
    form_->Restore(TSearchHistoryItem::FromText(history[static_cast<std::size_t>(item.GetInt() - 1)]));
    ShowMode();
}

void TMessageFinder::CheckFolders(TProperty& command) {
    using enum SearchForm::Branch;
    form_->Check(command.Id() == "fSelectAll"_id       ? WholeTree
                 : command.Id() == "fSelectAccount"_id ? Account
                                                       : Folder,
                 static_cast<SearchForm::Checking>(command.GetInt()));
}

bool TMessageFinder::event(QEvent* event) {
    if (event->type() == QEvent::WindowActivate) {
        all_.active_ = this;
        commands_->RefreshDynamic("QuerySearchHistory"_id);
    }
    return QMainWindow::event(event);
}

void TMessageFinder::keyPressEvent(QKeyEvent* event) {
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (event->key() != Qt::Key_Escape && (!isEnter || splitter_->isAncestorOf(focusWidget())))
        return QMainWindow::keyPressEvent(event);
    if (IsSearching())
        StopSearch(true);
    else if (isEnter)
        StartSearch();
    else
        close();
}

void TMessageFinder::closeEvent(QCloseEvent* event) {
    event->setAccepted(StopSearch(true));
    if (!event->isAccepted()) return;
    frame_->Closing(true);
    StorePlace();
}

void TMessageFinder::RestorePlace() {
    const Settings& settings = services_.settings;
    const int left = settings.Get<"Finder/Left">(), top = settings.Get<"Finder/Top">();
    const int width = settings.Get<"Finder/Width">(), height = settings.Get<"Finder/Height">();
    resize(QSize(920, 680).boundedTo(screen()->availableSize()));
    if (left != setting_tables::kUnset && top != setting_tables::kUnset && width > 0 && height > 0 &&
        width <= QWIDGETSIZE_MAX && height <= QWIDGETSIZE_MAX)
        PlaceFormOnScreen(*this, {left, top, width, height});
    if (settings.Get<"Finder/Zoomed">()) setWindowState(Qt::WindowMaximized);

    // The lower panes take the rest of the window.
    const auto setUpperHeight = [](QSplitter& splitter, int upper) {
        splitter.setStretchFactor(1, 1);
        if (upper > 0 && upper < QWIDGETSIZE_MAX) splitter.setSizes({upper, QWIDGETSIZE_MAX});
    };
    setUpperHeight(*form_, settings.Get<"Finder/Folder List height">());
    setUpperHeight(*splitter_, settings.Get<"Finder/Message List height">());
}

void TMessageFinder::StorePlace() const {
    Settings& settings = services_.settings;
    const QRect place = PlaceOfForm(*this);
    settings.Set<"Finder/Left">(place.x());
    settings.Set<"Finder/Top">(place.y());
    settings.Set<"Finder/Width">(place.width());
    settings.Set<"Finder/Height">(place.height());
    settings.Set<"Finder/Zoomed">(isMaximized());
    settings.Set<"Finder/Folder List height">(form_->sizes().front());
    // 0 means that the results were never shown.
    if (const int height = splitter_->sizes().front(); height > 0)
        settings.Set<"Finder/Message List height">(height);
}

}
