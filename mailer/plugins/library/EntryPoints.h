#pragma once

#include <span>

#include "plugins/sdk/VeloraPlugin.h"

namespace mailer::plugins {

// Returns the string, regular-expression and compression functions that libraries may use, in that order. The
// table is complete from the first call on. Most functions are listed under two ids.
std::span<const kvx::EntryPoint> LibEntryPoints();

}
