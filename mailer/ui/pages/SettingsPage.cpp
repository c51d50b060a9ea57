/*
 * Turns a table of rows into laid-out controls and carries their values to and from a property
 * bag. The constructor makes and places the controls in table order; a change in one of them emits
 * Changed(), which refreshes the rows that depend on others. Fill() loads, shows and remembers the
 * values, and Store() loads them again from its bag, lets the controls overwrite them and writes
 * the differences. Load() and Write() mirror each other in sealing secrets and compacting paths.
 */
#include "ui/pages/SettingsPage.h"

#include <QAbstractButton>
#include <QComboBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QStyle>
#include <algorithm>

#include "core/Ascii.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {
namespace {

using Values = PageField::Values;

bool IsOneOf(const PageRow& row, std::initializer_list<PageRow::Kind> kinds) {
    return std::ranges::find(kinds, row.kind) != kinds.end();
}

// Place() gives these kinds no caption label and, without `underField`, starts their line at the
// page's edge.
bool CarriesItsCaption(const PageRow& row) {
    using enum PageRow::Kind;
    return IsOneOf(row, {Check, CheckNot, Radio, Button, Note, Heading, Custom});
}

// Other controls keep their natural width.
bool FillsItsLine(const PageRow& row) {
    using enum PageRow::Kind;
    return IsOneOf(
        row, {Text, Sealed, Password, Memo, Host, CheckList, File, Folder, Value, Note, Heading, Custom});
}

bool IsSecret(const PageRow& row) { return IsOneOf(row, {PageRow::Sealed, PageRow::Password}); }
bool IsPath(const PageRow& row) { return IsOneOf(row, {PageRow::File, PageRow::Folder}); }

// The order, `property` before `more`, must match that of Values, because Store() pairs the two by
// index. A row without properties gives an empty list, which makes Fill() and Store() skip it.
std::vector<PropertyInfo> PropertiesOf(const PageRow& row) {
    std::vector<PropertyInfo> properties(row.more.begin(), row.more.end());
    if (row.property) properties.insert(properties.begin(), *row.property);
    return properties;
}

void WipeTexts(Values& values) {
    for (PageField::Value& value : values)
        if (auto* text = std::get_if<std::string>(&value)) Wipe(*text);
}

// A master that is neither a button nor a combo box counts as not matching. With `when` 2 and
// current data 2 the condition holds, so the row is enabled, or disabled if `unless` is set.
bool Enables(const QWidget& master, const PageRow& dependent) {
    const auto* button = qobject_cast<const QAbstractButton*>(&master);
    const auto* box = qobject_cast<const QComboBox*>(&master);
    return dependent.unless != (button ? button->isChecked() : box && box->currentData() == dependent.when);
}

}

SettingsPage::SettingsPage(const char* name, std::span<const PageRow> rows, const crypto::SecretBox& secrets,
                           QWidget* parent)
    : QWidget(parent), secrets_(secrets), layout_(new QFormLayout(this)) {
    setObjectName(QLatin1String(name));
    layout_->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
    layout_->setLabelAlignment(Qt::AlignLeading | Qt::AlignVCenter);
    connect(this, &SettingsPage::Changed, this, &SettingsPage::UpdateDependents);
    for (const PageRow& row : rows) {
        // The control joins `controls_` after Place(), which relies on the last entry being the
        // previous row.
        Control control{&row, MakePageField(row, *this, [this] { emit Changed(); })};
        Place(control);
        controls_.push_back(std::move(control));
    }
    UpdateDependents();
}

// A focused control may still report a change while it is destroyed.
SettingsPage::~SettingsPage() {
    blockSignals(true);
    // Deletes the controls while the members still exist; the base class would do it after
    // `controls_` is gone.
    qDeleteAll(findChildren<QWidget*>(Qt::FindDirectChildrenOnly));
}

// Accepts null, so that `dependsOn` can be passed unchecked. The pointer is valid until
// `controls_` grows.
SettingsPage::Control* SettingsPage::Find(const char* name) {
    if (!name) return nullptr;
    const auto found = std::ranges::find_if(
        controls_, [name](const Control& control) { return std::string_view(control.row->name) == name; });
    return found == controls_.end() ? nullptr : &*found;
}

