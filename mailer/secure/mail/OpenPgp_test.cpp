#include <thread>

#include "pgp/KeyBackup.h"
#include "secure/mail/TestSecureMail.h"
#include "support/WaitUntil.h"

namespace mailer::secure {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

// One signature packet without any meaning.
constexpr char kSignature[] = "-----BEGIN PGP SIGNATURE-----\r\n\r\nwgEE\r\n-----END PGP SIGNATURE-----\r\n";

struct OpenPgp : TestSecureMail {
    void Begin(const std::string& passphrase = "") {
        const Result<std::string> own = mail.Gpg().Generate("Ann <ann@x.org>", passphrase, 1);
        ASSERT_TRUE(own) << own.error().detail;
        peers.Run("tee Ann.asc | peer --import", *mail.Gpg().ExportPublicKeyArmored("Ann Lee <ANN@x.org>"));
        peers.MakePeerKey("Bob", "bob@x.org");
        prompts.passphrases = {passphrase};
        Meet("Bob", true);
        prompts = {};
    }
    pgp::Key Meet(const std::string& name, bool certifies) {
        const BodyRef file = BodyOfPath(peers.Path(name + ".asc"));
        const pgp::Key key = (*mail.Gpg().Inspect(file)).at(0);
        EXPECT_TRUE(mail.Gpg().Import(file));
        if (certifies) {
            EXPECT_TRUE(mail.Gpg().CertifyLocally(key));
        }
        return key;
    }
    std::string Signed(const std::string& options = "-u bob@x.org") {
        return peers.PgpSigned(kEntity, peers.Run("peer -ab " + options, kEntity));
    }
    std::string Encrypted(const std::string& options = "") {
        return peers.PgpEncrypted(peers.Run("peer -ae " + options + " -r ann@x.org", kEntity));
    }
    static std::string RawPart(const std::string& raw, std::size_t index, bool withHeader) {
        const TRFCMessage message = ParseRFCMessage(raw);
        const TRFCMessagePart part = message.Root().GetPart(index);
        return withHeader ? raw.substr(part.Offset(), part.Size()) : *ReadAll(*part.Body());
    }
    Error FailureOf(const std::string& raw) {
        std::string released;
        StringOutput output(released);
        const Status status = FindUndecrypted(*Load(raw, false))->Decrypt(output);
        EXPECT_THAT(released, IsEmpty());
        return status ? Error("decrypted") : status.error();
    }
};

TEST_F(OpenPgp, OtherProgramsReadWhatIsWritten) {
    Begin();
    settings.Set<"PGP/Comment BlockW">("Made\nhere");
    peers.Run("peer -a --export-secret-keys > Bob.key");
    const std::string signedMail = *Write(mail.PgpMime(), {.sign = true}),
                      entity = RawPart(signedMail, 0, true);
    EXPECT_THAT(signedMail, testing::AllOf(HasSubstr("micalg=\"pgp-sha512\""),
                                           HasSubstr("BEGIN PGP SIGNATURE"), HasSubstr("Comment: Made here"),
                                           Not(HasSubstr("\nFrom here")), Not(HasSubstr(" \r\n"))));
    peers.Write("sig", RawPart(signedMail, 1, false));
    for (const char* verify : {"peer --verify sig -", "sqop verify sig Ann.asc"}) {
        peers.Run(verify, entity);
        EXPECT_NE(peers.Try(verify, ReplaceAll(entity, "Ann", "Anx")).exitCode, 0);
    }
    EXPECT_EQ(VerdictOf(signedMail), Verdict::Valid);

    for (const bool sign : {false, true}) {
        const std::string raw = *Write(mail.PgpMime(), {.sign = sign, .encrypt = true});
        ExpectLetter(peers.Run("peer -d", RawPart(raw, 1, false)));
        ExpectLetter(peers.Run(sign
                                   ? "sqop decrypt --verify-with Ann.asc --verify-out who Bob.key; [ -s who ]"
                                   : "sqop decrypt Bob.key",
                               RawPart(raw, 1, false)));
        ExpectLetter(raw); // It is encrypted to Ann too.

        const std::string text = *ReadAll(
            *ParseRFCMessage(*Write(mail.PgpInline(), {.sign = sign, .encrypt = !sign, .hasFile = false}))
                 .Root()
                 .Body());
        for (const char* read : {"peer -d", sign ? "sqop inline-verify Ann.asc" : "sqop decrypt Bob.key"})
            EXPECT_THAT(peers.Crlf(peers.Run(read, text)),
                        HasSubstr("Café\r\nFrom here on\r\ntrailing\r\n--"));
    }
    EXPECT_FALSE(Write(mail.PgpInline(), {.encrypt = true}));
    EXPECT_EQ(VerdictOf(*Write(mail.PgpInline(), {.sign = true})), Verdict::Partial);
    settings.Set<"PGP/Encrypt to DefKey">(false);
    EXPECT_THAT(FailureOf(*Write(mail.PgpMime(), {.encrypt = true})).text, HasSubstr("not encrypted to any"));
}

TEST_F(OpenPgp, ReadsWhatOtherProgramsWrite) {
    Begin();
    peers.Run("peer -a --export-secret-keys > Bob.key");
    const std::string good = Signed();
    const std::string letters[] = {
        good,
        ReplaceAll(good, "\r\n", "\n"),
        ReplaceAll(good, "PGP SIGNATURE", "PGP MESSAGE"),
        peers.PgpSigned(kEntity, peers.Run("sqop sign Bob.key", kEntity)),
        peers.PgpSigned(kEntity, peers.Run("peer -ab | grep -v ^=....$", kEntity)),
        Encrypted("-s"),
        peers.PgpEncrypted(peers.Run("peer -ae -r ann@x.org", good)),
        peers.PgpEncrypted(peers.Run("sqop encrypt --sign-with Bob.key Ann.asc", kEntity)),
        "\r\n" + peers.Run("peer --clearsign", "Café secret\n-- \nBob\n"),
        "\r\n" + peers.Run("peer -aes -r ann@x.org", "Café secret\n"),
        "\r\n" + peers.Run("peer --clearsign | peer -ae -r ann@x.org", "Café secret\n")};
    for (const std::string& letter : letters) {
        EXPECT_EQ(VerdictOf(kFromBob + letter), Verdict::Valid) << letter;
        EXPECT_THAT(AllText(*Load(kFromBob + letter)), testing::StartsWith("Café secret"));
    }
    EXPECT_THAT(AllText(*Load(kFromBob + peers.PgpEncrypted(peers.Run("sqop encrypt Ann.asc", kEntity)))),
                HasSubstr("secret"));
}

TEST_F(OpenPgp, OnlyACertifiedSignatureOfTheSenderOverEverythingIsValid) {
    Begin();
    peers.MakePeerKey("Mallory", "bob@x.org");
    peers.MakePeerKey("Stranger", "stranger@x.org");
    peers.Run("peer --quick-generate-key 'Old <old@x.org>' rsa2048 sign; peer --export Old > Old.asc");
    Meet("Mallory", false);
    Meet("Old", true);
    const std::string good = Signed("-u '=Bob <bob@x.org>'"),
                      block = peers.Run("peer -u '=Bob <bob@x.org>' --clearsign", "Pay 5\n");
    const std::pair<std::string, Verdict> cases[] = {
        {kFromBob + good, Verdict::Valid},
        {kFromBob + ReplaceAll(good, "secret", "secreT"), Verdict::Bad},
        {kFromBob + ("\r\n" + ReplaceAll(block, "Pay 5", "Pay 6")), Verdict::Bad},
        {kFromBob + peers.PgpSigned(kEntity, peers.Run("peer -as", "other text")), Verdict::Bad},
        {kFromBob + peers.PgpSigned(kEntity, "noise"), Verdict::Bad},
        {"From: boss@x.org\r\n" + good, Verdict::OtherSender},
        {"From: jobob@x.org\r\n" + good, Verdict::OtherSender},
        {"From: \"bob@x.org\" <boss@x.org>\r\n" + good, Verdict::OtherSender},
        {"From: boss@x.org\r\nFrom: bob@x.org\r\n" + good, Verdict::OtherSender},
        {good, Verdict::OtherSender},
        {kFromBob + Signed("-u Mallory"), Verdict::Uncertified},
        {kFromBob + Mixed("\r\nPay me", Signed("-u Mallory")), Verdict::Uncertified},
        {"From: boss@x.org\r\n" + Signed("-u Mallory"), Verdict::Stranger},
        {"From: bob@x.org, boss@x.org\r\n" + Signed("-u Mallory"), Verdict::Stranger},
        {kFromBob + Signed("-u Stranger"), Verdict::NoKey},
        {kFromBob + Encrypted("-su Stranger"), Verdict::NoKey},
        {"From: old@x.org\r\n" + Signed("-u Old --digest-algo SHA1"), Verdict::WeakHash},
        {"From: old@x.org\r\n" + Signed("-u Old --digest-algo MD5"), Verdict::WeakHash},
        {kFromBob + Mixed("\r\nPay me", good), Verdict::Partial},
        {kFromBob + ReplaceAll(Mixed(good, "Content-Type: text/html\r\n\r\nPay me"), "mixed", "alternative"),
         Verdict::Partial},
        {kFromBob + ("\r\nPay me\r\n" + block), Verdict::Partial},
        {kFromBob + ("\r\n" + block + "Pay me\r\n"), Verdict::Partial},
        {kFromBob + ("Content-Type: text/html\r\n\r\n<img src=x><pre>\n" + block), Verdict::Partial}};
    for (const auto& [raw, verdict] : cases) EXPECT_EQ(VerdictOf(raw), verdict) << raw;

    EXPECT_NE(VerdictOf(kFromBob + ReplaceAll(good, "--s--", "--s\r\n\r\nPay me\r\n--s--")), Verdict::Valid);
    for (const std::string& forged :
         {ReplaceAll(block, "Hash:", "Comment: Pay me\nHash:"),
          ReplaceAll(block, "SIGNATURE-----\n\n", "SIGNATURE-----\nComment: Pay me\n\n")})
        EXPECT_FALSE(VerdictOf(kFromBob + ("\r\n" + forged)) == Verdict::Valid &&
                     AllText(*Load(kFromBob + ("\r\n" + forged))).find("Pay me") != std::string::npos);

    // A user id that its owner adds later is not covered by the certification.
    peers.Run(
        "peer --quick-add-uid '=Bob <bob@x.org>' 'Boss <boss@x.org>'; peer --export Boss | own --import");
    EXPECT_EQ(VerdictOf("From: boss@x.org\r\n" + good), Verdict::Uncertified);
}

TEST_F(OpenPgp, ABackupBringsTheKeysToAnotherComputer) {
    Begin("secret words");
    const std::string letter = Encrypted();
    const auto open = *pgp::SaveKeys(mail.Gpg(), false, {}), whole = *pgp::SaveKeys(mail.Gpg(), true, {});
    EXPECT_THAT(open, SizeIs(1));
    EXPECT_THAT(open[0].bytes, Not(HasSubstr("PRIVATE")));
    EXPECT_GT(whole.size(), 1u);
    peers.Run("gpgconf --homedir $PWD/own --kill all; rm -r own; mkdir -m 700 own");
    mail.Gpg().ForgetPassphrases();
    for (const BackupEntry& entry : whole) {
        ASSERT_TRUE(pgp::IsKeyEntry(entry.name));
        ASSERT_TRUE(pgp::RestoreKeys(mail.Gpg(), entry));
    }
    prompts.passphrases = {"secret words"};
    EXPECT_THAT(AllText(*Load(letter)), HasSubstr("Café secret"));
    EXPECT_NE(VerdictOf(kFromBob + Signed()), Verdict::Valid);
    for (const char* name : {"../../x.gpgkey", "openpgp-keys.asc.gpgkey", "x.gpgkey"})
        EXPECT_FALSE(pgp::IsKeyEntry(name));
}

TEST_F(OpenPgp, ReleasesNothingOfWhatIsAlteredOrWasNeverEncrypted) {
    Begin();
    std::string bytes = peers.Run("peer -z0 -e -r ann@x.org", kEntity + std::string(200'000, 'x'));
    const auto wrap = [&](const std::string& data) {
        return ReplaceAll(peers.PgpEncrypted(EncodeTransfer(TransferEncoding::Base64, data)), "stream\r\n",
                          "stream\r\nContent-Transfer-Encoding: base64\r\n");
    };
    const std::string literal = peers.Run("peer -z0 --store", "Pay me");
    EXPECT_THAT(AllText(*Load(wrap(bytes))), HasSubstr("secret"));
    for (const std::string& joined : {literal + bytes, bytes + literal})
        EXPECT_NE(FailureOf(wrap(joined)).text, "decrypted");
    bytes[100'000] ^= 1;
    EXPECT_THAT(FailureOf(wrap(bytes)).text, HasSubstr("altered"));
    EXPECT_THAT(FailureOf(wrap(bytes)).detail, IsEmpty());
    EXPECT_THAT(FailureOf(wrap(literal)).text, HasSubstr("only looks encrypted"));
    EXPECT_THAT(FailureOf(Encrypted("--rfc2440 --cipher-algo AES")).text, HasSubstr("altered"));
    EXPECT_EQ(IntegrityOf(*Load(Encrypted("--rfc2440 --cipher-algo 3DES"))->Parts().at(0)),
              Integrity::Missing);
    EXPECT_EQ(IntegrityOf(*Load(Encrypted())->Parts().at(0)), Integrity::Checked);
}

TEST_F(OpenPgp, StolenCiphertextIsNotDecryptedUnasked) {
    Begin();
    const std::string block = peers.Run("peer -ae -r ann@x.org", "secret"),
                      html = "Content-Type: text/html\r\n\r\n<img src='http://x/";
    for (const std::string& raw : {Mixed(html, Encrypted()), Mixed(html, "\r\n" + block),
                                   "\r\nPlease reply\r\n" + block, html + "'><pre>\n" + block}) {
        const Ref<TMsgContent> content = Load(kFromBob + raw);
        EXPECT_THAT(AllText(*content), Not(HasSubstr("secret")));
        EXPECT_TRUE(FindUndecrypted(*content)) << raw;
        EXPECT_FALSE(mail.DecryptContent(*content, {}));
    }
}

TEST_F(OpenPgp, ChoosesKeysByExactAddressAndAsksAboutUncertifiedOnes) {
    Begin();
    peers.MakePeerKey("Jo", "jocarl@x.org");
    peers.MakePeerKey("Expired", "carl@x.org", "--faked-system-time 20200101T000000");
    peers.MakePeerKey("Revoked", "carl@x.org");
    Meet("Jo", true);
    Meet("Expired", false);
    peers.Run("sed s/^:-/-/ other/openpgp-revocs.d/" + Meet("Revoked", true).fingerprint +
              ".rev | own --import");
    EXPECT_THAT(Write(mail.PgpMime(), {.encrypt = true, .to = "carl@x.org"}).error().text,
                HasSubstr("no usable OpenPGP key for carl@x.org"));
    EXPECT_THAT(*mail.Gpg().ExportPublicKeyArmored("carl@x.org"), IsEmpty());
    EXPECT_THAT(Write(mail.PgpMime(), {.encrypt = true, .to = "nobody@x.org"}).error().text,
                HasSubstr("nobody@x.org"));

    peers.MakePeerKey("Carl", "carl@x.org");
    const pgp::Key carl = Meet("Carl", false);
    EXPECT_EQ(Write(mail.PgpMime(), {.encrypt = true, .to = "carl@x.org"}).error().kind,
              ErrorKind::Cancelled);
    EXPECT_THAT(prompts.asked, testing::ElementsAre(HasSubstr(GroupDigits(carl.fingerprint))));
    prompts.agrees = true;
    EXPECT_FALSE(Write(mail.PgpMime(), {.encrypt = true, .to = "carl@x.org", .isAutomatic = true}));

    ASSERT_TRUE(books.AddAddressToBook(nullptr, "bob@x.org", "team"));
    const std::string raw =
        *Write(mail.PgpMime(), {.encrypt = true, .to = "team <list>", .bcc = "carl@x.org"});
    const std::string packets = peers.Run("peer --list-only --list-packets", RawPart(raw, 1, false));
    EXPECT_THAT(packets,
                testing::AllOf(HasSubstr("keyid 0000000000000000"), Not(HasSubstr(carl.subkeys.at(1).id))));
    ExpectLetter(peers.Run("peer --export-secret-keys '=Carl <carl@x.org>' > Carl.key; sqop decrypt Carl.key",
                           RawPart(raw, 1, false)));
    // Ann is the second of two hidden recipients.
    EXPECT_THAT(AllText(*Load(peers.PgpEncrypted(peers.Run("peer -ae -R Jo -R ann@x.org -R Bob", kEntity)))),
                HasSubstr("secret"));

    peers.MakePeerKey("Uli", "uli@müller.test");
    Meet("Uli", true);
    EXPECT_TRUE(Write(mail.PgpMime(), {.encrypt = true, .to = "uli@xn--mller-kva.test"}));
}

TEST_F(OpenPgp, OneOfSeveralOwnKeysIsEnough) {
    Begin("forgotten");
    ASSERT_TRUE(mail.Gpg().Generate("Ann <ann@work.test>", "sesame", 1));
    peers.Run("peer --import", *mail.Gpg().ExportPublicKeyArmored("ann@work.test"));
    const std::string letter =
        peers.PgpEncrypted(peers.Run("peer -ae -r ann@x.org -r ann@work.test", kEntity));
    EXPECT_EQ(FailureOf(letter).kind, ErrorKind::Cancelled);
    EXPECT_THAT(prompts.asked, testing::ElementsAre(HasSubstr("ann@x.org"), HasSubstr("ann@work.test")));
    prompts.declined = "ann@x.org";
    prompts.passphrases = {"wrong", "sesame"};
    EXPECT_THAT(AllText(*Load(letter)), HasSubstr("secret"));
    EXPECT_THAT(prompts.asked, SizeIs(5)) << "what was declined is not asked again";
}

TEST_F(OpenPgp, AsksForPassphrasesAndKeepsThemOnlyAsTheSettingsSay) {
    Begin("sesame");
    const std::string raw = Encrypted();
    EXPECT_EQ(FailureOf(raw).kind, ErrorKind::Cancelled);
    EXPECT_EQ(Write(mail.PgpMime(), {.sign = true}).error().kind, ErrorKind::Cancelled);
    prompts.passphrases = {"a", "b", "c"};
    EXPECT_EQ(FailureOf(raw).kind, ErrorKind::WrongKey);

    const auto questionsToDecrypt = [&](std::deque<std::string> answers) {
        prompts = {};
        prompts.passphrases = std::move(answers);
        EXPECT_THAT(AllText(*Load(raw)), HasSubstr("secret"));
        return prompts.asked.size();
    };
    EXPECT_EQ(questionsToDecrypt({"wrong", "sesame"}), 2u);
    // The agent must also forget after a run that was broken off.
    const std::string path = std::getenv("PATH");
    peers.ReplaceGpg("gpg \"$@\"; [[ $* != *--decrypt* ]] || yes >&3");
    peers.Run("ln -s $(which gpg-connect-agent) bin");
    prompts.passphrases = {"sesame"};
    EXPECT_THAT(FailureOf(raw).text, HasSubstr("too large"));
    ::setenv("PATH", path.c_str(), 1);
    settings.Set<"PGP/Cache Dec">(true);
    settings.Set<"PGP/Minutes Dec">(5);
    EXPECT_EQ(questionsToDecrypt({"sesame"}), 1u);
    EXPECT_EQ(questionsToDecrypt({}), 0u);
    EXPECT_FALSE(Write(mail.PgpMime(), {.sign = true}));
    clock.Advance(std::chrono::minutes(6));
    EXPECT_EQ(questionsToDecrypt({"sesame"}), 1u);

    // The watch reports a typed passphrase as well as a remembered one.
    settings.Set<"PGP/Cache Sig">(true);
    for (const std::deque<std::string>& typed : {std::deque<std::string>{"sesame"}, {}}) {
        prompts.passphrases = typed;
        int calls = 0;
        const PassphraseWatch watch([&] { ++calls; });
        EXPECT_TRUE(Write(mail.PgpMime(), {.sign = true}));
        EXPECT_EQ(calls, 1);
    }
}

TEST_F(OpenPgp, ProtectsForms) {
    Begin();
    ExpectFormsToWork({.openPgp = true});
}

TEST_F(OpenPgp, ShowsTheKeysOfAFileBeforeGnuPgWasEverUsed) {
    peers.MakePeerKey("Bob", "bob@x.org");
    const std::string home = std::getenv("HOME");
    ::setenv("HOME", peers.Path("").c_str(), 1);
    ::unsetenv("GNUPGHOME");
    const Result<std::vector<pgp::Key>> keys = mail.Gpg().Inspect(BodyOfPath(peers.Path("Bob.asc")));
    ::setenv("HOME", home.c_str(), 1);
    EXPECT_TRUE(keys && keys->at(0).Names("bob@x.org"));
}

TEST_F(OpenPgp, ManagesKeys) {
    Begin();
    const pgp::Key own = (*mail.Gpg().ListKeys({"ann@x.org"})).at(0);
    EXPECT_TRUE(own.hasSecret && own.IsCertified() && own.expires);
    EXPECT_FALSE((*mail.Gpg().ListKeys({"bob@x.org"})).at(0).hasSecret);
    const BodyRef backup = BodyOfBytes(*mail.Gpg().Export({own.fingerprint}, true));
    ASSERT_TRUE(mail.Gpg().Delete(own));
    EXPECT_THAT(*mail.Gpg().ListKeys(), SizeIs(1));
    EXPECT_TRUE((*mail.Gpg().Inspect(backup)).at(0).hasSecret);
    EXPECT_THAT(*mail.Gpg().ListOwnKeys(), IsEmpty());
    ASSERT_TRUE(mail.Gpg().Import(backup));
    ASSERT_TRUE(mail.Gpg().CertifyLocally(own));
    EXPECT_TRUE((*mail.Gpg().ListKeys({"ann@x.org"})).at(0).IsCertified());

    // The default key signs for an address that has none.
    ann->Set(AccountProperty::FromAddress, "alias@x.org");
    EXPECT_FALSE(Write(mail.PgpMime(), {.sign = true}));
    pgp::SetDefaultKeyId(settings, own.subkeys[0].id);
    EXPECT_EQ(VerdictOf(*Write(mail.PgpMime(), {.sign = true})), Verdict::OtherSender);
}

TEST_F(OpenPgp, SurvivesAMissingHangingOrLyingProgram) {
    peers.ReplaceGpg("");
    EXPECT_THAT(Write(mail.PgpMime(), {.sign = true}).error().text, HasSubstr("not installed"));
    const Ref<TMsgContent> content = Load(kFromBob + peers.PgpSigned(kEntity, kSignature));
    EXPECT_THAT(SecurityObjectsOf(*content).at(0)->GetStatusText(), HasSubstr("not installed"));
    EXPECT_THAT(AllText(*content), HasSubstr("secret"));

    peers.ReplaceGpg("echo secret; printf '[GNUPG:] %s\\n' BEGIN_DECRYPTION PLAINTEXT DECRYPTION_OKAY >&2");
    EXPECT_NE(FailureOf(peers.PgpEncrypted("x")).text, "decrypted");
    peers.ReplaceGpg(
        "echo secret; printf '[GNUPG:] %s\\n' BEGIN_DECRYPTION PLAINTEXT DECRYPTION_OKAY >&3; exit 2");
    EXPECT_NE(FailureOf(peers.PgpEncrypted("x")).text, "decrypted");

    pgp::GpgRunner runner(prompts);
    std::string text;
    StringOutput output(text);
    peers.ReplaceGpg("yes");
    EXPECT_EQ(runner.Run({.arguments = {}, .maxOutput = 100'000}, output).error().kind, ErrorKind::Invalid);
    peers.ReplaceGpg("yes >&2"); // Complaints are no progress.
    EXPECT_EQ(runner.Run({.arguments = {}, .patience = std::chrono::milliseconds(50)}, output).error().kind,
              ErrorKind::TimedOut);
    peers.ReplaceGpg("touch " + peers.Path("started").string() + "; sleep 100");
    const std::jthread aborter([&] {
        EXPECT_TRUE(WaitUntil([&] { return exists(peers.Path("started")); }));
        runner.Abort();
    });
    EXPECT_EQ(runner.Run({}, output).error().kind, ErrorKind::Cancelled);
}

// A few kilobytes of nested compressed packets can keep gpg busy for hours.
TEST_F(OpenPgp, OnlySignaturePacketsReachTheProgram) {
    const std::string armour = ReplaceAll(peers.Run("peer -a --store", "x"), "MESSAGE", "SIGNATURE");
    peers.ReplaceGpg("touch " + peers.Path("started").string());
    const std::string text = "\r\n-----BEGIN PGP SIGNED MESSAGE-----\nHash: SHA256\n\ntext\n";
    for (const std::string& raw :
         {peers.PgpSigned(kEntity, armour), text + armour,
          text + ReplaceAll(armour, "PGP SIGNATURE", "PGP ARMORED FILE") + kSignature})
        EXPECT_EQ(VerdictOf(kFromBob + raw), Verdict::Bad) << raw;
    EXPECT_FALSE(exists(peers.Path("started")));
}

TEST_F(OpenPgp, AHostileMessageStartsFewPrograms) {
    peers.ReplaceGpg("echo >> " + peers.Path("runs").string());
    std::string text = "\r\n", parts = "Content-Type: multipart/mixed; boundary=m\r\n\r\n";
    for (int i = 0; i < 100'000; ++i) text += "-----BEGIN PGP SIGNED MESSAGE-----\r\n";
    for (int i = 0; i < 1000; ++i) {
        text += "-----BEGIN PGP SIGNED MESSAGE-----\r\n\r\n" + std::string(kSignature);
        parts += "--m\r\n" + peers.PgpSigned(kEntity, kSignature);
    }
    Load(parts + "--m\r\n" + text + "--m--\r\n");
    EXPECT_LE(peers.Run("cat runs").size(), 20u);
}

}
}
