#include "msglist/setup/ViewModeSetup.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTabWidget>
#include <QVBoxLayout>
#include <map>

#include "filters/ui/conditions/ConditionFrame.h"
#include "msglist/list/MessageLists.h"
#include "msglist/model/ViewModes.h"
#include "msglist/setup/TextNames.h"
#include "settings/preferences/PageSection.h"
#include "store/config/ConfigDB.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/Services.h"
#include "ui/tree/CheckListBox.h"
#include "ui/widgets/SpinEdit.h"

namespace mailer::msglist {

namespace {

constexpr TextId kThreadings[] = {NamedText::ModeThreadNone,      NamedText::ModeThreadReferences,
                                  NamedText::ModeThreadSubject,   NamedText::ModeThreadSender,
                                  NamedText::ModeThreadRecipient, NamedText::ModeThreadBoth};
constexpr PageRow kNameRows[] = {rows::Plain(PageRow::Text, "edName", NamedText::ModeName)};
constexpr PageRow kModeRows[] = {
    rows::Combo("cobThreadBy", NamedText::ModeThreadBy, TViewMode::kThreading, kThreadings),
    rows::UnderField(rows::Check("cbExpandAllThreads", NamedText::ModeExpandAll, TViewMode::kExpandAll)),
    rows::UnderField(rows::Check("cbGroupByDate", NamedText::ModeGroupByDate, TViewMode::kGroupByDate)),
    rows::Plain(PageRow::CheckList, "clbColumns", NamedText::ModeColumns),
    rows::Number("eWidth", NamedText::ModeWidth, {0, 10000}),
    rows::SameLine(rows::Button("btnUp", NamedText::ModeMoveUp)),
    rows::SameLine(rows::Button("btnDown", NamedText::ModeMoveDown)),
    rows::Plain(PageRow::Combo, "cobSortBy", NamedText::ModeSortBy),
    rows::UnderField(rows::Plain(PageRow::Check, "cbReverseOrder", NamedText::ModeDescending)),
    rows::UnderField(
        rows::Check("cbNewThreadSorting", NamedText::ModeNewThreadSorting, TViewMode::kNewestOrdersThread))};

class TViewModeSetup final : public OkCancelDialog {
public:
    TViewModeSetup(Services& services, QWidget* owner, const TDataContainer& mode, bool columnsOnly);
    const TDataContainer& ReadMode();

private:
    int KindAt(int line) const { return static_cast<int>(columns_.GetObject(line).Key()); }
    void AddNameField(Services& services);
    QWidget* MakeFilterPage(Services& services);
    void LoadLevel();
    void StoreLevel();
    void UpdateSortChoices();
    void ShowLine();

