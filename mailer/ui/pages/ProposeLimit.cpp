/*
 * Links a check box of a page to a spin box.
 */
#include "ui/pages/ProposeLimit.h"

#include <QAbstractButton>
#include <QSpinBox>

#include "ui/pages/SettingsPage.h"

namespace mailer {

void ProposeLimit(SettingsPage& page, const char* check, const char* number, int proposal) {
    QObject::connect(&page.Get<QAbstractButton>(check), &QAbstractButton::toggled, &page,
                     [&box = page.Get<QSpinBox>(number), proposal](bool on) {
                         // Replaces 0 alone, so a limit already entered survives, and unticking
                         // changes nothing.
                         if (on && box.value() == 0) box.setValue(proposal);
                     });
}

}
