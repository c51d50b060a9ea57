#include "editor/dialogs/MultiForwarder.h"

#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

#include "editor/dialogs/Questions.h"
#include "editor/dialogs/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/shell/AddressWindows.h"
#include "ui/widgets/HistoryCombo.h"

namespace mailer::editor {

std::optional<MultipleForward> AskMultipleForward(Services& services, const TUser& account, QWidget* owner) {
    QDialog dialog(owner);
    dialog.setObjectName(QStringLiteral("MultiForwarder"));
    dialog.setWindowTitle(Lng(NamedText::EdMultiForward));
    auto* grid = new QGridLayout(&dialog);
    grid->setSizeConstraint(QLayout::SetFixedSize);
    grid->setColumnMinimumWidth(0, dialog.fontMetrics().height());
    grid->setColumnStretch(1, 1);
    const auto add = [&](auto* control, const char* name, int row, int column, int columns) {
        control->setObjectName(QLatin1String(name));
        grid->addWidget(control, row, column, 1, columns);
        return control;
    };
    auto* separately = add(new QRadioButton(Lng(NamedText::EdForwardSeparately)), "rbSeparate", 0, 0, 3);
    auto* attached = add(new QRadioButton(Lng(NamedText::EdForwardAsAttachments)), "rbMIME", 1, 0, 3);
    auto* directly = add(new QRadioButton(Lng(NamedText::EdForwardDirectly)), "rbAddress", 2, 0, 3);
    auto* address = add(new HistoryCombo, "eAddr", 3, 1, 1);
    auto* browse = add(new QPushButton(Lng(NamedText::EdBrowse)), "bBrowse", 3, 2, 1);
    auto* drafts = add(new QCheckBox(Lng(NamedText::EdForwardAsDrafts)), "cbMakeDrafts", 4, 1, 2);
    auto* buttons =
        add(new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel), "Buttons", 5, 0, 3);
    separately->setChecked(true);
    address->setAccessibleName(directly->text().remove(u'&'));
    address->FillCombo(services.store.History(account), "FwdAddr");
    auto* picker = services.interfaces.Find<AddressPicker>();
    browse->setVisible(picker != nullptr);
    browse->setAutoDefault(false);

    const auto typed = [&] { return address->currentText().trimmed().toStdString(); };
    const auto update = [&] {
        for (QWidget* control : std::initializer_list<QWidget*>{address, browse, drafts})
            control->setEnabled(directly->isChecked());
        buttons->button(QDialogButtonBox::Ok)->setEnabled(!directly->isChecked() || !typed().empty());
    };
    update();
    QObject::connect(directly, &QRadioButton::toggled, &dialog, update);
    QObject::connect(directly, &QRadioButton::clicked, &dialog, [&] { address->setFocus(); });
    QObject::connect(address, &QComboBox::currentTextChanged, &dialog, update);
    QObject::connect(browse, &QPushButton::clicked, &dialog, [&] {
        std::string list = typed();
        if (!picker->SelectAddresses(&dialog, &account, {&list, 1}, 0)) return;
        address->setEditText(QString::fromStdString(list));
        address->lineEdit()->selectAll();
    });
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, [&] {
        if (!directly->isChecked() || ConfirmIncompleteAddresses(&dialog, FindIncompleteAddresses(typed())))
            dialog.accept();
    });
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    if (dialog.exec() != QDialog::Accepted) return {};

    using Mode = MultipleForward::Mode;
    if (!directly->isChecked())
        return MultipleForward{attached->isChecked() ? Mode::AsAttachments : Mode::Separately};
    address->AddFromCombo();
    return MultipleForward{Mode::Directly, typed(), drafts->isChecked()};
}

}
