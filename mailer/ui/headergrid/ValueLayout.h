#pragma once

#include <QAbstractTextDocumentLayout>
#include <vector>

namespace mailer {

struct TextSpan {
    int start = 0, end = 0;
    bool IsEmpty() const { return end <= start; }
    bool operator==(const TextSpan&) const = default;
};

// Returns where the addresses of a list are, without the separators and the spaces around them. Commas and
// semicolons inside quotes, comments and angle brackets do not separate.
std::vector<TextSpan> FindAddresses(const QString& list);

// Lays out a document of one paragraph. Unlike Qt's own layout, it can break lines only between addresses.
class ValueLayout final : public QAbstractTextDocumentLayout {
public:
    static constexpr int kPadding = 4; // above and below the text

    ValueLayout(QTextDocument* document, bool isAddressList);

    int LineCount() const;
    // Returns the height of the first `lines` lines with the padding, and the length of their text.
    int HeightOf(int lines) const;
    int LengthOf(int lines) const;
    // Shows only so many lines; 0 shows all.
    void SetShownLines(int lines);

    void draw(QPainter* painter, const PaintContext& context) override;
    int hitTest(const QPointF& point, Qt::HitTestAccuracy accuracy) const override;
    int pageCount() const override { return 1; }
    QSizeF documentSize() const override;
    QRectF frameBoundingRect(QTextFrame*) const override { return {{}, documentSize()}; }
    QRectF blockBoundingRect(const QTextBlock&) const override { return {{}, documentSize()}; }

protected:
    void documentChanged(int from, int removed, int added) override;

private:
    QTextLayout& Paragraph() const;
    QTextLine LastOf(int lines) const;

    const bool isAddressList_;
    int shownLines_ = 0;
};

}
