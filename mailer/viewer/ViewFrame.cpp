#include "viewer/ViewFrame.h"

#include <QAccessible>
#include <QMenu>
#include <QPointer>
#include <QSplitter>
#include <QStackedLayout>
#include <QTabBar>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

#include "core/LocalTime.h"
#include "editctl/profiles/ViewProfiles.h"
#include "message/content/TextPieces.h"
#include "message/rfc822/FileKind.h"
#include "store/actions/MailActions.h"
#include "store/folders/FetchRegistry.h"
#include "store/msgbase/StoppableReads.h"
#include "ui/base/EmptyPane.h"
#include "ui/base/FocusChain.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/WindowInput.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/RunInBackground.h"
#include "ui/widgets/WheelGuard.h"
#include "viewer/EmbeddedViewer.h"
#include "viewer/FindBar.h"
#include "viewer/HeaderPane.h"
#include "viewer/TextNames.h"
#include "viewer/ViewerCommands.h"
#include "viewer/attachments/AttachmentPane.h"
#include "viewer/downloads/PictureResolver.h"
#include "viewer/parts/PartViewers.h"
#include "viewer/pictures/SmileySets.h"

namespace mailer::viewer {
namespace {

constexpr std::chrono::milliseconds kSlowLoad(250), kEmptyDelay(1000);
// After this time, a server that sends nothing is probably out of reach.
constexpr std::chrono::milliseconds kSilence(5000);
constexpr int kMaxNesting = 10, kMaxTabCaption = 220, kMinPaneSize = 20;

NameId LayoutCollectionOf(Place place) {
    return place == Place::Inplace ? "ViewFrameInline"_id : "ViewFrame"_id;
}

// Arrow keys scroll the HTML view, which has no caret that a screen reader could follow. So if one runs, the
// plain text of a message comes first.
ContentOptions ContentOptionsOf(const Settings& settings) {
    ContentOptions options = ContentOptions::ForViewer(settings);
    const bool showsHtmlFirst = options.both == BodyView::Html || options.both == BodyView::HtmlAndText;
    if (showsHtmlFirst && QAccessible::isActive()) options.both = BodyView::TextAndHtml;
    return options;
}

// A message that has lost a file is stored anew, under another number.
bool HaveSameHeader(const TMsgContent& first, const TMsgContent& second) {
    return std::ranges::all_of(
        std::initializer_list<std::string_view>{"Message-ID", "Date", "From", "Subject"},
        [&](std::string_view field) { return first.GetHeaderText(field) == second.GetHeaderText(field); });
}

// The control with the focus may disappear with its message, such as a line of the header. The focus then
// goes to the text. Qt would choose the next control, often the attachments, where Del means something else.
class FocusKeeper {
public:
    FocusKeeper(QWidget& frame, const QWidget& message)
        : frame_(frame),
          focused_(frame.window()->focusWidget()),
          isInMessage_(focused_ && message.isAncestorOf(focused_)) {}
    ~FocusKeeper() {
        if (!isInMessage_ || (focused_ && focused_->isVisibleTo(&frame_))) return;
        frame_.setFocus();
        if (hasLostPane_) HoldDeletingKeys(*frame_.window());
    }
    FocusKeeper(const FocusKeeper&) = delete;

