#include "core/CountText.h"

#include <unicode/numfmt.h>

#include <memory>
#include <string_view>

namespace mailer {

std::string FormatCount(std::uint64_t count) {
    UErrorCode status = U_ZERO_ERROR;
    // ICU does not group digits in the POSIX locale, but the windows do.
    const icu::Locale& user = icu::Locale::getDefault();
    const bool isPosix = std::string_view(user.getVariant()) == "POSIX";
    const std::unique_ptr<icu::NumberFormat> format(
        icu::NumberFormat::createInstance(isPosix ? icu::Locale::getEnglish() : user, status));
    if (U_FAILURE(status)) return std::to_string(count);
    icu::UnicodeString text;
    std::string bytes;
    return format->format(static_cast<std::int64_t>(count), text).toUTF8String(bytes);
}

}
