#pragma once

#include <string>
#include <string_view>

namespace mailer {

// Returns what TMailFolder::GetDisplayPath will return for the folder with this stored path once it exists.
std::string ExpectedDisplayPath(std::string_view path);

}
