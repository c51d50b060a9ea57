/*
 * Finds tokens through the PKCS#11 drivers and runs operations on them with the user logged in.
 * FindSlot turns a token into the one Slot shared by everybody who uses that place, and Slot::Run
 * logs in, opens a session for the operation and counts its user until Release. The drivers and
 * slots are shared under one mutex, while each Slot guards its login with its own. FindSlot and
 * FindHolder call drivers directly, so Session.cpp runs them inside Work::Call, where a driver
 * that hangs can be given up.
 */
#include "crypto/tokens/Slot.h"

#include <algorithm>
#include <atomic>
#include <map>

#include "core/Ascii.h"
#include "crypto/tokens/DriverCall.h"

namespace mailer::tokens {

namespace {

// Atomic, because threads read it without a lock. While it is null nobody can be asked, and the
// functions in Session.cpp return an error instead of a question.
std::atomic<TokenPrompts*> installedPrompts = nullptr;
std::atomic<const platform::Clock*> installedClock = &platform::SystemClock();

struct Drivers {
    std::mutex mutex; // guards what follows
    bool areLoaded = false;
    std::vector<CK_FUNCTION_LIST*> all;
    // The driver is part of the key because slot numbers are unique only within one driver.
    std::map<std::pair<CK_FUNCTION_LIST*, CK_SLOT_ID>, std::shared_ptr<Slot>> slots;
};
// It is never destroyed, because drivers may have threads of their own until the process ends.
Drivers& AllDrivers() {
    static Drivers& drivers = *new Drivers;
    return drivers;
}

// The first caller loads the modules under the mutex, so others wait and nothing is loaded twice.
// A failed load also sets areLoaded and is not repeated. The result is a copy, so that callers can
// talk to the drivers without holding the mutex.
std::vector<CK_FUNCTION_LIST*> LoadedDrivers() {
    Drivers& drivers = AllDrivers();
    const std::lock_guard lock(drivers.mutex);
    if (!drivers.areLoaded)
        if (CK_FUNCTION_LIST** all = p11_kit_modules_load_and_initialize(0))
            for (; *all; ++all) drivers.all.push_back(*all);
    drivers.areLoaded = true;
    return drivers.all;
}

// PKCS#11 fills these fields with spaces and does not end them with a null, so the array's size
// sets the limit. A label "Card" in a field of 32 bytes gives 4 characters.
template <std::size_t size>
std::string TextOf(const unsigned char (&padded)[size]) {
    return std::string(Trim({reinterpret_cast<const char*>(padded), p11_kit_space_strlen(padded, size)}));
}

struct Place {
    CK_FUNCTION_LIST* driver;
    CK_SLOT_ID id;
    Token token;
};

// A driver that fails is skipped, and the tokens of the others are still found. One token appears
// several times if several drivers know it; the callers deal with that.
std::vector<Place> FindPlaces() {
    std::vector<Place> places;
    for (CK_FUNCTION_LIST* driver : LoadedDrivers()) {
        // Drivers look for new readers only in a call without a list, and a USB key is a reader of its own.
        CK_ULONG count = 0;
        if (driver->C_GetSlotList(CK_TRUE, nullptr, &count) != CKR_OK) continue;
        constexpr CK_ULONG kSpare = 16; // for tokens that are plugged in just now
        // If the first call counted 2, there is room for 18. A third token plugged in meanwhile
        // still fits, and the count from the second call then cuts the list to 3.
        std::vector<CK_SLOT_ID> ids(count + kSpare);
        count = ids.size();
        if (driver->C_GetSlotList(CK_TRUE, ids.data(), &count) != CKR_OK) continue;
        ids.resize(count);
        for (const CK_SLOT_ID id : ids) {
            CK_TOKEN_INFO info{};
            // The system's certificates appear as a token without a PIN.
            if (driver->C_GetTokenInfo(id, &info) != CKR_OK || !(info.flags & CKF_USER_PIN_INITIALIZED))
                continue;
            places.push_back({driver,
                              id,
                              {.serial = TextOf(info.serialNumber),
                               .label = TextOf(info.label),
                               .isReadOnly = (info.flags & CKF_WRITE_PROTECTED) != 0,
                               .isLocked = (info.flags & CKF_USER_PIN_LOCKED) != 0}});
        }
    }
    return places;
}

// `tokens` has the same order as `places`, so the position of the match in one is its position in
// the other. The result points into `places`, which must outlive it.
const Place* FindPlace(const std::vector<Place>& places, const Token& wanted) {
    std::vector<Token> tokens;
    for (const Place& place : places) tokens.push_back(place.token);
    const Token* found = FindIn(tokens, wanted);
    return found ? &places[static_cast<std::size_t>(found - tokens.data())] : nullptr;
}

bool Holds(CK_FUNCTION_LIST& driver, CK_SLOT_ID slot, const Token& token) {
    CK_TOKEN_INFO info{};
    return driver.C_GetTokenInfo(slot, &info) == CKR_OK && TextOf(info.serialNumber) == token.serial &&
           TextOf(info.label) == token.label;
}

bool IsLoggedIn(const CK_SESSION_INFO& session) {
    return session.state == CKS_RO_USER_FUNCTIONS || session.state == CKS_RW_USER_FUNCTIONS;
}

}

void InstallPrompts(TokenPrompts* prompts, const platform::Clock& clock) {
    installedPrompts = prompts;
    installedClock = &clock;
}
TokenPrompts* Prompts() { return installedPrompts; }
platform::SystemTime Now() { return installedClock.load()->Now(); }

// Makes this driver the only one. Setting areLoaded keeps LoadedDrivers from adding the system's
// modules later. If loading fails, the list stays as it was.
Status UseDriver(const std::filesystem::path& file) {
    CK_FUNCTION_LIST* driver = p11_kit_module_load(file.c_str(), 0);
    const CK_RV result = driver ? p11_kit_module_initialize(driver) : CKR_GENERAL_ERROR;
    if (result != CKR_OK) return Error(ErrorKind::Other, file.string(), p11_kit_message());
    Drivers& drivers = AllDrivers();
    const std::lock_guard lock(drivers.mutex);
    drivers.all = {driver};
    drivers.areLoaded = true;
    return {};
}

Result<std::vector<Token>> ListTokens(const std::stop_token& stop) {
    const std::optional<std::vector<Place>> places = CallDriver(FindPlaces, stop);
    if (!places) return Error(ErrorKind::Cancelled, {});
    std::vector<Token> tokens;
    for (const Place& place : *places)
        // Two drivers may know one token.
        if (std::ranges::none_of(tokens, [&](const Token& each) {
                return each.serial == place.token.serial && each.label == place.token.label;
            }))
            tokens.push_back(place.token);
    return tokens;
}

// An exact match wins wherever it stands in the list. If "Work" is wanted and the serial number
// has only "Sign", that is taken as renamed; with "Sign" and "Auth" the result is null. An empty
// wanted label accepts the first. The result points into `tokens`.
const Token* FindIn(const std::vector<Token>& tokens, const Token& wanted) {
    const Token* first = nullptr;
    bool areSeveral = false;
    for (const Token& each : tokens) {
        if (each.serial != wanted.serial) continue;
        if (each.label == wanted.label) return &each;
        if (!first) first = &each;
        areSeveral |= each.label != first->label;
    }
    // The label may have been changed. But if the card has several tokens, the wrong one would count the
    // user's PIN as a mistake.
    return areSeveral && !wanted.label.empty() ? nullptr : first;
}

bool IsPresent(const Token& token, const std::stop_token& stop) {
    if (AreDriversLeftAlone()) return false;
    const auto isPresent = [token] { return FindPlace(FindPlaces(), token) != nullptr; };
    return CallDriver(isPresent, stop, {}, false).value_or(false);
}

// Updates `token` to what the driver reports, including a changed label. The drivers are asked
// before the mutex is taken, so one that hangs does not block the list for other threads.
std::shared_ptr<Slot> FindSlot(Token& token) {
    const std::vector<Place> places = FindPlaces();
    const Place* found = FindPlace(places, token);
    if (!found) return nullptr;
    token = found->token;
    Drivers& drivers = AllDrivers();
    const std::lock_guard lock(drivers.mutex);
    // One Slot per place is kept and reused. Its login and user count depend on that, and so does
    // Work::Run, which compares Slot pointers to see whether a TokenUse is already logged in.
    std::shared_ptr<Slot>& slot = drivers.slots[{found->driver, found->id}];
    if (!slot) slot = std::make_shared<Slot>(*found->driver, found->id);
    return slot;
}

namespace {

// Whether a wanted certificate can be read from the token without its PIN.
bool HasCertificate(const Place& place, const IsWanted& isWanted) {
    CK_SESSION_HANDLE handle = CK_INVALID_HANDLE;
    if (place.driver->C_OpenSession(place.id, CKF_SERIAL_SESSION, nullptr, nullptr, &handle) != CKR_OK)
        return false;
    const Session session{*place.driver, handle, nullptr};
    constexpr CK_OBJECT_CLASS kCertificate = CKO_CERTIFICATE;
    std::vector<CK_OBJECT_HANDLE> found;
    // The result can be ignored, because Find leaves `found` empty when it fails.
    session.Find({Attribute(CKA_CLASS, kCertificate)}, found);
    const bool has = std::ranges::any_of(found, [&](CK_OBJECT_HANDLE each) {
        std::string der, isPrivate; // The user may be logged in now, but not at the next start.
        return !(session.Read(each, CKA_PRIVATE, isPrivate) == CKR_OK &&
                 isPrivate == std::string(1, CK_TRUE)) &&
               session.Read(each, CKA_VALUE, der) == CKR_OK && isWanted(der);
    });
    place.driver->C_CloseSession(handle);
    return has;
}

}

// An empty result means that the token is not plugged in, and FindToken asks for it. If all places
// have one label, the first is taken without a look at its certificates. With labels "A" and "B",
// the certificate decides, and no match gives a Holder without a token.
Holder FindHolder(const std::string& serial, const IsWanted& isWanted) {
    std::vector<Place> places = FindPlaces();
    std::erase_if(places, [&](const Place& place) { return place.token.serial != serial; });
    if (places.empty()) return {};
    // Two drivers may know one token.
    const bool isOnlyOne = std::ranges::all_of(
        places, [&](const Place& place) { return place.token.label == places.front().token.label; });
    const auto found = std::ranges::find_if(
        places, [&](const Place& place) { return isOnlyOne || HasCertificate(place, isWanted); });
    return {true, found == places.end() ? std::nullopt : std::optional(found->token)};
}

// Returns copies, so that LogOut can wait for a slot or its driver without holding the mutex of
// the list.
std::vector<std::shared_ptr<Slot>> UsedSlots() {
    Drivers& drivers = AllDrivers();
    const std::lock_guard lock(drivers.mutex);
    std::vector<std::shared_ptr<Slot>> used;
    for (const auto& [place, slot] : drivers.slots) used.push_back(slot);
    return used;
}

void LogOut(const std::stop_token& stop) {
    if (AreDriversLeftAlone()) return;
    CallDriver(
        [] {
            for (const std::shared_ptr<Slot>& slot : UsedSlots()) slot->LogOut();
            return true;
        },
        stop);
}

Pin::~Pin() { Wipe(text); }

// An empty text becomes a null PIN, which tells the driver to let the user type on the reader. The
// pause covers C_Login, which waits for that. A user who is already logged in counts as success,
// because a login holds for all sessions of the application with the token.
CK_RV Pin::LogIn(CK_FUNCTION_LIST& driver, CK_SESSION_HANDLE session, CK_USER_TYPE user) const {
    std::optional<DriverAtWork::Pause> typing; // on the reader
    if (text.empty()) typing.emplace();
    const CK_RV result = driver.C_Login(
        session, user,
        text.empty() ? nullptr : reinterpret_cast<CK_UTF8CHAR*>(const_cast<char*>(text.data())), text.size());
    return result == CKR_USER_ALREADY_LOGGED_IN ? CKR_OK : result;
}

// Operations on one slot run one after another. `isUser` says whether the caller is already
// counted in users_. Once it turns true, the caller owes one Release, even if the session or the
// operation then fails. `flags` is set only after a failure, for the question about the PIN.
CK_RV Slot::Run(const Work::Operation& operation, const Pin* pin, bool writes, const std::stop_token& stop,
                bool& isUser, CK_FLAGS& flags) {
    const std::lock_guard lock(mutex_);
    // The caller may have left while the driver hung, and must not find a key deleted later.
    if (stop.stop_requested()) return CKR_FUNCTION_CANCELED;
    CK_RV result = LogIn(pin);
    CK_SESSION_HANDLE session = CK_INVALID_HANDLE;
    if (result == CKR_OK) {
        if (!isUser) ++users_;
        isUser = true;
        result = driver_.C_OpenSession(id_, CKF_SERIAL_SESSION | (writes ? CKF_RW_SESSION : 0), nullptr,
                                       nullptr, &session);
    }
    if (result == CKR_OK) {
        // Checked again, because the login may have taken long enough for the caller to give up.
        result = stop.stop_requested() ? CKR_FUNCTION_CANCELED : operation({driver_, session, pin});
        driver_.C_CloseSession(session);
    }
    CK_TOKEN_INFO info{};
    if (result != CKR_OK && driver_.C_GetTokenInfo(id_, &info) == CKR_OK) flags = info.flags;
    return result;
}

CK_RV Slot::LogIn(const Pin* pin) {
    CK_SESSION_INFO session{};
    // A session that no longer answers, for example after the token was unplugged, is dropped so
    // that a new one is opened below.
    if (login_ != CK_INVALID_HANDLE && driver_.C_GetSessionInfo(login_, &session) != CKR_OK) Close();
    if (login_ == CK_INVALID_HANDLE) {
        const CK_RV opened = driver_.C_OpenSession(id_, CKF_SERIAL_SESSION, nullptr, nullptr, &login_);
        if (opened != CKR_OK) return opened;
        driver_.C_GetSessionInfo(login_, &session);
    }
    if (IsLoggedIn(session)) {
        // A login is reused while somebody needs it or its time lasts. With no users and a limit
        // of 10:05, it still serves at 10:04, but at 10:05 the user is logged out and a PIN is
        // needed.
        if (users_ > 0 || Now() < loggedInUntil_) return CKR_OK;
        driver_.C_Logout(login_);
    }
    // While the driver hung, another card may have been put into the reader. Its PIN would count as wrong.
    const bool isOther = pin && !Holds(driver_, id_, pin->token);
    // Work::Run takes CKR_TOKEN_NOT_PRESENT as a loss and looks for the token again, while
    // kNeedsPin makes it ask for the PIN.
    const CK_RV result = isOther ? CKR_TOKEN_NOT_PRESENT
                         : pin   ? pin->LogIn(driver_, login_, CKU_USER)
                                 : kNeedsPin;
    if (result == CKR_OK)
        loggedInUntil_ = pin->loggedInUntil;
    else
        Close();
    return result;
}

// The caller must hold mutex_. The invalid handle marks that there is no login session.
void Slot::Close() {
    driver_.C_CloseSession(login_);
    login_ = CK_INVALID_HANDLE;
}

void Slot::Release() {
    const std::lock_guard lock(mutex_);
    // The login stays while other users remain or its time lasts. No timer ends it afterwards; the
    // next LogIn notices that the time is over.
    if (--users_ > 0 || Now() < loggedInUntil_ || login_ == CK_INVALID_HANDLE) return;
    driver_.C_Logout(login_);
    Close();
}

// Ends the login even if it has users, after waiting for a running operation. users_ stays as it
// is, because those users will still call Release.
void Slot::LogOut() {
    const std::lock_guard lock(mutex_);
    loggedInUntil_ = {};
    if (login_ == CK_INVALID_HANDLE) return;
    driver_.C_Logout(login_);
    Close();
}

}
