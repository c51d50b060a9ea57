/*
 * Shows the preference pages as a tree beside a stack, and writes the edited values back when the
 * dialog is accepted. The page table is filtered once, in the constructor, by the available
 * sections and the user's restrictions. After that the tree leads: showing a page or stepping to
 * it sets the current node, whose signal activates the page and builds it on the first visit.
 * Accepting checks the sections built so far, lets them commit into a copy of the settings,
 * applies the differences and then notifies the sections.
 */
#include "settings/preferences/GlobalPrefDlg.h"

#include <QDialogButtonBox>
#include <QHBoxLayout>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QShortcut>
#include <QStackedWidget>
#include <QTreeWidget>
#include <QWindow>
#include <algorithm>
#include <optional>

#include "settings/preferences/PageSection.h"
#include "settings/preferences/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/NarrowPage.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/TextNames.h"
#include "ui/shell/Services.h"
#include "ui/shell/UserRights.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::preferences {
namespace {

constexpr std::string_view kPlaceSection = "\\GlbPrefsV3";

struct PageInfo {
    PreferencePage page;
    TextId caption;
    bool isChild = false; // of the nearest earlier page that is none; it is hidden with that page
    std::optional<Restriction> hiddenBy = {};
};

using P = PreferencePage;
// The order matters: it is the order in the tree, it decides which page a child belongs to, and
// the index in this table is the position that callers see. An inserted row therefore shifts the
// positions after it.
constexpr PageInfo kPages[] = {
    {.page = P::General, .caption = Text::General},
    {.page = P::System, .caption = NamedText::PfSystem, .hiddenBy = Restriction::User},
    {.page = P::Applications, .caption = NamedText::PfApplications, .hiddenBy = Restriction::User},
    {.page = P::AddressHistory, .caption = Text::AddressHistory},
    {.page = P::MessageList, .caption = NamedText::PfMessageList, .hiddenBy = Restriction::MessageList},
    {.page = P::DateTime, .caption = NamedText::PfDateTimeFormat, .isChild = true},
    {.page = P::ColorGroups, .caption = NamedText::PfColourGroups, .isChild = true},
    {.page = P::ViewModes, .caption = NamedText::PfViewModes, .isChild = true},
    {.page = P::Tabs, .caption = NamedText::PfTabs, .isChild = true},
    {.page = P::Ticker, .caption = NamedText::PfMailTicker, .isChild = true},
    {.page = P::Tags, .caption = NamedText::PfMessageTags, .isChild = true},
    {.page = P::ViewerEditor, .caption = NamedText::PfViewerEditor, .hiddenBy = Restriction::Editor},
    {.page = P::Editor, .caption = NamedText::PfEditorPreferences, .isChild = true},
    {.page = P::Headers,
     .caption = NamedText::PfMessageHeaders,
     .isChild = true,
     .hiddenBy = Restriction::MessageList},
    {.page = P::HeaderLayout,
     .caption = NamedText::PfHeaderLayout,
     .isChild = true,
     .hiddenBy = Restriction::MessageList},
    {.page = P::Profiles, .caption = NamedText::PfViewerEditorProfiles, .isChild = true},
    {.page = P::ProfileLayout, .caption = NamedText::PfProfileLayout, .isChild = true},
    {.page = P::HtmlViewer, .caption = NamedText::PfHtmlViewer, .isChild = true},
    {.page = P::SourceViewer, .caption = NamedText::PfSourceViewer, .isChild = true},
    {.page = P::Warnings, .caption = NamedText::PfVirusTrojanAlert, .hiddenBy = Restriction::User},
    {.page = P::AntiVirus, .caption = NamedText::PfAntiVirus, .isChild = true},
    {.page = P::AntiSpam, .caption = NamedText::PfAntiSpam, .isChild = true},
    {.page = P::PlugIns, .caption = NamedText::PfPlugIns, .hiddenBy = Restriction::User},
    {.page = P::Other, .caption = NamedText::PfOtherOptions},
    {.page = P::Charsets,
     .caption = NamedText::PfCharacterSetsXlat,
     .isChild = true,
     .hiddenBy = Restriction::Charsets},
    {.page = P::Confirmations, .caption = NamedText::PfConfirmations, .isChild = true},
    {.page = P::SubmissionForms,
     .caption = NamedText::PfSubmissionForms,
     .isChild = true,
     .hiddenBy = Restriction::User},
    {.page = P::HotKeys,
     .caption = NamedText::PfSystemHotKeys,
     .isChild = true,
     .hiddenBy = Restriction::HotKeys},
    {.page = P::Organizer, .caption = NamedText::PfSmartjox, .isChild = true, .hiddenBy = Restriction::User},
    {.page = P::Hints, .caption = NamedText::PfHints, .isChild = true},
};

// The temporary item asks the widget's size policy and layout, and does not delete the widget when
// it goes away.
bool GrowsVertically(QWidget& widget) { return QWidgetItem(&widget).expandingDirections() & Qt::Vertical; }

}

