/*
 * Parses an EMF picture and replays its records on a Device, which draws on the caller's Canvas.
 * Asking for the size and drawing both begin with the header, whose frame and screen measurements
 * fix the scale. The player then walks the records in file order and passes each one from Run down
 * a chain of switches until one of them knows its type; a type that none knows is skipped. Many
 * records only change state or objects held by the device, which later records draw with, so their
 * order matters.
 */
#include <bit>
#include <cmath>

#include "core/ByteReader.h"
#include "core/Unicode.h"
#include "viewer/metafile/Device.h"

namespace mailer::viewer::metafile {

namespace {

constexpr double kHundredthsPerInch = 2540;   // of a millimetre
constexpr std::uint32_t kMaxPoints = 200'000; // of one record

// Record types by their number in the file. RunShape takes the whole range from PolyBezier16 to
// PolyPolygon16 as records with 16-bit points, so a value added inside that range would be read
// that way too.
enum class Emf : std::uint32_t {
    Header = 1,
    PolyBezier = 2,
    Polygon = 3,
    Polyline = 4,
    PolyBezierTo = 5,
    PolylineTo = 6,
    PolyPolyline = 7,
    PolyPolygon = 8,
    SetWindowExtent = 9,
    SetWindowOrigin = 10,
    SetViewportExtent = 11,
    SetViewportOrigin = 12,
    EndOfFile = 14,
    SetPixel = 15,
    SetMapMode = 17,
    SetBackgroundMode = 18,
    SetPolygonFillMode = 19,
    SetRasterOperation = 20,
    SetTextAlign = 22,
    SetTextColor = 24,
    SetBackgroundColor = 25,
    MoveTo = 27,
    ExcludeClipRect = 29,
    IntersectClipRect = 30,
    ScaleViewportExtent = 31,
    ScaleWindowExtent = 32,
    Save = 33,
    Restore = 34,
    SetWorldTransform = 35,
    ModifyWorldTransform = 36,
    SelectObject = 37,
    CreatePen = 38,
    CreateBrush = 39,
    DeleteObject = 40,
    Ellipse = 42,
    Rectangle = 43,
    RoundedRectangle = 44,
    Arc = 45,
    Chord = 46,
    Pie = 47,
    LineTo = 54,
    ArcTo = 55,
    SetArcDirection = 57,
    BeginPath = 59,
    EndPath = 60,
    CloseFigure = 61,
    FillPath = 62,
    StrokeAndFillPath = 63,
    StrokePath = 64,
    SelectClipPath = 67,
    AbortPath = 68,
    SelectClipRegion = 75,
    BitBlt = 76,
    StretchBlt = 77,
    SetBitmapToDevice = 80,
    StretchBitmap = 81,
    CreateFont = 82,
    TextA = 83,
    TextW = 84,
    PolyBezier16 = 85,
    Polygon16 = 86,
    Polyline16 = 87,
    PolyBezierTo16 = 88,
    PolylineTo16 = 89,
    PolyPolyline16 = 90,
    PolyPolygon16 = 91,
    CreateTwoColorBrush = 93,
    CreatePatternBrush = 94,
    CreateExtendedPen = 95,
    AlphaBlend = 114,
};

struct EmfHeader {
    Rect bounds, frame; // in device units, and in hundredths of a millimetre
    Point device, millimeters;
};

Point ReadPoint(ByteReader& reader) {
    const double x = reader.I32();
    return {x, static_cast<double>(reader.I32())};
}

Rect ReadRect(ByteReader& reader) {
    const Point first = ReadPoint(reader), second = ReadPoint(reader);
    return {first.x, first.y, second.x, second.y};
}

// Reads the fixed fields in file order, skipping those not needed here. The reader's state is
// tested once, after the last read. The device and millimetre sizes must be positive because they
// serve as divisors here and in EmfPlayer.
std::optional<EmfHeader> ReadEmfHeader(std::string_view bytes) {
    constexpr std::string_view kSignature = " EMF";
    ByteReader reader(bytes);
    if (reader.U32() != static_cast<std::uint32_t>(Emf::Header)) return std::nullopt;
    reader.U32();
    EmfHeader header;
    header.bounds = ReadRect(reader);
    header.frame = ReadRect(reader);
    if (reader.Bytes(kSignature.size()) != kSignature) return std::nullopt;
    reader.Skip(28);
    header.device = ReadPoint(reader);
    header.millimeters = ReadPoint(reader);
    const bool isValid = reader.Ok() && header.device.x > 0 && header.device.y > 0 &&
                         header.millimeters.x > 0 && header.millimeters.y > 0;
    if (!isValid) return std::nullopt;
    // An empty or reversed frame is rebuilt from the bounds, using the size of one device unit in
    // hundredths of a millimetre. The bounds include their last unit, hence the + 1: with 320 mm
    // across 1280 units, one unit is 25, and bounds from 0 to 99 give a frame from 0 to 2500.
    if (header.frame.right <= header.frame.left || header.frame.bottom <= header.frame.top) {
        const double x = 100 * header.millimeters.x / header.device.x,
                     y = 100 * header.millimeters.y / header.device.y;
        header.frame = {header.bounds.left * x, header.bounds.top * y, (header.bounds.right + 1) * x,
                        (header.bounds.bottom + 1) * y};
    }
    return header;
}

// Plays the records of one picture.
class EmfPlayer {
public:
    // Sets up the mapping from device units to canvas pixels so that the frame exactly fills the
    // requested size. Each axis gets its own scale, so a size with other proportions than the
    // frame stretches the picture.
    EmfPlayer(const EmfHeader& header, const Size& size, Canvas& canvas) : device_(size, canvas) {
        perMillimeter_ = {header.device.x / header.millimeters.x, header.device.y / header.millimeters.y};
        // With 4 units per millimetre and 400 pixels, a frame from 1000 to 6000 is 50 mm or 200
        // units wide. The scale becomes 2 and the move -10 * 4 * 2 = -80, so unit 40 lands on
        // pixel 0 and unit 240 on pixel 400.
        const auto map = [](double from, double to, double perMillimeter, int pixels, double& scale,
                            double& move) {
            scale = pixels / ((to - from) / 100 * perMillimeter);
            move = -from / 100 * perMillimeter * scale;
        };
        Transform& transform = device_.toPixels;
        map(header.frame.left, header.frame.right, perMillimeter_.x, size.width, transform.a, transform.e);
        map(header.frame.top, header.frame.bottom, perMillimeter_.y, size.height, transform.d, transform.f);
    }

