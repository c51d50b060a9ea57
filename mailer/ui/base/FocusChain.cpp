#include "ui/base/FocusChain.h"

#include <QWidget>

namespace mailer {

bool FocusNextControl(const QWidget* current, bool forwards) {
    const auto step = forwards ? &QWidget::nextInFocusChain : &QWidget::previousInFocusChain;
    for (QWidget* next = current ? (current->*step)() : nullptr; next && next != current;
         next = (next->*step)()) {
        if (!(next->focusPolicy() & Qt::TabFocus) || next->focusProxy() || !next->isVisible() ||
            !next->isEnabled() || next->window() != current->window() || next->isAncestorOf(current))
            continue;
        next->setFocus(forwards ? Qt::TabFocusReason : Qt::BacktabFocusReason);
        return true;
    }
    return false;
}

}