    // If the focus is in this pane, which disappears, the next key deletes no message.
    void LeavePane(const QWidget& pane) { hasLostPane_ = focused_ && pane.isAncestorOf(focused_); }

private:
    QWidget& frame_;
    const QPointer<QWidget> focused_;
    const bool isInMessage_;
    bool hasLostPane_ = false;
};

}

struct TMsgViewFrame::Loaded {
    Ref<TMsgContent> content;
    std::vector<PartTab> tabs;
    Integrity integrity;
    std::size_t current = 0;
    PreparedPart part = {};
};

TMsgViewFrame::TMsgViewFrame(ViewerEnvironment& environment, Place place, TPropertyCollection& listCommands,
                             TPropertyCollection& commands, TMsgViewFrame* outer)
    : environment_(environment),
      services_(environment.services),
      place_(place),
      listCommands_(listCommands),
      commands_(commands),
      outer_(outer),
      layout_(LoadPlaceSettings(services_.settings, place)) {
    BuildControls();
    runner_ = std::make_unique<ViewerCommands>(*this);
    services_.controller.ApplyLayoutCollection(LayoutCollectionOf(place), this, {&commands, &listCommands});

    slowLoadTimer_.setSingleShot(true);
    emptyTimer_.setSingleShot(true);
    connect(&slowLoadTimer_, &QTimer::timeout, this, [this] { ShowRetrieving(); });
    connect(&emptyTimer_, &QTimer::timeout, this,
            [this] { banner_->SetText(Lng(NamedText::ViewerNoMessage)); });
    settingsWatcher_ = services_.settingsChanged.Watch([this] { FollowSettings(); });
    picturesWatcher_ = environment.pictures.arrived.Watch([this] {
        if (active_) active_->PicturesArrived();
    });
    environment.frames.push_back(this);
    environment.frameCreated.Notify(*this);
}

TMsgViewFrame::~TMsgViewFrame() {
    std::erase(environment_.frames, this);
    findBar_->SetViewer(nullptr);
    active_ = nullptr;
    viewers_.clear();
}

bool TMsgViewFrame::focusNextPrevChild(bool next) { return FocusNextControl(window()->focusWidget(), next); }

void TMsgViewFrame::BuildControls() {
    setObjectName("MsgViewFrame");
    banner_ = new EmptyPane("VistaBanner", "mail_read", Lng(NamedText::ViewerNoMessage));
    header_ = new HeaderPane(*this);
    findBar_ = new FindBar;

    tabBar_ = new QTabBar;
    tabBar_->setObjectName("tsTabs");
    tabBar_->setShape(QTabBar::RoundedSouth);
    tabBar_->setExpanding(false);
    tabBar_->setDocumentMode(services_.settings.Get<"Flat Tabs">());
    tabBar_->setAutoFillBackground(true);
    tabBar_->setBackgroundRole(QPalette::Window);
    KeepWheelFromControls(*tabBar_);
    connect(tabBar_, &QTabBar::currentChanged, this, [this](int index) { LoadTab(index); });

    viewPane_ = new QWidget;
    viewPane_->setObjectName("pnView");
    auto* viewLines = new QVBoxLayout(viewPane_);
    viewLines->setContentsMargins({});
    viewLines->setSpacing(0);
    viewLines->addLayout(views_ = new QStackedLayout, 1);
    viewLines->addWidget(tabBar_);
    views_->addWidget(new EmptyPane("NoParts", "mail_read", Lng(NamedText::ViewerNothingToShow)));

    attachments_ = new AttachmentPane;
    attachments_->onDrag = [this] {
        environment_.attachments.Drag(RequestFor(SelectedAttachments()), *attachments_);
    };
    connect(attachments_, &QListView::doubleClicked, this,
            [this] { RunAttachAction(AttachAction::Open, SelectedAttachments()); });

    splitter_ = new QSplitter;
    splitter_->setObjectName("pnMsg");
    splitter_->setChildrenCollapsible(false);
    splitter_->setHandleWidth(1);
    splitter_->addWidget(attachments_);
    splitter_->addWidget(viewPane_);
    connect(splitter_, &QSplitter::splitterMoved, this, [this] {
        layout_.paneSize = splitter_->sizes()[splitter_->indexOf(attachments_)];
        if (layout_.paneSize == PlaceSettings::kUnchangedPaneSize) ++layout_.paneSize;
        SavePlaceSettings(services_.settings, place_, layout_);
    });

    auto* message = new QWidget;
    auto* lines = new QVBoxLayout(message);
    lines->setContentsMargins({});
    lines->setSpacing(0);
    lines->addWidget(header_);
    lines->addWidget(findBar_);
    lines->addWidget(splitter_, 1);
    auto* upper = new QWidget;
    pages_ = new QStackedLayout(upper);
    pages_->addWidget(banner_);
    pages_->addWidget(message);
    // The banner leaves the pane below in view, because a reply may be in the middle of a word.
    rows_ = new QSplitter(Qt::Vertical);
    rows_->setChildrenCollapsible(false);
    rows_->setHandleWidth(1);
    rows_->addWidget(upper);
    auto* all = new QVBoxLayout(this);
    all->setContentsMargins({});
    all->addWidget(rows_);
    setFocusProxy(banner_);
    // In a low window, the text gives way first, and then the pane below, but never the lines of the header.
    splitter_->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Ignored);
    message->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    // The content of a message must not move the window's splitters.
    rows_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    setMinimumSize(banner_->minimumSizeHint());
}

