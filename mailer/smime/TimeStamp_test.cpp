#include "smime/TimeStamp.h"

#include "support/SecurePeers.h"

namespace mailer::smime {
namespace {

// `openssl ts` takes the server's part.
TEST(TimeStamp, IsAddedIfTheAnswerBelongsToTheSignature) {
    const SecurePeers peers;
    peers.MakeCertificate("Ann", "ann@mail.test");
    peers.MakeCertificate("Server", "tsa@mail.test", "critical,timeStamping");
    const auto configure = [&](const std::string& more) {
        peers.Write("ts.cnf",
                    "[tsa]\ndefault_tsa=t\n[t]\nserial=serial\nsigner_digest=sha256\ndefault_policy=1.2.3\n"
                    "digests=sha256,sha384\ness_cert_id_alg=sha256\n" +
                        more);
    };
    const std::string key = peers.Run("openssl pkey -in Ann.key -outform DER");
    tokens::TokenUse use;
    const Result<std::string> signature =
        SignCms("text", {peers.Run("openssl x509 -in Ann.pem -outform DER"), key, {}}, kHashes[0], true, use);
    ASSERT_TRUE(signature);
    const auto answer = [&](const std::string& query) -> Result<std::string> {
        return peers.Run(
            "cat > query; openssl ts -reply -config ts.cnf -queryfile query -signer Server.pem "
            "-inkey Server.key",
            query);
    };

    // Public servers name themselves.
    configure("tsa_name=yes\n");
    const auto named = AddTimeStamp(*signature, kHashes[1], answer);
    ASSERT_TRUE(named) << named.error().text << named.error().detail;
    EXPECT_TRUE(VerifyCms(*named, "text", {}).at(0).stamp);
    configure("");

    std::string firstAnswer;
    const Result<std::string> stamped = AddTimeStamp(*signature, kHashes[1], [&](const std::string& query) {
        return Result<std::string>(firstAnswer = *answer(query));
    });
    ASSERT_TRUE(stamped) << stamped.error().text << stamped.error().detail;
    peers.Write("signature", *stamped);
    peers.Write("text", "text");
    EXPECT_NE(
        peers.Run("openssl cms -cmsout -print -inform DER -in signature").find("id-smime-aa-timeStampToken"),
        std::string::npos);
    peers.Run("openssl cms -verify -binary -inform DER -in signature -content text -CAfile ca.pem");

    const std::vector<secure::Signature> read = VerifyCms(*stamped, "text", {});
    ASSERT_TRUE(read.size() == 1 && read[0].stamp);
    EXPECT_EQ(read[0].stamp->server, "Server");
    const std::vector<std::string> roots{peers.Run("openssl x509 -in ca.pem -outform DER")};
    const auto trustFor = [&](const std::string& certificate) {
        return VerifyCertificateChain(certificate, {}, roots, Purpose::TimeStamping, read[0].stamp->time);
    };
    EXPECT_EQ(trustFor(read[0].stamp->certificates.front()), Trust::Trusted);
    EXPECT_NE(trustFor(read[0].certificates.front()), Trust::Trusted);
    // The unstamped form ends with the signature itself. The stamp of another one does not count.
    std::string altered = *stamped;
    ++altered.at(altered.find(signature->substr(signature->size() - 32)));
    EXPECT_FALSE(VerifyCms(altered, "text", {}).at(0).stamp);

    // An earlier answer, which has another nonce, and no answer at all.
    for (const std::string& wrong : {firstAnswer, std::string("<html>")})
        EXPECT_FALSE(AddTimeStamp(*signature, kHashes[1],
                                  [&](const std::string&) { return Result<std::string>(wrong); }));
}

}
}
