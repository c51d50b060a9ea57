/*
 * Tests keys, secrets, PIN questions and the master key against a softhsm token. The fixture puts
 * keys on the token, and its DriverFaults make the driver hang, lose the card or report other
 * flags, and count its calls, logins and logouts. TestPrompts plays the user: it answers with the
 * listed PINs in turn and records questions and pleas, so a test that needs more PINs than it
 * lists ends in a cancel. The scope of each TokenUse matters, because its end also ends the login
 * unless the prompts set minutes.
 */
#include "crypto/tokens/Tokens.h"

#include <openssl/rsa.h>
#include <openssl/x509.h>
#include <p11-kit/pkcs11.h>
#include <unistd.h>

#include <csignal>
#include <fstream>

#include "core/Texts.h"
#include "crypto/Hash.h"
#include "crypto/tokens/Keys.h"
#include "crypto/tokens/MasterToken.h"
#include "crypto/tokens/TextNames.h"
#include "support/WaitUntil.h"
#include "support/tokens/TestToken.h"

namespace mailer::tokens {
namespace {

using crypto::Encode;
using crypto::Owned;
using testing::HasSubstr;
using testing::SizeIs;

using PKey = Owned<EVP_PKEY>;

// The token is made in SetUp, after the check for softhsm, and is therefore optional; `faults` is
// null until then.
struct TokenTest : testing::Test {
    void SetUp() override {
        MAILER_NEEDS_SERVER("softhsm");
        token.emplace();
        faults = &token->Faults();
    }

    // Puts a new key on the token and returns its reference.
    std::string AddKey(const PKey& key, bool asksAlways = false, bool isHidden = false) {
        // A self-signed certificate with just a key and a validity of 1000 seconds from now is
        // enough, because ListKeys looks only at the ID and the public key.
        const Owned<X509> certificate(X509_new(), X509_free);
        X509_set_pubkey(certificate.get(), key.get());
        X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
        X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 1000);
        X509_sign(certificate.get(), key.get(), EVP_sha256());
        token->Add(Encode<X509>(certificate.get(), i2d_X509), Encode<EVP_PKEY>(key.get(), i2d_PrivateKey),
                   asksAlways, isHidden);
        std::string reference;
        {
            // These prompts and this use end with the block, so the test starts logged out and
            // with its own prompts.
            TestPrompts prompts({"1234"});
            TokenUse use{std::stop_token()};
            const auto keys = ListKeys(token->Get(), use);
            EXPECT_TRUE(keys) << keys.error().text;
            reference = keys->back().reference;
        }
        // Listing the key needed a login, which must not count in the numbers that the tests
        // compare.
        faults->logins = faults->logouts = 0;
        return reference;
    }
    std::string AddRsa(bool asksAlways = false) {
        return AddKey({EVP_RSA_gen(2048), EVP_PKEY_free}, asksAlways);
    }

    // Returns the signature, or an empty text.
    static std::string Sign(const std::string& reference, TokenUse& use) {
        // The key keeps its link to `use`, where the reason for a failed signature can be read
        // afterwards.
        const PKey key = ReadPrivateKey(reference, &use);
        const Owned<EVP_MD_CTX> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
        // Large enough for every key here: an RSA signature with 2048 bits takes 256 bytes, and
        // one with P-521 fewer. OpenSSL reads the capacity from `size` and writes the true length
        // back.
        std::string signature(512, '\0');
        std::size_t size = signature.size();
        EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get());
        const int result = EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()),
                                          &size, reinterpret_cast<const unsigned char*>("text"), 4);
        signature.resize(result == 1 ? size : 0);
        return signature;
    }
    static bool Verifies(const std::string& reference, const std::string& signature) {
        // Works without a TokenUse and so without a PIN, because verifying takes only the public
        // key from the reference.
        const PKey key = ReadPrivateKey(reference);
        const Owned<EVP_MD_CTX> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
        EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get());
        return EVP_DigestVerify(context.get(), reinterpret_cast<const unsigned char*>(signature.data()),
                                signature.size(), reinterpret_cast<const unsigned char*>("text"), 4) == 1;
    }

    // Returns whether the key can agree on a secret with another one.
    static bool Agrees(const std::string& reference, TokenUse& use) {
        // The peer is on P-256, so the key under test must be on that curve too. The shared secret
        // is then one coordinate of 32 bytes.
        const PKey key = ReadPrivateKey(reference, &use), peer(EVP_EC_gen("P-256"), EVP_PKEY_free);
        const Owned<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
        std::string secret(32, '\0');
        std::size_t size = secret.size();
        return EVP_PKEY_derive_init(context.get()) == 1 &&
               EVP_PKEY_derive_set_peer(context.get(), peer.get()) == 1 &&
               EVP_PKEY_derive(context.get(), reinterpret_cast<unsigned char*>(secret.data()), &size) == 1;
    }

    std::optional<TestToken> token;
    DriverFaults* faults = nullptr;
};