void TMsgViewFrame::AddBelow(QWidget& pane) {
    const int height = std::max(kMinPaneSize, services_.settings.Get<"Viewer/QuickReplyHeight">());
    rows_->addWidget(&pane);
    rows_->setStretchFactor(0, 1);
    rows_->setStretchFactor(1, 0);
    rows_->setSizes({std::max(height, rows_->height() - height), height});
    connect(rows_, &QSplitter::splitterMoved, &pane,
            [this] { services_.settings.Set<"Viewer/QuickReplyHeight">(rows_->sizes().back()); });
}

QMenu& TMsgViewFrame::Popup(NameId layout) {
    runner_->Publish();
    return *services_.controller.PopupMenu(this, layout);
}

// ---- Loading

const ViewOptions& TMsgViewFrame::UpdateOptions(std::uint32_t folder) {
    const Settings& settings = services_.settings;
    int depth = 0;
    for (const TMsgViewFrame* frame = outer_; frame; frame = frame->outer_) ++depth;
    options_.usesPlainView = settings.Get<"Message Preview Type">() == 0;
    options_.usesBrowser =
        !settings.Get<"Viewer/UseVeloraHtmlViewer">() && services_.interfaces.Find<BrowserViewers>();
    options_.showsHeaderBlock = layout_.showsHeaderBlock;
    options_.mayNest = depth < kMaxNesting;
    options_.smileys = settings.Get<"Show smiley">() ? environment_.Smileys() : nullptr;
    options_.profiles = CopyProfiles(settings, services_.config, palette());
    options_.content = ContentOptionsOf(settings);
    options_.security = environment_.HelpFor(nullptr).security;
    options_.integrity = outer_ && outer_->ActivePart() ? IntegrityOf(*outer_->ActivePart(), outer_->options_)
                                                        : environment_.attachments.IntegrityOfFolder(folder);
    return options_;
}

void TMsgViewFrame::FollowSettings() {
    tabBar_->setDocumentMode(services_.settings.Get<"Flat Tabs">());
    if (content_) {
        const FocusKeeper keeper(*this, *pages_->parentWidget());
        const auto choices = [](const ViewOptions& options) {
            return std::tuple(options.usesPlainView, options.usesBrowser, options.smileys);
        };
        const auto before = choices(options_);
        if (choices(UpdateOptions(folder_)) != before) RebuildParts();
        header_->ShowFields(); // The time zone or the format of dates may have changed.
    }
    runner_->Publish();
}

void TMsgViewFrame::LoadMessage(MessageId message) {
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
    if (!folder) return ClearView();
    const TMsgContentLoader loader(ContentOptionsOf(services_.settings),
                                   environment_.HelpFor(&folder->Account()));
    StartLoad([=] { return loader.LoadFromFolder(*folder, message.number); }, message.folder);
    loading_ = message;
}

void TMsgViewFrame::LoadMessage(Ref<TMsgContent> content, std::uint32_t folder) {
    if (!content) return ClearView();
    StartLoad([content] { return content; }, folder);
}

