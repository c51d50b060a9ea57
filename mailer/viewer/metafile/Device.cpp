/*
 * Turns drawing commands in logical units into paths, text and bitmaps in pixels for a Canvas.
 * Most shapes become a Path and go to Take, which adds them to the path under construction or
 * draws them at once with the selected pen and brush. Callers set the state directly or select
 * from the object table, while Save and Restore keep the state and the canvas in step. Spend
 * charges estimated costs to one budget, and once that is used up, further drawing is skipped.
 */
#include "viewer/metafile/Device.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "core/ByteReader.h"
#include "core/Unicode.h"
#include "message/charsets/Charset.h"
#include "message/charsets/UserCharsets.h"

namespace mailer::viewer::metafile {

namespace {

// Coordinates and lengths here are in pixels, after the transform.
constexpr double kMaxCoordinate = 30'000, kMaxDashed = 50'000;
constexpr std::size_t kMaxPath = 500'000, kMaxObjects = 65'536, kMaxText = 10'000;
constexpr double kRightAngle = std::numbers::pi / 2;

// Numbers of the formats.
constexpr std::uint32_t kPatternCopy = 0x00F00021, kPatternInvert = 0x005A0049, kBlackness = 0x00000042,
                        kWhiteness = 0x00FF0062, kInvert = 0x00550009;

struct BitmapOperation {
    std::uint32_t number;
    Blend blend;
};
// These operations combine the bitmap with what is already in the image. DrawBitmap makes a plain
// copy for a number that is neither here nor a fill.
constexpr BitmapOperation kBitmapOperations[] = {
    {0x008800C6, Blend::And}, {0x00EE0086, Blend::Or}, {0x00660046, Blend::Xor}};

// Extreme transforms can yield infinity or NaN. Both become 0, since std::clamp would hand a NaN
// on.
double Clamp(double value) {
    return std::isfinite(value) ? std::clamp(value, -kMaxCoordinate, kMaxCoordinate) : 0;
}

// The corners follow the outline, so that PathOf can join neighbours. ClipToPixels relies on there
// being four.
std::vector<Point> CornersOf(const Rect& rect) {
    return {
        {rect.left, rect.top}, {rect.right, rect.top}, {rect.right, rect.bottom}, {rect.left, rect.bottom}};
}

double Distance(Point from, Point to) { return std::hypot(to.x - from.x, to.y - from.y); }

}

// Multiplies the two matrices. The new offset is this one's offset mapped by the next: doubling
// with e = 3, followed by a scale of 10, gives a = 20 and e = 30.
Transform Transform::Then(const Transform& next) const {
    const Point origin = next.Map({e, f});
    return {next.a * a + next.c * b,
            next.b * a + next.d * b,
            next.a * c + next.c * d,
            next.b * c + next.d * d,
            origin.x,
            origin.y};
}

// ---- Bitmaps

std::optional<Bitmap> ReadBitmap(std::string_view info, std::string_view pixels) {
    constexpr std::uint32_t kOldHeader = 12, kHeader = 40, kLastHeader = 124, kFileHeader = 14;
    constexpr std::uint32_t kPlain = 0, kBitFields = 3;
    ByteReader reader(info);
    const std::uint32_t headerSize = reader.U32();
    const bool isOld = headerSize == kOldHeader;
    // The old header has 16-bit sides without a sign. The longer ones begin with the same 40
    // bytes, so the reads below fit them all.
    if (!isOld && (headerSize < kHeader || headerSize > kLastHeader)) return std::nullopt;
    const std::int64_t width = isOld ? reader.U16() : reader.I32(),
                       height = isOld ? reader.U16() : reader.I32();
    reader.U16();
    const std::uint16_t bits = reader.U16();
    const std::uint32_t compression = isOld ? kPlain : reader.U32();
    constexpr std::int64_t kMaxSide = 16'384;
    // A negative height is valid and means that the rows run from top to bottom. The limits also
    // keep the size computed below within 1 GB, so that it cannot overflow.
    if (!reader.Ok() || width <= 0 || height == 0 || width > kMaxSide || std::abs(height) > kMaxSide ||
        bits == 0 || bits > 32 || compression > kBitFields)
        return std::nullopt;
    // Rows are padded to a multiple of 4 bytes. A row of 3 pixels with 24 bits has 72 bits, which
    // makes (72 + 31) / 32 = 3 units, or 12 bytes.
    const std::uint64_t needed = static_cast<std::uint64_t>((width * bits + 31) / 32 * 4 * std::abs(height));
    // Run-length compressed pixels, the kinds 1 and 2, have no size that follows from the sides,
    // so they pass without this check.
    if ((compression == kPlain || compression == kBitFields) && pixels.size() < needed) return std::nullopt;

    Bitmap bitmap{{}, static_cast<int>(width), static_cast<int>(std::abs(height))};
    bitmap.bmp.reserve(kFileHeader + info.size() + pixels.size());
    ByteWriter writer(bitmap.bmp);
    writer.Bytes("BM");
    writer.U32(static_cast<std::uint32_t>(kFileHeader + info.size() + pixels.size()));
    writer.U32(0);
    // The pixels start right after the header and colours, so `info` must hold exactly these and
    // no gap.
    writer.U32(static_cast<std::uint32_t>(kFileHeader + info.size()));
    writer.Bytes(info);
    writer.Bytes(pixels);
    return bitmap;
}

std::optional<Bitmap> ReadPackedBitmap(std::string_view bytes) {
    constexpr std::uint32_t kOldHeader = 12, kHeader = 40, kBitFields = 3, kMaxColors = 256;
    ByteReader reader(bytes);
    const std::uint32_t headerSize = reader.U32();
    // Finds where the pixels begin by adding the colour table, and any masks, to the header's
    // size.
    std::uint64_t infoSize = headerSize;
    if (headerSize == kOldHeader) {
        reader.Skip(6);
        const std::uint16_t bits = reader.U16();
        // The old format has 3 bytes for a colour and always a full table: 4 bits give 3 << 4 = 48
        // bytes.
        if (bits <= 8) infoSize += 3u << bits;
    } else {
        reader.Skip(10);
        const std::uint16_t bits = reader.U16();
        const std::uint32_t compression = reader.U32();
        reader.Skip(12);
        const std::uint32_t colors = reader.U32();
        // The three colour masks follow a header of 40 bytes. Longer headers contain them already.
        if (compression == kBitFields && headerSize == kHeader) infoSize += 12;
        // A count of 0 means a full table up to 8 bits and none above. With 4 bits and a header of
        // 40 bytes, the pixels start at 40 + 4 * 16 = 104.
        infoSize += 4 * std::min(colors != 0 || bits > 8 ? colors : 1u << bits, kMaxColors);
    }
    if (!reader.Ok() || infoSize > bytes.size()) return std::nullopt;
    return ReadBitmap(bytes.substr(0, infoSize), bytes.substr(infoSize));
}

// ---- Objects

Pen PenOf(std::uint32_t style, double width, std::uint32_t color) {
    // The lowest four bits of `style` select the line style, bits 8 to 11 the cap and bits 12 to
    // 15 the join. For example, 0x1102 is a dotted line with a square cap and a bevel join. A
    // number beyond the end of a table takes its last entry.
    constexpr Pen::Style kStyles[] = {Pen::Style::Solid,   Pen::Style::Dash,       Pen::Style::Dot,
                                      Pen::Style::DashDot, Pen::Style::DashDotDot, Pen::Style::None,
                                      Pen::Style::Solid,   Pen::Style::Dash,       Pen::Style::Dot};
    constexpr Pen::Cap kCaps[] = {Pen::Cap::Round, Pen::Cap::Square, Pen::Cap::Flat};
    constexpr Pen::Join kJoins[] = {Pen::Join::Round, Pen::Join::Bevel, Pen::Join::Miter};
    return {.style = kStyles[std::min<std::size_t>(style & 0xF, std::size(kStyles) - 1)],
            .width = std::abs(width),
            .color = ColorOf(color),
            .cap = kCaps[std::min<std::size_t>(style >> 8 & 0xF, std::size(kCaps) - 1)],
            .join = kJoins[std::min<std::size_t>(style >> 12 & 0xF, std::size(kJoins) - 1)]};
}

Brush BrushOf(std::uint32_t style, std::uint32_t color, std::uint32_t hatch) {
    constexpr Brush::Style kHatches[] = {Brush::Style::Horizontal, Brush::Style::Vertical,
                                         Brush::Style::Falling,    Brush::Style::Rising,
                                         Brush::Style::Cross,      Brush::Style::DiagonalCross};
    constexpr std::uint32_t kNone = 1, kHatched = 2;
    // Style numbers other than the two below keep the default style, so they paint with the plain
    // colour.
    Brush brush{.color = ColorOf(color)};
    if (style == kNone) brush.style = Brush::Style::None;
    if (style == kHatched) brush.style = kHatches[std::min<std::size_t>(hatch, std::size(kHatches) - 1)];
    return brush;
}

Brush PictureBrush(const Bitmap& bitmap) {
    constexpr int kMaxSide = 64;
    if (bitmap.width > kMaxSide || bitmap.height > kMaxSide) return {.color = 0x808080};
    // The brush is copied into the state, the object table and the saved states. Sharing the
    // picture keeps those copies cheap.
    return {.style = Brush::Style::Picture, .picture = std::make_shared<const std::string>(bitmap.bmp)};
}

void Device::SetObject(std::uint32_t index, Object object) {
    // An index in use gets the new object. The limit keeps a picture from filling the memory with
    // objects.
    if (objects_.size() < kMaxObjects) objects_.insert_or_assign(index, std::move(object));
}

void Device::AddObject(Object object) {
    std::uint32_t free = 0;
    // The map is sorted, so the first key that differs from the running count marks a gap. With 0,
    // 1 and 3 taken, the new object gets 2.
    for (const auto& [index, taken] : objects_) {
        if (index != free) break;
        ++free;
    }
    // The search is charged by its length. Otherwise a picture with many thousands of objects
    // could take quadratic time at no cost.
    if (Spend(10.0 * free)) SetObject(free, std::move(object));
}

void Device::SelectObject(std::uint32_t index) {
    // An index without an object leaves the selection as it is.
    if (const auto found = objects_.find(index); found != objects_.end()) Select(found->second);
}

// Returns null if the index is free or holds another kind of object. The pointer is good until
// that entry is replaced or deleted.
const Device::Region* Device::FindRegion(std::uint32_t index) const {
    const auto found = objects_.find(index);
    return found == objects_.end() ? nullptr : std::get_if<Region>(&found->second);
}

// Copies the object into the state, so deleting it from the table later does not affect what is
// selected. Regions and the empty placeholder of an unsupported object change nothing.
void Device::Select(const Object& object) {
    if (const auto* pen = std::get_if<Pen>(&object)) state.pen = *pen;
    if (const auto* brush = std::get_if<Brush>(&object)) state.brush = *brush;
    if (const auto* font = std::get_if<FontObject>(&object)) {
        state.font = font->font;
        state.fontCharset = font->charset;
    }
}

void Device::Save() {
    // At the limit neither side saves, so that `saved_` and the canvas keep the same depth.
    if (saved_.size() == Canvas::kMaxSaved) return;
    saved_.push_back(state);
    canvas_.Save();
}

void Device::Restore(std::int32_t index) {
    // Positive numbers count from 1. With three saved states, -1 leads to target 2 and undoes one
    // Save, while 1 leads to target 0 and undoes all three. 0 and numbers out of range do nothing.
    const std::int64_t count = std::ssize(saved_), target = index < 0 ? count + index : index - 1;
    if (target < 0 || target >= count) return;
    // The state must be copied before the loop, which removes its entry together with the later
    // ones.
    state = saved_[static_cast<std::size_t>(target)];
    for (; std::ssize(saved_) > target; saved_.pop_back()) canvas_.Restore();
}

Device::~Device() {
    // Undoes each Save that had no Restore, so that the canvas goes back to its owner with its own
    // states balanced.
    for (; !saved_.empty(); saved_.pop_back()) canvas_.Restore();
}

// ---- Coordinates

Transform Device::Total() const {
    // An extent of 0 would divide by zero, so that axis keeps its scale.
    const auto ratio = [](double to, double from) { return from == 0 ? 1 : to / from; };
    Transform page;
    page.a = ratio(state.viewportExtent.x, state.windowExtent.x);
    page.d = ratio(state.viewportExtent.y, state.windowExtent.y);
    // Puts the window's origin on the viewport's. With extents of 1000 and 500, a window origin of
    // 100 and a viewport origin of 20, the scale is 0.5 and the offset 20 - 50 = -30, so 100 maps
    // to 20.
    page.e = state.viewportOrigin.x - state.windowOrigin.x * page.a;
    page.f = state.viewportOrigin.y - state.windowOrigin.y * page.d;
    // The order matters: the world transform works on logical units, the page on its result, and
    // `toPixels` comes last.
    return state.world.Then(page).Then(toPixels);
}

Point Device::ToPixel(Point point) const {
    const Point pixel = Total().Map(point);
    return {Clamp(pixel.x), Clamp(pixel.y)};
}

Path Device::PathOf(const std::vector<Point>& points, bool isClosed) const {
    // Computed once for the whole list, as ToPixel would build it anew for each point.
    const Transform total = Total();
    Path path;
    path.reserve(points.size() + 1);
    for (const Point& point : points) {
        const Point pixel = total.Map(point);
        path.push_back(
            {path.empty() ? PathStep::Kind::Move : PathStep::Kind::Line, {Clamp(pixel.x), Clamp(pixel.y)}});
    }
    // The closing step repeats the first point, which lets CostOf measure the last side like any
    // other line.
    if (isClosed && !path.empty()) path.push_back({PathStep::Kind::Close, path.front().to});
    return path;
}

Path Device::EllipseOf(const Rect& rect, double start, double sweep) const {
    const Point centre{(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2};
    const double width = (rect.right - rect.left) / 2, height = (rect.bottom - rect.top) / 2;
    // Returns the point at `angle`, moved along the tangent by `along` radii. Angles grow from the
    // x axis towards the y axis, and 0 is the right end.
    const auto at = [&](double angle, double along) {
        const double x = std::cos(angle), y = std::sin(angle);
        return ToPixel({centre.x + width * (x - along * y), centre.y + height * (y + along * x)});
    };
    // One curve covers at most a quarter turn, because a longer one would visibly leave the
    // ellipse. The small subtraction keeps a rounding error from adding a fifth piece to a full
    // turn.
    const int pieces = std::max(1, static_cast<int>(std::ceil(std::abs(sweep) / kRightAngle - 1e-9)));
    // This is the usual length of the control lines for an arc drawn as a cubic curve, about 0.552
    // radii for a quarter. A negative sweep makes both values negative, and the curve runs
    // backwards.
    const double step = sweep / pieces, along = 4.0 / 3 * std::tan(step / 4);
    Path path{{PathStep::Kind::Move, at(start, 0)}};
    for (int piece = 0; piece < pieces; ++piece, start += step)
        path.push_back(
            {PathStep::Kind::Curve, at(start + step, 0), at(start, along), at(start + step, -along)});
    return path;
}

double Device::AreaOf(const Rect& rect) const {
    // Measures the part of a side that lies within the image, with its ends in either order. From
    // -10 to 50 with a limit of 40 gives 40, and a side wholly outside gives 0.
    const auto length = [](double a, double b, int limit) {
        return std::max(0.0, std::min<double>(limit, std::max(a, b)) - std::max(0.0, std::min(a, b)));
    };
    return length(rect.left, rect.right, size_.width) * length(rect.top, rect.bottom, size_.height);
}

// ---- Drawing

bool Device::Spend(double cost) {
    // The cost is taken even if the answer is no, so after the first refusal the later calls fail
    // as well.
    budget_ -= cost;
    return budget_ > 0;
}

double Device::CostOf(const Path& path, const Pen& pen, const Brush& brush, double& length) const {
    const double visible = 2.0 * (size_.width + size_.height);
    // The bounds start inside out, so that the first point replaces all four sides.
    Rect bounds{kMaxCoordinate, kMaxCoordinate, -kMaxCoordinate, -kMaxCoordinate};
    double cost = 1000;
    Point from;
    // Extends the bounds by a point and, for a line, adds its cost. `length` gets the full
    // distance, while the cost counts just as much of it as could be visible.
    const auto add = [&](Point to, bool isLine) {
        bounds = {std::min(bounds.left, to.x), std::min(bounds.top, to.y), std::max(bounds.right, to.x),
                  std::max(bounds.bottom, to.y)};
        if (isLine) {
            const double distance = Distance(from, to);
            length += distance;
            cost += 100 + 5 * std::min<double>(std::abs(to.y - from.y), size_.height);
            if (pen.style != Pen::Style::None) cost += 3 * pen.width * std::min(distance, visible);
        }
        from = to;
    };
    for (const PathStep& step : path) {
        // A curve is measured along its control points. That way is never shorter than the curve
        // itself.
        if (step.kind == PathStep::Kind::Curve) {
            add(step.control1, true);
            add(step.control2, true);
        }
        add(step.to, step.kind != PathStep::Kind::Move);
    }
    if (brush.style != Brush::Style::None) cost += 3 * AreaOf(bounds);
    return cost;
}

Pen Device::PenInPixels() const {
    Pen pen = state.pen;
    // The root of the determinant is the mean scale of both axes. Scales of 4 and 9 give 6, so a
    // width of 2 becomes 12 pixels.
    const double scale = std::sqrt(std::abs(Total().Determinant()));
    // The lower limit gives a hairline, whose width is 0, one pixel.
    pen.width = std::isfinite(scale) ? std::clamp<double>(pen.width * scale, 1, Size::kMax) : 1;
    return pen;
}

void Device::Take(const Path& path, bool fills) {
    // Within a path `fills` has no effect, since DrawPath or ClipToPath decides later what becomes
    // of the shapes.
    if (!isInPath_) return Draw(path, true, fills);
    // The steps are already in pixels, so later changes of the transform do not move them. A shape
    // that would exceed the limit is left out whole.
    if (path_.size() + path.size() <= kMaxPath) path_.insert(path_.end(), path.begin(), path.end());
}

void Device::Draw(const Path& path, bool strokes, bool fills) {
    Pen pen = PenInPixels();
    Brush brush = state.brush;
    if (!strokes) pen.style = Pen::Style::None;
    if (!fills) brush.style = Brush::Style::None;
    // Hatches and the like have gaps, which an opaque state fills with the background colour.
    if (state.isOpaque && brush.style != Brush::Style::Solid) brush.background = state.background;
    Draw(path, pen, brush);
}

void Device::Draw(const Path& path, Pen pen, const Brush& brush) {
    constexpr std::uint32_t kBlack = 1, kNot = 6, kXor = 7, kAnd = 9, kNothing = 11, kOr = 15, kWhite = 16;
    const std::uint32_t operation = state.rasterOperation;
    // A path of a single step has no line or area to draw.
    if ((pen.style == Pen::Style::None && brush.style == Brush::Style::None) || operation == kNothing ||
        path.size() < 2)
        return;
    double length = 0;
    if (!Spend(CostOf(path, pen, brush, length))) return;
    // Otherwise a long line could have millions of dashes.
    if (pen.style != Pen::Style::None && length > kMaxDashed) pen.style = Pen::Style::Solid;
    Brush filled = brush;
    // Black and white ignore the colours of pen and brush. Inverting is an exclusive or with
    // white: 0x123456 becomes 0xEDCBA9.
    if (operation == kBlack || operation == kWhite || operation == kNot)
        pen.color = filled.color = operation == kBlack ? 0 : 0xFFFFFF;
    // Operations without an entry here are drawn as a plain copy.
    const Blend blend = operation == kNot || operation == kXor ? Blend::Xor
                        : operation == kAnd                    ? Blend::And
                        : operation == kOr                     ? Blend::Or
                                                               : Blend::Copy;
    hasDrawn_ = true;
    canvas_.Draw(path, pen, filled, state.fillsWinding, blend);
}

void Device::MoveTo(Point point) {
    state.position = point;
    // Within a path a move starts a new figure. Elsewhere the position alone is enough, as the
    // next line reads it.
    if (isInPath_) Take({{PathStep::Kind::Move, ToPixel(point)}}, false);
}

void Device::LineTo(Point point) { Polyline({&point, 1}, true, false); }

void Device::Polyline(std::span<const Point> points, bool continues, bool isClosed) {
    if (points.empty()) return;
    std::vector<Point> all;
    if (continues) all.push_back(state.position);
    all.insert(all.end(), points.begin(), points.end());
    Path path = PathOf(all, isClosed);
    // PathOf starts with a move to the current position. Within a path that would break the figure
    // in two, so the lines go on from its last point instead. An empty path still needs the move.
    if (continues && isInPath_ && !path_.empty()) path.erase(path.begin());
    if (continues) state.position = points.back();
    Take(path, isClosed);
}

void Device::Bezier(std::span<const Point> points, bool continues) {
    if (!continues && points.empty()) return;
    // Without `continues` the first point is the start. The rest come in threes, two control
    // points and an end, so 7 points make two curves. An incomplete group at the end is ignored.
    const Point start = continues ? state.position : points.front();
    if (!continues) points = points.subspan(1);
    Path path;
    if (!continues || !isInPath_ || path_.empty()) path.push_back({PathStep::Kind::Move, ToPixel(start)});
    for (; points.size() >= 3; points = points.subspan(3)) {
        // A step has its end before the control points, unlike the stored order.
        path.push_back({PathStep::Kind::Curve, ToPixel(points[2]), ToPixel(points[0]), ToPixel(points[1])});
        if (continues) state.position = points[2];
    }
    Take(path, false);
}

void Device::Polylines(const std::vector<std::vector<Point>>& lines, bool isClosed) {
    // The figures are drawn as one path, so that the fill rule applies to them together. Drawn one
    // by one, an inner polygon would be filled instead of leaving a hole.
    Path all;
    for (const std::vector<Point>& line : lines) {
        const Path path = PathOf(line, isClosed);
        all.insert(all.end(), path.begin(), path.end());
    }
    Take(all, isClosed);
}

void Device::Rectangle(const Rect& rect) { Take(PathOf(CornersOf(rect), true), true); }

void Device::RoundedRectangle(const Rect& rect, Point corner) {
    // `corner` is the full size of the ellipse whose quarters round the corners, and it cannot
    // exceed the rectangle.
    const double width = std::min(std::abs(corner.x), std::abs(rect.right - rect.left)),
                 height = std::min(std::abs(corner.y), std::abs(rect.bottom - rect.top));
    // The quarters below assume sorted sides. With a mirrored rectangle they would bend the wrong
    // way.
    const double left = std::min(rect.left, rect.right), right = std::max(rect.left, rect.right),
                 top = std::min(rect.top, rect.bottom), bottom = std::max(rect.top, rect.bottom);
    Path path;
    const auto add = [&](const Rect& around, double start) {
        Path quarter = EllipseOf(around, start, kRightAngle);
        // Turning the move into a line draws the straight side from the end of the previous
        // quarter. With a corner 20 wide, the top side runs from left + 10 to right - 10.
        if (!path.empty()) quarter.front().kind = PathStep::Kind::Line;
        path.insert(path.end(), quarter.begin(), quarter.end());
    };
    // The quarters go from the left end over the top, so each starts where the side from the one
    // before it ends.
    add({left, top, left + width, top + height}, 2 * kRightAngle);
    add({right - width, top, right, top + height}, 3 * kRightAngle);
    add({right - width, bottom - height, right, bottom}, 0);
    add({left, bottom - height, left + width, bottom}, kRightAngle);
    path.push_back({PathStep::Kind::Close, path.front().to});
    Take(path, true);
}

void Device::Ellipse(const Rect& rect) {
    Path path = EllipseOf(rect, 0, 4 * kRightAngle);
    path.push_back({PathStep::Kind::Close, path.front().to});
    Take(path, true);
}

void Device::Arc(const Rect& rect, Point start, Point end, ArcKind kind) {
    const Point centre{(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2};
    const double width = (rect.right - rect.left) / 2, height = (rect.bottom - rect.top) / 2;
    // A flat ellipse has no angles, and angleOf would divide by zero.
    if (width == 0 || height == 0) return;
    // Dividing by the radii turns the ellipse into a circle, so `point` gives a direction and need
    // not lie on the curve. For radii of 100 and 50, the point (100, 50) from the centre is at 45
    // degrees.
    const auto angleOf = [&](Point point) {
        return std::atan2((point.y - centre.y) / height, (point.x - centre.x) / width);
    };
    const double first = angleOf(start);
    double sweep = angleOf(end) - first;
    if (!std::isfinite(sweep)) return;
    // The direction is meant as it is seen.
    const bool grows = state.isClockwise == (Total().Determinant() * width * height > 0);
    // Makes the sign of the sweep match the direction. From 0 to a quarter turn against the
    // growing angles, it becomes 90 - 360 = -270 degrees. Equal angles give a full turn.
    if (grows && sweep <= 0) sweep += 4 * kRightAngle;
    if (!grows && sweep >= 0) sweep -= 4 * kRightAngle;
    Path path = EllipseOf(rect, first, sweep);
    if (kind == ArcKind::OpenFromPosition) {
        // Joins the position to the arc's start with a line. The move is needed just where no
        // figure exists that the line could continue.
        path.front().kind = PathStep::Kind::Line;
        if (!isInPath_ || path_.empty())
            path.insert(path.begin(), {PathStep::Kind::Move, ToPixel(state.position)});
        // The position is kept in logical units, so the end is computed again instead of being
        // taken from the path's pixels.
        state.position = {centre.x + width * std::cos(first + sweep),
                          centre.y + height * std::sin(first + sweep)};
    }
    const bool isClosed = kind == ArcKind::Chord || kind == ArcKind::Pie;
    // The line to the centre is one side of the slice, and the closing step draws the other. A
    // chord closes straight from end to start.
    if (kind == ArcKind::Pie) path.push_back({PathStep::Kind::Line, ToPixel(centre)});
    if (isClosed) path.push_back({PathStep::Kind::Close, path.front().to});
    Take(path, isClosed);
}

void Device::BeginPath() {
    // Steps left from an earlier path that was never drawn are dropped.
    path_.clear();
    isInPath_ = true;
}

void Device::CloseFigure() {
    if (!path_.empty() && path_.size() < kMaxPath) path_.push_back({PathStep::Kind::Close, path_.back().to});
}

void Device::DrawPath(bool strokes, bool fills) {
    isInPath_ = false;
    // Emptying the path makes a second call draw nothing. Leaving path mode first has no effect on
    // this Draw, which does not go through Take.
    Draw(std::exchange(path_, {}), strokes, fills);
}

// ---- Clipping

void Device::ClipToPath(Canvas::Clip mode) {
    isInPath_ = false;
    const Path path = std::exchange(path_, {});
    double length = 0;
    // An empty path or a single point leaves the clip as it is. The path is used up in either
    // case.
    if (path.size() > 1 && Spend(CostOf(path, {.style = Pen::Style::None}, {}, length)))
        canvas_.SetClip(path, mode);
}

void Device::ClipToRect(const Rect& rect, Canvas::Clip mode) {
    if (Spend(50'000)) canvas_.SetClip(PathOf(CornersOf(rect), true), mode);
}

void Device::ClipToPixels(std::span<const Rect> rects, Canvas::Clip mode) {
    Path path;
    for (const Rect& rect : rects)
        for (const Point& corner : CornersOf(rect)) {
            // The rectangles are already in the viewport's units, so the world transform and the
            // window must not be applied again.
            const Point pixel = toPixels.Map(corner);
            // Every rectangle adds four steps, so a multiple of four marks the start of the next
            // one.
            const bool isFirst = path.size() % 4 == 0;
            path.push_back(
                {isFirst ? PathStep::Kind::Move : PathStep::Kind::Line, {Clamp(pixel.x), Clamp(pixel.y)}});
        }
    double length = 0;
    if (Spend(50'000 + CostOf(path, {.style = Pen::Style::None}, {}, length))) canvas_.SetClip(path, mode);
}

void Device::ResetClip() {
    const double width = size_.width, height = size_.height;
    // The whole image serves as the clip. Its corners are in pixels and skip the transform.
    if (Spend(50'000))
        canvas_.SetClip({{PathStep::Kind::Move, {0, 0}},
                         {PathStep::Kind::Line, {width, 0}},
                         {PathStep::Kind::Line, {width, height}},
                         {PathStep::Kind::Line, {0, height}},
                         {PathStep::Kind::Close, {0, 0}}},
                        Canvas::Clip::Replace);
}

// ---- Text

std::string Device::DecodeText(std::string_view raw) const {
    const Charset* charset = FindCharsetByCodePage(FontCharsetToCodePage(state.fontCharset));
    // Without a known charset for the font, the bytes are still turned into text by a general
    // rule.
    return charset ? charset->Decode(raw) : TextOfBytes(raw);
}

void Device::DrawText(Point at, std::string text, double width) {
    constexpr std::uint32_t kFromPosition = 1, kHorizontal = 6, kRight = 2, kCentre = 6, kVertical = 24,
                            kBottom = 8, kBaseline = 24;
    std::erase_if(text, [](char c) { return static_cast<unsigned char>(c) < ' '; });
    const Transform total = Total();
    // The height follows the y axis, so it is scaled by the length to which one vertical unit is
    // mapped. This also holds under rotation.
    const double scale = std::hypot(total.c, total.d);
    Text shown{.text = std::move(text), .font = state.font, .color = state.textColor};
    shown.font.height *= scale;
    // Text has no outline here, so it is left out while a path is being built. The cost grows with
    // the square of the height, as the area of the characters does.
    if (shown.text.empty() || shown.text.size() > kMaxText || isInPath_ || !std::isfinite(scale) ||
        shown.font.height < 1 || shown.font.height > Size::kMax ||
        !Spend(static_cast<double>(shown.text.size()) * (2000 + 2 * shown.font.height * shown.font.height)))
        return;
    const std::uint32_t align = state.textAlign;
    shown.at = ToPixel(align & kFromPosition ? state.position : at);
    // The alignments share bits: centre is 6 and contains the 2 of right. The masked value must
    // therefore be compared as a whole, and the same goes for bottom and baseline.
    if ((align & kHorizontal) == kRight) shown.horizontal = Text::Horizontal::Right;
    if ((align & kHorizontal) == kCentre) shown.horizontal = Text::Horizontal::Centre;
    if ((align & kVertical) == kBottom) shown.vertical = Text::Vertical::Bottom;
    if ((align & kVertical) == kBaseline) shown.vertical = Text::Vertical::Baseline;
    shown.width = Clamp(std::abs(width) * std::hypot(total.a, total.b));
    // Converts the rotation of the world transform from radians to degrees. With a = 0 and b = 1
    // it is 90, which is subtracted because the font's angle counts the other way.
    shown.font.angle -= std::atan2(state.world.b, state.world.a) * 90 / kRightAngle;
    if (!std::isfinite(shown.font.angle)) shown.font.angle = 0;
    if (state.isOpaque) shown.background = state.background;
    // Moves on in logical units, so that the next text from the position follows this one.
    if (align & kFromPosition) state.position.x += width;
    hasDrawn_ = true;
    canvas_.Draw(shown);
}

void Device::FillBackground(const Rect& rect) {
    // Draws directly instead of through Take, so the rectangle appears even while a path is being
    // built. The current raster operation still applies.
    Draw(PathOf(CornersOf(rect), true), {.style = Pen::Style::None}, {.color = state.background});
}

void Device::SetPixel(Point at, Color color) {
    // FillBackground reads its colour from the state, so the pixel's colour stands in for the
    // background during the call. The pixel is one logical unit wide and high, which may cover
    // several pixels of the image.
    const Color before = std::exchange(state.background, color);
    FillBackground({at.x, at.y, at.x + 1, at.y + 1});
    state.background = before;
}

// ---- Pictures

void Device::DrawBitmap(const Bitmap& bitmap, const Rect& source, const Rect& target,
                        std::uint32_t operation) {
    // These operations do not depend on the bitmap, so its contents are not needed.
    for (const std::uint32_t fill : {kPatternCopy, kPatternInvert, kBlackness, kWhiteness, kInvert})
        if (operation == fill) return FillRect(target, operation);
    const auto* known = std::ranges::find(kBitmapOperations, operation, &BitmapOperation::number);
    DrawBitmap(bitmap, source, target, known == std::end(kBitmapOperations) ? Blend::Copy : known->blend, 1);
}

void Device::BlendBitmap(const Bitmap& bitmap, const Rect& source, const Rect& target, double opacity,
                         bool hasAlpha) {
    DrawBitmap(bitmap, source, target, hasAlpha ? Blend::Alpha : Blend::Copy, opacity);
}

void Device::DrawBitmap(const Bitmap& bitmap, const Rect& source, const Rect& target, Blend blend,
                        double opacity) {
    // Mapping two opposite corners keeps the target parallel to the sides of the image. In a
    // mirrored target, the left may be greater than the right, which the canvas receives
    // unchanged.
    const Point from = ToPixel({target.left, target.top}), to = ToPixel({target.right, target.bottom});
    const Rect pixels{from.x, from.y, to.x, to.y};
    const double area = AreaOf(pixels);
    // A target outside the image costs nothing. Otherwise the whole bitmap counts, even if
    // `source` is a small part of it, in addition to the visible area.
    if (area == 0 || !Spend(10'000 + 10.0 * bitmap.width * bitmap.height + 10 * area)) return;
    hasDrawn_ = true;
    canvas_.Draw(bitmap.bmp, source, pixels, blend, opacity);
}

void Device::FillRect(const Rect& target, std::uint32_t operation) {
    constexpr std::uint32_t kCopy = 13, kXor = 7;
    Brush brush = state.brush;
    if (operation == kBlackness) brush = {.color = 0};
    // Inverting uses white with an exclusive or, while the pattern variant does the same with the
    // selected brush.
    if (operation == kWhiteness || operation == kInvert) brush = {.color = 0xFFFFFF};
    const bool inverts = operation == kInvert || operation == kPatternInvert;
    if (!inverts && operation != kBlackness && operation != kWhiteness && operation != kPatternCopy) return;
    // Draw takes its operation from the state, so the fill's own one replaces it for this call and
    // the old one returns afterwards.
    const std::uint32_t before = std::exchange(state.rasterOperation, inverts ? kXor : kCopy);
    Draw(PathOf(CornersOf(target), true), {.style = Pen::Style::None}, brush);
    state.rasterOperation = before;
}

}
