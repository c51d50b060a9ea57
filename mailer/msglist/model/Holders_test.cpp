#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "core/platform/Process.h"
#include "filters/conditions/WebSearch.h"
#include "filters/sources/MsgMsgSource.h"
#include "msglist/model/Holders.h"
#include "msglist/model/ListColumns.h"
#include "msglist/model/ListRows.h"
#include "msglist/model/QuickFilter.h"
#include "msglist/model/ViewModes.h"
#include "store/msgbase/ExpectedBases.h"
#include "support/TestStore.h"
#include "support/WaitUntil.h"

namespace mailer::msglist {
namespace {

using testing::ElementsAre;

struct Lists : TestStore, IMsgListHolderListener {
    void MessagesChanged(TMsgListHolder&, const ListChange&) override {}
    void ListReloaded(TMsgListHolder&) override {}

    MessageNumber Add(TMailFolder& folder, const std::string& header) {
        return *folder.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(header + "\r\n\r\ntext\r\n"));
    }
    [[nodiscard]] testing::AssertionResult Holds(const TMLHolders::Holder& holder, std::size_t count) {
        holder->AddListener(*this);
        return WaitUntil([&] {
            test.mainQueue.Drain();
            return holder->IsFilled() && holder->GetEntries().size() == count;
        });
    }

