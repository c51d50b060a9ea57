#pragma once

#include "core/Property.h"

// The serial numbers of the tokens that keep the passwords of an account's logins.
namespace mailer::AccountProperty {

inline constexpr Property<std::string> ReceiveTokenSerial{33165, "ReceiveTokenSerial"};
inline constexpr Property<std::string> SmtpTokenSerial{33180, "SmtpTokenSerial"};

}
