/*
 * Turns the input elements of a form into Qt widgets, or into an image button without a widget,
 * and gives them a common way to be read, set, reset, printed and submitted. TFormatInput::Create
 * picks the class, puts the initial value from the host or the document into storedValue, lets
 * Build make and measure the widget, and then shows the value through SetValue. Build may replace
 * storedValue, and what it leaves there is what a later ResetValue returns to. Changes by the user
 * run from a Qt signal through NotifyChanged to the owner. Host callbacks and dialogs can outlast
 * the document, so `owner` is tested again after them.
 */
#include "html/view/FormInput.h"

#include <QApplication>
#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDateTimeEdit>
#include <QFileInfo>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QScopedValueRollback>
#include <QScrollBar>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "html/css/CssTag.h"
#include "html/view/FormControls.h"
#include "html/view/QtValues.h"
#include "html/view/TextNames.h"
#include "ui/base/Colors.h"
#include "ui/base/DateFields.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/TextMemo.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/widgets/SpinEdit.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::html {
namespace {

using PrintedKind = PrintedControl::Kind;

constexpr std::size_t kMaxAttributeBytes = 32 * 1024;
constexpr std::size_t kMaxMemoBytes = 256 * 1024;
// Options from the host count towards this limit but are not cut by it. Options of the document
// are skipped once the list has reached it.
constexpr qsizetype kMaxOptions = 5'000;
constexpr int kMaxWidgetWidth = 4'000;
constexpr QRgb kLightField = 0xFFEFEFEF;

// The text is cut in bytes before the conversion, so an oversized attribute is not converted as a
// whole.
QString AttributeText(const TCssTag& element, Property property) {
    return ToQString(CutUtf8(element.PropertyText(property), kMaxAttributeBytes));
}

// Returns SIZE, COLS or ROWS, or 0 if the attribute is missing or out of range.
int CountOf(const TCssTag& element, Property property) {
    const int count = element.PropertyNumber(property);
    return count >= 1 && count <= 255 ? count : 0;
}

// Measures in the widget's current font, so the font must be set before this is called, as the
// memo does.
int WidthOf(const QWidget& widget, int count, char letter) {
    return widget.fontMetrics().horizontalAdvance(QString(count, QLatin1Char(letter)));
}

// `frame` is the width that the widget needs besides its text.
QSize LineSize(const QWidget& widget, const TCssTag& element, int frame) {
    // With SIZE 10 and a frame of 8, the width is that of ten "e" plus 8. Without a usable SIZE
    // the widget's own hint is taken as it is, and `frame` is not added.
    const int count = CountOf(element, Property::InputSize);
    return {count ? WidthOf(widget, count, 'e') + frame : widget.sizeHint().width(),
            widget.sizeHint().height()};
}

class DoubleClickEdit : public QLineEdit {
public:
    using QLineEdit::QLineEdit;
    std::function<void()> onDoubleClick;

protected:
    // The handler is copied before the call. The copy keeps the function and all it has captured
    // alive while it runs, even if the edit is destroyed or given another handler in the meantime.
    void mouseDoubleClickEvent(QMouseEvent* event) override {
        QLineEdit::mouseDoubleClickEvent(event);
        if (const auto handler = onDoubleClick) handler();
    }
};

// Qt makes a radio button a tab stop of the window once it has had the focus. Tab would then lead back to it
// from the last field, and never leave the form.
class FormRadioButton : public QRadioButton {
public:
    using QRadioButton::QRadioButton;

protected:
    // The base handler runs first, so that the policy set here is the one that stays. It is the
    // same policy that Create gives to the widgets.
    void focusInEvent(QFocusEvent* event) override {
        QRadioButton::focusInEvent(event);
        setFocusPolicy(Qt::ClickFocus);
    }
};

// A line of text, which is also the base of the masked field. With LISTS, a double click offers a
// choice: the special type "file" in any case opens a file selection, and any other type asks the
// host to show a list.
class TFormatInpText : public TFormatInput {
public:
    std::string_view TypeName() const override { return "FormatInpText"; }
    QString GetValue() const override { return edit_->text(); }
    void ResetValue() override { edit_->setText(storedValue); }
    std::optional<PrintedControl> Printed() const override {
        // The displayed text is printed, not the real one, so a password appears as its mask
        // characters.
        return PrintedControl{.kind = PrintedKind::Edit, .text = edit_->displayText()};
    }

protected:
    void Build(const TCssTag& element, bool) override {
        edit_ = MakeWidget(new DoubleClickEdit(Parent()));
        if (ParseInputType(element.PropertyText(Property::InputType)) == InputType::Password) {
            edit_->setEchoMode(QLineEdit::Password);
        }
        // The limits are in place before Create shows the initial value, so MAXLENGTH shortens
        // that value too. A MAXLENGTH that is missing, zero or negative leaves Qt's own limit.
        edit_->setReadOnly(element.IsDeclared(Property::ReadOnly));
        if (const int length = element.PropertyNumber(Property::MaxLength); length > 0)
            edit_->setMaxLength(length);
        size = LineSize(*edit_, element, 8);
        // Qt sends this signal when the user presses Enter or leaves the field, so typing is not
        // reported key by key. Text set by the program does not send it, which is why Enter()
        // reports the change itself.
        On(edit_, &QLineEdit::editingFinished, [this] { NotifyChanged(); });
        if (specialType.empty()) return;
        // The closure owns a reference to the field, so the field stays alive while a dialog or a
        // handler of the host runs. shared_from_this() works here because MakeInput has already
        // put the object into a shared_ptr; it would fail in a constructor.
        edit_->onDoubleClick = [self = std::static_pointer_cast<TFormatInpText>(shared_from_this())] {
            if (self->owner) EqualNoCase(self->specialType, "file") ? self->ChooseFile() : self->ShowList();
        };
    }