void ApplyChanges(Settings& settings, const TDataContainer& before, const TDataContainer& edited) {
    TDataContainer changes;
    // Entries missing from `edited` are not looked at, so a value cannot be removed this way.
    for (const auto& [id, value] : edited.Entries())
        if (const auto* old = before.Find(id); !old || *old != value) changes.SetValue(id, value);
    if (changes.Count() > 0) settings.Apply(changes);
}

TGlobalPrefDlg::TGlobalPrefDlg(Services& services, std::vector<SectionSource> sources, QWidget* owner)
    : services_(services),
      sources_(std::move(sources)),
      tree_(MakeTree("tvTree", NamedText::PfPages)),
      title_(MakeLiteralLabel({})),
      book_(new QStackedWidget) {
    setObjectName("GlobalPrefDlg");
    setWindowTitle(Lng(NamedText::PfVeloraPreferences));
    book_->setObjectName("Book");
    QFont heading = font();
    heading.setBold(true);
    heading.setPointSizeF(heading.pointSizeF() * 1.25);
    title_->setFont(heading);
    title_->setIndent(style()->pixelMetric(QStyle::PM_LayoutLeftMargin));

    auto* right = new QVBoxLayout;
    right->addWidget(title_);
    right->addWidget(book_, 1);
    auto* columns = new QHBoxLayout;
    columns->addWidget(tree_);
    columns->addLayout(right, 1);
    auto* all = new QVBoxLayout(this);
    all->addLayout(columns, 1);
    QDialogButtonBox* buttons = MakeOkCancel(*this);
    all->addWidget(buttons);
    QPushButton* help = buttons->addButton(Lng(NamedText::PageHelp), QDialogButtonBox::HelpRole);
    help->setObjectName("bHelp");
    connect(help, &QPushButton::clicked, this, [this] { ShowHelp(services_); });

    // Comes before the size is worked out below, because it sets the width of the tree.
    ListPages();
    connect(tree_, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem* node) {
        // ListPages creates each node together with its entry in pages_, so the search finds it.
        if (node) Activate(*std::ranges::find(pages_, node, &Page::node));
    });
    new QShortcut(Qt::CTRL | Qt::Key_Tab, this, [this] { Step(1); });
    new QShortcut(Qt::CTRL | Qt::SHIFT | Qt::Key_Tab, this, [this] { Step(-1); });

    const QSize wanted(tree_->minimumWidth() + fontMetrics().averageCharWidth() * 106,
                       fontMetrics().height() * 47);
    resize(wanted.boundedTo(screen()->availableSize() * 0.95));
    // The owner is not the parent, because it may close meanwhile, like a window whose message is deleted.
    if (owner && owner->window()->isVisible()) {
        // windowHandle() is null until the native window exists, and the dialog has not been shown
        // yet.
        create();
        windowHandle()->setTransientParent(owner->window()->windowHandle());
    }
    LoadFormSizes(*this, kPlaceSection);
    // Taken after the saved size is loaded, so an untouched dialog saves nothing when it closes.
    ownSize_ = size();
    tree_->setFocus();
}

// The sections go first, because they use their widgets.
TGlobalPrefDlg::~TGlobalPrefDlg() {
    // If the current item changed while the tree is torn down, the handler would look up its node
    // in a list that is already empty.
    tree_->disconnect(this);
    pages_.clear();
}

void TGlobalPrefDlg::ListPages() {
    QTreeWidgetItem* parent = nullptr;
    for (const PageInfo& info : kPages) {
        const bool isListed = std::ranges::count(sources_, info.page, &SectionSource::page) > 0 &&
                              !(info.hiddenBy && IsRestricted(services_.interfaces, *info.hiddenBy));
        // A hidden top-level page leaves the parent null, so its children are skipped as well:
        // with Restriction::MessageList the pages from DateTime to Tags disappear together with
        // MessageList.
        if (!info.isChild) parent = nullptr;
        if (!isListed || (info.isChild && !parent)) continue;
        auto* node = info.isChild ? new QTreeWidgetItem(parent) : parent = new QTreeWidgetItem(tree_);
        node->setText(0, Lng(info.caption));
        pages_.push_back({int(&info - kPages), node});
    }
    // While the width is measured, the nodes are open and the last column does not stretch.
    // Otherwise the captions of children would not count, and the column would report the width of
    // the view.
    tree_->expandAll();
    tree_->header()->setStretchLastSection(false);
    tree_->resizeColumnToContents(0);
    tree_->setFixedWidth(tree_->columnWidth(0) + tree_->verticalScrollBar()->sizeHint().width() +
                         2 * fontMetrics().averageCharWidth());
    tree_->header()->setStretchLastSection(true);
    // Closed only after measuring, so that opening it later does not need a wider tree.
    for (const Page& page : pages_)
        if (kPages[page.position].page == P::Other) page.node->setExpanded(false);
}

