#include "tools/ui/finder/SearchForm.h"

#include <QCheckBox>
#include <QDateEdit>
#include <QFormLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QSpinBox>
#include <QStackedWidget>
#include <QTimer>
#include <algorithm>

#include "filters/conditions/ConditionKinds.h"
#include "filters/ui/conditions/ConditionFrame.h"
#include "msglist/selector/FolderView.h"
#include "store/folders/MailStore.h"
#include "tools/VirtualFolder.h"
#include "tools/ui/finder/ConditionRows.h"
#include "tools/ui/finder/TextNames.h"
#include "ui/base/DateFields.h"
#include "ui/base/Lng.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/Services.h"
#include "ui/widgets/HistoryCombo.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::tools {

namespace {

using namespace rows;
using P = TFindMsgParams;

constexpr PageRow Box(const char* name, TextId caption) { return Plain(PageRow::Check, name, caption); }

constexpr PageRow kScope[] = {
    Heading("lScope", NamedText::FinderScope),
    Box("cbWSEverywhere", NamedText::FinderEverywhere),
    Box("cbWSText", NamedText::FinderInText),
    SameLine(Box("cbWSSender", NamedText::FinderInSender)),
    SameLine(Box("cbWSRecipient", NamedText::FinderInRecipient)),
    SameLine(Box("cbWSSubject", NamedText::FinderInSubject)),
    Box("cbWSHeaders", NamedText::FinderInHeaders),
    SameLine(Box("cbWSMemo", NamedText::FinderInMemo)),
    SameLine(Box("cbWSAttachmentNames", NamedText::FinderInAttachments)),
    SameLine(Box("cbTags", NamedText::FinderInTags)),
};
// By their bits in the scope mask.
constexpr const char* kScopeBoxes[] = {"cbWSText",      "cbWSSender", "cbWSRecipient",       "cbWSSubject",
                                       "cbWSHeaders",   "cbWSMemo",   "cbWSAttachmentNames", "cbTags",
                                       "cbWSEverywhere"};
constexpr unsigned kEachPart = 0xff, kEverywhere = 0x100;

constexpr Range kKilobytes{0, 10'000'000};
constexpr PageRow kAttributeRows[] = {
    Box("cbCase", NamedText::FinderCase),
    Box("cbWords", NamedText::FinderWords),
    Box("cbEncrypted", NamedText::FinderEncrypted),
    Box("cbAttach", NamedText::FinderAttachments),
    Box("cbReplied", NamedText::FinderNotReplied),
    Box("cbParked", NamedText::FinderParked),
    Box("cbUnread", NamedText::FinderUnread),
    Box("cbFlagged", NamedText::FinderFlagged),
    Plain(PageRow::Custom, "pnValues"),
};
constexpr std::pair<const char*, bool P::*> kSwitches[] = {
    {"cbCase", &P::matchCase},         {"cbWords", &P::wholeWords},   {"cbEncrypted", &P::inEncrypted},
    {"cbAttach", &P::withAttachments}, {"cbReplied", &P::notReplied}, {"cbParked", &P::parked},
    {"cbUnread", &P::unread},          {"cbFlagged", &P::flagged},    {"cbBefore", &P::testsBefore},
    {"cbAfter", &P::testsAfter},       {"cbLarger", &P::testsLarger}, {"cbSmaller", &P::testsSmaller},
    {"cbIsColor", &P::testsColour}};
constexpr std::pair<const char*, std::chrono::sys_days P::*> kDays[] = {{"meBefore", &P::before},
                                                                        {"meAfter", &P::after}};
constexpr std::pair<const char*, std::int32_t P::*> kSizes[] = {{"eLarger", &P::largerThanKB},
                                                                {"eSmaller", &P::smallerThanKB}};

enum LookIn { kSelectedFolders, kCurrentAccount, kAllAccounts };

QDate Epoch() { return {1970, 1, 1}; }

unsigned ScopeOf(const SettingsPage& page) {
    unsigned mask = 0;
    for (unsigned bit = 1; const char* name : kScopeBoxes) {
        if (page.Get<QCheckBox>(name).isChecked()) mask |= bit;
        bit <<= 1;
    }
    return mask;
}

// On a small screen, contents that are too high scroll. Without this, Qt squeezes them.
QScrollArea* MakeColumnScrollable(QWidget& column) {
    auto* area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setFocusPolicy(Qt::NoFocus);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    area->setWidgetResizable(true);
    area->setWidget(&column);
    const auto fitWidth = [area] {
        const QScrollBar* bar = area->verticalScrollBar();
        area->setMinimumWidth(area->widget()->minimumSizeHint().width() +
                              (bar->maximum() > 0 ? bar->sizeHint().width() : 0));
    };
    QObject::connect(area->verticalScrollBar(), &QScrollBar::rangeChanged, area, fitWidth);
    QObject::connect(area->horizontalScrollBar(), &QScrollBar::rangeChanged, area, fitWidth); // other texts
    fitWidth();
    return area;
}

}

