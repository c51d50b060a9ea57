#pragma once

#include <gmock/gmock.h>

#include <deque>

#include "addrbook/AddressBooks.h"
#include "cardfile/CardFile.h"
#include "message/content/ContentLoader.h"
#include "message/content/Secrecy.h"
#include "secure/mail/SecureMail.h"
#include "store/config/Settings.h"
#include "support/SecurePeers.h"
#include "support/TestStore.h"

namespace mailer::secure {

struct ScriptedPrompts : SecurePrompts {
    std::optional<std::string> AskPassphrase(const std::string& text, std::stop_token) override {
        asked.push_back(text);
        if (passphrases.empty() || (!declined.empty() && text.find(declined) != text.npos))
            return std::nullopt;
        const std::string next = passphrases.front();
        passphrases.pop_front();
        return next;
    }
    bool Confirm(const std::string& text, std::stop_token) override {
        asked.push_back(text);
        return agrees;
    }
    std::optional<std::size_t> Choose(const std::string& text, const std::vector<std::string>& choices,
                                      std::stop_token) override {
        return Confirm(text + Join(choices, "|"), {}) ? std::optional(choices.size() - 1) : std::nullopt;
    }

    std::optional<std::size_t> ChooseOne(const std::string& text, const std::vector<std::string>& choices,
                                         bool& isAlways, std::stop_token stop) override {
        isAlways = keepsChoice;
        return Choose(text, choices, stop);
    }

    std::deque<std::string> passphrases;
    std::string declined; // is in the questions that get no passphrase
    std::vector<std::string> asked;
    bool agrees = false, keepsChoice = false;
};

// Ann's engines. Her address is ann@x.org.
struct TestSecureMail : TestStore {
    static constexpr char kText[] = "Café\r\nFrom here on\r\ntrailing  \r\n-- \r\nAnn\r\n";
    static constexpr char kEntity[] =
        "Content-Type: text/plain; charset=utf-8\r\n\r\nCafé secret  \r\n-- \r\nFrom Bob\r\n\r\n";
    static constexpr char kFromBob[] = "From: Bob <bob@x.org>\r\nTo: ann@x.org\r\nSubject: Hi\r\n";

    void SetUp() override {
        TestStore::SetUp();
        ann->Set(AccountProperty::FromAddress, "ann@x.org");
    }

    struct Letter {
        bool sign = false, encrypt = false, hasFile = true;
        std::string to = "bob@x.org", bcc = {};
        bool isAutomatic = false;
    };
    Result<std::string> Write(MessageProtector& protector, const Letter& letter) {
        TMessageMaker maker(ann, {.clock = clock, .openPgp = &protector});
        maker.SetHeader("To", letter.to);
        maker.AllowLocalRecipients(letter.to);
        maker.SetHeader("Bcc", letter.bcc);
        maker.Add(std::make_unique<TMsgMakerTextPart>(kText));
        if (letter.hasFile)
            maker.Add(std::make_unique<TMsgMakerSinglePart>(MakeRef<TAttach>(
                AttachFields{.body = BodyOfBytes(std::string("\0\n\xFF", 3)), .fileName = "é.bin"})));
        maker.options.sign = letter.sign;
        maker.options.encrypt = letter.encrypt;
        if (letter.isAutomatic) maker.options.automatic = MakerOptions::Automatic::Replied;
        const auto file = maker.MakeFile();
        return file ? (*file)->ReadWhole() : file.error();
    }

    Ref<TMsgContent> Load(std::string raw, bool decrypt = true) {
        return TMsgContentLoader({.both = BodyView::Text, .decrypt = decrypt},
                                 {.files = {}, .security = mail.Decoder(), .remote = {}})
            .LoadFromMessage(ParseRFCMessage(std::move(raw)));
    }
    static std::string AllText(const TMsgContent& content) {
        std::string text;
        for (const Ref<TAttach>& part : content.Parts()) text += part->ReadText().ValueOr({});
        return text;
    }
    std::optional<Verdict> VerdictOf(std::string raw) {
        for (const auto& each : SecurityObjectsOf(*Load(std::move(raw))))
            if (const auto judged = AsSecurityObject(each)->Decisive()) return judged->verdict;
        return std::nullopt;
    }
    // Expects an entity to hold what Write has put in.
    void ExpectLetter(const std::string& entity) {
        const Ref<TMsgContent> content = Load(entity);
        ASSERT_EQ(content->Parts().size(), 2u) << entity;
        EXPECT_EQ(*content->GetText(), kText);
        EXPECT_EQ(*ReadBody(*content->Parts()[1]->body), std::string("\0\n\xFF", 3));
    }
    // Ann's forms must load again, and be valid only if they name her as their issuer.
    void ExpectFormsToWork(cardfile::Protection method) {
        cardfile::TCardFile card;
        card.rawHtml = "<form>Café</form>\r\n";
        card.issuer = "Ann <ann@x.org>";
        card.protection = method;
        card.protection.sign = true;
        for (const bool encrypt : {false, true}) {
            card.protection.encrypt = encrypt;
            card.readers = encrypt ? "bob@x.org" : "";
            const auto text =
                card.RenderText(*ann, {.clock = clock, .smime = &mail.Smime(), .openPgp = &mail.PgpMime()});
            ASSERT_TRUE(text) << text.error().text;
            const auto loaded = cardfile::LoadCardFile(*text, mail.Decoder().get(), ann.get());
            ASSERT_TRUE(loaded) << loaded.error().text;
            EXPECT_EQ(loaded->card, card);
            EXPECT_EQ(loaded->signatures.size(), encrypt && method.smime ? 2u : 1u);
            for (const auto& each : loaded->signatures)
                EXPECT_EQ(each->GetSignatureState(), SignatureState::Valid) << each->GetStatusText();
        }
        card.issuer = "boss@x.org";
        std::string forged;
        StringOutput output(forged);
        MessageProtector& engine =
            method.smime ? mail.Smime() : static_cast<MessageProtector&>(mail.PgpMime());
        ASSERT_TRUE(engine.Protect(
            std::make_shared<MemoryFile>(ReplaceAll(card.WritePlainMessage(), "From: boss", "From: ann")),
            *ann, true, false, output));
        EXPECT_NE(cardfile::LoadCardFile(forged, mail.Decoder().get())->signatures.at(0)->GetSignatureState(),
                  SignatureState::Valid);
    }

    SecurePeers peers;
    Settings settings;
    // The peers' certificates start a little later than the test.
    platform::FakeClock clock{platform::SystemClock().Now() + std::chrono::hours(1)};
    addrbook::AddressBooks books{test.files, test.context.dataFolder, clock};
    ScriptedPrompts prompts;
    SecureMail mail{{settings, clock, books, prompts}, store.Accounts()};
};

}
