#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "filters/run/SortingOffices.h"

namespace mailer::filters {

class RuleScheduler;

// Switches off the rules in a file of another installation that start programs or read or write files, unless
// a rule here does the same. Returns a line for the user about each. A file of an older version, which is
// never written, is deleted instead. `scheduler` may be null. Main thread only.
std::vector<std::string> SwitchOffUnknownPrograms(SortingOffices& offices, RuleScheduler* scheduler,
                                                  const std::filesystem::path& file);
std::vector<std::string> RemoveUnknownOldRules(SortingOffices& offices, RuleScheduler* scheduler,
                                               const std::filesystem::path& file);

}
