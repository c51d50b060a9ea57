#include "message/rfc822/MessageFile.h"

#include "core/Texts.h"
#include "message/rfc822/TextNames.h"

namespace mailer {

Status CheckMessageFile(const ByteFile& file) {
    constexpr std::string_view kCompoundDocument = "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1";
    if (file.ReadExactly(0, kCompoundDocument.size()).ValueOr({}) != kCompoundDocument) return {};
    return Error(ErrorKind::Invalid, GetLng(NamedText::MessageFileOfOutlook));
}

}
