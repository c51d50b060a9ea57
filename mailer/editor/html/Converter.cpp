#include "editor/html/Converter.h"

#include <QTextList>
#include <QTextTable>
#include <algorithm>
#include <map>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "editctl/view/Utf16.h"
#include "editor/html/Links.h"
#include "html/layout/CssDriver.h"
#include "html/layout/DocumentText.h"
#include "html/parser/Entities.h"
#include "html/richtext/RichTextToHtml.h"
#include "html/text/HtmlToText.h"
#include "message/charsets/Charset.h"
#include "message/content/MsgContent.h"
#include "templates/HtmlLinks.h"

namespace mailer::editor {

namespace {

using html::FormatKind;
using html::TFormatBox;
using html::TFormatInline;

// Qt's time for a layout doubles with every nested table. Tables beyond these limits become paragraphs.
constexpr int kMaxTableDepth = 6, kMaxCells = 20'000;
// Deeper quotations and lists stay at this level. The parser limits the depth of the tree itself.
constexpr int kMaxLevel = 100;
// Text of others must not be moved out of the window by its indentation.
constexpr int kMaxQuotedIndent = 10;
// Qt visits every item of a list when one is added, so a longer list is continued as a new one.
constexpr int kMaxListItems = 500;
constexpr int kSmallestGap = 6, kLargestGap = 40;
// Spreadsheets keep their columns apart by COL elements, which are not read, or by lines that are not copied.
// With only a pixel around them, the numbers of neighbouring cells would look like one.
constexpr int kPastedPadding = 4;
constexpr int kPageWidth = 800; // what a percentage of a picture's width refers to

constexpr std::pair<html::ListStyleType, QTextListFormat::Style> kListStyles[] = {
    {html::ListStyleType::Square, QTextListFormat::ListSquare},
    {html::ListStyleType::Circle, QTextListFormat::ListCircle},
    {html::ListStyleType::Decimal, QTextListFormat::ListDecimal},
    {html::ListStyleType::LowerAlpha, QTextListFormat::ListLowerAlpha},
    {html::ListStyleType::UpperAlpha, QTextListFormat::ListUpperAlpha},
    {html::ListStyleType::LowerRoman, QTextListFormat::ListLowerRoman},
    {html::ListStyleType::UpperRoman, QTextListFormat::ListUpperRoman}};
// In the order of html::TextAlign.
constexpr Qt::AlignmentFlag kAlignments[] = {Qt::AlignLeft, Qt::AlignRight, Qt::AlignHCenter,
                                             Qt::AlignJustify};

// Qt takes "left" as the side where a paragraph starts.
Qt::AlignmentFlag AlignmentOf(const html::TBoxStyleInfo& style) {
    const Qt::AlignmentFlag alignment = kAlignments[static_cast<int>(style.textAlign)];
    if (!style.isRightToLeft) return alignment;
    return alignment == Qt::AlignRight  ? Qt::AlignLeft
           : alignment == Qt::AlignLeft ? Qt::AlignRight
                                        : alignment;
}

// Only the tree is converted, so nothing needs measuring.
class NoMetrics final : public html::LayoutHost, private html::TDtdFont {
    const TDtdFont& GetFont(const html::TTextStyleInfo&) override { return *this; }
    std::optional<html::Size> PictureSize(std::string_view) override { return std::nullopt; }
    std::optional<Control> CreateControl(const html::TCssTag&, const html::TCssTag*) override {
        return std::nullopt;
    }
    float Width(std::u16string_view) const override { return 0; }
};

QString TextOf(std::string_view text) { return QString::fromUtf8(text.data(), std::ssize(text)); }

QColor ColorOf(html::Color color) {
    return color == html::kTransparent
               ? QColor()
               : QColor(html::RedOf(color), html::GreenOf(color), html::BlueOf(color));
}

QTextLength LengthOf(html::Length length) {
    if (length.unit == html::Unit::Auto || length.value <= 0) return {};
    return length.unit == html::Unit::Percent
               ? QTextLength(QTextLength::PercentageLength, std::min(length.value, 100.0))
               : QTextLength(QTextLength::FixedLength, length.value);
}

// Returns `usual` if the HTML sets neither the width nor the height.
QSize ShownSize(const html::TBoxStyleInfo& style, QSize natural, QSize usual) {
    int width = style.width.unit == html::Unit::Px ? qRound(style.width.value) : 0;
    const int height = style.height.unit == html::Unit::Px ? qRound(style.height.value) : 0;
    if (style.width.unit == html::Unit::Percent)
        width = std::min(natural.width(), qRound(kPageWidth * style.width.value / 100));
    if (width > 0 && height > 0) return {width, height};
    if (width <= 0 && height <= 0) return usual;
    return natural
        .scaled(width > 0 ? width : html::kMaxPixels, height > 0 ? height : html::kMaxPixels,
                Qt::KeepAspectRatio)
        .expandedTo({1, 1});
}

QTextImageFormat ImageFormat(const QString& name, QSize size) {
    QTextImageFormat format;
    format.setName(name);
    format.setWidth(size.width());
    format.setHeight(size.height());
    return format;
}

// Only whole pixels are written.
bool IsUnseen(html::Length length) { return length.unit == html::Unit::Px && length.value < 2; }

int NumberAfter(const QTextList& list) { return html::ListNumberOf(list, list.item(list.count() - 1)) + 1; }

bool IsLight(const QColor& color) { return qGray(color.rgb()) > 200; }

constexpr int kLeastContrast = 48, kLeastPoints = 6, kLeastRaisedPoints = 9; // Qt shrinks raised text.
bool HasContrast(const QColor& text, const QColor& ground) {
    return std::abs(qGray(text.rgb()) - qGray(ground.rgb())) >= kLeastContrast;
}

// Neighbouring cells often share a line, so that each has only some sides.
void SetBorders(QTextTableCellFormat& cell, const TFormatBox& box) {
    using html::Property;
    const html::Sides<int>& width = box.style->borderWidth;
    const html::Sides<html::Color>& color = box.style->borderColor;
    constexpr auto kSolid = QTextFrameFormat::BorderStyle_Solid;
    if (width.top > 0 && box.element->IsDeclared(Property::BorderTopWidth)) {
        cell.setTopBorder(width.top);
        cell.setTopBorderStyle(kSolid);
        cell.setTopBorderBrush(ColorOf(color.top));
    }
    if (width.right > 0 && box.element->IsDeclared(Property::BorderRightWidth)) {
        cell.setRightBorder(width.right);
        cell.setRightBorderStyle(kSolid);
        cell.setRightBorderBrush(ColorOf(color.right));
    }
    if (width.bottom > 0 && box.element->IsDeclared(Property::BorderBottomWidth)) {
        cell.setBottomBorder(width.bottom);
        cell.setBottomBorderStyle(kSolid);
        cell.setBottomBorderBrush(ColorOf(color.bottom));
    }
    if (width.left > 0 && box.element->IsDeclared(Property::BorderLeftWidth)) {
        cell.setLeftBorder(width.left);
        cell.setLeftBorderStyle(kSolid);
        cell.setLeftBorderBrush(ColorOf(color.left));
    }
}

// The rows or columns of a table in which a cell starts.
class GridLines {
public:
    GridLines(const TFormatBox& table, int html::GridArea::* start) {
        for (const TFormatBox* cell : table.boxes)
            starts_.push_back(cell->As<html::TFormatCell>().written.*start);
        std::ranges::sort(starts_);
        starts_.erase(std::ranges::unique(starts_).begin(), starts_.end());
    }
    int Count() const { return static_cast<int>(starts_.size()); }
    int IndexOf(int written) const {
        return static_cast<int>(std::ranges::lower_bound(starts_, written) - starts_.begin());
    }

private:
    std::vector<int> starts_;
};

// Each form is narrower than the one before it.
enum class Form {
    AsWritten,
    WithoutSizes, // Tables have no widths, padding and spacing.
    WithoutDepth, // Nor have lists any depth.
};

class Converter {
public:
    Converter(QTextCursor& cursor, const html::FormatDocument& source, const HtmlInsertion& options,
              Form form, bool hasPictures)
        : cursor_(cursor),
          document_(static_cast<RichDocument&>(*cursor.document())),
          source_(source),
          options_(options),
          form_(form),
          hasPictures_(hasPictures),
          outerLevel_(QuoteLevelOf(cursor.blockFormat())) {
        for (const std::string& link : options.pictures.ownLinks)
            ownLinks_.insert(TextOf(html::DecodeAttributeValue(link)).simplified());
        CollectAnchorNames(*source.body->element);
    }

