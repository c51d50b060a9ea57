#include "crypto/tokens/Session.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include "core/Ascii.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "crypto/tokens/DriverCall.h"
#include "crypto/tokens/Slot.h"
#include "crypto/tokens/TextNames.h"

namespace mailer::tokens {

namespace {

bool IsLoss(CK_RV result) {
    constexpr CK_RV kLosses[] = {CKR_DEVICE_ERROR,      CKR_DEVICE_REMOVED,    CKR_SESSION_CLOSED,
                                 CKR_SLOT_ID_INVALID,   CKR_TOKEN_NOT_PRESENT, CKR_SESSION_HANDLE_INVALID,
                                 CKR_USER_NOT_LOGGED_IN};
    return std::ranges::count(kLosses, result) > 0;
}

bool IsRefusedPin(CK_RV result) {
    return result == CKR_PIN_INCORRECT || result == CKR_PIN_INVALID || result == CKR_PIN_LEN_RANGE;
}

// The text for a token that is not plugged in. Its label may be unknown.
std::string TextOfAbsent(const Token& token, TextId named, TextId unnamed) {
    return token.label.empty() ? FormatText(unnamed, OnOneLine(token.serial))
                               : FormatText(named, OnOneLine(token.label), OnOneLine(token.serial));
}

Error Cancelled() { return {ErrorKind::Cancelled, {}}; }

// The result of one call of the driver.
struct Attempt {
    Token token;
    std::shared_ptr<Slot> slot;       // null if the token is not plugged in
    std::shared_ptr<SlotLogin> login; // if the caller was not logged in before
    CK_RV result = CKR_OK;
    CK_FLAGS flags = 0;
};

// The questions about all tokens. Only one is open at a time, because the next one would take the rest of a
// PIN that is being typed, and a token would count that as a mistake.
struct Questions {
    std::mutex mutex; // guards what follows
    std::condition_variable_any ended;
    bool isOpen = false;
    int count = 0; // those that have ended
};
// It is never destroyed, because a thread may still wait there when the process ends.
Questions& AllQuestions() {
    static Questions& questions = *new Questions;
    return questions;
}

int CountQuestions() {
    Questions& all = AllQuestions();
    const std::lock_guard lock(all.mutex);
    return all.count;
}

// Begins a question, which ends when the result is released. After a PIN, do that after the login, so that
// other threads find the user logged in. Waits for a question that is open. Returns null if one has ended
// since `count` was read, because its answer may be enough.
std::shared_ptr<void> BeginQuestion(int count, const std::stop_token& stop) {
    Questions& all = AllQuestions();
    std::unique_lock lock(all.mutex);
    if (!all.ended.wait(lock, stop, [&] { return !all.isOpen; }) || all.count != count) return nullptr;
    all.isOpen = true;
    return {&all, [](Questions* questions) {
                const std::lock_guard again(questions->mutex);
                questions->isOpen = false;
                ++questions->count;
                questions->ended.notify_all();
            }};
}

Error ErrorOf(CK_RV result, const Token& token) {
    if (result == CKR_PIN_LOCKED) return Error(FormatText(NamedText::TokenPinLocked, OnOneLine(token.label)));
    if (result == CKR_KEY_HANDLE_INVALID)
        return Error(FormatText(NamedText::TokenKeyMissing, OnOneLine(token.label)));
    const bool isDamaged = result == CKR_ENCRYPTED_DATA_INVALID || result == CKR_ENCRYPTED_DATA_LEN_RANGE;
    return {isDamaged ? ErrorKind::Damaged : ErrorKind::Other,
            FormatText(isDamaged ? NamedText::TokenCannotDecrypt : NamedText::TokenFailed,
                       OnOneLine(token.label)),
            p11_kit_strerror(result)};
}

}

thread_local int NoTokenQuestions::count = 0;

std::shared_ptr<std::string> SharedSecret(std::string text) {
    // Copied, because moving a short text leaves its bytes behind.
    std::shared_ptr<std::string> secret(new std::string(text), [](std::string* each) {
        Wipe(*each);
        delete each;
    });
    Wipe(text);
    return secret;
}

TokenUse::~TokenUse() {
    if (logins_.empty()) return;
    CallDriver(
        [logins = std::move(logins_)]() mutable {
            logins.clear();
            return true;
        },
        stop_, [this] { stopping_.request_stop(); });
}

CK_RV Session::Find(std::vector<CK_ATTRIBUTE> wanted, std::vector<CK_OBJECT_HANDLE>& found) const {
    constexpr CK_ULONG kMaxObjects = 256;
    found.resize(kMaxObjects);
    CK_ULONG count = 0;
    CK_RV result = driver.C_FindObjectsInit(handle, wanted.data(), wanted.size());
    if (result == CKR_OK) {
        result = driver.C_FindObjects(handle, found.data(), kMaxObjects, &count);
        driver.C_FindObjectsFinal(handle);
    }
    found.resize(count);
    return result;
}

CK_RV Session::Read(CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type, std::string& value) const {
    CK_ATTRIBUTE attribute{type, nullptr, 0};
    CK_RV result = driver.C_GetAttributeValue(handle, object, &attribute, 1);
    if (result != CKR_OK || attribute.ulValueLen == CK_UNAVAILABLE_INFORMATION)
        return result == CKR_OK ? CKR_ATTRIBUTE_TYPE_INVALID : result;
    value.resize(attribute.ulValueLen);
    attribute.pValue = value.data();
    result = driver.C_GetAttributeValue(handle, object, &attribute, 1);
    if (result == CKR_OK) value.resize(attribute.ulValueLen);
    return result;
}

template <class F>
std::optional<std::invoke_result_t<F&>> Work::Call(TokenUse& use, F call) {
    std::shared_ptr<void> notice;
    return CallDriver(std::move(call), use.stop_, [&] {
        const std::function<void()> giveUp = [stopping = use.stopping_]() mutable {
            stopping.request_stop();
        };
        if (use.mayAsk_ && Prompts())
            notice = Prompts()->ShowSilence(giveUp);
        else
            giveUp();
    });
}

Status Work::Allow(TokenUse& use) {
    if (!AreDriversLeftAlone()) return {};
    const std::string reason = GetLng(NamedText::TokenLeftAlone);
    if (!use.mayAsk_ || !Prompts()) return Error(reason);
    // Several accounts may need their tokens at once. One answer is enough for all.
    if (const auto question = BeginQuestion(CountQuestions(), use.stop_);
        question && Prompts()->AskToTryAgain(reason, use.stop_))
        UseDriversAgain();
    if (!AreDriversLeftAlone()) return {};
    use.mayAsk_ = false; // The next key would ask the same.
    return Cancelled();
}

Status Work::AskToPlugIn(const Token& token, TokenUse& use, int questions) {
    if (!use.mayAsk_ || !Prompts())
        return Error(TextOfAbsent(token, NamedText::TokenAbsent, NamedText::TokenAbsentUnnamed));
    std::string text = TextOfAbsent(token, NamedText::TokenPlugIn, NamedText::TokenPlugInUnnamed);
    if (!use.purpose_.empty()) text += "\n\n" + use.purpose_;
    const auto question = BeginQuestion(questions, use.stop_);
    if (!question) return use.stop_.stop_requested() ? Cancelled() : Status();
    return Prompts()->AskToPlugIn(text, token, use.stop_) ? Status() : Cancelled();
}

bool IsUsable(const Token& token, TokenUse& use) {
    if (AreDriversLeftAlone()) return false;
    const auto isUsable = [wanted = token] {
        Token found = wanted;
        // Another key may have the same serial number, and must not be asked while there is another way.
        return FindSlot(found) && !found.isLocked && (wanted.label.empty() || found.label == wanted.label);
    };
    return Work::Call(use, isUsable).value_or(false);
}

Result<Token> FindToken(const std::string& serial, const IsWanted& isWanted, TokenUse& use) {
    if (const Status allowed = Work::Allow(use); !allowed) return allowed.error();
    for (;;) {
        const int questions = CountQuestions();
        const std::optional<Holder> holder =
            Work::Call(use, [serial, isWanted] { return FindHolder(serial, isWanted); });
        if (!holder) return Cancelled();
        if (holder->token) return *holder->token;
        if (holder->isPluggedIn) return Error(ErrorKind::NotFound, {});
        const Status asked = Work::AskToPlugIn({.serial = serial, .label = {}}, use, questions);
        if (!asked) return asked.error();
    }
}

Status Work::Run(const Token& wanted, TokenUse& use, const Operation& operation, bool writes) {
    if (const Status allowed = Allow(use); !allowed) return allowed;
    Token token = wanted;
    std::shared_ptr<const Pin> pin = std::exchange(use.pin_, nullptr);
    // Another PIN of the same card would count as a mistake.
    if (use.pinOwner_.serial != token.serial || use.pinOwner_.label != token.label) pin.reset();
    std::shared_ptr<void> question; // until the answer has been tried
    for (int losses = 0;;) {
        if (use.stop_.stop_requested()) return Cancelled();
        std::vector<const Slot*> used;
        for (const std::shared_ptr<SlotLogin>& login : use.logins_) used.push_back(login->GetSlot());
        const int questions = CountQuestions();
        const std::optional<Attempt> attempt = Call(use, [=, stop = use.stop_] {
            Attempt made{.token = token, .slot = {}, .login = {}};
            made.slot = FindSlot(made.token);
            if (!made.slot) return made;
            const bool wasUser = std::ranges::count(used, made.slot.get()) > 0;
            bool isUser = wasUser;
            made.result = made.slot->Run(operation, pin.get(), writes, stop, isUser, made.flags);
            if (isUser && !wasUser) made.login = std::make_shared<SlotLogin>(made.slot);
            return made;
        });
        if (!attempt) return Cancelled();
        token = attempt->token;
        if (!IsRefusedPin(attempt->result)) question.reset();
        if (!attempt->slot) {
            if (const Status asked = AskToPlugIn(token, use, questions); !asked) return asked;
            losses = 0;
            continue;
        }
        if (attempt->login) use.logins_.push_back(attempt->login);
        const CK_RV result = attempt->result;
        if (result == CKR_OK) {
            use.pin_ = pin;
            use.pinOwner_ = token;
            return {};
        }
        // The user may also cancel on the reader.
        if (result == CKR_FUNCTION_CANCELED || use.stop_.stop_requested()) return Cancelled();
        // The PIN of a token that was unplugged, or that refused it, is forgotten at once.
        pin.reset();
        if (IsLoss(result) && losses++ == 0) continue;
        if (result != kNeedsPin && !IsRefusedPin(result)) return ErrorOf(result, token);
        if (use.mayAsk_ && !question) question = BeginQuestion(questions, use.stop_);
        if (use.mayAsk_ && !question) continue; // The user may be logged in now.
        const Status asked = AskPin(token, use, attempt->flags, IsRefusedPin(result), pin);
        if (!asked) return asked;
    }
}

Status Work::AskPin(const Token& token, TokenUse& use, CK_FLAGS flags, bool wasRefused,
                    std::shared_ptr<const Pin>& pin) {
    if (flags & CKF_USER_PIN_LOCKED) return ErrorOf(CKR_PIN_LOCKED, token);
    if (!use.mayAsk_ || !Prompts())
        return Error(FormatText(NamedText::TokenNotLoggedIn, OnOneLine(token.label)));
    PinQuestion question{.text = {},
                         .isLastTry = (flags & CKF_USER_PIN_FINAL_TRY) != 0,
                         .isOnReader = (flags & CKF_PROTECTED_AUTHENTICATION_PATH) != 0};
    if (wasRefused) question.text = GetLng(NamedText::TokenPinRefused) + "\n\n";
    if (!use.purpose_.empty()) question.text += use.purpose_ + "\n\n";
    question.text += FormatText(question.isOnReader ? NamedText::TokenAskPinOnReader : NamedText::TokenAskPin,
                                OnOneLine(token.label), OnOneLine(token.serial));
    if (question.isLastTry || flags & CKF_USER_PIN_COUNT_LOW)
        question.text +=
            "\n\n" + GetLng(question.isLastTry ? NamedText::TokenPinFinal : NamedText::TokenPinLow);

    std::optional<std::string> answer = Prompts()->AskPin(question, use.stop_);
    if (!answer || (answer->empty() && !question.isOnReader)) return Cancelled();
    const std::optional<int> minutes = Prompts()->MinutesLoggedIn();
    pin = std::make_shared<const Pin>(token, *answer,
                                      !minutes       ? platform::SystemTime()
                                      : *minutes > 0 ? Now() + std::chrono::minutes(*minutes)
                                                     : platform::SystemTime::max());
    Wipe(*answer);
    return {};
}

bool Work::RunForKey(const Token& token, TokenUse& use, const Operation& operation) {
    Status status;
    // OpenSSL, which is the caller, cannot pass on an exception.
    try {
        status = Run(token, use, operation);
    } catch (const std::exception& exception) {
        status = Error(ErrorKind::Other, FormatText(NamedText::TokenFailed, OnOneLine(token.label)),
                       exception.what());
    }
    use.pin_.reset();
    if (!status) use.failure_ = status.error();
    return bool(status);
}

}
