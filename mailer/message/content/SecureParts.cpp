#include "message/content/SecureParts.h"

#include "core/Texts.h"
#include "message/content/TextNames.h"

namespace mailer {

Status TMailSecurityObject::Decrypt(OutputStream&) {
    return Error(ErrorKind::Invalid, GetLng(NamedText::NothingToDecrypt));
}

}
