#pragma once

#include <QColor>
#include <QSize>
#include <QString>
#include <QTextFormat>
#include <functional>
#include <string>

class QTextBlock;
class QTextDocument;
class QTextList;

namespace mailer::html {

// The property of a list's format that holds its first number, if that is not 1.
inline constexpr int kListStartProperty = QTextFormat::UserProperty + 1;
int ListNumberOf(const QTextList& list, const QTextBlock& item);

// Set for a paragraph that is a line of a preformatted text, such as a patch, which no plain text may break.
inline constexpr int kPreformattedProperty = QTextFormat::UserProperty + 2;

struct RichTextPage {
    QString title;
    std::string charset; // Named in a META element unless it is empty.

    QColor color;                    // If it is invalid, the background of the document's root frame is used.
    QColor defaultColor = Qt::white; // This one needs no attribute.
    QString backgroundImage;         // A resource name, like those of the pictures in the text.
    bool isBackgroundTiled = true;
    // A template names its background picture in an attribute, where its pictures are looked for, and keeps
    // the quotation marks around the parameters of macros.
    bool isTemplate = false;

    // The line beside quotations.
    QColor quoteColor = Qt::darkGray;
    int quoteWidth = 2;

    // Text in this font needs no markup. Every other font is named, and all are if it is not set.
    QString baseFontFace;
    int baseFontSize = 0; // in points
    // Names this font in the page, so that every reader shows it. Otherwise readers use their own.
    bool writesBaseFont = false;

    // Returns the address to write for a picture ("cid:..."), or an empty text to leave it out. Without this
    // function the resource name is written. The size is the one shown, and empty for the background.
    std::function<QString(const QString& resourceName, QSize size)> imageAddress;
    // Returns the target of the link at a position. Without this function the anchor's own is written.
    std::function<QString(const QTextDocument&, int position)> linkAddress;
};

// Writes the editor's document as the HTML of outgoing mail. Every tag is closed, all texts and values are
// escaped, and script addresses are dropped. The result is UTF-8 and can be encoded in `page.charset`: the
// characters that it lacks are written as references. QTextFormat::BlockQuoteLevel of a paragraph or table
// becomes BLOCKQUOTE elements.
std::string RichViewToHtml(const QTextDocument& document, const RichTextPage& page);

}
