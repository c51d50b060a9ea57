#pragma once

#include <QColor>
#include <QFont>
#include <QMargins>
#include <memory>
#include <vector>

// The styles of visual objects. An invalid QColor means "paint nothing". Main thread only.
namespace mailer::visual {

struct SideColours {
    QColor left, top, right, bottom;

    static SideColours All(const QColor& colour) { return {colour, colour, colour, colour}; }
    bool operator==(const SideColours&) const = default;
};

enum class BorderKind {
    None,
    Bevel, // Four mitred sides with their own widths and colours.
    Lines, // A one-pixel frame in the left colour.
};

struct TBoxStyleInfo {
    BorderKind borderKind = BorderKind::None;
    QMargins borderWidths = {}; // Children are painted only inside these.
    SideColours borderColours = {};
    QColor background = {};

    bool operator==(const TBoxStyleInfo&) const = default;
};

struct TBorderStyleInfo {
    SideColours colours;

    bool operator==(const TBorderStyleInfo&) const = default;
};

struct TTextStyleInfo {
    QColor colour;
    QColor background = {};
    QFont font = {};           // An underline spans the whole object, not only its text.
    QColor wavyUnderline = {}; // The colour of a wavy underline.

    bool operator==(const TTextStyleInfo&) const = default;
};

// A style that all objects with equal values share.
template <class Style>
using Shared = std::shared_ptr<const Style>;

// Returns the shared instance that equals `wanted`. It lives as long as someone holds it.
template <class Style>
Shared<Style> AcquireStyle(const Style& wanted) {
    static std::vector<std::weak_ptr<const Style>> store;
    std::erase_if(store, [](const auto& each) { return each.expired(); });
    for (const auto& each : store)
        if (Shared<Style> style = each.lock(); *style == wanted) return style;
    auto style = std::make_shared<const Style>(wanted);
    store.push_back(style);
    return style;
}

}