void TMsgViewFrame::StartLoad(std::function<Result<Ref<TMsgContent>>()> load, std::uint32_t folder) {
    const int number = ++*messageLoads_;
    emptyTimer_.stop();
    slowLoadTimer_.start(kSlowLoad);
    silence_.start();
    arrived_ = 0;
    loading_ = failed_ = {};
    options_.isProfileChosen = false;
    if (!content_) banner_->SetText({}); // There is a message, even if it is not on display yet.
    const auto read = [load = std::move(load), options = UpdateOptions(folder), loads = messageLoads_,
                       number]() -> Result<Loaded> {
        // Messages that the user has passed must not keep a slow server from sending this one.
        const StoppableReads stoppable([&] { return *loads != number; });
        const Result<Ref<TMsgContent>> content = load();
        if (!content) return content.error();
        if (*loads != number) return Error(ErrorKind::Cancelled, {});
        Loaded loaded{*content, ListTabs(**content, options), options.integrity};
        // The first part that can be read is shown; if there is none, the last one with its problem.
        const std::size_t count = loaded.tabs.size();
        const std::size_t first =
            std::ranges::find(loaded.tabs, FindWrappedMessage(**content), &PartTab::part) -
            loaded.tabs.begin();
        for (std::size_t i = 0; i < count && *loads == number; ++i) {
            loaded.current = (first + i) % count;
            loaded.part = PreparePart(loaded.tabs[loaded.current], options);
            if (!loaded.part.problem) break;
        }
        return loaded;
    };
    RunInBackground(services_.executor, this, read, [this, number, folder](Result<Loaded> loaded) {
        if (*messageLoads_ != number) return;
        slowLoadTimer_.stop();
        if (loaded) return TakeMessage(std::move(*loaded), folder);
        failed_ = loading_;
        ShowBanner(QString::fromStdString(loaded.error().text + "\n" + loaded.error().detail).trimmed());
    });
}

void TMsgViewFrame::TakeMessage(Loaded loaded, std::uint32_t folder) {
    ++partLoads_;
    const Ref<TMsgContent> previous = std::exchange(content_, std::move(loaded.content));
    folder_ = folder;
    isDecrypting_ = false;
    options_.integrity = loaded.integrity;
    hasBrowserFailed_ = false;
    const TMailFolder* place = services_.store.FindFolderByNumber(folder);
    context_ = PictureContextOf(*content_, place ? place->GetName() : "");
    findBar_->SetHistory(Account() ? services_.store.History(*Account()) : nullptr);
    FocusKeeper keeper(*this, *pages_->parentWidget());
    // The user has deleted the last file. In the text, the next Del would delete the whole message.
    if (previous && HaveSameHeader(*previous, *content_)) keeper.LeavePane(*attachments_);
    pages_->setCurrentIndex(1);
    ShowTabs(std::move(loaded.tabs), loaded.current);
    ShowPart(std::move(loaded.part));
    CorrectMarks();
    messageShown.Notify();
}

void TMsgViewFrame::CorrectMarks() {
    MessageValues change{.setFlags = content_->MissingIndexFlags()};
    // Earlier versions have hidden the mark of files that they took for a part of the text.
    if (content_->ComputeIndexFlags() & MessageFlag::Attachments)
        change.clearFlags = content_->record.flags & MessageFlag::AttachmentsHidden;
    if ((change.setFlags || change.clearFlags) && content_->folder)
        services_.actions.Start(
            services_.actions.SetValues(content_->folder, {&content_->record.number, 1}, change));
}

void TMsgViewFrame::CancelLoad() { ++*messageLoads_; }

void TMsgViewFrame::ClearView() {
    CancelLoad();
    slowLoadTimer_.stop();
    failed_ = {};
    if (!content_ && !emptyTimer_.isActive()) return ShowBanner(Lng(NamedText::ViewerNoMessage));
    // A message often follows at once, as after a change of the folder.
    ShowBanner({});
    emptyTimer_.start(kEmptyDelay);
}

void TMsgViewFrame::ShowRetrieving() {
    const auto* fetches = services_.interfaces.Find<FetchRegistry>();
    const bool isFetching = fetches && fetches->IsMessageFetching(loading_.folder, loading_.number);
    const auto progress =
        isFetching ? fetches->GetProgress(loading_.folder, loading_.number) : FetchRegistry::Progress();
    if (std::exchange(arrived_, progress.done) != progress.done) silence_.restart();
    if (isFetching && silence_.hasExpired(kSilence.count()))
        ShowBanner(Lng(NamedText::ViewerServerSilent));
    else
        ShowBanner(progress.total == 0 ? Lng(NamedText::ViewerRetrieving)
                                       : Lng(NamedText::ViewerRetrievingPart, FormatByteSize(progress.done),
                                             FormatByteSize(progress.total)));
    if (isFetching) slowLoadTimer_.start(kSlowLoad);
}

void TMsgViewFrame::ShowBanner(const QString& text) {
    banner_->SetText(text);
    const FocusKeeper keeper(*this, *pages_->parentWidget());
    pages_->setCurrentWidget(banner_);
    if (!content_) return;
    ++partLoads_;
    content_ = nullptr;
    context_ = {};
    ShowTabs({}, 0);
    ShowPart({});
}

