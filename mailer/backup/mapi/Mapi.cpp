#include "backup/mapi/Mapi.h"

#include <algorithm>
#include <iterator>

#include "backup/mapi/TextNames.h"
#include "core/Ascii.h"
#include "core/Texts.h"

namespace mailer::mapi {

Error MakeError(HResult code) {
    const TextId text = code == kNoSupport      ? NamedText::MapiNoSupport
                        : code == kNotFound     ? NamedText::MapiNotFound
                        : code == kLogonFailed  ? NamedText::MapiLogonFailed
                        : code == kNetworkError ? NamedText::MapiNetworkError
                        : code == kCorruptData  ? NamedText::MapiCorruptData
                                                : NamedText::MapiFailed;
    return Error(code == kNotFound ? ErrorKind::NotFound : ErrorKind::Other, GetLng(text),
                 ToUpperAscii(FormatPattern("%8.8x", {code})));
}

HResult CodeOf(const Error& error) {
    return error.detail.size() == 8 ? ParseInteger<HResult>(error.detail, 16).value_or(kFailed) : kFailed;
}

std::int64_t Props::Number(Prop id, std::int64_t other) const {
    const auto found = values.find(id);
    const auto* number = found == values.end() ? nullptr : std::get_if<std::int64_t>(&found->second);
    return number ? *number : other;
}

std::string Props::Text(Prop id) const {
    const auto found = values.find(id);
    if (found == values.end()) return {};
    if (const auto* text = std::get_if<std::string>(&found->second)) return *text;
    const auto* binary = std::get_if<Binary>(&found->second);
    return binary ? binary->bytes : std::string();
}

std::optional<std::chrono::sys_seconds> TimeOfFileTime(std::int64_t time) {
    constexpr std::int64_t kPerSecond = 10'000'000, kUnixEpoch = 11'644'473'600;
    // Stores write "no date" as 0 or as a day in the year 4501.
    const std::int64_t seconds = time / kPerSecond - kUnixEpoch;
    if (seconds <= -kUnixEpoch + 86'400 || seconds > UINT32_MAX) return std::nullopt;
    return std::chrono::sys_seconds(std::chrono::seconds(seconds));
}

Result<Props::Value> Object::ReadStream(Prop id) {
    auto props = GetProps({id});
    if (!props) return props.error();
    if (!props->Has(id)) return MakeError(kNotFound);
    return std::move(props->values[id]);
}

Status Object::WriteStream(Prop id, Props::Value value) {
    Props props;
    props.Set(id, std::move(value));
    return SetProps(props);
}

Result<Rows> Table::QueryAllRows(const Columns& ids) {
    if (auto set = SetColumns(ids); !set) return set.error();
    for (Rows all;;) {
        auto rows = QueryRows(1024);
        if (!rows) return rows;
        if (rows->empty()) return all;
        std::ranges::move(*rows, std::back_inserter(all));
    }
}

}
