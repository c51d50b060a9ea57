#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "editor/draft/Assembly.h"
#include "editor/draft/Delay.h"
#include "editor/draft/Preparation.h"
#include "message/charsets/Charset.h"
#include "message/text/Url.h"
#include "support/TestStore.h"

namespace mailer::editor {
namespace {

using namespace std::chrono;
using testing::HasSubstr;

TEST(Delay, GivesTheSendingTime) {
    const local_days first(2024y / March / 1);
    const std::pair<const char*, local_seconds> cases[] = {
        {"2d 3h", first + days(2) + 13h}, {"5-Mar-2024 00:00", first + days(4)},
        {"1M 15x", first + 10h + 1min},   {"31-Feb-2024", first + 10h},
        {"-3d 25:00", first + 10h},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(DelayToDateTime(text, first + 10h), expected) << text;
}

TEST(Cookie, ResolvesEscapesAndFiles) {
    const auto read = [](std::string_view name) { return "text of " + std::string(name); };
    for (const auto& [line, text] :
         {std::pair("##x", "#x"), {"#", "#"}, {"# f", "text of f"}, {R"(a\Nb\\n\)", "a\nb\\n\\"}})
        EXPECT_EQ(ExpandCookie(line, read), text);
}

TEST(SentText, LosesBlanksAtLineEndsButNotTheSignatureSeparator) {
    EXPECT_EQ(WithoutBlanksAtLineEnds("one two \r\n  three  \n  \n-- \nAnn "),
              "one two\r\n  three\n\n-- \nAnn");
}

struct Protector final : MessageProtector {
    Status Protect(std::shared_ptr<const ByteFile>, const TUser&, bool, bool, OutputStream&,
                   std::stop_token) override {
        return {};
    }
};

using Assembly = TestStore;

TEST_F(Assembly, AChangeOfAccountLeavesAReplyItsCharset) {
    ann->Set(AccountProperty::Charset, "koi8-r");
    for (const auto& [action, charset] : {std::pair("reply", "utf-8"), {"forward", "koi8-r"}}) {
        TURLMsgID link;
        link.messageId = "1@x.org";
        link.action = action;
        Draft draft{.account = ann, .options = {.charset = &Utf8Charset()}, .referredLink = link.GetURL()};
        ApplyCharsetDefault(draft);
        EXPECT_EQ(draft.options.charset, FindCharset(charset)) << action;
    }
}

TEST_F(Assembly, EncryptionCoversEverythingOrIsRefused) {
    using namespace RecipientSecurity;
    Protector mime, inlined;
    const struct {
        PgpMime mode;
        bool hasFile;
        std::uint16_t recipient;
        MessageProtector* expected;
        const char* refusal = "";
    } cases[] = {
        {PgpMime::Auto, false, 0, &inlined},
        {PgpMime::Auto, true, 0, &mime},
        {PgpMime::On, false, 0, &mime},
        {PgpMime::Off, true, PgpMimeIfNeeded, &mime},
        {PgpMime::Off, true, 0, nullptr, "only as PGP/MIME"},
        {PgpMime::On, true, NeverPgpMime, nullptr, "bob@x.org"},
        {PgpMime::Auto, false, NeverPgp, nullptr, "bob@x.org"},
    };
    for (const auto& each : cases) {
        Draft draft{.account = ann, .options = {.encrypt = true, .usePgp = true, .pgpMime = each.mode}};
        draft.Set("To", "Bob <bob@x.org>", true);
        if (each.hasFile) draft.Attach({MakeRef<TAttach>(BodyOfBytes("secret"), Origin::ChosenFile)});
        const Result<Protection> chosen =
            ChooseProtection(draft, {{{"text"}}, {}}, {.clock = platform::SystemClock(), .openPgp = &mime},
                             {.getRecipientSecurity = [&](std::string_view) { return each.recipient; },
                              .inlineOpenPgp = &inlined});
        EXPECT_EQ(chosen ? chosen->protector : nullptr, each.expected) << &each - cases;
        EXPECT_THAT(chosen ? "" : chosen.error().text, HasSubstr(each.refusal));
    }
}

}
}
