#include "html/layout/ImageSize.h"

#include <algorithm>
#include <cmath>

namespace mailer::html {
namespace {

// A missing picture with a side up to this length is a spacer and shows nothing.
constexpr int kMaxSpacerSide = 9;

// Returns 0 if the length is not given.
int Resolve(Length length, int percentBase) {
    if (length.unit == Unit::Px) return LimitWidth(std::llround(length.value));
    if (length.unit == Unit::Percent) return LimitWidth(std::llround(percentBase * length.value / 100));
    return 0;
}

int Scale(int value, int numerator, int denominator) {
    return std::max(1, LimitWidth((std::int64_t{value} * numerator + denominator / 2) / denominator));
}

Size SizeOfPicture(Size wanted, Size natural) {
    if (wanted.width > 0 && wanted.height > 0) return wanted;
    if (wanted.width > 0) return {wanted.width, Scale(natural.height, wanted.width, natural.width)};
    if (wanted.height > 0) return {Scale(natural.width, wanted.height, natural.height), wanted.height};
    return natural;
}

bool IsInTable(const TFormatObj& object) {
    const TFormatBox* box = object.parent;
    while (box && box->kind != FormatKind::Table) box = box->parent;
    return box;
}

}

void SizeImage(TFormatIMG& image, std::optional<Size> natural, std::optional<int> containerWidth,
               int percentHeightBase, int maxPictureHeight) {
    const TBoxStyleInfo& style = *image.element->boxStyle;
    Size size{Resolve(style.width, containerWidth.value_or(0)), Resolve(style.height, percentHeightBase)};
    Sides<int>& border = image.border;
    border = style.borderWidth;
    image.isAvailable = natural && natural->width > 0 && natural->height > 0;
    const auto isSpacerSide = [](int side) { return side > 0 && side <= kMaxSpacerSide; };
    image.showsPlaceholder = !image.isAvailable && !isSpacerSide(size.width) && !isSpacerSide(size.height);

    if (image.isAvailable) {
        const bool hasOwnSize = size.width > 0 || size.height > 0;
        size = SizeOfPicture(size, {LimitWidth(natural->width), LimitWidth(natural->height)});
        // Phones send photos at full size. The columns of a newsletter rely on the width of their pictures.
        if (!hasOwnSize && containerWidth && size.width > *containerWidth && !IsInTable(image))
            size = SizeOfPicture({std::max(*containerWidth, 1), 0}, size);
    } else if (image.showsPlaceholder) {
        // The placeholder always has a frame. It is inside the author's size, so that the layout is the
        // same as with the picture.
        const int glyph = TFormatIMG::kPlaceholderSize + 4;
        const int textWidth = image.alt.empty() ? 0 : CeilWidth(image.altWidth) + 2;
        if (size.width == 0)
            size.width = std::max(glyph, std::min(glyph + textWidth, containerWidth.value_or(kMaxWidth)));
        if (size.height == 0) size.height = std::max(glyph, image.font->height + 2);
    } else {
        size = {std::max(size.width, 1), std::max(size.height, 1)};
    }

    if (maxPictureHeight > 0 && size.height > maxPictureHeight) {
        size = {LimitWidth(std::int64_t{maxPictureHeight} * size.width / size.height), maxPictureHeight};
    }
    Sides<int>& margin = image.margin;
    if (!image.IsFloated()) {
        margin = style.margin;
        for (int* side : {&margin.left, &margin.top, &margin.right, &margin.bottom})
            *side = std::max(*side, 0);
    }
    image.size = {LimitWidth(size.width + border.left + border.right + margin.left + margin.right),
                  size.height + border.top + border.bottom + margin.top + margin.bottom};
}

}
