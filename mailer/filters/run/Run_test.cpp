#include <gmock/gmock.h>
#include <sys/stat.h>

#include <csignal>
#include <fstream>

#include "core/Log.h"
#include "filters/conditions/Escapes.h"
#include "filters/run/WaitingJob.h"
#include "filters/sources/MsgMsgSource.h"
#include "message/content/MsgContent.h"
#include "message/maker/HeaderMaker.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/SentByRules.h"
#include "store/accounts/ServerLists.h"
#include "store/actions/StandardActions.h"
#include "store/folders/FolderIdList.h"
#include "support/CrashFiles.h"
#include "support/TestOffice.h"
#include "support/TestRules.h"
#include "support/WaitUntil.h"

namespace mailer::filters {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Subjects = std::multiset<std::string>;

// `lines` are the actions and flags, separated by "|". A value with special characters is written <<like
// this>>.
std::string Rule(const std::string& name, const std::string& condition, std::string lines = {}) {
    for (std::size_t open; (open = lines.find("<<")) != lines.npos;) {
        const std::size_t size = lines.find(">>", open) - open;
        lines.replace(open, size + 2, ReplaceAll(EscapeValue(lines.substr(open + 2, size - 2)), "|", "\\7C"));
    }
    return "beginFilter\nName: " + name + "\nFilter: " + EscapeValue(condition) + "\nIsActive\n" +
           ReplaceAll(lines, "|", "\n") + "\nendFilter\n";
}

std::string Mail(const std::string& subject, const std::string& rest = "\r\nHello\r\n") {
    return "From: Bob <bob@x.org>\r\nTo: ann@x.org\r\nSubject: " + subject + "\r\n" + rest;
}

std::string ReadFile(const fs::path& file) { return PlainFiles().Read(file).ValueOr("missing"); }

std::vector<Ref<TMailMessage>> MessagesIn(TMailFolder* folder) {
    std::vector<Ref<TMailMessage>> messages;
    if (!folder) return messages;
    EXPECT_TRUE(folder->Handle()->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        messages.push_back(row.Message());
        return true;
    }));
    return messages;
}

struct Rules : testing::Test {
    TestContext test;
    Office office{test};
    TUser& ann = *office.account;
    FolderTree& tree = office.store.Folders(ann);
    TestRules rules{office.store, ann};

    std::mutex logMutex;
    std::string log;
    EventWatcher watcher = WatchEvents({}, [this](const TLogEvent& event) {
        const std::lock_guard lock(logMutex);
        log += event.text + "\n";
    });

    Rules() {
        ann.Set(AccountProperty::FromAddress, "ann@x.org");
        office.context.rules = &rules.runner;
        TakeNotices();
    }
    ~Rules() override { rules.runner.StopThreads(); } // Its threads write to the log.

    void Use(const std::string& text, RuleSetKind kind = RuleSetKind::Incoming, TUser* owner = nullptr) {
        ASSERT_TRUE(rules.offices.SetFilterList(owner ? *owner : ann, kind, rules.Parse(text)));
    }
    TMailFolder& Folder(std::string_view path) { return **office.store.MakeFolder(path, ann); }
    Subjects In(std::string_view path) {
        TMailFolder* folder = tree.FindByPath(path);
        return folder ? office.Subjects(folder) : Subjects{};
    }
    std::string Bytes(const Ref<TMailMessage>& message) {
        return *office.store.FindHandle(message->folder)
                    ->OpenBase()
                    ->FindBody(message->record.number)
                    ->Bytes();
    }
    std::string Log() {
        const std::lock_guard lock(logMutex);
        return log;
    }
    std::string Path(std::string_view name) const { return (test.folder / name).string(); }
    // The test's thread serves the main queue, so a run on it looks folders up directly.
    std::vector<std::string> Refilter(TMailFolder& folder, const RuleRunner::Request& request) {
        NewMessage read = NewMessage::FromBytes(Mail("x"));
        read.flags |= MessageFlag::Read;
        const auto number = folder.Handle()->OpenBase()->AddMessage(read);
        ArrivedMessage message{folder.Handle(), *number};
        rules.runner.FilterMessages({&message, 1}, request, {});
        return message.log;
    }
};

TEST_F(Rules, WalkSharedRulesThenTheTree) {
    Use(Rule("shared", "", "UID: s|IsContinue") + Rule("notTaken", ""), RuleSetKind::Incoming,
        &office.store.Root());
    rules.offices.TakeOverRule(ann, "s");
    Use(Rule("miss", "0`2`0`other") + ">" + Rule("orphan", "") + Rule("stray", "{0\n}\n0`2`0`x", "Delete") +
        Rule("unread", "0`22`", "Delete") + Rule("parent", "", "UID: p|IsContinue") + ">" +
        Rule("first", "", "IsContinue") + ">>" + Rule("deep", "") + ">" + Rule("second", "0`21`") + ">" +
        Rule("third", "") + Rule("last", "0`21`") + Rule("never", ""));
    const ArrivedMessage outcome = rules.Receive({Mail("a")}).at(0);
    EXPECT_THAT(outcome.log, ElementsAre("shared", "parent", "first", "deep", "second", "last"));
    EXPECT_THAT(outcome.report, HasSubstr("(processed by \"shared\", \"parent\""));
    EXPECT_EQ(rules.offices.FindRuleByUid(ann, "p")->counters->subRulesMatched, 2);
    EXPECT_FALSE(MessagesIn(tree.Inbox()).at(0)->record.Is(MessageFlag::AwaitsRules));

    Use("", RuleSetKind::Incoming, &office.store.Root());
    EXPECT_FALSE(SortingOffices::IsRuleTakenOver(ann, "s"));
    SortingOffices(office.store).FindRuleByUid(ann, "");
    EXPECT_THAT(TakeNotices(),
                ElementsAre(HasSubstr("\"stray\" does not run"), HasSubstr("\"unread\" does not run")));
}

// "New filter" stores such a rule at once.
TEST_F(Rules, ThatWereLeftEmptyKeepNoOthersFromRunning) {
    TMsgFilterList list = rules.Parse(Rule("empty", "0") + Rule("parent", "0", "IsContinue") + ">" +
                                      Rule("empty", "0") + ">" + Rule("flags", "0", "Flag") + ">" +
                                      Rule("never", "0") + Rule("here", "0") + Rule("never", "0"));
    // This one leaves the mail of a folder alone.
    auto restricted = std::make_shared<TMessageFilter>(*list.GetEntries()[5].rule);
    TFolderIDList ids;
    ids.Add(*tree.Inbox());
    restricted->folders = ids.GetText(office.store);
    restricted->folderFlags = TMessageFilter::OnlyListedFolders;
    list.SetRule(5, restricted);
    ASSERT_TRUE(rules.offices.SetFilterList(ann, RuleSetKind::Incoming, list));
    EXPECT_THAT(rules.Receive({Mail("a")}).at(0).log,
                ElementsAre("empty", "parent", "empty", "flags", "here"));
}

TEST_F(Rules, FollowModesAndFolderRestrictions) {
    TMsgFilterList list =
        rules.Parse(Rule("auto", "", "IsContinue|Flag") + Rule("manual", "", "IsManual|IsContinue") +
                    Rule("key", "0`2`0`no", "UID: k|IsHotkey|IsHotkeyOnly") + Rule("below", ""));
    auto restricted = std::make_shared<TMessageFilter>(*list.GetEntries()[3].rule);
    TFolderIDList ids;
    ids.Add(Folder("Work"));
    restricted->folders = ids.GetText(office.store);
    restricted->folderFlags = TMessageFilter::OnlyListedFolders | TMessageFilter::WithSubfolders;
    list.SetRule(3, restricted);
    ASSERT_TRUE(rules.offices.SetFilterList(ann, RuleSetKind::Read, list));

    const std::vector kinds{RuleSetKind::Read};
    EXPECT_THAT(Refilter(Folder("Work\\Sub"), {kinds}), ElementsAre("auto", "below"));
    EXPECT_THAT(Refilter(*tree.Inbox(), {kinds, RunMode::Manual}), ElementsAre("auto", "manual"));
    EXPECT_THAT(Refilter(*tree.Inbox(), {kinds, RunMode::Manual | RunMode::OnlyManual}),
                ElementsAre("manual"));
    EXPECT_THAT(Refilter(*tree.Inbox(), {{}, RunMode::Hotkey, "k"}), ElementsAre("key"));
    EXPECT_THAT(Refilter(Folder("Test"), {kinds, RunMode::TestOnly}),
                ElementsAre("Processed by: auto. Actions performed: Mark the message as flagged"));
    EXPECT_FALSE(MessagesIn(&Folder("Test")).at(0)->record.Is(MessageFlag::Flagged));
}

TEST_F(Rules, MeetNewMailInASpecialFolderOnlyIfTheyNameIt) {
    struct JunkFolder final : TMailFolder {
        JunkFolder() : TMailFolder(77) {}
        SpecialUse GetSpecialUse() const override { return SpecialUse::Junk; }
    };
    office.store.Creator().RegisterFolderClass(77, [] { return std::make_unique<JunkFolder>(); });
    TMailFolder& junk = **tree.Add(Folder("Work"), "Spam", 77);
    TMsgFilterList list = rules.Parse(Rule("any", "", "IsContinue") + Rule("above", "", "IsContinue") +
                                      Rule("named", "", "IsContinue"));
    for (const std::size_t index : {1, 2}) {
        auto restricted = std::make_shared<TMessageFilter>(*list.GetEntries()[index].rule);
        TFolderIDList ids;
        ids.Add(index == 1 ? Folder("Work") : junk);
        restricted->folders = ids.GetText(office.store);
        restricted->folderFlags = TMessageFilter::OnlyListedFolders | TMessageFilter::WithSubfolders;
        list.SetRule(index, restricted);
    }
    ASSERT_TRUE(rules.offices.SetFilterList(ann, RuleSetKind::Incoming, list));
    const std::vector kinds{RuleSetKind::Incoming};
    EXPECT_THAT(Refilter(junk, {kinds}), ElementsAre("named"));
    EXPECT_THAT(Refilter(Folder("Work"), {kinds}), ElementsAre("any", "above"));
    EXPECT_THAT(Refilter(junk, {kinds, RunMode::Manual}), ElementsAre("any", "above", "named"))
        << "the user wants it";
}

TEST_F(Rules, MatchWhatVirtualFoldersMatch) {
    const std::pair<const char*, bool> kCases[] = {
        {"0`0`6`bob@x", true},    {"0`0`8`x.org", true}, {"0`0`0`bounce@", true},  {"0`1`4`ann@x.org", true},
        {"0`4`0`shipped", true},  {"0`4`0`html", false}, {"0`4`1`shipped", false}, {"0`4`6`see our", true},
        {"0`6`0`<html>", true},   {"0`9`0`*.txt", true}, {"0`9`0`*.pdf", false},   {"0`16`0`2", true},
        {"0`7`To`8`x.org", true},
    };
    std::string text;
    for (const auto& [line, expected] : kCases) text += Rule(line, line, "IsContinue");
    Use(text);
    const ArrivedMessage outcome =
        rules
            .Receive({"Return-Path: <bounce@y.org>\r\n" +
                      Mail("a",
                           "Content-Type: multipart/mixed; boundary=m\r\n\r\n"
                           "--m\r\nContent-Type: multipart/alternative; boundary=b\r\n\r\n"
                           "--b\r\n\r\nSee our page\r\n"
                           "--b\r\nContent-Type: text/html\r\n\r\n<html>It has shipped</html>\r\n"
                           "--b--\r\n--m\r\nContent-Disposition: attachment; filename=a.txt\r\n\r\n"
                           "attached\r\n--m--\r\n")})
            .at(0);
    TMsgMsgSource source(rules.services.conditions);
    source.SetMessage(outcome.folder, MessagesIn(tree.Inbox()).at(0));
    for (const auto& [line, expected] : kCases) {
        EXPECT_EQ(std::ranges::count(outcome.log, line) > 0, expected) << line;
        EXPECT_EQ(TMsgComplexFilter::Parse(line).Match(source), expected) << line;
    }
}

