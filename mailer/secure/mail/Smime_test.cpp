#include "cardfile/CardFile.h"
#include "crypto/tokens/Keys.h"
#include "message/content/TextPieces.h"
#include "secure/mail/SecureRules.h"
#include "secure/mail/TestSecureMail.h"
#include "smime/Cms.h"
#include "smime/SecureFiles.h"
#include "smime/TimeStamp.h"
#include "support/tokens/TestToken.h"

namespace mailer::secure {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

constexpr char kSign[] = "openssl cms -sign -binary -crlfeol -signer Bob.pem -inkey Bob.key ";

struct Smime : TestSecureMail {
    void SetUp() override {
        TestSecureMail::SetUp();
        peers.MakeCertificate("Ann", "ann@x.org");
        peers.MakeCertificate("Bob", "bob@x.org");
        Own("cat Ann.pem Ann.key");
        ASSERT_TRUE(sources.AddToAddressBook(Der("Bob"), ann.get()));
    }
    void Own(const std::string& script) {
        const auto read = smime::ReadCertificateFile(peers.Run(script), "");
        ASSERT_TRUE(read && sources.ChangeOwn(*ann, [&](smime::CertificateStore& own) { own.Merge(*read); }));
    }
    std::string Der(const std::string& name) {
        return peers.Run("openssl x509 -outform DER -in " + name + ".pem");
    }
    void TrustAuthority() { ASSERT_TRUE(sources.AddTrustedRoot(Der("ca"))); }
    std::string Signed(const std::string& options = "") { return peers.Run(kSign + options, kEntity); }
    std::string Encrypted(const std::string& entity, const std::string& cipher = "-aes256") {
        return peers.Run("openssl cms -encrypt -binary " + cipher + " Ann.pem", entity);
    }

