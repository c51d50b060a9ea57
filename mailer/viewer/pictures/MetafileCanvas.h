#pragma once

#include <QImage>
#include <optional>
#include <string_view>

namespace mailer::viewer {

// Paints a WMF or EMF picture on white, in its natural size. Returns nothing if the bytes are no such
// picture, or if it has no command that can be carried out. Any thread.
std::optional<QImage> PaintMetafile(std::string_view bytes);

}
