/*
 * Edits the parameters of a form: a grid lists them, and the tabs beside it show the details of
 * the current one. The table kDetails drives the standard page, as the same lines create its
 * controls, fill them, read them back and enable them. DetectParameters merges the controls found
 * in the form into the entries and builds the rows, so an entry's index is its row. Selecting a
 * row runs ShowParameter, a change by the user runs StoreParameter, and Parameters() collects the
 * result.
 */
#include "cardfile/ui/ParametersPage.h"

#include <QAction>
#include <QCheckBox>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QRadioButton>
#include <QScopedValueRollback>
#include <QTabWidget>
#include <QTableWidget>

#include "cardfile/ui/Controls.h"
#include "core/Ascii.h"
#include "core/Unicode.h"
#include "ui/base/ActionsMenu.h"
#include "ui/base/TextMemo.h"

namespace mailer::cardfile {

namespace {

using P = TCardFileParam;

// The names are compared with the type that DetectParameters takes from a form control. A type
// that is not listed leaves the column empty.
constexpr std::pair<std::string_view, TextId> kKindNames[] = {
    {"FormatInpText", NamedText::CfKindEdit},     {"FormatInpCheck", NamedText::CfKindCheck},
    {"FormatInpButton", NamedText::CfKindButton}, {"FormatInpImg", NamedText::CfKindImage},
    {"FormatInpMemo", NamedText::CfKindMemo},     {"FormatInpSpin", NamedText::CfKindSpin},
    {"FormatInpMask", NamedText::CfKindMask},     {"FormatInpDate", NamedText::CfKindDate},
    {"FormatInpTime", NamedText::CfKindTime},     {"FormatListBox", NamedText::CfKindList},
    {"FormatComboBox", NamedText::CfKindCombo},   {"FormatRadioLine", NamedText::CfKindRadio},
};

// One line of the page "Standard": a radio button, or a check box or label with an optional edit.
constexpr struct Detail {
    TextId caption;
    const char* button = nullptr;
    // The filled members decide what a line consists of. A flag makes a check box, a type makes a
    // radio button, and with neither the caption is a plain label. A line with a flag or a type
    // needs a button name, and a line with an edit needs a text member, because both are used
    // without a further check.
    bool P::* flag = nullptr;
    P::Type type = P::Type::None;
    const char* edit = nullptr;
    std::string P::* text = nullptr;
    // Names the button that must be checked before this line can be used. The line is also
    // indented below it.
    const char* dependsOn = nullptr;
} kDetails[] = {
    {.caption = NamedText::CfParameterName, .edit = "eParamName", .text = &P::name},
    {.caption = NamedText::CfMandatory, .button = "cbMandatory", .flag = &P::isMandatory},
    {.caption = NamedText::CfTypeText, .button = "rbText", .type = P::Type::Text},
    {.caption = NamedText::CfTypeFile, .button = "rbFile", .type = P::Type::FileName},
    {.caption = NamedText::CfTypeNumeric, .button = "rbNumeric", .type = P::Type::Numeric},
    {.caption = NamedText::CfMinimumValue,
     .button = "cbMin",
     .flag = &P::hasMinimum,
     .edit = "eMin",
     .text = &P::minimum,
     .dependsOn = "rbNumeric"},
    {.caption = NamedText::CfMaximumValue,
     .button = "cbMax",
     .flag = &P::hasMaximum,
     .edit = "eMax",
     .text = &P::maximum,
     .dependsOn = "rbNumeric"},
    {.caption = NamedText::CfDecimals,
     .button = "cbDecimals",
     .flag = &P::hasDecimals,
     .edit = "eDecimals",
     .text = &P::decimals,
     .dependsOn = "rbNumeric"},
    {.caption = NamedText::CfDefaultValue, .edit = "eDefault", .text = &P::defaultValue},
    {.caption = NamedText::CfCrossLink, .button = "cbCrossLink", .flag = &P::hasCrossLink},
    {.caption = NamedText::CfSpecificScope,
     .button = "cbScope",
     .flag = &P::hasOwnScope,
     .edit = "eParamScope",
     .text = &P::scope,
     .dependsOn = "cbCrossLink"},
    {.caption = NamedText::CfLoadValue,
     .button = "cbLoadFrom",
     .flag = &P::loads,
     .edit = "eLoadFrom",
     .text = &P::loadFrom,
     .dependsOn = "cbCrossLink"},
    {.caption = NamedText::CfSaveValue,
     .button = "cbSaveTo",
     .flag = &P::saves,
     .edit = "eSaveTo",
     .text = &P::saveTo,
     .dependsOn = "cbCrossLink"},
    {.caption = NamedText::CfCalculated,
     .button = "cbCalculated",
     .flag = &P::isCalculated,
     .edit = "eExpression",
     .text = &P::expression},
};

// Returns the parameter that a control stands for. Of the cells "&column&row" of a table, only those of the
// first row do.
std::string_view ParameterOf(std::string_view control) {
    // "City" stands for itself, "&Price&1" gives "Price", and "&Price&2" gives an empty name,
    // which DetectParameters skips. So a column of a table makes one parameter, however many rows
    // it has.
    if (!control.starts_with('&')) return control;
    control.remove_prefix(1);
    const std::string_view column = CutToken(control, '&');
    return control == "1" ? column : "";
}

}

// Only takes over the parameters. DetectParameters has to run before the page is used: it creates
// the rows and sets which commands are enabled, and SetDeleted relies on both.
ParametersPage::ParametersPage(const std::vector<TCardFileParam>& parameters)
    : grid_(MakeGrid("sgParams",
                     {Lng(Text::MailboxNameColumn), Lng(NamedText::CfType), Lng(NamedText::CfPresent)},
                     GridKind::ReadOnly)),
      details_(Named<QTabWidget>("pcDetails")),
      template_(Named<TextMemo>("eDefaultTemplate")) {
    for (const TCardFileParam& parameter : parameters) entries_.push_back({parameter});
    grid_->setAccessibleName(Lng(NamedText::CfParameters));
    details_->addTab(MakeStandardPage(), Lng(NamedText::CfStandard));
    details_->addTab(template_, Lng(NamedText::CfTemplate));
    template_->setTabChangesFocus(true);

    grid_->horizontalHeader()->setSectionResizeMode(0, QHeaderView::Stretch);
    OfferActionsInMenu(*grid_);
    const auto addCommand = [this](const char* name, TextId caption, std::function<void()> run) {
        QAction* action = Named<QAction>(name, Lng(caption), this);
        connect(action, &QAction::triggered, this, std::move(run));
        grid_->addAction(action);
        return action;
    };
    addCommand("miAddExternal", NamedText::CfAddExternal, [this] { AddExternal(); });
    delete_ = addCommand("miDelete", NamedText::CfDeleteParameter, [this] { SetDeleted(true); });
    undelete_ = addCommand("miUndelete", NamedText::CfUndeleteParameter, [this] { SetDeleted(false); });

    setLayout(Line({{grid_, 1}, {details_, 1}}));
    connect(grid_, &QTableWidget::currentCellChanged, this, &ParametersPage::ShowParameter);
    // Unlike textEdited and clicked, textChanged is also sent when code sets the text.
    // ShowParameter therefore raises isShowing_ to keep StoreParameter out.
    connect(template_, &QPlainTextEdit::textChanged, this, &ParametersPage::StoreParameter);
}

// Column 0 is a narrow indent, captions start in column 0 or 1, and the edits stand in column 2.
QWidget* ParametersPage::MakeStandardPage() {
    auto* lines = new QGridLayout;
    QWidget* page = Holder(lines);
    lines->setColumnMinimumWidth(0, fontMetrics().height());
    for (const Detail& detail : kDetails) {
        const int row = lines->rowCount(), indent = detail.dependsOn != nullptr;
        const QString caption = Lng(detail.caption);
        QAbstractButton* button = nullptr;
        if (detail.flag) button = Named<QCheckBox>(detail.button, caption);
        // The radio buttons share the page as their parent, so checking one unchecks the others.
        if (detail.type != P::Type::None) button = Named<QRadioButton>(detail.button, caption);
        // A caption reaches up to the edit, or over all three columns if there is none. The line
        // for the minimum is indented and has an edit, so it starts in column 1 and spans 2 - 1 =
        // 1. The line for a mandatory parameter starts in column 0 and spans 3.
        lines->addWidget(button ? static_cast<QWidget*>(button) : new QLabel(caption), row, indent, 1,
                         (detail.edit ? 2 : 3) - indent);
        if (button) connect(button, &QAbstractButton::clicked, this, &ParametersPage::StoreParameter);
        if (!detail.edit) continue;
        auto* edit = Named<QLineEdit>(detail.edit);
        edit->setAccessibleName(caption);
        lines->addWidget(edit, row, 2);
        connect(edit, &QLineEdit::textEdited, this, &ParametersPage::StoreParameter);
    }
    // The empty row after the last line takes the spare height, so the lines stay together at the
    // top.
    lines->setRowStretch(lines->rowCount(), 1);
    return page;
}

// Can be called again whenever the form has changed. Entries that came from a control and were not
// edited are dropped and found anew, so a removed control leaves nothing behind. The other entries
// stay, marked as absent until a control matches them.
void ParametersPage::DetectParameters(const std::vector<html::FormValue>& controls) {
    std::erase_if(entries_, [](const Entry& entry) { return entry.isDetected; });
    for (Entry& entry : entries_) entry.isPresent = false, entry.controlKind = {};
    for (const html::FormValue& control : controls) {
        const std::string name(ParameterOf(control.name));
        if (name.empty()) continue;
        // Names match without regard to case. Several controls with one name share an entry, and
        // the last of them decides its kind.
        auto entry = std::ranges::find(entries_, FoldCase(name),
                                       [](const Entry& each) { return FoldCase(each.parameter.name); });
        if (entry == entries_.end())
            entry = entries_.insert(entry, {.parameter = {name}, .isDetected = true});
        entry->isPresent = true;
        // A parameter that the form uses cannot stay deleted. EnableControls follows the same rule
        // and does not offer to delete it.
        entry->isDeleted = false;
        entry->controlKind = control.type;
    }
    grid_->setRowCount(0);
    for (int row = 0; row < std::ssize(entries_); ++row) ShowRow(row);
    grid_->setCurrentCell(0, 0);
    // Called directly as well, because without entries no cell becomes current and the details
    // must still be cleared and disabled.
    ShowParameter();
}

// Detected parameters are included even if the user never touched them. An external one that was
// added but not named is dropped.
std::vector<TCardFileParam> ParametersPage::Parameters() const {
    std::vector<TCardFileParam> parameters;
    for (const Entry& entry : entries_)
        if (!entry.isDeleted && !entry.parameter.name.empty()) parameters.push_back(entry.parameter);
    return parameters;
}

// Returns null if there is no current row or no entry for it. The pointer must not be kept while
// entries are added or removed.
ParametersPage::Entry* ParametersPage::Current() {
    const int row = grid_->currentRow();
    return row >= 0 && row < std::ssize(entries_) ? &entries_[row] : nullptr;
}

void ParametersPage::ShowRow(int row) {
    const Entry& entry = entries_[row];
    QString kind = entry.parameter.isExternal ? Lng(NamedText::CfExternal) : QString();
    // An external parameter has its caption already, so the kind of a control does not replace it.
    for (const auto& [name, text] : kKindNames)
        if (kind.isEmpty() && name == entry.controlKind) kind = Lng(text);
    SetRow(*grid_, row,
           {ToQt(entry.parameter.name), kind,
            entry.isDeleted
                ? Lng(NamedText::CfDeleted)
                : Lng(entry.isPresent ? NamedText::SFormsParamPresented : NamedText::SFormsParamAbsent)});
}

// Without a current entry a default parameter is shown, which empties the controls.
void ParametersPage::ShowParameter() {
    // Setting the template below sends textChanged. If StoreParameter ran on it, merely selecting
    // a row would clear isDetected, and DetectParameters would then keep the entry after its
    // control is gone.
    const QScopedValueRollback showing(isShowing_, true);
    const TCardFileParam parameter = Current() ? Current()->parameter : TCardFileParam();
    for (const Detail& detail : kDetails) {
        if (detail.edit) findChild<QLineEdit*>(detail.edit)->setText(ToQt(parameter.*detail.text));
        if (!detail.button) continue;
        auto* button = findChild<QAbstractButton*>(detail.button);
        // An exclusive button cannot be unchecked, but a parameter may have no type.
        button->setAutoExclusive(false);
        button->setChecked(detail.flag ? parameter.*detail.flag : parameter.type == detail.type);
        // Only radio buttons become exclusive again; a line with a flag is a check box.
        button->setAutoExclusive(!detail.flag);
    }
    template_->setPlainText(ToQt(parameter.defaultTemplate));
    EnableControls();
}

// Any change writes all details back, not just the edited one, so the controls must show the
// current entry completely before this runs.
void ParametersPage::StoreParameter() {
    Entry* entry = Current();
    if (!entry || isShowing_) return;
    TCardFileParam& parameter = entry->parameter;
    for (const Detail& detail : kDetails) {
        if (detail.edit)
            parameter.*detail.text = findChild<QLineEdit*>(detail.edit)->text().trimmed().toStdString();
        const bool isChecked = detail.button && findChild<QAbstractButton*>(detail.button)->isChecked();
        if (detail.flag) parameter.*detail.flag = isChecked;
        // The type changes only if a radio button is checked. A parameter without a type keeps it
        // that way while its other details are edited.
        if (!detail.flag && isChecked) parameter.type = detail.type;
    }
    parameter.defaultTemplate = WithCrLf(template_->toPlainText());
    // A template of nothing but line breaks counts as empty: "\r\n" is cleared, while a single
    // space is kept.
    if (parameter.defaultTemplate.find_first_not_of("\r\n") == std::string::npos)
        parameter.defaultTemplate.clear();
    // From here on the entry counts as the user's own, so DetectParameters keeps it even if its
    // control disappears.
    entry->isDetected = false;
    ShowRow(grid_->currentRow());
    EnableControls();
}

void ParametersPage::EnableControls() {
    const Entry* entry = Current();
    details_->setEnabled(entry != nullptr);
    // Without an entry both commands are disabled, which keeps SetDeleted from using a null entry.
    delete_->setEnabled(entry && !entry->isPresent && !entry->isDeleted);
    undelete_->setEnabled(entry && entry->isDeleted);
    // A missing name counts as on, so a line that depends on nothing stays enabled.
    const auto isOn = [this](const char* name) {
        return !name || findChild<QAbstractButton*>(name)->isChecked();
    };
    for (const Detail& detail : kDetails) {
        if (detail.button) findChild<QWidget*>(detail.button)->setEnabled(isOn(detail.dependsOn));
        // An edit needs both its parent option and its own check box. With rbNumeric checked and
        // cbMin not, cbMin can be used but eMin cannot. Disabled controls keep their values, and
        // StoreParameter still stores them.
        if (detail.edit)
            findChild<QWidget*>(detail.edit)->setEnabled(isOn(detail.dependsOn) && isOn(detail.button));
    }
    // The name links a parameter to its control, so only that of an external parameter can be
    // edited.
    findChild<QLineEdit*>("eParamName")->setReadOnly(!entry || !entry->parameter.isExternal);
}

void ParametersPage::AddExternal() {
    entries_.push_back({{.name = {}, .isExternal = true}});
    // The new index equals the old row count, provided that DetectParameters has made the other
    // rows. Selecting the row then runs ShowParameter, which makes the name editable before it
    // gets the focus.
    ShowRow(grid_->rowCount());
    grid_->setCurrentCell(grid_->rowCount() - 1, 0);
    details_->setCurrentIndex(0);
    findChild<QWidget*>("eParamName")->setFocus();
}

// Needs a current entry. The entry is only marked and keeps its row, so it can be restored;
// Parameters() leaves it out meanwhile.
void ParametersPage::SetDeleted(bool isDeleted) {
    Current()->isDeleted = isDeleted;
    ShowRow(grid_->currentRow());
    EnableControls();
}

}
