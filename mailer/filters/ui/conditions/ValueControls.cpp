#include "filters/ui/conditions/ValueControls.h"

#include <QAbstractTextDocumentLayout>
#include <QDateEdit>
#include <QKeyEvent>
#include <QLabel>
#include <QPlainTextEdit>
#include <QTimer>
#include <algorithm>
#include <limits>

#include "core/Ascii.h"
#include "filters/ui/conditions/Pickers.h"
#include "store/config/ColorGroups.h"
#include "store/config/ConfigDB.h"
#include "store/folders/MailStore.h"
#include "ui/base/DateFields.h"
#include "ui/base/Lng.h"
#include "ui/base/TextMemo.h"
#include "ui/shell/Services.h"
#include "ui/widgets/ButtonEdit.h"
#include "ui/widgets/SpinEdit.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::filters {

namespace {

using Context = const ValueContext&;

bool OpensList(const QKeyEvent& key) {
    return key.modifiers() == Qt::ControlModifier &&
           (key.key() == Qt::Key_Down || key.key() == Qt::Key_Return);
}

// A text field that is as high as its lines, up to a limit.
class TJoxMemo final : public TextMemo {
public:
    explicit TJoxMemo(std::function<bool()> wantsLines) : wantsLines_(std::move(wantsLines)) {
        setTabChangesFocus(true);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        document()->setDocumentMargin(3);
        connect(document()->documentLayout(), &QAbstractTextDocumentLayout::documentSizeChanged, this,
                &TJoxMemo::AdjustSize);
    }

    QSize sizeHint() const override {
        const int height = std::min(Lines(), kMaxLines) * (fontMetrics().lineSpacing() + 1) +
                           2 * frameWidth() + 2 * static_cast<int>(document()->documentMargin());
        return {fontMetrics().averageCharWidth() * 28, height};
    }
    QSize minimumSizeHint() const override {
        return {fontMetrics().averageCharWidth() * 14, sizeHint().height()};
    }

protected:
    // The layout does not report the lines that a new width makes or saves.
    void resizeEvent(QResizeEvent* event) override {
        TextMemo::resizeEvent(event);
        QTimer::singleShot(0, this, &TJoxMemo::AdjustSize); // Showing the scroll bar resizes again.
    }

    void keyPressEvent(QKeyEvent* event) override {
        const bool isPlain = !(event->modifiers() & ~Qt::KeypadModifier);
        const int key = event->key();
        const QTextCursor cursor = textCursor();
        if (isPlain && (key == Qt::Key_Return || key == Qt::Key_Enter) && !wantsLines_())
            event->ignore(); // The dialog's default button gets it.
        else if (isPlain && !cursor.hasSelection() &&
                 ((key == Qt::Key_Left && cursor.atStart()) || (key == Qt::Key_Right && cursor.atEnd())))
            focusNextPrevChild(key == Qt::Key_Right);
        else
            TextMemo::keyPressEvent(event);
    }

private:
    static constexpr int kMaxLines = 8;
    // The plain-text layout measures its height in lines.
    int Lines() const { return std::max(1, static_cast<int>(document()->size().height())); }

    void AdjustSize() {
        const auto policy = Lines() > kMaxLines ? Qt::ScrollBarAlwaysOn : Qt::ScrollBarAlwaysOff;
        if (policy != verticalScrollBarPolicy()) setVerticalScrollBarPolicy(policy);
        updateGeometry();
    }

