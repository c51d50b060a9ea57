#pragma once

#include <optional>
#include <string>
#include <utility>
#include <variant>

namespace mailer {

// What kind of thing went wrong, for callers that act on it. The text is for people.
enum class ErrorKind {
    Other,
    NotFound,
    Exists,
    Busy,     // another instance or thread holds it
    NoAccess, // the system's permissions forbid it
    NoSpace,  // the disk is full
    Damaged,  // stored data contradicts itself
    WrongKey, // the data is whole, but the key or password is another
    Invalid,  // the request or the outside data makes no sense
    Refused,  // the other side said no
    TimedOut,
    Cancelled,
};

struct Error {
    ErrorKind kind = ErrorKind::Other;
    std::string text;

    Error(ErrorKind kindOfError, std::string reason) : kind(kindOfError), text(std::move(reason)) {}
    explicit Error(std::string reason) : text(std::move(reason)) {}
};

// The value, or why there is none. Whoever gets one looks at it.
template <class T>
class [[nodiscard]] Result {
public:
    Result(T value) : state_(std::in_place_index<0>, std::move(value)) {}
    Result(Error error) : state_(std::in_place_index<1>, std::move(error)) {}
    template <class U>
    requires(std::is_convertible_v<U&&, T> && !std::is_same_v<std::remove_cvref_t<U>, T> &&
             !std::is_same_v<std::remove_cvref_t<U>, Error> &&
             !std::is_same_v<std::remove_cvref_t<U>, Result>) Result(U&& value)
        : state_(std::in_place_index<0>, std::forward<U>(value)) {}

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

// Done, or why not: `return {};` says done.
using Status = Result<void>;

}
