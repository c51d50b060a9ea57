#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace mailer {

// Returns the variable "wizardname" from the header of a wizard file, or nothing if the header is malformed.
std::optional<std::string> ReadWizardName(std::string_view text);

// Returns the names of the "*.wiz" files in the folder. A file that cannot be read is logged and left out.
std::vector<std::string> FindWizards(const std::filesystem::path& folder);

}
