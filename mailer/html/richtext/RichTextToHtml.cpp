#include "html/richtext/RichTextToHtml.h"

#include <QRegularExpression>
#include <QTextDocument>
#include <QTextList>
#include <QTextTable>
#include <QUrl>
#include <algorithm>
#include <span>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "html/parser/Entities.h"
#include "html/richtext/FontStack.h"
#include "message/charsets/Charset.h"

namespace mailer::html {

namespace {

std::string Escaped(const QString& text) { return EscapeMarkup(text.toStdString()); }

// Returns an invalid colour for a brush that paints nothing.
QColor ColorOf(const QBrush& brush) {
    return brush.style() == Qt::NoBrush || brush.color().alpha() == 0 ? QColor()
                                                                      : QColor(brush.color().rgb());
}

QString ImageAddress(const RichTextPage& page, const QString& name, QSize size = {}) {
    const QString address = page.imageAddress && !name.isEmpty() ? page.imageAddress(name, size) : name;
    return IsScriptAddress(address.toStdString()) ? QString() : address;
}

// In a template, the percent signs of encoded bytes must not be taken for macros.
std::string EscapedLink(const QString& address, const RichTextPage& page) {
    static const QRegularExpression kEncoded(
        "%(?=\\d[[:xdigit:]]|[[:xdigit:]]\\d)|(?<=%[[:xdigit:]]{2})%(?=[[:xdigit:]]{2})");
    const std::string escaped = Escaped(address);
    return page.isTemplate ? QString::fromStdString(escaped).replace(kEncoded, "&#37;").toStdString()
                           : escaped;
}

std::string NumberAttribute(std::string_view name, qreal value) {
    return ' ' + std::string(name) + '=' + std::to_string(qRound(value));
}

std::string WidthAttribute(const QTextLength& width, const RichTextPage& page) {
    if (width.type() == QTextLength::VariableLength || width.rawValue() <= 0) return {};
    if (width.type() == QTextLength::FixedLength) return NumberAttribute("width", width.rawValue());
    return " width=\"" + std::to_string(qRound(width.rawValue())) + (page.isTemplate ? "&#37;\"" : "%\"");
}

TSmalFontInfo BaseFontOf(const RichTextPage& page) {
    return {.face = page.baseFontFace, .size = page.baseFontSize};
}

// Qt takes the direction from the first letter, which a browser does not.
bool IsRightToLeft(const QTextBlock& block) { return block.textDirection() == Qt::RightToLeft; }

// Returns the side that is seen. Qt takes "left" as the side where a paragraph starts.
std::string_view AlignmentOf(const QTextBlock& block) {
    const Qt::Alignment alignment = block.blockFormat().alignment();
    if (alignment & Qt::AlignJustify) return "justify";
    if (alignment & Qt::AlignHCenter) return "center";
    return bool(alignment & Qt::AlignRight) != IsRightToLeft(block) ? "right" : "left";
}

struct ListTags {
    QTextListFormat::Style style;
    std::string_view start, end;
};
constexpr ListTags kListTags[] = {
    {QTextListFormat::ListDisc, "<ul", "</ul>"},
    {QTextListFormat::ListCircle, "<ul type=circle", "</ul>"},
    {QTextListFormat::ListSquare, "<ul type=square", "</ul>"},
    {QTextListFormat::ListDecimal, "<ol", "</ol>"},
    {QTextListFormat::ListLowerAlpha, "<ol type=a", "</ol>"},
    {QTextListFormat::ListUpperAlpha, "<ol type=A", "</ol>"},
    {QTextListFormat::ListLowerRoman, "<ol type=i", "</ol>"},
    {QTextListFormat::ListUpperRoman, "<ol type=I", "</ol>"},
};

const ListTags& TagsOf(const QTextList& list) {
    const auto found = std::ranges::find(kListTags, list.format().style(), &ListTags::style);
    return found != std::end(kListTags) ? *found : kListTags[0];
}

// Qt keeps a paragraph on each side of a table, and does not show it while it is empty.
bool IsFillerBesideFrame(const QTextFrame::iterator& item) {
    const QTextBlock block = item.currentBlock();
    if (block.length() > 1 || block.textList() ||
        block.blockFormat().hasProperty(QTextFormat::BlockTrailingHorizontalRulerWidth))
        return false;
    QTextFrame::iterator before = item, after = item;
    return (--before).currentFrame() || (++after).currentFrame();
}

bool IsLongPreformatted(const QTextBlock& block) {
    constexpr int kShortLine = 70; // shorter than any line that is broken
    return block.length() > kShortLine && block.blockFormat().hasProperty(kPreformattedProperty);
}

// Writes the content of the page or of one table cell.
class ContentWriter {
public:
    ContentWriter(std::string& html, const QTextDocument& document, const RichTextPage& page,
                  QColor background)
        : html_(html),
          document_(document),
          page_(page),
          background_(background),
          fonts_(html, BaseFontOf(page)) {}

