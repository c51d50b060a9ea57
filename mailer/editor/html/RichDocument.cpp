#include "editor/html/RichDocument.h"

#include <QCryptographicHash>
#include <QPainter>
#include <QPixmap>
#include <QTextList>
#include <QTextTable>
#include <QUrl>
#include <algorithm>
#include <iterator>
#include <set>

#include "core/Ascii.h"
#include "editor/html/Links.h"
#include "html/richtext/RichTextToHtml.h"
#include "message/text/Wrapping.h"
#include "ui/base/Glyphs.h"

namespace mailer::editor {

namespace {

constexpr int kMaxIndentedLevels = 20;
constexpr QSize kLargestShown(2048, 2048);
constexpr qint64 kPixelBudget = 64'000'000;
constexpr char16_t kFrameStart = 0xFDD0, kFrameEnd = 0xFDD1, kLastNoncharacter = 0xFDEF;

QPixmap MakePlaceholder(const Picture* picture) {
    constexpr int kGlyph = 24;
    const bool isRemote = picture && picture->IsRemote(); // The recipient will see it.
    const QSize size = picture ? picture->size : QSize();
    QPixmap pixmap(
        isRemote ? QSize(2 * kGlyph, kGlyph)
                 : size.scaled(256, 256, Qt::KeepAspectRatio).boundedTo(size).expandedTo({kGlyph, kGlyph}));
    pixmap.fill(QColor(0xE8, 0xE8, 0xE8));
    if (isRemote) return pixmap;
    QPainter painter(&pixmap);
    Glyph("image_missing").paint(&painter, QRect(0, 0, kGlyph, kGlyph));
    return pixmap;
}

// True for an empty cell, and for the empty paragraphs that Qt keeps around a table.
bool IsFiller(const QTextBlock& block) {
    const QTextDocument& document = *block.document();
    const QChar end = document.characterAt(block.position());
    return block.length() == 1 && (end == kFrameStart || end == kFrameEnd ||
                                   document.characterAt(block.position() - 1) == kFrameEnd);
}

// Returns the text of a run up to a position, without its pictures.
QString WordsOf(const QTextFragment& run, int end = std::numeric_limits<int>::max()) {
    return run.text().left(end - run.position()).remove(QChar::ObjectReplacementCharacter);
}

QString ListMarker(const QTextBlock& block) {
    const QTextList* list = block.textList();
    if (!list) return {};
    const QString indent(2 * std::max(list->format().indent() - 1, 0), u' ');
    if (list->format().style() >= QTextListFormat::ListSquare) return indent + "- ";
    if (list->format().style() != QTextListFormat::ListDecimal) return indent + list->itemText(block) + u' ';
    return indent + QString::number(html::ListNumberOf(*list, block)) + ". ";
}

bool NamesLinks(const QTextBlock& block) {
    return TotalQuoteLevel(block) == 0 ||
           static_cast<const RichDocument*>(block.document())->namesQuotedLinks;
}

// Returns the link of the next words after a paragraph. It is empty if links are not named there.
QString LinkAfter(QTextBlock block) {
    for (block = block.next(); block.isValid(); block = block.next())
        for (auto item = block.begin(); !item.atEnd(); ++item)
            if (!WordsOf(item.fragment()).trimmed().isEmpty())
                return NamesLinks(block) ? item.fragment().charFormat().anchorHref() : QString();
    return {};
}

// Returns the text of a paragraph up to a position. If links are to be named, their addresses follow them.
QString TextUpTo(const QTextBlock& block, int end, bool namesLinks) {
    const auto startsNumber = [](QChar c) { return c.isDigit() || c == u'-' || c == u'−'; };
    QString text, linked;
    bool isRaised = false;
    for (auto item = block.begin(); !item.atEnd() && item.fragment().position() < end;) {
        const QTextFragment run = item.fragment();
        const QTextCharFormat format = run.charFormat();
        const QString words = WordsOf(run, end);
        const bool wasRaised = isRaised;
        isRaised = format.verticalAlignment() == QTextCharFormat::AlignSuperScript;
        // Without its format, "10⁶" would be 106.
        if (isRaised && !wasRaised && !text.isEmpty() && text.back().isDigit() && !words.isEmpty() &&
            startsNumber(words[0]))
            text += u'^';
        text += words;
        ++item;

        const QString link = namesLinks ? format.anchorHref() : QString();
        if (link.isEmpty() || run.position() + run.length() > end) continue; // The address is after `end`.
        linked += words;
        // A link may have several formats and lines.
        if (link == (item.atEnd() ? LinkAfter(block) : item.fragment().charFormat().anchorHref())) continue;
        const QString address = AddressToAdd(linked, LinkTargetOf(*block.document(), run.position()));
        qsizetype place = text.size();
        while (place > 0 && text[place - 1].isSpace()) --place;
        if (!address.isEmpty()) text.insert(place, " <" + address + '>');
        linked.clear();
    }
    return text;
}

// The table cell that holds a paragraph. Outside of tables, `table` is null.
struct CellPlace {
    const QTextTable* table = nullptr;
    int row = 0, column = 0, rowStart = 0;
};

CellPlace CellAround(const QTextBlock& block) {
    const std::vector<QTextTable*> tables = TablesAround(*block.document(), block.position());
    if (tables.empty()) return {};
    const QTextTable& table = *tables.front();
    const QTextTableCell cell = table.cellAt(block.position());
    int first = 0; // Cells from the rows above may reach into this one.
    while (first < cell.column() && table.cellAt(cell.row(), first).row() != cell.row()) ++first;
    return {&table, cell.row(), cell.column(), table.cellAt(cell.row(), first).firstPosition()};
}

}

int QuoteLevelOf(const QTextFormat& format) { return format.intProperty(QTextFormat::BlockQuoteLevel); }

void SetQuoteLevel(QTextBlockFormat& format, int level) {
    format.setProperty(QTextFormat::BlockQuoteLevel, level);
    format.setLeftMargin(kQuoteIndent * std::min(level, kMaxIndentedLevels));
}

std::vector<QTextTable*> TablesAround(const QTextDocument& document, int position) {
    std::vector<QTextTable*> tables;
    for (QTextFrame* frame = document.frameAt(position); frame; frame = frame->parentFrame())
        if (auto* table = qobject_cast<QTextTable*>(frame)) tables.push_back(table);
    return tables;
}

QBrush BackgroundAt(const QTextBlock& block, const QBrush& page) {
    for (const QTextTable* table : TablesAround(*block.document(), block.position()))
        for (const QBrush& brush :
             {table->cellAt(block.position()).format().background(), table->format().background()})
            if (brush.style() != Qt::NoBrush) return brush;
    return page;
}

int TotalQuoteLevel(const QTextBlock& block) {
    int level = QuoteLevelOf(block.blockFormat());
    for (const QTextTable* table : TablesAround(*block.document(), block.position()))
        level += QuoteLevelOf(table->format());
    return level;
}

QString WithoutReservedCharacters(QString text) {
    return text.removeIf([](QChar c) {
        return (c >= kFrameStart && c <= kLastNoncharacter) || c == QChar::ObjectReplacementCharacter ||
               c.isNull();
    });
}

// ---- Pictures

QString RichDocument::AddPicture(Picture picture) {
    const QByteArray identity =
        picture.bytes.isEmpty() ? QByteArray::fromStdString(picture.source) : picture.bytes;
    const QString name =
        "picture:" +
        QString::fromLatin1(QCryptographicHash::hash(identity, QCryptographicHash::Sha256).toHex());
    pictures_.try_emplace(name, std::move(picture));
    return name;
}

const Picture* RichDocument::FindPicture(const QString& name) const {
    const auto found = pictures_.find(name);
    return found == pictures_.end() ? nullptr : &found->second;
}

std::vector<const Picture*> RichDocument::UsedPictures() const {
    std::set<QString> names{background.picture};
    for (QTextBlock block = begin(); !pictures_.empty() && block.isValid(); block = block.next())
        for (auto item = block.begin(); !item.atEnd(); ++item)
            names.insert(item.fragment().charFormat().toImageFormat().name());
    std::vector<const Picture*> used;
    for (const QString& name : names)
        if (const Picture* picture = FindPicture(name)) used.push_back(picture);
    return used;
}

void RichDocument::clear() {
    QTextDocument::clear();
    pictures_.clear();
    background = {};
    decodedPixels_ = 0;
}

// Every request is answered, because Qt looks for a file after an empty answer.
QVariant RichDocument::loadResource(int type, const QUrl& name) {
    const Picture* picture = FindPicture(name.toString());
    const QImage image = picture && decodedPixels_ < kPixelBudget ? picture->Decode(kLargestShown) : QImage();
    decodedPixels_ += qint64(image.width()) * image.height();
    const QVariant pixmap = image.isNull() ? MakePlaceholder(picture) : QPixmap::fromImage(image);
    addResource(type, name, pixmap);
    return pixmap;
}

// ---- Plain text and HTML

QString RichDocument::GetText(int end) const { return GetMarkedText(end, {}); }

QString RichDocument::GetWrappedText(std::size_t width, int end, bool isAlternative) const {
    const QString mark(kFrameStart); // which no text has
    const std::string text = GetMarkedText(end, mark, isAlternative).toStdString();
    std::vector<std::string> lines;
    for (const std::string_view line : SplitTextLines(text)) {
        std::vector<std::string> pieces{ReplaceAll(std::string(line), mark.toStdString(), "")};
        if (pieces[0].size() == line.size()) RewrapLines(pieces, width);
        std::ranges::move(pieces, std::back_inserter(lines));
    }
    if (text.ends_with('\n')) lines.emplace_back(); // The caret may be there.
    return QString::fromStdString(Join(lines, "\r\n"));
}

QString RichDocument::GetMarkedText(int end, const QString& mark, bool isAlternative) const {
    QString text;
    bool isFirst = true;
    CellPlace lastCell;
    int lastPosition = -1;
    for (QTextBlock block = begin(); block.isValid() && block.position() <= end; block = block.next()) {
        if (IsFiller(block)) continue;
        const int level = TotalQuoteLevel(block);
        const QString prefix = level > 0 ? QString(level, u'>') + u' ' : QString();
        QString line = TextUpTo(block, end, isAlternative && NamesLinks(block));

        const CellPlace cell = CellAround(block);
        const bool isNextCell = cell.table && cell.table == lastCell.table && cell.row == lastCell.row &&
                                cell.column != lastCell.column;
        if (isNextCell)
            text += QString(cell.column - lastCell.column, u'\t');
        else
            text += (isFirst ? QString() : "\r\n") + prefix;
        // Only a gap separates the paragraphs of most other programs.
        if (isAlternative && !isFirst && !isNextCell && block.blockFormat().topMargin() > 0 &&
            block.previous().length() > 1)
            text += "\r\n" + prefix;
        // Empty cells at the start of a row count, so that its columns stay below those of other rows.
        if (cell.table && lastPosition < cell.rowStart) text += QString(cell.column, u'\t');
        const QString lineEnd =
            block.blockFormat().hasProperty(html::kPreformattedProperty) ? mark : QString();
        text += ListMarker(block) + line.replace(QChar::LineSeparator, lineEnd + "\r\n" + prefix) + lineEnd;
        isFirst = false;
        lastCell = cell;
        lastPosition = block.position();
    }
    return text.replace(QChar::Nbsp, u' ');
}

int RichDocument::PositionOfOffset(qsizetype offset) const {
    int low = 0, high = characterCount() - 1;
    while (low < high) {
        const int middle = low + (high - low) / 2;
        if (GetText(middle).size() < offset)
            low = middle + 1;
        else
            high = middle;
    }
    return low;
}

std::string RichDocument::ToHtml(const Export& options) const {
    html::RichTextPage page;
    page.title = options.title;
    page.charset = "utf-8";
    page.color = background.color.isValid() ? background.color : options.pageColor;
    page.quoteColor = options.quoteColor;
    page.quoteWidth = options.quoteWidth;
    page.backgroundImage = background.picture;
    page.isBackgroundTiled = background.isTiled;
    page.isTemplate = options.isTemplate;
    if (options.omitsDefaultFont) {
        page.baseFontFace = defaultFont().family();
        page.baseFontSize = defaultFont().pointSize();
        page.writesBaseFont = !options.isTemplate;
    }
    page.imageAddress = [&](const QString& name, QSize shown) {
        const Picture* picture = FindPicture(name);
        return picture ? QString::fromStdString(options.addressOf(*picture, shown)) : QString();
    };
    page.linkAddress = LinkTargetOf;
    return html::RichViewToHtml(*this, page);
}

}