    // Plays from the first record, the header included, which no handler knows and which therefore
    // does nothing. A damaged record ends the loop but keeps what has been drawn so far, and the
    // result tells whether that is anything.
    bool Play(std::string_view bytes) {
        constexpr std::uint32_t kHead = 8;
        for (;;) {
            ByteReader head(bytes);
            const auto type = static_cast<Emf>(head.U32());
            const std::uint32_t size = head.U32();
            // The size counts the head's 8 bytes as well. Refusing smaller sizes guarantees that
            // every round removes bytes, as a size of 0 would otherwise loop on the same record.
            // Each record also costs 20 from the device's budget, whether or not it draws.
            if (!head.Ok() || size < kHead || size > bytes.size() || type == Emf::EndOfFile ||
                !device_.Spend(20))
                return device_.HasDrawn();
            // Must be set before Run, as Part resolves offsets against this view. The fields'
            // reader starts after the head, while the offsets count from the head itself.
            record_ = bytes.substr(0, size);
            ByteReader fields(record_.substr(kHead));
            Run(type, fields);
            bytes.remove_prefix(size);
        }
    }

private:
    // Returns an empty list, and reads nothing, if the count is above the limit or the points
    // can't fit in the bytes left. Testing this before the reserve keeps a false count from
    // allocating memory, and dividing the remaining bytes avoids the overflow that multiplying the
    // count could cause.
    std::vector<Point> ReadPoints(ByteReader& reader, std::uint32_t count, bool isShort) const {
        std::vector<Point> points;
        if (count > kMaxPoints || count > reader.Remaining() / (isShort ? 4 : 8)) return points;
        points.reserve(count);
        for (std::uint32_t i = 0; i < count; ++i) {
            if (!isShort) {
                points.push_back(ReadPoint(reader));
                continue;
            }
            // The cast through a signed 16-bit type restores negative coordinates: 0xFFFF becomes
            // -1, not 65535.
            const double x = static_cast<std::int16_t>(reader.U16());
            points.push_back({x, static_cast<double>(static_cast<std::int16_t>(reader.U16()))});
        }
        return points;
    }
    std::vector<Point> ReadCountedPoints(ByteReader& reader, bool isShort) const {
        ReadRect(reader);
        const std::uint32_t count = reader.U32();
        return ReadPoints(reader, count, isShort);
    }
    // The record holds the number of lines, the total of points, the size of every line, and then
    // the points of all lines in one run. All the sizes must therefore be read before the first
    // point.
    std::vector<std::vector<Point>> ReadLines(ByteReader& reader, bool isShort) const {
        ReadRect(reader);
        const std::uint32_t count = reader.U32();
        const std::uint32_t total = reader.U32();
        std::vector<std::vector<Point>> lines;
        // As the count may not exceed a total that is itself limited, the table of sizes stays
        // small, and it must also fit in the bytes left.
        if (total > kMaxPoints || count > total || count > reader.Remaining() / 4) return lines;
        std::vector<std::uint32_t> sizes(count);
        for (std::uint32_t& size : sizes) size = reader.U32();
        std::uint64_t read = 0;
        for (const std::uint32_t size : sizes)
            if ((read += size) <= total) lines.push_back(ReadPoints(reader, size, isShort));
        return lines;
    }

