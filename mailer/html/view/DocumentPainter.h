#pragma once

#include <QColor>
#include <functional>
#include <span>

#include "html/layout/FormatDocument.h"
#include "html/layout/Pagination.h"

class QPainter;

namespace mailer::html {

class TDtdImageManager;

struct PaintJob {
    const FormatDocument& document;
    const TDtdImageManager& images;

    Point origin; // The point of the document that is at (0, 0) of the painter.
    Rect area;    // The part to paint, in document coordinates.
    QColor pageColor = Qt::white;

    TextRange selection;
    QColor selectionColor, selectedTextColor;
    std::span<const TextRange> found; // In document order.
    std::span<const Rect> focusFrame;

    // Set only for a printout, which also shows pictures of the form controls.
    const Page* page = nullptr;
    PrintOptions print;
    std::function<void(int control, QPainter& painter, const QRect& bounds)> printControl;
};

// Paints backgrounds, borders, text, pictures and list markers. The painter's scale is the zoom.
void PaintDocument(QPainter& painter, const PaintJob& job);

}