MessageId TMsgViewFrame::ShownMessage() const {
    if (!content_ || !content_->folder || !content_->record.number) return {};
    return {content_->folder->FolderNumber(), content_->record.number};
}

TUser* TMsgViewFrame::Account() const {
    if (content_ && content_->account) return content_->account.get();
    const TMailFolder* folder = services_.store.FindFolderByNumber(folder_);
    return folder ? &folder->Account() : nullptr;
}

void TMsgViewFrame::WithContent(std::function<void(const TMsgContent&)> use) {
    const MessageId message = selectedMessage ? selectedMessage() : ShownMessage();
    if (content_ && message == ShownMessage()) return use(*content_);
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
    if (!folder) return;
    const auto load = [=] { return TMsgContentLoader().LoadFromFolder(*folder, message.number); };
    RunInBackground(services_.executor, this, load, [this, use](const Result<Ref<TMsgContent>>& content) {
        content ? use(**content) : ShowError(this, content.error());
    });
}

void TMsgViewFrame::WithStoredMessage(std::function<void(MessageId)> use) {
    if (ShownMessage()) return use(ShownMessage());
    if (!outer_ || !outer_->ActivePart()) return;
    environment_.attachments.StoreAsMessages(
        outer_->RequestFor({outer_->ActivePart()}),
        [use](const std::vector<MessageId>& stored) { use(stored.front()); });
}

// ---- Tabs and part viewers

void TMsgViewFrame::Rebuild(const Ref<TAttach>& wanted) {
    if (!content_) return;
    std::vector<PartTab> tabs = ListTabs(*content_, UpdateOptions(folder_));
    const std::size_t index = std::ranges::find(tabs, wanted, &PartTab::part) - tabs.begin();
    const std::size_t current = index < tabs.size() ? index : 0;
    ShowTabs(std::move(tabs), current);
    tabs_.empty() ? ShowPart({}) : LoadTab(current);
}

void TMsgViewFrame::ShowTabs(std::vector<PartTab> tabs, std::size_t current) {
    tabs_ = std::move(tabs);
    current_ = current;
    const QSignalBlocker quiet(tabBar_);
    tabBar_->hide();
    while (tabBar_->count() > 0) tabBar_->removeTab(tabBar_->count() - 1);
    for (const PartTab& tab : tabs_) {
        const QString caption = QString::fromStdString(tab.caption).left(kMaxTabCaption);
        tabBar_->addTab(LiteralCaption(fontMetrics().elidedText(caption, Qt::ElideMiddle, kMaxTabCaption)));
    }
    tabBar_->setCurrentIndex(static_cast<int>(current));
    tabBar_->setVisible(tabs_.size() > 1);

    std::vector<Ref<TAttach>> files;
    if (content_)
        std::ranges::copy_if(content_->Parts(), std::back_inserter(files), [this](const auto& part) {
            return !part->fileName.empty() && !IsUnnamedText(*part) &&
                   IntegrityOf(*part, options_) != Integrity::Failed;
        });
    const bool changes = files != Attachments();
    if (changes) attachments_->SetParts(std::move(files));
    if (changes) commands_.RefreshDynamic("ViewFrameAttachments"_id);
    ArrangeAttachments();
}

void TMsgViewFrame::LoadTab(std::size_t index, int textPosition) {
    if (index >= tabs_.size()) return;
    current_ = index;
    PartTab tab = tabs_[index];
    tab.part = tab.part->Clone();
    const auto read = [tab, options = options_] { return PreparePart(tab, options); };
    RunInBackground(
        services_.executor, this, read,
        [this, textPosition, part = tab.part, number = ++partLoads_](Result<PreparedPart> prepared) {
            if (number != partLoads_) return;
            ShowPart(prepared ? std::move(*prepared)
                              : PreparedPart{.part = part, .problem = prepared.error()});
            if (textPosition > 0 && active_) active_->SetTextPosition(textPosition);
        });
}

