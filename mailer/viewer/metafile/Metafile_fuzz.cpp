#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "viewer/metafile/Metafile.h"

namespace mailer::viewer::metafile {
namespace {

// Checks what a canvas may rely on.
class CheckingCanvas final : public Canvas {
public:
    void Draw(const Path& path, const Pen& pen, const Brush&, bool, Blend) override {
        Check(path);
        if (!(pen.width <= Size::kMax)) std::abort();
    }
    void Draw(const Text& text) override {
        Check(text.at);
        if (!(text.font.height <= Size::kMax) || !std::isfinite(text.width) ||
            !std::isfinite(text.font.angle))
            std::abort();
    }
    void Draw(const std::string&, const Rect&, const Rect& target, Blend, double opacity) override {
        Check({target.left, target.top});
        Check({target.right, target.bottom});
        if (!(opacity >= 0 && opacity <= 1)) std::abort();
    }
    void SetClip(const Path& path, Clip) override { Check(path); }
    void Save() override {
        if (++saved_ > kMaxSaved) std::abort();
    }
    void Restore() override {
        if (--saved_ < 0) std::abort();
    }

private:
    static void Check(Point point) {
        if (!(std::abs(point.x) <= 30'000 && std::abs(point.y) <= 30'000)) std::abort();
    }
    static void Check(const Path& path) {
        if (path.empty()) std::abort();
        for (const PathStep& step : path)
            for (const Point& point : {step.to, step.control1, step.control2}) Check(point);
    }

    int saved_ = 0;
};

}
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer::viewer::metafile;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    CheckingCanvas canvas;
    if (const auto natural = GetSize(input)) Draw(input, *natural, canvas);
    return 0;
}
