#include "ui/pages/SettingsPage.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>

#include "core/Ascii.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

namespace {

bool IsFullRow(PageRow::Kind kind) { return kind == PageRow::Note || kind == PageRow::Heading; }

bool CarriesItsCaption(PageRow::Kind kind) {
    return kind == PageRow::Check || kind == PageRow::CheckNot || kind == PageRow::Radio ||
           kind == PageRow::Button || IsFullRow(kind);
}

bool IsSecret(PageRow::Kind kind) { return kind == PageRow::Sealed || kind == PageRow::Password; }

}

SettingsPage::SettingsPage(const char* name, std::span<const PageRow> rows, const crypto::SecretBox& secrets,
                           QWidget* parent)
    : QWidget(parent), secrets_(secrets), layout_(new QFormLayout(this)) {
    setObjectName(QLatin1String(name));
    layout_->setFieldGrowthPolicy(QFormLayout::ExpandingFieldsGrow);
    for (const PageRow& row : rows) Place(row, Make(row));
}

QWidget* SettingsPage::Make(const PageRow& row) {
    const QString caption = Lng(row.caption);
    switch (row.kind) {
        case PageRow::Text:
        case PageRow::Sealed:
            return new QLineEdit;
        case PageRow::Password: {
            auto* edit = new QLineEdit;
            edit->setEchoMode(QLineEdit::Password);
            return edit;
        }
        case PageRow::Host: {
            auto* box = new QComboBox;
            box->setEditable(true);
            box->setInsertPolicy(QComboBox::NoInsert);
            return box;
        }
        case PageRow::Number: {
            auto* box = new QSpinBox;
            box->setRange(1, 65535);
            return box;
        }
        case PageRow::Check:
        case PageRow::CheckNot:
            return new QCheckBox(caption);
        case PageRow::Radio: {
            // Those of one setting exclude each other, whatever else the page holds.
            auto* button = new QRadioButton(caption);
            const QString name = QStringLiteral("group%1").arg(row.property ? row.property->number : 0);
            auto* group = findChild<QButtonGroup*>(name);
            if (!group) {
                group = new QButtonGroup(this);
                group->setObjectName(name);
            }
            group->addButton(button);
            return button;
        }
        case PageRow::Combo: {
            auto* box = new QComboBox;
            for (const TextId choice : row.choices) box->addItem(Lng(choice));
            return box;
        }
        case PageRow::Button:
            return new QPushButton(caption);
        case PageRow::Value:
        case PageRow::Note:
        case PageRow::Heading:
            break;
    }
    auto* label = new QLabel(IsFullRow(row.kind) ? caption : QString());
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    if (row.kind == PageRow::Value) label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    if (row.kind == PageRow::Heading) {
        QFont font = label->font();
        font.setBold(true);
        label->setFont(font);
        label->setContentsMargins(0, fontMetrics().height() / 2, 0, 0);
    }
    return label;
}

void SettingsPage::Place(const PageRow& row, QWidget* widget) {
    widget->setObjectName(QLatin1String(row.name));
    QLabel* caption = nullptr;
    if (!CarriesItsCaption(row.kind)) {
        QString text = Lng(row.caption);
        // Nothing can be done with a label, so no letter leads to it.
        if (row.kind == PageRow::Value) text.remove(u'&');
        caption = new QLabel(text);
        if (row.kind != PageRow::Value) caption->setBuddy(widget);
    }
    QHBoxLayout* line = row.sameLine ? controls_.back().line : new QHBoxLayout;
    if (row.sameLine) {
        if (caption) line->addWidget(caption);
    } else if (IsFullRow(row.kind)) {
        layout_->addRow(line);
    } else {
        layout_->addRow(caption ? caption : new QLabel, line);
    }
    const bool isWide = row.kind == PageRow::Host || row.kind == PageRow::Value || IsFullRow(row.kind);
    line->addWidget(widget, isWide ? 1 : 0);
    controls_.push_back({&row, widget, line});
}

