#include "ui/shell/AccountSelector.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QVBoxLayout>

#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/TextNames.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer {
namespace {

class TUserSelectDlg final : public OkCancelDialog {
public:
    TUserSelectDlg(QWidget* owner, MailStore& store, const TUser* initial, bool offersMailto,
                   const QString& reason)
        : OkCancelDialog(owner, "UserSelectDlg", Lng(NamedText::AccountChoiceSelectAccount)), store_(store) {
        names_->setObjectName("eUser");
        KeepWheelFromControls(*names_);
        password_->setObjectName("ePassword");
        password_->setEchoMode(QLineEdit::Password);
        mailto_->setObjectName("cbDefMailto");
        if (!reason.isEmpty()) {
            QLabel* label = MakeLiteralLabel(reason);
            label->setWordWrap(true);
            Add(label);
        }
        Content().addLayout(form_);
        form_->addRow(Lng(NamedText::AccountChoiceAccount), names_);
        form_->addRow(Lng(NamedText::AccountChoicePassword), password_);
        form_->addRow(mailto_);
        form_->setRowVisible(mailto_, offersMailto);
        for (const Ref<TUser>& account : store.Accounts().All()) {
            if (!account->IsAvailable()) continue;
            accounts_.push_back(account);
            names_->addItem(QString::fromStdString(account->GetName()));
            if (account.get() == initial) names_->setCurrentIndex(names_->count() - 1);
        }
        connect(names_, &QComboBox::currentIndexChanged, this, [this] { ShowChosen(); });
        ShowChosen();
        canAccept = [this, offersMailto] { return Unlock() && (!offersMailto || StoreMailtoChoice()); };
    }

    Ref<TUser> Chosen() const { return accounts_.empty() ? nullptr : accounts_[names_->currentIndex()]; }

private:
    void ShowChosen() {
        const Ref<TUser> account = Chosen();
        password_->clear();
        form_->setRowVisible(password_, account && !account->IsAccessible());
        mailto_->setChecked(account && account->Get(AccountProperty::DefaultAccount));
    }

    bool Unlock() {
        const Ref<TUser> account = Chosen();
        if (!account) return false;
        if (account->IsAccessible() || account->Unlock(password_->text().toStdString())) return true;
        password_->clear();
        ShowMessage(this, Lng(Text::YouHaveEnteredInvalidPassword).replace(u'\r', u'\n'),
                    PromptIcon::Warning);
        password_->setFocus();
        return false;
    }

    bool StoreMailtoChoice() {
        if (mailto_->isChecked()) store_.SetDefaultAccount(*Chosen());
        return true;
    }

    MailStore& store_;
    std::vector<Ref<TUser>> accounts_;
    QFormLayout* const form_ = new QFormLayout;
    QComboBox* const names_ = new QComboBox;
    QLineEdit* const password_ = new QLineEdit;
    QCheckBox* const mailto_ = new QCheckBox(Lng(NamedText::AccountChoiceAlwaysUseThis));
};

}

Ref<TUser> SelectUser(QWidget* owner, MailStore& store, const TUser* initial, bool offersMailto,
                      const QString& reason) {
    TUserSelectDlg dialog(owner, store, initial, offersMailto, reason);
    return dialog.Run() ? store.Accounts().FindByNumber(dialog.Chosen()->Number()) : nullptr;
}

}