    void Write(QTextFrame::iterator item) {
        WriteItems(item);
        CloseBlocks();
        SetQuoteLevel(0);
    }

private:
    struct OpenedList {
        const QTextList* list;
        bool isRightToLeft;
    };

    void CloseBlocks() {
        CloseLists();
        fonts_.Unwind();
        if (std::exchange(hasAlignmentBlock_, false)) html_ += "</div>\r\n";
        alignment_ = "left";
    }

    void SetQuoteLevel(int level) {
        if (level != quoteLevel_) CloseBlocks();
        for (; quoteLevel_ < level; ++quoteLevel_)
            html_ += "<blockquote type=cite style=\"margin: 0 0 0 5px; padding-left: 5px; border-left: " +
                     std::to_string(page_.quoteWidth) + "px solid " + HexOf(page_.quoteColor) + ";\">\r\n";
        for (; quoteLevel_ > level; --quoteLevel_) html_ += "</blockquote>\r\n";
    }

    void WriteItems(QTextFrame::iterator item) {
        for (; !item.atEnd(); ++item) {
            if (auto* table = qobject_cast<QTextTable*>(item.currentFrame()))
                WriteTable(*table);
            else if (item.currentFrame())
                WriteItems(item.currentFrame()->begin());
            else if (!IsFillerBesideFrame(item))
                WriteBlock(item.currentBlock());
        }
    }

    void WriteBlock(const QTextBlock& block) {
        const QTextBlockFormat format = block.blockFormat();
        if (std::exchange(isParagraphOpen_, false)) html_ += "<br>";
        SetQuoteLevel(format.intProperty(QTextFormat::BlockQuoteLevel));
        if (const QTextList* list = block.textList()) {
            Align("left");
            OpenList(*list, block);
            html_ += ListItemTag(block);
            WriteRuns(block);
            fonts_.Unwind();
            html_ += "</li>\r\n";
            return;
        }
        CloseLists();
        const bool hasRule = format.hasProperty(QTextFormat::BlockTrailingHorizontalRulerWidth);
        if (!hasRule && !IsRightToLeft(block)) Align(AlignmentOf(block));
        if (!hasRule && (format.topMargin() > 0 || IsRightToLeft(block) || IsLongPreformatted(block)))
            return WriteEnclosedBlock(block);
        WriteRuns(block);
        if (hasRule) html_ += "<hr>";
        isParagraphOpen_ = !hasRule;
    }

    // A paragraph with a gap above it, with its own direction or with a line to be kept whole needs an
    // element.
    void WriteEnclosedBlock(const QTextBlock& block) {
        fonts_.Unwind();
        html_ += "<div";
        if (IsRightToLeft(block)) {
            html_ += " dir=rtl";
            if (const std::string_view alignment = AlignmentOf(block); alignment != InheritedBy(block))
                html_.append(" align=").append(alignment);
        }
        std::string style;
        if (const int gap = qRound(block.blockFormat().topMargin()); gap > 0)
            style += "margin-top: " + std::to_string(gap) + "px;";
        if (IsLongPreformatted(block)) style += "white-space: pre-wrap;";
        if (!style.empty()) html_ += " style=\"" + style + "\"";
        html_ += '>';
        WriteRuns(block);
        fonts_.Unwind();
        html_ += block.length() == 1 ? "<br></div>\r\n" : "</div>\r\n";
    }

