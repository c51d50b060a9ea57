#pragma once

#include <QDialog>

#include "net/auth/Login.h"

class QCheckBox;
class QLineEdit;

namespace mailer {

// Asks for an account's user name and password.
class LoginDialog final : public QDialog {
public:
    // Whether the login is stored. AsChosen shows a check box.
    enum class Storage { AsChosen, Never };
    LoginDialog(const QString& caption, const QString& reason, const net::Login& known, Storage storage,
                QWidget* parent);

    net::Login GetLogin() const;
    bool IsToBeKept() const;

private:
    QLineEdit *user_, *password_;
    QCheckBox* keep_;
};

}
