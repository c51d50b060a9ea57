#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Pictures in the formats WMF and EMF, which are lists of drawing commands. The usual commands are supported;
// others are skipped. Nothing in a picture refers to other files.
namespace mailer::viewer::metafile {

// Everything on a canvas is in pixels, with y growing downwards. Coordinates are limited to some 30,000.
struct Point {
    double x = 0, y = 0;
};

struct Rect {
    double left = 0, top = 0, right = 0, bottom = 0; // may be reversed
};

struct PathStep {
    enum class Kind : std::uint8_t { Move, Line, Curve, Close };
    Kind kind = Kind::Move;
    Point to = {};
    Point control1 = {}, control2 = {}; // of a cubic curve
};
using Path = std::vector<PathStep>;

using Color = std::uint32_t; // 0xRRGGBB

struct Pen {
    enum class Style { None, Solid, Dash, Dot, DashDot, DashDotDot };
    enum class Cap { Round, Square, Flat };
    enum class Join { Round, Bevel, Miter };
    Style style = Style::Solid;
    double width = 1;
    Color color = 0;
    Cap cap = Cap::Round;
    Join join = Join::Round;
};

struct Brush {
    enum class Style { None, Solid, Horizontal, Vertical, Falling, Rising, Cross, DiagonalCross, Picture };
    Style style = Style::Solid;
    Color color = 0xFFFFFF;
    std::optional<Color> background = {};            // between the lines of a hatched brush
    std::shared_ptr<const std::string> picture = {}; // a small BMP file
};

struct Font {
    std::string family = {};
    double height =
        12; // from the top of the capitals' line to its bottom if `isCell` is set, otherwise the em
    bool isCell = false;
    bool isBold = false, isItalic = false, isUnderlined = false, isStruckOut = false;
    double angle = 0; // in degrees, counterclockwise
};

struct Text {
    enum class Horizontal { Left, Centre, Right };
    enum class Vertical { Top, Baseline, Bottom };
    std::string text; // one line
    Point at = {};
    Horizontal horizontal = Horizontal::Left;
    Vertical vertical = Vertical::Top;
    double width = 0; // The text is stretched to this width, unless that is 0.
    Font font = {};
    Color color = 0;
    std::optional<Color> background = {};
};

// How new pixels are combined with those below them.
enum class Blend { Copy, And, Or, Xor, Alpha };

class Canvas {
public:
    virtual ~Canvas() = default;

    virtual void Draw(const Path& path, const Pen& pen, const Brush& brush, bool fillsWinding,
                      Blend blend) = 0;
    virtual void Draw(const Text& text) = 0;
    // Draws a part of a BMP file, whose pixels may be invalid. `opacity` is between 0 and 1.
    virtual void Draw(const std::string& bmp, const Rect& source, const Rect& target, Blend blend,
                      double opacity) = 0;

    enum class Clip { Replace, Intersect, Exclude };
    virtual void SetClip(const Path& path, Clip mode) = 0;
    // Save and Restore are balanced, and nested to kMaxSaved levels at most.
    static constexpr int kMaxSaved = 64;
    virtual void Save() = 0;
    virtual void Restore() = 0;
};

struct Size {
    static constexpr int kMax = 2000;
    int width = 0, height = 0;
};

// Returns the picture's natural size on a screen, reduced to Size::kMax, or nothing if these bytes are no
// metafile.
std::optional<Size> GetSize(std::string_view bytes);

// Draws the picture, or as much of it as the limits allow. Returns false if it has nothing that can be drawn.
bool Draw(std::string_view bytes, const Size& size, Canvas& canvas);

}
