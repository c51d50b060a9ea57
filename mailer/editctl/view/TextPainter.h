#pragma once

#include <QPainter>
#include <QPalette>
#include <optional>

#include "editctl/buffer/TextEditor.h"
#include "editctl/view/EditView.h"
#include "editctl/view/TextDisplay.h"

namespace mailer::editctl {

// Text that an input method is still composing. It is shown at the caret but is not part of the text yet.
struct Composition {
    std::u16string text;
    int cursor = 0;
};

// Returns the layout of the caret's line with the composed text in it.
LineLayout LayOutComposition(const TextEditor& editor, const TextDisplay& display,
                             const Composition& composition);

// Paints the lines in view with their selections, search matches and spelling marks, and the caret.
struct TextPainter {
    const TextEditor& editor;
    TextDisplay& display;
    EditView& view;
    QPalette palette;
    const Composition& composition;
    bool showCaret = false;
    std::optional<TextPos> dropMarker;

    void Paint(QPainter& painter, const QRect& clip) const;

private:
    void PaintLine(QPainter& painter, int line, QPoint origin, const QRect& clip) const;
    int PaintComposition(QPainter& painter, QPoint origin, const QRect& clip) const;
    void PaintSelections(QPainter& painter, int line, QPoint origin, const QRect& clip,
                         std::vector<LineLayout::Highlight>& highlights) const;
    void PaintCaret(QPainter& painter, QRectF cell) const;
};

}