// Covers RSA and two curves of different size. One PIN suffices for the three keys because they
// share a TokenUse. A reference must also survive being read and written again unchanged, since it
// is stored as text.
TEST_F(TokenTest, KeysSignWithoutLeavingTheToken) {
    const std::string references[] = {AddRsa(), AddKey({EVP_EC_gen("P-256"), EVP_PKEY_free}),
                                      AddKey({EVP_EC_gen("P-521"), EVP_PKEY_free})};
    TestPrompts prompts({"1234"});
    TokenUse use{std::stop_token()};
    for (const std::string& reference : references) {
        EXPECT_TRUE(Verifies(reference, Sign(reference, use)));
        EXPECT_FALSE(use.Failure());
        EXPECT_EQ(KeyReference::Read(reference)->Write(), reference);
        EXPECT_EQ(KeyReference::Read(reference)->token.serial, token->Get().serial);
    }
    EXPECT_FALSE(KeyReference::Read("not a reference"));
}

TEST_F(TokenTest, AsksForThePinOnceForEachPieceOfWork) {
    const std::string reference = AddRsa();
    // With a clock of its own, the test can let the login expire without waiting.
    platform::FakeClock clock(platform::SystemTime(std::chrono::hours(1'000'000)));
    TestPrompts prompts({"1234", "1234", "1234"}, clock);
    // Both signatures belong to one use, so they need one PIN, and the login ends when the lambda
    // returns unless the prompts set minutes.
    const auto signTwice = [&] {
        TokenUse use{std::stop_token()};
        EXPECT_FALSE(Sign(reference, use).empty());
        EXPECT_FALSE(Sign(reference, use).empty());
    };
    // A default TokenUse does not ask, so this succeeds only while an earlier login lasts. It
    // serves as the probe for that below.
    const auto signsUnasked = [&] {
        TokenUse use;
        return !Sign(reference, use).empty();
    };
    EXPECT_FALSE(signsUnasked());
    {
        // Must exist before the TokenUse is made, because the constructor decides there whether
        // the use may ask.
        const NoTokenQuestions quiet;
        TokenUse use{std::stop_token()};
        EXPECT_TRUE(Sign(reference, use).empty());
    }
    EXPECT_THAT(prompts.questions, SizeIs(0));
    EXPECT_EQ(faults->logins, 0);
    signTwice();
    EXPECT_THAT(prompts.questions, SizeIs(1));
    // No minutes are set yet, so the end of the use has logged out.
    EXPECT_EQ(faults->logouts, 1);
    EXPECT_FALSE(signsUnasked());

    prompts.minutes = 5;
    signTwice();
    // The login is good for 5 minutes: after 4 it still works, and after exactly 5 it has ended.
    // The probe that fails does not log in, so the count stays at 2.
    clock.Advance(std::chrono::minutes(4));
    EXPECT_TRUE(signsUnasked());
    clock.Advance(std::chrono::minutes(1));
    EXPECT_FALSE(signsUnasked());
    EXPECT_EQ(faults->logins, 2);

    prompts.minutes = 0; // until the end of the program
    signTwice();
    // Even 1000 hours do not end a login with zero minutes; only the LogOut below does.
    clock.Advance(std::chrono::hours(1000));
    EXPECT_TRUE(signsUnasked());
    LogOut();
    EXPECT_FALSE(signsUnasked());
    EXPECT_EQ(faults->logins, 3);
}

