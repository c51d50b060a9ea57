#pragma once

#include <QTextEdit>
#include <functional>
#include <span>

#include "core/Texts.h"

namespace mailer::preferences {

// Shows a sample text whose pieces each belong to an item of a page. It is built from plain text, so it
// never loads anything.
class SamplePreview final : public QTextEdit {
public:
    struct Piece {
        int item;
        const char* text;
    };

    SamplePreview(const char* name, std::span<const Piece> pieces);

    // Draws the text again and keeps the scroll position.
    void Show(const QColor& background, const std::function<QTextCharFormat(int item)>& formatOf);

    std::function<void(int item)> onItemClicked;

protected:
    void mousePressEvent(QMouseEvent* event) override;

private:
    const std::span<const Piece> pieces_;
};

}
