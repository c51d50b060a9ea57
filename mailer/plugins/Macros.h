#pragma once

#include "plugins/PluginList.h"
#include "templates/TemplateProcessor.h"

namespace mailer::plugins {

// Has the first plug-in that lists the macro expand it. Returns nothing if there is none.
std::optional<std::string> ExpandPluginMacro(const PluginList& plugins, std::string_view upperCaseName,
                                             templates::TMacroParams& parameters,
                                             templates::TTemplateProcessor& processor);

}