// The PIN typed for the login also serves the first signature, as the use keeps it until a key has
// worked. The second signature therefore brings the second question, although the use is the same.
TEST_F(TokenTest, AKeyMayWantThePinForEachOperation) {
    const std::string reference = AddRsa(true);
    TestPrompts prompts({"1234", "1234"});
    TokenUse use{std::stop_token()};
    EXPECT_FALSE(Sign(reference, use).empty());
    EXPECT_THAT(prompts.questions, SizeIs(1));
    EXPECT_FALSE(Sign(reference, use).empty());
    EXPECT_THAT(prompts.questions, SizeIs(2));
}

// The first agreement uses the right PIN for the login and the operation. The second asks again
// for the operation alone, and the wrong answer must make it fail even though the login still
// stands.
TEST_F(TokenTest, AWrongPinIsRefusedAlthoughTheUserIsLoggedIn) {
    const std::string reference = AddKey({EVP_EC_gen("P-256"), EVP_PKEY_free}, true);
    TestPrompts prompts({"1234", "4321"});
    TokenUse use{std::stop_token()};
    EXPECT_TRUE(Agrees(reference, use));
    EXPECT_FALSE(Agrees(reference, use));
}

TEST_F(TokenTest, ADriverThatHangsDoesNotKeepItsCaller) {
    const std::string reference = AddRsa();
    // While the test holds this mutex, calls of the driver block in it.
    std::unique_lock hanging(faults->hangs);
    std::stop_source stop;
    {
        // Cancels only once a call is inside the driver. An earlier stop would test a call that
        // had not begun.
        const std::jthread user([&] {
            EXPECT_TRUE(WaitUntil([&] { return faults->calls > 0; }));
            stop.request_stop();
        });
        TokenUse use(stop.get_token());
        EXPECT_EQ(Sign(reference, use), "");
        EXPECT_EQ(use.Failure()->kind, ErrorKind::Cancelled);
    }
    // The stop is still requested and the driver still blocked, so listing tokens must also come
    // back with Cancelled.
    EXPECT_EQ(ListTokens(stop.get_token()).error().kind, ErrorKind::Cancelled);
    // Set before the mutex is released, so that the driver finds the token gone when it goes on.
    faults->isUnplugged = true;
    hanging.unlock();
    EXPECT_TRUE(WaitUntil([&] { return faults->calls == 0; })); // The next test starts the driver again.
}

TEST_F(TokenTest, WhatWasCancelledDoesNotHappenLater) {
    TestPrompts prompts({"1234"});
    // Keeps the login open, so the removal below needs no PIN and gets as far as the blocked
    // driver.
    TokenUse use{std::stop_token()}; // stays logged in
    ASSERT_TRUE(StoreSecret(token->Get(), "POP3 Ann", "first", use));
    std::unique_lock hanging(faults->hangs);
    std::stop_source stop;
    {
        const std::jthread user([&] {
            EXPECT_TRUE(WaitUntil([&] { return faults->calls > 0; }));
            stop.request_stop();
        });
        TokenUse removing(stop.get_token());
        const Status removed = RemoveSecret(token->Get(), "POP3 Ann", removing);
        EXPECT_EQ(removed.error().kind, ErrorKind::Cancelled);
    }
    hanging.unlock();
    // The blocked call must have finished before the secret is read, or a late removal could
    // follow the check unnoticed.
    EXPECT_TRUE(WaitUntil([&] { return faults->calls == 0; }));
    EXPECT_EQ(ReadSecret(token->Get(), "POP3 Ann", use).ValueOr({}), "first");
}

