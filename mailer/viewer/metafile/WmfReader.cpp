#include <algorithm>
#include <cmath>

#include "core/ByteReader.h"
#include "core/Unicode.h"
#include "viewer/metafile/Device.h"

namespace mailer::viewer::metafile {

namespace {

enum class Wmf : std::uint16_t {
    EndOfFile = 0x0000,
    Save = 0x001E,
    CreatePalette = 0x00F7,
    SetBackgroundMode = 0x0102,
    SetRasterOperation = 0x0104,
    SetPolygonFillMode = 0x0106,
    Restore = 0x0127,
    SelectClipRegion = 0x012C,
    SelectObject = 0x012D,
    SetTextAlign = 0x012E,
    CreateBitmapBrush = 0x0142,
    DeleteObject = 0x01F0,
    CreatePatternBrush = 0x01F9,
    SetBackgroundColor = 0x0201,
    SetTextColor = 0x0209,
    SetWindowOrigin = 0x020B,
    SetWindowExtent = 0x020C,
    OffsetWindowOrigin = 0x020F,
    LineTo = 0x0213,
    MoveTo = 0x0214,
    CreatePen = 0x02FA,
    CreateFont = 0x02FB,
    CreateBrush = 0x02FC,
    Polygon = 0x0324,
    Polyline = 0x0325,
    ScaleWindowExtent = 0x0410,
    ExcludeClipRect = 0x0415,
    IntersectClipRect = 0x0416,
    Ellipse = 0x0418,
    Rectangle = 0x041B,
    SetPixel = 0x041F,
    Text = 0x0521,
    PolyPolygon = 0x0538,
    RoundedRectangle = 0x061C,
    PatternBlt = 0x061D,
    CreateRegion = 0x06FF,
    Arc = 0x0817,
    Pie = 0x081A,
    Chord = 0x0830,
    BitBlt = 0x0922,
    BitmapBlt = 0x0940,
    ExtendedText = 0x0A32,
    StretchBlt = 0x0B23,
    BitmapStretchBlt = 0x0B41,
    SetBitmapToDevice = 0x0D33,
    StretchBitmap = 0x0F43,
};

struct Record {
    Wmf type = Wmf::EndOfFile;
    std::string_view fields;
};

// Removes the next record from the bytes. The last one is EndOfFile.
Record TakeRecord(std::string_view& bytes) {
    constexpr std::uint64_t kHead = 6;
    ByteReader head(bytes);
    const std::uint64_t size = 2 * std::uint64_t{head.U32()};
    const auto type = static_cast<Wmf>(head.U16());
    if (!head.Ok() || size < kHead || size > bytes.size()) return {};
    const Record record{type, bytes.substr(kHead, size - kHead)};
    bytes.remove_prefix(size);
    return record;
}

double ReadShort(ByteReader& reader) { return static_cast<std::int16_t>(reader.U16()); }

// Most records have their fields in reverse order.
Point ReadReversed(ByteReader& reader) {
    const double y = ReadShort(reader);
    return {ReadShort(reader), y};
}

Rect ReadReversedRect(ByteReader& reader) {
    const Point end = ReadReversed(reader), start = ReadReversed(reader);
    return {start.x, start.y, end.x, end.y};
}

struct WmfHeader {
    std::string_view records;
    Rect window; // in logical units
    std::optional<double> unitsPerInch;
};

// Without a header of its own, the picture has the first window that its records set.
Rect FindWindow(std::string_view records) {
    constexpr int kMaxSearched = 1000;
    Point origin, extent;
    for (int i = 0; i < kMaxSearched && (extent.x == 0 || extent.y == 0); ++i) {
        const Record record = TakeRecord(records);
        if (record.type == Wmf::EndOfFile) break;
        ByteReader reader(record.fields);
        if (record.type == Wmf::SetWindowOrigin) origin = ReadReversed(reader);
        if (record.type == Wmf::SetWindowExtent) extent = ReadReversed(reader);
    }
    return {origin.x, origin.y, origin.x + extent.x, origin.y + extent.y};
}

std::optional<WmfHeader> ReadWmfHeader(std::string_view bytes) {
    constexpr std::uint32_t kPlaceable = 0x9AC6CDD7;
    constexpr std::uint16_t kHeaderWords = 9;
    WmfHeader header;
    ByteReader reader(bytes);
    if (reader.U32() == kPlaceable) {
        reader.U16();
        Rect& window = header.window;
        for (double* field : {&window.left, &window.top, &window.right, &window.bottom})
            *field = ReadShort(reader);
        header.unitsPerInch = reader.U16();
        reader.Skip(6);
        bytes.remove_prefix(std::min(reader.Position(), bytes.size()));
    }
    ByteReader plain(bytes);
    const std::uint16_t type = plain.U16(), words = plain.U16(), version = plain.U16();
    plain.Skip(12);
    if (!plain.Ok() || (type != 1 && type != 2) || words != kHeaderWords ||
        (version != 0x100 && version != 0x300))
        return std::nullopt;
    header.records = bytes.substr(2 * kHeaderWords);
    if (!header.unitsPerInch) header.window = FindWindow(header.records);
    if (header.window.left == header.window.right || header.window.top == header.window.bottom ||
        header.unitsPerInch == 0.0)
        return std::nullopt;
    return header;
}

// Plays the records of one picture.
class WmfPlayer {
public:
    WmfPlayer(const WmfHeader& header, const Size& size, Canvas& canvas) : device_(size, canvas) {
        device_.toPixels = {static_cast<double>(size.width), 0, 0, static_cast<double>(size.height), 0, 0};
        device_.state.windowOrigin = {header.window.left, header.window.top};
        device_.state.windowExtent = {header.window.right - header.window.left,
                                      header.window.bottom - header.window.top};
    }