    // Returns a part of the current record, or an empty view if it would reach beyond the record's
    // end. Subtracting the offset, once it is known to be within the record, avoids the overflow
    // of adding offset and size.
    std::string_view Part(std::uint32_t offset, std::uint64_t size) const {
        return offset > record_.size() || size > record_.size() - offset ? std::string_view()
                                                                         : record_.substr(offset, size);
    }
    // Expects the reader at four fields: offset and size of the bitmap's header, then offset and
    // size of its pixels. The reader moves past these fields only, so callers can go on with what
    // follows them.
    std::optional<Bitmap> ReadParts(ByteReader& reader) const {
        const std::uint32_t info = reader.U32(), infoSize = reader.U32(), pixels = reader.U32(),
                            pixelsSize = reader.U32();
        return ReadBitmap(Part(info, infoSize), Part(pixels, pixelsSize));
    }

    // Reads six 32-bit floats. NaN and infinity become 0, because they would otherwise spread
    // through every matrix and point they are combined with.
    static Transform ReadTransform(ByteReader& reader) {
        const auto next = [&] {
            const float value = std::bit_cast<float>(reader.U32());
            return std::isfinite(value) ? static_cast<double>(value) : 0.0;
        };
        Transform transform;
        for (double* field :
             {&transform.a, &transform.b, &transform.c, &transform.d, &transform.e, &transform.f})
            *field = next();
        return transform;
    }

