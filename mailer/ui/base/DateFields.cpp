#include "ui/base/DateFields.h"

#include <QApplication>
#include <QDateTimeEdit>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPointer>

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
        if (event->type() == QEvent::MouseButtonPress) digitField_ = nullptr; // Typing starts anew.
        if (event->type() == QEvent::MouseButtonRelease)
            if (auto* line = qobject_cast<QLineEdit*>(watched); line && !line->hasSelectedText())
                if (auto* field = qobject_cast<QDateTimeEdit*>(line->parent()))
                    field->setSelectedSection(field->currentSection());
        return false;
    }

private:
    // Returns true if the field must not get the key.
    bool TakeKey(QDateTimeEdit& field, const QKeyEvent& key) {
        // Shift alone may belong to the separator that follows.
        if (key.key() >= Qt::Key_Shift && key.key() <= Qt::Key_ScrollLock) return false;
        const QString text = key.text();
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
        // Who types "2027" where years have two digits means 27, not 20.
        if (isDigit && digitField_ == &field && typedYear_ == "20" && !field.displayFormat().contains("yyyy"))
            field.setSelectedSection(QDateTimeEdit::YearSection);
        if (digitField_ != &field) typedYear_.clear();
        typedYear_ = isDigit && field.currentSection() == QDateTimeEdit::YearSection ? typedYear_ + text : "";
        digitField_ = isDigit ? &field : nullptr;
        digitSection_ = section;
        return hasAdvanced && !text[0].isLetterOrNumber();
    }

    QPointer<QDateTimeEdit> digitField_; // Got the last key, a digit, in the section digitSection_.
    int digitSection_ = 0;
    QString typedYear_; // The digits that have just been typed into the year.
};

}

void WatchDateFields() {
    static QPointer<QObject> watch;
    if (!watch) qApp->installEventFilter(watch = new DateFieldWatch(qApp));
}

}