    void Run() {
        const html::Background& page = source_.body->style->background;
        if (options_.takesBackground) {
            if (page.color != html::kTransparent) document_.background.color = ColorOf(page.color);
            // A picture of somebody else could have the colour of the text.
            const QString name = options_.isOwn ? ResolvePicture(std::string(Trim(page.image))) : QString();
            if (!name.isEmpty())
                document_.background = {document_.background.color, name,
                                        page.repeat != html::BackgroundRepeat::NoRepeat};
        }
        // What follows the cursor is set apart, so that it keeps its paragraph format.
        const bool hasTail = !cursor_.atBlockEnd();
        if (hasTail) {
            cursor_.insertBlock();
            cursor_.setPosition(cursor_.position() - 1);
        }
        const QColor ground = document_.background.color.isValid() ? document_.background.color : Qt::white;
        Walk(*source_.body,
             {.quoteLevel = outerLevel_, .surface = BackgroundAt(cursor_.block(), ground).color()});
        if (hasTail && (isLinePlain_ || state_ == State::AfterTable)) cursor_.deleteChar();
    }

private:
    enum class State {
        Start,      // Nothing has been put into the document or cell.
        Open,       // The cursor is in a line that takes more text.
        Closed,     // The cursor is at the end of a finished line.
        AfterTable, // The cursor is in the paragraph that Qt keeps after a table.
    };
    struct List {
        QTextListFormat format;
        QTextList* object = nullptr;
    };
    struct Item {
        List* list = nullptr;
        QTextBlock block = {}; // Invalid until the item has its marker.
    };
    // What a box passes on to its content.
    struct Context {
        int quoteLevel = 0, listDepth = 0, tableDepth = 0;
        Qt::AlignmentFlag alignment = Qt::AlignLeft;
        QColor surface = Qt::white; // the colour of the page or cell
        QColor background = {};     // of a box that does not exist in the result
        QString prefix = {};
        bool isPreformatted = false;
        List* list = nullptr;
        Item* item = nullptr;
    };