    void Align(std::string_view alignment) {
        if (alignment == alignment_) return;
        const bool hadTags = fonts_.Unwind();
        if (hasAlignmentBlock_) html_ += "</div>";
        if (hadTags || hasAlignmentBlock_) html_ += "\r\n";
        html_.append("<div align=").append(alignment).append(">\r\n");
        alignment_ = alignment;
        hasAlignmentBlock_ = true;
    }

    void OpenList(const QTextList& list, const QTextBlock& block) {
        fonts_.Unwind();
        while (!lists_.empty() && lists_.back().list != &list &&
               lists_.back().list->format().indent() >= list.format().indent())
            CloseList();
        if (!lists_.empty() && lists_.back().list == &list) return;
        // An inner list without an item above it is indented as the editor shows it.
        const int outer = lists_.empty() ? 0 : lists_.back().list->format().indent();
        for (int level = outer + 1; level < list.format().indent(); ++level) {
            html_.append(TagsOf(list).start).append(DirectionOf(block)) += '>';
            lists_.push_back({&list, IsRightToLeft(block)});
        }
        html_.append(TagsOf(list).start).append(DirectionOf(block));
        lists_.push_back({&list, IsRightToLeft(block)});
        const int number = ListNumberOf(list, block);
        if (number != 1 && TagsOf(list).end == "</ol>") html_ += NumberAttribute("start", number);
        html_ += '>';
    }

    std::string_view InheritedBy(const QTextBlock& block) const {
        return hasAlignmentBlock_ ? alignment_ : IsRightToLeft(block) ? "right" : "left";
    }

    // Returns an attribute if the direction is not that of the list around.
    std::string DirectionOf(const QTextBlock& block) const {
        const bool isRightToLeft = IsRightToLeft(block);
        if (isRightToLeft == (!lists_.empty() && lists_.back().isRightToLeft)) return {};
        return isRightToLeft ? " dir=rtl" : " dir=ltr";
    }

    std::string ListItemTag(const QTextBlock& block) const {
        std::string style;
        const std::string_view alignment = AlignmentOf(block);
        if (alignment != InheritedBy(block)) style.append("text-align: ").append(alignment).append(";");
        if (block.blockFormat().pageBreakPolicy() & QTextFormat::PageBreak_AlwaysBefore)
            style += "page-break-before: always;";
        return "<li" + DirectionOf(block) + (style.empty() ? ">" : " style=\"" + style + "\">");
    }

    void CloseList() {
        html_ += TagsOf(*lists_.back().list).end;
        lists_.pop_back();
    }

    void CloseLists() {
        while (!lists_.empty()) CloseList();
    }

    void WriteRuns(const QTextBlock& block) {
        afterSpace_ = true; // HTML would drop a space at the start of a line.
        for (auto item = block.begin(); !item.atEnd(); ++item) {
            const QTextCharFormat format = item.fragment().charFormat();
            QString text = item.fragment().text();
            // The separator of a signature needs its space.
            if (block.length() == 4 && text == "-- ") text.back() = QChar::Nbsp;
            for (const QString& name : format.anchorNames())
                html_ += "<a name=\"" + Escaped(name) + "\"></a>";
            TSmalFontInfo font = FontOf(format);
            if (font.background == background_) font.background = QColor();

            QString href = format.isAnchor() ? format.anchorHref() : QString();
            if (!href.isEmpty() && page_.linkAddress)
                href = page_.linkAddress(document_, item.fragment().position());
            const bool isLink = !href.isEmpty() && !IsScriptAddress(href.toStdString());
            const LinkTags inside = isLink && !format.isImageFormat() ? TagsInsideLink(font) : LinkTags();
            if (isLink) {
                fonts_.Unwind();
                const std::string style = format.isImageFormat() ? "" : fonts_.LinkDeclarations(font);
                html_ += "<a href=\"" + EscapedLink(href, page_) +
                         (style.empty() ? "\">" : "\" style=\"" + style + "\">") + inside.start;
            } else if (!format.isImageFormat() && text != " " && text != QChar(QChar::LineSeparator)) {
                fonts_.ChangeTo(font);
            }
            if (format.isImageFormat())
                for (qsizetype i = 0; i < text.size(); ++i) WriteImage(format.toImageFormat());
            else
                WriteText(text);
            if (isLink) html_ += inside.end + "</a>";
        }
    }

