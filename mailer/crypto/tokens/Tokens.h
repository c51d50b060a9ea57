#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "core/base/Result.h"
#include "core/platform/Clock.h"

// Smart cards and USB keys. Their drivers may be slow or hang, so call everything here, and every operation
// with a key on a token, on worker threads only. A requested stop ends every call within half a second; a
// driver that hangs is left alone on a thread of its own. Thread-safe.
namespace mailer::tokens {

struct Token {
    std::string serial; // Identifies the token, but a card with several PINs appears as several tokens.
    std::string label;  // May be left empty to find a token by its serial number alone.
    bool isReadOnly = false;
    bool isLocked = false; // by too many wrong PINs
};

struct PinQuestion {
    std::string text;        // the whole question, with any warning
    bool isLastTry = false;  // One more mistake locks the token, so the preset button must be Cancel.
    bool isOnReader = false; // The PIN is typed on the reader after the question, whose answer is empty.
};

// The questions about tokens. Any thread may ask and waits for the answer. The base class declines
// everything.
class TokenPrompts {
public:
    virtual ~TokenPrompts() = default;
    virtual std::optional<std::string> AskPin(const PinQuestion&, std::stop_token) { return {}; }
    // Asks the user to plug in the token. Returns true to look for it again, and false after a cancel.
    virtual bool AskToPlugIn(const std::string& /*text*/, const Token&, std::stop_token) { return false; }
    // Asks whether to use tokens again after they were left alone; see WatchDrivers.
    virtual bool AskToTryAgain(const std::string& /*text*/, std::stop_token) { return false; }
    // Tells the user that a token has not answered for some time. Does not wait. `cancel` is called, on any
    // thread, if the user does not want to wait any longer. The notice closes when the result is released.
    virtual std::shared_ptr<void> ShowSilence(std::function<void()> /*cancel*/) { return {}; }
    // For how many minutes a token stays logged in after its PIN was entered. Zero is until the program ends;
    // nothing ends the login with each piece of work.
    virtual std::optional<int> MinutesLoggedIn() { return {}; }
};
// The prompts outlive every later use of a token, or are removed with null.
void InstallPrompts(TokenPrompts* prompts, const platform::Clock& clock = platform::SystemClock());

// While it exists, its thread asks nothing about tokens. For work without the user, such as rules and
// searches.
class NoTokenQuestions {
public:
    NoTokenQuestions() { ++count; }
    NoTokenQuestions(const NoTokenQuestions&) = delete;
    ~NoTokenQuestions() { --count; }

    static bool Exists() { return count > 0; }

private:
    static thread_local int count;
};

// A driver may crash the program whenever it is used, even at each start. So while a driver works, there is a
// file in the data folder. If the last run has left it there, tokens are left alone until the user agrees to
// use them again. After a power cut, the drivers may be sound.
void WatchDrivers(const std::filesystem::path& dataFolder);
// Call this at the end of the program. A driver that still works then has not crashed.
void StopWatchingDrivers();
bool AreDriversLeftAlone();
void UseDriversAgain();

class SlotLogin;
struct KeyAtWork;
struct Pin;

// One piece of work with tokens, such as sending a message. A login lasts until its end, so that the user
// enters a PIN only once for it. Used by one thread at a time.
class TokenUse {
public:
    // Never asks: a token is used only while the user is logged in to it.
    TokenUse() = default;
    // Asks for PINs and missing tokens through the installed prompts. If the user has not just asked for this
    // work, `purpose` is a sentence that explains it.
    explicit TokenUse(std::stop_token stop, std::string purpose = {})
        : mayAsk_(!NoTokenQuestions::Exists()),
          forward_(std::in_place, std::move(stop),
                   [stopping = stopping_]() mutable { stopping.request_stop(); }),
          purpose_(std::move(purpose)) {}
    TokenUse(const TokenUse&) = delete;
    ~TokenUse();

    // Why a key on a token could not be used. OpenSSL hides such errors, and may even report success, so
    // check this after every operation with a key that might be on a token (see Keys.h).
    const std::optional<Error>& Failure() const { return failure_; }
    void ForgetFailure() { failure_.reset(); }

    // Keeps what a key refers to while it works.
    KeyAtWork& Keep(KeyAtWork key);

private:
    friend class Work;
    bool mayAsk_ = false;
    std::stop_source stopping_; // by the caller, or by the user while a driver does not answer
    const std::stop_token stop_ = stopping_.get_token();
    std::optional<std::stop_callback<std::function<void()>>> forward_;
    std::string purpose_;
    std::optional<Error> failure_;
    std::vector<std::shared_ptr<SlotLogin>> logins_; // kept for this use
    std::vector<std::shared_ptr<KeyAtWork>> keys_;
    // The PIN that was entered for this use, until a key has worked. A key that wants it for each operation
    // would otherwise ask again at once.
    std::shared_ptr<const Pin> pin_;
    Token pinOwner_;
};

// Returns the tokens that are plugged in and have a PIN. The first call loads the drivers. The only error is
// Cancelled.
Result<std::vector<Token>> ListTokens(const std::stop_token& stop = {});
// Returns the wanted one of the tokens, or null. Without its label, it is the first with the serial number.
const Token* FindIn(const std::vector<Token>& tokens, const Token& wanted);
// Returns false while tokens are left alone.
bool IsPresent(const Token& token, const std::stop_token& stop = {});
// Returns whether exactly this token is plugged in and its PIN is not locked. The user may stop `use` if the
// driver does not answer.
bool IsUsable(const Token& token, TokenUse& use);

// Returns whether a certificate, in DER form, is wanted. It must own everything that it uses.
using IsWanted = std::function<bool(const std::string& certificate)>;
// Returns the token with this serial number, after the user has plugged it in where necessary. If the card
// has several tokens, it is the one with a wanted certificate; the error is NotFound if none has one. Needs
// no PIN.
Result<Token> FindToken(const std::string& serial, const IsWanted& isWanted, TokenUse& use);
// Logs out of all tokens.
void LogOut(const std::stop_token& stop = {});

// ---- Certificates with private keys

struct TokenKey {
    std::string certificate; // DER
    std::string reference;   // stands for the private key; see Keys.h
};
Result<std::vector<TokenKey>> ListKeys(const Token& token, TokenUse& use);
// Removes the private key from the token for good.
Status DeleteKey(const std::string& reference, TokenUse& use);

// ---- Secrets, which can be read only with the PIN

// The error is NotFound if there is none of this name.
Result<std::string> ReadSecret(const Token& token, const std::string& name, TokenUse& use);
// Replaces the secret of this name.
Status StoreSecret(const Token& token, const std::string& name, const std::string& secret, TokenUse& use);
Status RemoveSecret(const Token& token, const std::string& name, TokenUse& use);

// Uses this driver in place of those that the system lists. For tests.
Status UseDriver(const std::filesystem::path& file);

}