    // Each handler's default branch passes the reader on unread, so every case starts at the first
    // field after the head. A read placed before one of these switches would shift the fields of
    // all the later cases.
    void Run(Emf type, ByteReader& reader) {
        Device::State& state = device_.state;
        switch (type) {
            case Emf::SetWindowExtent:
                // In the fixed map modes the ratio of the extents comes from SetMapMode, so a
                // record that sets them is ignored there.
                if (mayScale_) state.windowExtent = ReadPoint(reader);
                return;
            case Emf::SetWindowOrigin:
                state.windowOrigin = ReadPoint(reader);
                return;
            case Emf::SetViewportExtent:
                if (mayScale_) state.viewportExtent = ReadPoint(reader);
                return;
            case Emf::SetViewportOrigin:
                state.viewportOrigin = ReadPoint(reader);
                return;
            case Emf::ScaleViewportExtent:
                return Scale(reader, state.viewportExtent);
            case Emf::ScaleWindowExtent:
                return Scale(reader, state.windowExtent);
            case Emf::SetMapMode:
                return SetMapMode(reader.U32());
            case Emf::SetBackgroundMode:
                state.isOpaque = reader.U32() == 2;
                return;
            case Emf::SetPolygonFillMode:
                state.fillsWinding = reader.U32() == 2;
                return;
            case Emf::SetRasterOperation:
                state.rasterOperation = reader.U32();
                return;
            case Emf::SetTextAlign:
                state.textAlign = reader.U32();
                return;
            case Emf::SetTextColor:
                state.textColor = ColorOf(reader.U32());
                return;
            case Emf::SetBackgroundColor:
                state.background = ColorOf(reader.U32());
                return;
            case Emf::SetArcDirection:
                state.isClockwise = reader.U32() == 2;
                return;
            case Emf::Save:
                return device_.Save();
            case Emf::Restore:
                // The level is signed, since GDI counts back from the latest saved state with
                // negative numbers.
                return device_.Restore(reader.I32());
            case Emf::SetWorldTransform:
                state.world = ReadTransform(reader);
                return;
            case Emf::ModifyWorldTransform:
                return ModifyWorldTransform(reader);
            default:
                return RunObject(type, reader);
        }
    }

    void RunObject(Emf type, ByteReader& reader) {
        // Records that create an object begin with its index in the object table, so the index is
        // read before `read` takes the remaining fields. The lambda is generic because pens,
        // brushes and fonts have different types.
        const auto readIndexed = [&](auto read) {
            const std::uint32_t index = reader.U32();
            device_.SetObject(index, read());
        };
        switch (type) {
            case Emf::SelectObject:
                return SelectObject(reader.U32());
            case Emf::DeleteObject:
                return device_.DeleteObject(reader.U32());
            case Emf::CreatePen:
                return readIndexed([&] {
                    const std::uint32_t style = reader.U32();
                    const double width = reader.I32();
                    // The width is stored as a point, of which only x counts.
                    reader.U32();
                    return PenOf(style, width, reader.U32());
                });
            case Emf::CreateExtendedPen:
                return readIndexed([&] {
                    // Skips the offsets and sizes of the pattern bitmap, four fields that come
                    // before the style.
                    reader.Skip(16);
                    const std::uint32_t style = reader.U32(), width = reader.U32();
                    reader.U32();
                    return PenOf(style, width, reader.U32());
                });
            case Emf::CreateBrush:
                return readIndexed([&] {
                    const std::uint32_t style = reader.U32(), color = reader.U32();
                    return BrushOf(style, color, reader.U32());
                });
            case Emf::CreateTwoColorBrush:
            case Emf::CreatePatternBrush:
                return readIndexed([&] {
                    reader.U32();
                    const std::optional<Bitmap> bitmap = ReadParts(reader);
                    // Without a usable bitmap the brush becomes plain grey, so that the index
                    // still holds a brush for later records to select.
                    return bitmap ? PictureBrush(*bitmap) : Brush{.color = 0x808080};
                });
            case Emf::CreateFont:
                return readIndexed([&] { return ReadFont(reader); });
            default:
                return RunShape(type, reader);
        }
    }

