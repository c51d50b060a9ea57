#pragma once

#include <string>

#include "editctl/calculator/Calculator.h"

namespace mailer::editctl {

// Returns the sentence that tells the user why an expression has no value.
std::string Explain(CalculationError error);

}
