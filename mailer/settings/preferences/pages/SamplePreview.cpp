/*
 * Draws the sample pieces into a read-only text field and reports the item of a clicked piece.
 * Show puts the item number into the character format of each piece, and mousePressEvent reads it
 * back from the format under the mouse. The pieces are held as a span, so the caller's array must
 * outlive the widget.
 */
#include "settings/preferences/pages/SamplePreview.h"

#include <QAbstractTextDocumentLayout>
#include <QMouseEvent>
#include <QScrollBar>

#include "settings/preferences/pages/TextNames.h"
#include "ui/base/Lng.h"

namespace mailer::preferences {

SamplePreview::SamplePreview(const char* name, std::span<const Piece> pieces) : pieces_(pieces) {
    setObjectName(name);
    setAccessibleName(Lng(NamedText::PgPreview));
    setReadOnly(true);
    setUndoRedoEnabled(false);
    setTextInteractionFlags(Qt::NoTextInteraction);
    setFocusPolicy(Qt::TabFocus);
    setLayoutDirection(Qt::LeftToRight);
    document()->setDocumentMargin(8);
}

void SamplePreview::Show(const QColor& background, const std::function<QTextCharFormat(int)>& formatOf) {
    QPalette colors;
    colors.setColor(QPalette::Base, background);
    setPalette(colors);
    const int position = verticalScrollBar()->value();
    QTextCursor cursor(document());
    cursor.beginEditBlock();
    cursor.select(QTextCursor::Document);
    cursor.removeSelectedText();
    for (const Piece& piece : pieces_) {
        QTextCharFormat format = formatOf(piece.item);
        format.setProperty(QTextFormat::UserProperty, piece.item);
        cursor.insertText(QString::fromUtf8(piece.text), format);
    }
    cursor.endEditBlock();
    verticalScrollBar()->setValue(position);
}

void SamplePreview::mousePressEvent(QMouseEvent* event) {
    // The event counts from the visible corner but the layout from the top of the document, so the
    // scroll offset is added. Where the point hits no text, intProperty gives 0.
    const QPointF point =
        event->position() + QPointF(horizontalScrollBar()->value(), verticalScrollBar()->value());
    if (onItemClicked)
        onItemClicked(document()->documentLayout()->formatAt(point).intProperty(QTextFormat::UserProperty));
}

}