bool TGlobalPrefDlg::ShowPage(PreferencePage wanted) {
    const auto found =
        std::ranges::find(pages_, wanted, [](const Page& page) { return kPages[page.position].page; });
    if (found != pages_.end()) ShowPosition(found->position);
    return found != pages_.end();
}

void TGlobalPrefDlg::ShowPosition(int position) {
    if (pages_.empty()) return;
    const auto found = std::ranges::find(pages_, position, &Page::position);
    QTreeWidgetItem* node = (found == pages_.end() ? pages_.front() : *found).node;
    if (node->parent()) node->parent()->setExpanded(true);
    // If the node was not current yet, the signal leads to Activate, which builds and shows the
    // page.
    tree_->setCurrentItem(node);
}

int TGlobalPrefDlg::Position() const { return pages_.empty() ? 0 : pages_[current_].position; }

void TGlobalPrefDlg::Step(int distance) {
    // Adding the size keeps the sum from falling below zero: with 5 pages, index 0 and distance -1
    // give (0 + 5 - 1) % 5 = 4, the last page.
    if (!pages_.empty()) ShowPosition(pages_[(current_ + pages_.size() + distance) % pages_.size()].position);
}

void TGlobalPrefDlg::Build(Page& page) {
    auto* content = new QWidget;
    auto* column = new QVBoxLayout(content);
    column->setContentsMargins({});
    column->setSpacing(0);
    bool grows = false;
    for (const SectionSource& source : sources_) {
        if (source.page != kPages[page.position].page) continue;
        QWidget* widget = page.sections.emplace_back(source.make())->Widget();
        if (widget->layout()) widget->layout()->unsetContentsMargins(); // All sections line up.
        column->addWidget(widget, GrowsVertically(*widget));
        grows |= GrowsVertically(*widget);
    }
    // If no section takes the spare height, the stretch keeps them together at the top.
    if (!grows) column->addStretch(1);
    KeepWheelFromControls(*content);
    page.area = new QScrollArea;
    page.area->setFrameShape(QFrame::NoFrame);
    page.area->setFocusPolicy(Qt::NoFocus);
    page.area->setWidgetResizable(true);
    page.area->setWidget(content);
    book_->addWidget(page.area);

    // The dialog grows for long texts, and they are broken where the screen is too narrow.
    const int room = screen()->availableSize().width() - tree_->minimumWidth() - 4 * fontMetrics().height();
    const int scrollBar = page.area->verticalScrollBar()->sizeHint().width();
    NarrowPage(*content, room - scrollBar);
    const int needed = content->minimumSizeHint().width() + scrollBar;
    // Has to be asked before the layouts are activated, since they may enlarge the dialog. That
    // growth is not the user's choice, so ownSize_ follows it. Once the user has resized the
    // dialog, ownSize_ stays as it is.
    const bool hasOwnSize = size() == ownSize_;
    // On a screen 1366 wide, with a tree of 240 and a text height of 16, room is 1366 - 240 - 64 =
    // 1062. A page that needs 1200 gets 1062, one that needs 500 gets 500, and a negative room
    // becomes 0.
    page.area->setMinimumWidth(std::max(std::min(needed, room), 0));
    // Activating the layouts now, the inner one first, makes the new size known before it is read
    // below.
    book_->layout()->activate();
    layout()->activate();
    if (hasOwnSize) ownSize_ = size();
}

void TGlobalPrefDlg::Activate(Page& page) {
    if (!page.area) Build(page);
    page.node->setExpanded(true);
    current_ = &page - pages_.data();
    title_->setText(page.node->text(0));
    SetTabOrderByLayout(*this);
    book_->setCurrentWidget(page.area);
}

// Pages that were never shown have no sections, so they take no part here. The checks all come
// before the first commit: a single refusal leaves the settings as they were and the dialog open.
void TGlobalPrefDlg::accept() {
    std::vector<PreferenceSection*> sections;
    for (const Page& page : pages_)
        for (const auto& section : page.sections) {
            if (!section->Check()) {
                // Asked before the page is shown, because changing pages can move the focus.
                QWidget* offending = page.area->focusWidget();
                ShowPosition(page.position);
                if (offending) offending->setFocus();
                return;
            }
            sections.push_back(section.get());
        }
    const TDataContainer before = services_.settings.Copy();
    TDataContainer edited = before;
    std::vector<Error> errors;
    // A failed commit stops neither the other sections nor the closing of the dialog. Errors with
    // the same text are shown once.
    for (PreferenceSection* section : sections)
        if (const Status stored = section->Commit(edited);
            !stored && std::ranges::count(errors, stored.error().text, &Error::text) == 0)
            errors.push_back(stored.error());
    ApplyChanges(services_.settings, before, edited);
    for (PreferenceSection* section : sections) section->Applied();
    for (const Error& error : errors) ShowError(this, error);
    QDialog::accept();
}

void TGlobalPrefDlg::done(int result) {
    // QDialog's accept and reject both end in done, so a chosen size is saved after Cancel too.
    if (size() != ownSize_) SaveFormSizes(*this, kPlaceSection);
    QDialog::done(result);
}

}
