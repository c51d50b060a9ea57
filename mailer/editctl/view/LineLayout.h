#pragma once

#include <QTextLayout>
#include <memory>
#include <string>
#include <vector>

#include "editctl/view/TextStyles.h"

namespace mailer::editctl {

struct LayoutRules {
    TextLook look;
    int wrapWidth = 0; // 0: lines are not wrapped
};

// One line of text, shaped for the screen. Coordinates are relative to its top left corner.
//
// A very long line is cut into segments, which are shaped only when they are looked at and have an estimated
// size until then. They are side by side, or below each other if the line is wrapped.
class LineLayout {
public:
    struct Highlight {
        int from, to;
        QColor text, background;
    };

    // The rules must outlive the layout.
    LineLayout(std::u16string_view text, LineKind kind, const LayoutRules& rules);

    LineKind Kind() const { return kind_; }
    QSize Size() const;
    qreal SpaceWidth() const { return spaceWidth_; }

    // Returns the first and the end column of the row that contains a column.
    std::pair<int, int> RowAt(int column);
    // Returns a column of the row at y.
    int RowAtY(int y);
    // Returns the cell of a column: it starts at the caret's x and is as wide as the character there.
    QRectF Cell(int column);
    // Returns the column nearest to x, or with `containing` the one whose character is under x.
    int ColumnAt(int inRow, qreal x, bool containing = false);
    // Returns where the text ends in the last row.
    qreal EndX();
    // Returns the rectangles of a range of columns, one for each row.
    std::vector<QRectF> Rectangles(int from, int to);

    // Returns the range of columns that may show within `visible`.
    std::pair<int, int> VisibleColumns(const QRectF& visible);
    void Draw(QPainter& painter, QPointF origin, const QRectF& visible,
              const std::vector<Highlight>& highlights);

private:
    struct Segment {
        int start = 0, length = 0;
        QSizeF size;
        std::unique_ptr<QTextLayout> layout;
    };

    bool IsWrapped() const { return rules_.wrapWidth > 0; }
    int SegmentOfColumn(int column);
    int SegmentAt(qreal offset);
    QPointF Origin(int index) const;
    QTextLayout& Shape(int index);
    QTextLine RowOf(int index, int column);
    QList<QTextLayout::FormatRange> Formats(const Segment& segment) const;

    const LayoutRules& rules_;
    std::u16string text_;
    LineKind kind_;
    LineStyle style_;
    qreal spaceWidth_;
    std::vector<Segment> segments_;
};

}
