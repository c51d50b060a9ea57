#include "settings/account/CharsetCombo.h"

#include <QComboBox>

#include "message/charsets/CharsetNames.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"

namespace mailer {

void FillCharsetCombo(QComboBox& box, const Settings& settings, std::string_view name) {
    box.clear();
    box.addItem(Lng(Text::None), 0u);
    for (const CharsetMenuItem& item : BuildCharsetMenuList(settings.Get<"XLT/Displayed">()))
        if (item.charset->IsAvailable()) box.addItem(QString::fromStdString(item.text), item.charset->Key());
    const Charset* chosen = name.empty() ? nullptr : FindCharset(name);
    if (chosen && box.findData(chosen->Key()) < 0)
        box.addItem(QString::fromStdString(chosen->Name()), chosen->Key());
    box.setCurrentIndex(chosen ? box.findData(chosen->Key()) : 0);
}

std::string ChosenCharset(const QComboBox& box) {
    const Charset* charset = box.currentIndex() > 0 ? FindCharsetByKey(box.currentData().toUInt()) : nullptr;
    return charset ? charset->Name() : std::string();
}

}
