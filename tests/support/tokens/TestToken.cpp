#include "support/tokens/TestToken.h"

#include <dlfcn.h>
#include <openssl/core_names.h>
#include <openssl/x509.h>
#include <p11-kit/pkcs11.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <span>
#include <stdexcept>

#include "crypto/Der.h"

namespace mailer {

namespace {

constexpr CK_BBOOL kTrue = CK_TRUE, kFalse = CK_FALSE;
const std::string kPin = "1234", kOfficerPin = "12345678";

CK_FUNCTION_LIST* driver;

void Check(CK_RV result, const char* step) {
    if (result != CKR_OK) throw std::runtime_error(std::string(step) + ": error " + std::to_string(result));
}

CK_BYTE* Bytes(const std::string& text) { return reinterpret_cast<CK_BYTE*>(const_cast<char*>(text.data())); }

template <class T>
CK_ATTRIBUTE Attribute(CK_ATTRIBUTE_TYPE type, const T& value) {
    return {type, const_cast<T*>(&value), sizeof value};
}
CK_ATTRIBUTE Attribute(CK_ATTRIBUTE_TYPE type, const std::string& value) {
    return {type, const_cast<char*>(value.data()), value.size()};
}

class LoggedIn {
public:
    LoggedIn(CK_SLOT_ID slot, CK_USER_TYPE user, const std::string& pin) {
        Check(driver->C_OpenSession(slot, CKF_SERIAL_SESSION | CKF_RW_SESSION, nullptr, nullptr, &session),
              "C_OpenSession");
        Check(driver->C_Login(session, user, Bytes(pin), pin.size()), "C_Login");
    }
    ~LoggedIn() {
        driver->C_Logout(session);
        driver->C_CloseSession(session);
    }
    void Create(std::vector<CK_ATTRIBUTE> attributes) const {
        CK_OBJECT_HANDLE object = 0;
        Check(driver->C_CreateObject(session, attributes.data(), attributes.size(), &object),
              "C_CreateObject");
    }
    CK_SESSION_HANDLE session = 0;
};

// Returns the slot of the token with this label. Without a label, it is the one for a new token.
CK_SLOT_ID SlotOf(std::string label) {
    CK_SLOT_ID slots[16];
    CK_ULONG count = 0;
    Check(driver->C_GetSlotList(CK_TRUE, nullptr, &count), "C_GetSlotList");
    count = std::size(slots);
    Check(driver->C_GetSlotList(CK_TRUE, slots, &count), "C_GetSlotList");
    for (const CK_SLOT_ID slot : std::span(slots, count)) {
        CK_TOKEN_INFO info{};
        Check(driver->C_GetTokenInfo(slot, &info), "C_GetTokenInfo");
        const bool isNew = !(info.flags & CKF_TOKEN_INITIALIZED);
        label.resize(sizeof info.label, ' ');
        if (label[0] == ' ' ? isNew : !isNew && std::memcmp(info.label, label.data(), label.size()) == 0)
            return slot;
    }
    throw std::runtime_error("there is no token " + label);
}

std::string Number(const EVP_PKEY* key, const char* name) {
    BIGNUM* number = nullptr;
    EVP_PKEY_get_bn_param(key, name, &number);
    std::string bytes(static_cast<std::size_t>(BN_num_bytes(number)), '\0');
    BN_bn2bin(number, reinterpret_cast<unsigned char*>(bytes.data()));
    BN_free(number);
    return bytes;
}

}

TestToken::TestToken() {
    const std::filesystem::path folder = folder_.Path();
    std::filesystem::create_directory(folder / "tokens");
    std::ofstream(folder / "softhsm2.conf")
        << "directories.tokendir = " << (folder / "tokens").string() << "\n";
    ::setenv("SOFTHSM2_CONF", (folder / "softhsm2.conf").c_str(), 1);
    ::setenv("SOFTHSM_LIBRARY",
             (net::testing::UnpackedServer("softhsm") / "usr/lib/softhsm/libsofthsm2.so").c_str(), 1);
    if (const Status loaded = tokens::UseDriver(TEST_DRIVER); !loaded)
        throw std::runtime_error(loaded.error().text + ": " + loaded.error().detail);
    void* library = ::dlopen(TEST_DRIVER, RTLD_NOW);
    faults_ = static_cast<DriverFaults*>(::dlsym(library, "driverFaults"));
    reinterpret_cast<CK_C_GetFunctionList>(::dlsym(library, "C_GetFunctionList"))(&driver);
    // An earlier token of this process was in another folder.
    faults_->isUnplugged = faults_->unplugsAtOperation = false;
    faults_->flags = 0;
    CK_C_INITIALIZE_ARGS arguments{};
    arguments.flags = CKF_OS_LOCKING_OK;
    driver->C_Finalize(nullptr);
    Check(driver->C_Initialize(&arguments), "C_Initialize");

    Initialize("card");
    token_ = tokens::ListTokens()->at(0);
    faults_->logins = faults_->logouts = 0;
}

void TestToken::Initialize(const std::string& label) {
    std::string padded = label;
    padded.resize(32, ' ');
    Check(driver->C_InitToken(SlotOf(""), Bytes(kOfficerPin), kOfficerPin.size(), Bytes(padded)),
          "C_InitToken");
    const LoggedIn officer(SlotOf(label), CKU_SO, kOfficerPin);
    Check(driver->C_InitPIN(officer.session, Bytes(kPin), kPin.size()), "C_InitPIN");
}

tokens::Token TestToken::AddTwin() {
    Initialize("twin");
    const std::vector<tokens::Token> tokens = *tokens::ListTokens();
    token_ = tokens.at(1);
    faults_->logins = faults_->logouts = 0;
    return tokens.at(0);
}

void TestToken::Lock() { faults_->flags = CKF_USER_PIN_LOCKED; }

void TestToken::Add(const std::string& certificate, const std::string& keyDer, bool asksAlways,
                    bool isHidden) {
    const std::string id = "key" + std::to_string(++count_);
    const auto key = crypto::Decode(keyDer, d2i_AutoPrivateKey, EVP_PKEY_free);
    const CK_BBOOL always = asksAlways;
    const CK_OBJECT_CLASS keyClass = CKO_PRIVATE_KEY, certificateClass = CKO_CERTIFICATE;
    const CK_CERTIFICATE_TYPE x509 = CKC_X_509;
    const auto read = crypto::Decode(certificate, d2i_X509, X509_free);
    const std::string subject = crypto::Encode<X509_NAME>(X509_get_subject_name(read.get()), i2d_X509_NAME);

    const LoggedIn user(SlotOf(token_.label), CKU_USER, kPin);
    user.Create({Attribute(CKA_CLASS, certificateClass), Attribute(CKA_CERTIFICATE_TYPE, x509),
                 Attribute(CKA_TOKEN, kTrue), Attribute(CKA_PRIVATE, isHidden ? kTrue : kFalse),
                 Attribute(CKA_ID, id), Attribute(CKA_SUBJECT, subject), Attribute(CKA_VALUE, certificate)});
    std::vector<CK_ATTRIBUTE> attributes = {Attribute(CKA_CLASS, keyClass),
                                            Attribute(CKA_TOKEN, kTrue),
                                            Attribute(CKA_PRIVATE, kTrue),
                                            Attribute(CKA_SENSITIVE, kTrue),
                                            Attribute(CKA_SIGN, kTrue),
                                            Attribute(CKA_ID, id),
                                            Attribute(CKA_ALWAYS_AUTHENTICATE, always)};
    if (EVP_PKEY_is_a(key.get(), "RSA")) {
        const CK_KEY_TYPE type = CKK_RSA;
        const std::pair<CK_ATTRIBUTE_TYPE, const char*> names[] = {
            {CKA_MODULUS, OSSL_PKEY_PARAM_RSA_N},
            {CKA_PUBLIC_EXPONENT, OSSL_PKEY_PARAM_RSA_E},
            {CKA_PRIVATE_EXPONENT, OSSL_PKEY_PARAM_RSA_D},
            {CKA_PRIME_1, OSSL_PKEY_PARAM_RSA_FACTOR1},
            {CKA_PRIME_2, OSSL_PKEY_PARAM_RSA_FACTOR2},
            {CKA_EXPONENT_1, OSSL_PKEY_PARAM_RSA_EXPONENT1},
            {CKA_EXPONENT_2, OSSL_PKEY_PARAM_RSA_EXPONENT2},
            {CKA_COEFFICIENT, OSSL_PKEY_PARAM_RSA_COEFFICIENT1}};
        std::vector<std::string> numbers;
        for (const auto& [attribute, name] : names) numbers.push_back(Number(key.get(), name));
        for (std::size_t i = 0; i < numbers.size(); ++i)
            attributes.push_back(Attribute(names[i].first, numbers[i]));
        attributes.push_back(Attribute(CKA_KEY_TYPE, type));
        attributes.push_back(Attribute(CKA_DECRYPT, kTrue));
        return user.Create(attributes);
    }
    const CK_KEY_TYPE type = CKK_EC;
    char curve[64] = "";
    EVP_PKEY_get_utf8_string_param(key.get(), OSSL_PKEY_PARAM_GROUP_NAME, curve, sizeof curve, nullptr);
    const std::string parameters = crypto::Encode<ASN1_OBJECT>(OBJ_txt2obj(curve, 0), i2d_ASN1_OBJECT);
    const std::string number = Number(key.get(), OSSL_PKEY_PARAM_PRIV_KEY);
    attributes.push_back(Attribute(CKA_KEY_TYPE, type));
    attributes.push_back(Attribute(CKA_DERIVE, kTrue));
    attributes.push_back(Attribute(CKA_EC_PARAMS, parameters));
    attributes.push_back(Attribute(CKA_VALUE, number));
    user.Create(attributes);
}

}