    // Returns whether an attribute has swallowed text of the message: names and addresses have no line ends.
    bool HidesText(const QString& value) const {
        const QString text = value.trimmed();
        return !options_.isOwn && (text.contains(u'\n') || text.contains(u'\r'));
    }

    // ---- Boxes

    void Walk(const TFormatBox& box, Context context) {
        context.alignment = AlignmentOf(*box.style);
        if (const QColor color = ColorOf(box.style->background.color); color.isValid())
            context.background = color;
        const bool isBody = box.kind == FormatKind::Body;
        if (isBody && context.background.isValid()) {
            if (options_.takesBackground) context.surface = context.background;
            // The colour of another page is kept only where text depends on it.
            if (IsLight(context.background) && IsLight(context.surface))
                context.background = QColor(); // {} would be white.
        }
        for (const auto& child : box.children) {
            if (child->IsBox())
                AddBox(child->As<TFormatBox>(), context);
            else
                AddInline(child->As<TFormatInline>(), context);
        }
    }

    void AddBox(const TFormatBox& box, Context context) {
        const html::Tag tag = box.element->tag;
        if (box.kind == FormatKind::Table) return AddTable(box.As<html::TFormatTable>(), context);
        if (box.kind == FormatKind::List) return AddList(box.As<html::TFormatList>(), context);
        if (box.kind == FormatKind::ListItem && context.list) {
            Item item{context.list};
            context.item = &item;
            Walk(box, context);
            if (!item.block.isValid() && box.children.empty()) AddLineEnd(context);
            return;
        }
        if (tag == html::Tag::Hr) return AddRule(context);
        // Some programs mark ordinary paragraphs with "pre-wrap", too.
        const html::WhiteSpace space = box.element->textStyle->whiteSpace;
        const bool isPre = tag == html::Tag::Pre || context.isPreformatted || options_.isOwn;
        context.isPreformatted =
            space == html::WhiteSpace::Pre || (space == html::WhiteSpace::PreWrap && isPre);
        if (box.kind == FormatKind::Quote)
            context.prefix = editctl::ToQString(box.As<html::TFormatQuote>().prefix);
        const bool isQuote = tag == html::Tag::BlockQuote;
        if (isQuote) {
            context.quoteLevel = std::min(context.quoteLevel + 1, kMaxLevel);
            context.item = nullptr;
        }
        if (!isQuote) gap_ = std::max(gap_, box.style->margin.top);
        Walk(box, context);
        if (!isQuote) gap_ = std::max(gap_, box.style->margin.bottom);
    }