    TMLHolders holders{store};
};

TEST_F(Lists, LoseNoChangeDuringALoadAndAreKeptForAWhile) {
    TMailFolder& inbox = *Folders().Inbox();
    const Ref<FolderHandle> handle = inbox.Handle();
    ASSERT_TRUE(
        handle->OpenBase()->AddMessages(std::vector(2000, NewMessage::FromBytes("Subject: old\r\n\r\n."))));
    TMLHolders::Holder holder = holders.AcquireFolderHolder(inbox);
    {
        const std::jthread arrivals([&] {
            for (MessageNumber number = 1; number <= 20; ++number) {
                EXPECT_TRUE(handle->OpenBase()->AddMessages(
                    std::vector(2, NewMessage::FromBytes("Subject: new\r\n\r\n."))));
                EXPECT_TRUE(handle->OpenBase()->DeleteMessages(std::array{number}));
            }
        });
        holder->AddListener(*this);
    }
    ASSERT_TRUE(Holds(holder, 2020));
    EXPECT_FALSE(holder->Find(KeyOf(inbox.Number(), 20)));

    const std::weak_ptr<TMsgListHolder> kept = holder;
    std::exchange(holder, nullptr)->RemoveListener(*this);
    EXPECT_TRUE(holders.Sweep());
    EXPECT_EQ(holders.AcquireFolderHolder(inbox), kept.lock());
    test.clock.Advance(TMLHolders::kKeepUnwatched);
    EXPECT_FALSE(holders.Sweep());
    EXPECT_TRUE(kept.expired());
}

TEST_F(Lists, OfALargeFolderBeginWithTheNeighboursOfItsFocusedMessage) {
    struct Listener final : IMsgListHolderListener {
        void MessagesChanged(TMsgListHolder&, const ListChange&) override {}
        void ListReloaded(TMsgListHolder& holder) override {
            states.emplace_back(holder.GetEntries().size(), holder.IsPartial());
            hadFocused &= holder.Find(focused) != nullptr;
        }
        MessageKey focused = 0;
        std::vector<std::pair<std::size_t, bool>> states;
        bool hadFocused = true;
    } listener;
    constexpr std::size_t kCount = 12'000;
    TMailFolder& inbox = *Folders().Inbox();
    ASSERT_TRUE(inbox.Handle()->OpenBase()->AddMessages(
        std::vector(kCount, NewMessage::FromBytes("Subject: s\r\n\r\n."))));
    test.mainQueue.Drain(); // The notice of the new messages would cause another read.
    inbox.Set(FolderProperty::FocusedNumber, 5001);
    listener.focused = KeyOf(inbox.Number(), 5000);
    const TMLHolders::Holder holder = holders.AcquireFolderHolder(inbox);
    holder->AddListener(listener);
    ASSERT_TRUE(WaitUntil([&] { return test.mainQueue.Drain(), holder->IsFilled(); }));
    EXPECT_THAT(listener.states, ElementsAre(std::pair(600u, true), std::pair(kCount, false)));
    EXPECT_TRUE(listener.hadFocused);
    holder->RemoveListener(listener);
}

TEST_F(Lists, ReportAFolderThatCannotBeRead) {
    TMailFolder& folder = Folder("Broken");
    const std::filesystem::path file = folder.Handle()->OpenBase()->DataFile();
    std::filesystem::create_directories(file / "in the way");
    const TMLHolders::Holder holder = holders.AcquireFolderHolder(folder);
    ASSERT_TRUE(Holds(holder, 0));
    EXPECT_TRUE(holder->LoadError());

    std::filesystem::remove_all(file);
    Add(folder, "Subject: back");
    holder->Refresh();
    ASSERT_TRUE(Holds(holder, 1));
    EXPECT_FALSE(holder->LoadError());

    // Its disk is removed while no window shows the list.
    holder->RemoveListener(*this);
    ExpectBase(file, true);
    const std::filesystem::path away = test.folder.Path() / "away";
    std::filesystem::rename(file.parent_path(), away);
    ASSERT_TRUE(Holds(holder, 0));
    EXPECT_TRUE(holder->LoadError());

    // It returns from another computer.
    ASSERT_TRUE(TUnixMsgBase(test.files, away / file.filename())
                    .AddMessages(std::vector{NewMessage::FromBytes("Subject: more\r\n\r\n.")}));
    std::filesystem::rename(away, file.parent_path());
    holder->Refresh();
    ASSERT_TRUE(Holds(holder, 2));
    EXPECT_EQ(folder.GetCounts().total, 2);
}

TEST_F(Lists, OfADirectoryKeepTheirMessagesWhenTheyAreRefreshed) {
    const TestFolder files;
    for (const char* name : {"kept.eml", "gone.EML", "no message.txt"})
        std::ofstream(files / name) << "Subject: " << name << "\r\n\r\n.";
    const auto holder = holders.AcquireHolder(HolderKind::Disk, {.text = files.Path().string()});
    ASSERT_TRUE(Holds(holder, 2));
    const auto keyOf = [&](std::string_view subject) {
        const auto found = std::ranges::find_if(holder->GetEntries(), [&](const Ref<const ListEntry>& entry) {
            const auto message = store.FindHandle(entry->Folder())->OpenBase()->GetMessage(entry->number);
            return message && (*message)->Subject() == subject;
        });
        return found == holder->GetEntries().end() ? MessageKey() : (*found)->Key();
    };
    const MessageKey kept = keyOf("kept.eml");
    std::filesystem::remove(files / "gone.EML");
    for (const char* name : {"new.eml", "other.msg"})
        std::ofstream(files / name) << "Subject: " << name << "\r\n\r\n.";
    std::ofstream(files / "outlook.msg") << "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1 and more";
    holder->Refresh();
    ASSERT_TRUE(Holds(holder, 3));
    ASSERT_TRUE(holder->LoadError());
    EXPECT_THAT(holder->LoadError()->text, testing::HasSubstr("outlook.msg"));
    EXPECT_EQ(keyOf("kept.eml"), kept);
    EXPECT_EQ(keyOf("gone.EML"), MessageKey());
}

TEST_F(Lists, OfSeveralFoldersFollowTheirSources) {
    TMailFolder &inbox = *Folders().Inbox(), &other = Folder("Other"), &trash = *Folders().Trash();
    inbox.Set(FolderProperty::ShowInTicker, true);
    other.Set(FolderProperty::ShowInTicker, false);
    trash.Set(FolderProperty::ShowInTicker, false);
    const MessageNumber first = Add(inbox, "From: A|B?@x.org");
    Add(inbox, "From: b@x.org");
    Add(other, "To: c@x.org, a|b?@X.org");
    Add(trash, "From: A|B?@x.org");
    const auto both = holders.AcquireHolder(HolderKind::Union, {.folders = {inbox.Number(), other.Number()}});
    const auto history = holders.AcquireHolder(HolderKind::AddressHistory, {.text = "a|b?@x.org"});
    const auto ticker = holders.AcquireHolder(HolderKind::Ticker, {});
    EXPECT_EQ(ticker, holders.AcquireHolder(HolderKind::Ticker, {}));
    ASSERT_TRUE(Holds(both, 3));
    ASSERT_TRUE(Holds(history, 2));
    ASSERT_TRUE(Holds(ticker, 2));

    ASSERT_TRUE(inbox.Handle()->OpenBase()->Change(std::array{first}, {.setFlags = MessageFlag::Read}));
    ASSERT_TRUE(Holds(ticker, 1));
    ASSERT_TRUE(inbox.Handle()->OpenBase()->DeleteMessages(std::array{first}));
    EXPECT_TRUE(Holds(both, 2));
    EXPECT_TRUE(Holds(history, 1));
}

TEST_F(Lists, ThreadLikeAnIndependentScript) {
    constexpr char kScript[] = R"py(
import email, sys
messages = [email.message_from_string(text) for text in sys.stdin.read().split('\f')[:-1]]
numbers = {m['Message-ID']: n for n, m in enumerate(messages, 1)}
for m in messages:
    ids = m.get('In-Reply-To', '').split() + m.get('References', '').split()[::-1]
    print(next((numbers[i] for i in ids if i in numbers), 0))
)py";
    constexpr int kCount = 1000;
    std::mt19937 random(3);
    std::vector<std::string> texts;
    for (int id = 1; id < kCount * 3 / 2; ++id) {
        const auto earlier = [&] { return " <" + std::to_string(random() % id) + "@x>"; };
        std::string text = "Message-ID: <" + std::to_string(id) + "@x>\r\n";
        if (random() % 2) text += "In-Reply-To:" + earlier() + "\r\n";
        if (random() % 2) text += "References:" + earlier() + "\r\n" + earlier() + earlier() + "\r\n";
        texts.push_back(text + "\r\ntext\r\n");
    }
    std::ranges::shuffle(texts, random);
    texts.resize(kCount); // Some parents are missing, and some arrive after their replies.
    std::vector<NewMessage> messages;
    std::string input, parents;
    for (const std::string& text : texts) {
        messages.push_back(NewMessage::FromBytes(text));
        input += text + '\f';
    }
    ASSERT_TRUE(Folders().Inbox()->Handle()->OpenBase()->AddMessages(messages));
    const TMLHolders::Holder holder = holders.AcquireFolderHolder(*Folders().Inbox());
    ASSERT_TRUE(Holds(holder, kCount));
    const ListRows rows({.threading = Threading::References, .texts = std::make_shared<FolderTexts>(store)},
                        holder->GetEntries());
    for (const auto& entry : holder->GetEntries()) {
        const auto& parent = rows[rows[rows.Find(entry->Key())].parent].entry;
        parents += std::to_string(parent ? parent->number : 0) + "\n";
    }
    const auto python = platform::RunProcess("/usr/bin/env", {"python3", "-c", kScript}, {.input = input});
    ASSERT_TRUE(python);
    if (python->exitCode == 127) GTEST_SKIP() << "no Python here";
    EXPECT_EQ(parents, python->output);
}