    // For Bezier and Polyline the first flag tells whether the figure goes on from the current
    // position, as the types ending in "To" do. The last flag of Polyline and Polylines closes the
    // figures, which makes the difference between a polygon and a line.
    void RunShape(Emf type, ByteReader& reader) {
        const bool isShort = type >= Emf::PolyBezier16 && type <= Emf::PolyPolygon16;
        switch (type) {
            case Emf::PolyBezier:
            case Emf::PolyBezier16:
                return device_.Bezier(ReadCountedPoints(reader, isShort), false);
            case Emf::PolyBezierTo:
            case Emf::PolyBezierTo16:
                return device_.Bezier(ReadCountedPoints(reader, isShort), true);
            case Emf::Polygon:
            case Emf::Polygon16:
                return device_.Polyline(ReadCountedPoints(reader, isShort), false, true);
            case Emf::Polyline:
            case Emf::Polyline16:
                return device_.Polyline(ReadCountedPoints(reader, isShort), false, false);
            case Emf::PolylineTo:
            case Emf::PolylineTo16:
                return device_.Polyline(ReadCountedPoints(reader, isShort), true, false);
            case Emf::PolyPolyline:
            case Emf::PolyPolyline16:
                return device_.Polylines(ReadLines(reader, isShort), false);
            case Emf::PolyPolygon:
            case Emf::PolyPolygon16:
                return device_.Polylines(ReadLines(reader, isShort), true);
            case Emf::MoveTo:
                return device_.MoveTo(ReadPoint(reader));
            case Emf::LineTo:
                return device_.LineTo(ReadPoint(reader));
            case Emf::Ellipse:
                return device_.Ellipse(ReadRect(reader));
            case Emf::Rectangle:
                return device_.Rectangle(ReadRect(reader));
            case Emf::RoundedRectangle: {
                // The rectangle is read in a statement of its own because C++ leaves the order in
                // which arguments are evaluated open, and two reads in one call could swap their
                // fields. SetPixel and DrawArc read their values in steps for the same reason.
                const Rect rect = ReadRect(reader);
                return device_.RoundedRectangle(rect, ReadPoint(reader));
            }
            case Emf::Arc:
                return DrawArc(reader, Device::ArcKind::Open);
            case Emf::ArcTo:
                return DrawArc(reader, Device::ArcKind::OpenFromPosition);
            case Emf::Chord:
                return DrawArc(reader, Device::ArcKind::Chord);
            case Emf::Pie:
                return DrawArc(reader, Device::ArcKind::Pie);
            case Emf::SetPixel: {
                const Point at = ReadPoint(reader);
                return device_.SetPixel(at, ColorOf(reader.U32()));
            }
            default:
                return RunPathOrClip(type, reader);
        }
    }

    void RunPathOrClip(Emf type, ByteReader& reader) {
        switch (type) {
            case Emf::BeginPath:
                return device_.BeginPath();
            case Emf::EndPath:
                return device_.EndPath();
            case Emf::AbortPath:
                // Aborting is played as a path that is begun and ended at once, with no steps in
                // between.
                device_.BeginPath();
                return device_.EndPath();
            case Emf::CloseFigure:
                return device_.CloseFigure();
            case Emf::FillPath:
                // The first flag asks for the outline and the second for the filling.
                return device_.DrawPath(false, true);
            case Emf::StrokeAndFillPath:
                return device_.DrawPath(true, true);
            case Emf::StrokePath:
                return device_.DrawPath(true, false);
            case Emf::SelectClipPath:
                if (const auto mode = ClipOf(reader.U32())) device_.ClipToPath(*mode);
                return;
            case Emf::ExcludeClipRect:
                return device_.ClipToRect(ReadRect(reader), Canvas::Clip::Exclude);
            case Emf::IntersectClipRect:
                return device_.ClipToRect(ReadRect(reader), Canvas::Clip::Intersect);
            case Emf::SelectClipRegion:
                return SelectClipRegion(reader);
            default:
                return RunTextOrBitmap(type, reader);
        }
    }

    void RunTextOrBitmap(Emf type, ByteReader& reader) {
        switch (type) {
            case Emf::TextA:
            case Emf::TextW:
                return DrawText(reader, type == Emf::TextW);
            case Emf::BitBlt:
            case Emf::StretchBlt:
            case Emf::AlphaBlend:
                return DrawBitmap(reader, type);
            case Emf::SetBitmapToDevice:
            case Emf::StretchBitmap:
                return DrawDeviceBitmap(reader, type == Emf::StretchBitmap);
            default:
                return;
        }
    }

