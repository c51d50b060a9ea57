#include "imap/folders/NewMail.h"

#include <gtest/gtest.h>

namespace mailer::imap {
namespace {

TEST(NewMail, MeetsTheRulesOnceAndOldMailNever) {
    using enum NewMailVerdict::Kind;
    using std::chrono::days;
    constexpr std::chrono::sys_seconds now = std::chrono::sys_days(std::chrono::days(20'000));
    constexpr FolderFacts inbox{.hasRules = true, .listedUntil = now, .now = now};
    constexpr FolderFacts plain{.listedUntil = now, .now = now};
    constexpr FolderFacts neverListed{.now = now};
    constexpr FolderFacts allMail{.use = SpecialUse::All, .listedUntil = now, .now = now};
    constexpr FolderFacts sent{.use = SpecialUse::Sent, .listedUntil = now, .now = now};
    constexpr MessageFacts fresh{.received = now, .isUnfiltered = true};
    constexpr auto with = [](MessageFacts facts, bool MessageFacts::* fact) {
        facts.*fact = true;
        return facts;
    };
    constexpr MessageFacts known = with(fresh, &MessageFacts::isKnown);
    const struct {
        const char* what;
        FolderFacts folder;
        MessageFacts message;
        NewMailVerdict expected;
    } cases[] = {
        {"new mail", inbox, fresh, {AwaitsRules, true}},
        {"without a date", inbox, {.isUnfiltered = true}, {AwaitsRules, true}},
        {"a phone has read it", inbox, with(fresh, &MessageFacts::isRead), {AwaitsRules}},
        {"a phone has filed it elsewhere", inbox, with(fresh, &MessageFacts::isDeleted), {Unfiltered}},
        {"a phone has moved it here", inbox, known, {Old}},
        {"\"All Mail\" was listed first", inbox, with(known, &MessageFacts::mayBeNew), {AwaitsRules, true}},
        {"held up for a week", inbox, {.received = now - days(7), .isUnfiltered = true}, {AwaitsRules, true}},
        {"uploaded from another provider", inbox, {.received = now - days(8), .isUnfiltered = true}, {Old}},
        {"the server has filed it", plain, fresh, {Unfiltered, true}},
        {"recent, in a first listing", neverListed, {.received = now}, {Unfiltered, true}},
        {"old, in a first listing", neverListed, {.received = now - days(8)}, {Old, true}},
        {"the Inbox may have it too", allMail, fresh, {Unsettled}},
        {"sent with a phone", sent, fresh, {Old}},
    };
    for (const auto& each : cases)
        EXPECT_EQ(JudgeNewMail(each.message, each.folder), each.expected) << each.what;
}

}
}
