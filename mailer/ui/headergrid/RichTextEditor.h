#pragma once

#include <QTextEdit>

#include "ui/headergrid/ValueLayout.h"

namespace mailer {

// The value of a header field: plain text that wraps and grows, but never contains a line break. In the
// viewer it is read-only. Use QTextEdit's slots for copy, cut, paste, undo and select all.
class TXTRichTextEditor final : public QTextEdit {
    Q_OBJECT
public:
    TXTRichTextEditor(bool isAddressList, QWidget* parent);

    QString Text() const { return toPlainText(); }
    // Replaces the text as one step that can be undone, and puts the caret after it.
    void ReplaceText(const QString& text);

    TextSpan Selection() const;
    QString SelectedText() const { return textCursor().selectedText(); }
    // Puts the caret at `end`. Positions are limited to the text.
    void SetSelection(int start, int end);

    // Marks a part of the text, such as a refused address, as wrong until the next edit.
    void MarkError(TextSpan span);

    // Returns the address or URL that includes a position; an empty span if there is none.
    TextSpan LinkAt(int position) const;
    ValueLayout& Layout() const { return *layout_; }
    // Returns the text with every line break and control character replaced.
    QString OnOneLine(QString text) const;

signals:
    // Read-only values only. An address is activated by a click, a URL by a double click, both by Enter.
    void LinkActivated(const QString& link);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void insertFromMimeData(const QMimeData* source) override;
    QMimeData* createMimeDataFromSelection() const override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    TextSpan LinkAt(const QMouseEvent& event) const;
    QTextCursor CursorOf(TextSpan span) const;
    void SelectQuotedName();
    void SetHotLink(TextSpan link);
    void Activate(TextSpan link);

    const bool isAddressList_;
    ValueLayout* layout_;
    TextSpan hotLink_;
    TextSpan proposed_; // The last selection that the user has not made, such as the end of a completion.
};

}
