#pragma once

#include <QTextCursor>
#include <set>
#include <string>
#include <string_view>

#include "editor/html/RichDocument.h"

namespace mailer {
class TMsgContent;
}

namespace mailer::editor {

// Where the pictures of a piece of HTML may come from. By default only those that it holds itself are taken.
struct PictureSources {
    const TMsgContent* message = nullptr; // its parts
    bool onlyByContentId = false;
    // The files and web addresses that the user's own template or document spells out, as they are written
    // there.
    std::set<std::string> ownLinks = {};
    bool keepsRemote = false; // Every web address is kept. Nothing is fetched in any case.
    bool keepsFiles = false;  // See Picture::keepsFile.
};

struct HtmlInsertion {
    PictureSources pictures = {};
    bool takesBackground = false;
    // The HTML was written by the user, and keeps colours and sizes that are hard to read. From others
    // nothing is taken that cannot be seen: whoever signs or encrypts an answer must see all that it quotes.
    bool isOwn = false;
    // The user has seen and selected the HTML. It may be wider than the page, and a picture that is left out
    // leaves its alternative text.
    bool isPasted = false;
    bool isQuote = false;    // No line gets out of the quotation, whatever tags it closes.
    bool keepsMarks = false; // The caller looks for noncharacters of its own in the result.
};

// Inserts HTML (UTF-8) at a cursor of a RichDocument, which has no selection, as one undo step. The HTML is
// read by the program's own engine, never by Qt. The cursor ends after it.
void InsertHtml(QTextCursor& cursor, std::string_view html, const HtmlInsertion& options);

// Inserts a picture of a RichDocument at its fitting size.
void InsertPicture(QTextCursor& cursor, Picture picture);

}
