#pragma once

#include <string>

namespace mailer {

// The letters of a currency by its number in ISO 4217, as certificates give amounts: 978 is "EUR". Empty for
// a number that names none.
std::string CurrencyOfNumber(int isoNumber);

}
