#pragma once

#include "store/accounts/AccountProperty.h"

// The labels of the tokens that keep the passwords of an account's logins. A card with several PINs appears
// as several tokens with one serial number.
namespace mailer::AccountProperty {

inline constexpr Property<std::string> ReceiveTokenName{33320, "ReceiveTokenName"};
inline constexpr Property<std::string> SmtpTokenName{33321, "SmtpTokenName"};

}
