/*
 * Lets ICU guess the character set of some bytes and looks its name up with FindCharset(), or
 * returns null if ICU has no answer.
 */
#include "viewer/text/DetectCharset.h"

#include <unicode/ucsdet.h>

#include <memory>

namespace mailer::viewer {

const Charset* DetectCharset(std::string_view rawText, bool isHtml) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UCharsetDetector, decltype(&ucsdet_close)> detector(ucsdet_open(&error),
                                                                              &ucsdet_close);
    if (U_FAILURE(error)) return nullptr;
    // The filter skips markup, so that tags do not sway the guess.
    ucsdet_enableInputFilter(detector.get(), isHtml);
    ucsdet_setText(detector.get(), rawText.data(), static_cast<std::int32_t>(rawText.size()), &error);
    // ICU calls do nothing once `error` holds a failure.
    const UCharsetMatch* match = ucsdet_detect(detector.get(), &error);
    const char* name = match ? ucsdet_getName(match, &error) : nullptr;
    return name ? FindCharset(name) : nullptr;
}

}
