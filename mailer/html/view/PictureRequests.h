#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace mailer::html {

// Returns the bytes of the picture with this address, or nothing if it is unavailable, blocked or still on
// its way (see TDtdScreen::PicturesArrived).
//
// The address is exactly what the document says. It comes from outside and is not resolved against the base
// address; the handler decides what it may refer to.
using ImageRequestHandler = std::function<std::optional<std::string>(std::string_view address)>;

// Reads a picture or page that a document names, from one folder. Returns nothing unless `name` is a plain
// file name and, after resolving symbolic links, an ordinary file of at most 64 MB inside that folder.
std::optional<std::string> ReadFileInFolder(const std::filesystem::path& folder, std::string_view name);

}