    DoubleClickEdit* edit_ = nullptr;

private:
    void Enter(const QString& text) {
        // A choice may arrive after the field has lost its owner. It is dropped here, because
        // NotifyChanged uses `owner` without a test.
        if (!owner) return;
        edit_->setText(text);
        NotifyChanged();
    }

    void ChooseFile() {
        // An owner that attaches the file needs to know that the user chose it.
        if (const auto getValue = owner->events.onGetValue)
            return Enter(ToQString(getValue("File", GetValue().toStdString(), specialType)));
        // Without a handler the field asks for the file itself, starting in the folder of the path
        // it holds. A cancelled dialog or a file that does not exist leaves the text alone. The
        // owner may vanish while the dialog is open, and Enter() tests for that.
        TOpenDialog dialog;
        dialog.title = Lng(NamedText::FormOpenFile);
        dialog.filter = QStringLiteral("*.*|*.*");
        if (!GetValue().isEmpty()) dialog.initialDir = QFileInfo(GetValue()).path();
        if (dialog.Execute(edit_) && QFileInfo::exists(dialog.fileName)) Enter(dialog.fileName);
    }

    void ShowList() {
        const auto self = std::static_pointer_cast<TFormatInpText>(shared_from_this());
        if (const auto show = owner->events.onShowList) {
            // The host may keep this function and call it much later, so it holds the field by a
            // shared pointer and not by `this`. Only the part before the first no-break space is
            // used: "Ann", no-break space, "Sales" enters "Ann".
            show(specialType, [self](const std::string& text) {
                self->Enter(ToQString(text).section(QChar::Nbsp, 0, 0));
            });
        }
    }
};

// MASK is "pattern;keeps literals;blank". In the pattern, L, A, C and 0 require a letter, a letter or digit,
// any character and a digit; l, a, c and 9 permit one.
class TFormatInpMask : public TFormatInpText {
public:
    std::string_view TypeName() const override { return "FormatInpMask"; }
    // With literals kept, Qt's text is the value. Otherwise it is gathered from the input
    // positions alone, without blanks. For the mask "000-00;0;_" the input positions are 0, 1, 2,
    // 4 and 5, so a field that shows "12_-4_" has the value "124".
    QString GetValue() const override {
        if (keepsLiterals_) return edit_->text();
        QString value;
        const QString shown = edit_->displayText();
        for (const int position : inputPositions_) {
            if (position < shown.size() && shown[position] != blank_) value += shown[position];
        }
        return value;
    }

protected:
    void Build(const TCssTag& element, bool isFromHost) override {
        TFormatInpText::Build(element, isFromHost);
        // Splitting gives at least one part, so parts[0] exists even without a MASK. An empty
        // pattern leaves a plain text field. Only "0" as the second part drops the literals, and a
        // missing third part keeps "_" as the blank.
        const QStringList parts = AttributeText(element, Property::Mask).left(255).split(u';');
        if (parts[0].isEmpty()) return;
        keepsLiterals_ = parts.value(1) != u"0";
        if (!parts.value(2).isEmpty()) blank_ = parts[2][0];

        // The two strings are matched by index: L becomes A, A becomes N, C becomes X. The digits
        // trade places, because in Qt 9 requires a digit and 0 permits one. Keep both strings
        // equally long and in step.
        const QString from = QStringLiteral("LlAaCc09#"), to = QStringLiteral("AaNnXx90#");
        // Qt switches case conversion off with "!", which the pattern writes as "<>". Any "!" of
        // the pattern itself is removed first, as it could not be told from the replacement
        // afterwards.
        const QString pattern =
            QString(parts[0]).remove(u'!').replace(QStringLiteral("<>"), QStringLiteral("!"));
        QString mask;
        // `position` counts characters as shown, while `i` counts those of the pattern. Case marks
        // take no place on the screen, and an escaped character takes one although it is written
        // with two. The pattern ">LL\-00" gives the mask ">AA\-99" and the input positions 0, 1, 3
        // and 4.
        for (int i = 0, position = 0; i < pattern.size(); ++i) {
            if (pattern[i] == u'<' || pattern[i] == u'>' || pattern[i] == u'!') {
                mask += pattern[i];
                continue;
            }
            if (from.contains(pattern[i])) {
                mask += to[from.indexOf(pattern[i])];
                inputPositions_.push_back(position);
            } else {
                const bool isEscaped = pattern[i] == u'\\' && i + 1 < pattern.size();
                // Each literal is escaped, since letters such as N or X would otherwise be read as
                // mask characters by Qt. An unescaped "_" stands for a space, while "\_" keeps the
                // underscore. A backslash at the very end has nothing to escape and is itself the
                // literal.
                mask += u'\\';
                mask += isEscaped ? pattern[++i] : pattern[i] == u'_' ? u' ' : pattern[i];
            }
            ++position;
        }
        edit_->setInputMask(mask + u';' + blank_);
    }

private:
    bool keepsLiterals_ = true;
    QChar blank_ = u'_';
    std::vector<int> inputPositions_;
};

class TFormatInpSpin : public TFormatInput {
public:
    std::string_view TypeName() const override { return "FormatInpSpin"; }
    QString GetValue() const override { return QString::number(spin_->Value()); }
    // Text that is no number counts as 0.
    void ResetValue() override { spin_->setValue(storedValue.toInt()); }
    std::optional<PrintedControl> Printed() const override { return PrintedControl{.text = GetValue()}; }

protected:
    void Build(const TCssTag& element, bool) override {
        spin_ = MakeWidget(new TXSpinEdit(Parent()));
        // A limit is looked up by whether it is declared, so a declared 0 is a real limit and
        // differs from a missing attribute.
        const auto limit = [&](Property property, int none) {
            return element.IsDeclared(property) ? element.PropertyNumber(property) : none;
        };
        spin_->SetLimits(limit(Property::MinVal, -INT_MAX), limit(Property::MaxVal, INT_MAX));
        spin_->setReadOnly(element.IsDeclared(Property::ReadOnly));
        size = LineSize(*spin_, element, 28);
        On(spin_, &QSpinBox::valueChanged, [this] { NotifyChanged(); });
    }

private:
    TXSpinEdit* spin_ = nullptr;
};

// A value that is no date leaves the field empty, and one that is no time becomes midnight.
class TFormatInpDateTime : public TFormatInput {
public:
    explicit TFormatInpDateTime(bool isDate) : isDate_(isDate) {}

