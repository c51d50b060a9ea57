#pragma once

#include <QSpinBox>

namespace mailer {

// A field for an integer. Only digits can be typed. A number outside the limits is shown in the error colour
// and becomes the nearest limit when the field loses the focus.
class TXSpinEdit : public QSpinBox {
    Q_OBJECT
public:
    explicit TXSpinEdit(QWidget* parent = nullptr);

    // Limits of 0 and 0, as in a new field, mean that there are none.
    void SetLimits(int minValue, int maxValue);
    // The step is at least 1 and at most the distance between the limits.
    void SetStep(int step);
    // Returns the number that the field would hold if it lost the focus now.
    int Value() const { return CheckedValue(text()); }

protected:
    QValidator::State validate(QString& input, int& position) const override;
    void fixup(QString& input) const override;
    int valueFromText(const QString& text) const override { return CheckedValue(text); }
    QString textFromValue(int value) const override { return QString::number(value); }
    void focusInEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    QString NumberPart(QString text) const;
    int CheckedValue(const QString& text) const;
    void ShowValidity();

    int lastValid_ = 0; // replaces a text that is no number
};

}