    void AddRule(Context context) {
        context.item = nullptr;
        QTextBlockFormat format = BlockFormat(context);
        format.setProperty(QTextFormat::BlockTrailingHorizontalRulerWidth,
                           QTextLength(QTextLength::PercentageLength, 100));
        BeginBlock(format, false);
        state_ = State::Closed;
    }

    void AddList(const html::TFormatList& box, Context context) {
        List list;
        list.format.setStyle(QTextListFormat::ListDisc);
        for (const auto& [type, style] : kListStyles)
            if (type == box.style->listStyle) list.format.setStyle(style);
        context.listDepth = std::min(context.listDepth + 1, kMaxLevel);
        list.format.setIndent(std::min(context.listDepth, form_ == Form::WithoutDepth ? 1
                                                          : options_.isOwn            ? kMaxLevel
                                                                                      : kMaxQuotedIndent));
        // A list that was interrupted continues, so that its numbers follow later edits.
        const QTextList* last = lastLists_[context.listDepth];
        if (box.start > 1 && last && last->format().style() == list.format.style() &&
            NumberAfter(*last) == box.start)
            list.object = lastLists_[context.listDepth];
        if (box.start != 1) list.format.setProperty(html::kListStartProperty, box.start);
        context.list = box.style->listStyle == html::ListStyleType::None ? nullptr : &list;
        context.item = nullptr;
        Walk(box, context);
        lastLists_[context.listDepth] = list.object;
    }

    // ---- Tables

    void AddTable(const html::TFormatTable& box, Context context) {
        if (box.boxes.empty()) return;
        if (const QColor color = ColorOf(box.style->background.color); color.isValid())
            context.background = color;
        const GridLines rows(box, &html::GridArea::row), columns(box, &html::GridArea::column);
        const qint64 cells = qint64(rows.Count()) * columns.Count();
        if (context.tableDepth + outerTables_ >= kMaxTableDepth || cells_ + cells > kMaxCells) {
            for (const TFormatBox* cell : box.boxes) Walk(*cell, context);
            return;
        }
        cells_ += cells;

        // Qt hides one empty paragraph on each side of a table, so an empty line needs one of its own.
        if (state_ == State::Closed && cursor_.block().length() == 1)
            cursor_.insertBlock(QTextBlockFormat(), {});
        QTextTable& table =
            *cursor_.insertTable(rows.Count(), columns.Count(), TableFormat(box, columns, context));
        for (const TFormatBox* cell : box.boxes) {
            const html::GridArea& area = cell->As<html::TFormatCell>().written;
            const int row = rows.IndexOf(area.row), column = columns.IndexOf(area.column);
            const int height = rows.IndexOf(area.row + area.rowSpan) - row,
                      width = columns.IndexOf(area.column + area.columnSpan) - column;
            if (height > 1 || width > 1) table.mergeCells(row, column, height, width);
        }
        const QColor surface = context.background.isValid() ? context.background : context.surface;
        for (const TFormatBox* cell : box.boxes) {
            const html::GridArea& area = cell->As<html::TFormatCell>().written;
            FillCell(table.cellAt(rows.IndexOf(area.row), columns.IndexOf(area.column)), *cell,
                     {.tableDepth = context.tableDepth + 1, .surface = surface});
        }
        cursor_.setPosition(table.lastPosition() + 1);
        cursor_.setBlockFormat({});
        state_ = State::AfterTable;
    }

    QTextTableFormat TableFormat(const html::TFormatTable& box, const GridLines& columns,
                                 const Context& context) const {
        const html::TBoxStyleInfo &style = *box.style, &firstCell = *box.boxes.front()->style;
        QTextTableFormat format;
        // A border here draws a grid, which a mere frame around a table must not become.
        format.setBorder(firstCell.borderWidth.top > 0 || box.boxes.size() == 1 ? style.borderWidth.top : 0);
        format.setBorderStyle(QTextFrameFormat::BorderStyle_Solid);
        if (format.border() > 0 && box.element->IsDeclared(html::Property::BorderTopColor))
            format.setBorderBrush(ColorOf(style.borderColor.top));
        if (format.border() == 0) format.setBorderBrush({});
        if (context.background.isValid() && context.background != context.surface)
            format.setBackground(context.background);
        if (style.textAlign == html::TextAlign::Center) format.setAlignment(Qt::AlignHCenter);
        if (form_ == Form::AsWritten) SetSizes(format, box, columns);
        const QTextBlockFormat quoted = BlockFormat(context);
        format.setProperty(QTextFormat::BlockQuoteLevel, QuoteLevelOf(quoted));
        format.setLeftMargin(quoted.leftMargin());
        return format;
    }

