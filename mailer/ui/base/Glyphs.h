#pragma once

#include <QIcon>
#include <QStringList>
#include <filesystem>
#include <optional>
#include <vector>

#include "ui/definitions/Layout.h"

// The program's glyphs. They all come from one icon theme, Breeze, so that they match on every desktop and at
// every scale, and they take their colour from the palette whenever they are painted. The user's skin may
// replace any of them. Main thread only.
//
// A glyph has the theme's name with "_" for "-": `image [mail_reply_sender]`. A table maps the older names
// ("ParkLst") to those.
namespace mailer {

// In lists colour carries meaning, so a glyph there is grey unless it marks unread or flagged mail.
enum class GlyphTone { Plain, Grey, Accent, Warm };

// Returns a null icon for an unknown name.
QIcon Glyph(std::string_view name, GlyphTone tone = GlyphTone::Plain);
// Returns the glyph with the id that a UI definition carries.
QIcon Glyph(NameId image, const TIdentCache& names);

// Returns the glyph with its lowest quarter filled with the colour, or framed if the colour is invalid.
QIcon GlyphWithColorBar(const QIcon& glyph, const QColor& color);

struct GlyphOverlay {
    QIcon glyph;
    std::optional<Qt::Corner> corner; // Without one, the overlay has the full size.
};
// Returns the glyph with smaller ones in its corners.
QIcon GlyphWithOverlays(const QIcon& glyph, std::vector<GlyphOverlay> overlays, double opacity = 1);

// Returns the sorted names of all glyphs that the user can choose from.
QStringList GlyphNames();

// Lays a skin file over the glyphs. Its pictures are looked for beside it. Returns false if it is unreadable.
bool LoadSkin(const std::filesystem::path& file);
// Loads "joxskin.xml" from the data folder, the program's folder or their "BMPS" folders, if there is one.
void LoadUserSkin(const std::filesystem::path& dataFolder);
class TXMLGlyphParser;
const TXMLGlyphParser& GetSkinParser();

// Makes the icons that Qt itself takes from the theme, such as those of file types and dialog buttons, match
// the glyphs and follow the application's colours. Call it once, after the application is created.
void FollowApplicationColors();

}
