#pragma once

#include <QDialog>
#include <memory>

#include "crypto/MasterKey.h"

class QDialogButtonBox;
class QLabel;
class QLineEdit;
class QPushButton;
class QVBoxLayout;

namespace mailer {

// Asks for the master password: to unlock the key, to create one at the first start, or to change the
// password. The dialog is accepted only after that has succeeded.
class MasterPasswordDialog final : public QDialog {
    Q_OBJECT
public:
    enum class Purpose { Start, Change };
    explicit MasterPasswordDialog(const crypto::PasswordToken& token, Purpose purpose = Purpose::Start,
                                  QWidget* parent = nullptr);

    // Shows this text first.
    void Warn(const QString& text);
    // Adds a button that ends the dialog with kUseToken.
    void OfferToken();
    static constexpr int kUseToken = 2;

    // The unlocked key. Set only for Purpose::Start.
    const std::shared_ptr<const crypto::MasterKey>& Key() const { return key_; }

public slots:
    void reject() override;

private:
    void CheckFields();
    void Try();
    Status Open(std::string& password);

    const crypto::PasswordToken& token_;
    const bool changes_, isNew_; // a new password must be entered twice
    std::shared_ptr<const crypto::MasterKey> key_;
    bool isWorking_ = false;
    QVBoxLayout* texts_;
    QLineEdit* old_ = nullptr;
    QLineEdit* password_;
    QLineEdit* repeated_ = nullptr;
    QLabel* message_;
    QPushButton* confirm_;
    QDialogButtonBox* buttons_;
};

}
