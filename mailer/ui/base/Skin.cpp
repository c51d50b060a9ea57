/*
 * Reads a skin file into tables of sizes, animations, bitmaps and glyphs, and answers lookups from
 * them. Load walks through the XML once and hands each element to the reader for its section.
 * References are resolved at once, so sizes, bitmaps and aliased glyphs must be known before the
 * elements that name them. Glyphs only share the bitmaps and remember a rectangle; FindVariant
 * cuts the picture out when it is asked for.
 */
#include "ui/base/Skin.h"

#include <QFile>
#include <QFileInfo>
#include <QXmlStreamReader>
#include <algorithm>
#include <filesystem>

#include "core/FileNames.h"
#include "ui/base/Pictures.h"

namespace mailer {
namespace {

constexpr QSize kSmall(16, 16), kLarge(32, 32), kSourceDefault(24, 24);
constexpr int kMaxNumber = 20'000; // keeps all products of attributes within an int
constexpr qint64 kMaxPictureBytes = 64 << 20;

// Pictures in this format have no transparency of their own, so the colour of the first pixel stands for it.
QImage WithoutBackground(const QImage& opaque) {
    if (opaque.isNull()) return opaque;
    // The first conversion drops any alpha and the second sets it to opaque, so that pixels of the
    // same colour compare equal.
    QImage picture = opaque.convertToFormat(QImage::Format_RGB32).convertToFormat(QImage::Format_ARGB32);
    const QRgb background = picture.pixel(0, 0);
    for (int y = 0; y < picture.height(); ++y) {
        auto* line = reinterpret_cast<QRgb*>(picture.scanLine(y));
        // This clears the colour everywhere in the picture, not only around its edge.
        std::replace(line, line + picture.width(), background, QRgb(0));
    }
    return picture;
}

}

// A start element, copied out of the reader so that it outlives the reader's next step:
// ReadAnimation asks for the id after it has read the frames.
class TXMLGlyphParser::Element {
public:
    explicit Element(const QXmlStreamReader& reader)
        : name(reader.name().toString()), attributes_(reader.attributes()) {}

    bool Has(const char* attribute) const { return attributes_.hasAttribute(QLatin1String(attribute)); }
    QString Text(const char* attribute) const {
        return attributes_.value(QLatin1String(attribute)).toString();
    }
    // Returns the fallback for a missing or unreadable number. The limit applies to both, so 99999
    // becomes 20000, and a cell size times a column is at most 400,000,000.
    int Number(const char* attribute, int fallback) const {
        bool isNumber = false;
        const int number = Text(attribute).toInt(&isNumber);
        return std::clamp(isNumber ? number : fallback, -kMaxNumber, kMaxNumber);
    }
    QSize Size(QSize fallback) const {
        return {Number("width", fallback.width()), Number("height", fallback.height())};
    }
    QPoint Offset(QPoint fallback = {}) const {
        return {Number("xofs", fallback.x()), Number("yofs", fallback.y())};
    }