SearchForm::SearchForm(Services& services, Ref<TUser> account)
    : QSplitter(Qt::Vertical),
      services_(services),
      account_(std::move(account)),
      modes_(new QStackedWidget),
      rows_(new ConditionRows(services.store.History(*account_))),
      condition_(new filters::TConditionFrame(services, filters::ConditionEditor::Search)),
      query_(new HistoryCombo),
      scope_(new SettingsPage("gScope", kScope, services.secrets)),
      attributes_(new SettingsPage("tsOptions", kAttributeRows, services.secrets)),
      tree_(new FolderView(services.store)),
      lookIn_(new QComboBox) {
    setObjectName("tsSearch");
    setChildrenCollapsible(false);
    setContentsMargins(8, 8, 8, 8);
    setHandleWidth(12);
    condition_->setObjectName("cfFilter");
    modes_->addWidget(rows_);
    modes_->addWidget(condition_);
    modes_->addWidget(BuildWebPanel());
    addWidget(modes_);
    addWidget(BuildFolderPanel());
    setStretchFactor(1, 1);
    setSizes({200, 300});
    BuildAttributes();
    KeepWheelFromControls(*lookIn_);
    KeepWheelFromControls(*attributes_);
    attributesPage_ = MakeColumnScrollable(*attributes_);
}

QWidget* SearchForm::BuildWebPanel() {
    auto* panel = new QWidget;
    panel->setObjectName("pnWebSearch");
    query_->setObjectName("eWebSearch");
    query_->FillCombo(services_.store.History(*account_), "WebLikeSearch");
    auto* form = new QFormLayout(panel);
    form->setContentsMargins({});
    form->addRow(Lng(NamedText::FinderSearchFor), query_);
    form->addRow(scope_);
    for (const char* name : kScopeBoxes)
        connect(&scope_->Get<QCheckBox>(name), &QCheckBox::clicked, this, [this, name](bool isChecked) {
            if (name != std::end(kScopeBoxes)[-1])
                SetScope(ScopeOf(*scope_) & kEachPart);
            else if (isChecked)
                SetScope(kEverywhere);
        });
    SetScope(kEverywhere);
    return panel;
}

void SearchForm::SetScope(unsigned mask) {
    if (mask & kEverywhere || mask == kEachPart) mask = kEverywhere | kEachPart;
    for (const char* name : kScopeBoxes) {
        scope_->Get<QCheckBox>(name).setChecked(mask & 1);
        mask >>= 1;
    }
}