    std::string_view TypeName() const override { return isDate_ ? "FormatInpDate" : "FormatInpTime"; }
    QString GetValue() const override {
        if (!isDate_) return QLocale().toString(edit_->time(), format_);
        // The minimum date stands for "no date". ResetValue sets it for a value that cannot be
        // read, and here it turns back into an empty string, so that date itself cannot be entered
        // as a value.
        return edit_->date() == edit_->minimumDate() ? QString() : QLocale().toString(edit_->date(), format_);
    }
    void ResetValue() override {
        const QString text = storedValue.trimmed();
        if (isDate_) {
            // The user's own format is tried first, as a date that was saved by GetValue has it.
            // ISO dates such as 2024-03-05 are the second choice.
            QDate date = QLocale().toDate(text, format_);
            if (!date.isValid()) date = QDate::fromString(text, Qt::ISODate);
            return edit_->setDate(date.isValid() ? date : edit_->minimumDate());
        }
        QTime time = QLocale().toTime(text, format_);
        // Each format is tried only while no valid time has been found, so "7:05:30" is read by
        // the first and "7:05" by the second, unless the locale's format has already accepted
        // them.
        for (const char16_t* format : {u"H:m:s", u"H:m"}) {
            if (!time.isValid()) time = QTime::fromString(text, QStringView(format));
        }
        edit_->setTime(time.isValid() ? time : QTime(0, 0));
    }
    std::optional<PrintedControl> Printed() const override { return PrintedControl{.text = GetValue()}; }

protected:
    void Build(const TCssTag& element, bool) override {
        edit_ = MakeWidget(new QDateTimeEdit(Parent()));
        if (isDate_) {
            format_ = WholeYearDateFormat();
            edit_->setCalendarPopup(true);
            // Qt shows this text in place of the minimum date, so the field looks empty. It has to
            // be a space, because an empty text switches the feature off.
            edit_->setSpecialValueText(QStringLiteral(" "));
        } else {
            format_ = QLocale().timeFormat(QLocale::ShortFormat);
            // Seconds are added if the locale's short format lacks them, so "HH:mm" becomes
            // "HH:mm:ss" and a time with seconds survives being shown and read back.
            if (!format_.contains(u's')) format_.replace(QStringLiteral("mm"), QStringLiteral("mm:ss"));
        }
        edit_->setDisplayFormat(format_);
        edit_->setReadOnly(element.IsDeclared(Property::ReadOnly));
        size = LineSize(*edit_, element, 28);
        On(edit_, &QDateTimeEdit::dateTimeChanged, [this] { NotifyChanged(); });
    }

private:
    bool isDate_;
    QString format_;
    QDateTimeEdit* edit_ = nullptr;
};

class TFormatInpMemo : public TFormatInput {
public:
    std::string_view TypeName() const override { return "FormatInpMemo"; }
    // Qt separates lines with a single LF, so "a" and "b" on two lines are returned as "a", CR LF,
    // "b".
    QString GetValue() const override { return edit_->toPlainText().replace(u'\n', QStringLiteral("\r\n")); }
    void ResetValue() override { edit_->setPlainText(storedValue); }
    std::optional<PrintedControl> Printed() const override {
        return PrintedControl{.kind = PrintedKind::Memo, .text = edit_->toPlainText()};
    }

protected:
    void Build(const TCssTag& element, bool) override {
        // The text inside the element is used only if neither the host nor a VALUE attribute
        // supplied anything. Create shows storedValue after Build, so it is enough to set it here.
        if (storedValue.isEmpty()) storedValue = ToQString(CutUtf8(element.Text(), kMaxMemoBytes));
        edit_ = MakeWidget(new TextMemo(Parent()));
        QFont fixed(QStringLiteral("Courier New"), 10);
        fixed.setStyleHint(QFont::Monospace);
        // The font must be set before the size is worked out below, which counts in widths of "X"
        // and in line heights. Without COLS and ROWS the memo gets 20 columns and 3 lines.
        edit_->setFont(fixed);
        edit_->setTabChangesFocus(true);
        edit_->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
        edit_->setReadOnly(element.IsDeclared(Property::ReadOnly));
        const int columns = CountOf(element, Property::Cols), rows = CountOf(element, Property::Rows);
        constexpr int kFrame = 12;
        size = {WidthOf(*edit_, columns ? columns : 20, 'X') +
                    edit_->verticalScrollBar()->sizeHint().width() + kFrame,
                (rows ? rows : 3) * edit_->fontMetrics().lineSpacing() + kFrame};
        On(edit_, &QPlainTextEdit::textChanged, [this, limit = element.PropertyNumber(Property::MaxLength)] {
            // Qt's count includes the final paragraph mark, hence the 1. A line break counts as
            // one character here, although GetValue returns two for it.
            const int excess = limit > 0 ? edit_->document()->characterCount() - 1 - limit : 0;
            if (excess <= 0) return NotifyChanged();
            // Removing what was just typed reports the change.
            QTextCursor cursor = edit_->textCursor();
            // The excess is taken from before the cursor, where typed or pasted text ends. With a
            // limit of 10, a text of 12 characters and the cursor at 7, characters 5 and 6 go.
            // With the cursor at the start nothing can be selected, and the text is reported as it
            // stands.
            cursor.setPosition(std::max(0, cursor.position() - excess), QTextCursor::KeepAnchor);
            cursor.hasSelection() ? cursor.removeSelectedText() : NotifyChanged();
        });
    }

private:
    QPlainTextEdit* edit_ = nullptr;
};

class TFormatInpCheckBox : public TFormatInput {
public:
    std::string_view TypeName() const override { return "FormatInpCheck"; }
    QString GetValue() const override { return QString::number(box_->isChecked()); }
    // Anything but "0" and an empty value checks the box, so a host may also return a word such as
    // "on".
    void ResetValue() override { box_->setChecked(storedValue != u"0" && !storedValue.isEmpty()); }
    std::optional<PrintedControl> Printed() const override {
        return PrintedControl{.kind = PrintedKind::CheckBox, .isChecked = box_->isChecked()};
    }

protected:
    void Build(const TCssTag& element, bool isFromHost) override {
        // Without a host value, CHECKED alone decides. This overwrites the VALUE attribute that
        // Create has stored, which would otherwise check the box.
        if (!isFromHost) storedValue = QString::number(element.IsDeclared(Property::Checked));
        box_ = MakeWidget(new QCheckBox(Parent()));
        size = {box_->sizeHint().height() + 2, box_->sizeHint().height()};
        // Unlike toggled, this signal comes from clicks and not from setChecked, so a value set by
        // the program is not reported.
        On(box_, &QCheckBox::clicked, [this] { NotifyChanged(); });
    }

private:
    QCheckBox* box_ = nullptr;
};

// Radio buttons with exactly the same name form a group, which the first of them represents. The stored
// value is the VALUE to check.
class TFormatRadioLine : public TFormatInput {
public:
    std::string_view TypeName() const override { return "FormatRadioLine"; }
    // Asks the group and not this button, so a click on any button of the group reports the same
    // name with the newly chosen value.
    QString GetValue() const override {
        const QAbstractButton* checked = group_->checkedButton();
        return checked ? ValueOf(*checked) : QString();
    }
    void ResetValue() override {
        // If no button matches, the first one is checked, so a reset group does not end up without
        // a choice.
        const auto buttons = group_->buttons();
        const auto match = std::ranges::find_if(buttons, [&](auto* button) { return Matches(*button); });
        (match == buttons.end() ? buttons.front() : *match)->setChecked(true);
    }
    // Create calls this once for each button, right after Build. That first call only sets the
    // flag, and the state stays as Build left it; later calls show the value as in other fields.
    void SetValue(const QString& value) override {
        if (isBuilt_) return TFormatInput::SetValue(value);
        // Until the group is complete, its first button must not be checked for lack of a match.
        isBuilt_ = true;
    }
    std::optional<PrintedControl> Printed() const override {
        return PrintedControl{.kind = PrintedKind::RadioButton, .isChecked = button_->isChecked()};
    }

protected:
    void Build(const TCssTag& element, bool isFromHost) override {
        button_ = MakeWidget(new FormRadioButton(Parent()));
        button_->setProperty(kValue, AttributeText(element, Property::Value));
        size = {button_->sizeHint().height() + 2, button_->sizeHint().height()};
        // Looks for the earliest field with the same name. If there is none, this button starts
        // the group and owns it through Qt; later buttons borrow the pointer from the first. Only
        // the first is submittable, so that the group delivers its value once.
        TFormatRadioLine* first = this;
        for (const auto& field : owner->Fields()) {
            auto* radio = dynamic_cast<TFormatRadioLine*>(field.get());
            if (first == this && radio && radio->name == name) first = radio;
        }
        isSubmittable = first == this;
        group_ = isSubmittable ? new QButtonGroup(button_) : first->group_;
        group_->addButton(button_);
        // A host value is compared with the VALUE of each button without regard to case, and
        // CHECKED is then ignored. The first button stores the VALUE in the button's own spelling,
        // and if several are CHECKED, the last one built wins, both on the screen and in
        // storedValue.
        if (isFromHost ? Matches(*button_) : element.IsDeclared(Property::Checked)) {
            button_->setChecked(true);
            first->storedValue = ValueOf(*button_);
        }
        On(button_, &QRadioButton::clicked, [this] { NotifyChanged(); });
    }

private:
    static constexpr const char* kValue = "formValue";
    static QString ValueOf(const QAbstractButton& button) { return button.property(kValue).toString(); }
    bool Matches(const QAbstractButton& button) const {
        return ValueOf(button).compare(storedValue, Qt::CaseInsensitive) == 0;
    }

