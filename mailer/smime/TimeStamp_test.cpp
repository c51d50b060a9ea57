#include "smime/TimeStamp.h"

#include "support/SecurePeers.h"

namespace mailer::smime {
namespace {

// `openssl ts` takes the server's part.
TEST(TimeStamp, IsAddedIfTheAnswerBelongsToTheSignature) {
    const SecurePeers peers;
    peers.MakeCertificate("Ann", "ann@mail.test");
    peers.MakeCertificate("Server", "tsa@mail.test", "critical,timeStamping");
    peers.Write("ts.cnf",
                "[tsa]\ndefault_tsa=t\n[t]\nserial=serial\nsigner_digest=sha256\ndefault_policy=1.2.3\n"
                "digests=sha256,sha384\ness_cert_id_alg=sha256\n");
    const std::string key = peers.Run("openssl pkey -in Ann.key -outform DER");
    const Result<std::string> signature =
        SignCms("text", {peers.Run("openssl x509 -in Ann.pem -outform DER"), key, {}}, kHashes[0], true);
    ASSERT_TRUE(signature);
    const auto answer = [&](const std::string& query) -> Result<std::string> {
        return peers.Run(
            "cat > query; openssl ts -reply -config ts.cnf -queryfile query -signer Server.pem "
            "-inkey Server.key",
            query);
    };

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
    EXPECT_EQ(VerifyCms(*stamped, "text", {}).size(), 1u);

    // An earlier answer, which has another nonce, and no answer at all.
    for (const std::string& wrong : {firstAnswer, std::string("<html>")})
        EXPECT_FALSE(AddTimeStamp(*signature, kHashes[1],
                                  [&](const std::string&) { return Result<std::string>(wrong); }));
}

}
}