    TSmalFontInfo FontOf(const QTextCharFormat& format) const {
        const QFont font = format.font().resolve(document_.defaultFont());
        const QColor color = ColorOf(format.foreground());
        constexpr qreal kPointsPerPixel = 0.75;
        return {.face = font.families().value(0, font.family()),
                .size = qRound(font.pixelSize() > 0 ? font.pixelSize() * kPointsPerPixel : font.pointSizeF()),
                .color = color.isValid() ? color : QColor(Qt::black),
                .background = ColorOf(format.background()),
                .isBold = font.bold(),
                .isItalic = font.italic(),
                .isUnderlined = font.underline(),
                .isStruckOut = font.strikeOut(),
                .isSubscript = format.verticalAlignment() == QTextCharFormat::AlignSubScript,
                .isSuperscript = format.verticalAlignment() == QTextCharFormat::AlignSuperScript};
    }

    void WriteWord(const QString& word) {
        html_ += page_.isTemplate ? ReplaceAll(Escaped(word), "&quot;", "\"") : Escaped(word);
    }

    void WriteText(const QString& text) {
        QString word;
        for (const QChar c : text) {
            if (c == QChar::ObjectReplacementCharacter) continue;
            const bool isSpace = c == ' ' || c.isNull();
            if (!isSpace && c != '\t' && c != QChar::Nbsp && c != QChar::LineSeparator) {
                word += c;
                afterSpace_ = false;
                continue;
            }
            WriteWord(std::exchange(word, {}));
            if (c == '\t') {
                WriteTab();
                continue;
            }
            const bool isPlainSpace = isSpace && !afterSpace_;
            html_ += c == QChar::LineSeparator ? "<br>" : isPlainSpace ? " " : "&nbsp;";
            afterSpace_ = isPlainSpace || c == QChar::LineSeparator;
        }
        WriteWord(std::exchange(word, {}));
    }

    // A patch depends on its tabs, and HTML keeps them only where it is told to.
    void WriteTab() {
        constexpr std::string_view kEnd = "</span>";
        if (html_.ends_with("\t</span>"))
            html_.insert(html_.size() - kEnd.size(), 1, '\t');
        else
            html_.append("<span style=\"white-space: pre;\">\t").append(kEnd);
        afterSpace_ = true;
    }

    void WriteImage(const QTextImageFormat& image) {
        const QString address =
            ImageAddress(page_, image.name(), QSizeF(image.width(), image.height()).toSize());
        if (address.isEmpty()) return;
        html_ += "<img src=\"" + EscapedLink(address, page_) + '"';
        if (image.width() > 0) html_ += NumberAttribute("width", image.width());
        if (image.height() > 0) html_ += NumberAttribute("height", image.height());
        if (const auto* frame = qobject_cast<QTextFrame*>(document_.objectForFormat(image))) {
            if (frame->frameFormat().position() == QTextFrameFormat::FloatLeft) html_ += " align=left";
            if (frame->frameFormat().position() == QTextFrameFormat::FloatRight) html_ += " align=right";
        }
        if (const QString alt = image.stringProperty(QTextFormat::ImageAltText); !alt.isEmpty())
            html_ += " alt=\"" + Escaped(alt) + '"';
        html_ += '>';
        afterSpace_ = false;
    }