QWidget* SearchForm::BuildFolderPanel() {
    tree_->setObjectName("xtFolders");
    tree_->installEventFilter(this);
    tree_->Columns().AddColumn(FolderColumn::Name);
    tree_->SetShowHeader(false);
    tree_->ShowTree({.isListed = [](const TMailFolder& folder) { return folder.Account().IsAccessible(); },
                     .hasCheckBox = [](const TMailFolder& folder) { return !folder.IsVirtual(); },
                     .expandAsStored = true});
    connect(tree_, &TXTreeView::ItemChecked, this, [this](TreeNode node, bool isChecked) {
        const TMailFolder* folder = tree_->FolderAt(node);
        if (folder && folder->IsRoot()) tree_->Nodes().SetCheckedTree(node, isChecked);
    });
    lookIn_->setObjectName("cbTarget");
    lookIn_->addItems({Lng(NamedText::FinderSelectedFolders),
                       QString::fromStdString(FormatText(
                           NamedText::FinderCurrentAccount,
                           account_->IsRoot() ? GetLng(Text::CommonFolders) : account_->GetName())),
                       Lng(NamedText::FinderAllAccounts)});
    connect(lookIn_, &QComboBox::currentIndexChanged, this, &SearchForm::ChangeLookIn);
    auto* label = new QLabel(Lng(NamedText::FinderLookIn));
    label->setBuddy(lookIn_);
    tree_->setAccessibleName(label->text().remove(u'&'));

    auto* side = new QVBoxLayout(new QWidget);
    side->setContentsMargins({});
    side->addWidget(label);
    side->addWidget(lookIn_);
    side->addSpacing(8);
    constexpr struct {
        const char* name;
        TextId caption;
        Branch branch;
        Checking how;
    } kButtons[] = {{"bSelectAll", NamedText::FinderSelectAll, Branch::WholeTree, Checking::Check},
                    {"bUnselectAll", NamedText::FinderDeselectAll, Branch::WholeTree, Checking::Uncheck},
                    {"bSelAccount", NamedText::FinderSelectAccount, Branch::Account, Checking::Check},
                    {"bUnselAccount", NamedText::FinderDeselectAccount, Branch::Account, Checking::Uncheck}};
    for (const auto& each : kButtons) {
        auto* button = new QPushButton(Lng(each.caption));
        button->setObjectName(each.name);
        connect(button, &QPushButton::clicked, this, [this, each] { Check(each.branch, each.how); });
        side->addWidget(button);
    }
    side->addStretch();
    auto* line = new QHBoxLayout(new QWidget);
    line->setContentsMargins({});
    line->addWidget(tree_, 1);
    line->addWidget(MakeColumnScrollable(*side->parentWidget()));
    return line->parentWidget();
}

void SearchForm::BuildAttributes() {
    auto* form = new QFormLayout;
    form->setFieldGrowthPolicy(QFormLayout::FieldsStayAtSizeHint);
    static_cast<QBoxLayout*>(attributes_->Get<QWidget>("pnValues").layout())->addLayout(form);
    const auto add = [&](const char* name, TextId caption, const char* fieldName, QWidget* field) {
        auto* box = new QCheckBox(Lng(caption));
        box->setObjectName(name);
        field->setObjectName(fieldName);
        field->setAccessibleName(box->text().remove(u'&'));
        field->setEnabled(false);
        field->setMinimumWidth(160);
        connect(box, &QCheckBox::toggled, field, &QWidget::setEnabled);
        form->addRow(box, field);
    };
    const auto day = [] {
        auto* edit = new QDateEdit(QDate::currentDate());
        edit->setCalendarPopup(true);
        edit->setDisplayFormat(WholeYearDateFormat());
        return edit;
    };
    const auto size = [] {
        auto* edit = new QSpinBox;
        edit->setRange(kKilobytes.low, kKilobytes.high);
        edit->setSuffix(u' ' + Lng(NamedText::FinderKilobytes));
        return edit;
    };
    auto* colours = new QComboBox;
    colours->installEventFilter(this);
    add("cbBefore", NamedText::FinderBefore, "meBefore", day());
    add("cbAfter", NamedText::FinderAfter, "meAfter", day());
    add("cbLarger", NamedText::FinderLarger, "eLarger", size());
    add("cbSmaller", NamedText::FinderSmaller, "eSmaller", size());
    add("cbIsColor", NamedText::FinderColour, "cbColor", colours);
    ListColours();
}