    // Translates GDI's modes for combining regions. The modes for union (2) and exclusive or (3)
    // have no counterpart in Canvas::Clip, so they give nothing, and the callers then leave the
    // clip as it is.
    static std::optional<Canvas::Clip> ClipOf(std::uint32_t mode) {
        constexpr std::uint32_t kAnd = 1, kWithout = 4, kCopy = 5;
        return mode == kAnd       ? std::optional(Canvas::Clip::Intersect)
               : mode == kWithout ? std::optional(Canvas::Clip::Exclude)
               : mode == kCopy    ? std::optional(Canvas::Clip::Replace)
                                  : std::nullopt;
    }

    void SelectClipRegion(ByteReader& reader) {
        constexpr std::size_t kRegionHeader = 32;
        const std::uint32_t size = reader.U32();
        const std::optional<Canvas::Clip> mode = ClipOf(reader.U32());
        if (!mode) return;
        // A region too short for its own header stands for no region at all, which removes the
        // clip.
        if (size < kRegionHeader) return device_.ResetClip();
        reader.Skip(8);
        const std::uint32_t count = reader.U32();
        // Of the 32 bytes of the region's header, 8 were skipped and 4 held the count, which
        // leaves 20 before the first rectangle.
        reader.Skip(kRegionHeader - 12);
        std::vector<Rect> rects;
        // The bytes left bound the loop as well, so a false count can't make it run on beyond the
        // record.
        for (std::uint32_t i = 0; i < count && reader.Remaining() >= 16; ++i)
            rects.push_back(ReadRect(reader));
        if (!rects.empty()) device_.ClipToPixels(rects, *mode);
    }

    // Modes below 2 map one unit to one device unit, 2 to 6 have a fixed physical unit, and from 7
    // on the picture sets its own extents. Entering the last group keeps the current extents until
    // a record changes them.
    void SetMapMode(std::uint32_t mode) {
        // Hundredths of a millimetre per unit, from LOMETRIC to TWIPS.
        constexpr double kUnits[] = {10, 1, 25.4, 2.54, 2540.0 / 1440};
        constexpr std::uint32_t kFirstFixed = 2, kIsotropic = 7;
        Device::State& state = device_.state;
        mayScale_ = mode >= kIsotropic;
        if (mayScale_) return;
        state.windowExtent = state.viewportExtent = {1, 1};
        if (mode < kFirstFixed) return;
        const double unit = kUnits[mode - kFirstFixed] / 100;
        // The window extent is 1, so the viewport extent is the size of one unit in device units.
        // LOMETRIC at 4 device units per millimetre gives 10 / 100 * 4 = 0.4, so ten units make a
        // millimetre. The minus sign is there because y grows upwards in these modes.
        state.viewportExtent = {unit * perMillimeter_.x, -unit * perMillimeter_.y};
    }

    // Each axis has a factor followed by its divisor: 3 and 2 turn an extent of 100 into 150. A
    // pair with a zero leaves its axis unchanged, which prevents a division by zero and an extent
    // of 0.
    static void Scale(ByteReader& reader, Point& extent) {
        const auto next = [&](double& value) {
            const double factor = reader.I32(), divisor = reader.I32();
            if (factor != 0 && divisor != 0) value *= factor / divisor;
        };
        next(extent.x);
        next(extent.y);
    }

    // The matrix comes before the mode in the record, so it is read even where the mode ignores
    // it. As `world` refers to the device's state, the change applies to all later drawing; an
    // unknown mode changes nothing.
    void ModifyWorldTransform(ByteReader& reader) {
        constexpr std::uint32_t kIdentity = 1, kFirst = 2, kLast = 3, kSet = 4;
        const Transform given = ReadTransform(reader);
        Transform& world = device_.state.world;
        const std::uint32_t mode = reader.U32();
        if (mode == kIdentity) world = {};
        // The order of the two matters: here the given matrix is applied to a point before the
        // existing one, and with kLast after it.
        if (mode == kFirst) world = given.Then(world);
        if (mode == kLast) world = world.Then(given);
        if (mode == kSet) world = given;
    }

