#include "smime/TimeStamp.h"

#include <openssl/rand.h>
#include <openssl/ts.h>

#include <ctime>

#include "smime/OpenSsl.h"
#include "smime/TextNames.h"

namespace mailer::smime {

namespace {

using namespace ssl;

// Returns null if OpenSSL fails.
Owned<TS_REQ> MakeQuery(const ASN1_OCTET_STRING& signature, const EVP_MD* hash) {
    unsigned char digest[EVP_MAX_MD_SIZE], random[8];
    unsigned size = 0;
    Owned<TS_REQ> query(TS_REQ_new(), TS_REQ_free);
    const Owned<TS_MSG_IMPRINT> imprint(TS_MSG_IMPRINT_new(), TS_MSG_IMPRINT_free);
    const Owned<X509_ALGOR> algorithm(X509_ALGOR_new(), X509_ALGOR_free);
    const Owned<ASN1_INTEGER> nonce(ASN1_INTEGER_new(), ASN1_INTEGER_free);
    if (!query || !imprint || !algorithm || !nonce ||
        !EVP_Digest(ASN1_STRING_get0_data(&signature),
                    static_cast<std::size_t>(ASN1_STRING_length(&signature)), digest, &size, hash, nullptr) ||
        RAND_bytes(random, sizeof random) != 1)
        return {nullptr, TS_REQ_free};
    random[0] = (random[0] & 0x7F) | 0x40; // The number must not begin with a zero byte.
    X509_ALGOR_set_md(algorithm.get(), hash);
    const bool isDone = TS_MSG_IMPRINT_set_algo(imprint.get(), algorithm.get()) &&
                        TS_MSG_IMPRINT_set_msg(imprint.get(), digest, static_cast<int>(size)) &&
                        ASN1_STRING_set(nonce.get(), random, sizeof random) &&
                        TS_REQ_set_version(query.get(), 1) &&
                        TS_REQ_set_msg_imprint(query.get(), imprint.get()) &&
                        TS_REQ_set_nonce(query.get(), nonce.get()) && TS_REQ_set_cert_req(query.get(), 1);
    return isDone ? std::move(query) : Owned<TS_REQ>(nullptr, TS_REQ_free);
}

}

Result<std::string> AddTimeStamp(std::string_view signedDer, const Algorithm& hash,
                                 const AskTimeStampServer& ask) {
    const ErrorScope errors;
    const auto cms = Decode(signedDer, d2i_CMS_ContentInfo, CMS_ContentInfo_free);
    CMS_SignerInfo* signer = cms ? sk_CMS_SignerInfo_value(CMS_get0_SignerInfos(cms.get()), 0) : nullptr;
    const Owned<TS_REQ> query =
        signer ? MakeQuery(*CMS_SignerInfo_get0_signature(signer), EVP_get_digestbyname(hash.name))
               : Owned<TS_REQ>(nullptr, TS_REQ_free);
    if (!query) return errors.Failure(NamedText::SmCannotSign);

    const Result<std::string> answer = ask(Encode<TS_REQ>(query.get(), i2d_TS_REQ));
    if (!answer) return answer.error();
    const auto response = Decode(*answer, d2i_TS_RESP, TS_RESP_free);
    const Owned<TS_VERIFY_CTX> check(TS_REQ_to_TS_VERIFY_CTX(query.get(), nullptr), TS_VERIFY_CTX_free);
    // Compares the hash and the nonce. The recipient decides whether to trust the server.
    if (check) TS_VERIFY_CTX_set_flags(check.get(), TS_VFY_VERSION | TS_VFY_IMPRINT | TS_VFY_NONCE);
    if (!response || !check || TS_RESP_verify_response(check.get(), response.get()) != 1)
        return errors.Failure(NamedText::SmBadTimeStamp);
    const std::string token = Encode<PKCS7>(TS_RESP_get_token(response.get()), i2d_PKCS7);
    if (!CMS_unsigned_add1_attr_by_NID(signer, NID_id_smime_aa_timeStampToken, V_ASN1_SEQUENCE, token.data(),
                                       static_cast<int>(token.size())))
        return errors.Failure(NamedText::SmCannotSign);
    return Encode<CMS_ContentInfo>(cms.get(), i2d_CMS_ContentInfo);
}

std::optional<secure::TimeStamp> ReadTimeStamp(CMS_SignerInfo* signer) {
    const ErrorScope errors;
    const int place = CMS_unsigned_get_attr_by_NID(signer, NID_id_smime_aa_timeStampToken, -1);
    const ASN1_TYPE* value = X509_ATTRIBUTE_get0_type(CMS_unsigned_get_attr(signer, place), 0);
    if (!value || value->type != V_ASN1_SEQUENCE) return std::nullopt;
    const auto bytesOf = [](const ASN1_STRING* string) {
        return std::string_view(reinterpret_cast<const char*>(ASN1_STRING_get0_data(string)),
                                static_cast<std::size_t>(ASN1_STRING_length(string)));
    };
    const auto token = Decode(bytesOf(value->value.sequence), d2i_PKCS7, PKCS7_free);
    const Owned<TS_VERIFY_CTX> check(TS_VERIFY_CTX_new(), TS_VERIFY_CTX_free);
    if (!token || !check) return std::nullopt;
    TS_VERIFY_CTX_set_flags(check.get(), TS_VFY_VERSION | TS_VFY_DATA);
    BIO* const signature = Reader(bytesOf(CMS_SignerInfo_get0_signature(signer))).release();
#if OPENSSL_VERSION_PREREQ(3, 4)
    TS_VERIFY_CTX_set0_data(check.get(), signature);
#else
    TS_VERIFY_CTX_set_data(check.get(), signature);
#endif
    if (TS_RESP_verify_token(check.get(), token.get()) != 1 ||
        PKCS7_verify(token.get(), nullptr, nullptr, nullptr, nullptr, PKCS7_NOVERIFY) != 1)
        return std::nullopt;

    const Owned<TS_TST_INFO> info(PKCS7_to_TS_TST_INFO(token.get()), TS_TST_INFO_free);
    const Owned<STACK_OF(X509)> servers(PKCS7_get0_signers(token.get(), nullptr, 0),
                                        [](STACK_OF(X509) * each) { sk_X509_free(each); });
    std::tm parts{};
    if (!info || sk_X509_num(servers.get()) != 1 ||
        !ASN1_TIME_to_tm(TS_TST_INFO_get_time(info.get()), &parts))
        return std::nullopt;
    secure::TimeStamp stamp{.time = Time(std::chrono::seconds(::timegm(&parts))),
                            .certificates = ListOf(servers.get())};
    stamp.server = FactsOf(stamp.certificates.front()).name;
    for (std::string& each : ListOf(token->d.sign->cert)) stamp.certificates.push_back(std::move(each));
    return stamp;
}

}