void SearchForm::ListColours() {
    const std::vector<TColorGroup> groups = services_.store.ColorGroups().Groups();
    if (groups == colourGroups_) return;
    colourGroups_ = groups;
    auto& colours = attributes_->Get<QComboBox>("cbColor");
    const QVariant chosen = colours.currentData();
    colours.clear();
    for (const TColorGroup& group : groups)
        colours.addItem(QString::fromStdString(group.GetCaption()), static_cast<int>(group.GetKey()));
    colours.setCurrentIndex(std::max(0, colours.findData(chosen)));
}

bool SearchForm::eventFilter(QObject* object, QEvent* event) {
    // Enter starts the search. The tree would open or close a folder that has others below, so the key goes
    // on to the window.
    if (object == tree_) {
        const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
        if (key != Qt::Key_Return && key != Qt::Key_Enter) return false;
        event->ignore();
        return true;
    }
    // The groups may have been edited while the list was out of use.
    if (event->type() == QEvent::Show || event->type() == QEvent::WindowActivate) ListColours();
    return QSplitter::eventFilter(object, event);
}

QWidget& SearchForm::AttributesPage() const { return *attributesPage_; }
SearchForm::Mode SearchForm::GetMode() const { return static_cast<Mode>(modes_->currentIndex()); }
void SearchForm::SetMode(Mode mode) { modes_->setCurrentIndex(static_cast<int>(mode)); }

void SearchForm::FocusText() {
    if (GetMode() == Mode::Simple) return rows_->FocusFirstText();
    (GetMode() == Mode::WebLike ? static_cast<QWidget*>(query_) : condition_)->setFocus();
    if (GetMode() == Mode::WebLike) query_->lineEdit()->selectAll();
}

void SearchForm::SetSearchText(const std::string& searchText) {
    const std::string body(BodyOfSearchText(searchText));
    if (searchText.starts_with('?')) {
        SetMode(Mode::Advanced);
        condition_->SetConditionText(body);
    } else if (searchText.starts_with('@')) {
        SetMode(Mode::WebLike);
        const QString text = QString::fromStdString(body);
        SetScope(text.section(u':', 0, 0).toUInt(nullptr, 16));
        query_->setEditText(text.section(u':', 1));
    } else {
        SetMode(Mode::Simple);
        rows_->SetSearchText(searchText);
    }
}

TFindMsgParams SearchForm::GetParams() const {
    TFindMsgParams params;
    if (GetMode() == Mode::Advanced) {
        // The page of attributes is hidden in this mode, so it must not narrow the search.
        params.searchText = "?\r\n" + condition_->GetConditionText();
        return params;
    }
    params.searchText = GetMode() == Mode::Simple
                            ? rows_->GetSearchText()
                            : "@\r\n" + QString::asprintf("%2.2x:", ScopeOf(*scope_)).toStdString() +
                                  query_->currentText().toStdString();
    for (const auto& [name, member] : kSwitches)
        params.*member = attributes_->Get<QCheckBox>(name).isChecked();
    for (const auto& [name, member] : kDays)
        params.*member = std::chrono::sys_days(
            std::chrono::days(Epoch().daysTo(attributes_->Get<QDateEdit>(name).date())));
    for (const auto& [name, member] : kSizes) params.*member = attributes_->Get<QSpinBox>(name).value();
    params.colour = attributes_->Get<QComboBox>("cbColor").currentData().toInt();
    return params;
}

std::string SearchForm::GetNarrowingBoxes() const {
    if (GetMode() == Mode::Advanced) return {}; // as in GetParams
    std::vector<std::string> captions;
    for (const auto& [name, member] : kSwitches)
        if (const auto& box = attributes_->Get<QCheckBox>(name); box.isChecked() && member != &P::inEncrypted)
            captions.push_back(box.text().remove(u'&').toStdString());
    return Join(captions, ", ");
}

std::vector<TMailFolder*> SearchForm::GetFolders() const {
    std::vector<TMailFolder*> folders = tree_->CheckedFolders();
    std::erase_if(folders, [](const TMailFolder* folder) {
        return !folder->HasMessageBase() || !folder->Account().IsAccessible();
    });
    return folders;
}

