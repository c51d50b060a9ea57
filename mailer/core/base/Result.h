#pragma once

#include <optional>
#include <string>
#include <utility>
#include <variant>

namespace mailer {

// The category of an error, for callers that react to it.
enum class ErrorKind {
    Other,
    NotFound,
    Exists,
    Busy,     // another instance or thread holds it
    NoAccess, // the system's permissions forbid it
    NoSpace,  // the disk is full
    Damaged,  // stored data contradicts itself
    WrongKey, // the data is intact, but the key or password is wrong
    Invalid,  // the request or the input is malformed
    Refused,  // the peer rejected the request
    TimedOut,
    Cancelled,
    Closed, // the peer closed the connection
};

struct Error {
    ErrorKind kind = ErrorKind::Other;
    std::string text;   // a translated sentence for the user
    std::string detail; // optional and untranslated, such as a server's reply

    Error(ErrorKind kindOfError, std::string reason, std::string technicalDetail = {})
        : kind(kindOfError), text(std::move(reason)), detail(std::move(technicalDetail)) {}
    explicit Error(std::string reason) : text(std::move(reason)) {}
};

// A value, or the error that prevented it.
template <class T>
class [[nodiscard]] Result {
public:
    Result(T value) : state_(std::in_place_index<0>, std::move(value)) {}
    Result(Error error) : state_(std::in_place_index<1>, std::move(error)) {}
    template <class U>
        requires(std::is_convertible_v<U &&, T> && !std::is_same_v<std::remove_cvref_t<U>, T> &&
                 !std::is_same_v<std::remove_cvref_t<U>, Error> &&
                 !std::is_same_v<std::remove_cvref_t<U>, Result>)
    Result(U&& value) : state_(std::in_place_index<0>, std::forward<U>(value)) {}

    explicit operator bool() const { return state_.index() == 0; }

    T& operator*() & { return std::get<0>(state_); }
    const T& operator*() const& { return std::get<0>(state_); }
    T&& operator*() && { return std::get<0>(std::move(state_)); }
    T* operator->() { return &std::get<0>(state_); }
    const T* operator->() const { return &std::get<0>(state_); }
    T ValueOr(T other) && { return *this ? std::get<0>(std::move(state_)) : std::move(other); }

    const Error& error() const { return std::get<1>(state_); }

private:
    std::variant<T, Error> state_;
};

template <>
class [[nodiscard]] Result<void> {
public:
    Result() = default;
    Result(Error error) : error_(std::move(error)) {}

    explicit operator bool() const { return !error_; }
    const Error& error() const { return *error_; }

private:
    std::optional<Error> error_;
};

// Success or an error. `return {};` reports success.
using Status = Result<void>;

// Returns whether it succeeded, without the value.
template <class T>
Status StatusOf(const Result<T>& result) {
    return result ? Status() : result.error();
}

}
