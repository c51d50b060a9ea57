#include "message/rfc822/MessageFile.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "message/rfc822/TextNames.h"

namespace mailer {

Status CheckMessageFile(const ByteFile& file) {
    constexpr std::string_view kCompoundDocument = "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1";
    if (file.ReadExactly(0, kCompoundDocument.size()).ValueOr({}) != kCompoundDocument) return {};
    return Error(ErrorKind::Invalid, GetLng(NamedText::MessageFileOfOutlook));
}

std::chrono::sys_seconds FindArrivalTime(const ByteFile& message, std::chrono::sys_seconds otherwise) {
    constexpr std::size_t kMostRead = 64 << 10;
    std::string start(kMostRead, '\0');
    start.resize(message.ReadAt(0, start.data(), start.size()).ValueOr(0));
    HeaderBlock block;
    block.Read(start);
    return FindArrivalTime(block.Fields(), otherwise);
}

std::chrono::sys_seconds FindArrivalTime(const HeaderFields& fields, std::chrono::sys_seconds otherwise) {
    for (std::size_t i = 0; i < fields.Count(); ++i) {
        if (!EqualNoCase(fields.Name(i), "Received")) continue;
        const std::string value = UnfoldHeader(fields.RawValue(i));
        const std::size_t date = value.rfind(';');
        if (const auto time = date == value.npos ? std::nullopt : ParseRFCDate(value.substr(date + 1)))
            return time->time;
        break;
    }
    const auto date = fields.Date();
    return date ? date->time : otherwise;
}

}
