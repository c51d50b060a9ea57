#pragma once

#include <optional>

#include "crypto/tokens/Tokens.h"

class QString;
class QWidget;

namespace mailer::tokens {

// Lets the user select one of the tokens that are plugged in. Returns nothing after a cancel.
std::optional<Token> SelectToken(QWidget* owner, const QString& caption, const QString& text);

}