void TMsgViewFrame::ShowPart(PreparedPart prepared) {
    const std::uint64_t size = prepared.size;
    if (prepared.part) {
        shownProfile_ = prepared.profile;
        SetActive(&ViewerFor(prepared.problem ? PartControl::Picture : tabs_[current_].viewer->control));
        active_->LoadPart(std::move(prepared));
    } else {
        SetActive(nullptr);
    }
    findBar_->SetViewer(active_);
    header_->ShowPart(size);
    runner_->Publish();
    partChanged.Notify();
}

TMsgPartViewer& TMsgViewFrame::ViewerFor(PartControl control) {
    if (control == PartControl::Browser && hasBrowserFailed_) control = PartControl::Html;
    std::unique_ptr<TMsgPartViewer>& viewer = viewers_[control];
    if (viewer) return *viewer;
    PartViewerHost& host = *this;
    switch (control) {
        case PartControl::Text:
            viewer = CreatePlainTextViewer(host);
            break;
        case PartControl::Html:
            viewer = CreateHtmlViewer(host, services_.settings, services_.config);
            break;
        case PartControl::Picture:
            viewer = std::make_unique<TMsgGraphicViewer>(host);
            break;
        case PartControl::Message:
            viewer = std::make_unique<TMsgInViewer>(*this);
            break;
        case PartControl::Browser:
            if (auto* browser = services_.interfaces.Find<BrowserViewers>()) {
                viewer = browser->CreateViewer(host);
                browserWatcher_ =
                    viewer ? EventWatcher() : browser->started.Watch([this] { BrowserStarted(); });
            }
            if (!viewer) return ViewerFor(PartControl::Html);
            ArrangeAttachments();
    }
    views_->addWidget(&viewer->GetView());
    return *viewer;
}

void TMsgViewFrame::SetActive(TMsgPartViewer* viewer) {
    TMsgPartViewer* const previous = std::exchange(active_, viewer);
    // Without a part, the pane that says why has the focus, so that keys still act on the message.
    QWidget* const page = viewer ? &viewer->GetView() : views_->widget(0);
    QWidget* const view = viewer || pages_->currentWidget() != banner_ ? page : banner_;
    if (focusProxy() == view) return;
    const bool hadFocus = hasFocus();
    views_->setCurrentWidget(page);
    setFocusProxy(view);
    if (hadFocus) setFocus();
    if (previous && previous != viewer) previous->ClearView();
}

TMsgViewFrame::PlainView TMsgViewFrame::GetPlainView() const {
    if (current_ >= tabs_.size()) return {services_.settings.Get<"Message Preview Type">() == 0, true};
    const PartTab& tab = tabs_[current_];
    ViewOptions other = options_;
    other.usesPlainView = !other.usesPlainView;
    const PartViewerClass* usual = FindPartViewerClass(*tab.part, options_);
    return {tab.viewer->control == PartControl::Text,
            tab.viewer == usual && FindPartViewerClass(*tab.part, other) != usual};
}

bool TMsgViewFrame::SelectPart(const TAttach& part) {
    const auto tab = std::ranges::find(tabs_, &part, [](const PartTab& each) { return each.part.get(); });
    if (tab != tabs_.end()) tabBar_->setCurrentIndex(static_cast<int>(tab - tabs_.begin()));
    return tab != tabs_.end();
}

bool TMsgViewFrame::NextPart(bool forward) {
    if (auto* attached = dynamic_cast<TMsgInViewer*>(active_);
        attached && attached->Frame().NextPart(forward))
        return true;
    if (tabs_.size() < 2) return false;
    const bool wraps = current_ == (forward ? tabs_.size() - 1 : 0);
    const std::size_t next = (current_ + (forward ? 1 : tabs_.size() - 1)) % tabs_.size();
    return SelectPart(*tabs_[next].part) && !wraps;
}

std::optional<TMsgTextSelection> TMsgViewFrame::GetSelection(bool wholeText) const {
    std::string text = !active_ ? "" : wholeText ? active_->GetText() : active_->GetSelectedText();
    return text.empty() ? std::nullopt : std::optional(TMsgTextSelection{std::move(text)});
}

