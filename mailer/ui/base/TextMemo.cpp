#include "ui/base/TextMemo.h"

#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QPointer>
#include <QRegularExpression>
#include <QTextEdit>
#include <QTimer>
#include <QValidator>

#include "ui/base/Clipboard.h"
#include "ui/base/TextDrag.h"

namespace mailer {

namespace {

QString OnOneLine(QString text) {
    static const QRegularExpression outer(R"(\A\v+|\v+\z)"), breaks(R"(\r\n|\n\r|\v)");
    return text.remove(outer).replace(breaks, " ");
}

// Accepts any text, and replaces its line breaks before the field reports it.
class OneLineValidator final : public QValidator {
public:
    using QValidator::QValidator;
    State validate(QString& text, int& caret) const override {
        const auto before = OnOneLine(text.left(caret) + u'.').size() - 1;
        text = OnOneLine(text);
        caret = static_cast<int>(std::min(before, text.size()));
        return Acceptable;
    }
};

bool IsTextField(const QObject& object) {
    // An editable combo box has the focus itself and passes the keys on to its field.
    if (const auto* combo = qobject_cast<const QComboBox*>(&object)) return combo->isEditable();
    return qobject_cast<const QLineEdit*>(&object) || qobject_cast<const QPlainTextEdit*>(&object) ||
           qobject_cast<const QTextEdit*>(&object);
}

class TextFieldWatch final : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        switch (event->type()) {
            case QEvent::Polish:
                if (auto* line = qobject_cast<QLineEdit*>(watched); line && !line->validator())
                    line->setValidator(&oneLine_);
                return false;
            case QEvent::KeyPress:
                return static_cast<QKeyEvent*>(event)->matches(QKeySequence::Paste) &&
                       IsTextField(*watched) && !ReadClipboard();
            case QEvent::MouseButtonRelease:
                return static_cast<QMouseEvent*>(event)->button() == Qt::MiddleButton &&
                       (IsTextField(*watched) || (watched->parent() && IsTextField(*watched->parent()))) &&
                       !ReadClipboard(QClipboard::Selection);
            case QEvent::ContextMenu:
                return OpenMenuWithoutPaste(*watched, *event);
            default:
                return false;
        }
    }

private:
    OneLineValidator oneLine_;

    // A one-line field reads the clipboard when its menu opens, unless it is read-only. That would wait for a
    // program that does not answer. The menu of a number field runs an event loop.
    static bool OpenMenuWithoutPaste(QObject& watched, QEvent& event) {
        auto* line = qobject_cast<QAbstractSpinBox*>(&watched) ? watched.findChild<QLineEdit*>()
                                                               : qobject_cast<QLineEdit*>(&watched);
        if (!line || line->isReadOnly() || IsClipboardAnswering()) return false;
        line->setReadOnly(true);
        QTimer::singleShot(0, line, [line] { line->setReadOnly(false); });
        watched.event(&event);
        return true;
    }
};

}

// The clipboard is not read to decide whether the menu offers to paste.
bool TextMemo::canInsertFromMimeData(const QMimeData* data) const {
    return data && (data == QApplication::clipboard()->mimeData() || data->hasText());
}

// A command or Qt's own menu pastes without asking whether the clipboard's owner answers.
void TextMemo::insertFromMimeData(const QMimeData* data) {
    if (data == QApplication::clipboard()->mimeData() && !IsClipboardAnswering()) return;
    if (data && data->hasText()) QPlainTextEdit::insertFromMimeData(data);
}

void TextMemo::mouseMoveEvent(QMouseEvent* event) {
    MoveMouseInText(*this, [&] { QPlainTextEdit::mouseMoveEvent(event); });
}

void WatchTextFields() {
    static QPointer<QObject> watch;
    if (!watch) qApp->installEventFilter(watch = new TextFieldWatch(qApp));
}

}