void SettingsPage::Place(Control& control) {
    const PageRow& row = *control.row;
    QWidget* widget = control.field.widgets.front();
    widget->setObjectName(QLatin1String(row.name));
    // Indents add up along a chain: with an indicator of 13 and a spacing of 6 pixels, a dependent
    // row gets 19 and its own dependent 38.
    if (const Control* master = Find(row.dependsOn))
        control.indent = master->indent + style()->pixelMetric(QStyle::PM_IndicatorWidth) +
                         style()->pixelMetric(QStyle::PM_CheckBoxLabelSpacing);

    QLabel* caption = nullptr;
    if (!CarriesItsCaption(row) && row.caption) {
        // A label cannot take the focus, so its caption gets no accelerator.
        const bool isLabel = row.kind == PageRow::Value;
        caption = new QLabel(isLabel ? Lng(row.caption).remove(u'&') : Lng(row.caption));
        if (!isLabel) caption->setBuddy(widget);
        control.labels.push_back(caption);
    } else if (!CarriesItsCaption(row) && widget->accessibleName().isEmpty()) {
        // Screen readers need a name for the field beside or below a check box or radio button.
        const Control* named = Find(row.dependsOn);
        // Without a master, the previous row may name the field, provided that it carries its own
        // caption.
        if (!named && !controls_.empty()) named = &controls_.back();
        if (named && named->row->caption && CarriesItsCaption(*named->row))
            widget->setAccessibleName(Lng(named->row->caption).remove(u'&'));
    }

    // A first row has no line to continue and starts one, whatever `sameLine` says.
    const bool continues = row.sameLine && !controls_.empty();
    QHBoxLayout* line = control.line = continues ? controls_.back().line : new QHBoxLayout;
    if (continues) {
        // Relies on every line ending with the spacer added at the end of this method. takeAt()
        // hands over ownership, hence the delete.
        delete line->takeAt(line->count() - 1); // the spacer that ended the line
        if (caption) line->addWidget(caption);
    } else if ((CarriesItsCaption(row) || (row.kind == PageRow::Memo && !caption)) && !row.underField) {
        line->setContentsMargins(control.indent, 0, 0, 0);
        layout_->addRow(line);
    } else {
        if (caption) caption->setContentsMargins(control.indent, 0, 0, 0);
        // The empty label keeps a field without a caption in the field column.
        layout_->addRow(caption ? caption : new QLabel, line);
    }
    // Qt measures a caption with kerning, but draws one with an underlined letter without it, and cuts it
    // off.
    if (caption) caption->setMinimumWidth(caption->sizeHint().width() + 2);
    // The bool serves as the stretch factor: 1 lets the control itself take the spare width, while
    // parts such as a Browse button get 0.
    for (QWidget* part : control.field.widgets) line->addWidget(part, part == widget && FillsItsLine(row));
    if (row.unit) line->addWidget(control.labels.emplace_back(new QLabel(Lng(row.unit))));
    line->addStretch(0);
}

// One forward pass settles whole chains, because a master comes before its dependents and already
// has its new state when they are reached.
void SettingsPage::UpdateDependents() {
    for (Control& control : controls_) {
        const Control* master = Find(control.row->dependsOn);
        if (!master) continue;
        const QWidget& widget = *master->field.widgets.front();
        // isEnabledTo() ignores a disabled page or dialog, which would otherwise leave the
        // dependents disabled after it is enabled again.
        const bool enabled = control.allowed && widget.isEnabledTo(this) && Enables(widget, *control.row);
        for (QWidget* part : control.field.widgets) part->setEnabled(enabled);
        for (QWidget* label : control.labels) label->setEnabled(enabled);
    }
}

// Returns one value for each property, taking the default where the bag has none.
Values SettingsPage::Load(const PageRow& row, const TDataContainer& settings) const {
    Values values;
    for (const PropertyInfo& info : PropertiesOf(row)) {
        const bool isSet = settings.HasProperty(info.number);
        if (info.kind != PropertyKind::Text) {
            values.emplace_back(isSet ? settings.GetInteger(info.number) : std::int32_t(info.defaultNumber));
            continue;
        }
        std::string text = isSet ? settings.GetText(info.number) : std::string(info.defaultText);
        // A secret that cannot be opened loads as empty. If its field stays empty, Store() sees no
        // difference and leaves the sealed text alone.
        if (IsSecret(row)) text = secrets_.Open(text).ValueOr({});
        if (IsPath(row) && macros_ && !text.empty()) text = macros_->Expand(text).string();
        values.emplace_back(std::move(text));
    }
    return values;
}