TEST_F(Lists, AreNarrowedByQuickFilters) {
    TMailFolder& inbox = *Folders().Inbox();
    Add(inbox, "From: Nightly Report <n@x.org>\r\nSubject: Re: Größe");
    Add(inbox, "From: Nightly <m@x.org>\r\nSubject: REPORTING");
    const MessageNumber flagged =
        Add(inbox, "From: nightly report <o@x.org>\r\nSubject: =?utf-8?q?gr=C3=B6=C3=9Fe?=");
    ASSERT_TRUE(inbox.Handle()->OpenBase()->Change(std::array{flagged}, {.setFlags = MessageFlag::Flagged}));
    const TMLHolders::Holder holder = holders.AcquireFolderHolder(inbox);
    ASSERT_TRUE(Holds(holder, 3));
    const Ref<TMailMessage> sample = *inbox.Handle()->OpenBase()->GetMessage(1);
    const auto select = [&](const TXTMLFilter& filter) {
        FilterChain chain;
        chain.Insert(filter);
        std::string numbers;
        for (const auto& entry : chain.Select(holder->GetEntries(), store, {}))
            numbers += std::to_string(entry->number);
        return numbers;
    };
    const std::pair<TXTMLFilter, const char*> cases[] = {
        {TXTMLFilter::OfSubText("report", TXTMLFilter::InAll, FilterMode::Tab), "123"},
        {TXTMLFilter::OfSubText("report", TXTMLFilter::InSubject, FilterMode::Tab), "2"},
        {TXTMLFilter::OfSubText("größe REPORT", TXTMLFilter::InAll, FilterMode::Tab), "13"},
        {TXTMLFilter::OfSubText("-größe \"nightly", TXTMLFilter::InAll, FilterMode::Tab), "2"},
        {*TXTMLFilter::FromMessage(ColumnKind::From, *sample), "13"},
        {*TXTMLFilter::FromMessage(ColumnKind::Subject, *sample), "13"},
        {*TXTMLFilter::FromMessage(ColumnKind::Size, *sample), "123"},
        {TXTMLFilter::OfGroup(1), "123"},
        {TXTMLFilter::OfGroup(4), "12"},
        {ParseQuickFilterText("\1U\1F\1", FilterMode::Tab).at(0), "3"},
    };
    for (const auto& [filter, expected] : cases) {
        EXPECT_EQ(select(filter), expected) << filter.GetText();
        FilterChain chain;
        chain.Insert(filter);
        EXPECT_EQ(select(TXTMLFilter::OfCondition(chain.ToCondition().GetText(), FilterMode::Tab)), expected)
            << "as a condition: " << filter.GetText();
    }
    EXPECT_EQ(cases[7].first.GetText(), "0003bd63:1");
    EXPECT_EQ(cases[9].first.GetText(), "00000040-00000002");

    // The sender is in the address book, which cannot be read or is missing.
    FilterChain chain;
    chain.Insert(TXTMLFilter::OfCondition("{0\r\n0`11`0`3\r\n}", FilterMode::Tab));
    filters::SourceContext context;
    for (const ErrorKind kind : {ErrorKind::NoAccess, ErrorKind::NotFound}) {
        context.findContact = [kind](auto, auto, auto) { return Error(kind, "no book"); };
        Unanswered unanswered;
        EXPECT_TRUE(chain.Select(holder->GetEntries(), store, context, {}, &unanswered).empty());
        EXPECT_TRUE(unanswered.why && unanswered.why->text == "no book");
    }
}

