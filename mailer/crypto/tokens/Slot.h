#pragma once

#include <mutex>

#include "crypto/tokens/Session.h"

namespace mailer::tokens {

// The place of one token, and the session that keeps the user logged in to it.
class Slot {
public:
    Slot(CK_FUNCTION_LIST& driver, CK_SLOT_ID id) : driver_(driver), id_(id) {}

    // Logs in with the PIN if that is necessary, runs the operation and reports the token's flags afterwards.
    // Returns kNeedsPin without a PIN, and CKR_FUNCTION_CANCELED if a stop is requested before the operation
    // begins. `isUser` is whether the caller's TokenUse is a user of this slot already, and is set when it
    // becomes one.
    CK_RV Run(const Work::Operation& operation, const Pin* pin, bool writes, const std::stop_token& stop,
              bool& isUser, CK_FLAGS& flags);
    // Ends the use of one TokenUse.
    void Release();
    void LogOut();

private:
    CK_RV LogIn(const Pin* pin);
    void Close();

    CK_FUNCTION_LIST& driver_;
    const CK_SLOT_ID id_;
    std::mutex mutex_; // guards what follows, and is held during every operation of the token
    CK_SESSION_HANDLE login_ = CK_INVALID_HANDLE;
    int users_ = 0;
    platform::SystemTime loggedInUntil_{};
};

// Keeps the user logged in to a slot for one TokenUse.
class SlotLogin {
public:
    explicit SlotLogin(std::shared_ptr<Slot> slot) : slot_(std::move(slot)) {}
    SlotLogin(const SlotLogin&) = delete;
    ~SlotLogin() { slot_->Release(); }

    const Slot* GetSlot() const { return slot_.get(); }

private:
    const std::shared_ptr<Slot> slot_;
};

// Returns null if the token is not plugged in. Otherwise completes its description.
std::shared_ptr<Slot> FindSlot(Token& token);

struct Holder {
    bool isPluggedIn = false;
    std::optional<Token> token;
};
// Finds the token for tokens::FindToken.
Holder FindHolder(const std::string& serial, const IsWanted& isWanted);
// Returns all slots that were used.
std::vector<std::shared_ptr<Slot>> UsedSlots();

TokenPrompts* Prompts(); // may be null
platform::SystemTime Now();

}
