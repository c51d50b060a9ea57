#pragma once

#include <QWidget>
#include <functional>
#include <optional>
#include <string>

#include "crypto/tokens/Tokens.h"

class QFormLayout;
class QLabel;
class QPushButton;

namespace mailer {

// Chooses the token that keeps the password of a login, and sets, changes or removes that password.
class TokenPanel final : public QWidget {
public:
    // `getSecretName` returns the name of the password on the token, for the login as it is being edited.
    TokenPanel(tokens::Token token, std::function<std::string()> getSecretName);

    // Its label may be unknown while it is not plugged in.
    const tokens::Token& Chosen() const { return chosen_; }
    // Looks whether the token is there. It asks for the PIN only if the user wanted to see the token's state.
    void Refresh(bool mayAsk);

private:
    void Browse();
    void SetPassword();
    void RemovePassword();
    void Show();

    tokens::Token chosen_;
    const std::function<std::string()> getSecretName_;
    std::optional<tokens::Token> token_; // if it is plugged in
    std::optional<bool> hasPassword_;    // unknown without the PIN
    QFormLayout* form_;
    QLabel *serialLabel_, *name_, *none_;
    QPushButton *set_, *change_, *remove_;
};

}