    // Indexes with the highest bit set name GDI's stock objects, which no record creates. Numbers
    // 0 to 4 are brushes from white to black, 5 is the empty brush, and 6 to 8 are the white,
    // black and empty pens. Other stock numbers, such as those of fonts, keep the current
    // selection.
    void SelectObject(std::uint32_t index) {
        constexpr std::uint32_t kStock = 0x80000000;
        constexpr Color kGreys[] = {0xFFFFFF, 0xC0C0C0, 0x808080, 0x404040, 0x000000};
        if (index < kStock) return device_.SelectObject(index);
        const std::uint32_t number = index - kStock;
        if (number < std::size(kGreys)) device_.Select(Brush{.color = kGreys[number]});
        if (number == 5) device_.Select(Brush{.style = Brush::Style::None});
        if (number == 6) device_.Select(Pen{.width = 0, .color = 0xFFFFFF});
        if (number == 7) device_.Select(Pen{.width = 0});
        if (number == 8) device_.Select(Pen{.style = Pen::Style::None});
    }

    Device::FontObject ReadFont(ByteReader& reader) const {
        constexpr std::int32_t kBold = 600;
        constexpr std::size_t kMaxFace = 32;
        Device::FontObject object;
        const std::int32_t height = reader.I32();
        reader.I32();
        // Angles are stored in tenths of a degree, so 900 means 90.
        object.font.angle = reader.I32() / 10.0;
        reader.I32();
        object.font.isBold = reader.I32() >= kBold;
        object.font.isItalic = reader.U8() != 0;
        object.font.isUnderlined = reader.U8() != 0;
        object.font.isStruckOut = reader.U8() != 0;
        object.charset = reader.U8();
        reader.U32();
        object.font.isCell = height > 0;
        // A positive height measures the character cell and a negative one the em, so the sign is
        // kept in `isCell` before it is dropped here. Zero asks for a default size. The conversion
        // to double comes before std::abs because the lowest 32-bit integer has no positive
        // counterpart.
        object.font.height = height == 0 ? 16 : std::abs(static_cast<double>(height));
        // The name ends at the first zero, or after 32 units if it fills the whole field.
        std::u16string face;
        for (std::size_t i = 0; i < kMaxFace; ++i)
            if (const char16_t unit = reader.U16())
                face += unit;
            else
                break;
        object.font.family = Utf8Of(face);
        return object;
    }

    void DrawArc(ByteReader& reader, Device::ArcKind kind) {
        const Rect rect = ReadRect(reader);
        const Point start = ReadPoint(reader);
        device_.Arc(rect, start, ReadPoint(reader), kind);
    }

    // Text and distances lie elsewhere in the record and are found through offsets, so the fixed
    // fields are read and checked first. The background is filled before glyph numbers are turned
    // away, so such a record still shows its box.
    void DrawText(ByteReader& reader, bool isWide) {
        constexpr std::uint32_t kOpaque = 2, kGlyphs = 0x10, kPairs = 0x2000;
        reader.Skip(28);
        const Point at = ReadPoint(reader);
        const std::uint32_t count = reader.U32(), offset = reader.U32(), options = reader.U32();
        const Rect background = ReadRect(reader);
        const std::uint32_t distances = reader.U32();
        if (!reader.Ok()) return;
        if (options & kOpaque) device_.FillBackground(background);
        // Numbers of glyphs mean nothing in another font.
        if (options & kGlyphs) return;
        // Wide text takes two bytes per character. The product is made in 64 bits, since a count
        // of 0x80000000 would wrap to 0 in 32 bits and pass the check in Part.
        const std::string_view raw = Part(offset, isWide ? 2 * std::uint64_t{count} : count);
        const std::string text = isWide ? Utf8OfUtf16Bytes(raw, false) : device_.DecodeText(raw);
        double width = 0;
        ByteReader steps(Part(distances, std::uint64_t{count} * (options & kPairs ? 8 : 4)));
        // Adds up the advance of every character, so steps of 7, 5 and 8 give a width of 20. With
        // kPairs each step also has a vertical part, which is read and dropped. If the table is
        // missing or outside the record, the loop ends at once and the width stays 0.
        for (std::uint32_t i = 0; i < count && steps.Remaining() > 0; ++i) {
            width += steps.I32();
            if (options & kPairs) steps.I32();
        }
        device_.DrawText(at, text, width);
    }