    void SetSizes(QTextTableFormat& format, const html::TFormatTable& box, const GridLines& columns) const {
        const html::TBoxStyleInfo &style = *box.style, &firstCell = *box.boxes.front()->style;
        int padding = std::max(std::min(firstCell.padding.top, firstCell.padding.left), style.cellPadding);
        // In the layout of a page, the pieces of a picture have no padding and must touch.
        if (options_.isPasted && box.spacing == 0 && padding > 0) padding = std::max(padding, kPastedPadding);
        format.setCellPadding(padding);
        format.setCellSpacing(box.spacing);
        format.setWidth(LengthOf(style.width));
        QList<QTextLength> widths(columns.Count());
        for (const TFormatBox* cell : box.boxes) {
            const html::GridArea& area = cell->As<html::TFormatCell>().written;
            QTextLength& width = widths[columns.IndexOf(area.column)];
            if (area.columnSpan == 1 && width.type() == QTextLength::VariableLength)
                width = LengthOf(cell->style->width);
        }
        format.setColumnWidthConstraints(widths);
    }

    void FillCell(QTextTableCell cell, const TFormatBox& box, Context context) {
        QTextTableCellFormat format = cell.format().toTableCellFormat();
        if (const QColor color = ColorOf(box.style->background.color); color.isValid())
            format.setBackground(context.surface = color);
        SetBorders(format, box);
        cell.setFormat(format);
        cursor_.setPosition(cell.firstPosition());
        state_ = State::Start;
        lastLists_.clear();
        Walk(box, context);
        lastLists_.clear();
    }

    // ---- Lines

    // Whoever answers must see what the quotation contains, so no text may be hidden far below the rest.
    bool IsGapFull() const {
        constexpr int kMaxEmptyLines = 5;
        return options_.isQuote && state_ != State::Open && emptyLines_ >= kMaxEmptyLines;
    }

    QTextBlockFormat BlockFormat(const Context& context) const {
        QTextBlockFormat format;
        const int lowest = options_.isQuote && context.tableDepth == 0 ? outerLevel_ + 1 : 0;
        if (const int level = std::max(context.quoteLevel, lowest); level > 0) SetQuoteLevel(format, level);
        return format;
    }

    // A plain first line joins the paragraph at the cursor.
    void BeginBlock(const QTextBlockFormat& format, bool isPlain) {
        const bool isUnused = state_ != State::Closed && cursor_.atBlockStart();
        if (state_ != State::Start || !isPlain)
            isUnused ? cursor_.setBlockFormat(format) : cursor_.insertBlock(format, {});
        else if (format.hasProperty(html::kPreformattedProperty) && cursor_.block().length() == 1)
            cursor_.mergeBlockFormat(format);
        isLinePlain_ = isPlain;
        state_ = State::Open;
        gap_ = 0;
    }

    void BeginLine(const Context& context) {
        if (state_ == State::Open) return;
        ++emptyLines_;
        Item* item = context.item;
        if (item && item->block == cursor_.block() && state_ == State::Closed) {
            cursor_.insertText(QChar(QChar::LineSeparator));
            state_ = State::Open;
            return;
        }
        QTextBlockFormat format = BlockFormat(context);
        const bool getsMarker = item && !item->block.isValid();
        if (context.alignment != Qt::AlignLeft) format.setAlignment(context.alignment);
        if (context.isPreformatted) format.setProperty(html::kPreformattedProperty, true);
        if (gap_ >= kSmallestGap && state_ != State::Start && !item)
            format.setTopMargin(std::min(gap_, kLargestGap));
        const int usualLevel = context.tableDepth == 0 ? outerLevel_ : 0;
        BeginBlock(format, !item && context.alignment == Qt::AlignLeft && QuoteLevelOf(format) == usualLevel);
        if (getsMarker) {
            AddToList(*item->list);
            item->block = cursor_.block();
        }
        if (!context.prefix.isEmpty()) cursor_.insertText(context.prefix, {});
    }