    QRadioButton* button_ = nullptr;
    QButtonGroup* group_ = nullptr;
    bool isBuilt_ = false;
};

// Walks the element's tree in document order. A button that contains the text "Send " and a
// picture with the ALT text "now" yields "Send now".
void AddText(const TCssTag& element, QString& text) {
    if (element.tag == Tag::Text) text += ToQString(element.Text());
    if (element.tag == Tag::Img) text += AttributeText(element, Property::Alt);
    for (const TCssTag* child : element.children) AddText(*child, text);
}

// A push button, or an image button, whose picture the layout shows. It has a value only while it is pressed.
class TFormatInpButton : public TFormatInput {
public:
    explicit TFormatInpButton(InputType type) : type_(type) {}

    std::string_view TypeName() const override {
        return type_ == InputType::Image ? "FormatInpImg" : "FormatInpButton";
    }
    QString GetValue() const override { return {}; }
    void ResetValue() override {
        if (button_) button_->setText(LiteralCaption(Caption()));
    }
    std::optional<PrintedControl> Printed() const override {
        return PrintedControl{.kind = PrintedKind::Button, .text = Caption()};
    }

    bool IsButton() const override { return true; }
    // An image button with a special type fills in a field.
    bool IsSubmitButton() const override {
        return type_ == InputType::Submit || (type_ == InputType::Image && buttonType_.empty());
    }
    // Submitting, resetting and `onButton` all lead out to the owner, and the document may be gone
    // when they return. That is why `owner` is tested both before and after `onButton`; if that
    // returns true, the press has been dealt with.
    void Press() override {
        if (isDisabled_) return;
        if (form && IsSubmitButton()) owner->SubmitForm(*this);
        if (form && type_ == InputType::Reset) owner->ResetForm(*form);
        if (!owner || owner->onButton(storedValue.toStdString()) || !owner) return;

        // The handler is copied, since it must outlive its own call even if the document is
        // dropped during it. The new value goes in through SetValue, which keeps the target's
        // storedValue, so a reset still brings back the initial value.
        const auto getValue = owner->events.onGetValue;
        const auto target = owner->FindField(target_);
        if (!getValue || buttonType_.empty() || !target) return;
        const std::string value =
            getValue(buttonType_, target->GetValue().toStdString(), target->specialType);
        if (owner) target->SetValue(ToQString(value));
    }

protected:
    void Build(const TCssTag& element, bool) override {
        isSubmittable = false;
        // Only a button without a value takes it from the host, which also keeps what was sent last.
        if (const QString own = AttributeText(element, Property::Value).simplified(); !own.isEmpty())
            storedValue = own;
        caption_ = ButtonCaption(element);
        hasText_ = element.tag == Tag::Button;
        isDisabled_ = element.IsDeclared(Property::Disabled);
        buttonType_ = element.PropertyText(Property::SpecialType);
        target_ = element.PropertyText(Property::RelaValue);
        // An image button has no widget, so the steps for widgets in Create are skipped for it,
        // and ResetValue has no caption to set.
        if (type_ == InputType::Image) return;
        button_ = MakeWidget(new QPushButton(Parent()));
        // In a dialog, Qt would otherwise let the Enter key press this button.
        button_->setAutoDefault(false);
        // The caption is set before the button's size hint is asked for.
        ResetValue();
        size = {button_->fontMetrics().horizontalAdvance(Caption()) + 16, button_->sizeHint().height()};
        On(button_, &QPushButton::clicked, [this] { Press(); });
    }

private:
    // A button element shows its content and keeps VALUE for submission: with the text "Buy" and
    // the VALUE "42" it shows "Buy" and sends "42". An input element shows its value, and the
    // caption only if that is empty.
    QString Caption() const { return hasText_ || storedValue.isEmpty() ? caption_ : storedValue; }