    smime::CertificateSources& sources = mail.Smime().Sources();
};

TEST_F(Smime, AFormIsValidOnlyIfItsIssuerSignedItAsItIs) {
    TrustAuthority();
    cardfile::TCardFile form;
    form.name = "Order";
    form.issuer = form.readers = "Ann <ann@x.org>";
    form.rawHtml = "<input name=item>";
    const auto render = [&] {
        const auto text = form.RenderText(*ann, {.clock = clock, .smime = &mail.Smime()}, {});
        return text ? *text : (ADD_FAILURE() << text.error().text, std::string());
    };
    const auto isValid = [&](const std::string& text) {
        const auto loaded = cardfile::LoadCardFile(text, mail.Decoder().get(), ann.get());
        EXPECT_TRUE(loaded && loaded->card.name == "Order");
        return loaded && loaded->signatures.at(0)->GetSignatureState() == SignatureState::Valid;
    };
    for (const bool encrypt : {true, false}) {
        form.protection = {.smime = true, .sign = true, .encrypt = encrypt};
        EXPECT_TRUE(isValid(render())) << encrypt;
    }
    EXPECT_FALSE(isValid(ReplaceAll(render(), "cardfile-form", "cardfile-Form")));
    form.protection = {};
    EXPECT_FALSE(isValid(peers.Run(kSign, render())));
    form.issuer = "bob@x.org";
    EXPECT_TRUE(isValid(peers.Run(kSign, render())));
}

TEST_F(Smime, OpenSslReadsWhatIsWritten) {
    TrustAuthority();
    const std::string verify = "openssl cms -verify -CAfile ca.pem",
                      decrypt = "openssl cms -decrypt -recip Bob.pem -inkey Bob.key";
    const std::string signedMail = *Write(mail.Smime(), {.sign = true}),
                      encrypted = *Write(mail.Smime(), {.encrypt = true});
    ExpectLetter(peers.Run(verify, signedMail));
    EXPECT_NE(peers.Try(verify, ReplaceAll(signedMail, "trailing", "trailinG")).exitCode, 0);
    ExpectLetter(peers.Run(decrypt, encrypted));
    EXPECT_THAT(peers.Run("openssl cms -cmsout -print", signedMail), HasSubstr("sha256 ("));
    EXPECT_THAT(peers.Run("openssl cms -cmsout -print", encrypted), HasSubstr("aes-256-cbc"));
    ExpectLetter(encrypted);

    settings.Set<"S/MIME/Encryption Algorithm">(3);
    settings.Set<"S/MIME/Hash Algorithm">(2);
    const std::string both = *Write(mail.Smime(), {.sign = true, .encrypt = true});
    ExpectLetter(peers.Run(decrypt + " | " + verify, both));
    EXPECT_THAT(peers.Run("openssl cms -cmsout -print", both), HasSubstr("aes-256-gcm"));
    EXPECT_THAT(peers.Run(decrypt, both), HasSubstr("micalg=sha-512"));
    EXPECT_EQ(VerdictOf(both), Verdict::Valid);

    settings.Set<"S/MIME/Compress">(true);
    const std::string packed = *Write(mail.Smime(), {.encrypt = true});
    EXPECT_THAT(peers.Run(decrypt, packed), HasSubstr("compressed-data"));
    ExpectLetter(packed);
    settings.Set<"S/MIME/Encrypt to Senders">(false);
    EXPECT_TRUE(FindUndecrypted(*Load(*Write(mail.Smime(), {.encrypt = true}))));
}

TEST_F(Smime, ReadsWhatOpenSslWritesAndKnowsWhatProvesIntegrity) {
    TrustAuthority();
    const std::tuple<std::string, std::optional<Verdict>, Integrity> cases[] = {
        {Signed(), Verdict::Valid, Integrity::Checked},
        {Signed("-nodetach"), Verdict::Valid, Integrity::Checked},
        {Signed("-nocerts"), Verdict::Valid, Integrity::Checked},
        {Encrypted(kEntity), std::nullopt, Integrity::Missing},
        {Encrypted(kEntity, "-des3"), std::nullopt, Integrity::Missing},
        {Encrypted(kEntity, "-aes-128-gcm"), std::nullopt, Integrity::Checked},
        {Encrypted(Signed()), Verdict::Valid, Integrity::Checked},
        {Encrypted(ReplaceAll(Signed(), "From Bob", "From Eve")), Verdict::Bad, Integrity::Missing},
        {peers.Run(kSign + std::string("-nodetach"), Encrypted(kEntity)), Verdict::Valid,
         Integrity::Missing}};
    for (const auto& [raw, verdict, integrity] : cases) {
        const Ref<TMsgContent> content = Load(kFromBob + raw);
        ASSERT_THAT(content->Parts(), SizeIs(1)) << raw;
        EXPECT_THAT(AllText(*content), testing::StartsWith("Café secret  \r\n"));
        EXPECT_EQ(VerdictOf(kFromBob + raw), verdict) << raw;
        EXPECT_EQ(IntegrityOf(*content->Parts()[0]), integrity) << raw;
    }
    // Until it is decrypted, there is a notice and no attachment.
    EXPECT_THAT(Load(kFromBob + Encrypted(kEntity), false)->Parts(), SizeIs(1));
    std::string der = peers.Run("openssl cms -encrypt -outform DER -aes-256-gcm Ann.pem", kEntity);
    der[der.size() - 30] ^= 1;
    EXPECT_THAT(mail.Smime().Decrypt(der, ann.get()).error().text, HasSubstr("altered"));
    EXPECT_THAT(AllText(*Load(Mixed("Content-Type: text/html\r\n\r\n<img src='", Encrypted(kEntity)))),
                Not(HasSubstr("secret")));
}

TEST_F(Smime, OnlyATrustedSignatureOfTheSenderOverEverythingIsValid) {
    const std::string good = Signed();
    ASSERT_TRUE(sources.AddToAddressBook(Der("ca"), nullptr));
    EXPECT_EQ(VerdictOf(kFromBob + good), Verdict::Uncertified);
    for (const char* sender : {"boss@x.org", "bob@x.org, boss@x.org"}) {
        const std::string raw = "From: " + std::string(sender) + "\r\n" + good;
        EXPECT_EQ(VerdictOf(raw), Verdict::Stranger);
        EXPECT_THAT(AsSecurityObject(SecurityObjectsOf(*Load(raw)).at(0))->GetStatusText(),
                    HasSubstr("Not signed by the sender in From. The signer is unknown"));
    }
    TrustAuthority();
    peers.MakeCertificate("Server", "bob@x.org", "serverAuth");
    peers.Run(
        "openssl req -x509 -CA Bob.pem -CAkey Bob.key -key Server.key -subj /CN=Boss/emailAddress=boss@x.org "
        "-out Boss.pem");
    const std::pair<std::string, Verdict> cases[] = {
        {kFromBob + good, Verdict::Valid},
        {kFromBob + ReplaceAll(good, "secret", "secreT"), Verdict::Bad},
        {"From: boss@x.org\r\n" + good, Verdict::OtherSender},
        {"From: boss@x.org\r\nFrom: bob@x.org\r\n" + good, Verdict::OtherSender},
        {"From: bob@x.org\r\nFrom: boss@x.org\r\n" + good, Verdict::OtherSender},
        {"From: boss@x.org\r\n" + Encrypted("From: bob@x.org\r\n" + good), Verdict::OtherSender},
        {kFromBob + Signed("-md sha1"), Verdict::WeakHash},
        {kFromBob + Signed("-md md5"), Verdict::WeakHash},
        {kFromBob + Mixed(good, "\r\nPay me"), Verdict::Partial},
        {kFromBob + peers.Run("openssl cms -sign -signer Server.pem -inkey Server.key", kEntity),
         Verdict::Unchecked},
        {"From: boss@x.org\r\n" +
             peers.Run("openssl cms -sign -signer Boss.pem -inkey Server.key -certfile Bob.pem", kEntity),
         Verdict::Uncertified}};
    for (const auto& [raw, verdict] : cases) EXPECT_EQ(VerdictOf(raw), verdict) << raw;
    clock.Advance(std::chrono::days(60));
    EXPECT_EQ(VerdictOf(kFromBob + good), Verdict::Expired);
    EXPECT_FALSE(Write(mail.Smime(), {.encrypt = true}));
}

TEST_F(Smime, ATrustedStampOutlivesTheCertificate) {
    TrustAuthority();
    peers.Run(
        "make='openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 3650'\n"
        "$make -subj /CN=Stamps -keyout stamps.key -out stamps.pem\n"
        "$make -CA stamps.pem -CAkey stamps.key -subj /CN=Server -keyout Server.key -out Server.pem "
        "-addext basicConstraints=CA:FALSE -addext extendedKeyUsage=critical,timeStamping");
    peers.Write("ts.cnf",
                "[tsa]\ndefault_tsa=t\n[t]\nserial=serial\nsigner_digest=sha256\ndefault_policy=1.2.3\n"
                "digests=sha256\ness_cert_id_alg=sha256\n");
    const std::string plain = peers.Run(kSign + std::string("-nodetach -outform DER"), "text");
    const auto stamped =
        smime::AddTimeStamp(plain, smime::kHashes[0], [&](const std::string& query) -> Result<std::string> {
            return peers.Run(
                "cat > query; openssl ts -reply -config ts.cnf -queryfile query -signer Server.pem "
                "-inkey Server.key",
                query);
        });
    ASSERT_TRUE(stamped) << stamped.error().text;
    const auto read = [&](const std::string& der) {
        return mail.Smime().Verify(der, std::nullopt, {"bob@x.org"}).at(0);
    };
    clock.Advance(std::chrono::days(60));
    EXPECT_EQ(read(*stamped).JudgeFor({"bob@x.org"}), Verdict::Expired);
    ASSERT_TRUE(sources.AddTrustedRoot(Der("stamps")));
    EXPECT_EQ(read(*stamped).JudgeFor({"bob@x.org"}), Verdict::Valid);
    EXPECT_EQ(read(plain).JudgeFor({"bob@x.org"}), Verdict::Expired);
    EXPECT_THAT(read(plain).Describe(Verdict::Expired), HasSubstr("If the date in the signature is right"));
    EXPECT_EQ(read(plain).JudgeFor({"boss@x.org"}), Verdict::Stranger);
}

TEST_F(Smime, AsksAboutUntrustedCertificatesBlindCopiesAndSigners) {
    EXPECT_THAT(Write(mail.Smime(), {.encrypt = true, .to = "ob@x.org"}).error().text,
                HasSubstr("no usable S/MIME certificate for ob@"));
    EXPECT_EQ(Write(mail.Smime(), {.encrypt = true}).error().kind, ErrorKind::Cancelled);
    EXPECT_THAT(prompts.asked.back(), HasSubstr(GroupDigits(smime::FactsOf(Der("Bob")).fingerprint)));
    TrustAuthority();
    EXPECT_FALSE(Write(mail.Smime(), {.encrypt = true, .to = "ann@x.org", .bcc = "bob@x.org"}));
    EXPECT_THAT(prompts.asked.back(), HasSubstr("blind copy to bob@x.org"));

    peers.MakeCertificate("Second", "ann@x.org");
    Own("cat Second.pem Second.key");
    prompts = {};
    prompts.agrees = true;
    for (const bool keepsChoice : {false, true, false}) {
        prompts.keepsChoice = keepsChoice;
        EXPECT_TRUE(Write(mail.Smime(), {.sign = true}));
    }
    EXPECT_THAT(prompts.asked, SizeIs(2));
    ASSERT_TRUE(sources.ResetSigners(*ann));
    prompts.agrees = false;
    EXPECT_FALSE(Write(mail.Smime(), {.sign = true}));
    settings.Set<"S/MIME/Def.Sign">(true);
    EXPECT_TRUE(Write(mail.Smime(), {.sign = true}));
}

TEST_F(Smime, AsksBeforeEncryptingWhatItsWriterCannotRead) {
    TrustAuthority();
    ann->Set(AccountProperty::FromAddress, "sales@x.org");
    EXPECT_EQ(Write(mail.Smime(), {.encrypt = true}).error().kind, ErrorKind::Cancelled);
    EXPECT_THAT(std::exchange(prompts.asked, {}), testing::ElementsAre(HasSubstr("no S/MIME certificate")));
    const NoReadabilityQuestions quiet;
    EXPECT_TRUE(Write(mail.Smime(), {.encrypt = true}));
    EXPECT_THAT(prompts.asked, IsEmpty());
}

TEST_F(Smime, ImportsOldFilesAndMakesCertificatesAndRequests) {
    const std::string old =
        peers.Run("openssl pkcs12 -export -legacy -in Bob.pem -inkey Bob.key -passout pass:pw");
    EXPECT_EQ(smime::ReadCertificateFile(old, "no").error().kind, ErrorKind::WrongKey);
    EXPECT_THAT(smime::ReadCertificateFile(old, "pw")->keys, SizeIs(1));
    for (const std::string cipher : {"-rc2", "-rc2-40", "-des"}) {
        const Ref<TMsgContent> weak =
            Load(Encrypted(kEntity, "-provider legacy -provider default " + cipher));
        EXPECT_THAT(AllText(*weak), HasSubstr("secret")) << cipher;
        EXPECT_THAT(AsSecurityObject(SecurityObjectsOf(*weak).at(0))->GetStatusText(),
                    HasSubstr("can be broken"));
    }

    const auto made = smime::GenerateCertificate({{"commonName", "Änn"}, {"emailAddress", "ann@x.org"}},
                                                 platform::SystemClock().NowSeconds());
    ASSERT_TRUE(made);
    const std::string address = std::string(90, 'a') + "@x.org";
    const auto longer = smime::GenerateCertificate(
        {{"commonName", "Ann"}, {"emailAddress", address}, {"emailAddress", 'b' + address}},
        platform::SystemClock().NowSeconds());
    ASSERT_TRUE(longer);
    EXPECT_EQ(smime::FactsOf(longer->certificates[0]).Owner(), "Ann <" + address + ", \u2026>");
    EXPECT_FALSE(smime::GenerateCertificate({{"countryName", "Germany"}}, {}));
    EXPECT_FALSE(smime::FactsOf(made->certificates[0]).isAuthority);
    tokens::TokenUse use;
    EXPECT_THAT(peers.Run("openssl req -inform DER -verify -noout -text 2>&1",
                          *smime::BuildCertificateRequest(made->certificates[0], made->keys[0], use)),
                testing::AllOf(HasSubstr("verify OK"), HasSubstr("email:ann@x.org")));
    const auto other =
        smime::ReadPublicKey(peers.Run("openssl genpkey -algorithm ed25519 | openssl pkey -pubout"));
    ASSERT_TRUE(other);
    EXPECT_FALSE(smime::ReadPublicKey("text"));
    const auto request = smime::BuildCertificateRequest(made->certificates[0], made->keys[0], use, *other);
    EXPECT_THAT(*request, HasSubstr(*other));
    EXPECT_THAT(peers.Run("openssl req -inform DER -verify -noout 2>&1", *request), HasSubstr("verify OK"));

    // The own certificate vouches for the user, but a planted one for nobody else.
    for (const std::string address : {"ann@x.org", "boss@x.org"}) {
        const auto own = smime::GenerateCertificate({{"commonName", "Boss"}, {"emailAddress", address}},
                                                    platform::SystemClock().NowSeconds());
        ASSERT_TRUE(own);
        ASSERT_TRUE(test.files.Replace(ann->GetFile(DataFiles::AccountCertificates), own->Write("")));
        peers.Write("forged.pem", smime::PemOf("CERTIFICATE", own->certificates[0]));
        peers.Write("forged.key", smime::PemOf("PRIVATE KEY", own->keys[0]));
        const std::string forged =
            peers.Run("openssl cms -sign -binary -crlfeol -signer forged.pem -inkey forged.key", kEntity);
        EXPECT_EQ(VerdictOf("From: " + address + "\r\n" + forged),
                  address == "ann@x.org" ? Verdict::Valid : Verdict::Uncertified);
    }

    // A restored file may have a passphrase of its own.
    ASSERT_TRUE(test.files.Replace(ann->GetFile(DataFiles::AccountCertificates), made->Write("pw")));
    EXPECT_EQ(Write(mail.Smime(), {.sign = true}).error().kind, ErrorKind::Cancelled);
    settings.Set<"S/MIME/Cache Passphrase">(true);
    prompts.passphrases = {"no", "pw"};
    peers.Write("own.pem", smime::PemOf("CERTIFICATE", made->certificates[0]));
    for (int i = 0; i < 2; ++i)
        peers.Run("openssl cms -verify -CAfile own.pem", *Write(mail.Smime(), {.sign = true}));

    ASSERT_TRUE(test.files.Replace(ann->GetFile(DataFiles::AccountCertificates), "noise"));
    EXPECT_FALSE(sources.ChangeOwn(*ann, [](auto&) {}));
}

TEST_F(Smime, ADecryptedCopyStaysMarkedAndIsJudgedByItsOwnSender) {
    TrustAuthority();
    const auto copy = mail.DecryptContent(*Load(kFromBob + Encrypted(kEntity), false), {});
    const std::string raw = *copy->message->ReadWhole();
    EXPECT_THAT(raw, testing::AllOf(HasSubstr("Subject: Hi\r\n (decrypted)\r\n"), Not(HasSubstr("base64")),
                                    Not(HasSubstr("Disposition"))));
    EXPECT_FALSE(copy->signature.exists);
    const Ref<TMsgContent> content = Load(raw);
    EXPECT_THAT(AllText(*content), testing::StartsWith("Café secret"));
    EXPECT_EQ(SecrecyOf(*content).method, Secrecy::Method::Smime);
    EXPECT_EQ(IntegrityOf(*content->Parts().at(0)), Integrity::Missing);
    EXPECT_EQ(mail.DecryptContent(*content, {}).error().kind, ErrorKind::NotFound);

    EXPECT_TRUE(mail.DecryptContent(*Load(kFromBob + Encrypted(Signed()), false), {})->signature.isValid);
    const std::string swapped =
        peers.Run(kSign + std::string("-nodetach"), Encrypted("From: boss@x.org\r\n" + std::string(kEntity)));
    EXPECT_FALSE(mail.DecryptContent(*Load(kFromBob + swapped, false), {})->signature.isValid);
}

TEST_F(Smime, RulesExportSignaturesAndStoreOnlyTrustedCertificates) {
    using Format = filters::SignatureSettings::Format;
    SecureRules rules(mail, prompts);
    const Ref<TMsgContent> good = Load(kFromBob + Signed());
    EXPECT_EQ(*rules.GetSignatureData(*good, Format::Certificate), Der("Bob"));
    EXPECT_EQ(smime::ReadCmsKind(*rules.GetSignatureData(*good, Format::Signature)).kind,
              smime::CmsKind::Signed);
    EXPECT_THAT(*rules.GetSignatureData(*good, Format::Xml), HasSubstr("Bob &lt;bob@x.org&gt;"));
    EXPECT_FALSE(rules.GetSignatureData(*Load(kEntity), Format::Text));

    peers.MakeCertificate("Bob", "bob@x.org");
    const auto countAfterOffer = [&, message = Load(kFromBob + Signed())] {
        rules.OfferCertificates(*message, books.FindItemByAddress("bob@x.org"), "bob@x.org");
        return sources.FindCertificatesByAddress("bob@x.org", nullptr).size();
    };
    EXPECT_EQ(countAfterOffer(), 1u);
    EXPECT_THAT(prompts.asked, IsEmpty());
    TrustAuthority();
    EXPECT_EQ(countAfterOffer(), 1u);
    prompts.agrees = true;
    EXPECT_EQ(countAfterOffer(), 2u);
}

TEST_F(Smime, BothFormsOfADomainFindACertificate) {
    peers.MakeCertificate("Uli", "uli@xn--mller-kva.test");
    ASSERT_TRUE(sources.AddToAddressBook(Der("Uli"), nullptr));
    EXPECT_EQ(sources.FindCertificatesByAddress("uli@müller.test", nullptr).size(), 1u);
}

TEST_F(Smime, KeysOnATokenSignAndDecrypt) {
    MAILER_NEEDS_SERVER("softhsm");
    TrustAuthority();
    TestToken token;
    peers.Run(
        "openssl req -x509 -CA ca.pem -CAkey ca.key -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj "
        "/CN=Curve -keyout Curve.key -out Curve.pem -addext basicConstraints=CA:FALSE -addext "
        "subjectAltName=email:ann@x.org -addext keyUsage=digitalSignature,keyAgreement");
    for (const std::string name : {"Ann", "Curve"})
        token.Add(Der(name), peers.Run("openssl pkey -outform DER -in " + name + ".key"));
    TestPrompts answers({"1234"});
    {
        tokens::TokenUse use{std::stop_token()};
        const auto keys = tokens::ListKeys(token.Get(), use);
        ASSERT_TRUE(keys && keys->size() == 2) << keys.error().text;
        ASSERT_TRUE(sources.ChangeOwn(*ann, [&](smime::CertificateStore& own) {
            own.keys.clear();
            for (const auto& [certificate, reference] : *keys) own.Merge({{certificate}, {reference}});
        }));
    }
    EXPECT_THAT(sources.ReadOwn(*ann)->WithoutReferences().keys, IsEmpty());

    const std::string oaep = " -aes-256-gcm -recip Ann.pem -keyopt rsa_padding_mode:oaep",
                      failing = "openssl cms -encrypt -binary -outform DER -aes256 ";
    for (const std::string recipient : {" -aes256 Ann.pem", oaep.c_str(), " -aes256 Curve.pem"}) {
        answers.pins = {"1234"};
        const std::string mail = peers.Run("openssl cms -encrypt -binary" + recipient, kEntity);
        EXPECT_THAT(AllText(*Load(mail)), HasSubstr("secret")) << recipient;
        EXPECT_THAT(answers.pins, IsEmpty());
    }
    settings.Set<"S/MIME/Def.Sign">(true);
    for (const std::string name : {"Ann", "Curve"}) {
        ASSERT_TRUE(sources.ResetSigners(*ann) &&
                    sources.SetDefaultSigner(*ann, "ann@x.org", smime::FactsOf(Der(name)).fingerprint));
        answers.pins = {"1234"};
        const auto written = Write(mail.Smime(), {.sign = true});
        ASSERT_TRUE(written) << written.error().text;
        EXPECT_THAT(
            peers.Run("openssl cms -verify -CAfile ca.pem -signer by.pem; openssl x509 -noout -subject "
                      "-in by.pem",
                      *written),
            HasSubstr(name));
    }

    // OpenSSL would go on with a random key, and its result may look like a message.
    for (int i = 0; i < 2; ++i) {
        const auto opened = mail.Smime().Decrypt(peers.Run(failing + "Ann.pem", kEntity), ann.get());
        EXPECT_EQ(opened.error().kind, ErrorKind::Cancelled);
        token.Faults().isUnplugged = true;
    }
    token.Faults().isUnplugged = false;
    EXPECT_EQ(Write(mail.Smime(), {.sign = true}).error().kind, ErrorKind::Cancelled);

    // Nobody may be there to answer a rule.
    const std::size_t asked = answers.questions.size();
    SecureRules rules(mail, prompts);
    EXPECT_FALSE(rules.Decrypt(*Load(kFromBob + Encrypted(kEntity), false), false, {}));
    EXPECT_FALSE(Write(mail.Smime(), {.sign = true, .isAutomatic = true}));
    EXPECT_THAT(answers.questions, SizeIs(asked));

    // Instead of the token, there is another one with its serial number, which must not get its PIN.
    auto away = *tokens::KeyReference::Read(*smime::FindKey(*sources.ReadOwn(*ann), Der("Ann")));
    away.token.label = "At home";
    ASSERT_TRUE(
        sources.ChangeOwn(*ann, [&](smime::CertificateStore& own) { own = {{Der("Ann")}, {away.Write()}}; }));
    Own("cat Ann.pem Ann.key");
    EXPECT_THAT(AllText(*Load(Encrypted(kEntity))), HasSubstr("secret"));
    EXPECT_THAT(answers.questions, SizeIs(asked));
}

TEST_F(Smime, OneOfSeveralOwnKeysIsEnough) {
    MAILER_NEEDS_SERVER("softhsm");
    TrustAuthority();
    peers.MakeCertificate("Work", "ann@work.test");
    TestToken token;
    const tokens::Token first = token.AddTwin(), last = token.Get();
    for (const std::string name : {"Work", "Ann"}) {
        token.Add(Der(name), peers.Run("openssl pkey -outform DER -in " + name + ".key"));
        token.Use(first);
    }
    TestPrompts answers({"1234", "1234"});
    smime::CertificateStore own;
    for (const tokens::Token& each : {first, last}) {
        tokens::TokenUse use{std::stop_token()};
        const auto keys = tokens::ListKeys(each, use);
        ASSERT_TRUE(keys && keys->size() == 1);
        own.Merge({{keys->front().certificate}, {keys->front().reference}});
    }
    const auto keep = [&](const TUser& account, const smime::CertificateStore& keys) {
        ASSERT_TRUE(sources.ChangeOwn(account, [&](smime::CertificateStore& each) { each = keys; }));
    };
    keep(*ann, own);
    const std::string letter = peers.Run("openssl cms -encrypt -aes256 Ann.pem Work.pem", kEntity);
    const auto opens = [&](std::vector<std::string> pins, std::size_t questions, std::size_t pleas) {
        answers.questions.clear();
        answers.pleas.clear();
        answers.pins = std::move(pins);
        EXPECT_THAT(AllText(*Load(letter)), HasSubstr("secret"));
        EXPECT_THAT(answers.questions, SizeIs(questions));
        EXPECT_THAT(answers.pleas, SizeIs(pleas));
    };
    opens({"", "1234"}, 2, 0); // The user cancels the first question.

    // The first token stays at home. The keys may also belong to different accounts.
    auto reference = *tokens::KeyReference::Read(*smime::FindKey(own, own.certificates[0]));
    reference.token.serial = "at home";
    const smime::CertificateStore home{{own.certificates[0]}, {reference.Write()}},
        here{{own.certificates[1]}, {*smime::FindKey(own, own.certificates[1])}};
    keep(*ann, home);
    const Ref<TUser> work = *store.AddAccount("Work");
    keep(*work, here);
    opens({"1234"}, 1, 0);

    // A lost token does not keep its user from the backup of its key.
    token.Faults().isUnplugged = true;
    keep(*work, {});
    Own("cat Ann.pem Ann.key");
    EXPECT_EQ(*smime::FindKey(*sources.ReadOwn(*ann), Der("Ann")), reference.Write());
    opens({}, 0, 0);
    EXPECT_TRUE(Write(mail.Smime(), {.sign = true}));
    EXPECT_THAT(answers.pleas, IsEmpty());

    // Nor does one that is locked.
    token.Faults().isUnplugged = false;
    token.Lock();
    EXPECT_TRUE(Write(mail.Smime(), {.sign = true}));
    opens({}, 0, 0);
}

TEST_F(Smime, ProtectsForms) {
    TrustAuthority();
    settings.Set<"S/MIME/Compress">(true);
    ExpectFormsToWork({.smime = true});
}

TEST_F(Smime, AnAuthorityForServersVouchesForNoRecipient) {
    TrustAuthority();
    for (const auto& [usage, trust] :
         {std::pair("emailProtection", smime::Trust::Trusted), {"serverAuth", smime::Trust::Untrusted}}) {
        peers.Run(
            "make='openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes'\n"
            "$make -CA ca.pem -CAkey ca.key -subj /CN=Sub -keyout Sub.key -out Sub.pem -addext "
            "extendedKeyUsage=" +
            std::string(usage) +
            "\n$make -CA Sub.pem -CAkey Sub.key -subj /CN=Carl -keyout Carl.key -out Carl.pem -addext "
            "basicConstraints=CA:FALSE -addext keyUsage=keyAgreement");
        EXPECT_EQ(sources.Check(Der("Carl"), {Der("Sub")}, smime::Purpose::Encrypting), trust);
    }
}

TEST_F(Smime, CompressedPartsCannotFillTheMemory) {
    const std::string bomb =
        "Content-Type: application/pkcs7-mime\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
        EncodeTransfer(TransferEncoding::Base64, *smime::CompressCms(kEntity + std::string(40 << 20, 'x')));
    const Ref<TMsgContent> content = Load(Mixed(bomb, Join(std::vector(9, bomb), "\r\n--m\r\n")), false);
    std::uint64_t size = 0;
    for (const Ref<TAttach>& part : content->Parts()) size += part->GetSize().bytes;
    EXPECT_LT(size, 128u << 20);
}

TEST_F(Smime, AFileThatWasSignedBeforeItWasAttachedKeepsItsName) {
    const std::string file =
        peers.Run(kSign + std::string("-nodetach -outform DER | openssl base64"), "<a/>");
    const Ref<TMsgContent> content =
        Load(kFromBob + Mixed("\r\nHi",
                              "Content-Type: application/pkcs7-mime; name=a.xml.p7m\r\n"
                              "Content-Transfer-Encoding: base64\r\n\r\n" +
                                  file));
    ASSERT_THAT(content->Parts(), SizeIs(3));
    EXPECT_EQ(content->Parts()[1]->fileName, "a.xml");
    EXPECT_FALSE(IsUnnamedText(*content->Parts()[1]));
    EXPECT_EQ(*content->Parts()[1]->ReadText(), "<a/>");
    EXPECT_EQ(content->Parts()[2]->fileName, "a.xml.p7m");
    EXPECT_TRUE(content->ComputeIndexFlags() & MessageFlag::Attachments);
}

TEST_F(Smime, ProtectsAndOpensFiles) {
    TrustAuthority();
    peers.Write("data", "one\ntwo");
    peers.Write("data.p7m",
                *smime::ProtectFile(mail.Smime(), *ann, peers.Path("data"), {true, {"bob@x.org"}}, {}));
    EXPECT_EQ(peers.Run("openssl cms -decrypt -binary -inform DER -in data.p7m -inkey Bob.key -recip Bob.pem "
                        "| openssl cms -verify -binary -inform DER -CAfile ca.pem"),
              "one\ntwo");
    EXPECT_EQ(smime::OpenSecureFile(mail.Smime(), *ann, peers.Path("data.p7m"), {})->content, "one\ntwo");
    peers.Run(kSign + std::string("-outform PEM -in data -out data.p7s"));
    EXPECT_THAT(
        smime::OpenSecureFile(mail.Smime(), *ann, peers.Path("data.p7s"), {})->signatures.at(0).certified,
        SizeIs(1));
    peers.Write("data", "one\ntwO");
    EXPECT_EQ(smime::OpenSecureFile(mail.Smime(), *ann, peers.Path("data.p7s"), {})->signatures.at(0).check,
              Verdict::Bad);
    EXPECT_FALSE(smime::OpenSecureFile(mail.Smime(), *ann, peers.Path("data"), {}));
}

}
}