std::string TMsgViewFrame::GetQuotableSelection() {
    // A reply to an unencrypted message would not protect what is selected in its decrypted attachment.
    const auto isSecret = [](TMsgViewFrame* frame) { return frame->RequestFor({}).isDecrypted; };
    for (TMsgViewFrame* inner : environment_.frames)
        if (isAncestorOf(inner) && inner->isVisible() && isSecret(inner) && !isSecret(this)) return {};
    return GetSelection().value_or(TMsgTextSelection()).text;
}

void TMsgViewFrame::ApplyCharset(const Charset* charset, bool stores) {
    if (!content_) return;
    const Ref<TAttach> part = ActivePart();
    if (part && !part->isBodyText && tabs_.size() > 1) {
        part->charset = charset ? charset : FindCharset(part->charsetName);
        return LoadTab(current_);
    }
    content_->SetCharset(charset);
    if (part && !part->isBodyText) part->charset = charset ? charset : FindCharset(part->charsetName);
    RebuildParts();
    if (!stores || !ShownMessage()) return;
    MessageValues values{.charset =
                             charset ? charset->Key() : CharsetKey(content_->message.Root().Charset())};
    (charset ? values.setFlags : values.clearFlags) = MessageFlag::CharsetChosen;
    services_.actions.Start(
        services_.actions.SetValues(content_->folder, {&content_->record.number, 1}, values));
}

void TMsgViewFrame::ChooseProfile(std::uint32_t profile) {
    options_.profile = profile;
    options_.isProfileChosen = true;
    RebuildParts();
}

// ---- What part viewers ask for

std::optional<std::string> TMsgViewFrame::RequestPicture(std::string_view address, const std::string& base) {
    if (!content_) return std::nullopt;
    if (const auto* smiley = options_.smileys ? options_.smileys->List().FindByAddress(address) : nullptr)
        return options_.smileys->ReadPicture(*smiley);
    const PictureSource source{IsDecrypted() ? PictureOrigin::Decrypted : PictureOrigin::Received,
                               content_.get(), context_, base};
    return ResolvePicture(address, source,
                          [this]() -> TDLManager& { return environment_.pictures.Downloads(); });
}

std::vector<std::string> TMsgViewFrame::BlockedPictures() const {
    const TDLManager* downloads = environment_.pictures.DownloadsIfStarted();
    const bool showsPage = ActivePart() && (tabs_[current_].viewer->control == PartControl::Html ||
                                            tabs_[current_].viewer->control == PartControl::Browser);
    return downloads && showsPage && !IsDecrypted() ? downloads->BlockedOf(context_)
                                                    : std::vector<std::string>();
}

// A question about the link runs an event loop, in which the viewer that reported the click may be reloaded.
void TMsgViewFrame::FollowLink(const std::string& link) {
    QTimer::singleShot(0, this, [this, link] { OpenLink(services_, link, this, Origin()); });
}

void TMsgViewFrame::ShowPopup(QPoint globalPoint) {
    runner_->RememberLink();
    const bool isPicture = dynamic_cast<TMsgGraphicViewer*>(active_);
    Popup(isPicture ? "ViewFrame_PictureViewerPopup"_id : "ViewFrame_ViewPopup"_id).popup(globalPoint);
}

void TMsgViewFrame::SelectionChanged() {
    if (active_) runner_->PublishSelection();
    if (active_ && outer_) outer_->SelectionChanged();
}

void TMsgViewFrame::StartSearch(const QString& textAtCaret) {
    if (editctl::HasEditorPreference(editctl::EditorPreference::FindTextAtCaret))
        findBar_->SetText(textAtCaret);
    findBar_->SetWanted(true);
}

void TMsgViewFrame::BrowserStarted() {
    const bool isForBrowser =
        current_ < tabs_.size() && tabs_[current_].viewer->control == PartControl::Browser;
    if (!isForBrowser || hasBrowserFailed_ || !active_) return;
    if (const auto position = active_->GetHandoverPosition()) LoadTab(current_, *position);
}

void TMsgViewFrame::BrowserFailed() {
    hasBrowserFailed_ = true;
    ArrangeAttachments();
    LoadTab(current_);
}

// ---- Layout and attachments