    void DrawBitmap(ByteReader& reader, Emf type) {
        ReadRect(reader);
        const Point at = ReadPoint(reader), size = ReadPoint(reader);
        // The extents may be negative, which yields a reversed rectangle.
        const Rect target{at.x, at.y, at.x + size.x, at.y + size.y};
        const std::uint32_t operation = reader.U32();
        const Point from = ReadPoint(reader);
        reader.Skip(24 + 4 + 4);
        const std::optional<Bitmap> bitmap = ReadParts(reader);
        // BitBlt doesn't scale and has no source size, so it uses the target's. The other two
        // store theirs after the bitmap's offsets, which is why it can only be read now.
        const Point sourceSize = type == Emf::BitBlt ? size : ReadPoint(reader);
        const Rect source{from.x, from.y, from.x + sourceSize.x, from.y + sourceSize.y};
        const bool blends = type == Emf::AlphaBlend;
        // A raster operation may work without a source, for example by painting with the brush
        // alone, so a missing bitmap fills the target. Blending has nothing to draw in that case.
        if (!bitmap && !blends) device_.FillRect(target, operation);
        if (bitmap && !blends) device_.DrawBitmap(*bitmap, source, target, operation);
        if (bitmap && blends)
            device_.BlendBitmap(*bitmap, source, target, (operation >> 16 & 0xFF) / 255.0,
                                operation >> 24 & 1);
    }

    void DrawDeviceBitmap(ByteReader& reader, bool isStretched) {
        constexpr std::uint32_t kCopy = 0x00CC0020;
        ReadRect(reader);
        const Point at = ReadPoint(reader), from = ReadPoint(reader), sourceSize = ReadPoint(reader);
        const std::optional<Bitmap> bitmap = ReadParts(reader);
        reader.U32();
        const std::uint32_t operation = isStretched ? reader.U32() : kCopy;
        // The two records differ after the usage field: the stretched one has an operation and a
        // target size, the other two scan line fields that aren't used here.
        if (!isStretched) reader.Skip(8);
        const Point size = isStretched ? ReadPoint(reader) : sourceSize;
        if (!bitmap || !reader.Ok()) return;
        // These bitmaps count their rows from the bottom.
        const double top = bitmap->height - from.y - sourceSize.y;
        device_.DrawBitmap(*bitmap, {from.x, top, from.x + sourceSize.x, top + sourceSize.y},
                           {at.x, at.y, at.x + size.x, at.y + size.y}, operation);
    }

    Device device_;
    // The whole current record with its head. It is a view into the bytes given to Play and is
    // replaced for every record.
    std::string_view record_;
    // Device units per millimetre on each axis, which SetMapMode needs for physical units.
    Point perMillimeter_;
    // Whether the map mode lets records set the extents; false until SetMapMode selects such a
    // mode.
    bool mayScale_ = false;
};

}

// The frame gives the physical size: a width of 5080 is 2 inches.
std::optional<Size> GetEmfSize(std::string_view bytes) {
    const std::optional<EmfHeader> header = ReadEmfHeader(bytes);
    return header ? SizeOfInches((header->frame.right - header->frame.left) / kHundredthsPerInch,
                                 (header->frame.bottom - header->frame.top) / kHundredthsPerInch)
                  : std::nullopt;
}

bool DrawEmf(std::string_view bytes, const Size& size, Canvas& canvas) {
    const std::optional<EmfHeader> header = ReadEmfHeader(bytes);
    return header && EmfPlayer(*header, size, canvas).Play(bytes);
}

}