TEST_F(TokenTest, ARefusedPinIsNeverTriedAgain) {
    const std::string reference = AddRsa();
    // Both PINs are wrong. The third question finds no answer left, which counts as a cancel, so
    // there are three questions but two logins.
    TestPrompts prompts({"1", "4321"});
    {
        TokenUse use{std::stop_token()};
        EXPECT_EQ(Sign(reference, use), "");
        ASSERT_TRUE(use.Failure());
        EXPECT_EQ(use.Failure()->kind, ErrorKind::Cancelled);
    }
    EXPECT_EQ(faults->logins, 2); // One for each PIN that was typed.
    ASSERT_THAT(prompts.questions, SizeIs(3));
    EXPECT_THAT(prompts.questions[1].text, HasSubstr(GetLng(NamedText::TokenPinRefused)));
    EXPECT_THAT(prompts.questions[1].text, HasSubstr(GetLng(NamedText::TokenPinLow)));

    // No PINs are left, so a question asked here is recorded and then declined. This shows what
    // the flags change without another login.
    const auto fail = [&](unsigned long flags) {
        faults->flags = flags;
        TokenUse use{std::stop_token()};
        Sign(reference, use);
        return use.Failure().value_or(Error(""));
    };
    fail(CKF_USER_PIN_FINAL_TRY);
    EXPECT_TRUE(prompts.questions.back().isLastTry);
    EXPECT_THAT(prompts.questions.back().text, HasSubstr(GetLng(NamedText::TokenPinFinal)));
    const std::size_t asked = prompts.questions.size();
    EXPECT_EQ(fail(CKF_USER_PIN_LOCKED).text, FormatText(NamedText::TokenPinLocked, "card"));
    // A locked token fails at once, with no further question and no further login.
    EXPECT_THAT(prompts.questions, SizeIs(asked));
    EXPECT_EQ(faults->logins, 2);
}

// The card is exchanged while the PIN is being asked for. The PIN that was typed must not reach
// the other card, where it would cost a try: there is no login, and the user is asked for the
// right token instead.
TEST_F(TokenTest, APinIsNeverTriedOnAnotherCard) {
    const std::string reference = AddRsa();
    TestPrompts prompts({"1234"});
    faults->sessionsUntilOther = 2; // The first one finds that the PIN is necessary.
    TokenUse use{std::stop_token()};
    EXPECT_EQ(Sign(reference, use), "");
    EXPECT_THAT(prompts.questions, SizeIs(1));
    EXPECT_THAT(prompts.pleas, SizeIs(1));
    EXPECT_EQ(faults->logins, 0);
}

TEST_F(TokenTest, OneQuestionIsEnoughForSeveralThreads) {
    const std::string reference = AddRsa();
    for (int round = 0; round < 5; ++round) {
        TestPrompts prompts({"1234"});
        // Keeps the login after the first thread has finished. Otherwise a thread that starts late
        // would need a second PIN, and the prompts have only one.
        prompts.minutes = 0;
        {
            std::vector<std::jthread> threads;
            for (int i = 0; i < 4; ++i)
                threads.emplace_back([&] {
                    TokenUse use{std::stop_token()};
                    EXPECT_FALSE(Sign(reference, use).empty());
                });
        }
        EXPECT_THAT(prompts.questions, SizeIs(1));
        // The next round must begin logged out, or it would pass without a question.
        LogOut();
    }
}

