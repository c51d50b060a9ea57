#pragma once

#include <map>
#include <span>
#include <variant>

#include "viewer/metafile/Metafile.h"

namespace mailer::viewer::metafile {

// x' = a x + c y + e, y' = b x + d y + f
struct Transform {
    double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

    Point Map(Point point) const { return {a * point.x + c * point.y + e, b * point.x + d * point.y + f}; }
    // Returns the transform that applies this one first.
    Transform Then(const Transform& next) const;
    double Determinant() const { return a * d - b * c; }
};

// A bitmap as metafiles store it: its header with the colours, and its pixels.
struct Bitmap {
    std::string bmp; // a whole BMP file
    int width = 0, height = 0;
};
std::optional<Bitmap> ReadBitmap(std::string_view info, std::string_view pixels);
// The same for a bitmap whose pixels follow the header.
std::optional<Bitmap> ReadPackedBitmap(std::string_view bytes);

// The state of the system's graphics output on which metafiles rely, with its commands. Both formats share
// it. Arguments are in logical units.
class Device {
public:
    Device(const Size& size, Canvas& canvas) : size_(size), canvas_(canvas) {}
    ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    // Where nothing else is said, the numbers are those of the formats.
    struct State {
        Pen pen = {}; // the width is logical, and 0 for a hairline
        Brush brush = {};
        Font font = {.family = {}, .height = 16};
        std::int32_t fontCharset = 0;
        Color textColor = 0, background = 0xFFFFFF;
        bool isOpaque = true, fillsWinding = false, isClockwise = false;
        std::uint32_t textAlign = 0, rasterOperation = 13;
        Transform world = {};
        Point windowOrigin = {}, windowExtent = {1, 1}, viewportOrigin = {}, viewportExtent = {1, 1};
        Point position = {};
    };
    State state;
    // Maps the viewport's units to pixels.
    Transform toPixels;

    void Save();
    void Restore(std::int32_t index); // Negative numbers count from the last one.

    // Objects are kept in a table and selected by their index. Unsupported ones take their place, too.
    struct Region {
        Rect bounds;
    };
    struct FontObject {
        Font font;
        std::int32_t charset = 0;
    };
    using Object = std::variant<std::monostate, Pen, Brush, FontObject, Region>;
    void SetObject(std::uint32_t index, Object object);
    void AddObject(Object object); // at the first free index
    void DeleteObject(std::uint32_t index) { objects_.erase(index); }
    void SelectObject(std::uint32_t index);
    const Region* FindRegion(std::uint32_t index) const;
    void Select(const Object& object);

    void MoveTo(Point point);
    void LineTo(Point point);
    void Polyline(std::span<const Point> points, bool continues, bool isClosed);
    void Bezier(std::span<const Point> points, bool continues);
    // Draws several lines or, if `isClosed` is set, the polygons between them.
    void Polylines(const std::vector<std::vector<Point>>& lines, bool isClosed);
    void Rectangle(const Rect& rect);
    void RoundedRectangle(const Rect& rect, Point corner);
    void Ellipse(const Rect& rect);
    enum class ArcKind { Open, OpenFromPosition, Chord, Pie };
    void Arc(const Rect& rect, Point start, Point end, ArcKind kind);

    void BeginPath();
    void EndPath() { isInPath_ = false; }
    void CloseFigure();
    void DrawPath(bool strokes, bool fills);
    void ClipToPath(Canvas::Clip mode);

    void ClipToRect(const Rect& rect, Canvas::Clip mode);
    void ClipToPixels(std::span<const Rect> rects, Canvas::Clip mode); // in the viewport's units
    void ResetClip();

    // `width` is the sum of the characters' distances, or 0.
    void DrawText(Point at, std::string text, double width);
    std::string DecodeText(std::string_view raw) const;
    void FillBackground(const Rect& rect);
    void SetPixel(Point at, Color color);

    void DrawBitmap(const Bitmap& bitmap, const Rect& source, const Rect& target, std::uint32_t operation);
    void BlendBitmap(const Bitmap& bitmap, const Rect& source, const Rect& target, double opacity,
                     bool hasAlpha);
    // Carries out an operation that needs no bitmap.
    void FillRect(const Rect& target, std::uint32_t operation);

    // Returns false once the picture has used up its share of time. The unit is about a nanosecond.
    bool Spend(double cost);
    bool HasDrawn() const { return hasDrawn_; }

private:
    Transform Total() const;
    Point ToPixel(Point point) const;
    Path PathOf(const std::vector<Point>& points, bool isClosed) const;
    Path EllipseOf(const Rect& rect, double start, double sweep) const;
    Pen PenInPixels() const;
    void Take(const Path& path, bool fills);
    void Draw(const Path& path, bool strokes, bool fills);
    void Draw(const Path& path, Pen pen, const Brush& brush);
    void DrawBitmap(const Bitmap& bitmap, const Rect& source, const Rect& target, Blend blend,
                    double opacity);
    double CostOf(const Path& path, const Pen& pen, const Brush& brush, double& length) const;
    double AreaOf(const Rect& rect) const;

    const Size size_;
    Canvas& canvas_;
    std::vector<State> saved_;
    std::map<std::uint32_t, Object> objects_;
    Path path_;
    bool isInPath_ = false, hasDrawn_ = false;
    double budget_ = 3e9;
};

// The formats have red in the lowest byte.
constexpr Color ColorOf(std::uint32_t stored) {
    return (stored & 0xFF) << 16 | (stored & 0xFF00) | (stored >> 16 & 0xFF);
}
Pen PenOf(std::uint32_t style, double width, std::uint32_t color);
Brush BrushOf(std::uint32_t style, std::uint32_t color, std::uint32_t hatch);
// Returns grey for a bitmap that is too large for a pattern.
Brush PictureBrush(const Bitmap& bitmap);

bool DrawEmf(std::string_view bytes, const Size& size, Canvas& canvas);
std::optional<Size> GetEmfSize(std::string_view bytes);
bool DrawWmf(std::string_view bytes, const Size& size, Canvas& canvas);
std::optional<Size> GetWmfSize(std::string_view bytes);

// Returns a size for these inches, or nothing if they make no sense.
std::optional<Size> SizeOfInches(double width, double height);

}
