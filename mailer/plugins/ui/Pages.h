#pragma once

#include <functional>
#include <memory>

#include "plugins/PluginList.h"
#include "plugins/antivirus/AntiVirus.h"
#include "ui/shell/Preferences.h"

namespace mailer {
struct Services;
}

// The pages "Anti-Virus", "Anti-spam" and "Plug-Ins" of the preferences. A library is loaded when it is
// added, but the program uses it only after OK.
namespace mailer::plugins {

// `committed` is called after OK.
std::unique_ptr<PreferenceSection> MakeAntiVirusPage(Services& services, AntiVirus& antiVirus,
                                                     std::function<void()> committed);

// The working copy that the other two pages share while the dialog is open.
class PluginDraft;
// After OK, `committed` gets the plug-ins that are new. `closed` is called once the dialog no longer keeps
// deleted plug-ins loaded.
std::shared_ptr<PluginDraft> MakePluginDraft(PluginList& plugins,
                                             std::function<void(const Plugins&)> committed,
                                             std::function<void()> closed);
std::unique_ptr<PreferenceSection> MakePluginPage(Services& services, std::shared_ptr<PluginDraft> draft,
                                                  PreferencePage page);

}