TEST_F(Rules, ChangeCopyAndMoveInOrder) {
    Use(Rule("1", "",
             "ToggleFlagged|CopyMessage AutoFolder MarkRead folder Copies|MoveMessage AutoFolder folder A|"
             "SetColour 5|Priority High|AddTags tags x;y|ClearTags tags x|SetMemo Text <<for "
             "%FILTERNAME>>|IsContinue") +
        Rule("2", "0`16`0`1\n0`31`0`y\n0`8`4`for 1", "MoveMessage AutoFolder folder <<B\\%OSUBJ>>"));
    const ArrivedMessage outcome = rules.Receive({Mail("s\\t")}).at(0);
    ASSERT_TRUE(outcome.movedTo);
    EXPECT_THAT(In("Inbox"), IsEmpty());
    const Ref<TMailMessage> moved = MessagesIn(tree.FindByPath("B\\s_t")).at(0),
                            copy = MessagesIn(&Folder("Copies")).at(0);
    EXPECT_TRUE(moved->record.Is(MessageFlag::Flagged) && moved->record.Unread());
    EXPECT_EQ(std::tuple(moved->record.colour, moved->record.priority, moved->Get(MessageField::Tags),
                         moved->Memo()),
              std::tuple(5, 1, "y", "for 1"));
    EXPECT_TRUE(copy->record.Is(MessageFlag::Flagged) && !copy->record.Unread() && copy->record.colour == 0);
}

TEST_F(Rules, DeleteOnlyWhatIsSafe) {
    const std::tuple<std::string, int, int> kCases[] = {
        // The actions, and how many messages are in the Inbox and in "Kept" afterwards.
        {"Delete|MoveMessage folder Kept", 0, 0},
        {"CopyMessage folder Kept|Delete", 0, 1},
        {"CopyMessage folder Missing|Delete", 1, 0},
        {"CopyMessage folder Outbox|Delete", 1, 0},
        {"Park|Delete", 1, 0},
        {"Park|MoveMessage folder Kept", 1, 1},
        {"MoveMessage folder Kept|Park", 0, 1},
        {"MoveMessage folder Inbox", 1, 0},
        {"Print|Delete", 1, 0},
        {"ExportMessage FmtRFC822 filename /dev/null/x|Delete", 1, 0},
        {"ExportMessage FmtRFC1866 filename " + Path("t.csv") + "|Delete", 1, 0}, // has no fields
        {"CreateFormatted DelSource template text folder Kept", 0, 1},
        {"MoveMessage folder %OSUBJ", 1, 0},
        {"RunExternal Wait ImportResult CmdLine true folder Kept|Delete", 1, 0},
        {"RunExternal Wait CmdLine <<env /bin/sh -ec 'echo %OSUBJ'>>|Delete", 1, 0},
        {"RunExternal Wait CmdLine <<perl -e 'exit length q(%OSUBJ)'>>|Delete", 1, 0},
        {"RunExternal Wait CmdLine <<sh -c 'test -s %1' %OSUBJ>>|Delete", 0, 0},
        {"RunExternal CmdLine <</missing/program %1>>|Delete", 1, 0},
        {"RunExternal CmdLine <<true %1>>|Delete", 0, 0},
        {"MoveMessage folder Trash", 0, 0},
        {"CopyMessage folder Missing|MoveMessage MarkRead folder Trash", 1, 0},
        {"MoveMessage folder Trash|CopyMessage folder Missing", 1, 0},
    };
    rules.actions.SetCopyToOutboxProhibited(true);
    Folder("Kept");
    for (const auto& [actions, inInbox, inKept] : kCases) {
        const std::size_t inbox = In("Inbox").size(), kept = In("Kept").size();
        Use(Rule("r", "", actions));
        const ArrivedMessage outcome = rules.Receive({Mail("Outbox")}).at(0);
        EXPECT_EQ(In("Inbox").size() - inbox, inInbox) << actions;
        EXPECT_EQ(In("Kept").size() - kept, inKept) << actions;
        EXPECT_EQ(outcome.deleted || outcome.movedTo, inInbox == 0) << actions;
    }
    EXPECT_THAT(Log(), HasSubstr("Print the message - This action is not available"));
}

// Their conditions see the notice, which comes from the account itself.
TEST_F(Rules, DeleteNoLargeMessageThatWasNeverFetched) {
    ann.Set(AccountProperty::DeleteTrashFromServer, true);
    Folder("Kept");
    for (const char* actions :
         {"Delete", "MoveMessage folder Trash", "DeleteFromServer", "CopyMessage folder Kept|Delete",
          "CopyMessage folder Kept|MoveMessage folder Trash",
          "CreateFormatted DelSource template text folder Kept"}) {
        Use(Rule("r", "0`0`0`ann@x.org", actions));
        NewMessage notice = NewMessage::FromBytes("From: Velora <ann@x.org>\r\n\r\nx\r\n");
        notice.serverId = "2026060112-a" + std::string(kNoticeSuffix);
        const Ref<FolderHandle> inbox = tree.Inbox()->Handle();
        ArrivedMessage message{inbox, *inbox->OpenBase()->AddMessage(notice)};
        rules.runner.FilterMessages({&message, 1}, {{RuleSetKind::Incoming}}, {});
        EXPECT_EQ(message.log.size(), 1u);
        EXPECT_FALSE(message.deleted || message.movedTo) << actions;
        EXPECT_THAT(ann.DeleteFromServer().All(), IsEmpty()) << actions;
    }
}

// For example, the rest of a large message from somebody whose mail the rules delete.
TEST_F(Rules, DoNotDeleteWhatTheUserHasJustAskedFor) {
    Folder("Kept");
    for (const auto& [actions, stays] : {std::pair("Delete", true),
                                         {"MoveMessage folder Trash", true},
                                         {"MoveMessage folder Kept", false},
                                         {"CopyMessage folder Kept|Delete", false}}) {
        Use(Rule("r", "", actions));
        const Ref<FolderHandle> inbox = tree.Inbox()->Handle();
        ArrivedMessage message{.folder = inbox,
                               .number = *inbox->OpenBase()->AddMessage(NewMessage::FromBytes(Mail("a"))),
                               .isRequested = true};
        rules.runner.FilterMessages({&message, 1}, {{RuleSetKind::Incoming}}, {});
        EXPECT_EQ(message.deleted || message.movedTo, !stays) << actions;
    }
}

TEST_F(Rules, DoNotTakeAnUnfetchedTextForAnEmptyOne) {
    for (const char* condition : {"0`4`1`Hello", "0`6`1`Hello", "0`9`1`*"}) {
        Use(Rule("r", condition, "Delete"));
        const Ref<FolderHandle> inbox = tree.Inbox()->Handle();
        NewMessage header = NewMessage::FromBytes(Mail("a", "\r\n"));
        header.flags = MessageFlag::HeaderOnly;
        ArrivedMessage message{inbox, *inbox->OpenBase()->AddMessage(header)};
        ASSERT_FALSE(inbox->OpenBase()->GetRecord(message.number)->Complete());
        rules.runner.FilterMessages({&message, 1}, {{RuleSetKind::Incoming}}, {});
        EXPECT_FALSE(message.deleted) << condition;
    }
}

TEST_F(Rules, SearchTheRawLinesOfAWronglyLabelledText) {
    Use(Rule("none", "0`4`0`zzzqqq", "Flag") + Rule("plain", "0`4`0`Needle", "MoveMessage folder Found"));
    Folder("Found");
    for (const char* encoding : {"x-uuencode", "uuencode", "x-uue"})
        rules.Receive({Mail(encoding,
                            "Content-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n"
                            "Content-Transfer-Encoding: " +
                                std::string(encoding) +
                                "\r\n\r\na needle\r\n--b\r\nContent-Type: text/html\r\n\r\n"
                                "<p>hay\r\n--b--\r\n")});
    EXPECT_EQ(In("Found").size(), 3u) << Log();
}

TEST_F(Rules, AReplyRuleFallsSilentOnItsOwnAnswer) {
    Use(Rule("r", "", "Reply template Away|IsSendQueue"));
    rules.Receive(
        {Mail("a"), Mail("list", "List-Id: <l.x.org>\r\n\r\n"), Mail("bounce", "Return-Path: <>\r\n\r\n")});
    const auto answers = MessagesIn(tree.Outbox());
    ASSERT_EQ(answers.size(), 1u);
    rules.Receive({Bytes(answers[0])});
    EXPECT_EQ(MessagesIn(tree.Outbox()).size(), 1u);
}

// The other program answers mail, or passes it on as a new message of its user.
TEST_F(Rules, PassMailToEachOtherOnlyForAWhile) {
    constexpr std::size_t kAll = 12, kFew = SentByRules::kMostAnswersADay;
    const std::tuple<std::string, std::string, std::size_t> kCases[] = {
        // The action, the subject, and how much of it goes back to its sender.
        {"Forward template %TEXT", "order", kAll},
        {"Forward template %TEXT", "FW: Fwd: order", kFew},
        {"Redirect", "UPD: order", kAll},
        {"Redirect", "WG: order", kFew}, // What is redirected keeps its subject.
        {"Forward template %TEXT", "Thank you for your order\r\nIn-Reply-To: <1@x.org>", kFew},
        {"Redirect", "I: order\r\nReferences: <1@x.org>", kFew},
        {"Forward template %TEXT", "Re: order\r\nCc: dora@x.org\r\nReferences: <1@x.org>", kAll},
        {"Forward template %TEXT", "Re: order\r\nCc: Carl <carl@x.org>\r\nReferences: <1@x.org>", kFew},
        {"Redirect", "bob@x.org is unknown to mccarl@x.org and carl@x.org.uk\r\nReturn-Path: <>",
         kFew}, // a bounce
        {"Redirect", "What bob@x.org sent\r\nReturn-Path: <>\r\nContent-Type: message/rfc822", kAll},
    };
    for (const auto& [action, subject, returned] : kCases) {
        Use(Rule("r", "", action + " address <<bob@x.org, carl@x.org>>|Delete|IsSendQueue"));
        const std::size_t before = MessagesIn(tree.Outbox()).size(), kept = In("Inbox").size();
        for (std::size_t i = 0; i < kAll; ++i)
            rules.Receive({Mail(subject, "\r\n" + action + std::to_string(i) + "\r\n")});
        std::multiset<std::string> recipients;
        const auto messages = MessagesIn(tree.Outbox());
        for (std::size_t i = before; i < messages.size(); ++i)
            for (const char* field : {"To", "Resent-To"})
                for (const auto& item :
                     TRFCAddressList(ParseRFCMessage(Bytes(messages[i])).Headers().Raw(field)))
                    recipients.insert(item.GetAddress());
        EXPECT_EQ(recipients.count("carl@x.org"), kAll) << action << subject;
        EXPECT_EQ(recipients.count("bob@x.org"), returned) << action << subject;
        EXPECT_EQ(In("Inbox").size() - kept, kAll - returned) << "deleted, but not sent: " << subject;
        test.clock.Advance(std::chrono::days(1));
    }
}

// Its answers come from another address than the one to which the rule passes mail.
TEST_F(Rules, PassMailToAProgramThatTakesNoAnswersOnlyForAWhile) {
    constexpr std::size_t kAll = 12, kFew = SentByRules::kMostAnswersADay;
    Use(Rule("r", "", "Forward template %TEXT address help@x.org|Delete|IsSendQueue"));
    rules.Receive({Mail("question")});
    const auto passedOn = [&] {
        return ParseRFCMessage(Bytes(MessagesIn(tree.Outbox()).back())).Headers().Value("Message-ID");
    };
    const std::pair<std::function<std::string()>, std::size_t> kCases[] = {
        {[&] { return MakeMessageID(&ann, test.clock); }, kAll}, // confirms what the user has written
        {passedOn, kFew},
    };
    for (const auto& [answered, sent] : kCases) {
        const std::size_t before = In("Outbox").size();
        for (std::size_t i = 0; i < kAll; ++i)
            rules.Receive({"From: no-reply@x.org\r\nTo: ann@x.org\r\nSubject: received\r\nIn-Reply-To: " +
                           answered() + "\r\n\r\n" + std::to_string(sent + i * 100) + "\r\n"});
        EXPECT_EQ(In("Outbox").size() - before, sent) << Log();
    }
}

