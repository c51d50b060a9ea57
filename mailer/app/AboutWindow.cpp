/*
 * Shows the product name, a version line that can be selected for copying, and a text beside the
 * application icon, with a Close button below.
 */
#include "app/AboutWindow.h"

#include <QApplication>
#include <QDialogButtonBox>
#include <QLabel>
#include <QVBoxLayout>

#include "app/TextNames.h"
#include "core/Product.h"
#include "ui/base/Lng.h"

namespace mailer {

AboutWindow::AboutWindow(QWidget* parent) : QDialog(parent) {
    setObjectName(QStringLiteral("AboutWindow"));
    const QString product = QString::fromUtf8(kProductName.data(), kProductName.size());
    setWindowTitle(product);

    auto* icon = new QLabel;
    icon->setPixmap(QApplication::windowIcon().pixmap(64, 64));
    auto* name = new QLabel(product);
    QFont large = font();
    large.setPointSizeF(large.pointSizeF() * 2);
    name->setFont(large);
    auto* version = new QLabel(QString::fromStdString(FormatText(NamedText::AboutVersion, kProductVersion)));
    version->setObjectName(QStringLiteral("lVersion"));
    version->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    auto* text = new QLabel(Lng(NamedText::AboutText));

    auto* lines = new QVBoxLayout;
    lines->addWidget(name);
    lines->addWidget(version);
    lines->addSpacing(8);
    lines->addWidget(text);
    auto* top = new QHBoxLayout;
    top->setSpacing(20);
    top->addWidget(icon, 0, Qt::AlignTop);
    top->addLayout(lines, 1);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Close);
    // Close has the reject role, so its click arrives as rejected, not accepted.
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    // This layout belongs to the dialog, so the widgets added through it become the dialog's
    // children and are deleted with it.
    auto* all = new QVBoxLayout(this);
    all->setContentsMargins(20, 20, 20, 14);
    all->setSpacing(16);
    all->addLayout(top);
    all->addWidget(buttons);
    // The dialog keeps the size that its content asks for, and the user can't resize it.
    all->setSizeConstraint(QLayout::SetFixedSize);
}

}
