/*
 * Answers queries about one element's declarations, with the defaults of its tag and of the
 * property as the fallback.
 */
#include "html/css/CssTag.h"

#include <algorithm>
#include <charconv>

#include "core/Ascii.h"

namespace mailer::html {

namespace {

// Trailing text is ignored, so "+12px" gives 12. If no number leads or it overflows, `number`
// keeps its old value.
bool ReadLeadingNumber(std::string_view text, int& number) {
    text = Trim(text);
    if (text.starts_with('+')) text.remove_prefix(1);
    return std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
}

}

bool TCssTag::IsDeclared(Property property) const {
    return std::ranges::find(declarations, property, &Declaration::property) != declarations.end();
}

std::string_view TCssTag::PropertyText(Property property) const {
    const auto found = std::ranges::find(declarations, property, &Declaration::property);
    return found != declarations.end() ? found->value : DefaultValueText(property, tag);
}

int TCssTag::PropertyNumber(Property property) const {
    // Remains 0 if the initial value is no number either, such as "auto".
    int number = 0;
    if (!ReadLeadingNumber(PropertyText(property), number))
        ReadLeadingNumber(InfoOf(property).initial, number);
    return number;
}

}
