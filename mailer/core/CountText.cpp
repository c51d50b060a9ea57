#include "core/CountText.h"

#include <unicode/numfmt.h>

#include <memory>

namespace mailer {

std::string FormatCount(std::uint64_t count) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::NumberFormat> format(icu::NumberFormat::createInstance(status));
    if (U_FAILURE(status)) return std::to_string(count);
    icu::UnicodeString text;
    std::string bytes;
    return format->format(static_cast<std::int64_t>(count), text).toUTF8String(bytes);
}

}
