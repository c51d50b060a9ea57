#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "html/layout/Geometry.h"

namespace mailer::html {

struct TCssTag;
struct TTextStyleInfo;

// A font as the layout sees it.
class TDtdFont {
public:
    virtual ~TDtdFont() = default;

    virtual float Width(std::u16string_view text) const = 0;
    // Faster than Width for scripts that need shaping, and usually a little too wide for them.
    virtual float EstimateWidth(std::u16string_view text) const { return Width(text); }
    // Returns the x of the caret in front of `text[index]`. It need not grow with `index`, because text may
    // run from right to left.
    virtual float CaretX(std::u16string_view text, int index) const { return Width(text.substr(0, index)); }
    // Returns the caret index nearest to `x`.
    virtual int CaretIndex(std::u16string_view text, float x) const;

    std::string family; // The first name of the family list.
    int height = 0;
    int ascent = 0;
    float spaceWidth = 0;
};

// What the layout needs from the window system. The layout itself opens no file and no connection.
class LayoutHost {
public:
    virtual ~LayoutHost() = default;

    // The font must outlive the document.
    virtual const TDtdFont& GetFont(const TTextStyleInfo& style) = 0;
    // Returns the natural size of a picture, or nothing while it is not available. Every layout asks again.
    virtual std::optional<Size> PictureSize(std::string_view source) = 0;

    struct Control {
        int id = 0;
        Size size;
        int descent = 4; // How far it reaches below the baseline.
    };
    // Creates the control for an INPUT, TEXTAREA, SELECT or GRID. `form` is the enclosing FORM, or null.
    // Returns nothing if the host takes no more controls.
    virtual std::optional<Control> CreateControl(const TCssTag& element, const TCssTag* form) = 0;
};

struct LayoutOptions {
    // Shows only text, pictures, line breaks and form controls, without blocks and tables.
    bool isSimpleMode = false;
    bool hasFormControls = true;
    // Higher pictures are scaled down to this height. 0 means no limit.
    int maxPictureHeight = 0;
    // A longer word is cut, so that it can wrap.
    int maxWordLength = 150;
};

// What a printout keeps of the document's look.
struct PrintOptions {
    bool printsTextColors = true;
    bool printsBackgrounds = true;
    bool printsBorderColors = true;
    // Replaces the width of every visible border unless it is negative.
    int borderWidth = -1;
};

}
