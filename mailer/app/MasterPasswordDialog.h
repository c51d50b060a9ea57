#pragma once

#include <QDialog>
#include <memory>

#include "crypto/MasterKey.h"

class QLabel;
class QLineEdit;
class QPushButton;

namespace mailer {

// Opens the master key with the user's password, or makes a new one at the first start and says what that
// means. Accepted only with a key.
class MasterPasswordDialog final : public QDialog {
    Q_OBJECT
public:
    explicit MasterPasswordDialog(const crypto::PasswordToken& token, QWidget* parent = nullptr);

    const std::shared_ptr<const crypto::MasterKey>& Key() const { return key_; }

private:
    void CheckFields();
    void Try();

    const crypto::PasswordToken& token_;
    const bool isNew_;
    std::shared_ptr<const crypto::MasterKey> key_;
    QLineEdit* password_;
    QLineEdit* repeated_ = nullptr;
    QLabel* message_;
    QPushButton* confirm_;
};

}