    bool Play(std::string_view records) {
        for (;;) {
            const Record record = TakeRecord(records);
            if (record.type == Wmf::EndOfFile || !device_.Spend(20)) return device_.HasDrawn();
            ByteReader reader(record.fields);
            Run(record, reader);
        }
    }

private:
    void Run(const Record& record, ByteReader& reader) {
        Device::State& state = device_.state;
        switch (record.type) {
            case Wmf::Save:
                return device_.Save();
            case Wmf::Restore:
                return device_.Restore(static_cast<std::int16_t>(reader.U16()));
            case Wmf::SetBackgroundMode:
                state.isOpaque = reader.U16() == 2;
                return;
            case Wmf::SetRasterOperation:
                state.rasterOperation = reader.U16();
                return;
            case Wmf::SetPolygonFillMode:
                state.fillsWinding = reader.U16() == 2;
                return;
            case Wmf::SetTextAlign:
                state.textAlign = reader.U16();
                return;
            case Wmf::SetBackgroundColor:
                state.background = ColorOf(reader.U32());
                return;
            case Wmf::SetTextColor:
                state.textColor = ColorOf(reader.U32());
                return;
            case Wmf::SetWindowOrigin:
                state.windowOrigin = ReadReversed(reader);
                return;
            case Wmf::OffsetWindowOrigin: {
                const Point by = ReadReversed(reader);
                state.windowOrigin = {state.windowOrigin.x + by.x, state.windowOrigin.y + by.y};
                return;
            }
            case Wmf::SetWindowExtent:
                if (const Point extent = ReadReversed(reader); extent.x != 0 && extent.y != 0)
                    state.windowExtent = extent;
                return;
            case Wmf::ScaleWindowExtent: {
                const Point y = ReadReversed(reader), x = ReadReversed(reader);
                if (x.x != 0 && x.y != 0 && y.x != 0 && y.y != 0)
                    state.windowExtent = {state.windowExtent.x * x.x / x.y, state.windowExtent.y * y.x / y.y};
                return;
            }
            default:
                return RunObject(record, reader);
        }
    }

    void RunObject(const Record& record, ByteReader& reader) {
        switch (record.type) {
            case Wmf::SelectObject:
                return device_.SelectObject(reader.U16());
            case Wmf::DeleteObject:
                return device_.DeleteObject(reader.U16());
            case Wmf::CreatePen: {
                const std::uint16_t style = reader.U16();
                const double width = ReadShort(reader);
                reader.U16();
                return device_.AddObject(PenOf(style, width, reader.U32()));
            }
            case Wmf::CreateBrush: {
                const std::uint16_t style = reader.U16();
                const std::uint32_t color = reader.U32();
                return device_.AddObject(BrushOf(style, color, reader.U16()));
            }
            case Wmf::CreateBitmapBrush: {
                const std::optional<Bitmap> bitmap =
                    ReadPackedBitmap(record.fields.substr(std::min<std::size_t>(4, record.fields.size())));
                return device_.AddObject(bitmap ? PictureBrush(*bitmap) : Brush{.color = 0x808080});
            }
            case Wmf::CreatePatternBrush:
                return device_.AddObject(Brush{.color = 0x808080});
            case Wmf::CreateFont:
                return device_.AddObject(ReadFont(reader));
            case Wmf::CreateRegion: {
                reader.Skip(14);
                Rect bounds;
                for (double* field : {&bounds.left, &bounds.top, &bounds.right, &bounds.bottom})
                    *field = ReadShort(reader);
                return device_.AddObject(Device::Region{bounds});
            }
            case Wmf::CreatePalette:
                return device_.AddObject({});
            default:
                return RunShape(record, reader);
        }
    }