    void AddToList(List& list) {
        if (list.object && list.object->count() < kMaxListItems) return list.object->add(cursor_.block());
        if (list.object) list.format.setProperty(html::kListStartProperty, NumberAfter(*list.object));
        list.object = cursor_.createList(list.format);
    }

    void AddLineEnd(const Context& context) {
        if (IsGapFull()) return;
        if (state_ == State::AfterTable) state_ = State::Closed;
        BeginLine(context);
        state_ = State::Closed;
    }

    // ---- Text and pictures

    void AddInline(const TFormatInline& item, const Context& context) {
        if (item.kind == FormatKind::Break) return AddLineEnd(context);
        if (item.kind == FormatKind::Image) return AddImage(item.As<html::TFormatIMG>(), context);
        if (item.kind == FormatKind::InlineBox)
            return Walk(*item.As<html::TFormatInlineBox>().content, context);
        if (item.kind == FormatKind::VirtualBreak && state_ == State::Open) state_ = State::Closed;
        if (item.kind != FormatKind::Text) return;

        QString text;
        html::ForEachCharacter(source_, item.range,
                               [&](char16_t c) { text += c == QChar::Nbsp ? QChar(u' ') : QChar(c); });
        text = options_.keepsMarks ? text.remove(QChar(0xFDD0)).remove(QChar(0xFDD1))
                                   : WithoutReservedCharacters(text);
        QTextCharFormat format = CharFormat(item, context);
        if (options_.isOwn && format.isAnchor() && format.anchorHref() == WithScheme(text))
            format.setAnchorHref(TargetOfShown(text));
        const QStringList lines = text.split(html::kLineEndChar);
        for (qsizetype i = 0; i < lines.size(); ++i) {
            if (i > 0) AddLineEnd(context);
            if (lines[i].isEmpty()) continue;
            const bool mayBeBlank = options_.isQuote && (state_ != State::Open || emptyLines_ > 0);
            const bool isBlank = mayBeBlank && WithSingleSpaces(' ' + lines[i].toStdString()) == " ";
            if (isBlank && IsGapFull()) continue;
            BeginLine(context);
            cursor_.insertText(lines[i], format);
            if (!isBlank) emptyLines_ = 0;
        }
    }

    // Leaves out what equals the document's defaults, so that the text follows a change of the profile.
    QTextCharFormat CharFormat(const TFormatInline& item, const Context& context) const {
        using html::VerticalAlign;
        const html::TTextStyleInfo& style = item.TextStyle();
        const QFont base = document_.defaultFont();
        QTextCharFormat format = LinkProperties(item);
        const std::vector<std::string> families = html::SplitFontFamilies(style.fontFamily);
        const QString family =
            families.empty() || families.front() == "default" || HidesText(TextOf(families.front()))
                ? base.family()
                : TextOf(families.front());
        if (family.compare(base.family(), Qt::CaseInsensitive) != 0) format.setFontFamilies({family});

        // Qt and browsers make raised and lowered text smaller by themselves.
        const html::TCssTag* sized = item.element;
        if (style.verticalAlign == VerticalAlign::Sub || style.verticalAlign == VerticalAlign::Super) {
            format.setVerticalAlignment(style.verticalAlign == VerticalAlign::Sub
                                            ? QTextCharFormat::AlignSubScript
                                            : QTextCharFormat::AlignSuperScript);
            while (sized->parent && sized->textStyle->verticalAlign == style.verticalAlign)
                sized = sized->parent;
        }
        const int least = options_.isOwn                                           ? 1
                          : format.hasProperty(QTextFormat::TextVerticalAlignment) ? kLeastRaisedPoints
                                                                                   : kLeastPoints;
        const int points = std::max(
            (sized->textStyle->fontSize * 72 + html::kPixelsPerInch / 2) / html::kPixelsPerInch, least);
        if (points != base.pointSize()) format.setFontPointSize(points);

        if (style.fontWeight >= 700) format.setFontWeight(QFont::Bold);
        if (style.isItalic) format.setFontItalic(true);
        const bool hasBothLines = style.decoration == html::TextDecoration::UnderThrough;
        if (hasBothLines || style.decoration == html::TextDecoration::Underline)
            format.setFontUnderline(true);
        if (hasBothLines || style.decoration == html::TextDecoration::LineThrough)
            format.setFontStrikeOut(true);
        const QColor background =
            style.background != html::kTransparent ? ColorOf(style.background) : context.background;
        const QColor color = ColorOf(style.color);
        const bool isPainted = background.isValid() && background != context.surface && background != color;
        if (isPainted) format.setBackground(background);
        const QColor ground = isPainted ? background : context.surface;
        const bool canBeRead = options_.isOwn ? color != ground || !document_.background.picture.isEmpty()
                                              : HasContrast(color, ground);
        if (canBeRead && style.color != html::kBlack) format.setForeground(color);
        if (!canBeRead && !HasContrast(Qt::black, ground)) format.setForeground(Qt::white);
        return format;
    }

