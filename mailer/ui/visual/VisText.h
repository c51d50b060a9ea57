#pragma once

#include <QString>
#include <optional>

#include "ui/visual/VisualObjs.h"

namespace mailer::visual {

// One line of literal text, with selections. It starts with the control's default text style.
class TVisText : public TVisualObj {
public:
    enum class SelectionKind {
        None,
        Selected, // In the palette's highlight colours. Wins where ranges overlap.
        Marked,   // On green.
    };

    using TVisualObj::TVisualObj;

    const QString& Text() const { return text_; }
    void SetText(const QString& text);
    void AppendText(const QString& text) { SetText(text_ + text); }
    void SetAlignment(Qt::Alignment alignment);

    TTextStyleInfo CopyStyle() const { return *style_; }
    void SetStyle(const TTextStyleInfo& style);
    void SetColours(const QColor& text, const QColor& background = {});
    void SetFont(const QFont& font);

    // Returns the size of the whole text. The width is -1 if there is none.
    QSize GetTextExtent() const;
    // Returns where the text starts in the control, for the index 0; nothing for later characters.
    std::optional<QPoint> GetCharPos(int index) const;
    int GetBaseline() const;

    // Both indexes are included.
    void AddSelection(int first, int last, SelectionKind kind);
    // None removes the ranges of every kind.
    void RemoveSelections(SelectionKind kind = SelectionKind::None);

    void Paint(QPainter& painter, const QRect& area) const override;

private:
    struct Range {
        int first, last;
        SelectionKind kind;
    };

    void Placed() override;
    QPoint ContentOffset() const;
    SelectionKind KindAt(int index) const;
    void PaintUnderlines(QPainter& painter, const QRect& area) const;

    QString text_;
    Qt::Alignment alignment_ = Qt::AlignLeft | Qt::AlignTop;
    Shared<TTextStyleInfo> style_;
    std::vector<Range> selections_;
};

}
