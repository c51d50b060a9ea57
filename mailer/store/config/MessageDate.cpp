#include "store/config/MessageDate.h"

#include <unicode/smpdtfmt.h>
#include <unicode/timezone.h>

#include <algorithm>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "store/config/Settings.h"

namespace mailer {

using namespace std::chrono;

namespace {

using Formatter = std::unique_ptr<icu::DateFormat>;

// The user writes "ddd, d MMM yyyy H:mm tt"; ICU has other letters for some of it.
std::string IcuPattern(std::string_view picture) {
    std::string pattern;
    while (!picture.empty()) {
        const char c = picture.front();
        if (c == '\'') { // quoted text is the same in both
            const std::size_t end = std::min(picture.find('\'', 1), picture.size() - 1);
            pattern.append(picture.substr(0, end + 1)).append(end == 0 ? "'" : "");
            picture.remove_prefix(end + 1);
            continue;
        }
        const std::size_t count = std::min(picture.find_first_not_of(c), picture.size());
        picture.remove_prefix(count);
        if (c == 'd' && count > 2)
            pattern.append(count == 3 ? "EEE" : "EEEE");
        else if (c == 'y')
            pattern.append(count < 3 ? "yy" : "yyyy");
        else if (c == 't')
            pattern += 'a';
        else if (c == 'd' || c == 'M' || c == 'h' || c == 'H' || c == 'm' || c == 's')
            pattern.append(std::min<std::size_t>(count, 4), c);
        else if (IsAsciiLetter(c))
            pattern.append("'").append(count, c).append("'");
        else
            pattern.append(count, c);
    }
    return pattern;
}

// FormatWith() adds the local offset itself, because ICU may have outdated rules of the time zone.
Formatter InUniversalTime(Formatter format) {
    if (format) format->setTimeZone(*icu::TimeZone::getGMT());
    return format;
}

Formatter FromPicture(const std::string& picture, const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    auto format = std::make_unique<icu::SimpleDateFormat>(icu::UnicodeString::fromUTF8(IcuPattern(picture)),
                                                          locale, status);
    return U_SUCCESS(status) ? InUniversalTime(std::move(format)) : nullptr;
}

std::string FormatWith(const Formatter& format, sys_seconds time) {
    std::string bytes;
    if (!format) return bytes;
    const LocalTime local = ToLocal(time);
    const sys_seconds shown = sys_days(local.date) + local.sinceMidnight;
    icu::UnicodeString text;
    format->format(static_cast<double>(shown.time_since_epoch().count()) * 1000, text);
    return text.toUTF8String(bytes);
}

icu::Locale FindLocale(std::string_view language) {
    const std::string code = ToLowerAscii(Trim(language));
    std::int32_t count = 0;
    const icu::Locale* locales = code.empty() ? nullptr : icu::Locale::getAvailableLocales(count);
    const bool isKnown = std::any_of(locales, locales + count,
                                     [&](const icu::Locale& one) { return code == one.getLanguage(); });
    return isKnown ? icu::Locale(code.c_str()) : icu::Locale();
}

}

std::string FormatByPicture(sys_seconds time, std::string_view picture, std::string_view language) {
    return FormatWith(FromPicture(std::string(picture), FindLocale(language)), time);
}

struct MessageDateFormat::State {
    Formatter date, weekDate, timeOfDay;
    std::string separator;
    bool showTime = true, onlyTimeToday = true;
    unsigned firstWeekday = 1; // 0 is Sunday
    sys_seconds today, tomorrow, weekStart, weekEnd;
    minutes offset{};

    void Follow(sys_seconds now) {
        // The user may be travelling.
        const minutes present = ToLocal(now).offset;
        if (now >= today && now < tomorrow && present == offset) return;
        offset = present;
        const sys_days day{ToLocal(now).date};
        const unsigned sinceWeekStart = (weekday(day).c_encoding() + 7 - firstWeekday) % 7;
        const auto midnight = [](sys_days of) { return FromLocal(of, seconds(0)); };
        today = midnight(day);
        tomorrow = midnight(day + days(1));
        weekStart = midnight(day - days(sinceWeekStart));
        weekEnd = midnight(day + days(7 - sinceWeekStart));
    }
};

MessageDateFormat::MessageDateFormat(const TDataContainer& settings, std::string_view interfaceLanguage)
    : state_(std::make_unique<State>()) {
    const auto get = [&](const auto& property) { return settings.Get(property); };
    const bool systemLanguage = get(kSetting<"DTLanguageKind">) != 0 || interfaceLanguage.empty();
    const icu::Locale locale =
        systemLanguage ? icu::Locale() : icu::Locale(std::string(interfaceLanguage).c_str());

    const std::int32_t dateKind = get(kSetting<"DTLongDateFormatKind">);
    if (dateKind == 0 || dateKind == 1)
        state_->date = InUniversalTime(Formatter(icu::DateFormat::createDateInstance(
            dateKind == 0 ? icu::DateFormat::kLong : icu::DateFormat::kShort, locale)));
    else
        state_->date = FromPicture(get(kSetting<"DTDateFormat">), locale);
    if (get(kSetting<"DTUseCustomWeekMsg">))
        state_->weekDate = FromPicture(get(kSetting<"DTCustomWeekMessageFormat">), locale);

    if (get(kSetting<"DTTimeFormatKind">) != 0)
        state_->timeOfDay = FromPicture(get(kSetting<"DTCustomTimeFormat">), locale);
    else if (get(kSetting<"DTForce24HourTime">))
        state_->timeOfDay = FromPicture("H:mm", locale);
    else
        state_->timeOfDay =
            InUniversalTime(Formatter(icu::DateFormat::createTimeInstance(icu::DateFormat::kShort, locale)));

    state_->separator = get(kSetting<"DTDateTimeSeparator">);
    state_->showTime = !get(kSetting<"DTDontShowTime">);
    state_->onlyTimeToday = get(kSetting<"DTOnlyTimeForTodaysMsg">);

    const std::int32_t weekStart = get(kSetting<"First day of week">); // 1 is Monday, 0 that of the region
    if (weekStart >= 1 && weekStart <= 7) {
        state_->firstWeekday = static_cast<unsigned>(weekStart % 7);
    } else {
        UErrorCode status = U_ZERO_ERROR;
        const std::unique_ptr<icu::Calendar> calendar(icu::Calendar::createInstance(status));
        if (U_SUCCESS(status))
            state_->firstWeekday = static_cast<unsigned>(calendar->getFirstDayOfWeek(status)) - 1;
    }
}

MessageDateFormat::~MessageDateFormat() = default;
MessageDateFormat::MessageDateFormat(MessageDateFormat&&) noexcept = default;

std::string MessageDateFormat::Format(sys_seconds time, sys_seconds now) {
    state_->Follow(now);
    const bool isToday = time >= state_->today && time < state_->tomorrow;
    if (isToday && state_->onlyTimeToday && state_->showTime) return FormatWith(state_->timeOfDay, time);
    const bool isThisWeek = time >= state_->weekStart && time < state_->weekEnd;
    const std::string date =
        FormatWith(isThisWeek && state_->weekDate ? state_->weekDate : state_->date, time);
    return state_->showTime ? date + state_->separator + FormatWith(state_->timeOfDay, time) : date;
}

}