    QTextCharFormat LinkProperties(const TFormatInline& item) const {
        QTextCharFormat format;
        if (anchorNames_.contains(item.anchor) && !HidesText(TextOf(item.anchor)))
            format.setAnchorNames({TextOf(item.anchor)});
        QString target = item.link < 0 ? QString() : TextOf(source_.links[item.link].href);
        if (HidesText(target)) target.clear();
        target.remove(u'\r').remove(u'\n');
        if (!target.isEmpty() && !target.startsWith(kTypedLink) &&
            !html::IsScriptAddress(target.toStdString()))
            format.setAnchorHref(target);
        if (!format.properties().isEmpty()) format.setAnchor(true);
        return format;
    }

    void CollectAnchorNames(const html::TCssTag& element) {
        if (const std::string_view name = element.PropertyText(html::Property::Id);
            element.tag == html::Tag::A && !name.empty())
            anchorNames_.insert(name);
        for (const html::TCssTag* child : element.children) CollectAnchorNames(*child);
    }

    void AddImage(const html::TFormatIMG& image, const Context& context) {
        const QString name = hasPictures_ ? ResolvePicture(image.source) : QString();
        if (name.isEmpty()) return AddAlternative(image, context);
        const html::TBoxStyleInfo& style = *image.element->boxStyle;
        const Picture& picture = *document_.FindPicture(name);
        const QSize natural = picture.size;
        // Phones send photos without a size. At their full width, the recipient would see only a corner.
        const QSize usual = options_.isOwn ? natural : FittingSize(picture);
        // It would only tell its author who reads the message.
        if (natural.isEmpty() && !options_.isOwn && (IsUnseen(style.width) || IsUnseen(style.height))) return;
        // The size of a picture that is not here is unknown, and must not be made up for the recipient.
        QTextImageFormat format =
            natural.isEmpty() ? ImageFormat(name, {}) : ImageFormat(name, ShownSize(style, natural, usual));
        if (natural.isEmpty()) {
            // Where the style refers to the column, the attribute still tells the width.
            const auto written = ParseInteger<int>(Trim(image.element->node->FindAttr("width").value_or("")));
            const double width = style.width.unit == html::Unit::Px ? style.width.value : written.value_or(0);
            format.setProperty(QTextFormat::ImageWidth, width > 0 ? width : QVariant());
            format.setProperty(QTextFormat::ImageHeight,
                               style.height.unit == html::Unit::Px ? style.height.value : QVariant());
        }
        format.merge(LinkProperties(image));
        // Nobody sees this text beside the picture.
        if (options_.isOwn && !image.alt.empty())
            format.setProperty(QTextFormat::ImageAltText, editctl::ToQString(image.alt));
        BeginLine(context);
        emptyLines_ = 0;
        if (style.floatSide == html::Float::None) return cursor_.insertImage(format);
        cursor_.insertImage(format, style.floatSide == html::Float::Left ? QTextFrameFormat::FloatLeft
                                                                         : QTextFrameFormat::FloatRight);
    }

    void AddAlternative(const html::TFormatIMG& image, const Context& context) {
        const QString text = WithoutReservedCharacters(editctl::ToQString(image.alt)).simplified();
        if (!options_.isPasted || text.isEmpty()) return;
        BeginLine(context);
        cursor_.insertText(text, CharFormat(image, context));
        emptyLines_ = 0;
    }

    // Returns the picture's name in the document, or an empty text if it is left out.
    QString ResolvePicture(const std::string& source) {
        const auto [known, isNew] = pictureNames_.try_emplace(source);
        if (isNew && !source.empty())
            if (std::optional<Picture> picture = ReadPicture(source)) {
                picture->keepsFile = options_.pictures.keepsFiles;
                known->second = document_.AddPicture(std::move(*picture));
            }
        return known->second;
    }

