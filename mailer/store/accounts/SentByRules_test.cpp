#include "store/accounts/SentByRules.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "store/accounts/Account.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"
#include "support/TestContext.h"

namespace mailer {
namespace {

using Kind = SentByRules::Kind;
using enum SentByRules::Decision;
using Decisions = std::vector<SentByRules::Decision>;

struct SentByRulesTest : testing::Test {
    TestContext test;
    Ref<TUser> account = MakeRef<TUser>(test.context, TUser::Role::Account, test.folder / "x");

    Decisions Note(const char* message, Kind kind, std::vector<std::string> addresses,
                   bool isRequested = false) {
        return SentByRules(*account, message).Note(kind, addresses, isRequested).ValueOr({});
    }
    void Wait(int days) { test.clock.Advance(std::chrono::days(days)); }
    std::int64_t Today() const {
        return std::chrono::floor<std::chrono::days>(test.clock.NowSeconds()).time_since_epoch().count();
    }
};

TEST_F(SentByRulesTest, AnEarlierRunCountsForAYearByMessageKindAndAddress) {
    ASSERT_TRUE(platform::MakeFolders(test.folder / "x"));
    ASSERT_TRUE(account->Retrieved().Add({LineOf({.day = Today(), .uidl = "uidl-of-a-server"})}));
    SentByRules run(*account, "1");
    for (int rules = 0; rules < 2; ++rules)
        EXPECT_EQ(run.Note(Kind::Forward, {"Bob@x.org", "carl@x.org"}, false).ValueOr({}),
                  (Decisions{Send, Send}));
    EXPECT_EQ(Note("1", Kind::Forward, {"dora@x.org", "bob@X.ORG"}), (Decisions{Send, SentBefore}));
    EXPECT_EQ(Note("1", Kind::Redirection, {"bob@x.org"}), Decisions{Send});
    EXPECT_EQ(Note("2", Kind::Forward, {"bob@x.org"}), Decisions{Send});
    EXPECT_EQ(Note("1", Kind::Forward, {"bob@x.org"}, true), Decisions{Send});

    // What could not be stored is sent with the next attempt.
    SentByRules failed(*account, "3");
    ASSERT_TRUE(failed.Note(Kind::Forward, {"bob@x.org"}, false));
    ASSERT_TRUE(failed.TakeBack());
    EXPECT_EQ(Note("3", Kind::Forward, {"bob@x.org"}), Decisions{Send});

    Wait(364);
    const std::vector<std::string> lines = account->Retrieved().All();
    EXPECT_EQ(std::ranges::count_if(lines, [&](auto& line) { return IsNoteOfSentMail(line, Today()); }),
              std::ssize(lines) - 1);
    EXPECT_EQ(Note("1", Kind::Forward, {"bob@x.org"}), Decisions{SentBefore});
    Wait(2);
    EXPECT_TRUE(std::ranges::none_of(lines, [&](auto& line) { return IsNoteOfSentMail(line, Today()); }));
    EXPECT_EQ(Note("1", Kind::Forward, {"bob@x.org"}), Decisions{Send});
    EXPECT_EQ(account->Retrieved().All().size(), 2u); // The old notes have gone, but not the mail.
}

TEST_F(SentByRulesTest, AnAddressGetsTenAnswersADay) {
    ASSERT_TRUE(platform::MakeFolders(test.folder / "x"));
    for (int message = 0; message < 5; ++message) {
        SentByRules run(*account, std::to_string(message));
        for (int rules = 0; rules < 2; ++rules)
            EXPECT_EQ(run.Note(Kind::Answer, {"bob@x.org"}, false).ValueOr({}), Decisions{Send});
    }
    EXPECT_EQ(Note("5", Kind::Answer, {"BOB@x.org", "carl@x.org"}), (Decisions{TooManyAnswers, Send}));
    EXPECT_EQ(Note("5", Kind::Answer, {"bob@x.org"}, true), Decisions{Send});
    EXPECT_EQ(Note("5", Kind::Forward, {"bob@x.org"}), Decisions{Send});
    Wait(1);
    EXPECT_EQ(Note("6", Kind::Answer, {"bob@x.org"}), Decisions{Send});
}

TEST_F(SentByRulesTest, AShortIdMarksARepeatedMessageOnlyWhileSomeAreExpected) {
    ASSERT_TRUE(platform::MakeFolders(test.folder / "x"));
    const std::string longId = "0123456789abcdef";
    ASSERT_TRUE(account->Retrieved().Add(
        {NoteOfRepeatedMail("7", Today() - 1), NoteOfRepeatedMail(longId, Today() - 1)}));
    for (const bool isExpected : {true, false}) {
        account->Set(AccountProperty::ExpectsRepeatedMail, isExpected);
        EXPECT_EQ(IsRepeatedMail(*account, "7", {}), isExpected);
        EXPECT_TRUE(IsRepeatedMail(*account, longId, {}));
        EXPECT_FALSE(IsRepeatedMail(*account, "8", {}));
    }
    account->Set(AccountProperty::ExpectsRepeatedMail, true);
    Wait(2);
    const std::chrono::sys_seconds now = account->Context().clock.NowSeconds();
    EXPECT_TRUE(IsRepeatedMail(*account, "7", now - std::chrono::days(3)));
    EXPECT_FALSE(IsRepeatedMail(*account, "7", now)); // The server has given the id to new mail.
    EXPECT_TRUE(IsRepeatedMail(*account, longId, now));
}

// Notes also come from archives and partners.
TEST_F(SentByRulesTest, OtherLinesAreNoNotes) {
    const std::string digests(40, 'a');
    EXPECT_TRUE(IsNoteOfSentMail(LineOf({.day = 100, .uidl = "  f" + digests}), 100));
    EXPECT_TRUE(IsNoteOfSentMail(LineOf({.day = 100, .uidl = "  f" + digests + "++"}), 100));
    for (const std::string& id : {digests, " " + digests + "aaa", "  y" + digests, "  f" + digests + "b",
                                  "  f" + digests.substr(1), "  f" + digests.substr(1) + "x"})
        EXPECT_FALSE(IsNoteOfSentMail(LineOf({.day = 100, .uidl = id}), 100)) << id;
    EXPECT_FALSE(IsNoteOfSentMail(LineOf({.day = 1000, .uidl = "  f" + digests}), 100));
    EXPECT_FALSE(IsNoteOfSentMail("", 100));
}

}
}
