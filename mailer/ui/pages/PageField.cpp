#include "ui/pages/PageField.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QLocale>
#include <QPlainTextEdit>
#include <QPointer>
#include <QRadioButton>
#include <QTimeEdit>
#include <QVBoxLayout>
#include <algorithm>

#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/TextMemo.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/pages/TextNames.h"
#include "ui/tree/CheckListBox.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/ShortcutEdit.h"
#include "ui/widgets/SpinEdit.h"

namespace mailer {
namespace {

using Values = PageField::Values;
using Changed = std::function<void()>;

constexpr int kCheckListLines = 8;

std::int32_t NumberOf(const PageField::Value& value) {
    const auto* number = std::get_if<std::int32_t>(&value);
    return number ? *number : 0;
}

QString TextOf(const PageField::Value& value) {
    const auto* text = std::get_if<std::string>(&value);
    return text ? QString::fromStdString(*text) : QString();
}

bool IsText(const PageField::Value& value) { return std::holds_alternative<std::string>(value); }

PageField TextField(const PageRow& row, const Changed& changed) {
    auto* edit = new QLineEdit;
    const bool isPassword = row.kind == PageRow::Password;
    if (isPassword) edit->setEchoMode(QLineEdit::Password);
    QObject::connect(edit, &QLineEdit::textChanged, changed);
    return {{edit},
            [edit](const Values& values) { edit->setText(TextOf(values[0])); },
            [edit, isPassword](Values& values) {
                values[0] = (isPassword ? edit->text() : edit->text().trimmed()).toStdString();
            }};
}

QString Browse(const PageRow& row, QLineEdit& edit) {
    const QString title = Lng(row.caption).remove(u'&').remove(u':');
    if (row.kind == PageRow::Folder) return BrowseForFolder(title, edit.text(), &edit);
    TOpenDialog dialog;
    dialog.title = title;
    dialog.filter = Lng(row.filter);
    if (!edit.text().isEmpty()) dialog.initialDir = QFileInfo(edit.text()).absolutePath();
    return dialog.Execute(&edit) ? dialog.fileName : QString();
}

PageField PathField(const PageRow& row, const Changed& changed) {
    PageField field = TextField(row, changed);
    auto* button = new QPushButton(Lng(NamedText::PageBrowse));
    button->setObjectName(QLatin1String(row.name) + "Browse");
    button->setAutoDefault(false);
    QObject::connect(button, &QPushButton::clicked,
                     [&row, edit = QPointer(static_cast<QLineEdit*>(field.widgets[0]))] {
                         const QString chosen = Browse(row, *edit);
                         if (edit && !chosen.isEmpty()) edit->setText(chosen);
                     });
    field.widgets.push_back(button);
    return field;
}

PageField MemoField(const Changed& changed) {
    auto* memo = new TextMemo;
    memo->setTabChangesFocus(true);
    QObject::connect(memo, &QPlainTextEdit::textChanged, changed);
    return {{memo},
            [memo](const Values& values) { memo->setPlainText(TextOf(values[0])); },
            [memo](Values& values) { values[0] = memo->toPlainText().toStdString(); }};
}

PageField HostField(const Changed& changed) {
    auto* box = new QComboBox;
    box->setEditable(true);
    box->setInsertPolicy(QComboBox::NoInsert);
    QObject::connect(box, &QComboBox::currentTextChanged, changed);
    return {{box},
            [box](const Values& values) { box->setCurrentText(TextOf(values[0])); },
            [box](Values& values) { values[0] = box->currentText().trimmed().toStdString(); }};
}

PageField NumberField(const PageRow& row, const Changed& changed) {
    auto* spin = new TXSpinEdit;
    spin->SetLimits(row.low, row.high);
    QObject::connect(spin, &QSpinBox::valueChanged, changed);
    return {{spin},
            [spin](const Values& values) { spin->setValue(NumberOf(values[0])); },
            [spin](Values& values) { values[0] = spin->Value(); }};
}

PageField CheckField(const PageRow& row, const Changed& changed) {
    auto* box = new QCheckBox(Lng(row.caption));
    const std::int32_t checked = row.kind == PageRow::Check ? 1 : 0;
    QObject::connect(box, &QCheckBox::toggled, changed);
    return {{box},
            [box, checked](const Values& values) { box->setChecked(NumberOf(values[0]) == checked); },
            [box, checked](Values& values) { values[0] = box->isChecked() ? checked : 1 - checked; }};
}

PageField RadioField(const PageRow& row, QWidget& page, const Changed& changed) {
    auto* button = new QRadioButton(Lng(row.caption));
    const QString name = QStringLiteral("group%1").arg(row.property ? row.property->number : 0);
    auto* group = page.findChild<QButtonGroup*>(name, Qt::FindDirectChildrenOnly);
    if (!group) {
        group = new QButtonGroup(&page);
        group->setObjectName(name);
    }
    group->addButton(button);
    QObject::connect(button, &QRadioButton::toggled, changed);
    return {{button},
            [button, &row](const Values& values) { button->setChecked(NumberOf(values[0]) == row.value); },
            [button, &row](Values& values) {
                if (button->isChecked()) values[0] = row.value;
            }};
}

PageField ComboField(const PageRow& row, const Changed& changed) {
    auto* box = new QComboBox;
    for (std::size_t i = 0; i < row.choices.size(); ++i)
        box->addItem(Lng(row.choices[i]), i < row.values.size() ? row.values[i] : std::int32_t(i));
    QObject::connect(box, &QComboBox::currentIndexChanged, changed);
    return {{box},
            [box](const Values& values) { box->setCurrentIndex(box->findData(NumberOf(values[0]))); },
            [box](Values& values) {
                if (box->currentData().isValid()) values[0] = box->currentData().toInt();
            }};
}

PageField CheckListField(const PageRow& row, const Changed& changed) {
    auto* list = new TXTVCheckListBox;
    for (const TextId choice : row.choices) list->AddItem(Lng(choice));
    if (list->Count() > 0)
        list->setFixedHeight(std::min(list->Count(), kCheckListLines) * list->Columns().FontRowHeight() +
                             2 * list->frameWidth());
    QObject::connect(list, &TXTreeView::CheckClicked, changed);
    const auto bitOf = [&row](std::size_t line) { return line < row.values.size() ? row.values[line] : 0; };
    const auto show = [list, &row, bitOf](const Values& values) {
        for (std::size_t i = 0; i < row.choices.size(); ++i)
            list->SetChecked(int(i), row.property ? NumberOf(values[0]) & bitOf(i) : NumberOf(values.at(i)));
    };
    const auto read = [list, &row, bitOf](Values& values) {
        for (std::size_t i = 0; i < row.choices.size(); ++i) {
            const bool checked = list->IsChecked(int(i));
            if (row.property)
                values[0] = (NumberOf(values[0]) & ~bitOf(i)) | (checked ? bitOf(i) : 0);
            else
                values.at(i) = std::int32_t(checked);
        }
    };
    return {{list}, show, read};
}

PageField ColorField(const Changed& changed) {
    auto* button = new ColorButton;
    QObject::connect(button, &ColorButton::Chosen, changed);
    return {{button},
            [button](const Values& values) { button->SetColor(ColorOfStored(NumberOf(values[0]))); },
            [button](Values& values) { values[0] = StoredColorOf(button->Color()); }};
}

PageField FontField(const Changed& changed) {
    auto* button = new FontButton;
    QObject::connect(button, &FontButton::Chosen, changed);
    const auto show = [button](const Values& values) {
        button->SetChoice({TextOf(values[0]), values.size() > 1 ? NumberOf(values[1]) : 0,
                           std::uint8_t(values.size() > 2 ? NumberOf(values[2]) : 0)});
    };
    const auto read = [button](Values& values) {
        const FontChoice& choice = button->Choice();
        const Values all = {choice.name.toStdString(), choice.size, std::int32_t(choice.style)};
        std::copy_n(all.begin(), std::min(all.size(), values.size()), values.begin());
    };
    return {{button}, show, read};
}

PageField ShortcutField(const Changed& changed) {
    auto* edit = new TXShortcutEditor;
    QObject::connect(edit, &TXShortcutEditor::Changed, [edit, changed] {
        // A key that cannot be stored must not look as if it had been accepted.
        edit->SetShortCut(KeyOfCode(CodeOfKey(edit->ShortCut())));
        changed();
    });
    return {{edit},
            [edit](const Values& values) { edit->SetShortCut(KeyOfCode(NumberOf(values[0]))); },
            [edit](Values& values) { values[0] = CodeOfKey(edit->ShortCut()); }};
}

QTimeEdit* MakeTimeEdit(const Changed& changed) {
    auto* edit = new QTimeEdit;
    edit->setDisplayFormat(
        QLocale().timeFormat(QLocale::ShortFormat).contains("AP", Qt::CaseInsensitive) ? "h:mm AP" : "HH:mm");
    QObject::connect(edit, &QTimeEdit::timeChanged, changed);
    return edit;
}

QTime TimeOfText(const QString& text) { return QTime::fromString(text.trimmed(), "H:m"); }
QString TextOfTime(const QTimeEdit& edit) { return edit.time().toString("HH:mm"); }

PageField TimeField(const Changed& changed) {
    QTimeEdit* edit = MakeTimeEdit(changed);
    const auto show = [edit](const Values& values) {
        const std::int32_t minutes = NumberOf(values[0]);
        edit->setTime(IsText(values[0]) ? TimeOfText(TextOf(values[0])) : QTime(minutes / 60, minutes % 60));
    };
    const auto read = [edit](Values& values) {
        if (IsText(values[0]))
            values[0] = TextOfTime(*edit).toStdString();
        else
            values[0] = edit->time().hour() * 60 + edit->time().minute();
    };
    return {{edit}, show, read};
}

PageField TimeRangeField(const PageRow& row, const Changed& changed) {
    constexpr int kHour = 100, kStart = 10'000; // the decimal places of hhmmhhmm
    QTimeEdit *from = MakeTimeEdit(changed), *to = MakeTimeEdit(changed);
    to->setObjectName(QLatin1String(row.name) + "To");
    to->setAccessibleName(Lng(NamedText::PageTimeTo));
    const auto show = [from, to](const Values& values) {
        const auto time = [&](int part) {
            if (IsText(values[0])) return TimeOfText(TextOf(values[0]).section(u'-', part, part));
            const int packed = part == 0 ? NumberOf(values[0]) / kStart : NumberOf(values[0]) % kStart;
            return QTime(packed / kHour, packed % kHour);
        };
        const bool isRange = time(0).isValid() && time(1).isValid();
        from->setTime(isRange ? time(0) : QTime(0, 0));
        to->setTime(isRange ? time(1) : QTime(23, 59));
    };
    const auto read = [from, to](Values& values) {
        const auto packed = [](QTime time) { return time.hour() * kHour + time.minute(); };
        if (IsText(values[0]))
            values[0] = (TextOfTime(*from) + u'-' + TextOfTime(*to)).toStdString();
        else
            values[0] = packed(from->time()) * kStart + packed(to->time());
    };
    return {{from, new QLabel(Lng(NamedText::PageTimeTo)), to}, show, read};
}

PageField LabelField(const PageRow& row) {
    QLabel* label = MakeLiteralLabel(row.kind == PageRow::Value ? QString() : Lng(row.caption));
    label->setWordWrap(true);
    if (row.kind == PageRow::Value) label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    if (row.kind == PageRow::Heading) {
        QFont font = label->font();
        font.setBold(true);
        label->setFont(font);
        label->setContentsMargins(0, label->fontMetrics().height() / 2, 0, 0);
    }
    return {{label}};
}

}

PageField MakePageField(const PageRow& row, QWidget& page, const Changed& changed) {
    switch (row.kind) {
        case PageRow::Text:
        case PageRow::Sealed:
        case PageRow::Password:
            return TextField(row, changed);
        case PageRow::File:
        case PageRow::Folder:
            return PathField(row, changed);
        case PageRow::Memo:
            return MemoField(changed);
        case PageRow::Host:
            return HostField(changed);
        case PageRow::Number:
            return NumberField(row, changed);
        case PageRow::Check:
        case PageRow::CheckNot:
            return CheckField(row, changed);
        case PageRow::Radio:
            return RadioField(row, page, changed);
        case PageRow::Combo:
            return ComboField(row, changed);
        case PageRow::CheckList:
            return CheckListField(row, changed);
        case PageRow::Color:
            return ColorField(changed);
        case PageRow::Font:
            return FontField(changed);
        case PageRow::Shortcut:
            return ShortcutField(changed);
        case PageRow::Time:
            return TimeField(changed);
        case PageRow::TimeRange:
            return TimeRangeField(row, changed);
        case PageRow::Button: {
            auto* button = new QPushButton(Lng(row.caption));
            button->setAutoDefault(false);
            return {{button}};
        }
        case PageRow::Custom: {
            auto* area = new QWidget;
            (new QVBoxLayout(area))->setContentsMargins({});
            return {{area}};
        }
        case PageRow::Value:
        case PageRow::Note:
        case PageRow::Heading:
            break;
    }
    return LabelField(row);
}

}
