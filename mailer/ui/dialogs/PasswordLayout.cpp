#include "ui/dialogs/PasswordLayout.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QStyle>
#include <QVBoxLayout>

#include "ui/base/Glyphs.h"

namespace mailer {

void LayOutPasswordDialog(QDialog& dialog, QLayout* content, QDialogButtonBox* buttons) {
    auto* icon = new QLabel;
    const int size = dialog.style()->pixelMetric(QStyle::PM_LargeIconSize);
    icon->setPixmap(Glyph("dialog_password").pixmap(size, size));
    auto* top = new QHBoxLayout;
    top->setSpacing(16);
    top->addWidget(icon, 0, Qt::AlignTop);
    top->addLayout(content, 1);
    auto* all = new QVBoxLayout(&dialog);
    all->addLayout(top);
    all->addStretch();
    all->addWidget(buttons);
}

}
