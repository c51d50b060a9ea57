#include <gtest/gtest.h>

#include <random>

#include "core/LocalTime.h"
#include "msglist/model/ListRows.h"
#include "store/msgbase/MailMessage.h"

namespace mailer::msglist {
namespace {

using namespace std::chrono;
using RowId = ListRows::RowId;

const sys_seconds kNow = FromLocal(sys_days(2026y / February / 10), 12h); // a Tuesday

std::string IdOf(int number) { return "<" + std::to_string(number) + "@x>"; }

struct Facts {
    int parent = 0;
    std::string subject = "s", sender = "a";
    sys_seconds time = kNow;
    bool isRead = false;
};

// Holds the latest message of each number that Entry has made.
class MadeMessages final : public TextSource {
public:
    void ReadAll(std::span<const Ref<const ListEntry>> entries, const Visit& visit,
                 std::stop_token) const override {
        for (std::size_t i = 0; i < entries.size(); ++i) visit(0, i, *messages.at(entries[i]->number));
    }
    std::map<MessageNumber, Ref<TMailMessage>> messages;
};
const auto kMade = std::make_shared<MadeMessages>();

Ref<const ListEntry> Entry(int number, const Facts& facts) {
    const auto time = static_cast<std::uint32_t>(facts.time.time_since_epoch().count());
    const auto made = kMade->messages[number] = MakeRef<TMailMessage>();
    TMailMessage& message = *made;
    message.folder = 1;
    message.record.number = number;
    message.record.received = message.record.date = time;
    message.record.flags = facts.isRead ? MessageFlag::Read : 0;
    message.Set(MessageField::MessageId, IdOf(number));
    if (facts.parent) message.Set(MessageField::InReplyTo, IdOf(facts.parent));
    message.Set(MessageField::RawSubject, facts.subject);
    message.Set(MessageField::RawSenderName, facts.sender);
    return ListEntry::From(message);
}

Entries EntriesOf(const std::vector<Facts>& all) {
    Entries entries;
    for (const Facts& facts : all) entries.push_back(Entry(static_cast<int>(entries.size()) + 1, facts));
    return entries;
}

// Returns the tree as "1(2 3) g(4)", optionally with the unread and total counts of each row.
std::string Describe(const ListRows& rows, bool withCounts = false, RowId parent = ListRows::kRoot) {
    std::string text;
    for (const RowId id : rows[parent].children) {
        const ListRows::Row& row = rows[id];
        text += (text.empty() ? "" : " ") + (row.entry ? std::to_string(row.entry->number) : "g");
        if (withCounts) text += ":" + std::to_string(row.unread) + "/" + std::to_string(row.total);
        if (!row.children.empty()) text += "(" + Describe(rows, withCounts, id) + ")";
    }
    return text;
}

TEST(ListRows, SortsGroupsAndThreads) {
    const Entries entries = EntriesOf({{0, "Report", "Zoe", kNow - 72h},
                                       {0, "Äpfel", "bob", kNow - 48h},
                                       {1, "Re: Report", "Bob", kNow},
                                       {0, "RE: report", "ann", kNow - 1h},
                                       {0, "Birnen", "Zoe", kNow - 24h}});
    using enum Threading;
    using namespace ColumnKind;
    const std::pair<ListShape, const char*> cases[] = {
        {{Flat, {Received}}, "3 4 5 2 1"},
        {{Flat, {-Received}}, "1 2 5 4 3"},
        {{Flat, {Blank, ColumnKind::Subject}}, "2 5 1 3 4"},
        {{.threading = Flat, .sortKeys = {ColumnKind::Subject}, .datesOrderEqualRows = true}, "2 5 1 4 3"},
        {{Flat, {From, -ColumnKind::Subject}}, "4 3 2 1 5"},
        {{.threading = Flat, .sortKeys = {Received}, .groupByDate = true}, "g(3 4) g(5) g(2 1)"},
        {{References, {Received}}, "4 5 2 1(3)"},
        {{.threading = References, .sortKeys = {Received}, .newestOrdersThread = true}, "1(3) 4 5 2"},
        {{ReferencesAndSubject, {Received}}, "5 2 1(3 4)"},
        {{Sender, {From}}, "g(4) g(2 3) g(1 5)"},
        {{.threading = Sender, .sortKeys = {From}, .messagesHeadGroups = true}, "4 3(2) 5(1)"},
    };
    for (auto [shape, expected] : cases) {
        shape.now = kNow;
        shape.texts = kMade;
        EXPECT_EQ(Describe(ListRows(shape, entries)), expected);
    }
}

TEST(ListRows, AnAnswerJoinsTheQuestionOfItsSecond) {
    const ListRows rows({.threading = Threading::ReferencesAndSubject,
                         .sortKeys = {ColumnKind::Received},
                         .now = kNow,
                         .texts = kMade},
                        EntriesOf({{0, "Re: When?"}, {0, "When?"}, {0, "Re: When?"}}));
    EXPECT_EQ(Describe(rows), "2(3 1)");
}

TEST(ListRows, ALongChainAndARingEndAsOneThread) {
    constexpr int kCount = 100'000;
    for (const int firstParent : {0, kCount}) {
        Entries entries;
        for (int number = 1; number <= kCount; ++number)
            entries.push_back(Entry(number, {.parent = number == 1 ? firstParent : number - 1}));
        const ListRows rows(
            {.threading = Threading::References, .sortKeys = {ColumnKind::Received}, .texts = kMade},
            entries);
        ASSERT_EQ(rows[ListRows::kRoot].children.size(), 1u);
        EXPECT_EQ(rows[rows[ListRows::kRoot].children[0]].total, kCount);
    }
}

TEST(ListRows, ChangesInPlaceEqualAFreshArrangement) {
    struct Silent final : ListRows::Watcher {
        void RowPlaced(RowId, RowId) override {}
        void RowRemoved(RowId) override {}
    } watcher;
    std::mt19937 random(7);
    int inPlace = 0;
    for (int variant = 0; variant < kThreadingCount * 8; ++variant) {
        const ListShape shape{.threading = Threading(variant / 8),
                              .sortKeys = {variant & 1 ? ColumnKind::Received : -ColumnKind::Subject},
                              .groupByDate = (variant & 2) != 0,
                              .newestOrdersThread = variant & 4 && UsesReferences(Threading(variant / 8)),
                              .now = kNow,
                              .texts = kMade};
        Entries entries;
        auto rows = std::make_unique<ListRows>(shape, entries);
        for (int number = 1; number <= 120; ++number) {
            bool isDone;
            if (entries.empty() || random() % 3 != 0) {
                entries.push_back(
                    Entry(number, {int(random() % 2 * (random() % 130)),
                                   (random() % 2 ? "Re: " : "") + std::to_string(random() % 6),
                                   std::to_string(random() % 5),
                                   kNow - hours(random() % 2000) - seconds(number), random() % 2 == 0}));
                isDone = rows->Insert(entries.back(), watcher);
            } else {
                const auto gone = entries.begin() + random() % entries.size();
                isDone = rows->Remove(rows->Find((*gone)->Key()), watcher);
                entries.erase(gone);
            }
            auto fresh = std::make_unique<ListRows>(shape, entries);
            if (!isDone) rows = std::move(fresh);
            if (!isDone) continue;
            ASSERT_EQ(Describe(*rows, true), Describe(*fresh, true)) << variant << ", step " << number;
            ++inPlace;
        }
    }
    EXPECT_GT(inPlace, 3000);
}

TEST(DateGroups, FollowTheCalendar) {
    const std::pair<year_month_day, int> cases[] = {{2026y / February / 11, 0}, {2026y / February / 9, 1},
                                                    {2026y / February / 8, 3},  {2026y / January / 19, 5},
                                                    {2026y / January / 18, 7},  {2025y / November / 1, 9},
                                                    {2025y / July / 1, 10},     {2024y / December / 31, 12}};
    for (const auto& [day, group] : cases)
        EXPECT_EQ(DateGroups(kNow).GroupOf(FromLocal(sys_days(day), {})), group);
    EXPECT_EQ(NextMidnight(kNow), FromLocal(sys_days(2026y / February / 11), {}));
}

}
}
