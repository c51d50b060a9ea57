#pragma once

#include <string>

namespace mailer {

// Returns the ISO 4217 code for a currency number (978 is "EUR"), or an empty string if it is unknown.
std::string CurrencyOfNumber(int isoNumber);

}