    void RunShape(const Record& record, ByteReader& reader) {
        switch (record.type) {
            case Wmf::MoveTo:
                return device_.MoveTo(ReadReversed(reader));
            case Wmf::LineTo:
                return device_.LineTo(ReadReversed(reader));
            case Wmf::Polygon:
            case Wmf::Polyline: {
                const std::uint16_t count = reader.U16();
                return device_.Polyline(ReadPoints(reader, count), false, record.type == Wmf::Polygon);
            }
            case Wmf::PolyPolygon: {
                std::vector<std::uint16_t> sizes(std::min<std::size_t>(reader.U16(), reader.Remaining() / 2));
                for (std::uint16_t& size : sizes) size = reader.U16();
                std::vector<std::vector<Point>> polygons;
                for (const std::uint16_t size : sizes) polygons.push_back(ReadPoints(reader, size));
                return device_.Polylines(polygons, true);
            }
            case Wmf::Ellipse:
                return device_.Ellipse(ReadReversedRect(reader));
            case Wmf::Rectangle:
                return device_.Rectangle(ReadReversedRect(reader));
            case Wmf::RoundedRectangle: {
                const Point corner = ReadReversed(reader);
                return device_.RoundedRectangle(ReadReversedRect(reader), corner);
            }
            case Wmf::Arc:
                return DrawArc(reader, Device::ArcKind::Open);
            case Wmf::Pie:
                return DrawArc(reader, Device::ArcKind::Pie);
            case Wmf::Chord:
                return DrawArc(reader, Device::ArcKind::Chord);
            case Wmf::SetPixel: {
                const Color color = ColorOf(reader.U32());
                return device_.SetPixel(ReadReversed(reader), color);
            }
            case Wmf::ExcludeClipRect:
                return device_.ClipToRect(ReadReversedRect(reader), Canvas::Clip::Exclude);
            case Wmf::IntersectClipRect:
                return device_.ClipToRect(ReadReversedRect(reader), Canvas::Clip::Intersect);
            case Wmf::SelectClipRegion: {
                const Device::Region* region = device_.FindRegion(reader.U16());
                return region ? device_.ClipToRect(region->bounds, Canvas::Clip::Replace)
                              : device_.ResetClip();
            }
            default:
                return RunTextOrBitmap(record, reader);
        }
    }

    void RunTextOrBitmap(const Record& record, ByteReader& reader) {
        switch (record.type) {
            case Wmf::Text: {
                const std::uint16_t size = reader.U16();
                const std::string_view raw = reader.Bytes(size);
                if (size % 2 != 0) reader.U8();
                return device_.DrawText(ReadReversed(reader), device_.DecodeText(raw), 0);
            }
            case Wmf::ExtendedText:
                return DrawExtendedText(reader);
            case Wmf::PatternBlt: {
                const std::uint32_t operation = reader.U32();
                return device_.FillRect(ReadTarget(reader), operation);
            }
            case Wmf::BitBlt:
            case Wmf::BitmapBlt:
            case Wmf::StretchBlt:
            case Wmf::BitmapStretchBlt:
            case Wmf::SetBitmapToDevice:
            case Wmf::StretchBitmap:
                return DrawBitmap(record, reader);
            default:
                return;
        }
    }

    static std::vector<Point> ReadPoints(ByteReader& reader, std::uint16_t count) {
        std::vector<Point> points;
        for (std::uint16_t i = 0; i < count && reader.Remaining() >= 4; ++i) {
            const double x = ReadShort(reader);
            points.push_back({x, ReadShort(reader)});
        }
        return points;
    }

    // The size precedes the position.
    static Rect ReadTarget(ByteReader& reader) {
        const Point size = ReadReversed(reader), at = ReadReversed(reader);
        return {at.x, at.y, at.x + size.x, at.y + size.y};
    }

