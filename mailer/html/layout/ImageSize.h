#pragma once

#include <optional>

#include "html/layout/FormatObjects.h"

namespace mailer::html {

// Sets the size, the borders and the placeholder flag of an image.
//
// `natural` is empty while the picture is not available. `containerWidth` is the base of a percentage; it is
// empty while the widths of a table are measured, and a percentage then counts as no width.
void SizeImage(TFormatIMG& image, std::optional<Size> natural, std::optional<int> containerWidth,
               int percentHeightBase, int maxPictureHeight);

}
