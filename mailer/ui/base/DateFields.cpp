#include "ui/base/DateFields.h"

#include <QApplication>
#include <QDateTimeEdit>
#include <QKeyEvent>
#include <QLineEdit>
#include <QLocale>
#include <QPointer>
#include <QRegularExpression>

namespace mailer {

namespace {

class DateFieldWatch final : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::KeyPress) {
            auto* field = qobject_cast<QDateTimeEdit*>(watched);
            return field && !field->isReadOnly() && TakeKey(*field, *static_cast<QKeyEvent*>(event));
        }
        if (event->type() == QEvent::FocusOut)
            if (auto* field = qobject_cast<QDateTimeEdit*>(watched))
                CompleteYear(*field, field->sectionText(QDateTimeEdit::YearSection));
        if (event->type() == QEvent::MouseButtonRelease)
            if (auto* line = qobject_cast<QLineEdit*>(watched); line && !line->hasSelectedText())
                if (auto* field = qobject_cast<QDateTimeEdit*>(line->parent()))
                    field->setSelectedSection(field->currentSection());
        return false;
    }

private:
    // Completes a year of two digits: "27" means 2027, and "85" means 1985. Qt would take the previous year.
    // Returns false if there is nothing to complete.
    static bool CompleteYear(QDateTimeEdit& field, const QString& typed) {
        bool isNumber = false;
        const int present = QDate::currentDate().year(), inCentury = typed.toInt(&isNumber);
        if (typed.size() != 2 || !isNumber || !field.displayFormat().contains("yyyy")) return false;
        const int year = present - present % 100 + inCentury;
        field.setSelectedSection(QDateTimeEdit::YearSection);
        field.findChild<QLineEdit*>()->insert(QString::number(year > present + 20 ? year - 100 : year));
        return true;
    }

    // Returns true if the field must not get the key.
    bool TakeKey(QDateTimeEdit& field, const QKeyEvent& key) {
        // Shift alone may belong to the separator that follows.
        if (key.key() >= Qt::Key_Shift && key.key() <= Qt::Key_ScrollLock) return false;
        const QString text = key.text(), year = field.sectionText(QDateTimeEdit::YearSection);
        if (key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter) CompleteYear(field, year);
        if (text.isEmpty() || !text[0].isPrint()) {
            digitField_ = nullptr;
            return false;
        }
        const auto* line = field.findChild<const QLineEdit*>();
        if (line->hasSelectedText() && line->selectedText() == line->text())
            field.setSelectedSection(field.sectionAt(0));
        const int section = field.currentSectionIndex();
        const bool isDigit = text[0].isDigit();
        const bool hasAdvanced = digitField_ == &field && section > digitSection_;
        digitField_ = isDigit ? &field : nullptr;
        digitSection_ = section;
        if (!isDigit)
            CompleteYear(field, year);
        else if (field.currentSection() == QDateTimeEdit::YearSection && year.size() == 1 &&
                 !line->hasSelectedText() && year + text > "20" && CompleteYear(field, year + text))
            return true; // Only up to "20", more digits may follow.
        // Any separator will do. On the numeric keypad, "5/2" is common where dates are shown as "5.2".
        if (text[0].isPunct() && !hasAdvanced && section + 1 < field.sectionCount()) {
            field.setSelectedSection(field.sectionAt(section + 1));
            return true;
        }
        return hasAdvanced && !text[0].isLetterOrNumber();
    }

    QPointer<QDateTimeEdit> digitField_; // Got the last key, a digit, in the section digitSection_.
    int digitSection_ = 0;
};

}

void WatchDateFields() {
    static QPointer<QObject> watch;
    if (!watch) qApp->installEventFilter(watch = new DateFieldWatch(qApp));
}

QString WholeYearDateFormat() {
    return QLocale().dateFormat(QLocale::ShortFormat).replace(QRegularExpression("y+"), "yyyy");
}

}
