#pragma once

#include <QString>

#include "ui/visual/VisualObjs.h"

namespace mailer::visual {

// One line of literal text. It starts with the control's default text style.
class TVisText : public TVisualObj {
public:
    using TVisualObj::TVisualObj;

    const QString& Text() const { return text_; }
    void SetText(const QString& text);
    void AppendText(const QString& text) { SetText(text_ + text); }
    void SetAlignment(Qt::Alignment alignment);

    void SetStyle(const TTextStyleInfo& style);
    void SetColours(const QColor& text, const QColor& background = {});
    void SetFont(const QFont& font);

    // Returns the size of the whole text. The width is -1 if there is none.
    QSize GetTextExtent() const;
    int GetBaseline() const;

    void Paint(QPainter& painter, const QRect& area) const override;

private:
    void Placed() override;
    QPoint ContentOffset() const;
    void PaintUnderlines(QPainter& painter, const QRect& area) const;

    QString text_;
    Qt::Alignment alignment_ = Qt::AlignLeft | Qt::AlignTop;
    Shared<TTextStyleInfo> style_;
};

}
