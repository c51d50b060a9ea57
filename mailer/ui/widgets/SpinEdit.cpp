#include "ui/widgets/SpinEdit.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <algorithm>
#include <climits>

#include "ui/base/Colors.h"

namespace mailer {

TXSpinEdit::TXSpinEdit(QWidget* parent) : QSpinBox(parent) {
    SetLimits(0, 0);
    setAccelerated(true);
    connect(lineEdit(), &QLineEdit::textChanged, this, &TXSpinEdit::ShowValidity);
    // The base class blocks the line edit's signals while it writes a value into it.
    connect(this, &QSpinBox::textChanged, this, &TXSpinEdit::ShowValidity);
    connect(this, &QSpinBox::editingFinished, this, &TXSpinEdit::ShowValidity);
}

void TXSpinEdit::SetLimits(int minValue, int maxValue) {
    if (minValue == 0 && maxValue == 0)
        setRange(INT_MIN, INT_MAX);
    else
        setRange(minValue, maxValue);
}

void TXSpinEdit::SetStep(int step) {
    setSingleStep(int(std::max<qint64>(1, std::min<qint64>(step, qint64(maximum()) - minimum()))));
}

QString TXSpinEdit::NumberPart(QString text) const {
    if (text.startsWith(prefix())) text.remove(0, prefix().size());
    if (text.endsWith(suffix())) text.chop(suffix().size());
    return text.trimmed();
}

int TXSpinEdit::CheckedValue(const QString& text) const {
    if (!specialValueText().isEmpty() && text == specialValueText()) return minimum();
    bool isNumber = false;
    const qint64 number = NumberPart(text).toLongLong(&isNumber);
    return int(std::clamp<qint64>(isNumber ? number : lastValid_, minimum(), maximum()));
}

QValidator::State TXSpinEdit::validate(QString& input, int&) const {
    const bool isValid = NumberPart(input) == QString::number(CheckedValue(input)) ||
                         (!input.isEmpty() && input == specialValueText());
    return isValid ? QValidator::Acceptable : QValidator::Intermediate;
}

void TXSpinEdit::fixup(QString& input) const {
    input = prefix() + QString::number(CheckedValue(input)) + suffix();
}

void TXSpinEdit::focusInEvent(QFocusEvent* event) {
    lastValid_ = value();
    QSpinBox::focusInEvent(event);
}

void TXSpinEdit::keyPressEvent(QKeyEvent* event) {
    const QString typed = event->text();
    const bool isCommand = event->modifiers() & (Qt::ControlModifier | Qt::AltModifier);
    if (!isCommand && !typed.isEmpty() && typed[0].isPrint() && (typed[0] < u'0' || typed[0] > u'9')) return;
    QSpinBox::keyPressEvent(event);
}

void TXSpinEdit::ShowValidity() {
    QString shown = text();
    int position = 0;
    QPalette colors; // inherits all but the colour that is set
    if (validate(shown, position) != QValidator::Acceptable)
        colors.setColor(QPalette::Text, ErrorColor(palette()));
    lineEdit()->setPalette(colors);
}

}