// Reverses Load(). An empty secret is sealed like any other, but an empty path is written as it
// is.
void SettingsPage::Write(const PageRow& row, const PropertyInfo& property, const PageField::Value& value,
                         TDataContainer& settings) const {
    const auto* text = std::get_if<std::string>(&value);
    if (text && IsSecret(row))
        settings.SetValue(property.number, secrets_.Seal(*text));
    else if (text)
        settings.SetValue(property.number,
                          IsPath(row) && macros_ && !text->empty() ? macros_->Compact(*text) : *text);
    else if (property.kind == PropertyKind::Boolean)
        settings.SetValue(property.number, std::get<std::int32_t>(value) != 0);
    else
        settings.SetValue(property.number, std::get<std::int32_t>(value));
}

void SettingsPage::Fill(const TDataContainer& settings) {
    // Also silences the link to UpdateDependents(), which is therefore called at the end.
    const QSignalBlocker quiet(this);
    for (Control& control : controls_) {
        Values values = Load(*control.row, settings);
        if (values.empty() || !control.field.show) continue;
        control.field.show(values);
        // `filled` stays empty for secrets, so Store() never takes them for untouched and relies
        // on comparing the values.
        if (IsSecret(*control.row)) {
            WipeTexts(values);
            continue;
        }
        control.filled = control.shown = values;
        // `shown` can differ from `filled`: if a Number row from 1 to 999 turns a stored 0 into 1,
        // they hold 1 and 0.
        control.field.read(control.shown);
    }
    UpdateDependents();
}

void SettingsPage::Store(TDataContainer& settings) const {
    for (const Control& control : controls_) {
        const PageRow& row = *control.row;
        // Loading row by row lets a row see what an earlier one has just written to the same
        // property.
        Values stored = Load(row, settings), now = stored;
        if (now.empty() || !control.field.read) continue;
        control.field.read(now);
        // In the example of 0 shown as 1, `now` is 1 and `stored` 0, yet nothing is written. If
        // the bag holds 5 instead, it no longer matches `filled`, and the 1 is written.
        const bool untouched = stored == control.filled && now == control.shown;
        const std::vector<PropertyInfo> properties = PropertiesOf(row);
        for (std::size_t i = 0; i < now.size() && !untouched; ++i)
            if (now[i] != stored[i]) Write(row, properties[i], now[i], settings);
        WipeTexts(stored);
        WipeTexts(now);
    }
}

bool SettingsPage::Check() {
    for (const Control& control : controls_) {
        QWidget& widget = *control.field.widgets.front();
        // A disabled control may stay empty, since the user could not fill it in.
        if (!control.row->missing || !control.field.read || !widget.isEnabledTo(this)) continue;
        Values values{std::string()};
        control.field.read(values);
        // Compared before the wipe, which alters the text.
        const bool isEmpty = values == Values{std::string()};
        WipeTexts(values);
        if (!isEmpty) continue;
        widget.setFocus();
        ShowMessage(this, Lng(control.row->missing), PromptIcon::Warning);
        return false;
    }
    return true;
}

void SettingsPage::SetShown(const char* name, bool shown) {
    // Rows that share the line through `sameLine` are shown or hidden together.
    if (const Control* control = Find(name)) layout_->setRowVisible(control->line, shown);
}

void SettingsPage::SetEnabled(const char* name, bool enabled) {
    Control* control = Find(name);
    if (!control) return;
    // Remembered so that a later change of the master cannot enable the control again.
    control->allowed = enabled;
    // Needed for rows without a master, which UpdateDependents() skips. For the others it has the
    // last word, so enabling a row under an unchecked box leaves it disabled.
    for (QWidget* part : control->field.widgets) part->setEnabled(enabled);
    for (QWidget* label : control->labels) label->setEnabled(enabled);
    UpdateDependents();
}

}
