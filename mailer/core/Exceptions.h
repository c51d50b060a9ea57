#pragma once

#include <stdexcept>
#include <string>

namespace mailer {

// The base of this program's exceptions, used for failures that a caller cannot handle. Expected failures are
// returned as Result. Exceptions are caught and logged at the edge of a task.
class EUnicodeException : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

// Abandons the current operation without notifying the user.
class ESilentException : public EUnicodeException {
public:
    ESilentException() : EUnicodeException("") {}
    using EUnicodeException::EUnicodeException;
};

}
