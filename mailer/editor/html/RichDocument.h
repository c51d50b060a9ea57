#pragma once

#include <QColor>
#include <QTextBlock>
#include <QTextDocument>
#include <functional>
#include <limits>
#include <map>
#include <vector>

#include "editor/html/Pictures.h"

class QTextTable;

namespace mailer::editor {

// How far each level of quotation is indented, in pixels.
inline constexpr int kQuoteIndent = 12;

// The level of a quotation is a property of each paragraph and table, and starts again at 0 in a cell.
int QuoteLevelOf(const QTextFormat& format);
void SetQuoteLevel(QTextBlockFormat& format, int level);
// Includes the levels of the tables around the paragraph.
int TotalQuoteLevel(const QTextBlock& block);
// Returns the tables that contain a position, the innermost first.
std::vector<QTextTable*> TablesAround(const QTextDocument& document, int position);
// Returns what is painted behind a paragraph: the background of a cell or table around it, or else the
// page's.
QBrush BackgroundAt(const QTextBlock& block, const QBrush& page);

// Removes the characters that a QTextDocument uses for its own structure, and other noncharacters.
QString WithoutReservedCharacters(QString text);

struct PageBackground {
    QColor color; // Invalid for the profile's.
    QString picture = {};
    bool isTiled = true;
};

// The text of the rich-text editor with its pictures. Qt opens any file that a picture's name refers to, so
// names are made up here and the document never holds a source.
class RichDocument final : public QTextDocument {
public:
    using QTextDocument::QTextDocument;

    PageBackground background;
    bool namesQuotedLinks = false; // in GetAlternativeText

    // Returns the name for a QTextImageFormat. Equal pictures get the same name in every document.
    QString AddPicture(Picture picture);
    const Picture* FindPicture(const QString& name) const;
    // Includes pictures that were deleted, because undoing brings them back.
    const std::map<QString, Picture>& Pictures() const { return pictures_; }
    // Returns those that the text or the background shows now.
    std::vector<const Picture*> UsedPictures() const;
    void clear() override;

    // Returns the text before a position, with CR LF between lines, ">" before quoted lines, markers before
    // list items and tabs between the cells of a row.
    QString GetText(int end = std::numeric_limits<int>::max()) const;
    // The same with lines of at most `width`, but preformatted ones stay whole.
    QString GetWrappedText(std::size_t width, int end = std::numeric_limits<int>::max()) const {
        return GetWrappedText(width, end, false);
    }
    // The same for readers without HTML: it also names where links lead, and has an empty line for a gap
    // between paragraphs. The author of a quotation has its links, but who gets a forward does not.
    QString GetAlternativeText(std::size_t width, int end = std::numeric_limits<int>::max()) const {
        return GetWrappedText(width, end, true);
    }
    // Returns the position before which GetText has this length.
    int PositionOfOffset(qsizetype offset) const;

    struct Export {
        QString title = {};
        bool omitsDefaultFont = false; // The page names it once, except in a template.
        bool isTemplate = false;       // see html::RichTextPage
        QColor pageColor = {};         // of a page for which the user has chosen none
        QColor quoteColor = Qt::darkGray;
        int quoteWidth = 2;
        // Returns the address to write, or an empty text to leave the picture out. The size is the one
        // shown; it is empty for the background.
        std::function<std::string(const Picture&, QSize)> addressOf;
    };
    // Returns a whole page in UTF-8.
    std::string ToHtml(const Export& options) const;

protected:
    QVariant loadResource(int type, const QUrl& name) override;

private:
    QString GetWrappedText(std::size_t width, int end, bool isAlternative) const;
    // Puts the mark at the end of each preformatted line.
    QString GetMarkedText(int end, const QString& mark, bool isAlternative = false) const;

    std::map<QString, Picture> pictures_;
    qint64 decodedPixels_ = 0;
};

}
