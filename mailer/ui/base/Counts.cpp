#include "ui/base/Counts.h"

#include <QLocale>

#include "ui/base/Lng.h"
#include "ui/base/TextNames.h"

namespace mailer {

QString CountText(std::int64_t count) { return QLocale().toString(qlonglong(count)); }

QString MessageCountText(std::int64_t count) {
    return Lng(count == 1 ? NamedText::CountOneMessage : NamedText::CountManyMessages, CountText(count));
}

}