// A question that opens while the user types a PIN would take the rest of it, for the wrong token.
TEST_F(TokenTest, OneQuestionIsOpenAtATime) {
    // Two tokens with separate logins, so each thread needs a PIN of its own.
    const Token tokens[] = {token->AddTwin(), token->Get()};
    std::atomic<int> open = 0;
    for (int round = 0; round < 5; ++round) {
        TestPrompts prompts({"1234", "1234"});
        prompts.whileAsking = [&] {
            // Counts the questions that are open at this moment. A second one would make it 2.
            EXPECT_EQ(++open, 1);
            (void)ListTokens(); // Meanwhile the other thread finds that it needs a PIN.
            --open;
        };
        std::vector<std::jthread> threads;
        for (const Token& each : tokens)
            threads.emplace_back([&] {
                TokenUse use{std::stop_token()};
                // NotFound, and not a failed login, shows that the PIN went to the right token and
                // was accepted.
                EXPECT_EQ(ReadSecret(each, "POP3 Ann", use).error().kind, ErrorKind::NotFound);
            });
    }
    // 5 rounds with one login for each of the 2 tokens. A PIN lost to the wrong question would
    // change the number.
    EXPECT_EQ(faults->logins, 10);
}

TEST_F(TokenTest, AReaderTakesThePinItself) {
    const std::string reference = AddRsa();
    faults->flags = CKF_PROTECTED_AUTHENTICATION_PATH;
    // The answer is an empty text, which agrees to the question; no answer would be a cancel.
    TestPrompts prompts({""});
    TokenUse use{std::stop_token()};
    EXPECT_FALSE(Sign(reference, use).empty());
    EXPECT_TRUE(prompts.questions.at(0).isOnReader);
}

TEST_F(TokenTest, AnUnpluggedTokenIsAskedFor) {
    const std::string reference = AddRsa();
    TestPrompts prompts({"1234", "1234"});
    // The token vanishes while it signs. With no plugIn set, the plea for it is declined and the
    // use ends as cancelled.
    faults->unplugsAtOperation = true;
    {
        TokenUse use{std::stop_token()};
        EXPECT_EQ(Sign(reference, use), "");
        EXPECT_EQ(use.Failure()->kind, ErrorKind::Cancelled);
    }
    EXPECT_FALSE(IsPresent(token->Get()));
    // This time the user plugs the token in, so the same work succeeds after the second plea.
    prompts.plugIn = [&] {
        faults->isUnplugged = false;
        return true;
    };
    TokenUse use{std::stop_token()};
    EXPECT_FALSE(Sign(reference, use).empty());
    EXPECT_THAT(prompts.pleas, SizeIs(2));
    EXPECT_TRUE(IsPresent(token->Get()));
}

TEST_F(TokenTest, TokensAreLeftAloneAfterACrashUntilTheUserTriesThem) {
    const std::string reference = AddRsa();
    const platform::PrivateFolder folder = *platform::PrivateFolder::Make("velora-test");
    const auto crash = [&] {
        ::setenv(kDriverCrash, "list", 1);
        WatchDrivers(folder.Path());
        (void)ListTokens();
        ::_exit(0);
    };
    // The driver aborts in a child process, which leaves the file of WatchDrivers in the folder.
    // The call below then finds it, as the next start of the program would. Reaching _exit would
    // mean that the driver did not crash, and fails the test.
    EXPECT_EXIT(crash(), testing::KilledBySignal(SIGABRT), "");
    WatchDrivers(folder.Path());
    TestPrompts prompts({"1234"});
    {
        // `unasked` may not ask, so it fails with the explanation itself. `use` asks once and is
        // declined; its second signature fails without another plea.
        TokenUse unasked, use{std::stop_token()};
        EXPECT_EQ(Sign(reference, unasked), "");
        EXPECT_EQ(unasked.Failure()->text, GetLng(NamedText::TokenLeftAlone));
        EXPECT_THAT(prompts.pleas, SizeIs(0));
        EXPECT_EQ(Sign(reference, use), "");
        EXPECT_EQ(use.Failure()->kind, ErrorKind::Cancelled);
        EXPECT_EQ(Sign(reference, use), "");
        EXPECT_THAT(prompts.pleas, testing::ElementsAre(GetLng(NamedText::TokenLeftAlone)));
        EXPECT_FALSE(IsPresent(token->Get()));
    }
    prompts.triesAgain = true;
    // While the user types the PIN, in the program or on the reader, the power may fail.
    prompts.whileAsking = [&] { EXPECT_TRUE(is_empty(folder.Path())); };
    {
        TokenUse use{std::stop_token()};
        EXPECT_FALSE(Sign(reference, use).empty());
    }
    faults->flags = CKF_PROTECTED_AUTHENTICATION_PATH;
    prompts.pins = {""};
    {
        std::unique_lock typing(faults->typing);
        const std::jthread user([&] {
            TokenUse use{std::stop_token()};
            EXPECT_FALSE(Sign(reference, use).empty());
        });
        // The first login came from the block above. The second is now waiting in the driver for
        // the PIN on the reader, and the folder must be empty during that time.
        EXPECT_TRUE(WaitUntil([&] { return faults->logins == 2; }));
        EXPECT_TRUE(is_empty(folder.Path()));
        typing.unlock();
    }
    // One plea was declined and one accepted; once accepted, it is not repeated for later uses.
    EXPECT_THAT(prompts.pleas, SizeIs(2));
    EXPECT_TRUE(is_empty(folder.Path()));
    StopWatchingDrivers();
}

