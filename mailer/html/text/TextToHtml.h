#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "html/parser/Colors.h"

// Turns plain text into the HTML that the viewer shows. The result uses the QUOTES element, so it is meant
// for this program's renderer and not for sending. All text is UTF-8.
namespace mailer::html {

struct TextLook {
    std::string face = "Courier New";
    int size = 9; // in points
    Color color = kBlack;
    bool isBold = false, isItalic = false, isUnderlined = false;
};

// The part of the viewer settings that the conversion uses, with their defaults.
struct PlainTextLook {
    static constexpr Color kMaroon = MakeColor(128, 0, 0);

    TextLook normal;
    Color background = kWhite;
    TextLook oddQuoteText{.color = kMaroon, .isBold = true};
    TextLook oddQuoteBlock{.color = kMaroon, .isBold = true, .isItalic = true};
    TextLook link{.color = MakeColor(0, 0, 255), .isUnderlined = true};
    TextLook header{.color = MakeColor(0, 0, 128)};
    TextLook fixed;
    TextLook signature{.face = "Arial", .size = 8, .color = MakeColor(192, 192, 192), .isItalic = true};
    TextLook evenQuoteText = oddQuoteText;
    TextLook evenQuoteBlock = oddQuoteBlock;
};

enum class PlainTextForm {
    Body,
    HeaderAndBody, // The lines up to the first empty one are a message header.
    Source,        // The whole text is shown like a header.
    Printout,      // Like Body, and lines of alternating "-" and "=" become rules.
    Lines,         // Only lines and links, for an element of another document. See kGuardedStyle.
};

// A STYLE that begins with this keeps the rules of the document from hiding or moving its element.
inline constexpr std::string_view kGuardedStyle =
    "all:initial!important; visibility:visible!important; font:13px sans-serif!important; "
    "width:auto!important; height:auto!important; margin:0!important; padding:0!important; "
    "float:none!important; white-space:normal!important; ";

// Returns true for a line of at least ten alternating "-" and "=".
bool IsRuleLine(std::string_view line);

// Returns the start of a document, from "<HTML>" to "<BODY>".
std::string WriteViewerStyleSheet(const PlainTextLook& look);

// Returns a whole document with links, coloured quotes and the signature set apart.
std::string PlainTextToHtml(std::string_view text, const PlainTextLook& look,
                            PlainTextForm form = PlainTextForm::Body);

}