    InputType type_;
    bool isDisabled_ = false;
    bool hasText_ = false; // of its own, besides the value
    QString caption_;
    std::string buttonType_, target_;
    QPushButton* button_ = nullptr;
};

// Common part of the two lists. labels_ and values_ run in parallel with the rows of the widget,
// so an index is good for all three; preselected_ holds values, not labels.
class TFormatInputList : public TFormatInput {
protected:
    // Options of the host come first, followed by those of the document. A line "&Red" from the
    // host becomes the preselected option "Red", with the same label and value. In the document,
    // LABEL changes only what is shown, and the option's text stays the value.
    void ReadOptions(const TCssTag& element) {
        const std::string type(element.PropertyText(Property::SpecialType));
        if (const auto getList = owner->events.onGetDataList; getList && !type.empty()) {
            for (const std::string& line : getList(type)) {
                const bool isSelected = line.starts_with('&');
                const QString text = ToQString(line).mid(isSelected);
                AddOption(text, text, isSelected);
            }
        }
        for (const TCssTag* option : element.children) {
            if (option->tag != Tag::Option || values_.size() >= kMaxOptions) continue;
            const QString value = ToQString(CutUtf8(option->Text(), kMaxAttributeBytes)).simplified();
            const QString label = AttributeText(*option, Property::Label);
            AddOption(label.isEmpty() ? value : label, value, option->IsDeclared(Property::Selected));
        }
    }

