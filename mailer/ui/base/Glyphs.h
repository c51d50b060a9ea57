#pragma once

#include <QIcon>
#include <QStringList>

#include "ui/definitions/Layout.h"

// The program's pictures are those of the desktop's icon theme. A glyph is named as the theme names it, with
// "_" for "-": `image [mail_reply_sender]`. Names that are older than that ("ParkLst") have a table.
namespace mailer {

QIcon Glyph(std::string_view name);
// By the id that a definition carries; an empty icon for none.
QIcon Glyph(NameId image, const TIdentCache& names);

// Every name that a person can choose from, without duplicates, sorted.
QStringList GlyphNames();

// Takes the glyphs that suit the application's colours, now and whenever those change. Breeze stands in for
// what the desktop's own theme lacks. Call it once, after the application is made.
void FollowApplicationColors();

}