    const std::function<bool()> wantsLines_;
};

int NumberOf(std::string_view text) { return ParseInteger<int>(Trim(text)).value_or(0); }

TIFListControl Choice(TJoxStaticText* box, Context context) {
    QObject::connect(box, &QComboBox::currentIndexChanged, context.changed);
    return {box,
            [box](const std::string& value) {
                box->setCurrentIndex(std::clamp(NumberOf(value), 0, box->count() - 1));
            },
            [box] { return std::to_string(box->currentIndex()); }};
}

TIFListControl Choice(std::initializer_list<TextId> texts, Context context) {
    auto* box = new TJoxStaticText;
    box->AddTexts(texts);
    return Choice(box, context);
}

TIFListControl Label(const QString& caption, Context) { return {new QLabel(caption)}; }

TIFListControl DropDown(const QString& items, Context context) {
    auto* box = new TJoxStaticText;
    for (const QString& item : items.split(u'|')) box->addItem(item.isEmpty() ? QStringLiteral("-") : item);
    return Choice(box, context);
}

TIFListControl TextModes(const QString&, Context context) {
    return Choice({Text::Contains, Text::DoesNotContain, Text::Match, Text::DoesNotMatch, Text::Is,
                   Text::IsNot, Text::StartsWith, Text::DoesNotStartWith, Text::EndsWithComparison,
                   Text::DoesNotEndWith, Text::ContainsAnyOf, Text::ContainsAll, Text::ContainsNoneOf,
                   Text::AtLeastOneIsAbsent, Text::MatchesAnyOf, Text::MatchesAllAsRegexp},
                  context);
}

TIFListControl Addresses(const QString&, Context context) {
    return Choice({Text::SenderLowerCase, Text::FirstRecipient, Text::AllRecipients,
                   Text::SenderAndFirstRecipient, Text::SenderAndAllRecipients},
                  context);
}

TIFListControl Intervals(const QString&, Context context) {
    return Choice({Text::TodayGroup, Text::YesterdayGroup, Text::ThisWeek, Text::ThisMonth, Text::ThisYear},
                  context);
}

TIFListControl SignatureStates(const QString&, Context context) {
    return Choice({NamedText::DlAvbcbVerifySign1, NamedText::DlAvbcbVerifySign2,
                   NamedText::DlAvbcbVerifySign3, NamedText::DlAvbcbVerifySign4},
                  context);
}

TIFListControl ColourGroups(const QString&, Context context) {
    auto* box = new TJoxStaticText;
    for (const TColorGroup& group : context.services.store.ColorGroups().Groups())
        box->addItem(QString::fromStdString(group.GetCaption()), static_cast<int>(group.GetKey()));
    QObject::connect(box, &QComboBox::currentIndexChanged, context.changed);
    return {
        box,
        [box](const std::string& key) { box->setCurrentIndex(std::max(0, box->findData(NumberOf(key)))); },
        [box] { return std::to_string(box->currentData().toInt()); }};
}

// The parameter is "maximum|minimum|step", of which the last ones may be missing.
TIFListControl Number(const QString& limits, Context context) {
    const auto limit = [&](int index) { return limits.section(u'|', index, index).toInt(); };
    auto* field = new TXSpinEdit;
    field->SetLimits(limit(1), limits.isEmpty() ? std::numeric_limits<int>::max() : limit(0));
    field->SetStep(limit(2));
    QObject::connect(field, &QSpinBox::textChanged, context.changed);
    return {field, [field](const std::string& value) { field->setValue(NumberOf(value)); },
            [field] { return std::to_string(field->Value()); }};
}

TIFListControl Memo(const QString& initial, Context context) {
    auto* memo = new TJoxMemo(context.wantsLines);
    memo->setPlainText(initial);
    QObject::connect(memo, &QPlainTextEdit::textChanged, context.changed);
    return {memo, [memo](const std::string& value) { memo->setPlainText(QString::fromStdString(value)); },
            [memo] {
                // toPlainText() would turn non-breaking spaces into plain ones.
                QString text = memo->document()->toRawText();
                for (const QChar separator : {QChar::ParagraphSeparator, QChar::LineSeparator})
                    text.replace(separator, QStringLiteral("\r\n"));
                return text.toStdString();
            },
            true};
}

TIFListControl TextOf(QWidget* widget, QLineEdit* edit, Context context, bool stretches) {
    QObject::connect(edit, &QLineEdit::textChanged, context.changed);
    return {widget, [edit](const std::string& value) { edit->setText(QString::fromStdString(value)); },
            [edit] { return edit->text().toStdString(); }, stretches};
}

TIFListControl HeaderFields(const QString& initial, Context context) {
    auto* box = new TJoxStaticText;
    box->setEditable(true);
    box->setInsertPolicy(QComboBox::NoInsert);
    for (const TRFCHeader* header : context.services.config.HeaderFields())
        box->addItem(QString::fromStdString(header->Get(TRFCHeader::kName)));
    box->setEditText(initial);
    return TextOf(box, box->lineEdit(), context, false);
}

template <auto pick, bool isReadOnly = false>
TIFListControl Picked(const QString& initial, Context context) {
    auto* edit = new TXButtonEdit;
    edit->setText(initial);
    edit->setReadOnly(isReadOnly);
    for (QAction* button : edit->actions()) button->setEnabled(true);
    QObject::connect(edit, &TXButtonEdit::ButtonClicked, [edit, &services = context.services] {
        if (const auto text = pick(services, edit, edit->text())) edit->setText(*text);
    });
    return TextOf(edit, edit, context, true);
}

TIFListControl Time(const QString&, Context context) {
    auto* edit = new QTimeEdit;
    edit->setDisplayFormat("HH:mm");
    QObject::connect(edit, &QTimeEdit::timeChanged, context.changed);
    return {edit,
            [edit](const std::string& value) {
                const QString digits = QString::fromStdString(value);
                edit->setTime({digits.left(2).toInt(), digits.mid(2, 2).toInt()});
            },
            [edit] { return edit->time().toString("HHmm").toStdString(); }};
}

// A condition compares calendar days, so the day is written as it is shown, with a fixed time.
TIFListControl Date(const QString&, Context context) {
    auto* edit = new QDateEdit(QDate::currentDate());
    edit->setCalendarPopup(true);
    edit->setDisplayFormat(WholeYearDateFormat());
    QObject::connect(edit, &QDateEdit::dateChanged, context.changed);
    return {edit,
            [edit](const std::string& value) {
                const QString digits = QString::fromStdString(value).left(8);
                for (const char* format : {"yyyyMMdd", "ddMMyyyy"})
                    if (const QDate day = QDate::fromString(digits, format); day.year() > 1600)
                        return edit->setDate(day);
            },
            [edit] { return edit->date().toString("yyyyMMdd").toStdString() + "T120000Z"; }};
}

constexpr struct {
    std::string_view keywords;
    TIFListControl (*create)(const QString& parameter, Context);
} kControlKinds[] = {
    {"l label", Label},
    {"d dropdown", DropDown},
    {"sc str strcomp", TextModes},
    {"af addressitem", Addresses},
    {"n number", Number},
    {"e edit mask c text", Memo},
    {"cg", ColourGroups},
    {"hfl", HeaderFields},
    {"fl", Picked<PickFolders>},
    {"time", Time},
    {"date", Date},
    {"ag", Picked<PickGroups>},
    {"ab", Picked<PickBooks, true>},
    {"ti timeinterval", Intervals},
    {"vs verifysign", SignatureStates},
    {"te", Picked<PickTags>},
};

// Removes the text up to the first of the separators, and returns its letters, digits and underscores.
std::string TakeWord(std::string_view& text) {
    std::string word;
    for (; !text.empty() && text.front() != ':' && text.front() != ','; text.remove_prefix(1))
        if (const char c = text.front(); IsAsciiLetter(c) || IsDigit(c) || c == '_') word += c;
    return ToLowerAscii(word);
}

bool Skip(std::string_view& text, char c) {
    if (!text.starts_with(c)) return false;
    text.remove_prefix(1);
    return true;
}

std::string TakeParameter(std::string_view& text) {
    std::string parameter;
    const bool isQuoted = Skip(text, '"');
    for (; isQuoted && !text.empty() && (!Skip(text, '"') || text.starts_with('"')); text.remove_prefix(1))
        parameter += text.front();
    const std::string_view rest = text.substr(0, text.find(','));
    text.remove_prefix(rest.size());
    return isQuoted ? parameter : std::string(rest);
}

}

