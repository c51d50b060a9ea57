#include "core/Currencies.h"

#include <unicode/ucurr.h>
#include <unicode/uenum.h>

#include "core/Unicode.h"

namespace mailer {

std::string CurrencyOfNumber(int isoNumber) {
    if (isoNumber <= 0) return {};
    // Numbers are given again after a currency has gone, so those in use come first.
    for (const std::uint32_t kind : {UCURR_COMMON | UCURR_NON_DEPRECATED, std::int32_t(UCURR_ALL)}) {
        UErrorCode error = U_ZERO_ERROR;
        UEnumeration* currencies = ucurr_openISOCurrencies(kind, &error);
        std::string found;
        std::int32_t length = 0;
        while (const UChar* letters = found.empty() ? uenum_unext(currencies, &length, &error) : nullptr)
            if (ucurr_getNumericCode(letters) == isoNumber)
                found = Utf8Of({letters, static_cast<std::size_t>(length)});
        uenum_close(currencies);
        if (!found.empty()) return found;
    }
    return {};
}

}