    // Needs the widget for its font and the labels for their widths, so it can be called only
    // after MakeWidget and ReadOptions.
    int TextWidth(const TCssTag& element) const {
        if (const int columns = CountOf(element, Property::Cols)) return WidthOf(*widget, columns, 'X');
        int width = 0;
        for (const QString& label : labels_)
            width = std::max(width, widget->fontMetrics().horizontalAdvance(label));
        return width;
    }

    QStringList labels_, values_, preselected_;

private:
    void AddOption(const QString& label, const QString& value, bool isSelected) {
        labels_ += label;
        values_ += value;
        if (isSelected) preselected_ += value;
    }
};

class TFormatComboBox : public TFormatInputList {
public:
    std::string_view TypeName() const override { return "FormatComboBox"; }
    // Without a current row the index is -1, for which value() returns an empty string.
    QString GetValue() const override { return values_.value(combo_->currentIndex()); }
    // A value that matches no option leaves the selection as it is.
    void ResetValue() override {
        for (int i = 0; i < values_.size(); ++i) {
            if (values_[i].trimmed() == storedValue.trimmed()) return combo_->setCurrentIndex(i);
        }
    }
    std::optional<PrintedControl> Printed() const override {
        return PrintedControl{.kind = PrintedKind::ComboBox, .text = combo_->currentText()};
    }

protected:
    void Build(const TCssTag& element, bool isFromHost) override {
        ReadOptions(element);
        combo_ = MakeWidget(new QComboBox(Parent()));
        combo_->addItems(labels_);
        // The wanted value may be the value or the label of an option. If the option "DE" has the
        // label "Germany", then "Germany" is replaced by "DE", because ResetValue compares values
        // only. If neither matches, the first option is taken.
        const QString wanted = storedValue.trimmed();
        bool isKnown = values_.contains(wanted);
        if (!isKnown) storedValue = values_.value(0);
        for (int i = 0; i < labels_.size(); ++i) {
            if (labels_[i].trimmed() != wanted) continue;
            storedValue = values_[i];
            isKnown = true;
        }
        // What the user chose before counts more than what the document suggests.
        if (!preselected_.isEmpty() && !(isFromHost && isKnown)) storedValue = preselected_.back();
        size = {TextWidth(element) + 36, combo_->minimumSizeHint().height()};
        // Connected last, because filling an empty combo box already selects its first row and
        // would be reported as a change.
        On(combo_, &QComboBox::currentIndexChanged, [this] { NotifyChanged(); });
    }

private:
    QComboBox* combo_ = nullptr;
};

class TFormatListBox : public TFormatInputList {
public:
    std::string_view TypeName() const override { return "FormatListBox"; }
    QString GetValue() const override {
        QString value = QStringLiteral(";");
        for (int i = 0; i < list_->count(); ++i) {
            if (list_->item(i)->isSelected()) value += values_[i] + u';';
        }
        return value;
    }
    // A stored value is either a single option or a list like ";a;c;". The semicolons around the
    // searched value keep "a" from matching inside ";ab;".
    void ResetValue() override {
        for (int i = 0; i < list_->count(); ++i) {
            list_->item(i)->setSelected(storedValue == values_[i] ||
                                        storedValue.contains(u';' + values_[i] + u';'));
        }
    }
    std::optional<PrintedControl> Printed() const override {
        return PrintedControl{.kind = PrintedKind::ListBox, .text = labels_.join(u'\n')};
    }

protected:
    void Build(const TCssTag& element, bool isFromHost) override {
        ReadOptions(element);
        list_ = MakeWidget(new QListWidget(Parent()));
        list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
        list_->addItems(labels_);
        // The stored value and the preselected options are merged into one list: "x" with "a" and
        // "c" gives ";x;a;c;". A value from the host replaces the preselection altogether.
        if (!preselected_.isEmpty() && !isFromHost)
            storedValue = u';' + storedValue + u';' + preselected_.join(u';') + u';';
        // For an empty list the row hint is -1, so the font height stands in. At least one row is
        // shown when SIZE is missing.
        const int rowHeight = std::max(list_->sizeHintForRow(0), list_->fontMetrics().height());
        size = {TextWidth(element) + list_->verticalScrollBar()->sizeHint().width() + 16,
                std::max(1, CountOf(element, Property::SelectSize)) * rowHeight + 2 * list_->frameWidth()};
        On(list_, &QListWidget::itemSelectionChanged, [this] { NotifyChanged(); });
    }

private:
    QListWidget* list_ = nullptr;
};

// Only maps the element to a class; owner, name and value are still unset when it returns. Types
// without a case of their own, such as Password, become text fields, whose Build looks at the type
// again.
std::shared_ptr<TFormatInput> MakeInput(const TCssTag& element) {
    if (element.tag == Tag::TextArea) return std::make_shared<TFormatInpMemo>();
    if (element.tag == Tag::Grid) return MakeGridInput();
    if (element.tag == Tag::Select) {
        if (EqualNoCase(element.PropertyText(Property::Multiple), "multiple"))
            return std::make_shared<TFormatListBox>();
        return std::make_shared<TFormatComboBox>();
    }
    switch (const InputType type = TypeOf(element)) {
        case InputType::CheckBox:
            return std::make_shared<TFormatInpCheckBox>();
        case InputType::Radio:
            return std::make_shared<TFormatRadioLine>();
        case InputType::Submit:
        case InputType::Reset:
        case InputType::Button:
        case InputType::Image:
            return std::make_shared<TFormatInpButton>(type);
        case InputType::Spin:
            return std::make_shared<TFormatInpSpin>();
        case InputType::Date:
        case InputType::Time:
            return std::make_shared<TFormatInpDateTime>(type == InputType::Date);
        case InputType::Mask:
            return std::make_shared<TFormatInpMask>();
        default:
            return std::make_shared<TFormatInpText>();
    }
}

std::string NameOf(const TCssTag& element) {
    if (element.tag == Tag::Grid) return GridInputName(element);
    // NAME and ID set the same property, but only NAME groups radio buttons.
    return std::string(element.node->FindAttr("name").value_or(element.PropertyText(Property::Id)));
}

}

