#pragma once

#include <QPlainTextEdit>

namespace mailer {

// A field for several lines of plain text. Use it in place of QPlainTextEdit: that one crashes when nothing
// is on the clipboard, reads the clipboard to build its menu, and may never end a drag (see TextDrag.h).
class TextMemo : public QPlainTextEdit {
public:
    using QPlainTextEdit::QPlainTextEdit;

protected:
    bool canInsertFromMimeData(const QMimeData* data) const override;
    void insertFromMimeData(const QMimeData* data) override;
    void mouseMoveEvent(QMouseEvent* event) override;
};

// Makes every text field of the program paste safely, also those that Qt creates: one-line fields replace
// pasted line breaks, which they would keep without showing them, and nothing is pasted from a program that
// does not answer. Call it after the application has been created.
void WatchTextFields();

}