    void WriteTable(const QTextTable& table) {
        if (std::exchange(isParagraphOpen_, false)) html_ += "<br>";
        CloseLists();
        const QTextTableFormat format = table.format();
        SetQuoteLevel(format.intProperty(QTextFormat::BlockQuoteLevel));
        Align("left");
        fonts_.Unwind();
        const int border = qRound(format.border());
        const QColor borderColor = ColorOf(format.borderBrush()), color = ColorOf(format.background());
        html_ += "<table" + WidthAttribute(format.width(), page_);
        if (format.alignment() & Qt::AlignHCenter) html_ += " align=center";
        if (border > 0) html_ += border == 1 ? " border" : NumberAttribute("border", border);
        if (borderColor.isValid()) html_ += " bordercolor=" + HexOf(borderColor);
        if (color.isValid()) html_ += " bgcolor=" + HexOf(color);
        // Browsers have a padding of 1 and a spacing of 2.
        if (format.hasProperty(QTextFormat::TableCellPadding) && format.cellPadding() != 1)
            html_ += NumberAttribute("cellpadding", format.cellPadding());
        if (format.cellSpacing() != 2) html_ += NumberAttribute("cellspacing", format.cellSpacing());
        // Without a document type, a table does not take the page's size.
        if (page_.writesBaseFont)
            html_ += " style=\"font-size: " + std::to_string(page_.baseFontSize) + "pt;\"";
        html_ += ">\r\n";

        QList<QTextLength> unwrittenWidths = format.columnWidthConstraints();
        unwrittenWidths.resize(table.columns());
        for (int row = 0; row < table.rows(); ++row) {
            html_ += "<tr>\r\n";
            for (int column = 0; column < table.columns(); ++column) {
                const QTextTableCell cell = table.cellAt(row, column);
                if (cell.row() != row || cell.column() != column) continue;
                WriteCell(
                    cell, format,
                    cell.columnSpan() == 1 ? std::exchange(unwrittenWidths[column], {}) : QTextLength());
            }
            html_ += "</tr>\r\n";
        }
        html_ += "</table>\r\n";
    }

    void WriteCell(const QTextTableCell& cell, const QTextTableFormat& table, const QTextLength& width) {
        const QTextTableCellFormat format = cell.format().toTableCellFormat();
        const QColor color = ColorOf(format.background()), tableColor = ColorOf(table.background());
        html_ += "<td";
        if (cell.columnSpan() != 1) html_ += NumberAttribute("colspan", cell.columnSpan());
        if (cell.rowSpan() != 1) html_ += NumberAttribute("rowspan", cell.rowSpan());
        html_ += WidthAttribute(width, page_);
        WriteCellBorders(format, table);
        if (color.isValid() && color != tableColor) html_ += " bgcolor= " + HexOf(color);
        html_ += ">\r\n";
        const std::size_t start = html_.size();
        const QColor background = color.isValid() ? color : tableColor.isValid() ? tableColor : background_;
        ContentWriter(html_, document_, page_, background).Write(cell.begin());
        html_ += html_.size() == start ? "<br></td>\r\n" : "</td>\r\n";
    }

    void WriteCellBorders(const QTextTableCellFormat& cell, const QTextTableFormat& table) {
        struct Side {
            std::string_view name;
            int width;
            QColor color;
        };
        const Side sides[] = {
            {"-top", qRound(cell.topBorder()), ColorOf(cell.topBorderBrush())},
            {"-right", qRound(cell.rightBorder()), ColorOf(cell.rightBorderBrush())},
            {"-bottom", qRound(cell.bottomBorder()), ColorOf(cell.bottomBorderBrush())},
            {"-left", qRound(cell.leftBorder()), ColorOf(cell.leftBorderBrush())},
        };
        const bool areEqual = std::ranges::all_of(sides, [&](const Side& side) {
            return side.width == sides[0].width && side.color == sides[0].color;
        });
        if (areEqual && cell.hasProperty(QTextFormat::TableCellLeftBorder) &&
            sides[0].width != table.border())
            html_ += NumberAttribute("border", sides[0].width);
        std::string style;
        for (const Side& side : std::span(sides).first(areEqual ? 1 : std::size(sides))) {
            if (side.width <= 0 || !side.color.isValid()) continue;
            style.append(style.empty() ? "border" : " border").append(areEqual ? "" : side.name);
            style += ": " + std::to_string(side.width) + "px solid " + HexOf(side.color) + ';';
        }
        if (!style.empty()) html_ += " style=\"" + style + '"';
    }