// A button element is a submit button unless its type is reset or button, so a missing type, or
// one like "text", still gives a button.
InputType TypeOf(const TCssTag& element) {
    const InputType type = ParseInputType(element.PropertyText(Property::InputType));
    const bool isAllowed =
        element.tag != Tag::Button || type == InputType::Reset || type == InputType::Button;
    return isAllowed ? type : InputType::Submit;
}

// Only submit and reset buttons have a translated default caption. Another button without a text
// keeps an empty one.
QString ButtonCaption(const TCssTag& element) {
    QString text;
    element.tag == Tag::Button ? AddText(element, text)
                               : void(text = AttributeText(element, Property::Value));
    text = text.left(kMaxAttributeBytes).simplified();
    const InputType type = TypeOf(element);
    if (text.isEmpty() && type == InputType::Submit) return Lng(NamedText::FormSubmit);
    if (text.isEmpty() && type == InputType::Reset) return Lng(NamedText::FormReset);
    return text;
}

// The members set before Build are the ones it relies on: the owner for the parent widget, events
// and earlier fields, the name for radio groups, and the special type for the double click.
std::shared_ptr<TFormatInput> TFormatInput::Create(FormControls& owner, const TCssTag& element,
                                                   const TCssTag* form) {
    const std::shared_ptr<TFormatInput> field = MakeInput(element);
    field->owner = &owner;
    field->form = form;
    field->name = NameOf(element);
    field->specialType = element.PropertyText(Property::Lists);
    field->tabIndex = element.PropertyNumber(Property::TabIndex);

    const auto read = owner.events.onReadInputValue;
    // An empty string from the host counts as no answer, so the document's value is used and Build
    // is told that the value is not from the host. Fields without a name are not asked for.
    const std::string hostValue = read && !field->name.empty() ? read(field->name).value_or("") : "";
    field->storedValue =
        hostValue.empty() ? AttributeText(element, Property::Value).simplified() : ToQString(hostValue);
    field->Build(element, !hostValue.empty());
    field->SetValue(field->storedValue);
    field->size.setWidth(std::min(field->size.width(), kMaxWidgetWidth));

    if (QWidget* widget = field->widget) {
        field->font = widget->font();
        widget->setObjectName(ToQString(field->name));
        widget->setAccessibleName(widget->objectName());
        widget->setEnabled(!element.IsDeclared(Property::Disabled));
        widget->setToolTip(LiteralToolTip(AttributeText(element, Property::Hint)));
        widget->setCursor(Qt::ArrowCursor);
        field->SetHighlight({});
        KeepWheelFromControls(*widget);
        // The view moves the focus through links and fields in their common order.
        widget->setFocusPolicy(Qt::ClickFocus);
    }
    return field;
}