TEST_F(TokenTest, ACardWithSeveralPinsIsAskedForTheRightOne) {
    const platform::PrivateFolder folder = *platform::PrivateFolder::Make("velora-test");
    ASSERT_TRUE(crypto::PasswordToken(folder.Path()).Create("correct horse", {.logN = 4}));
    const MasterToken master(folder.Path());
    // Both tokens are on one card and share its serial number, so only their labels tell them
    // apart.
    const Token first = token->AddTwin(), second = token->Get();
    ASSERT_EQ(first.serial, second.serial);
    // The key goes on the second token, which makes it the one with the wanted certificate.
    AddRsa();
    TestPrompts prompts({"1234", "1234"});
    {
        TokenUse use{std::stop_token()};
        ASSERT_TRUE(master.Create("correct horse", second, use));
    }
    {
        TokenUse use{std::stop_token()};
        // Opens by the serial number alone. The certificate must lead to the second token, as the
        // questions below show by naming its label.
        EXPECT_TRUE(master.Open(second.serial, use));
    }
    ASSERT_THAT(prompts.questions, SizeIs(2));
    for (const PinQuestion& question : prompts.questions)
        EXPECT_THAT(question.text, HasSubstr('"' + second.label + '"'));

    // The next start could not find this one without a PIN.
    token->Use(first);
    AddKey({EVP_RSA_gen(2048), EVP_PKEY_free}, false, true);
    {
        TestPrompts answers({"1234", "1234"});
        TokenUse use{std::stop_token()};
        // Refused, because this certificate cannot be seen without a PIN and so could not single
        // out the token later. The refusal must leave the earlier master token untouched.
        EXPECT_EQ(master.Create("correct horse", first, use).error().text,
                  FormatText(NamedText::TokenNotDistinct, first.label));
        EXPECT_TRUE(master.Open(second.serial, use)) << "the previous one still opens it";
    }
    // The nested prompts had taken the place of these, which are needed again for the counts
    // below.
    InstallPrompts(&prompts);

    // Another label may mean either of them.
    TokenUse use{std::stop_token()};
    // The serial number fits two tokens and the label neither. No token may be guessed, so no PIN
    // is asked for and the user is asked to plug in the right one.
    EXPECT_FALSE(ReadSecret({.serial = first.serial, .label = "renamed"}, "POP3 Ann", use));
    EXPECT_THAT(prompts.questions, SizeIs(2));
    EXPECT_THAT(prompts.pleas, SizeIs(1));
}