// What also goes to the sender counts as an answer, and is limited.
TEST_F(Rules, KeepANewMessageThatReachesNobodyElse) {
    Use(Rule("r", "", "CreateMessage template %TEXT address <<bob@x.org, carl@x.org>>|Delete|IsSendQueue"));
    constexpr std::size_t kSent = SentByRules::kMostAnswersADay;
    for (std::size_t i = 0; i < kSent + 2; ++i)
        rules.Receive({Mail("order", "\r\n" + std::to_string(i) + "\r\n")});
    EXPECT_EQ(MessagesIn(tree.Outbox()).size(), kSent);
    EXPECT_EQ(In("Inbox").size(), 2u) << Log();
}

// The provider has moved the mailbox, and all messages have got new ids.
TEST_F(Rules, SendNothingBecauseOfMailThatWasThereBefore) {
    Use(Rule("r", "", "Forward template %TEXT address carl@x.org|Delete|IsSendQueue"));
    const auto mail = [](const std::string& day) {
        return Mail(day, "Received: by mx.x.org; " + day + " 2026 08:00:00 +0000\r\n\r\nHello\r\n");
    };
    const std::string old = "Fri, 24 Apr", recent = "Thu, 30 Apr";
    rules.account.Set(AccountProperty::LastCompleteCheck, GetToday(test.clock));
    rules.Receive({mail(old), mail(recent)});
    EXPECT_EQ(In("Inbox"), Subjects{old}) << Log();
    EXPECT_EQ(In("Outbox").size(), 1u);

    // Nobody has checked for a month.
    rules.account.Set(AccountProperty::LastCompleteCheck, GetToday(test.clock) - 30);
    rules.Receive({mail("Thu, 23 Apr")});
    EXPECT_EQ(In("Outbox").size(), 2u) << Log();

    // The user has fetched the rest of a large message.
    rules.account.Set(AccountProperty::LastCompleteCheck, GetToday(test.clock));
    const Ref<FolderHandle> inbox = tree.Inbox()->Handle();
    ArrivedMessage large{.folder = inbox,
                         .number = *inbox->OpenBase()->AddMessage(NewMessage::FromBytes(mail("Tue, 21 Apr"))),
                         .isRequested = true};
    rules.runner.FilterMessages({&large, 1}, {{RuleSetKind::Incoming}}, {});
    EXPECT_EQ(In("Outbox").size(), 3u) << Log();

    // The clock was a month ahead at the last check.
    rules.account.Set(AccountProperty::LastCompleteCheck, GetToday(test.clock) + 20);
    rules.Receive({mail("Wed, 22 Apr")});
    EXPECT_EQ(In("Outbox").size(), 4u) << Log();
}

TEST_F(Rules, KeepMailThatARestoreHasFetchedAgain) {
    const std::tuple<std::string, int, int> kCases[] = {
        // The actions, and how many messages are in the Inbox and in "Kept" afterwards.
        {"Forward template %TEXT address carl@x.org|Delete", 1, 0},
        {"CreateMessage template %TEXT address <<bob@x.org, carl@x.org>>|Delete", 1, 0},
        {"CreateMessage template %TEXT|Delete", 1, 0},
        {"Reply template Thanks|Delete", 0, 0},
        {"Forward template %TEXT address carl@x.org|MoveMessage folder Trash", 1, 0},
        {"Forward template %TEXT address carl@x.org|CopyMessage folder Kept|Delete", 0, 1},
        {"CopyMessage folder Kept|Forward template %TEXT address carl@x.org|Delete", 0, 1},
        {"CopyMessage folder Missing|Forward template %TEXT address carl@x.org|Delete", 1, 0},
        {"Forward template %TEXT address carl@x.org|CreateFormatted DelSource template text folder Kept", 0,
         1},
    };
    const std::string id = "0123456789abcdef";
    ASSERT_TRUE(ann.Retrieved().Add({NoteOfRepeatedMail(id, GetToday(test.clock))}));
    Folder("Kept");
    for (const auto& [actions, inInbox, inKept] : kCases) {
        const std::size_t inbox = In("Inbox").size(), kept = In("Kept").size();
        Use(Rule("r", "", actions + "|IsSendQueue"));
        NewMessage again = NewMessage::FromBytes(Mail("a"));
        again.serverId = id;
        const Ref<FolderHandle> folder = tree.Inbox()->Handle();
        ArrivedMessage message{folder, *folder->OpenBase()->AddMessage(again)};
        rules.runner.FilterMessages({&message, 1}, {{RuleSetKind::Incoming}}, {});
        EXPECT_EQ(In("Inbox").size() - inbox, inInbox) << actions;
        EXPECT_EQ(In("Kept").size() - kept, inKept) << actions;
    }
    EXPECT_TRUE(MessagesIn(tree.Outbox()).empty());
}

TEST_F(Rules, MakeMessagesWithoutExpandingWhatTheSenderWrote) {
    std::ofstream(Path("secret")) << "SECRET";
    Use(Rule("r", "0`2`2`.+",
             "UserParam param p value %FILTERRESULTS|"
             "SetMemo Text <<%USERPARAMS(\"p\")>>|CreateMessage template %OSUBJ address n@x.org|"
             "Forward MIME template t address f@x.org|Redirect address r@x.org|"
             "ConfirmRead template t|IsSendQueue"));
    rules.Receive(
        {Mail("%PUT=\"" + Path("secret") + "\"",
              "Return-Path: <bob@x.org>\r\nDisposition-Notification-To: bob@x.org\r\n\r\nHello\r\n")});
    EXPECT_THAT(MessagesIn(tree.Inbox()).at(0)->Memo(), testing::StartsWith("%PUT="));
    const auto made = MessagesIn(tree.Outbox());
    ASSERT_EQ(made.size(), 4u) << Log();
    const char* kExpected[] = {"%PUT", "message/rfc822", "r@x.org", "disposition-notification"};
    for (std::size_t i = 0; i < made.size(); ++i)
        EXPECT_THAT(Bytes(made[i]), testing::AllOf(HasSubstr(kExpected[i]), Not(HasSubstr("SECRET"))));
}

TEST_F(Rules, CaptureAndFindAddresses) {
    Use(Rule("known", "0`12`other+FRIENDS`0`0", "DeleteFromAddressBook From complete") +
        Rule("part", "0`12`Friend`0`0") + Rule("new", "", "AddToAddressBook From groups Friends"));
    const std::string mail = "From: \"Doe, J\" <j@x.org>\r\n\r\n";
    std::string names;
    for (const ArrivedMessage& outcome : rules.Receive({mail, mail, mail})) names += outcome.log.at(0) + " ";
    EXPECT_EQ(names, "new known new ");
    EXPECT_EQ(rules.books.FindItemByAddress("j@x.org")->DisplayName(), "Doe, J");
}

TEST_F(Rules, ExportInEveryFormat) {
    ::setenv("TZ", "JST-9", 1);
    ::tzset();
    Use(Rule("r", "",
             "ExportMessage FmtUnix filename " + Path("box") + "|ExportMessage FmtRFC1866 filename " +
                 Path("t.csv") + "|ExportMessage FmtRFC822 IncrementExist filename " + Path("m.eml") +
                 "|ExportMessage FmtText OverwriteExist template %OSUBJ filename " + Path("t.txt")));
    const std::string date = "Date: Mon, 4 May 2026 01:02:03 +0000\r\n\r\n";
    const std::string second =
        Mail("2", date + "From here\r\n>From there\r\nfrom now on\r\nsum=-1+2\r\nname=B\r\n");
    rules.Receive({Mail("1", date + "name=Doe%2C+%22J%22&sum=%3D1\r\n"), second});
    EXPECT_THAT(ReadFile(Path("box")),
                HasSubstr("%3D1\n\nFrom bob@x.org  Mon May  4 10:02:03 2026\nFrom: Bob <bob@x.org>\n"));
    EXPECT_THAT(ReadFile(Path("box")), HasSubstr("\n>From here\n>>From there\nfrom now on\n"));
    EXPECT_EQ(ReadFile(Path("t.csv")), "name,sum\r\n\"Doe, \"\"J\"\"\",'=1\r\nB,'-1+2\r\n");
    EXPECT_EQ(ReadFile(Path("m0001.eml")), second);
    EXPECT_EQ(Trim(ReadFile(Path("t.txt"))), "2");
    ::unsetenv("TZ");
    ::tzset();
}

TEST_F(Rules, WriteFilesOnlyBelowTheFixedPartOfAPath) {
    Use(Rule("r", "",
             "ExtractFiles dir " + Path("out/in/%OSUBJ") + "|ExportMessage FmtRFC822 filename " +
                 Path("out/in/.%OSUBJ/m")));
    const std::string parts =
        "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\ntext\r\n--b\r\n"
        "Content-Disposition: attachment; filename=\"../../f.txt\"\r\n\r\ndata\r\n--b\r\n\r\n"
        "Bye\r\n--b--\r\n";
    rules.Receive(
        {Mail("..", parts), Mail(".", parts), Mail("/../..", parts), Mail("", parts), Mail("-rf", parts)});
    int files = 0;
    for (const auto& entry : fs::recursive_directory_iterator(test.folder.Path())) {
        EXPECT_NE(entry.path().filename(), "-rf"); // an option of "rm *"
        EXPECT_NE(entry.path().filename(), "Part.txt") << "a piece of the text";
        if (entry.path().filename() != "m" && !entry.path().filename().string().starts_with("f")) continue;
        EXPECT_THAT(entry.path().string(), testing::StartsWith(Path("out/in/")));
        ++files;
    }
    EXPECT_EQ(files, 10) << Log();
}