    std::string& html_;
    const QTextDocument& document_;
    const RichTextPage& page_;
    const QColor background_;
    FontStack fonts_;
    std::vector<OpenedList> lists_;
    std::string_view alignment_ = "left";
    int quoteLevel_ = 0;
    bool hasAlignmentBlock_ = false;
    bool isParagraphOpen_ = false; // The last paragraph still needs its "<br>" if anything follows.
    bool afterSpace_ = true;
};

std::string BodyTag(const RichTextPage& page, const QColor& color) {
    const bool hasColor = color.rgb() != page.defaultColor.rgb();
    const QString image = ImageAddress(page, page.backgroundImage);
    const std::string font = page.writesBaseFont ? FaceAndSize(BaseFontOf(page), {}) : "";
    if (image.isEmpty())
        return "<body" + (hasColor ? " bgcolor = " + HexOf(color) : "") +
               (font.empty() ? ">" : " style=\"" + font + "\">");
    if (page.isTemplate)
        return "<body background=\"" + Escaped(image) + '"' + (hasColor ? " bgcolor=" + HexOf(color) : "") +
               (page.isBackgroundTiled
                    ? ">"
                    : " style=\"background-position: center center; background-repeat: no-repeat;\">");
    const QByteArray address = QUrl::toPercentEncoding(image, "!#$%&+,/:;=?@[]");
    return "<body style=\"" + font + (hasColor ? " background-color: " + HexOf(color) + "; " : "") +
           "background-image: url(" + EscapeMarkup(address.toStdString()) +
           "); background-position: center center; background-attachment: fixed; " +
           (page.isBackgroundTiled ? "" : "background-repeat: no-repeat;") + "\">";
}

std::string ReferToMissingCharacters(std::string html, const Charset* charset) {
    std::ranges::replace(html, '\0', ' ');
    if (!charset || charset->CanEncode(html)) return html;
    std::string encodable;
    for (std::string_view rest = html; !rest.empty();) {
        const std::string_view before = rest;
        const bool isAscii = TakeCharacter(rest) < 0x80;
        const std::string_view character = before.substr(0, before.size() - rest.size());
        encodable +=
            isAscii || charset->CanEncode(character) ? std::string(character) : EncodeEntities(character);
    }
    return encodable;
}

}

int ListNumberOf(const QTextList& list, const QTextBlock& item) {
    const QVariant start = list.format().property(kListStartProperty);
    return list.itemNumber(item) + (start.isValid() ? start.toInt() : 1);
}

std::string RichViewToHtml(const QTextDocument& document, const RichTextPage& page) {
    std::string html = "<html><head>";
    if (!page.title.isEmpty()) html += "<title>" + Escaped(page.title) + "</title>";
    html += "\r\n";
    if (!page.charset.empty())
        html += "<META http-equiv=Content-Type content=\"text/html; charset=" + EscapeMarkup(page.charset) +
                "\">\r\n";
    const QColor own =
        page.color.isValid() ? page.color : ColorOf(document.rootFrame()->frameFormat().background());
    const QColor color = own.isValid() ? own : page.defaultColor;
    html += "</head>\r\n" + BodyTag(page, color) + "\r\n";
    // Webmail and phones drop the colour of the body, which leaves white text on a white page. A light page
    // needs no copy, which would also put its colour behind each quoted word of an answer.
    constexpr int kDarkestLightPage = 200; // as a grey
    const bool needsPage =
        qGray(color.rgb()) <= kDarkestLightPage && page.backgroundImage.isEmpty() && !page.isTemplate;
    if (needsPage) html += "<div style=\"background-color: " + HexOf(color) + ";\">\r\n";
    ContentWriter(html, document, page, color).Write(document.rootFrame()->begin());
    html += needsPage ? "</div>\r\n</body></html>\r\n" : "</body></html>\r\n";
    return ReferToMissingCharacters(std::move(html),
                                    page.charset.empty() ? nullptr : FindCharset(page.charset));
}

}