TEST_F(TokenTest, TheMasterKeyOpensWithTheTokenAlone) {
    const platform::PrivateFolder folder = *platform::PrivateFolder::Make("velora-test");
    const auto key = *crypto::PasswordToken(folder.Path()).Create("correct horse", {.logN = 4});
    const MasterToken master(folder.Path());
    TestPrompts prompts({"1234"});
    {
        TokenUse use{std::stop_token()};
        // The password is right, but the token has no key yet. With a wrong password the error is
        // WrongKey instead, and neither attempt may leave a file behind.
        EXPECT_EQ(master.Create("correct horse", token->Get(), use).error().kind, ErrorKind::NotFound);
        EXPECT_EQ(master.Create("correct hearse", token->Get(), use).error().kind, ErrorKind::WrongKey);
        EXPECT_FALSE(master.Exists());
    }
    for (const PKey& each :
         {PKey(EVP_EC_gen("P-256"), EVP_PKEY_free), PKey(EVP_RSA_gen(2048), EVP_PKEY_free)}) {
        AddKey(each);
        TestPrompts answers({"1234", "1234"});
        {
            TokenUse use{std::stop_token()};
            const Status created = master.Create("correct horse", token->Get(), use);
            ASSERT_TRUE(created) << created.error().text;
        }
        // A new use, so opening needs its own PIN and cannot profit from the login that created
        // the file.
        TokenUse use{std::stop_token()};
        const auto opened = master.Open(token->Get().serial, use);
        ASSERT_TRUE(opened) << opened.error().text;
        // The token must yield the same master key as the password, which is compared through a
        // value derived from each.
        EXPECT_EQ((*opened)->Derive("a", "b"), key->Derive("a", "b"));
        EXPECT_TRUE(master.IsOpenedBy(ListKeys(token->Get(), use)->front().certificate));
        // With its private key deleted, the certificate alone must not open anything. The deletion
        // also makes the key of the next round the first in the list.
        ASSERT_TRUE(DeleteKey(ListKeys(token->Get(), use)->front().reference, use));
        EXPECT_EQ(master.Open(token->Get().serial, use).error().kind, ErrorKind::WrongKey);
    }
    AddRsa(true); // It wants the PIN for each operation, but one question is enough.
    // Creates first, because opening needs the file that this leaves.
    for (const bool creates : {true, false}) {
        TestPrompts answers({"1234"});
        TokenUse use{std::stop_token()};
        EXPECT_TRUE(creates ? master.Create("correct horse", token->Get(), use)
                            : Status(master.Open(token->Get().serial, use) ? Status() : Error("closed")));
    }
    std::ofstream(folder.Path() / "master.token") << "damaged";
    AddRsa();
    TestPrompts answers({"1234"});
    TokenUse use{std::stop_token()};
    // A file that cannot be read is reported as damaged and is kept until it is removed on
    // request.
    EXPECT_EQ(master.Open(token->Get().serial, use).error().kind, ErrorKind::Damaged);
    EXPECT_TRUE(master.Exists());
    EXPECT_TRUE(master.Remove());
}

TEST_F(TokenTest, SecretsAreReadOnlyWithThePin) {
    TestPrompts prompts({"1234"});
    {
        TokenUse use{std::stop_token()};
        EXPECT_EQ(ReadSecret(token->Get(), "POP3 Ann", use).error().kind, ErrorKind::NotFound);
        // The second round stores under a name that is taken, so reading "second" shows that the
        // old secret was replaced.
        for (const char* secret : {"first", "second"}) {
            ASSERT_TRUE(StoreSecret(token->Get(), "POP3 Ann", secret, use));
            EXPECT_EQ(ReadSecret(token->Get(), "POP3 Ann", use).ValueOr({}), secret);
        }
        // A name must match as a whole; the beginning of one finds nothing.
        EXPECT_FALSE(ReadSecret(token->Get(), "POP3", use));
    }
    TokenUse unasked, use{std::stop_token()};
    EXPECT_FALSE(ReadSecret(token->Get(), "POP3 Ann", unasked));
    prompts.pins = {"1234"};
    EXPECT_TRUE(RemoveSecret(token->Get(), "POP3 Ann", use));
    // The login of `use` still holds, so this fails because the secret is gone and not for want of
    // a PIN.
    EXPECT_FALSE(ReadSecret(token->Get(), "POP3 Ann", use));
}

}
}
