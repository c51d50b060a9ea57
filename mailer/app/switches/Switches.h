#pragma once

#include "app/switches/SwitchItems.h"

// The switches that take a list of items. Each is called on the main thread, and may continue on the command
// line's worker thread.
namespace mailer {

struct Services;

Status RunAddSwitch(Services& services, CommandLine& line, const SwitchItems& items);
Status RunCardFileSwitch(Services& services, CommandLine& line, const SwitchItems& items);
Status RunMailSwitch(Services& services, CommandLine& line, const SwitchItems& items);
Status RunImportSwitch(Services& services, CommandLine& line, const SwitchItems& items);
Status RunExportSwitch(Services& services, CommandLine& line, const SwitchItems& items);

}
