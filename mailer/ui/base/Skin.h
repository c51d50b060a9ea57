#pragma once

#include <QImage>
#include <QString>
#include <QStringList>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

class QXmlStreamReader;

namespace mailer {

// Reads skins: XML files that cut named glyphs out of picture strips. A later skin overrides earlier ones.
// Glyph ids ignore letter case. Pictures that cannot be loaded and glyphs outside their picture are skipped.
class TXMLGlyphParser {
public:
    struct Animation {
        QStringList frames; // glyph ids
        QSize size;
        int firstFrameTime = 0; // ms
    };

    TXMLGlyphParser();

    // Pictures are looked for in the given folders. Returns false if the file cannot be read or is not
    // well-formed; what came before the error is kept.
    bool Load(const QString& file, const QStringList& pictureFolders);

    bool HasGlyph(const QString& id) const { return glyphs_.contains(id.toUpper()); }
    QStringList GlyphIds() const;
    // Returns the variant of exactly that size, or else the first one. Null for an unknown glyph.
    QImage FindVariant(const QString& id, QSize size) const;
    const Animation* FindAnimation(const QString& id) const;
    // Returns the named size, such as "MenuIcons", if a skin declares it.
    std::optional<QSize> DeclaredSize(const QString& id) const;

private:
    using Bitmap = std::shared_ptr<QImage>; // shared, so that redefining it changes the glyphs cut from it
    struct Variant {
        Bitmap bitmap;
        QRect rect;
    };
    struct Definition {
        QString id;
        std::vector<Variant> variants;
    };
    class Element;
    struct Grid;

    QSize SizeOf(const Element& element, const char* sizeAttribute, QSize fallback) const;
    Bitmap FindBitmap(const QString& id) const;
    QImage LoadPicture(const QString& name) const;
    void ReadAnimation(const Element& element, QXmlStreamReader& reader);
    void ReadBitmap(const Element& element);
    void ReadGlyphElement(const Element& element, Grid& grid);
    void ReadGridGlyph(const Element& element, Grid& grid);
    void Register(const QString& id, const Bitmap& bitmap, const QRect& rect);

    QStringList pictureFolders_;
    std::map<QString, QSize> sizes_, declaredSizes_;
    std::map<QString, Bitmap> bitmaps_;
    std::map<QString, Definition> glyphs_; // by upper-cased id
    std::map<QString, Animation> animations_;
};

}