void TMsgViewFrame::SetLayout(const PlaceSettings& layout) {
    const FocusKeeper keeper(*this, *pages_->parentWidget());
    const PlaceSettings before = std::exchange(layout_, layout);
    SavePlaceSettings(services_.settings, place_, layout_);
    ArrangeAttachments();
    runner_->Publish();
    if (!content_ || before.showsHeaderBlock == layout.showsHeaderBlock) return;
    RebuildParts();
    if (!layout.showsHeaderBlock || tabs_.empty()) return;
    const auto carrier =
        std::ranges::find_if(tabs_, [](const PartTab& tab) { return !tab.rawHeader.empty(); });
    SelectPart(*(carrier == tabs_.end() ? tabs_.back() : *carrier).part);
}

bool TMsgViewFrame::HasFiles() const {
    if (!content_ || Attachments().empty()) return false;
    const auto browser = viewers_.find(PartControl::Browser);
    const bool hasBrowser =
        options_.usesBrowser && !hasBrowserFailed_ && browser != viewers_.end() && browser->second;
    return content_->ComputeIndexFlags() & MessageFlag::Attachments ||
           (!hasBrowser && std::ranges::any_of(Attachments(), [](const Ref<TAttach>& part) {
               return IsPictureForBrowser(part->contentType);
           }));
}

void TMsgViewFrame::ArrangeAttachments() {
    using enum PanePlacement;
    header_->ShowMessage(); // It may have the button for them.
    attachments_->setVisible(layout_.attachViewMode == AttachViewMode::Pane && HasFiles());
    if (attachments_->isHidden()) return;
    const PanePlacement placement = layout_.panePlacement;
    const bool isWide = placement == Top || placement == Bottom;
    const int index = placement == Left || placement == Top ? 0 : 1;
    attachments_->SetLook(isWide, layout_.hasSmallIcons);
    attachments_->setMinimumSize(kMinPaneSize, kMinPaneSize);
    splitter_->setOrientation(isWide ? Qt::Vertical : Qt::Horizontal);
    if (splitter_->indexOf(attachments_) != index) splitter_->insertWidget(index, attachments_);
    splitter_->setStretchFactor(index, 0);
    splitter_->setStretchFactor(1 - index, 1);

    const int room = isWide ? height() : width();
    const bool followsContent = layout_.paneSize == PlaceSettings::kUnchangedPaneSize;
    const int size =
        std::min(followsContent ? attachments_->ExtentOfContent(width()) : layout_.paneSize, room * 2 / 3);
    splitter_->setSizes(index == 0 ? QList{size, room - size} : QList{room - size, size});
}

const std::vector<Ref<TAttach>>& TMsgViewFrame::Attachments() const { return attachments_->Parts(); }

std::vector<Ref<TAttach>> TMsgViewFrame::SelectedAttachments() const { return attachments_->SelectedParts(); }

AttachmentRequest TMsgViewFrame::RequestFor(std::vector<Ref<TAttach>> parts) {
    AttachmentRequest request{content_, std::move(parts), folder_, Origin().number, IsDecrypted(), this};
    // Opening one attached message also stores its siblings, so every part counts.
    if (content_)
        for (const Ref<TAttach>& part : content_->Parts())
            request.integrity = std::max(request.integrity, IntegrityOf(*part, options_));
    return request;
}

std::vector<Ref<TAttach>> TMsgViewFrame::DeletableOf(std::vector<Ref<TAttach>> parts) const {
    const TMailFolder* folder = services_.store.FindFolderByNumber(ShownMessage().folder);
    if (!folder || folder->IsTemporary() || isShowOnly_) return {};
    std::erase_if(parts, [wrapped = FindWrappedMessage(*content_)](const Ref<TAttach>& part) {
        return part->isInline && part == wrapped;
    });
    return parts;
}

void TMsgViewFrame::ShowOnly() {
    isShowOnly_ = true;
    const std::vector<NameId> handled = listCommands_.HandledCommands();
    for (const auto& property : listCommands_.Properties())
        if (std::ranges::count(handled, property->Id()) == 0) property->SetVisible(false);
    runner_->Publish();
}

void TMsgViewFrame::RunAttachAction(AttachAction action, std::vector<Ref<TAttach>> parts) {
    if (action == AttachAction::Delete) parts = DeletableOf(std::move(parts));
    environment_.attachments.Run(action, RequestFor(std::move(parts)));
}

}
