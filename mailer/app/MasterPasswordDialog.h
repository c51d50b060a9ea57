#pragma once

#include <QDialog>
#include <memory>

#include "crypto/MasterKey.h"

class QLabel;
class QLineEdit;
class QPushButton;

namespace mailer {

// Opens the master key with the user's password, or makes a new one at the first start and says what that
// means; later it changes the password. Accepted only when that is done.
class MasterPasswordDialog final : public QDialog {
    Q_OBJECT
public:
    enum class Purpose { Start, Change };
    explicit MasterPasswordDialog(const crypto::PasswordToken& token, Purpose purpose = Purpose::Start,
                                  QWidget* parent = nullptr);

    // Of a start.
    const std::shared_ptr<const crypto::MasterKey>& Key() const { return key_; }

private:
    void CheckFields();
    void Try();
    Status Open(std::string& password);

    const crypto::PasswordToken& token_;
    const bool changes_, isNew_; // a new password is repeated
    std::shared_ptr<const crypto::MasterKey> key_;
    QLineEdit* old_ = nullptr;
    QLineEdit* password_;
    QLineEdit* repeated_ = nullptr;
    QLabel* message_;
    QPushButton* confirm_;
};

}