    static Device::FontObject ReadFont(ByteReader& reader) {
        constexpr double kBold = 600;
        Device::FontObject object;
        const double height = ReadShort(reader);
        reader.U16();
        object.font.angle = ReadShort(reader) / 10;
        reader.U16();
        object.font.isBold = ReadShort(reader) >= kBold;
        object.font.isItalic = reader.U8() != 0;
        object.font.isUnderlined = reader.U8() != 0;
        object.font.isStruckOut = reader.U8() != 0;
        object.charset = reader.U8();
        reader.U32();
        object.font.isCell = height > 0;
        object.font.height = height == 0 ? 16 : std::abs(height);
        const std::string_view face = reader.Bytes(std::min<std::size_t>(reader.Remaining(), 32));
        object.font.family = TextOfBytes(face.substr(0, face.find('\0')));
        return object;
    }

    void DrawArc(ByteReader& reader, Device::ArcKind kind) {
        const Point end = ReadReversed(reader), start = ReadReversed(reader);
        device_.Arc(ReadReversedRect(reader), start, end, kind);
    }

    void DrawExtendedText(ByteReader& reader) {
        constexpr std::uint16_t kOpaque = 2, kClipped = 4, kGlyphs = 0x10;
        const Point at = ReadReversed(reader);
        const std::uint16_t size = reader.U16(), options = reader.U16();
        if (options & (kOpaque | kClipped)) {
            Rect background;
            for (double* field : {&background.left, &background.top, &background.right, &background.bottom})
                *field = ReadShort(reader);
            if (options & kOpaque) device_.FillBackground(background);
        }
        const std::string_view raw = reader.Bytes(size);
        if (size % 2 != 0) reader.U8();
        double width = 0;
        for (std::uint16_t i = 0; i < size && reader.Remaining() >= 2; ++i) width += ReadShort(reader);
        if (!(options & kGlyphs)) device_.DrawText(at, device_.DecodeText(raw), width);
    }

    void DrawBitmap(const Record& record, ByteReader& reader) {
        constexpr std::uint32_t kCopy = 0x00CC0020;
        const Wmf type = record.type;
        const bool isToDevice = type == Wmf::SetBitmapToDevice;
        const bool isStretched =
            type == Wmf::StretchBlt || type == Wmf::BitmapStretchBlt || type == Wmf::StretchBitmap;
        // The number of a command contains the size that it has without a bitmap.
        const bool hasBitmap = record.fields.size() != 2u * (static_cast<std::uint16_t>(type) >> 8);
        const std::uint32_t operation = isToDevice ? kCopy : reader.U32();
        if (isToDevice || type == Wmf::StretchBitmap) reader.U16();
        if (isToDevice) reader.Skip(4);
        Point size = isStretched ? ReadReversed(reader) : Point();
        const Point from = ReadReversed(reader);
        if (!hasBitmap) reader.U16();
        const Rect target = ReadTarget(reader);
        if (!isStretched) size = {target.right - target.left, target.bottom - target.top};
        if (!hasBitmap) return device_.FillRect(target, operation);
        // The older commands have bitmaps in the format of some screen.
        if (type == Wmf::BitBlt || type == Wmf::StretchBlt) return;
        if (const std::optional<Bitmap> bitmap = ReadPackedBitmap(reader.Bytes(reader.Remaining())))
            device_.DrawBitmap(*bitmap, {from.x, from.y, from.x + size.x, from.y + size.y}, target,
                               operation);
    }

    Device device_;
};

}

std::optional<Size> GetWmfSize(std::string_view bytes) {
    constexpr double kUsualUnits = 96, kUsualInches = 6;
    const std::optional<WmfHeader> header = ReadWmfHeader(bytes);
    if (!header) return std::nullopt;
    const double width = std::abs(header->window.right - header->window.left),
                 height = std::abs(header->window.bottom - header->window.top);
    // Without a header of its own, the units may be pixels or something much finer.
    const double units =
        header->unitsPerInch.value_or(std::max(kUsualUnits, std::max(width, height) / kUsualInches));
    return SizeOfInches(width / units, height / units);
}

bool DrawWmf(std::string_view bytes, const Size& size, Canvas& canvas) {
    const std::optional<WmfHeader> header = ReadWmfHeader(bytes);
    return header && WmfPlayer(*header, size, canvas).Play(header->records);
}

}
