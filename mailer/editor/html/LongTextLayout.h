#pragma once

#include <QAbstractTextDocumentLayout>
#include <QBasicTimer>
#include <QTextDocument>

namespace mailer::editor {

// Lays out very long texts as Qt's own layout does, which visits every paragraph below a change and so takes
// too long for a key. This one looks only at the paragraphs that have changed. It knows no tables, frames and
// floating pictures, and none of the paragraph formats that the editor never writes.
//
// A text is laid out from its top down to what is asked for, and the rest while the program is idle. Until
// then its height is an estimate.
class LongTextLayout final : public QAbstractTextDocumentLayout {
    Q_OBJECT
public:
    explicit LongTextLayout(QTextDocument* document);

    static bool IsUsedBy(const QTextDocument& document);
    // Returns whether the document is long and simple enough. One that uses this layout may become shorter
    // before it needs Qt's again.
    static bool Suits(const QTextDocument& document);

    void draw(QPainter* painter, const PaintContext& context) override;
    int hitTest(const QPointF& point, Qt::HitTestAccuracy accuracy) const override;
    int pageCount() const override { return 1; }
    QSizeF documentSize() const override;
    QRectF frameBoundingRect(QTextFrame*) const override { return {{}, documentSize()}; }
    QRectF blockBoundingRect(const QTextBlock& block) const override;

protected:
    void documentChanged(int from, int removed, int added) override;
    void timerEvent(QTimerEvent* event) override;

private:
    bool CanLayOut() const;
    QRectF TextArea() const;
    QTextBlock ParagraphAt(qreal y) const;
    void LayOut(const QTextBlock& block) const;
    void LayOutDownTo(int position, qreal y = 0) const;
    void NoteWidth(const QTextBlock& block) const;
    void ReportSize();
    void DrawParagraph(QPainter& painter, const PaintContext& context, const QTextBlock& block) const;

    QTextDocument pictureSource_; // Its layout draws the pictures.
    mutable int end_ = 0;         // the position of the first paragraph that is not laid out
    // The paragraph that needs most width, if any is wider than the page.
    mutable int widest_ = 0;
    mutable qreal widestWidth_ = 0;
    mutable int height_ = 0; // of the paragraphs, to notice when a change moves what is below
    qreal visibleBottom_ = 0;
    QSizeF reportedSize_;
    QBasicTimer idle_;
};

}