    const QString name;

private:
    const QXmlStreamAttributes attributes_;
};

// The state that the elements of a "glyphs" section pass on to those after them.
struct TXMLGlyphParser::Grid {
    Bitmap source;
    QSize glyph = kSourceDefault, cell = kSourceDefault;
    QPoint offset;
    int column = 0, row = 0;
};

// A skin can use these sizes without declaring them. One that it declares under the same id
// replaces the built-in one in sizes_.
TXMLGlyphParser::TXMLGlyphParser() : sizes_{{"ListIcons", {20, 16}}, {"AddrBook", {20, 20}}} {
    for (const char* id :
         {"MenuIcons", "WorkIcons", "StatusBarIcons", "Folders", "Controls", "TrayIcons", "MenuIconsSource"})
        sizes_[id] = kSmall;
    for (const char* id : {"ToolbarIcons", "Buttons", "BigIcons", "ToolBarIconsSource"}) sizes_[id] = kLarge;
}

// Nothing is cleared first, so a further file adds to what is already loaded. If the XML breaks
// off with an error, the result is false, but the elements read up to there stay.
bool TXMLGlyphParser::Load(const QString& file, const QStringList& pictureFolders) {
    QFile text(file);
    if (!QFileInfo(file).isFile() || !text.open(QIODevice::ReadOnly)) return false; // A pipe would wait.
    pictureFolders_ = pictureFolders;
    const QStringList sections = {"sizes", "animations", "bitmaps", "glyphs"};
    QXmlStreamReader reader(&text);
    QString section;
    Grid grid;
    while (!reader.atEnd()) {
        reader.readNext();
        if (reader.isEndElement() && reader.name() == section) section.clear();
        if (!reader.isStartElement()) continue;
        const Element element(reader);
        // Outside the four sections, elements are ignored. Both size tables are filled here,
        // because DeclaredSize must tell the skin's own sizes from the built-in ones.
        if (section.isEmpty() && sections.contains(element.name))
            section = element.name;
        else if (section == "sizes" && element.name == "size")
            declaredSizes_[element.Text("id")] = sizes_[element.Text("id")] = element.Size(kSmall);
        else if (section == "animations" && element.name == "animation")
            ReadAnimation(element, reader);
        else if (section == "bitmaps" && element.name == "bitmap")
            ReadBitmap(element);
        else if (section == "glyphs")
            ReadGlyphElement(element, grid);
    }
    return !reader.hasError();
}

// A known named size wins over width and height. An unknown name counts as none.
QSize TXMLGlyphParser::SizeOf(const Element& element, const char* sizeAttribute, QSize fallback) const {
    const auto named = element.Has(sizeAttribute) ? sizes_.find(element.Text(sizeAttribute)) : sizes_.end();
    return named == sizes_.end() ? element.Size(fallback) : named->second;
}

TXMLGlyphParser::Bitmap TXMLGlyphParser::FindBitmap(const QString& id) const {
    const auto found = bitmaps_.find(id);
    return found == bitmaps_.end() ? nullptr : found->second;
}

QImage TXMLGlyphParser::LoadPicture(const QString& name) const {
    const auto endsWith = [&](const char* extension) {
        return name.endsWith(extension, Qt::CaseInsensitive);
    };
    if (!endsWith(".png") && !endsWith(".bmp") && !endsWith(".jpg")) return {};
    for (const QString& folder : pictureFolders_) {
        // The whole path is checked, not the name, because joining a folder with an absolute name
        // yields that name alone.
        const std::filesystem::path place = folder.toStdString(),
                                    path = place / QString(name).replace(u'\\', u'/').toStdString();
        // A skin comes from outside, so it must not name files elsewhere.
        if (!LiesIn(place, path)) continue;
        QFile file(QString::fromStdString(path.string()));
        if (!QFileInfo(file).isFile() || !file.open(QIODevice::ReadOnly)) continue;
        // The first file that opens decides: if it cannot be decoded, the picture is null and
        // later folders are not tried.
        const QImage picture = DecodePicture(file.read(kMaxPictureBytes)).ValueOr({});
        return endsWith(".bmp") ? WithoutBackground(picture) : picture;
    }
    return {};
}

void TXMLGlyphParser::ReadAnimation(const Element& element, QXmlStreamReader& reader) {
    Animation animation{.frames = {}, .size = SizeOf(element, "size", kSmall)};
    // The loop consumes everything up to the end of the animation, so Load goes on behind it.
    for (; reader.readNextStartElement(); reader.skipCurrentElement()) {
        const Element frame(reader);
        if (frame.name != "frame") continue;
        animation.frames << frame.Text("glyph");
        // The first time that is not zero counts for the whole animation.
        if (animation.firstFrameTime == 0) animation.firstFrameTime = frame.Number("time", 0);
    }
    // The first animation with an id stays; later ones are dropped.
    animations_.try_emplace(element.Text("id"), std::move(animation));
}

void TXMLGlyphParser::ReadBitmap(const Element& element) {
    const QImage picture = LoadPicture(element.Text("file"));
    if (picture.isNull() || element.Text("id").isEmpty()) return;
    QRect crop(element.Number("cropx", 0), element.Number("cropy", 0), element.Number("cropwidth", 0),
               element.Number("cropheight", 0));
    // Without a width, the crop reaches to the picture's right edge: from x = 30 in a picture 100
    // wide, it is 70 wide. The height works alike.
    if (crop.width() == 0) crop.setRight(picture.width() - 1);
    if (crop.height() == 0) crop.setBottom(picture.height() - 1);
    if (!crop.intersects(picture.rect())) return;
    Bitmap& bitmap = bitmaps_[element.Text("id")];
    // The image is replaced inside its shared pointer, so glyphs that already refer to this id
    // show the new picture as well.
    if (!bitmap) bitmap = std::make_shared<QImage>();
    *bitmap = picture.copy(crop & picture.rect());
}

void TXMLGlyphParser::ReadGlyphElement(const Element& element, Grid& grid) {
    const QString id = element.Text("id");
    if (element.name == "source") {
        // A source without a bitmap keeps the one before it, but its glyph size is set anew.
        if (element.Has("bitmap")) grid.source = FindBitmap(element.Text("bitmap"));
        grid.glyph = SizeOf(element, "size", kSourceDefault);
    } else if (element.name == "grid") {
        // A new grid starts again at column 0 and row 0, and its cells are as large as the glyphs
        // unless it says otherwise.
        grid = {grid.source, grid.glyph, SizeOf(element, "cellsize", grid.glyph), element.Offset()};
    } else if (element.name == "glyph" && element.Has("alias")) {
        const auto original = glyphs_.find(element.Text("alias").toUpper());
        if (original == glyphs_.end()) return;
        // The list is copied because Register may add to this very one if a glyph is an alias of
        // itself.
        for (const Variant& variant : std::vector(original->second.variants))
            Register(id, variant.bitmap, {variant.rect.topLeft(), element.Size(grid.glyph)});
    } else if (element.name == "glyph") {
        ReadGridGlyph(element, grid);
    } else if (element.name == "glyphex") {
        // If the picture cannot be loaded, the image is null, and Register refuses it since no
        // rectangle lies within.
        const auto bitmap = std::make_shared<QImage>(LoadPicture(element.Text("file")));
        const QPoint offset = element.Offset();
        // Without a size, the glyph is what the offset leaves: 48 x 64 of a 64 x 64 picture at
        // offset 16, 0.
        Register(id, bitmap,
                 {offset, SizeOf(element, "size", bitmap->size() - QSize(offset.x(), offset.y()))});
    }
}

void TXMLGlyphParser::ReadGridGlyph(const Element& element, Grid& grid) {
    const Bitmap bitmap = element.Has("bitmap") ? FindBitmap(element.Text("bitmap")) : grid.source;
    const int column = element.Number("col", grid.column), row = element.Number("row", grid.row);
    // A column or row of -1 defines no glyph, and the running position stays where it was.
    if (!bitmap || element.Text("id").isEmpty() || column == -1 || row == -1) return;
    const QPoint corner =
        QPoint(grid.cell.width() * column, grid.cell.height() * row) + element.Offset(grid.offset);
    Register(element.Text("id"), bitmap, {corner, SizeOf(element, "size", grid.glyph)});
    // The position advances even if Register refuses the glyph, so those after it keep their
    // cells. With cells 24 wide in a bitmap of 96, column 2 is followed by 3, and column 3 by
    // column 0 of the next row.
    grid.column = column + 1;
    grid.row = row;
    if (corner.x() + 2 * grid.cell.width() > bitmap->width()) { // The next cell would not fit.
        grid.column = 0;
        ++grid.row;
    }
}

// The bitmap must not be null. Keys are in upper case, which makes lookups ignore case, while the
// definition keeps the first spelling. A glyph has one variant for each size, and a later one
// replaces it.
void TXMLGlyphParser::Register(const QString& id, const Bitmap& bitmap, const QRect& rect) {
    if (id.isEmpty() || rect.isEmpty() || !bitmap->rect().contains(rect)) return;
    // The entry is created only after the checks, so no glyph is without a variant; FindVariant
    // relies on that.
    auto& variants = glyphs_.try_emplace(id.toUpper(), Definition{id, {}}).first->second.variants;
    const auto same =
        std::ranges::find(variants, rect.size(), [](const Variant& v) { return v.rect.size(); });
    (same == variants.end() ? variants.emplace_back() : *same) = {bitmap, rect};
}

QStringList TXMLGlyphParser::GlyphIds() const {
    QStringList ids;
    for (const auto& [key, definition] : glyphs_) ids << definition.id;
    return ids;
}

QImage TXMLGlyphParser::FindVariant(const QString& id, QSize size) const {
    const auto found = glyphs_.find(id.toUpper());
    if (found == glyphs_.end()) return {};
    const auto& variants = found->second.variants;
    const auto exact = std::ranges::find(variants, size, [](const Variant& v) { return v.rect.size(); });
    // Without an exact match, the first variant is returned unscaled, so the result may differ
    // from the size asked for.
    const Variant& variant = exact == variants.end() ? variants.front() : *exact;
    return variant.bitmap->copy(variant.rect);
}

std::optional<QSize> TXMLGlyphParser::DeclaredSize(const QString& id) const {
    const auto found = declaredSizes_.find(id);
    const bool isUsable = found != declaredSizes_.end() && !found->second.isEmpty();
    return isUsable ? std::optional(found->second) : std::nullopt;
}

const TXMLGlyphParser::Animation* TXMLGlyphParser::FindAnimation(const QString& id) const {
    const auto found = animations_.find(id);
    return found == animations_.end() ? nullptr : &found->second;
}

}
