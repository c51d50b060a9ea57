#pragma once

#include <p11-kit/p11-kit.h>

#include <functional>

#include "crypto/tokens/Tokens.h"

// PKCS#11 for the sources of this module.
namespace mailer::tokens {

// A PIN that was just entered. It is empty if that happens on the reader.
struct Pin {
    Token token;
    std::string text;
    platform::SystemTime loggedInUntil; // unless a TokenUse needs the login for longer

    CK_RV LogIn(CK_FUNCTION_LIST& driver, CK_SESSION_HANDLE session, CK_USER_TYPE user) const;
    ~Pin();
};

// A text that is wiped when its last user ends.
std::shared_ptr<std::string> SharedSecret(std::string text = {});

// A session in which the user is logged in. It ends with the operation for which it was opened.
struct Session {
    CK_FUNCTION_LIST& driver;
    CK_SESSION_HANDLE handle;
    const Pin* pin; // null unless it was entered for this operation

    CK_RV Find(std::vector<CK_ATTRIBUTE> wanted, std::vector<CK_OBJECT_HANDLE>& found) const;
    // Fails if the object does not have the attribute.
    CK_RV Read(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type, std::string& value) const;
};

// Returned by an operation that needs a PIN of its own.
inline constexpr CK_RV kNeedsPin = CKR_VENDOR_DEFINED | 0x50494E;

template <class T>
CK_ATTRIBUTE Attribute(CK_ATTRIBUTE_TYPE type, const T& value) {
    return {type, const_cast<T*>(&value), sizeof value};
}
inline CK_ATTRIBUTE Attribute(CK_ATTRIBUTE_TYPE type, const std::string& value) {
    return {type, const_cast<char*>(value.data()), value.size()};
}

class Slot;

class Work {
public:
    // It must own everything that it uses, because it may go on after its caller was stopped.
    using Operation = std::function<CK_RV(const Session&)>;

    // Runs an operation on the token, after the user has plugged it in and entered the PIN where necessary.
    // An operation that failed because the token was unplugged or needs a PIN runs again.
    static Status Run(const Token& token, TokenUse& use, const Operation& operation, bool writes = false);
    // Runs an operation with a key and keeps its error for TokenUse::Failure.
    static bool RunForKey(const Token& token, TokenUse& use, const Operation& operation);
    // Calls the driver. If it does not answer, the user may stop `use`, and nothing is returned.
    template <class F>
    static std::optional<std::invoke_result_t<F&>> Call(TokenUse& use, F call);
    // Asks whether tokens may be used after they were left alone.
    static Status Allow(TokenUse& use);
    // `questions` is how many had ended when the token was looked for. Returns success to look again.
    static Status AskToPlugIn(const Token& token, TokenUse& use, int questions);

private:
    static Status AskPin(const Token& token, TokenUse& use, CK_FLAGS flags, bool wasRefused,
                         std::shared_ptr<const Pin>& pin);
};

}
