#include "html/view/FontManager.h"

#include <QGlyphRun>
#include <QImage>
#include <QPainter>
#include <QRawFont>
#include <QTextBoundaryFinder>
#include <QTextLayout>
#include <bit>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "html/css/StyleInfo.h"
#include "html/view/QtValues.h"

namespace mailer::html {
namespace {

constexpr std::size_t kMaxFamilyListBytes = 400;
constexpr qsizetype kMaxRememberedWords = 20'000;
constexpr qsizetype kMaxRememberedPictures = 200;

// Returns true for characters whose glyph does not depend on their neighbours.
bool IsSimple(char16_t c) {
    if (c < 0x300) return c != 0xAD;
    return (c >= 0x370 && c <= 0x482) || (c >= 0x48A && c <= 0x52F) || (c >= 0x1E00 && c <= 0x1FFF) ||
           (c >= 0x2010 && c <= 0x2027) || (c >= 0x2030 && c <= 0x205E) || (c >= 0x20A0 && c <= 0x20BF) ||
           (c >= 0x3000 && c <= 0x3029) || (c >= 0x3041 && c <= 0x3096) || (c >= 0x309B && c <= 0x9FFF) ||
           (c >= 0xAC00 && c <= 0xD7A3) || (c >= 0xFF01 && c <= 0xFF60);
}

bool IsSimpleText(std::u16string_view text) { return std::ranges::all_of(text, IsSimple); }

// Without a direction, the text decides, not the application.
QTextLine LayOutLine(QTextLayout& layout, Qt::LayoutDirection direction = Qt::LayoutDirectionAuto) {
    QTextOption option(Qt::AlignLeft | Qt::AlignAbsolute);
    option.setFlags(QTextOption::IncludeTrailingSpaces);
    option.setTextDirection(direction);
    layout.setTextOption(option);
    layout.beginLayout();
    const QTextLine line = layout.createLine();
    layout.endLayout();
    return line;
}

// Whether the glyphs are coloured bitmaps, like those of emoji.
bool HasPictures(const QGlyphRun& run) { return !run.rawFont().fontTable("CBLC").isEmpty(); }

// Qt knows neither the generic names of CSS nor which free fonts have the metrics of the usual mail fonts.
struct Substitute {
    std::string_view name, families;
    QFont::StyleHint hint;
};
constexpr Substitute kSubstitutes[] = {
    {"sans-serif", "Sans Serif", QFont::SansSerif},
    {"serif", "Serif", QFont::Serif},
    {"monospace", "Monospace", QFont::Monospace},
    {"arial", "Liberation Sans,Arimo,Nimbus Sans", QFont::SansSerif},
    {"helvetica", "Liberation Sans,Arimo,Nimbus Sans", QFont::SansSerif},
    {"times new roman", "Liberation Serif,Tinos,Nimbus Roman", QFont::Serif},
    {"courier new", "Liberation Mono,Cousine,Monospace", QFont::Monospace},
};

QFont MakeFont(const std::vector<std::string>& names, const QString& defaultFamily) {
    QFont font;
    QStringList families;
    for (const std::string& name : names) {
        families += EqualNoCase(name, "default") ? defaultFamily : ToQString(name);
        for (const Substitute& substitute : kSubstitutes) {
            if (!EqualNoCase(name, substitute.name)) continue;
            families += ToQString(substitute.families).split(u',');
            font.setStyleHint(substitute.hint);
        }
    }
    font.setFamilies(families.isEmpty() ? QStringList(defaultFamily) : families);
    font.setKerning(false);
    // Full hinting would change the widths with the zoom.
    font.setHintingPreference(QFont::PreferVerticalHinting);
    return font;
}

}

TDtdFontWin::TDtdFontWin(const QFont& font) : plain_(font), shaped_(font), metrics_(font) {
    plain_.setStyleStrategy(QFont::PreferNoShaping);
    family = font.families().value(0).toStdString();
    ascent = qRound(metrics_.ascent() + std::max(0.0, metrics_.leading()) / 2);
    height = std::max(ascent + qRound(metrics_.descent()), qRound(metrics_.lineSpacing()));
    spaceWidth = CharacterWidth(u' ');
}

float TDtdFontWin::CharacterWidth(char16_t character) const {
    auto& page = characterWidths_[character >> 8];
    if (!page) {
        page = std::make_unique<WidthPage>();
        page->fill(-1);
    }
    float& width = (*page)[character & 0xFF];
    if (width < 0) width = static_cast<float>(std::max(0.0, metrics_.horizontalAdvance(QChar(character))));
    return width;
}

float TDtdFontWin::EstimateWidth(std::u16string_view text) const {
    float width = 0;
    for (const char16_t c : text)
        width += QChar::isSurrogate(c) ? static_cast<float>(height) / 2 : CharacterWidth(c);
    return width;
}

float TDtdFontWin::Width(std::u16string_view text) const {
    if (IsSimpleText(text)) return EstimateWidth(text);
    if (const auto known = wordWidths_.constFind(BorrowQString(text)); known != wordWidths_.cend())
        return *known;
    if (wordWidths_.size() >= kMaxRememberedWords) wordWidths_.clear();
    const QString word = QStringView(text).toString();
    return wordWidths_[word] = static_cast<float>(std::max(0.0, metrics_.horizontalAdvance(word)));
}

float TDtdFontWin::CaretX(std::u16string_view text, int index) const {
    if (text.ends_with(u'\n')) text.remove_suffix(1);
    if (IsSimpleText(text)) return TDtdFont::CaretX(text, index);
    QTextLayout layout(BorrowQString(text), shaped_);
    return static_cast<float>(LayOutLine(layout).cursorToX(index));
}

int TDtdFontWin::CaretIndex(std::u16string_view text, float x) const {
    if (text.ends_with(u'\n')) text.remove_suffix(1);
    if (IsSimpleText(text)) return TDtdFont::CaretIndex(text, x);
    QTextLayout layout(BorrowQString(text), shaped_);
    return LayOutLine(layout).xToCursor(x);
}

const QFont& TDtdFontWin::FontFor(std::u16string_view text, bool isRightToLeft) const {
    return IsSimpleText(text) && !isRightToLeft ? plain_ : shaped_;
}

void TDtdFontWin::DrawAsPictures(QPainter& painter, QPointF origin, const QGlyphRun& run) const {
    constexpr int kSide = 128; // as in the usual fonts
    const QList<quint32> glyphs = run.glyphIndexes();
    for (qsizetype i = 0; i < glyphs.size(); ++i) {
        const QRectF bounds = run.rawFont().boundingRect(glyphs[i]);
        if (bounds.isEmpty()) continue;
        // A PDF stores the same picture only once.
        if (pictures_.size() >= kMaxRememberedPictures && !pictures_.contains(glyphs[i])) pictures_.clear();
        QImage& picture = pictures_[glyphs[i]];
        if (picture.isNull()) {
            picture = QImage(kSide, kSide, QImage::Format_ARGB32_Premultiplied);
            picture.fill(Qt::transparent);
            QGlyphRun glyph;
            glyph.setRawFont(run.rawFont());
            glyph.setGlyphIndexes({glyphs[i]});
            glyph.setPositions({-bounds.topLeft()});
            QPainter target(&picture);
            target.scale(kSide / bounds.width(), kSide / bounds.height());
            target.drawGlyphRun({}, glyph);
        }
        painter.drawImage(bounds.translated(origin + run.positions()[i]), picture);
    }
}

void TDtdFontWin::DrawInPdf(QPainter& painter, QPointF baseline, std::u16string_view text) const {
    const QString whole = BorrowQString(text);
    if (IsSimpleText(text)) return painter.drawText(baseline, whole);
    QTextLayout layout(whole, shaped_);
    const QTextLine line = LayOutLine(layout, painter.layoutDirection());
    if (std::ranges::none_of(layout.glyphRuns(), HasPictures)) return painter.drawText(baseline, whole);

    int start = 0; // of the text that has not been painted yet
    const auto drawUpTo = [&](int end) {
        const double x = std::min(line.cursorToX(start), line.cursorToX(end));
        if (start < end) painter.drawText(baseline + QPointF(x, 0), whole.mid(start, end - start));
    };
    const QPointF origin = baseline - QPointF(0, line.ascent());
    QTextBoundaryFinder characters(QTextBoundaryFinder::Grapheme, whole);
    for (int at = 0, next = 0; at < whole.size(); at = next) {
        next = static_cast<int>(characters.toNextBoundary());
        const QList<QGlyphRun> runs = layout.glyphRuns(at, next - at);
        if (std::ranges::none_of(runs, HasPictures)) continue;
        drawUpTo(at);
        start = next;
        // The digit of a keycap can come from another font than its frame.
        for (const QGlyphRun& run : runs)
            HasPictures(run) ? DrawAsPictures(painter, origin, run) : painter.drawGlyphRun(origin, run);
    }
    drawUpTo(static_cast<int>(whole.size()));
}

const TDtdFontWin& TDtdFontManager::GetFont(const TTextStyleInfo& style) {
    std::string_view families = CutUtf8(style.fontFamily, kMaxFamilyListBytes);
    int size = std::max(1, style.fontSize);
    const int weight = std::clamp((std::clamp(style.fontWeight, 0, 1000) + 50) / 100 * 100, 100, 900);
    const auto request = [&] { return Request(ToLowerAscii(families), size, weight, style.isItalic); };
    if (!fonts_.contains(request())) {
        if (fonts_.size() >= kMaxFontsWithFamily) families = "default";
        if (fonts_.size() >= kMaxFontsWithSize) size = std::bit_ceil(static_cast<unsigned>(size));
    }

    auto& cached = fonts_[request()];
    if (!cached) {
        QFont font = MakeFont(SplitFontFamilies(families), defaultFamily_);
        font.setPixelSize(size);
        font.setWeight(static_cast<QFont::Weight>(weight));
        font.setItalic(style.isItalic);
        cached = std::make_unique<TDtdFontWin>(font);
    }
    return *cached;
}

void TDtdFontManager::StartDocument(const QString& defaultFamily) {
    if (defaultFamily != defaultFamily_ || fonts_.size() > kMaxFontsWithFamily / 2) fonts_.clear();
    defaultFamily_ = defaultFamily;
}

}