SettingsPage::Value SettingsPage::Shown(const PageRow& row, const TDataContainer& settings) const {
    const PropertyInfo& info = *row.property;
    const bool isSet = settings.HasProperty(info.number);
    if (info.kind == PropertyKind::Text) {
        std::string text = isSet ? settings.GetText(info.number) : std::string(info.defaultText);
        return IsSecret(row.kind) ? secrets_.Open(text).ValueOr({}) : text;
    }
    const std::int32_t number =
        isSet ? settings.GetInteger(info.number) : static_cast<std::int32_t>(info.defaultNumber);
    switch (row.kind) {
        case PageRow::Check:
            return number == 1;
        case PageRow::CheckNot:
            return number == 0;
        case PageRow::Radio:
            return number == row.value;
        default:
            return number;
    }
}

SettingsPage::Value SettingsPage::Current(const Control& control) {
    if (const auto* edit = qobject_cast<QLineEdit*>(control.widget)) {
        const std::string text = edit->text().toStdString();
        return control.row->kind == PageRow::Password ? text : std::string(Trim(text));
    }
    if (const auto* button = qobject_cast<QAbstractButton*>(control.widget)) return button->isChecked();
    if (const auto* box = qobject_cast<QSpinBox*>(control.widget)) return std::int32_t(box->value());
    const auto& box = static_cast<const QComboBox&>(*control.widget);
    if (control.row->kind == PageRow::Host) return std::string(Trim(box.currentText().toStdString()));
    return std::int32_t(box.currentIndex());
}

void SettingsPage::Fill(const TDataContainer& settings) {
    for (const Control& control : controls_) {
        if (!control.row->property) continue;
        Value value = Shown(*control.row, settings);
        if (auto* text = std::get_if<std::string>(&value)) {
            if (auto* edit = qobject_cast<QLineEdit*>(control.widget))
                edit->setText(QString::fromStdString(*text));
            else
                static_cast<QComboBox*>(control.widget)->setCurrentText(QString::fromStdString(*text));
            if (IsSecret(control.row->kind)) Wipe(*text);
        } else if (const bool* on = std::get_if<bool>(&value)) {
            static_cast<QAbstractButton*>(control.widget)->setChecked(*on);
        } else if (auto* box = qobject_cast<QSpinBox*>(control.widget)) {
            box->setValue(std::get<std::int32_t>(value));
        } else {
            static_cast<QComboBox*>(control.widget)->setCurrentIndex(std::get<std::int32_t>(value));
        }
    }
}

void SettingsPage::Store(TDataContainer& settings) const {
    for (const Control& control : controls_) {
        const PageRow& row = *control.row;
        if (!row.property) continue;
        Value before = Shown(row, settings), now = Current(control);
        if (before != now) Write(row, now, settings);
        if (!IsSecret(row.kind)) continue;
        Wipe(std::get<std::string>(before));
        Wipe(std::get<std::string>(now));
    }
}

void SettingsPage::Write(const PageRow& row, const Value& value, TDataContainer& settings) const {
    const PropertyInfo& info = *row.property;
    if (const auto* text = std::get_if<std::string>(&value))
        return settings.SetValue(info.number, IsSecret(row.kind) ? secrets_.Seal(*text) : *text);
    const bool* on = std::get_if<bool>(&value);
    if (row.kind == PageRow::Radio && !*on) return; // the one that is on writes
    const std::int32_t number = row.kind == PageRow::Radio ? row.value
                                : on                       ? *on != (row.kind == PageRow::CheckNot)
                                                           : std::get<std::int32_t>(value);
    if (info.kind == PropertyKind::Boolean)
        settings.SetValue(info.number, number != 0);
    else
        settings.SetValue(info.number, number);
}

bool SettingsPage::Check() {
    for (const Control& control : controls_) {
        if (!control.row->missing) continue;
        const Value value = Current(control);
        const auto* text = std::get_if<std::string>(&value);
        if (!text || !text->empty()) continue;
        control.widget->setFocus();
        ShowMessage(this, Lng(control.row->missing), PromptIcon::Warning);
        return false;
    }
    return true;
}

void SettingsPage::SetShown(const char* name, bool shown) {
    const QWidget* widget = &Get<QWidget>(name);
    for (const Control& control : controls_)
        if (control.widget == widget) layout_->setRowVisible(control.line, shown);
}

}
