#include "ui/base/DateFields.h"

#include <QApplication>
#include <QDateTimeEdit>
#include <QKeyEvent>
#include <QLineEdit>
#include <QLocale>
#include <QPointer>
#include <QRegularExpression>
#include <algorithm>
#include <utility>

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
        if (event->type() == QEvent::KeyRelease)
            if (auto* field = qobject_cast<QDateTimeEdit*>(watched);
                field && field->currentSection() == QDateTimeEdit::YearSection &&
                field->sectionText(QDateTimeEdit::YearSection).size() == 4)
                RestoreDay(*field);
        if (event->type() == QEvent::FocusOut)
            if (auto* field = qobject_cast<QDateTimeEdit*>(watched)) Finish(*field);
        if (event->type() == QEvent::Wheel) typedDay_.clear();
        if (event->type() == QEvent::MouseButtonPress) typed_.clear();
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

    // Qt refuses a day that the shown month does not have: in February, 31.03. would become 3 January. The
    // field shows the last day of the month instead, until RestoreDay() finds a month and a year with the
    // typed day. Returns true if the field must not get the digit.
    bool TakeDay(QDateTimeEdit& field, const QString& digit, bool hasAdvanced) {
        // In February, Qt moves to the next part after a "3".
        const bool isSecondDigit = hasAdvanced && typedDay_ == "3" && digit <= "1" &&
                                   field.sectionAt(section_ - 1) == QDateTimeEdit::DaySection;
        if (isSecondDigit)
            typedDay_ += digit;
        else if (field.currentSection() != QDateTimeEdit::DaySection)
            return false;
        else if (field.findChild<const QLineEdit*>()->hasSelectedText())
            typedDay_ = digit;
        else
            typedDay_ = field.sectionText(QDateTimeEdit::DaySection) + digit;
        if (typedDay_.size() > 2 || typedDay_.toInt() > 31) typedDay_.clear();
        const QDate date = field.date();
        if (typedDay_.toInt() <= date.daysInMonth()) return false;
        const int next = std::min(field.currentSectionIndex() + !isSecondDigit, field.sectionCount() - 1);
        field.setDate({date.year(), date.month(), date.daysInMonth()});
        field.setSelectedSection(field.sectionAt(next));
        section_ = next - 1;
        return true;
    }

    // Where the field shows the month's name, Qt ignores the digits of its number. Returns true if the field
    // must not get the last one.
    bool TakeMonth(QDateTimeEdit& field, const QString& digits) {
        if (field.currentSection() != QDateTimeEdit::MonthSection || !field.displayFormat().contains("MMM"))
            return false;
        int month = digits.toInt();
        // Who types "12", Tab and "24" means 24 December.
        if (month > 12 && QDate(2000, typedDay_.toInt(), month).isValid())
            month = std::exchange(typedDay_, digits).toInt();
        const QDate date = field.date(), first(date.year(), month, 1);
        const int day = std::max(date.day(), typedDay_.toInt());
        if (first.isValid()) field.setDate(first.addDays(std::min(day, first.daysInMonth()) - 1));
        field.setSelectedSection(field.sectionAt(section_ + (digits.size() == 2)));
        return true;
    }

    // Takes a whole date that only makes sense in another order than the field's, such as "05.02.2027" where
    // years come first, or "24.12.2027" where months do. Returns false if nothing like that has been typed.
    bool TakeOtherOrder(QDateTimeEdit& field) {
        static const QRegularExpression kSeparator("\\D+");
        const QString typed = QString(typed_).replace(kSeparator, "."), format = field.displayFormat();
        const QString dayFirst = "d.M.yyyy", monthFirst = "M.d.yyyy", yearFirst = "yyyy.M.d";
        const QString& own = format.startsWith('y')   ? yearFirst
                             : format.startsWith('M') ? monthFirst
                                                      : dayFirst;
        for (const QString& order : {own, dayFirst, monthFirst, yearFirst}) {
            const QDate date = QDate::fromString(typed, order);
            if (!date.isValid()) continue;
            if (order == own) return false;
            typedDay_.clear();
            field.setDate(date);
            // Backspace removes the digit that was typed last.
            field.setSelectedSection(order == yearFirst ? QDateTimeEdit::DaySection
                                                        : QDateTimeEdit::YearSection);
            auto* line = field.findChild<QLineEdit*>();
            line->setCursorPosition(line->selectionEnd());
            section_ = field.currentSectionIndex();
            return true;
        }
        return false;
    }

    void RestoreDay(QDateTimeEdit& field) {
        const QDate date = field.date();
        const int day = std::min(typedDay_.toInt(), date.daysInMonth());
        if (day <= date.day()) return;
        const QDateTimeEdit::Section section = field.currentSection();
        field.setDate({date.year(), date.month(), day});
        field.setSelectedSection(section);
    }

    // Takes what has been typed when the user leaves or confirms the field.
    void Finish(QDateTimeEdit& field) {
        CompleteYear(field, field.sectionText(QDateTimeEdit::YearSection));
        RestoreDay(field);
        typedDay_.clear();
        typed_.clear();
    }

    // Many users click at the end of the field and type a whole date. A separator after the last part and
    // another digit show that, and then all that was typed belongs to the first parts.
    void BeginAgain(QDateTimeEdit& field) {
        const QString typed = std::exchange(typed_, {});
        typedDay_.clear();
        field.setDateTime(before_);
        field.setSelectedSection(field.sectionAt(0));
        for (const QChar each : typed) {
            QKeyEvent press(QEvent::KeyPress, each.unicode(), {}, each);
            QCoreApplication::sendEvent(&field, &press);
        }
    }

    // Returns true if the field must not get the key.
    bool TakeKey(QDateTimeEdit& field, const QKeyEvent& key) {
        // Shift alone may belong to the separator that follows.
        if (key.key() >= Qt::Key_Shift && key.key() <= Qt::Key_ScrollLock) return false;
        const QString text = key.text(), year = field.sectionText(QDateTimeEdit::YearSection);
        if (key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter) Finish(field);
        // Qt may have moved to the next part by itself. Tab would skip that one, and a day become a year.
        // Backspace would not remove the digit that was typed last.
        auto* line = field.findChild<QLineEdit*>();
        if (std::exchange(field_, &field) != &field) typed_.clear();
        const QChar lastKey = typed_.isEmpty() ? QChar() : typed_.back();
        if (lastKey.isDigit() && field.currentSectionIndex() > section_) {
            if (key.key() == Qt::Key_Tab) {
                typed_.clear();
                return true;
            }
            if (key.key() == Qt::Key_Backspace) {
                field.setSelectedSection(field.sectionAt(section_));
                line->setCursorPosition(line->selectionEnd());
            }
        }
        if (text.isEmpty() || !text[0].isPrint()) {
            if (key.key() != Qt::Key_Tab) typedDay_.clear();
            typed_.clear();
            return false;
        }
        if (line->hasSelectedText() && line->selectedText() == line->text())
            field.setSelectedSection(field.sectionAt(0));
        if (field.currentSection() == QDateTimeEdit::NoSection) // after the full stop of "5. 2. 2027."
            field.setSelectedSection(field.sectionAt(field.sectionCount() - 1));
        const bool isDigit = text[0].isDigit();
        // AM or PM takes no digits. Some regions write it first.
        const auto isAmPm = [&](int index) { return field.sectionAt(index) == QDateTimeEdit::AmPmSection; };
        const int end = field.sectionCount() - 1, first = isAmPm(0), last = end - isAmPm(end);
        if (isDigit && field.currentSectionIndex() < first) field.setSelectedSection(field.sectionAt(first));
        const int section = field.currentSectionIndex();
        const bool hasAdvanced = lastKey.isDigit() && section > section_;
        section_ = section;
        if (typed_.isEmpty()) {
            firstSection_ = section;
            before_ = field.dateTime();
            isPastEnd_ = false;
        }
        typed_ += text[0];
        if (lastKey.isPunct() && text[0].isSpace()) return true; // "5. 2. 2027"
        if (isDigit && TakeOtherOrder(field)) return true;
        if (isDigit && isPastEnd_) {
            BeginAgain(field);
            return true;
        }
        if (text[0].isPunct() && lastKey.isDigit() && section - hasAdvanced >= last && firstSection_ > first)
            return isPastEnd_ = true;
        if (isDigit && TakeDay(field, text, hasAdvanced)) return true;
        if (isDigit && TakeMonth(field, lastKey.isDigit() && !hasAdvanced ? lastKey + text : text))
            return true;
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

    QPointer<QDateTimeEdit> field_; // Got the last key in the section section_.
    int section_ = 0;
    QString typedDay_;
    QString typed_;        // since the last click or other key
    int firstSection_ = 0; // where that began
    QDateTime before_;
    bool isPastEnd_ = false; // The last key was a separator after the last part.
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
