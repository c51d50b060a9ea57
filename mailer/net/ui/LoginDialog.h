#pragma once

#include <QDialog>

#include "net/auth/Login.h"

class QCheckBox;
class QLineEdit;

namespace mailer {

// Asks for the name and the password by which an account logs in.
class LoginDialog final : public QDialog {
public:
    // `reason` tells why it is asked; `mayForget` lets the user have the answer used only once.
    enum class Keeps { Always, AsChosen };
    LoginDialog(const QString& reason, const net::Login& known, Keeps keeps, QWidget* parent);

    net::Login GetLogin() const;
    bool IsToBeKept() const;

private:
    QLineEdit *user_, *password_;
    QCheckBox* keep_;
};

}
