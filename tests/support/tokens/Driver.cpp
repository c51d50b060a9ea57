// A PKCS#11 driver that passes everything on to SoftHSM, whose tokens can't be unplugged or locked.

#include "support/tokens/Driver.h"

#include <dlfcn.h>
#include <p11-kit/pkcs11.h>

#include <cstdlib>
#include <cstring>

extern "C" mailer::DriverFaults driverFaults;
mailer::DriverFaults driverFaults;

namespace {

CK_FUNCTION_LIST* real;

// The PIN that is typed on the reader.
constexpr char kReaderPin[] = "1234";

constexpr char kSerial[] = "a1b2c3d4e5f60718";

void CrashAt(const char* step) {
    const char* wanted = std::getenv(mailer::kDriverCrash);
    if (wanted && std::strcmp(wanted, step) == 0) std::abort();
}

CK_RV StartOperation() {
    if (driverFaults.unplugsAtOperation.exchange(false)) driverFaults.isUnplugged = true;
    return driverFaults.isUnplugged ? CKR_DEVICE_REMOVED : CKR_OK;
}

CK_FUNCTION_LIST Wrap() {
    CK_FUNCTION_LIST list = *real;
    list.C_GetSlotList = [](CK_BBOOL present, CK_SLOT_ID* slots, CK_ULONG* count) -> CK_RV {
        ++driverFaults.calls;
        {
            const std::lock_guard hanging(driverFaults.hangs);
        }
        CrashAt("list");
        static std::atomic<bool> isKnown = false;
        isKnown = !driverFaults.isUnplugged && (isKnown || !slots);
        CK_RV result = CKR_OK;
        if (isKnown)
            result = real->C_GetSlotList(present, slots, count);
        else
            *count = 0;
        --driverFaults.calls;
        return result;
    };
    list.C_GetTokenInfo = [](CK_SLOT_ID slot, CK_TOKEN_INFO* info) -> CK_RV {
        if (driverFaults.isUnplugged) return CKR_TOKEN_NOT_PRESENT;
        const CK_RV result = real->C_GetTokenInfo(slot, info);
        info->flags |= driverFaults.flags;
        std::memcpy(info->serialNumber, kSerial, sizeof info->serialNumber);
        if (driverFaults.isOther) info->serialNumber[0] = '-';
        return result;
    };
    list.C_OpenSession = [](CK_SLOT_ID slot, CK_FLAGS flags, void* data, CK_NOTIFY notify,
                            CK_SESSION_HANDLE* session) -> CK_RV {
        if (driverFaults.sessionsUntilOther > 0 && --driverFaults.sessionsUntilOther == 0)
            driverFaults.isOther = true;
        return real->C_OpenSession(slot, flags, data, notify, session);
    };
    list.C_GetSessionInfo = [](CK_SESSION_HANDLE session, CK_SESSION_INFO* info) -> CK_RV {
        return driverFaults.isUnplugged ? CKR_SESSION_HANDLE_INVALID : real->C_GetSessionInfo(session, info);
    };
    list.C_Login = [](CK_SESSION_HANDLE session, CK_USER_TYPE user, CK_UTF8CHAR* pin,
                      CK_ULONG size) -> CK_RV {
        ++driverFaults.logins;
        if (driverFaults.flags & CKF_USER_PIN_LOCKED) return CKR_PIN_LOCKED;
        if (pin) return real->C_Login(session, user, pin, size);
        const std::lock_guard typing(driverFaults.typing);
        return real->C_Login(session, user, reinterpret_cast<CK_UTF8CHAR*>(const_cast<char*>(kReaderPin)),
                             std::strlen(kReaderPin));
    };
    list.C_Logout = [](CK_SESSION_HANDLE session) -> CK_RV {
        ++driverFaults.logouts;
        return real->C_Logout(session);
    };
    list.C_SignInit = [](CK_SESSION_HANDLE session, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) -> CK_RV {
        const CK_RV result = StartOperation();
        return result == CKR_OK ? real->C_SignInit(session, mechanism, key) : result;
    };
    list.C_DecryptInit = [](CK_SESSION_HANDLE session, CK_MECHANISM* mechanism,
                            CK_OBJECT_HANDLE key) -> CK_RV {
        const CK_RV result = StartOperation();
        return result == CKR_OK ? real->C_DecryptInit(session, mechanism, key) : result;
    };
    return list;
}

}

extern "C" __attribute__((visibility("default"))) CK_RV C_GetFunctionList(CK_FUNCTION_LIST** list) {
    CrashAt("load");
    void* library = dlopen(std::getenv("SOFTHSM_LIBRARY"), RTLD_NOW);
    auto* get =
        library ? reinterpret_cast<CK_C_GetFunctionList>(dlsym(library, "C_GetFunctionList")) : nullptr;
    if (!get || get(&real) != CKR_OK) return CKR_GENERAL_ERROR;
    static CK_FUNCTION_LIST wrapped = Wrap();
    *list = &wrapped;
    return CKR_OK;
}