    std::optional<Picture> ReadPicture(const std::string& source) const {
        const PictureSources& sources = options_.pictures;
        if (StartsWithNoCase(source, "data:")) return PictureOfDataAddress(source);
        const bool isContentId = StartsWithNoCase(source, "cid:");
        const Picture named{.bytes = {}, .source = source};
        if (!isContentId && ownLinks_.contains(TextOf(source).simplified()))
            return named.IsRemote() ? named
                                    : PictureOfFile(templates::HtmlLinkToFileName(source)).value_or(named);
        const bool keeps = sources.keepsRemote && named.IsRemote();
        if (keeps && options_.isOwn) return named;
        const TAttach* part = sources.message && (isContentId || !sources.onlyByContentId)
                                  ? sources.message->FindByCID(source)
                                  : nullptr;
        return part ? PictureOfPart(*part) : keeps ? std::optional(named) : std::nullopt;
    }

    QTextCursor& cursor_;
    RichDocument& document_;
    const html::FormatDocument& source_;
    const HtmlInsertion& options_;
    const Form form_;
    const bool hasPictures_;
    const int outerLevel_;
    const int outerTables_ = static_cast<int>(TablesAround(document_, cursor_.position()).size());
    std::set<QString> ownLinks_;
    std::set<std::string_view> anchorNames_;
    std::map<std::string, QString> pictureNames_; // by source
    std::map<int, QTextList*> lastLists_;         // by depth
    State state_ = State::Start;
    bool isLinePlain_ = true;
    int gap_ = 0;        // the margin that the next line gets above it
    int emptyLines_ = 0; // since the last text or picture; includes the line that has just begun
    qint64 cells_ = 0;
};

// Only tables can make a text wider than the page.
bool HasTable(const TFormatBox& box) {
    return box.kind == FormatKind::Table || std::ranges::any_of(box.children, [](const auto& child) {
               return child->IsBox() && HasTable(child->template As<TFormatBox>());
           });
}

// Returns whether a reader sees the whole width of the text. Newsletters are up to 800 pixels wide.
bool FitsPage(const html::FormatDocument& source, const HtmlInsertion& options, Form form,
              const QTextDocument& target) {
    constexpr int kUsualWidth = 640, kLargestWidth = 880;
    RichDocument page;
    page.setUndoRedoEnabled(false);
    page.setDefaultFont(target.defaultFont());
    QTextOption wrapping;
    wrapping.setWrapMode(QTextOption::WrapAnywhere);
    page.setDefaultTextOption(wrapping);
    QTextCursor cursor(&page);
    Converter(cursor, source, options, form, false).Run();
    page.setTextWidth(kUsualWidth);
    return page.size().width() <= kLargestWidth;
}

}

void InsertHtml(QTextCursor& cursor, std::string_view html, const HtmlInsertion& options) {
    NoMetrics host;
    const auto read = [&](std::string source) {
        html::TCssDriver::Setup setup;
        setup.defaultStyleSheet = "body { font-family: default } body, table { font-size: " +
                                  std::to_string(cursor.document()->defaultFont().pointSize()) + "pt }";
        setup.options.hasFormControls = false;
        auto driver =
            std::make_unique<html::TCssDriver>(host, std::move(source), Utf8Charset(), std::move(setup));
        while (driver->Step()) {
        }
        return driver;
    };
    std::unique_ptr<html::TCssDriver> driver = read(std::string(html));
    Form form = Form::AsWritten;
    if (!options.isOwn && !options.isPasted && HasTable(*driver->Document().body)) {
        const auto fits = [&](Form tried) {
            form = tried;
            return FitsPage(driver->Document(), options, form, *cursor.document());
        };
        if (!fits(Form::AsWritten) && !fits(Form::WithoutSizes) && !fits(Form::WithoutDepth))
            driver = read(ReplaceAll(html::EscapeMarkup(html::HtmlToPlainText(html)), "\r\n", "<br>"));
    }
    cursor.beginEditBlock();
    Converter(cursor, driver->Document(), options, form, true).Run();
    cursor.endEditBlock();
}

void InsertPicture(QTextCursor& cursor, Picture picture) {
    const QSize size = FittingSize(picture);
    cursor.insertImage(
        ImageFormat(static_cast<RichDocument*>(cursor.document())->AddPicture(std::move(picture)), size));
}

}
