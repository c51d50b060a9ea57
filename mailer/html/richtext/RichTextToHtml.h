#pragma once

#include <QColor>
#include <QString>
#include <functional>
#include <string>

class QTextDocument;

namespace mailer::html {

struct RichTextPage {
    QString title;
    std::string charset; // Named in a META element unless it is empty.

    // The page colour is the background of the document's root frame. This one needs no attribute.
    QColor defaultColor = Qt::white;
    QString backgroundImage; // A resource name, like those of the pictures in the text.
    bool isBackgroundTiled = true;

    // Text in this font needs no markup.
    QString baseFontFace = "ms sans serif";
    int baseFontSize = 8; // in points

    // Returns the address to write for a picture ("cid:..."), or an empty text to leave it out. Without this
    // function the resource name is written.
    std::function<QString(const QString& resourceName)> imageAddress;
};

// Writes the editor's document as the HTML of outgoing mail. Every tag is closed, all texts and values are
// escaped, and script addresses are dropped. The result is UTF-8 and can be encoded in `page.charset`: the
// characters that it lacks are written as references.
std::string RichViewToHtml(const QTextDocument& document, const RichTextPage& page);

}
