#include "crypto/tokens/Slot.h"

#include <algorithm>
#include <atomic>
#include <map>

#include "core/Ascii.h"
#include "crypto/tokens/DriverCall.h"

namespace mailer::tokens {

namespace {

std::atomic<TokenPrompts*> installedPrompts = nullptr;
std::atomic<const platform::Clock*> installedClock = &platform::SystemClock();

struct Drivers {
    std::mutex mutex; // guards what follows
    bool areLoaded = false;
    std::vector<CK_FUNCTION_LIST*> all;
    std::map<std::pair<CK_FUNCTION_LIST*, CK_SLOT_ID>, std::shared_ptr<Slot>> slots;
};
// It is never destroyed, because drivers may have threads of their own until the process ends.
Drivers& AllDrivers() {
    static Drivers& drivers = *new Drivers;
    return drivers;
}

std::vector<CK_FUNCTION_LIST*> LoadedDrivers() {
    Drivers& drivers = AllDrivers();
    const std::lock_guard lock(drivers.mutex);
    if (!drivers.areLoaded)
        if (CK_FUNCTION_LIST** all = p11_kit_modules_load_and_initialize(0))
            for (; *all; ++all) drivers.all.push_back(*all);
    drivers.areLoaded = true;
    return drivers.all;
}

template <std::size_t size>
std::string TextOf(const unsigned char (&padded)[size]) {
    return std::string(Trim({reinterpret_cast<const char*>(padded), p11_kit_space_strlen(padded, size)}));
}

struct Place {
    CK_FUNCTION_LIST* driver;
    CK_SLOT_ID id;
    Token token;
};

std::vector<Place> FindPlaces() {
    std::vector<Place> places;
    for (CK_FUNCTION_LIST* driver : LoadedDrivers()) {
        constexpr CK_ULONG kMaxSlots = 64;
        CK_SLOT_ID ids[kMaxSlots];
        CK_ULONG count = kMaxSlots;
        if (driver->C_GetSlotList(CK_TRUE, ids, &count) != CKR_OK) continue;
        for (CK_ULONG i = 0; i < count; ++i) {
            CK_TOKEN_INFO info{};
            // The system's certificates appear as a token without a PIN.
            if (driver->C_GetTokenInfo(ids[i], &info) != CKR_OK || !(info.flags & CKF_USER_PIN_INITIALIZED))
                continue;
            places.push_back({driver,
                              ids[i],
                              {.serial = TextOf(info.serialNumber),
                               .label = TextOf(info.label),
                               .isReadOnly = (info.flags & CKF_WRITE_PROTECTED) != 0}});
        }
    }
    return places;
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

bool IsPresent(const std::string& serial, const std::stop_token& stop) {
    return std::ranges::any_of(CallDriver(FindPlaces, stop).value_or(std::vector<Place>()),
                               [&](const Place& place) { return place.token.serial == serial; });
}

std::shared_ptr<Slot> FindSlot(Token& token) {
    const std::vector<Place> places = FindPlaces();
    const auto isWanted = [&](const Place& place) { return place.token.serial == token.serial; };
    auto found = std::ranges::find_if(
        places, [&](const Place& place) { return isWanted(place) && place.token.label == token.label; });
    // The label may have been changed.
    if (found == places.end()) found = std::ranges::find_if(places, isWanted);
    if (found == places.end()) return nullptr;
    token = found->token;
    Drivers& drivers = AllDrivers();
    const std::lock_guard lock(drivers.mutex);
    std::shared_ptr<Slot>& slot = drivers.slots[{found->driver, found->id}];
    if (!slot) slot = std::make_shared<Slot>(*found->driver, found->id);
    return slot;
}

std::vector<std::shared_ptr<Slot>> UsedSlots() {
    Drivers& drivers = AllDrivers();
    const std::lock_guard lock(drivers.mutex);
    std::vector<std::shared_ptr<Slot>> used;
    for (const auto& [place, slot] : drivers.slots) used.push_back(slot);
    return used;
}

void LogOut(const std::stop_token& stop) {
    CallDriver(
        [] {
            for (const std::shared_ptr<Slot>& slot : UsedSlots()) slot->LogOut();
            return true;
        },
        stop);
}

Pin::~Pin() { Wipe(text); }

CK_RV Pin::LogIn(CK_FUNCTION_LIST& driver, CK_SESSION_HANDLE session, CK_USER_TYPE user) const {
    const CK_RV result = driver.C_Login(
        session, user,
        text.empty() ? nullptr : reinterpret_cast<CK_UTF8CHAR*>(const_cast<char*>(text.data())), text.size());
    return result == CKR_USER_ALREADY_LOGGED_IN ? CKR_OK : result;
}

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
        result = stop.stop_requested() ? CKR_FUNCTION_CANCELED : operation({driver_, session, pin});
        driver_.C_CloseSession(session);
    }
    CK_TOKEN_INFO info{};
    if (result != CKR_OK && driver_.C_GetTokenInfo(id_, &info) == CKR_OK) flags = info.flags;
    return result;
}

CK_RV Slot::LogIn(const Pin* pin) {
    CK_SESSION_INFO session{};
    if (login_ != CK_INVALID_HANDLE && driver_.C_GetSessionInfo(login_, &session) != CKR_OK) Close();
    if (login_ == CK_INVALID_HANDLE) {
        const CK_RV opened = driver_.C_OpenSession(id_, CKF_SERIAL_SESSION, nullptr, nullptr, &login_);
        if (opened != CKR_OK) return opened;
        driver_.C_GetSessionInfo(login_, &session);
    }
    if (IsLoggedIn(session)) {
        if (users_ > 0 || Now() < loggedInUntil_) return CKR_OK;
        driver_.C_Logout(login_);
    }
    // While the driver hung, another card may have been put into the reader. Its PIN would count as wrong.
    const bool isOther = pin && !Holds(driver_, id_, pin->token);
    const CK_RV result = isOther ? CKR_TOKEN_NOT_PRESENT
                         : pin   ? pin->LogIn(driver_, login_, CKU_USER)
                                 : kNeedsPin;
    if (result == CKR_OK)
        loggedInUntil_ = pin->loggedInUntil;
    else
        Close();
    return result;
}

void Slot::Close() {
    driver_.C_CloseSession(login_);
    login_ = CK_INVALID_HANDLE;
}

void Slot::Release() {
    const std::lock_guard lock(mutex_);
    if (--users_ > 0 || Now() < loggedInUntil_ || login_ == CK_INVALID_HANDLE) return;
    driver_.C_Logout(login_);
    Close();
}

void Slot::LogOut() {
    const std::lock_guard lock(mutex_);
    loggedInUntil_ = {};
    if (login_ == CK_INVALID_HANDLE) return;
    driver_.C_Logout(login_);
    Close();
}

int Slot::CountQuestions() {
    const std::lock_guard lock(questionMutex_);
    return questions_;
}

std::shared_ptr<void> Slot::BeginQuestion(int count, const std::stop_token& stop) {
    std::unique_lock lock(questionMutex_);
    if (!answered_.wait(lock, stop, [&] { return !isAsking_; }) || questions_ != count) return nullptr;
    isAsking_ = true;
    return {this, [this](void*) { // Slots are never destroyed.
                const std::lock_guard again(questionMutex_);
                isAsking_ = false;
                ++questions_;
                answered_.notify_all();
            }};
}

}