TEST(CommandLine, IsSplitBeforeItIsExpanded) {
    EXPECT_THAT(SplitCommandLine(R"( "/a b/c" '' -s"x y" %M="p ""q""" %N('a b', %O(c d))e 100% %1)"),
                ElementsAre("/a b/c", "", "-sx y", R"(%M="p ""q""")", "%N('a b', %O(c d))e", "100%", "%1"));
    const auto expand = [](std::string_view text) { return ReplaceAll(std::string(text), "%S", "-o %1"); };
    EXPECT_EQ(ExpandArgument("%S", "file", expand), " -o %1");
    EXPECT_EQ(ExpandArgument("--in=%1,%S", "file", expand), "--in=file,-o %1");
}

TEST(CommandLine, TellsScriptsFromData) {
    for (const char* line : {"sh -c 'echo %S'",
                             "sh -c -x %S",
                             "/bin/bash -lc %S",
                             "env A=b zsh -ec %S",
                             "python3 -c %S",
                             "python3.11 -u -c 'print(\"%S\")'",
                             "perl -ne %S",
                             "perl -we 'a' -e %S",
                             "perl -e'system q(%S)'",
                             "nice -n 5 ruby -e %S",
                             "sudo -u bob php -r %S",
                             "node --eval=%S",
                             "su -c %S",
                             "su bob -lc %S",
                             "script -qec %S /dev/null",
                             "find . -exec sh -c %S",
                             "awk '{print \"%S\"}'",
                             "env %S",
                             "sh %S",
                             "xterm -T Mail -e less %S",
                             "x-terminal-emulator -e %S",
                             "ssh host notify-send %S",
                             "ssh -o %S host",
                             "timeout 5 /usr/bin/ssh host %S",
                             "env -S'bash -c %S'",
                             "env -S 'bash -c' %S",
                             "env --split-string='sh -c' %S",
                             "su bob --comm=%S",
                             "sed --expr=%S file",
                             "gawk --source %S",
                             "node --print %S",
                             "gdb -batch -ex %S",
                             "emacs -eval %S",
                             "sqlite3 mail.db 'insert into m values(\"%S\")'",
                             "tmux new -d %S",
                             "anything --command %S",
                             "sudo -u bob %S",
                             "sudo -u notify-send sh -c %S",
                             "sudo -Hu notify-send sh -c %S",
                             "timeout -s KILL 5 %S",
                             "php -d memory_limit=1G -r %S",
                             "ruby -r %S report.rb",
                             "find . -exec %S ;",
                             "tar xf mail.tar --to-command=%S",
                             "tar xf mail.tar --checkpoint-action=%S",
                             "xargs -a list %S",
                             "xterm -T notify-send -e %S"}) {
        const std::vector<std::string> words = SplitCommandLine(line);
        const auto found =
            std::ranges::find_if(words, [](const auto& word) { return word.find("%S") < word.npos; });
        EXPECT_TRUE(IsScript(words, found - words.begin())) << line;
    }
    for (const char* line :
         {"notify-send %S", "notify-send -a Velora -c email.arrived 'New mail' %S",
          "notify-send --hint=a:%S x", "sh -c 'echo \"$1\"' sh %S", "sh -e /opt/new-mail.sh %S",
          "python3 -c 'import sys' %S", "perl -lane 'print' %S", "awk -v subject=%S '{print subject}'",
          "env SUBJECT=%S /opt/new-mail", "nice -n 5 /opt/new-mail %S", "xterm -title %S -e mutt",
          "find . -name %S", "notify-send -e %S", "notify-send -a screen -e 'New mail' %S",
          "sudo -S /opt/new-mail %S", "sudo -S -u ann notify-send -e %S", "env A=b notify-send -e %S",
          "php -r 'mail($argv[1]);' %S"}) {
        const std::vector<std::string> words = SplitCommandLine(line);
        const auto found =
            std::ranges::find_if(words, [](const auto& word) { return word.find("%S") < word.npos; });
        EXPECT_FALSE(IsScript(words, found - words.begin())) << line;
    }
}

TEST_F(Rules, PassMacroResultsToAProgramAsSingleArguments) {
    Use(Rule("r", "",
             "RunExternal CmdLine <<sh -c 'cp \"$1\" $0.eml; printf \"$# $2\" >$0.new; mv $0.new $0' " +
                 Path("args") + " %1 %OSUBJ>>"));
    const std::string mail = Mail("a b; $(true) \"c\"");
    rules.Receive({mail});
    ASSERT_TRUE(WaitUntil([&] { return fs::exists(Path("args")); }));
    EXPECT_EQ(ReadFile(Path("args")), "2 a b; $(true) \"c\"");
    EXPECT_EQ(ReadFile(Path("args.eml")), mail);
}

TEST(BackgroundPrograms, SurviveTheExitAndDoNotHoldUpOtherPrograms) {
    TestContext test;
    const std::string go = test.folder / "go", done = test.folder / "done", other = test.folder / "other";
    const std::string script =
        R"(while [ -d "${0%/*}" ] && [ ! -e "$0" ]; do sleep 0.2; done; echo; cat "$2" >>"$1")";
    auto programs = std::make_unique<ExternalPrograms>();
    for (std::size_t i = 0; i <= ExternalPrograms::kMaxInBackground; ++i) {
        const auto message = programs->MakeMessageFile();
        ASSERT_TRUE(message);
        std::ofstream(**message) << '\n';
        EXPECT_TRUE(programs->Start({.program = "sh",
                                     .arguments = {"-c", script, go, done, (*message)->string()},
                                     .messageFile = *message},
                                    [](const Error&) {}));
    }
    EXPECT_TRUE(programs->Start({.program = "touch", .arguments = {other}}, [](const Error&) {}));
    EXPECT_TRUE(WaitUntil([&] { return fs::exists(other); }));
    programs->Stop();
    programs = nullptr;
    std::ofstream(go).close();
    const std::string lines(ExternalPrograms::kMaxInBackground + 1, '\n');
    EXPECT_TRUE(WaitUntil([&] { return ReadFile(done) == lines; }));
}

// Whatever started this program may have left it with SIGCHLD ignored. Then the system does not report how
// the programs end.
TEST(BackgroundPrograms, KeepNoMessageOnceTheyHaveEnded) {
    TestContext test;
    const auto before = std::signal(SIGCHLD, SIG_IGN);
    ExternalPrograms programs;
    auto message = programs.MakeMessageFile();
    ASSERT_TRUE(message);
    const fs::path file = **message;
    std::ofstream(file) << "text";
    EXPECT_TRUE(programs.Start({.program = "true", .messageFile = std::move(*message)}, {}));
    EXPECT_TRUE(WaitUntil([&] { return !fs::exists(file); }));
    std::signal(SIGCHLD, before);
}

// As on a share whose server is away.
TEST(BackgroundPrograms, DoNotHoldUpMailWhileTheyCannotStart) {
    TestContext test;
    const std::string pipe = test.folder / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    ExternalPrograms programs;
    // Opening the pipe waits for its other end.
    EXPECT_TRUE(programs.Start({.program = "true", .inputFile = pipe}, {}, [&] { std::ofstream out(pipe); }));
}

TEST_F(Rules, StopChainsOfPrograms) {
    const std::string again = "RunExternal Wait ImportResult StdIn CmdLine cat folder Inbox";
    Use(Rule("r", "", again));
    rules.Receive({Mail("a")});
    EXPECT_EQ(In("Inbox").count("a"), 2u);
    std::string many;
    for (int i = 0; i < 9; ++i) many += Rule("r", "", again);
    Use(many);
    rules.Receive({Mail("b")});
    EXPECT_EQ(In("Inbox").count("b"), 5u);
    EXPECT_THAT(Log(), HasSubstr("stored but not filtered"));
}

TEST_F(Rules, ALargeMessageAndASlowProgramDoNotBlockOtherMail) {
    rules.services.showWaiting = std::bind_front(ShowWaitingJob, std::ref(office.centre));
    Use(Rule(
            "big", "0`2`0`big",
            "RunExternal Wait ImportResult AutoFolder StdIn CmdLine cat folder Output|RunExternal Wait StdIn "
            "CmdLine true|"
            "RunExternal StdIn CmdLine <<sleep 3>>|RunExternal Wait StdIn CmdLine <<sleep 1000>>|Delete") +
        Rule("other", "0`2`0`small", "MoveMessage AutoFolder folder Other"));
    std::string big = Mail("big");
    while (big.size() < 20'000'000) big += std::string(98, 'x') + "\r\n";
    rules.Receive({Mail("small 1"), big, Mail("small 2")});
    EXPECT_EQ(In("Other"), (Subjects{"small 1", "small 2"}));

    // The user aborts the wait. Until then, the session was over and the rule still waiting.
    ASSERT_TRUE(WaitUntil([&] {
        test.mainQueue.Drain();
        const std::string text = Log();
        std::size_t started = 0;
        for (std::size_t at = 0; (at = text.find("Spawning", at)) != text.npos; ++at) ++started;
        if (started == 4) {
            for (const auto& job : office.centre.Jobs())
                EXPECT_THAT(job->GetStatus().name, HasSubstr("rule big"));
            office.centre.DisconnectAll(DisconnectKind::Abort);
        }
        return text.find("sleep was stopped") != text.npos;
    }));
    rules.runner.StopThreads();
    EXPECT_TRUE(Bytes(MessagesIn(&Folder("Output")).at(0)) == big);
    EXPECT_EQ(In("Inbox"), Subjects{"big"});
}

struct FakeSecureMail : RuleSecureMail {
    virtual ~FakeSecureMail() = default;
    Result<Decrypted> Decrypt(const TMsgContent& message, bool, std::stop_token) override {
        const std::string subject = message.Headers().Subject();
        if (subject == "plain") return Error(ErrorKind::NotFound, "plain");
        if (subject == "broken") return Error("no key");
        return Decrypted{std::make_shared<MemoryFile>(Mail(subject + " open", "\r\nclear\r\n")),
                         {true, subject == "good"}};
    }
    Result<std::string> GetSignatureData(const TMsgContent&, SignatureSettings::Format) override {
        return "";
    }
    void OfferCertificates(const TMsgContent&, const addrbook::Contact&, const std::string&) override {}
};

TEST_F(Rules, ReplaceAMessageOnlyByItsCompleteDecryption) {
    FakeSecureMail secureMail;
    rules.services.secureMail = &secureMail;
    Use(Rule("r", "",
             "decrypt SkipNoSignature StoreDecrypted replace MoveNonDecrypted NDStoreFolder Bad "
             "ND_FolderAutoCreate|"
             "Flag|IsContinue") +
        Rule("clear", "0`4`0`clear", "MoveMessage AutoFolder folder Clear"));
    rules.Receive({Mail("good"), Mail("plain"), Mail("broken"), Mail("forged")});
    EXPECT_EQ(In("Clear"), Subjects{"good open"});
    EXPECT_EQ(In("Inbox"), Subjects{"plain"});
    EXPECT_EQ(In("Bad"), (Subjects{"broken", "forged"}));
    EXPECT_TRUE(MessagesIn(&Folder("Clear")).at(0)->record.Is(MessageFlag::Flagged));
    EXPECT_FALSE(MessagesIn(&Folder("Bad")).at(0)->record.Is(MessageFlag::Flagged));

    Use(Rule("r", "", "decrypt AllNonDecrypted MoveNonDecrypted NDStoreFolder Trash"));
    rules.Receive({Mail("plain"), Mail("broken")});
    EXPECT_EQ(In("Trash"), (Subjects{"plain", "broken"}));
}

// Answers from there need it.
TEST_F(Rules, NoteTheAccountOfWhatTheyStoreInACommonFolder) {
    FakeSecureMail secureMail;
    rules.services.secureMail = &secureMail;
    TMailFolder& common = **office.store.MakeFolder("Common", office.store.Root());
    const std::string place = "<<" + common.GetPath() + ">>";
    for (const std::string& action : {"MoveMessage folder " + place, "CopyMessage folder " + place,
                                      "decrypt StoreDecrypted otherFolder storeFolder " + place,
                                      "MoveMessage folder " + place + "|decrypt StoreDecrypted replace",
                                      "CreateFormatted template text folder " + place}) {
        Use(Rule("r", "", action));
        rules.Receive({Mail("good")});
        const std::vector<Ref<TMailMessage>> filed = MessagesIn(&common);
        ASSERT_EQ(filed.size(), 1u) << action << Log();
        EXPECT_EQ(filed[0]->GetReceiver(), ann.GetAccountId()) << action;
        ASSERT_TRUE(common.Handle()->OpenBase()->DeleteMessages({&filed[0]->record.number, 1}));
    }
}

TEST_F(Rules, KeepEncryptedMailThatTheyCannotPassOn) {
    const std::string sealed =
        "Content-Type: application/pkcs7-mime; name=smime.p7m\r\n"
        "Content-Disposition: attachment; filename=smime.p7m\r\n\r\nCIPHER\r\n";
    Use(Rule("copy", "0`2`0`copy", "CreateFormatted DelSource NoAttach template text folder Inbox") +
        Rule("forward", "0`2`0`forward", "Forward NoAttach template t address f@x.org|Delete") +
        Rule("whole", "0`2`0`whole", "CreateFormatted DelSource template text AutoFolder folder Kept"));
    rules.Receive({Mail("copy", sealed), Mail("forward", sealed), Mail("whole", sealed)});
    EXPECT_EQ(In("Inbox"), (Subjects{"copy", "forward"}));
    EXPECT_THAT(Bytes(MessagesIn(&Folder("Kept")).at(0)), HasSubstr("CIPHER"));
}

TEST_F(Rules, SendNoAnswerToOldMail) {
    Use(Rule("r", "", "Reply template Thanks|IsSendQueue"));
    const auto now = test.clock.NowSeconds();
    const std::tuple<const char*, std::chrono::days, std::uint32_t, std::size_t> cases[] = {
        {"new", std::chrono::days(1), 0, 1},
        {"old", std::chrono::days(10), 0, 0},
        {"answered", std::chrono::days(0), MessageFlag::Replied, 0}};
    const auto discardAnswers = [&] {
        FolderBase outbox = tree.Outbox()->Handle()->OpenBase();
        for (MessageNumber number = 1; outbox->GetRecord(number); ++number)
            ASSERT_TRUE(outbox->DeleteMessages({&number, 1}, true));
    };
    const Ref<FolderHandle> inbox = tree.Inbox()->Handle();
    for (const auto& [subject, age, flags, answers] : cases) {
        const std::size_t before = In("Outbox").size();
        const std::string id = std::string("Message-ID: <") + subject + "@x.org>\r\n";
        NewMessage message = NewMessage::FromBytes(Mail(subject, id + "\r\nHello\r\n"));
        message.received = now - age;
        message.flags = flags;
        ArrivedMessage arrived{inbox, *inbox->OpenBase()->AddMessage(message)};
        rules.runner.FilterMessages({&arrived, 1}, {{RuleSetKind::Incoming}}, {});
        EXPECT_EQ(In("Outbox").size() - before, answers) << subject << Log();
        // Filtering it again repeats no answer.
        rules.runner.FilterMessages({&arrived, 1}, {{RuleSetKind::Incoming}, RunMode::Manual}, {});
        EXPECT_EQ(In("Outbox").size() - before, answers) << subject << Log();
        // Nor if the first one is not kept.
        discardAnswers();
        rules.runner.FilterMessages({&arrived, 1}, {{RuleSetKind::Incoming}, RunMode::Manual}, {});
        EXPECT_EQ(In("Outbox").size(), 0u) << subject << Log();
    }
    // A POP3 server may have had it for long.
    const std::string kept =
        Mail("kept", "Received: by mx.x.org; Fri, 24 Apr 2026 08:00:00 +0000\r\n\r\nHello\r\n");
    rules.Receive({kept});
    EXPECT_EQ(In("Outbox").size(), 0u) << Log();
    // What nobody has answered is not deleted either.
    Use(Rule("r", "", "Reply template Thanks|IsSendQueue|Delete"));
    const std::size_t before = In("Inbox").size();
    rules.Receive({kept});
    EXPECT_EQ(In("Inbox").size(), before + 1) << Log();
    // But another rule may delete it.
    Use(Rule("r", "", "Reply template Thanks|IsSendQueue|IsContinue") + Rule("d", "", "Delete"));
    rules.Receive({kept});
    EXPECT_EQ(In("Inbox").size(), before + 1) << Log();

    // Nor in the folder to which the rule has moved the message.
    Use(Rule("r", "", "Reply template Thanks|IsSendQueue|MoveMessage AutoFolder folder Done"));
    rules.Receive({Mail("moved", "Message-ID: <moved@x.org>\r\n\r\nHello\r\n")});
    ASSERT_EQ(In("Outbox").size(), 1u) << Log();
    ASSERT_EQ(In("Done"), Subjects{"moved"});
    discardAnswers();
    ArrivedMessage moved{Folder("Done").Handle(), MessagesIn(&Folder("Done")).at(0)->record.number};
    rules.runner.FilterMessages({&moved, 1}, {{RuleSetKind::Incoming}, RunMode::Manual}, {});
    EXPECT_EQ(In("Outbox").size(), 0u) << Log();
}

// A restore, a synchronisation or a new server may bring old mail back.
TEST_F(Rules, SendNothingAgainWhenAMessageComesBack) {
    const auto mail = [](const char* subject, const std::string& fields) {
        return Mail(subject, fields + "\r\nHello\r\n");
    };
    const std::string dated = "Message-ID: <1@x.org>\r\nDate: Mon, 4 May 2026 08:00:00 +0000\r\n";
    // Two rules of one run may send the same.
    const std::string twice = Rule("r", "",
                                   "Reply template Thanks|Forward template t address f@x.org|"
                                   "Redirect address r@x.org|IsSendQueue|IsContinue") +
                              Rule("s", "", "Forward template u address f@x.org|IsSendQueue");
    for (const std::string& fields : {dated, std::string("Message-ID: <2@x.org>\r\n"), std::string()}) {
        Use(twice);
        std::size_t before = In("Outbox").size();
        rules.Receive({mail("a", fields)});
        EXPECT_EQ(In("Outbox").size() - before, 4u) << fields << Log();
        before = In("Outbox").size();
        test.clock.Advance(std::chrono::hours(30));
        rules.Receive({mail("a", fields)});
        EXPECT_EQ(In("Outbox").size(), before) << fields << Log();

        // Only the new address gets it.
        Use(Rule("r", "", "Forward template t address <<F@X.ORG, new@x.org>>|IsSendQueue"));
        rules.Receive({mail("a", fields)});
        ASSERT_EQ(In("Outbox").size(), before + 1) << fields << Log();
        EXPECT_THAT(Bytes(MessagesIn(tree.Outbox()).back()),
                    testing::AllOf(HasSubstr("To: new@x.org\r\n"), Not(HasSubstr("F@X.ORG"))));
    }

    // What could not be sent is not noted.
    const std::string failing =
        Rule("r", "", "Forward template %ENCRYPTCOMPLETE address e@x.org|IsSendQueue");
    for (const auto& [rule, sent] :
         {std::pair(failing, 0u), {ReplaceAll(failing, "%ENCRYPTCOMPLETE", "t"), 1u}}) {
        Use(rule);
        const std::size_t count = In("Outbox").size();
        rules.Receive({mail("a", dated)});
        EXPECT_EQ(In("Outbox").size() - count, sent) << Log();
    }

    // Without a date or an id, the text tells messages apart, above all its header.
    Use(twice);
    const std::size_t before = In("Outbox").size();
    rules.Receive({mail("a", "Received: from x.org; Tue, 5 May 2026 08:00:00 +0000\r\n")});
    EXPECT_EQ(In("Outbox").size() - before, 4u) << Log();
}

TEST_F(Rules, RepeatOnRequestOnly) {
    rules.Receive({Mail("a")});
    ArrivedMessage message{tree.Inbox()->Handle(), MessagesIn(tree.Inbox()).at(0)->record.number};
    const struct {
        const char* name;
        std::string flags;
        RuleSetKind kind;
        unsigned mode;
        std::size_t sent; // by two runs
    } cases[] = {
        {"filtered again", "", RuleSetKind::Incoming, RunMode::Manual, 1},
        {"manual rule", "|IsManual", RuleSetKind::Incoming, RunMode::Manual, 2},
        {"read again", "", RuleSetKind::Read, 0, 1},
        {"answered again", "", RuleSetKind::Replied, 0, 2},
    };
    for (const auto& c : cases) {
        const std::string address = ReplaceAll(c.name, " ", "-") + "@x.org";
        Use(Rule("r", "", "Forward template t address " + address + "|IsSendQueue" + c.flags), c.kind);
        const std::size_t before = In("Outbox").size();
        for (int runs = 0; runs < 2; ++runs)
            rules.runner.FilterMessages({&message, 1}, {{c.kind}, c.mode}, {});
        EXPECT_EQ(In("Outbox").size() - before, c.sent) << c.name << Log();
        Use("", c.kind);
    }
}

// Their notes belong to the root user.
TEST_F(Rules, DoNotRepeatInACommonFolder) {
    TUser& root = office.store.Root();
    TMailFolder& common = **office.store.MakeFolder("Common", root);
    Use(Rule("r", "", "Forward template <<%ACCOUNT=\"Ann\"t>> address f@x.org|IsSendQueue"),
        RuleSetKind::Incoming, &root);
    const RuleRunner::Request request{{RuleSetKind::Incoming}, RunMode::Manual};
    std::size_t sent = 0;
    for (int runs = 0; runs < 2; ++runs) {
        EXPECT_THAT(Refilter(common, request), ElementsAre("r"));
        const std::size_t now = In("Outbox").size();
        EXPECT_EQ(now - std::exchange(sent, now), runs == 0 ? 1u : 0u) << Log();
    }
}

// The account that has received a message notes what its rules send, and the message may leave it.
TEST_F(Rules, SendNothingAgainAfterAMessageHasLeftItsAccount) {
    TUser& root = office.store.Root();
    TUser& bob = **office.store.AddAccount("Bob");
    TMailFolder& common = **office.store.MakeFolder("Common", root);
    const std::string rule =
        "UID: s|Forward template <<%ACCOUNT=\"Ann\"t>> address f@x.org|IsSendQueue|IsContinue";
    Use(Rule("r", "", rule), RuleSetKind::Incoming, &root);
    for (TUser* each : {&ann, &bob}) rules.offices.TakeOverRule(*each, "s");
    rules.Receive({Mail("a")});
    ASSERT_EQ(In("Outbox").size(), 1u) << Log();

    Ref<FolderHandle> place = tree.Inbox()->Handle();
    for (TMailFolder* target : {&common, office.store.Folders(bob).Inbox(), tree.Inbox()}) {
        const MessageNumber number =
            MessagesIn(office.store.FindFolderByNumber(place->FolderNumber())).at(0)->record.number;
        const auto move =
            rules.actions.CreateMsgCopyAction(place, target->Handle(), {&number, 1}, {.move = true});
        ASSERT_TRUE(move->ExecuteAndWait().AllDone());
        place = target->Handle();
        ArrivedMessage message{place, MessagesIn(target).at(0)->record.number};
        rules.runner.FilterMessages({&message, 1}, {{RuleSetKind::Incoming}, RunMode::Manual}, {});
        EXPECT_THAT(message.log, ElementsAre("r"));
        EXPECT_EQ(In("Outbox").size(), 1u) << target->GetPath() << Log();
    }

    // A message that was first filtered in the common folder comes back.
    ArrivedMessage stored{common.Handle(),
                          *common.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(Mail("b")))};
    rules.runner.FilterMessages({&stored, 1}, {{RuleSetKind::Incoming}, RunMode::Manual}, {});
    EXPECT_EQ(In("Outbox").size(), 2u) << Log();
    rules.Receive({Mail("b")});
    EXPECT_EQ(In("Outbox").size(), 2u) << Log();
}

TEST_F(Rules, ReportWhatAnInterruptionLeavesUndone) {
    std::stop_source stop;
    rules.services.playSystemSound = [&](SystemSound) { stop.request_stop(); };
    Use(Rule("r", "",
             "PlaySound SystemSound Warning|CreateFormatted AutoFolder template t folder New|"
             "Forward template t address f@x.org|IsSendQueue"));
    ArrivedMessage message{tree.Inbox()->Handle(),
                           *tree.Inbox()->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(Mail("a")))};
    rules.runner.FilterMessages({&message, 1}, {{RuleSetKind::Incoming}}, stop.get_token());
    EXPECT_FALSE(message.postponed);
    EXPECT_THAT(Log(), HasSubstr("some of their actions were not performed"));
}

TEST_F(Rules, SendTheRestAfterAnInterruption) {
    std::stop_source stop;
    rules.services.conditions.findContact = [&](auto&&...) {
        stop.request_stop();
        return Result<std::optional<std::string>>("Bob");
    };
    Use(Rule("first", "",
             "MarkRead|SetMemo Text memo|MoveMessage AutoFolder folder Done|"
             "Forward template %MEMO address f@x.org|IsSendQueue|IsContinue") +
        Rule("second", "0`12``0`0",
             "Forward template t address f@x.org|Forward template t address g@x.org|IsSendQueue"));
    NewMessage awaiting = NewMessage::FromBytes(Mail("a"));
    awaiting.flags = MessageFlag::AwaitsRules;
    ArrivedMessage message{tree.Inbox()->Handle(), *tree.Inbox()->Handle()->OpenBase()->AddMessage(awaiting)};
    rules.runner.FilterMessages({&message, 1}, {{RuleSetKind::Incoming}}, stop.get_token());
    EXPECT_TRUE(message.postponed);
    ASSERT_EQ(MessagesIn(tree.Outbox()).size(), 1u) << Log();
    EXPECT_THAT(Bytes(MessagesIn(tree.Outbox()).at(0)), HasSubstr("memo"));

    rules.Receive({});
    std::vector<std::string> addresses;
    for (const auto& sent : MessagesIn(tree.Outbox()))
        addresses.emplace_back(sent->Get(MessageField::RecipientAddresses));
    EXPECT_THAT(addresses, ElementsAre("f@x.org", "f@x.org", "g@x.org")) << Log();
    EXPECT_EQ(In("Done"), Subjects{"a"});
}

// Mail that crashes the program when it is made must not do so at each start.
TEST_F(Rules, DoNotCrashForEver) {
    const Ref<FolderHandle> inbox = tree.Inbox()->Handle();
    NewMessage awaiting = NewMessage::FromBytes(Mail("a"));
    awaiting.flags = MessageFlag::AwaitsRules;
    const MessageNumber number = *inbox->OpenBase()->AddMessage(awaiting);
    Use(Rule("first", "",
             "Forward template t address f@x.org|IsSendQueue|IsContinue|"
             "RunExternal Wait CmdLine <<sh -c 'mkdir $0 || touch $0/again' " +
                 Path("start") + ">>") +
        Rule("second", "0`12``0`0", "Forward template t address g@x.org|IsSendQueue"));
    std::stop_source stop;
    MessageRecord stored;
    rules.services.conditions.findContact = [&](auto&&...) {
        stored = *inbox->OpenBase()->GetRecord(number);
        stop.request_stop();
        return Result<std::optional<std::string>>("Bob");
    };
    for (const int run : {1, 2, 3, 4}) {
        stop = {};
        ArrivedMessage message{.folder = inbox, .number = number, .isRetry = run > 1};
        rules.runner.FilterMessages({&message, 1}, {{RuleSetKind::Incoming}}, stop.get_token());
        EXPECT_EQ(stored.Is(MessageFlag::AwaitsRules), run < 4) << run << Log();
        if (run != 3) continue;
        // A crash leaves what was stored when it happened.
        EXPECT_TRUE(inbox->OpenBase()->Change({&number, 1}, {.extendedFlags = stored.extendedFlags}));
    }
    EXPECT_EQ(MessagesIn(tree.Inbox()).at(0)->record.extendedFlags, 0u);
    EXPECT_TRUE(fs::exists(Path("start")) && !fs::exists(Path("start/again"))) << Log();
}

TEST_F(Rules, StartNoProgramAgainAfterAnInterruption) {
    std::stop_source stop;
    rules.services.conditions.findContact = [&](auto&&...) {
        stop.request_stop();
        return Result<std::optional<std::string>>("Bob");
    };
    Use(Rule("first", "",
             "PlaySound SystemSound|MarkRead|"
             "RunExternal Wait CmdLine <<sh -c 'mkdir $0 || touch $0/again' " +
                 Path("start") + ">>|IsContinue") +
        Rule("second", "0`12``0`0",
             "Forward template t address f@x.org|ExportMessage FmtRFC822 filename " + Path("m") +
                 "|IsSendQueue|Delete"));
    NewMessage awaiting = NewMessage::FromBytes(Mail("a"));
    awaiting.flags = MessageFlag::AwaitsRules;
    ArrivedMessage message{tree.Inbox()->Handle(), *tree.Inbox()->Handle()->OpenBase()->AddMessage(awaiting)};
    rules.runner.FilterMessages({&message, 1}, {{RuleSetKind::Incoming}}, stop.get_token());
    EXPECT_TRUE(message.postponed);
    EXPECT_FALSE(fs::exists(Path("m")));

    rules.Receive({});
    EXPECT_EQ(MessagesIn(tree.Outbox()).size(), 1u) << Log();
    EXPECT_TRUE(fs::exists(Path("start")) && !fs::exists(Path("start/again")));
    EXPECT_TRUE(fs::exists(Path("m")));
    // The program may not have done its work.
    EXPECT_EQ(In("Inbox"), Subjects{"a"});
    const MessageRecord record = MessagesIn(tree.Inbox()).at(0)->record;
    EXPECT_FALSE(record.Is(MessageFlag::AwaitsRules));
    EXPECT_EQ(record.extendedFlags, 0u);
}

// The exit comes while the arguments of the program are made, or the text of the file.
TEST_F(Rules, BeginLaterWhatTheExitHasPutOff) {
    std::stop_source stop;
    rules.help.getClipboard = [&] {
        stop.request_stop();
        return std::string("x");
    };
    for (const std::string& action :
         {"RunExternal Wait CmdLine <<mkdir " + Path("start") + "%CLIPBOARD>>",
          "ExportMessage FmtText template %CLIPBOARD filename " + Path("textx")}) {
        const std::string made = Path(action.starts_with("Run") ? "startx" : "textx");
        stop = {};
        Use(Rule("r", "", action));
        rules.Receive({Mail("a")}, stop.get_token());
        EXPECT_TRUE(stop.stop_requested());
        EXPECT_FALSE(fs::exists(made));
        rules.Receive({});
        EXPECT_TRUE(fs::exists(made)) << Log();
    }
}

TEST_F(Rules, PrintLaterWhatTheExitHasPutOff) {
    struct Printer final : RulePrinter {
        std::stop_source stop;
        std::vector<std::string> printed;
        Status Print(const TMsgContent&, const std::string& templateText) override {
            if (stop.request_stop()) return Error(ErrorKind::Cancelled, {}); // The main thread has closed.
            printed.push_back(templateText);
            return {};
        }
    } printer;
    rules.services.printer = &printer;
    Use(Rule("r", "", "Print t"));
    rules.Receive({Mail("a")}, printer.stop.get_token());
    rules.Receive({});
    EXPECT_THAT(printer.printed, ElementsAre("t")) << Log();
}

TEST_F(Rules, FinishLaterIfTheExitInterruptsALongProgram) {
    Use(Rule("r", "",
             "RunExternal Wait CmdLine <<sh -c 'mkdir $0 || touch $0/again; exec sleep 1000' " +
                 Path("start") + ">>|Forward template t address f@x.org|IsSendQueue"));
    std::stop_source stop;
    rules.Receive({Mail("a")}, stop.get_token());
    rules.Receive({}); // The program is still running.
    EXPECT_THAT(In("Outbox"), IsEmpty());
    stop.request_stop();
    EXPECT_TRUE(WaitUntil([&] { return rules.Receive({}), !In("Outbox").empty(); })) << Log();
    rules.Receive({});
    EXPECT_EQ(In("Outbox").size(), 1u);
    EXPECT_TRUE(fs::exists(Path("start")) && !fs::exists(Path("start/again")));
}

TEST_F(Rules, StopAnsweringAProgramThatAnswersThem) {
    Use(Rule("r", "", "Reply template Away|IsSendQueue|IsContinue") +
        Rule("s", "", "Forward template t address f@x.org|IsSendQueue"));
    const auto receive = [&](int count) {
        const std::size_t before = In("Outbox").size();
        for (int i = 0; i < count; ++i) rules.Receive({Mail("Re: Away " + std::to_string(++rules.received))});
        return In("Outbox").size() - before;
    };
    EXPECT_EQ(receive(15), 10u + 15u) << Log();
    EXPECT_THAT(Log(), HasSubstr("bob@x.org has got 10 automatic answers today"));
    test.clock.Advance(std::chrono::days(1));
    EXPECT_EQ(receive(1), 2u) << Log();
}

TEST_F(Rules, GoOnAfterARestartWithWhatTheExitCutOff) {
    Use(Rule("r", "", "MoveMessage AutoFolder folder Read"), RuleSetKind::Read);
    TMailFolder& inbox = *tree.Inbox();
    const auto number = inbox.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(Mail("a")));
    rules.runner.StopThreads();
    rules.runner.Start(inbox.Handle(), {&*number, 1}, {{RuleSetKind::Read}});
    EXPECT_EQ(In("Inbox"), Subjects{"a"});

    RuleRunner next(rules.offices, rules.services);
    for (int starts = 0; starts < 2; ++starts) // The second finds nothing left to do.
        next.Resume([&](const fs::path& base) {
            EXPECT_EQ(base, inbox.Handle()->BaseFile());
            EXPECT_EQ(starts, 0);
            return inbox.Handle();
        });
    EXPECT_TRUE(WaitUntil([&] { return test.mainQueue.Drain(), In("Read") == Subjects{"a"}; }));
}

// The user may read, test or mark by hand what still awaits the rules for new mail.
TEST_F(Rules, LeaveNewMailToItsOwnRules) {
    Use(Rule("new", "", "RunExternal Wait CmdLine true|MoveMessage AutoFolder folder Done"));
    Use(Rule("read", "", "UID: u|IsContinue|RunExternal Wait CmdLine true|Flag"), RuleSetKind::Read);
    NewMessage awaiting = NewMessage::FromBytes(Mail("a"));
    awaiting.flags = MessageFlag::AwaitsRules | MessageFlag::Read;
    ArrivedMessage message{tree.Inbox()->Handle(), *tree.Inbox()->Handle()->OpenBase()->AddMessage(awaiting)};
    for (const RuleRunner::Request& request : {RuleRunner::Request{{RuleSetKind::Read}},
                                               {{RuleSetKind::Incoming}, RunMode::Manual | RunMode::TestOnly},
                                               {{RuleSetKind::Incoming}, RunMode::Hotkey, "u"}})
        rules.runner.FilterMessages({&message, 1}, request, {});
    EXPECT_TRUE(MessagesIn(tree.Inbox()).at(0)->record.Is(MessageFlag::Flagged)) << Log();
    rules.Receive({});
    EXPECT_EQ(In("Done"), Subjects{"a"}) << Log();
}

struct FakePlugins : RulePlugins {
    virtual ~FakePlugins() = default;
    bool HasListeners() override { return true; }
    bool BeforeFiltering(const Event& event) override { return event.number != 1; }
    void AfterFiltering(const Event& e) override { after.emplace_back(e.skipped, e.stopped, e.deleted); }
    Status RunPlugin(const PluginSettings&, const TMsgContent&) override { return {}; }
    std::vector<std::tuple<bool, bool, bool>> after;
};

TEST_F(Rules, CanBeSkippedByAPlugIn) {
    FakePlugins plugins;
    rules.services.plugins = &plugins;
    Use(Rule("r", "", "Delete"));
    rules.Receive({Mail("1"), Mail("2")});
    EXPECT_EQ(In("Inbox"), Subjects{"1"});
    EXPECT_THAT(plugins.after, ElementsAre(std::tuple(true, false, false), std::tuple(false, true, true)));
}

TEST_F(Rules, RunForRepliedMessages) {
    Use(Rule("r", "", "MoveMessage AutoFolder folder Done"), RuleSetKind::Replied);
    const ArrivedMessage message = rules.Receive({Mail("a")}).at(0);
    const ArrivedMessage other = rules.Receive({Mail("b")}).at(0);
    // The flag that the user sets by hand is no reply.
    rules.actions.SetValues(other.folder, {&other.number, 1}, {.setFlags = MessageFlag::Replied})
        ->ExecuteAndWait();
    const auto marking =
        rules.actions.SetValues(message.folder, {&message.number, 1}, {.setFlags = MessageFlag::Replied});
    dynamic_cast<SetValuesAction&>(*marking).isByReply = true;
    marking->ExecuteAndWait();
    EXPECT_TRUE(WaitUntil([&] { return test.mainQueue.Drain(), !In("Done").empty(); }));
    EXPECT_EQ(In("Done"), Subjects{"a"});
}

TEST_F(Rules, DecideWhatIsDownloaded) {
    std::ofstream(Path("list")) << "\nspam\n";
    Use(Rule("kill", "0`2`10`", "UseListFile|ListFile|" + Path("list")) +
            Rule("by hand", "0`2`0`later", "IsManual") + Rule("later", "0`2`0`later", "Ignore") +
            Rule("never", "0`2`0`never", "IgnoreAndRead") +
            Rule("broken", "", "UseListFile|ListFile|/missing") + Rule("anonymous", "0`0`0`Unknown"),
        RuleSetKind::SelectiveDownload);
    const std::string start =
        "S: +OK\nC: CAPA\nS: -ERR\nC: USER ann\nS: +OK\nC: PASS secret\nS: +OK\nC: STAT\nS: +OK 4 80\nC: "
        "LIST\nS: +OK\n"
        "S: 1 20\nS: 2 20\nS: 3 20\nS: 4 20\nS: .\nC: UIDL\nS: +OK\n"
        "S: 1 2026060112-a\nS: 2 2026060112-b\nS: 3 2026060112-c\nS: 4 2026060112-d\nS: .\n";
    const auto top = [](int n, const std::string& subject) {
        return "C: TOP " + std::to_string(n) + " *\nS: +OK\nS: Subject: " + subject + "\nS:\nS: .\n";
    };
    const std::string end = "C: DELE 1\nS: +OK\nC: QUIT\nS: +OK\n";
    EXPECT_EQ(office.Fetch(start + top(1, "Spam") + top(2, "later") + top(3, "never") +
                           "C: TOP 4 *\nS: -ERR\nC: RETR 4\nS: +OK\nS: Subject: 4\nS:\nS: .\n" + end),
              "");
    EXPECT_EQ(office.Fetch(start + top(1, "Spam") + top(2, "later") + end), "");
    EXPECT_EQ(In("Inbox"), Subjects{"4"});
    // What a rule has left on the server stays there.
    office.account->Set(AccountProperty::LeaveForDays, true);
    office.account->Set(AccountProperty::LeaveDays, 14);
    test.clock.Advance(std::chrono::days(15));
    EXPECT_EQ(office.Fetch(start + top(1, "Spam") + top(2, "later") +
                           "C: DELE 1\nS: +OK\nC: DELE 4\nS: +OK\nC: QUIT\nS: +OK\n"),
              "");
    EXPECT_THAT(Log(), HasSubstr("is marked for DELETION by the filter \"kill\""));
    EXPECT_THAT(Log(), HasSubstr("filter \"broken\". Cannot load signal strings"));
}

TEST_F(Rules, NeverLeaveSentMailInTheOutbox) {
    Use(Rule("1", "0`2`0`filed", "MoveMessage AutoFolder folder Filed") +
            Rule("slow", "0`2`0`slow", "RunExternal Wait CmdLine <<sleep 1000>>") +
            Rule("2", "", "MoveMessage folder Missing"),
        RuleSetKind::Outgoing);
    std::string script = "S: 220 ready\nC: EHLO *\nS: 250 ok\n";
    for (const char* subject : {"slow", "filed", "failed"}) {
        office.Queue(Mail(subject));
        script +=
            "C: MAIL *\nS: 250 ok\nC: RCPT *\nS: 250 ok\nC: DATA\nS: 354 go\nC: *\nC: *\nC: *\nC:\nC: "
            "Hello\nC: .\nS: 250 ok\n";
    }
    EXPECT_EQ(office.Send(script + "C: QUIT\nS: 221 bye\n"), "");
    EXPECT_EQ(In("Filed"), Subjects{"filed"});
    EXPECT_EQ(office.Subjects(tree.Sent()), (Subjects{"failed", "slow"}));
    EXPECT_THAT(office.Subjects(tree.Outbox()), IsEmpty());
}

TEST_F(Rules, SeeTheFilesThatAnOwnMessageOnlyNames) {
    std::ofstream(Path("report.txt")) << "figures";
    Use(Rule("r", "0`9`0`report.*", "Forward MIME template t address f@x.org|IsSendQueue"),
        RuleSetKind::Outgoing);
    office.Queue(Mail("out", "X-JOX-FILES: " + Path("report.txt") + "\r\n\r\ntext\r\n"));
    ArrivedMessage sent{tree.Outbox()->Handle(), MessagesIn(tree.Outbox()).at(0)->record.number};
    rules.runner.FilterMessages({&sent, 1}, {{RuleSetKind::Outgoing}}, {});
    ASSERT_EQ(MessagesIn(tree.Outbox()).size(), 2u) << Log();
    EXPECT_THAT(Bytes(MessagesIn(tree.Outbox())[1]), Not(HasSubstr(Path("report.txt"))));
}

TEST_F(Rules, FollowRenamedFoldersAndAccounts) {
    Folder("Work\\Sub");
    Use(Rule(
        "r", "0`17`0`/5C/5CAnn/5CWork",
        "UID: r|MoveMessage folder <<\\\\Ann\\Work\\Sub>>|CopyMessage folder Work2|CopyMessage folder work"));
    const auto before = rules.offices.GetSnapshot(*tree.Inbox());
    ASSERT_TRUE(tree.Rename(Folder("Work"), "Job"));
    ASSERT_TRUE(office.store.RenameAccount(ann, "Eve"));
    const RuleRef rule = SortingOffices(office.store).FindRuleByUid(ann, "r");
    std::vector<std::string> paths;
    for (const TFilterAction& action : rule->actions) paths.push_back(action.As<StoreSettings>().folder);
    EXPECT_THAT(paths, ElementsAre(R"(\\Eve\Job\Sub)", "Work2", R"(\\Eve\Job)"));
    EXPECT_THAT(rule->GetFilterText(), HasSubstr("Eve/5CJob"));
    EXPECT_THAT(before->SetsOf(RuleSetKind::Incoming).own.GetEntries()[0].rule->GetFilterText(),
                HasSubstr("Work"));

    const fs::path home = ann.GetHomeDir();
    ASSERT_TRUE(office.store.RemoveAccount(ann, AccountList::Files::Keep));
    const auto findTarget = [&](TUser& account) {
        const RuleRef found = SortingOffices(office.store).FindRuleByUid(account, "r");
        return found->actions[0].As<StoreSettings>().folder;
    };
    const Ref<TUser> back = *office.store.AddAccount("Hal", MailProtocol::Pop3, home);
    EXPECT_EQ(findTarget(*back), R"(\\Hal\Job\Sub)");

    // Another account has that name by now.
    ASSERT_TRUE(office.store.RemoveAccount(*back, AccountList::Files::Keep));
    ASSERT_TRUE(office.store.AddAccount("Hal"));
    EXPECT_EQ(findTarget(**office.store.AddAccount("Ivy", MailProtocol::Pop3, home)), R"(\\Ivy\Job\Sub)");
}

TEST_F(Rules, StopWhenAConditionCannotBeAnswered) {
    const auto club = rules.books.CreateBook({.name = "Club"});
    ASSERT_TRUE(club);
    ASSERT_TRUE((*club)->AddItem({"Bob", "bob@x.org"}));
    const std::string mail = "From: bob@x.org\r\nSubject: from Bob\r\n\r\ntext\r\n";
    const auto survives = [&](const std::string& condition) {
        Use(Rule("save", condition, "Delete") + Rule("rest", "", "Delete"));
        const ArrivedMessage outcome = rules.Receive({mail}).at(0);
        return !outcome.deleted;
    };
    EXPECT_FALSE(survives("0`2`0`other"));         // Only the second rule deletes it.
    for (const char* condition : {"0`28`1`0`Klub", // no such book
                                  "0`12`Foes`1`0", // no such group
                                  "0`17`1`"})      // "not one of" no folder
        EXPECT_TRUE(survives(condition)) << condition;
    EXPECT_THAT(Log(), testing::AllOf(HasSubstr("\"Klub\""), HasSubstr("\"Foes\"")));

    // A "+" that belongs to a name is doubled.
    ASSERT_TRUE((*club)->Edit([](addrbook::BookEdit& edit) {
        const auto group = edit.CreateGroup("A+B");
        if (group) edit.AddMembers(*group, {edit.Contents().FindByAddress("bob@x.org").at(0)->id});
        return group ? Status() : group.error();
    }));
    EXPECT_TRUE(survives("0`12`A+B`1`0")); // There are no groups A and B.
    EXPECT_FALSE(survives("0`12`A++B`1`0"));

    // The book's file is on a disk that is not mounted.
    addrbook::AddressBooks books(office.store.Context().files, office.store.Context().dataFolder,
                                 office.store.Context().clock);
    const std::filesystem::path file = (*club)->FileName(), away = Path("away");
    std::filesystem::rename(file, away);
    const SourceContext context = MakeSourceContext(office.store, &books);
    EXPECT_FALSE(context.findContact("bob@x.org", "", "Club"));
    EXPECT_FALSE(context.findContact("bob@x.org", "", ""));
    EXPECT_FALSE(books.FindBook("Club") && books.FindBook("Club")->AddItem({"Eve", "eve@x.org"}));
    EXPECT_FALSE(std::filesystem::exists(file));
    std::filesystem::rename(away, file);
    EXPECT_EQ(context.findContact("bob@x.org", "A++B", "Club").ValueOr({}), "Bob");
    TakeNotices();
}

TEST_F(Rules, LetNewMailWaitForAMissingAddressBook) {
    const auto club = rules.books.CreateBook({.name = "Club"});
    ASSERT_TRUE(club && (*club)->AddItem({"Bob", "bob@x.org"}));
    Folder("Family");
    Folder("Rest");
    Use(Rule("known", "0`28`0`0`Club", "IsContinue|Flag") +
        Rule("family", "0`28`0`0`Club\r\n0`2`0`family", R"(MoveMessage folder <<\\Ann\Family>>)") +
        Rule("rest", "", R"(MoveMessage folder <<\\Ann\Rest>>)"));
    ASSERT_TRUE(office.store.AddAccount("Ivy")); // Its first rule asks all books, but is inactive.
    EXPECT_THAT(rules.offices.FindRulesFor(**club), ElementsAre("known", "family"));
    const fs::path file = (*club)->FileName();
    ASSERT_TRUE(rules.books.CloseBook(*club));

    const std::vector<ArrivedMessage> outcomes = rules.Receive({Mail("family"), Mail("other")});
    EXPECT_TRUE(outcomes.at(0).postponed);
    EXPECT_EQ(In("Rest"), Subjects{"other"}) << "the family's rule does not fit it";
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("\"known\" was passed over"),
                                           HasSubstr("waits for the rule \"family\"")));
    const std::string before = Log();
    rules.Receive({});
    EXPECT_EQ(Log(), before);
    EXPECT_THAT(TakeNotices(), IsEmpty());
    EXPECT_EQ(In("Inbox"), Subjects{"family"});
    ArrivedMessage again{tree.Inbox()->Handle(), outcomes.at(0).number};
    EXPECT_THAT(rules.runner.FilterMessages({&again, 1}, {{RuleSetKind::Incoming}, RunMode::Manual}, {}),
                ElementsAre(HasSubstr("\"family\"")));

    ASSERT_TRUE(rules.books.OpenBook(file));
    rules.Receive({});
    EXPECT_EQ(In("Family"), Subjects{"family"});
    EXPECT_TRUE(MessagesIn(&Folder("Family")).at(0)->record.Is(MessageFlag::Flagged));

    // What a rule has done already is not put off.
    Use(Rule("colour", "", "IsContinue|Flag") + Rule("lost", "0`28`0`0`Klub", "Delete"));
    EXPECT_FALSE(rules.Receive({Mail("flagged")}).at(0).postponed);
    EXPECT_TRUE(MessagesIn(tree.Inbox()).at(0)->record.Is(MessageFlag::Flagged));

    // The Trash loses nothing, so junk still goes there if an earlier rule was only passed over.
    for (const auto& [action, leaves] : {std::pair("MoveMessage folder Trash", true), {"Delete", false}}) {
        Use(Rule("known", "0`28`0`0`Klub", "IsContinue|Flag") + Rule("junk", "", action));
        const ArrivedMessage outcome = rules.Receive({Mail("junk")}).at(0);
        EXPECT_EQ(outcome.movedTo || outcome.deleted, leaves) << action;
    }
    TakeNotices();
}

TEST_F(Rules, FollowRenamedBooksAndGroups) {
    Use(Rule("r", "0`28`1`0`Club, Other\r\n0`12`Friends+Foes`1`0"));
    rules.offices.FollowBookName({false, "Club", "Society"}, false);
    rules.offices.FollowBookName({true, "friends", "Pals"}, true);
    rules.offices.FollowBookName({true, "Foes", "C++"}, false);
    const std::string text = SortingOffices(office.store)
                                 .GetFilterList(ann, RuleSetKind::Incoming)
                                 .GetEntries()[0]
                                 .rule->GetFilterText();
    EXPECT_THAT(text, testing::AllOf(HasSubstr("Society, Other"), HasSubstr("Friends+Pals+C++++")));
}

TEST_F(Rules, KeepTheirFoldersWhenThoseAreRenamedOrDeleted) {
    Folder("Safe");
    Folder("Doomed");
    Use(Rule("r", "0`17`1`/5C/5CAnn/5CSafe;/5C/5CAnn/5CDoomed", R"(MoveMessage folder <<\\Ann\Doomed>>)"));
    EXPECT_THAT(rules.offices.FindRulesFor(Folder("Doomed")), ElementsAre("r"));
    ASSERT_TRUE(tree.Rename(Folder("Safe"), "Safe; keep"));
    ASSERT_TRUE(tree.Remove(Folder("Doomed")));
    const RuleRef rule = rules.offices.GetFilterList(ann, RuleSetKind::Incoming).GetEntries()[0].rule;
    EXPECT_EQ(rule->actions[0].As<StoreSettings>().folder, R"(\\Ann\Doomed)");
    const auto matches = [&](std::string_view path) {
        return Refilter(Folder(path), {{RuleSetKind::Incoming}});
    };
    EXPECT_THAT(matches("Safe; keep"), IsEmpty());
    EXPECT_THAT(matches("Elsewhere"), ElementsAre("r"));
}

TEST_F(Rules, GetNewIdsWhenTwoHaveTheSameAndRunFromTheirOwnersFile) {
    const Ref<TUser> bob = *office.store.AddAccount("Bob");
    Use(Rule("shared", "", "UID: same"), RuleSetKind::Read, &office.store.Root());
    rules.offices.TakeOverRule(ann, "same");
    Use(Rule("bob's", "", "UID: same"), RuleSetKind::Read, bob.get());
    const std::uint32_t id = rules.offices.GetFilterList(*bob, RuleSetKind::Read).GetEntries()[0].storageId;
    ASSERT_TRUE(rules.offices.SetFilterList(
        ann, RuleSetKind::Read, TMsgFilterList({{.storageId = id, .owner = bob->GetAccountId()}})));
    SortingOffices restarted(office.store);
    const RuleRef foreign = restarted.GetFilterList(ann, RuleSetKind::Read).GetEntries().at(0).rule;
    ASSERT_TRUE(foreign);
    EXPECT_EQ(foreign->name, "bob's");
    EXPECT_NE(foreign->uid, "same");
    EXPECT_FALSE(SortingOffices::IsRuleTakenOver(ann, "same"));
}

TEST_F(Rules, AreConvertedOnceAndNeverDeleted) {
    using namespace std::string_literals;
    const fs::path old = ann.GetHomeDir() / "ACCOUNT.SRX", file = ann.GetFile(DataFiles::AccountFilters);
    std::ofstream(old) << "\2\1\2\1\2\1\2\3Old\2\3\2\3"
                          "20a\2\x12\2\4Work\2\0"s;
    Folder("Work");
    rules.Receive({Mail("a"), Mail("b")});
    EXPECT_EQ(In("Work"), Subjects{"a"});
    EXPECT_TRUE(fs::exists(old));

    fs::last_write_time(file, fs::file_time_type::clock::from_sys(std::chrono::sys_seconds(
                                  std::chrono::sys_days(std::chrono::year(2004) / 8 / 1))));
    const TMsgFilterList list = rules.offices.GetFilterList(ann, RuleSetKind::Incoming);
    ASSERT_EQ(list.GetCount(), 2u);
    EXPECT_EQ(list.GetEntries()[1].rule->name, "<Known>");
    EXPECT_THAT(TakeNotices(), IsEmpty());

    Harm(file, Damage::Noise);
    const std::string noise = ReadFile(file);
    rules.offices.FindRuleByUid(ann, "");
    EXPECT_THAT(TakeNotices(), Not(IsEmpty()));
    EXPECT_TRUE(std::ranges::any_of(fs::directory_iterator(ann.GetHomeDir()),
                                    [&](const auto& entry) { return ReadFile(entry.path()) == noise; }));
}

TEST_F(Rules, OfAnOlderProgramFindTheirFoldersAgain) {
    const auto record = [](char tag, const std::string& value) {
        return std::string{2, tag, 2, char(value.size())} + value;
    };
    const struct {
        const char* name;
        MailProtocol protocol;
        std::string source, stored, used;
    } kCases[] = {
        // The server has yet to list its folders.
        {"Eve", MailProtocol::Imap, R"(\\Eve\Inbox)", R"(\\Eve\Work)", R"(\\Eve\Work)"},
        // The account had another name.
        {"Fay", MailProtocol::Pop3, R"(\\Home\Inbox)", R"(\\Home\Trash)", R"(\\Fay\Trash)"},
        // Another account has that name now.
        {"Gus", MailProtocol::Pop3, R"(\\Ann\Inbox)", R"(\\Ann\Trash)", R"(\\Gus\Trash)"},
    };
    for (const auto& each : kCases) {
        const fs::path home = test.context.dataFolder / each.name;
        fs::create_directory(home);
        std::ofstream(home / "ACCOUNT.SRX") << "\2\1\2\1" + record(1, "Old") + record(2, each.source) +
                                                   record(3, "20a") + record(18, each.stored) +
                                                   std::string("\2\0", 2);
        const Ref<TUser> account = *office.store.AddAccount(each.name, each.protocol, home);
        const TMsgFilterList list = rules.offices.GetFilterList(*account, RuleSetKind::Incoming);
        ASSERT_GT(list.GetCount(), 0u);
        const std::vector<TFilterAction>& actions = list.GetEntries()[0].rule->actions;
        ASSERT_EQ(actions.size(), 1u) << each.stored;
        EXPECT_EQ(std::get<StoreSettings>(actions[0].settings).folder, each.used);
    }
}

TEST_F(Rules, AreUsedWhileTheirDiskIsMissingAndReadWhenItIsBack) {
    Use(Rule("r", ""));
    const fs::path home = ann.GetHomeDir(), away = test.folder / "away";
    fs::rename(home, away);
    SortingOffices started(office.store);
    EXPECT_EQ(started.GetFilterList(ann, RuleSetKind::Incoming).GetCount(), 0u);
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("mounting its disk")));
    EXPECT_EQ(rules.offices.GetFilterList(ann, RuleSetKind::Incoming).GetCount(), 1u);
    EXPECT_FALSE(fs::exists(home));

    // An account may have no rules yet.
    fs::remove(away / ann.GetFile(DataFiles::AccountFilters).filename());
    fs::rename(away, home);
    EXPECT_TRUE(started.SetFilterList(ann, RuleSetKind::Incoming, rules.Parse(Rule("new", ""))));
    EXPECT_THAT(TakeNotices(), IsEmpty());
}

// The disk fills up or the program dies at one point after another.
TEST(Arrivals, MeetTheRulesExactlyOnceWhateverBreaks) {
    for (const bool isFull : {false, true})
        for (std::uint64_t sectors = 1, untouched = 0; untouched == 0; sectors += isFull ? 23 : 4) {
            TestContext test;
            const auto run = [&](StoredFiles& files,
                                 const std::function<void(TestRules&, FolderTree&)>& work) {
                MailStore store({test.context.dataFolder, files, test.secrets, test.clock, test.mainQueue});
                ASSERT_TRUE(store.Load());
                const Ref<TUser> ann =
                    store.Accounts().All().empty() ? *store.AddAccount("Ann") : store.Accounts().All()[0];
                TestRules rules(store, *ann);
                work(rules, store.Folders(*ann));
            };
            CrashFiles failing(test.key, UINT64_MAX);
            failing.kind = isFull ? ErrorKind::NoSpace : ErrorKind::Other;
            run(failing, [&](TestRules& rules, FolderTree& tree) {
                const std::string text =
                    Rule("r", "0`16`1`1\n0`2`0`move",
                         "ToggleFlagged|CopyMessage folder Copies|MoveMessage folder Moved") +
                    Rule("s", "", "ToggleFlagged");
                ASSERT_TRUE(
                    rules.offices.SetFilterList(rules.account, RuleSetKind::Incoming, rules.Parse(text)));
                ASSERT_TRUE(tree.Add(tree.Root(), "Copies") && tree.Add(tree.Root(), "Moved"));
                std::vector<ArrivedMessage> arrived;
                for (const char* subject : {"move", "stay", "move"}) {
                    NewMessage message = NewMessage::FromBytes(Mail(subject));
                    message.flags = MessageFlag::AwaitsRules;
                    message.serverId = std::to_string(arrived.size());
                    arrived.push_back(
                        {tree.Inbox()->Handle(), *tree.Inbox()->Handle()->OpenBase()->AddMessage(message)});
                }
                failing.GiveRoom(sectors * CrashFiles::kSector);
                rules.runner.FilterMessages(arrived, {{RuleSetKind::Incoming}}, {});
                untouched = arrived[2].movedTo && failing.Replace(test.folder / "probe", "x");
            });
            run(test.files, [&](TestRules& rules, FolderTree& tree) {
                rules.Receive({});
                SCOPED_TRACE(testing::Message() << sectors << (isFull ? " sectors, full" : " sectors"));
                for (const auto& [path, count] : {std::pair{"Inbox", 1}, {"Copies", 2}, {"Moved", 2}}) {
                    const auto messages = MessagesIn(tree.FindByPath(path));
                    EXPECT_EQ(messages.size(), count) << path;
                    for (const auto& message : messages)
                        EXPECT_TRUE(message->record.Is(MessageFlag::Flagged)) << path;
                }
            });
            ASSERT_LT(sectors, 1000u);
        }
    TakeNotices();
}

// After the crash, the message awaits the rules, or it has lost its flag and arrives again.
TEST(Arrivals, AreForwardedOnceWhateverBreaks) {
    const std::string fields = "Date: Mon, 4 May 2026 08:00:00 +0000\r\nMessage-ID: ";
    const std::string first = Mail("1", fields + "<1@x>\r\n\r\nHello\r\n"),
                      second = Mail("2", fields + "<2@x>\r\n\r\nHello\r\n");
    for (const bool awaitsRules : {false, true}) {
        const std::string more = awaitsRules ? "|Redirect address r@x.org" : "";
        const std::size_t each = awaitsRules ? 2 : 1;
        bool isDone = false;
        for (std::uint64_t sectors = 1; !isDone; ++sectors) {
            TestContext test;
            const auto run = [&](StoredFiles& files,
                                 const std::function<void(TestRules&, FolderTree&)>& work) {
                MailStore store({test.context.dataFolder, files, test.secrets, test.clock, test.mainQueue});
                ASSERT_TRUE(store.Load());
                const Ref<TUser> ann =
                    store.Accounts().All().empty() ? *store.AddAccount("Ann") : store.Accounts().All()[0];
                TestRules rules(store, *ann);
                work(rules, store.Folders(*ann));
            };
            run(test.files, [&](TestRules& rules, FolderTree& tree) {
                const std::string text =
                    Rule("r", "", "Forward template t address f@x.org|IsSendQueue" + more);
                ASSERT_TRUE(
                    rules.offices.SetFilterList(rules.account, RuleSetKind::Incoming, rules.Parse(text)));
                rules.Receive({first});
                ASSERT_EQ(MessagesIn(tree.Outbox()).size(), each);
            });
            CrashFiles failing(test.key, UINT64_MAX);
            run(failing, [&](TestRules& rules, FolderTree& tree) {
                const Ref<FolderHandle> inbox = tree.Inbox()->Handle();
                NewMessage message = NewMessage::FromBytes(second);
                if (awaitsRules) message.flags = MessageFlag::AwaitsRules;
                ArrivedMessage arrived{inbox, *inbox->OpenBase()->AddMessage(message)};
                failing.GiveRoom(sectors * CrashFiles::kSector);
                isDone = rules.runner.FilterMessages({&arrived, 1}, {{RuleSetKind::Incoming}}, {})
                             .front()
                             .empty() &&
                         failing.Replace(test.folder / "probe", "x");
            });
            run(test.files, [&](TestRules& rules, FolderTree& tree) {
                rules.Receive(awaitsRules ? std::vector<std::string>() : std::vector{first, second});
                const std::size_t count = MessagesIn(tree.Outbox()).size();
                EXPECT_TRUE(count == 2 * each || (count == 1 && !isDone && !awaitsRules))
                    << sectors << " sectors, " << count << (awaitsRules ? ", awaiting" : "");
            });
            ASSERT_LT(sectors, 100u);
        }
    }
    TakeNotices();
}

}
}
