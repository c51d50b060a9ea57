#pragma once

#include <QFont>
#include <QFontMetricsF>
#include <QHash>
#include <QImage>
#include <array>
#include <map>
#include <memory>
#include <tuple>

#include "html/layout/LayoutHost.h"

class QGlyphRun;
class QPainter;

namespace mailer::html {

// A Qt font that remembers the widths it has measured.
//
// Kerning and ligatures are off for scripts that do not need shaping. The width of such text is then the sum
// of its characters' widths, and measuring it does not call Qt at all.
class TDtdFontWin final : public TDtdFont {
public:
    explicit TDtdFontWin(const QFont& font);

    float Width(std::u16string_view text) const override;
    float EstimateWidth(std::u16string_view text) const override;
    float CaretX(std::u16string_view text, int index) const override;
    int CaretIndex(std::u16string_view text, float x) const override;

    // Returns the font that paints this text with the measured width. Brackets that run from right to left
    // need shaping, because only that mirrors them.
    const QFont& FontFor(std::u16string_view text, bool isRightToLeft = false) const;
    // Paints the text in the painter's font, which FontFor has returned, with emoji as pictures. Qt leaves
    // them out of a PDF, and from then on measures all emoji of the program wrongly.
    void DrawInPdf(QPainter& painter, QPointF baseline, std::u16string_view text) const;

private:
    using WidthPage = std::array<float, 256>;

    float CharacterWidth(char16_t character) const;
    void DrawAsPictures(QPainter& painter, QPointF origin, const QGlyphRun& run) const;

    QFont plain_, shaped_;
    QFontMetricsF metrics_;
    mutable std::array<std::unique_ptr<WidthPage>, 256> characterWidths_;
    mutable QHash<QString, float> wordWidths_; // For words that need shaping.
    mutable QHash<quint32, QImage> pictures_;  // Emoji, by their glyph.
};

class TDtdFontManager {
public:
    // Returns the same font for equal requests, ignoring the letter case of family names.
    const TDtdFontWin& GetFont(const TTextStyleInfo& style);

    // Call between documents, when no font is in use. `defaultFamily` replaces the family name "default".
    void StartDocument(const QString& defaultFamily);

private:
    // Creating a font is slow. Beyond these limits a document gets the default family, then fewer sizes.
    static constexpr std::size_t kMaxFontsWithFamily = 400;
    static constexpr std::size_t kMaxFontsWithSize = 600;

    using Request = std::tuple<std::string, int, int, bool>; // families, size, weight, italic
    std::map<Request, std::unique_ptr<TDtdFontWin>> fonts_;
    QString defaultFamily_;
};

}
