#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "filters/run/SortingOffices.h"

namespace mailer {
struct RestoredAccount;
}

namespace mailer::filters {

class RuleScheduler;

// Switches off the rules in a file of another installation that start programs, read or write files or pass
// on mail, unless a rule here does the same. Returns a line for the user about each. A file of an older
// version, which is never written, is deleted instead. `scheduler` may be null. Main thread only.
std::vector<std::string> SwitchOffUnknownPrograms(SortingOffices& offices, RuleScheduler* scheduler,
                                                  const std::filesystem::path& file,
                                                  const RestoredAccount& account);
std::vector<std::string> RemoveUnknownOldRules(SortingOffices& offices, RuleScheduler* scheduler,
                                               const std::filesystem::path& file,
                                               const RestoredAccount& account);

}