TEST_F(Lists, AreSearchedForTypographicTextsAsTheyAreTyped) {
    const std::pair<std::string, std::string> cases[] = {
        {"Facture d’électricité", "d'électricité"},
        {"Total 1\u202F234,56 €", "1 234,56"},
        {"Rocket A\u2011123", "a-123"},
        {"Versicherungs\u00ADschein", "versicherungsschein"},
        {"Rock 'n' Roll", "‘n’"},
        {"Re\u00A0: Devis", "devis"},
        {"", "\u00AD"}, // finds nothing
    };
    TMailFolder& inbox = *Folders().Inbox();
    for (const auto& [written, typed] : cases) Add(inbox, "Subject: " + written);
    const TMLHolders::Holder holder = holders.AcquireFolderHolder(inbox);
    ASSERT_TRUE(Holds(holder, std::size(cases)));
    const filters::SourceContext context;
    filters::TMsgMsgSource source(context);
    const auto select = [&](const TXTMLFilter& filter) {
        FilterChain chain;
        chain.Insert(filter);
        std::vector<MessageNumber> numbers;
        for (const auto& entry : chain.Select(holder->GetEntries(), store, context))
            numbers.push_back(entry->number);
        return numbers;
    };
    MessageNumber number = 0;
    for (const auto& [written, typed] : cases) {
        const Ref<TMailMessage> message = *inbox.Handle()->OpenBase()->GetMessage(++number);
        const std::vector expected(written.empty() ? 0 : 1, number);
        EXPECT_EQ(select(TXTMLFilter::OfSubText('"' + typed, TXTMLFilter::InAll, FilterMode::Tab)), expected);
        EXPECT_EQ(select(TXTMLFilter::OfSubText(typed, TXTMLFilter::InSubject, FilterMode::Tab)), expected);
        EXPECT_THAT(select(*TXTMLFilter::FromMessage(ColumnKind::Subject, *message)), ElementsAre(number));
        source.SetMessage(inbox.Handle(), message);
        for (const bool wholeWords : {false, true})
            EXPECT_EQ(filters::TAdvSearchParam("30:" + typed, wholeWords, true).Matches(source),
                      !written.empty())
                << typed << wholeWords;
    }
}

TEST(ViewRecords, KeepTheFifteenMostImportantColumns) {
    ViewLevel level{.columns = {}, .sortKeys = {-ColumnKind::Size}};
    for (int kind = ColumnKind::Tags; kind > 0; --kind) level.columns.push_back({kind, 10 + kind});
    TDataContainer mode;
    mode.Set(TViewMode::kThreading, int(Threading::Sender));
    SetLevel(mode, Threading::Sender, level);
    std::string record = ViewModeToRecord(mode);
    ASSERT_EQ(record.size(), kViewRecordSize);
    EXPECT_EQ(ViewRecordToLegacy(record).size(), 521u);

    const ViewLevel read = GetLevel(ViewModeFromRecord(record), Threading::Sender);
    EXPECT_EQ(read.columns.size(), 15u);
    EXPECT_THAT(read.columns, testing::Contains(ViewColumn{ColumnKind::Subject, 14}));
    EXPECT_THAT(read.sortKeys, ElementsAre(-ColumnKind::Size));
    record[1 + 116] = 16; // the first level's number of columns
    EXPECT_EQ(GetLevel(ViewModeFromRecord(record), Threading::Sender), DefaultLevel(Threading::Sender));
}

}
}