void SearchForm::Restore(const TSearchHistoryItem& item) {
    const TFindMsgParams& params = item.params;
    SetSearchText(params.searchText);
    for (const auto& [name, member] : kSwitches) attributes_->Get<QCheckBox>(name).setChecked(params.*member);
    for (const auto& [name, member] : kDays)
        if (const auto days = (params.*member).time_since_epoch().count(); days > 0)
            attributes_->Get<QDateEdit>(name).setDate(Epoch().addDays(days));
    for (const auto& [name, member] : kSizes) attributes_->Get<QSpinBox>(name).setValue(params.*member);
    auto& colours = attributes_->Get<QComboBox>("cbColor");
    colours.setCurrentIndex(std::max(0, colours.findData(params.colour)));
    std::vector<std::uint32_t> numbers;
    for (const std::string& path : item.folders)
        if (const TMailFolder* folder = services_.store.FindFolder(path)) numbers.push_back(folder->Number());
    lookIn_->setCurrentIndex(kSelectedFolders);
    CheckNumbers(numbers);
}

void SearchForm::AddTextsToHistory() {
    if (GetMode() == Mode::Simple) rows_->AddTextsToHistory();
    if (GetMode() == Mode::WebLike) query_->AddFromCombo();
}

void SearchForm::CheckNumbers(const std::vector<std::uint32_t>& folders) {
    tree_->Nodes().SetCheckedTree(kNoNode, false);
    for (const std::uint32_t folder : folders)
        if (const TreeNode node = tree_->FindRow(folder); node != kNoNode)
            tree_->Nodes().SetChecked(node, true);
    tree_->Nodes().ExpandToChecked();
}

void SearchForm::CheckOnly(const TMailFolder* folder) {
    if (!folder) return Check(Branch::WholeTree, Checking::Check);
    std::vector<TMailFolder*> others;
    if (folder->IsRoot()) others = folder->Tree().All();
    // A virtual folder has no messages of its own.
    if (const auto* view = dynamic_cast<const TVirtualMailFolder*>(folder)) others = view->GetSourceFolders();
    std::vector<std::uint32_t> numbers;
    if (!folder->IsVirtual()) numbers.push_back(folder->Number());
    for (const TMailFolder* other : others) numbers.push_back(other->Number());
    CheckNumbers(numbers);
    tree_->SelectFolder(*folder);
    // The tree may not have its size yet.
    QTimer::singleShot(0, tree_, [this] { tree_->ScrollToFocused(true); });
}

void SearchForm::Check(Branch branch, Checking how) {
    const TMailFolder* top = tree_->Current();
    if (branch != Branch::WholeTree && !top) return;
    if (branch == Branch::Account) top = &top->Tree().Root();
    TXTVNodes& nodes = tree_->Nodes();
    const TreeUpdate update(nodes);
    const QSignalBlocker oneByOne(tree_); // An account's box must not pass its state on to its folders.
    nodes.ForEachNode([&](TreeNode node) {
        const TMailFolder* folder = tree_->FolderAt(node);
        if (folder && nodes.HasCheckBox(node) && (branch == Branch::WholeTree || folder->IsSelfOrBelow(*top)))
            nodes.SetChecked(node, how == Checking::Invert ? !nodes.IsChecked(node) : how == Checking::Check);
        return true;
    });
}

void SearchForm::ChangeLookIn(int choice) {
    if (std::exchange(shownLookIn_, choice) == kSelectedFolders) {
        savedSelection_.clear();
        for (const TMailFolder* folder : tree_->CheckedFolders()) savedSelection_.push_back(folder->Number());
    }
    if (choice == kSelectedFolders)
        CheckNumbers(savedSelection_);
    else if (choice == kAllAccounts)
        CheckOnly(nullptr);
    else if (account_->IsRoot() || services_.store.Accounts().FindByNumber(account_->Number()))
        CheckOnly(&services_.store.Folders(*account_).Root());
}

}
