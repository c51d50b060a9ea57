#pragma once

#include <map>
#include <string>

#include "html/css/StyleInfo.h"
#include "html/layout/LayoutHost.h"

namespace mailer::html {

// For tests and the fuzz target: a host whose measurements depend on no installed font. Every character is
// 10 pixels wide, and a line is 20 pixels high with an ascent of 16.
class FixedMetrics : public LayoutHost {
public:
    const TDtdFont& GetFont(const TTextStyleInfo&) override { return font_; }
    std::optional<Size> PictureSize(std::string_view source) override {
        const auto picture = pictures.find(std::string(source));
        return picture == pictures.end() ? std::nullopt : std::optional(picture->second);
    }
    std::optional<Control> CreateControl(const TCssTag&, const TCssTag*) override {
        return Control{0, {100, 25}};
    }

    std::map<std::string, Size> pictures{{"200x100", {200, 100}}};

private:
    struct Font : TDtdFont {
        Font() {
            family = "Test";
            height = 20;
            ascent = 16;
            spaceWidth = 10;
        }
        float Width(std::u16string_view text) const override {
            return 10.0f * static_cast<float>(text.size());
        }
    } font_;
};

}
