#pragma once

#include <stdexcept>
#include <string>

namespace mailer {

// The root of this program's exceptions: for what a caller can't sensibly handle. What goes wrong in normal
// use is a Result. An exception ends at the edge of the task it happened in, where it is logged.
class EUnicodeException : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

// Gives up the present operation without a word to the user.
class ESilentException : public EUnicodeException {
public:
    ESilentException() : EUnicodeException("") {}
    using EUnicodeException::EUnicodeException;
};

}