TJoxStaticText::TJoxStaticText() {
    setSizeAdjustPolicy(AdjustToContents);
    setFocusPolicy(Qt::StrongFocus);
    setMaxVisibleItems(40);
}

void TJoxStaticText::AddTexts(std::initializer_list<TextId> texts) {
    for (const TextId text : texts) addItem(Lng(text));
}

// In a narrow editor the choices shrink, so that it does not scroll sideways.
QSize TJoxStaticText::minimumSizeHint() const {
    const QSize full = QComboBox::minimumSizeHint();
    return {std::min(full.width(), fontMetrics().averageCharWidth() * 14), full.height()};
}

bool TJoxStaticText::event(QEvent* event) {
    if (event->type() != QEvent::ShortcutOverride || !OpensList(*static_cast<QKeyEvent*>(event)))
        return QComboBox::event(event);
    event->accept();
    return true;
}

void TJoxStaticText::keyPressEvent(QKeyEvent* event) {
    if (OpensList(*event)) return showPopup();
    if (isEditable() || event->key() != Qt::Key_Space || count() == 0) return QComboBox::keyPressEvent(event);
    const int step = event->modifiers() & Qt::ShiftModifier ? count() - 1 : 1;
    int index = (currentIndex() + step) % count();
    while (itemText(index).isEmpty() && index != currentIndex())
        index = (index + step) % count(); // separators
    setCurrentIndex(index);
}

// Scrolling through the conditions must not change them.
void TJoxStaticText::wheelEvent(QWheelEvent* event) { event->ignore(); }

// A text field has a menu of its own. Otherwise, the editor around the control shows that for conditions.
void TJoxStaticText::contextMenuEvent(QContextMenuEvent* event) {
    isEditable() ? QComboBox::contextMenuEvent(event) : event->ignore();
}

std::vector<LayoutItem> ParseConditionLayout(std::string_view layout) {
    std::vector<LayoutItem> items;
    do {
        LayoutItem item{TakeWord(layout)};
        if (Skip(layout, ':')) item.kind = TakeWord(layout);
        if (Skip(layout, ':')) item.parameter = TakeParameter(layout);
        if (!item.name.empty()) items.push_back(std::move(item));
    } while (Skip(layout, ','));
    return items;
}

TIFListControl CreateValueControl(const LayoutItem& item, Context context) {
    for (const auto& kind : kControlKinds) {
        if (std::ranges::count(Split(kind.keywords, ' '), item.kind) == 0) continue;
        TIFListControl control = kind.create(
            QString::fromStdString(FindNamedText(item.parameter).value_or(item.parameter)), context);
        KeepWheelFromControls(*control.widget); // It scrolls through the conditions.
        return control;
    }
    return {};
}

}