// Shows a value by putting it into storedValue for the duration of ResetValue, so each class needs
// only one method to fill its widget. The old value then returns, and a form reset still finds the
// initial one. The copy is needed because Create passes storedValue itself.
void TFormatInput::SetValue(const QString& value) {
    const QScopedValueRollback writing(isWriting_, true);
    const QScopedValueRollback shown(storedValue, QString(value));
    ResetValue();
}

// Reads storedValue, since GetValue of a button is empty. A name of blanks only counts as no name,
// both here and in CollectFields.
std::optional<FormValue> TFormatInput::Pressed() const {
    if (Trim(name).empty()) return std::nullopt;
    return FormValue{name, storedValue.toStdString(), TypeName()};
}

void TFormatInput::CollectFields(std::vector<FormValue>& values) const {
    if (!Trim(name).empty()) values.push_back({name, GetValue().toStdString(), TypeName()});
}

void TFormatInput::SetHighlight(const QColor& color) {
    if (!widget) return;
    // Starts from a fresh palette each time, so an invalid colour removes an earlier highlight.
    QPalette palette;
    // The page is light in a dark theme too, and so are its fields.
    if (const QPalette theme = QApplication::palette(); IsDark(theme)) {
        palette = QPalette(QColor(kLightField));
        for (const auto role : {QPalette::Highlight, QPalette::HighlightedText})
            palette.setColor(role, theme.color(role));
    }
    if (color.isValid()) {
        for (const auto role : {QPalette::Base, QPalette::Button}) palette.setColor(role, color);
        // The text colour follows the brightness of the highlight: yellow has a grey value of 215
        // and gets black text, dark blue (0, 0, 128) has 20 and gets white.
        const QColor text = qGray(color.rgb()) > 127 ? Qt::black : Qt::white;
        for (const auto role : {QPalette::Text, QPalette::ButtonText}) palette.setColor(role, text);
    }
    widget->setPalette(palette);
}

QWidget* TFormatInput::Parent() const { return &owner->Parent(); }

void TFormatInput::NotifyChanged() const {
    owner->NotifyChanged({{name, GetValue().toStdString(), TypeName()}});
}

}