    TViewMode mode_;
    Threading shownLevel_;
    std::map<int, ViewColumn> details_; // of the listed columns, by kind
    SettingsPage* const general_;
    TXTVCheckListBox& columns_;
    QComboBox& sortBy_;
    QCheckBox& descending_;
    TXSpinEdit& width_;
    QLineEdit* name_ = nullptr;
    QCheckBox* usesFilter_ = nullptr;
    filters::TConditionFrame* filter_ = nullptr;
};

TViewModeSetup::TViewModeSetup(Services& services, QWidget* owner, const TDataContainer& mode,
                               bool columnsOnly)
    : OkCancelDialog(owner, "ViewModeSetup", Lng(NamedText::ModeTitle)),
      shownLevel_(GetThreading(mode)),
      general_(new SettingsPage("tsGeneral", kModeRows, services.secrets)),
      columns_(*static_cast<TXTVCheckListBox*>(&general_->Get<TXTreeView>("clbColumns"))),
      sortBy_(general_->Get<QComboBox>("cobSortBy")),
      descending_(general_->Get<QCheckBox>("cbReverseOrder")),
      width_(general_->Get<TXSpinEdit>("eWidth")) {
    mode_.AssignProperties(mode);
    general_->Fill(mode_);
    if (columnsOnly) {
        Add(general_, 1);
    } else {
        // The mode of a folder or of one kind of list has no name.
        if (!mode_.Get(TViewMode::kIdent).empty() && !mode_.Get(TViewMode::kOfListKind))
            AddNameField(services);
        auto* pages = new QTabWidget;
        pages->setObjectName("pcVM");
        pages->addTab(general_, Lng(NamedText::SetupPageGeneral));
        pages->addTab(MakeFilterPage(services), Lng(NamedText::SetupPageFilter));
        Add(pages, 1);
    }
    columns_.SetManualSort(true);
    columns_.setMinimumHeight(fontMetrics().height() * 16);
    columns_.setMaximumHeight(QWIDGETSIZE_MAX);
    sortBy_.setMaxVisibleItems(20);
    sortBy_.setSizeAdjustPolicy(QComboBox::AdjustToContents);
    LoadLevel();
    preferences::AddHelpButton(*this, services);

    connect(&general_->Get<QComboBox>("cobThreadBy"), &QComboBox::currentIndexChanged, this,
            [this](int index) {
                StoreLevel();
                shownLevel_ = static_cast<Threading>(index);
                LoadLevel();
            });
    connect(&columns_, &TXTreeView::CheckClicked, this, &TViewModeSetup::UpdateSortChoices);
    connect(&columns_, &TXTreeView::SelectionChanged, this, &TViewModeSetup::ShowLine);
    connect(&width_, &QSpinBox::valueChanged, this, [this](int width) {
        if (columns_.ItemIndex() >= 0) details_[KindAt(columns_.ItemIndex())].width = width;
    });
    connect(&general_->Get<QPushButton>("btnUp"), &QPushButton::clicked, this, [this] { columns_.MoveUp(); });
    connect(&general_->Get<QPushButton>("btnDown"), &QPushButton::clicked, this,
            [this] { columns_.MoveDown(); });
}

void TViewModeSetup::AddNameField(Services& services) {
    auto* page = new SettingsPage("pVMSpecific", kNameRows, services.secrets);
    page->layout()->setContentsMargins({});
    Add(page);
    name_ = &page->Get<QLineEdit>("edName");
    name_->setText(QString::fromStdString(mode_.GetCaption()));
    name_->selectAll();
    name_->setEnabled(mode_.Get(TViewMode::kIdent) != TViewMode::kDefaultIdent);
    name_->setReadOnly(FindNamedText(mode_.Get(TViewMode::kCaptionText)).has_value());
    connect(name_, &QLineEdit::textEdited, this, [this](const QString& name) {
        OkButton().setEnabled(!name.trimmed().isEmpty());
        mode_.Set(TViewMode::kName, name.toStdString());
    });
}

QWidget* TViewModeSetup::MakeFilterPage(Services& services) {
    auto* page = new QWidget;
    page->setObjectName("tsFilters");
    auto* column = new QVBoxLayout(page);
    column->addWidget(usesFilter_ = new QCheckBox(Lng(NamedText::ModeUseFilter)));
    column->addWidget(filter_ = new filters::TConditionFrame(services, filters::ConditionEditor::Search), 1);
    usesFilter_->setObjectName("cbUseFilter");
    usesFilter_->setChecked(mode_.Get(TViewMode::kFilterOn));
    filter_->setObjectName("cfFilter");
    filter_->SetConditionText(mode_.Get(TViewMode::kFilter));
    filter_->setEnabled(usesFilter_->isChecked());
    connect(usesFilter_, &QCheckBox::toggled, filter_, &QWidget::setEnabled);
    return page;
}

void TViewModeSetup::LoadLevel() {
    const ViewLevel level = GetLevel(mode_, shownLevel_);
    columns_.Clear();
    sortBy_.clear();
    details_.clear();
    const auto add = [this](const ViewColumn& column, bool isShown) {
        const ColumnInfo* info = FindColumnInfo(column.kind);
        if (info && info->caption && details_.emplace(column.kind, column).second)
            columns_.AddItem(Lng(info->caption), NodeData(static_cast<std::uint64_t>(column.kind)), isShown);
    };
    for (const ViewColumn& column : level.columns) add(column, true);
    for (const ColumnInfo& info : kListColumns) add({info.kind, info.width}, false);
    UpdateSortChoices();
    sortBy_.setCurrentIndex(sortBy_.findData(std::abs(level.sortKeys.front())));
    descending_.setChecked(level.sortKeys.front() < 0);
    ShowLine();
}

void TViewModeSetup::StoreLevel() {
    const int sortKind = sortBy_.currentIndex() >= 0
                             ? sortBy_.currentData().toInt()
                             : std::abs(GetLevel(mode_, shownLevel_).sortKeys.front());
    ViewLevel level{.sortKeys = {descending_.isChecked() ? -sortKind : sortKind}};
    for (int line = 0; line < columns_.Count(); ++line)
        if (columns_.IsChecked(line)) level.columns.push_back(details_[KindAt(line)]);
    SetLevel(mode_, shownLevel_, level);
}

// The sort choices are the checked columns.
void TViewModeSetup::UpdateSortChoices() {
    for (int line = 0; line < columns_.Count(); ++line) {
        const int index = sortBy_.findData(KindAt(line));
        if (columns_.IsChecked(line) && index < 0 && IsSortable(KindAt(line)))
            sortBy_.addItem(columns_.GetItemText(line), KindAt(line));
        if (columns_.IsChecked(line) || index < 0) continue;
        if (index == sortBy_.currentIndex() && index > 0) sortBy_.setCurrentIndex(index - 1);
        sortBy_.removeItem(index);
    }
}

void TViewModeSetup::ShowLine() {
    const int line = columns_.ItemIndex();
    for (const char* name : {"eWidth", "btnUp", "btnDown"}) general_->SetEnabled(name, line >= 0);
    if (line >= 0) width_.setValue(details_[KindAt(line)].width);
}

const TDataContainer& TViewModeSetup::ReadMode() {
    width_.interpretText();
    general_->Store(mode_);
    StoreLevel();
    if (filter_) {
        const std::string text = filter_->GetConditionText();
        const bool filters =
            usesFilter_->isChecked() && !filters::TMsgComplexFilter::Parse(text).Members().empty();
        mode_.Set(TViewMode::kFilterOn, usesFilter_->isChecked());
        mode_.Set(TViewMode::kFilter, filters ? text : std::string());
    }
    return mode_;
}

}

bool EditViewMode(Services& services, QWidget* owner, TDataContainer& mode, bool columnsOnly) {
    TViewModeSetup dialog(services, owner, mode, columnsOnly);
    if (!dialog.Run()) return false;
    mode.AssignProperties(dialog.ReadMode());
    return true;
}

bool EditStoredViewMode(Services& services, QWidget* owner, TViewMode& mode) {
    if (!EditViewMode(services, owner, mode)) return false;
    mode.SetModified(true);
    if (const Status stored = services.config.Write(mode); !stored) ShowError(owner, stored.error());
    if (auto* lists = services.interfaces.Find<MessageLists>())
        lists->UpdateAllMessageLists(MessageLists::Update::ViewModes);
    return true;
}

}
