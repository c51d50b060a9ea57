// What only large providers do, or do differently.

#include "ImapFixture.h"
#include "addrbook/AddressBooks.h"
#include "filters/run/BaseMsgSource.h"
#include "filters/run/ConditionLookups.h"
#include "filters/run/RuleRunner.h"
#include "filters/run/SortingOffices.h"
#include "imap/folders/MirrorTask.h"
#include "plugins/antivirus/FolderCheck.h"
#include "store/folders/FolderIdList.h"
#include "templates/TemplateHelp.h"

namespace mailer::imap {
namespace {

INSTANTIATE_TEST_SUITE_P(Profiles, Provider, ::testing::ValuesIn(ProviderServer::kProfiles),
                         [](const auto& test) { return std::string(test.param); });

// Returns the names of the mailboxes with this use.
std::string FoldersFor(const FolderTree& tree, SpecialUse use) {
    std::vector<std::string> names;
    for (const TMailFolder* folder : tree.All())
        if (folder->GetSpecialUse() == use) names.push_back(folder->Get(FolderProperty::ImapName));
    std::ranges::sort(names);
    return Join(names, ",");
}

TEST_P(Provider, TheFoldersHaveTheirUses) {
    const std::map<std::string, std::vector<std::string>> expected{
        {"gmail",
         {"[Gmail]/Gesendet", "[Gmail]/Papierkorb", "[Gmail]/Entw&APw-rfe", "[Gmail]/Spam",
          "[Gmail]/Alle Nachrichten", "[Gmail]/Markiert", "[Gmail]/Wichtig", ""}},
        {"exchange",
         {"Sent Items", "Deleted Items", "Drafts,Outbox", "Junk Email", "", "", "",
          "Calendar,Calendar/Birthdays"}},
        {"yahoo", {"Sent", "Trash", "Draft", "Bulk", "", "", "", ""}},
        {"icloud", {"Sent Messages", "Deleted Messages", "Drafts", "Junk", "", "", "", ""}},
        {"zoho", {"Sent", "Trash", "Drafts", "Spam", "", "", "", ""}},
        {"small", {"INBOX.Sent", "INBOX.Trash", "INBOX.Drafts", "INBOX.Junk", "", "", "", ""}},
    };
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    int use = static_cast<int>(SpecialUse::Sent);
    for (const std::string& names : expected.at(GetParam()))
        EXPECT_EQ(FoldersFor(engine->Tree(), SpecialUse(use++)), names);
    EXPECT_EQ(FindImapFolder(engine->Tree(), "INBOX")->GetSpecialUse(), SpecialUse::None);
}

// It may be a colleague's, or may have been there before. Emptying the Trash would delete what it holds.
TEST_P(Provider, AnotherTrashDoesNotTakeThePlaceOfADeletedOne) {
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const std::string trash = engine->Tree().Trash()->Get(FolderProperty::ImapName);
    const std::string others[] = {"Mailbox(profile.delimiter.join(['shared', 'bob', 'Trash']), '\\\\Trash')",
                                  "Mailbox('Old', '\\\\Trash')"};
    for (const std::string& other : others) {
        SCOPED_TRACE(other);
        Other("other = " + other + "; mailboxes.append(other)");
        if (&other == &others[1]) {
            ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
        }
        Other("own = find_mailbox(profile.trash); mailboxes.remove(own)");
        ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
        EXPECT_EQ(engine->Tree().Trash()->Get(FolderProperty::ImapName), trash);
        Other("mailboxes.remove(other); mailboxes.append(own)");
    }
}

TEST_P(Provider, AFolderThatCannotBeSubscribedIsListedHere) {
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    Other("refuse('SUBSCRIBE', 'NO Not here', 1000); refuse('UNSUBSCRIBE', 'NO Not here', 1000)");
    const TreeTask made = MakeCreateFolderTask("", {.name = "New", .rawParent = "INBOX"});
    EXPECT_TRUE(engine->Run(made));
    TMailFolder* folder = FindImapFolder(engine->Tree(), made->created);
    ASSERT_TRUE(folder);
    EXPECT_THAT(made->refusedSubscriptions, ::testing::ElementsAre(HasSubstr("Not here"), HasSubstr("only")));
    // A rule files its mail there.
    const auto path =
        engine->OnWorker([&] { return engine->service->EnsureFolderForPath(Account(), "Inbox\\Work", {}); });
    ASSERT_TRUE(path);
    const TMailFolder* filed = engine->store.FindFolder(*path);
    EXPECT_TRUE(filed && filed->IsImap()) << *path;

    Other("find_mailbox('" + made->created + "').subscribed = True");
    const TreeTask left = MakeSubscribeFoldersTask("", {{made->created, false}});
    EXPECT_TRUE(engine->Run(left));
    EXPECT_THAT(left->refusedSubscriptions, ::testing::ElementsAre(HasSubstr("Not here")));
}

TEST_P(Provider, ARuleMakesItsFolderWhereTheServerKeepsThem) {
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const auto path =
        engine->OnWorker([&] { return engine->service->EnsureFolderForPath(Account(), "Bob", {}); });
    ASSERT_TRUE(path) << path.error().text;
    EXPECT_EQ(engine->store.FindFolder(*path)->Get(FolderProperty::ImapName),
              GetParam() == std::string("small") ? "INBOX.Bob" : "Bob");
}

TEST_P(Provider, WhatIsDeletedOfflineMovesToTheTrashLater) {
    Other("add('INBOX', 'a', 'b', 'c')");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(Synced(Inbox()), "a: b: c:");
    const auto restored = Find(Inbox(), "b");
    Other("leave()");
    const auto remove = [&](const char* subject) {
        return engine->Run(*engine->actions.CreateMsgDeleteAction(Inbox(), Find(Inbox(), subject),
                                                                  MailActions::DeleteHow::ToTrash));
    };
    EXPECT_TRUE(remove("a").AllDone());
    EXPECT_TRUE(remove("b").AllDone());
    EXPECT_EQ(Local(Inbox()), "a:DS b:DS c:");
    Start(); // The wish survives the end of the program.
    EXPECT_TRUE(
        engine->Run(engine->actions.SetValues(Inbox(), restored, {.clearFlags = MessageFlag::Deleted}))
            .AllDone());
    Other("mailboxes.remove(find_mailbox(profile.trash)); come_back()"); // It is created again.
    EXPECT_TRUE(Eventually([&] { return Synced(Inbox()) == "b:S c:"; })) << Local(Inbox());
    EXPECT_EQ(OnServer("INBOX"), "b:S c:");
    EXPECT_EQ(Other("show(profile.trash)"), "a:S");
    if (GetParam() == std::string("gmail")) {
        EXPECT_EQ(OnServer("[Gmail]/Alle Nachrichten"), "b:S c:");
    }
}

TEST_P(Provider, WhatABusyServerRefusesToDeleteMovesToTheTrashLater) {
    Other("add('INBOX', 'a')");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(Synced(Inbox()), "a:");
    Other(R"(
for command in 'UID MOVE', 'UID COPY':
    refuse(command, 'NO Request is throttled. Suggested Backoff Time: 200 milliseconds')
)");
    EXPECT_TRUE(engine
                    ->Run(*engine->actions.CreateMsgDeleteAction(Inbox(), Find(Inbox(), "a"),
                                                                 MailActions::DeleteHow::ToTrash))
                    .AllDone());
    EXPECT_TRUE(Eventually([&] { return Other("show(profile.trash)") == "a:S"; })) << OnServer("INBOX");
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

TEST_P(Provider, ReadingInAReadOnlyMailboxRaisesNoNotice) {
    Other("add('INBOX', 'a')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    GoOffline();
    link->Forge("PERMANENTFLAGS [(].*[)]\\]", "PERMANENTFLAGS ()]");
    Other("refuse('UID STORE', 'NO [NOPERM] Permission denied')");
    Set(Inbox(), "a", {.setFlags = MessageFlag::Read});
    EXPECT_EQ(Synced(Inbox()), "a:");
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

TEST_P(Provider, AnInterruptedMoveToTheTrashMakesOneCopy) {
    Other("add('INBOX', 'a', 'b')");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    Other("leave()");
    EXPECT_TRUE(engine
                    ->Run(*engine->actions.CreateMsgDeleteAction(Inbox(), Find(Inbox()),
                                                                 MailActions::DeleteHow::ToTrash))
                    .AllDone());
    Other("cut('UID MOVE'); cut('UID COPY'); cut('UID STORE'); come_back()");
    // Without MOVE, a copy that the server has not named could be another one, so the original stays.
    const std::string left = GetParam() == std::string("icloud") ? "a:DS b:DS" : "";
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == left; })) << OnServer("INBOX");
    EXPECT_EQ(Other("show(profile.trash)"), "a:S b:S");
}

// With the rules of the program.
class RulesAtProvider : public Provider {
protected:
    struct Rules {
        explicit Rules(ImapEngine& engine) : engine(engine) { runner.Register(engine.actions); }
        ~Rules() { runner.StopThreads(); }

        ImapEngine& engine;
        const StoreContext& context = engine.store.Context();
        addrbook::AddressBooks books{context.files, context.dataFolder, context.clock};
        templates::TemplateHelp help{.maker = {context.clock}, .store = &engine.store, .books = &books};
        filters::RuleServices services{engine.actions, engine.tags, help,
                                       filters::MakeSourceContext(engine.store, &books)};
        filters::SortingOffices offices{engine.store};
        filters::RuleRunner runner{offices, services};
    };

    void SetUp() override {
        Provider::SetUp();
        rules.emplace(*engine);
    }
    void TearDown() override {
        engine->service->Stop();
        rules.reset();
        Provider::TearDown();
    }
    // Ends the program in the order of its exit, and starts it again.
    void Restart() {
        rules->runner.RequestStop();
        engine->service->Stop();
        rules.reset();
        Start();
        rules.emplace(*engine);
    }
    void RunRulesUntilServerLeaves() {
        const Status listed = engine->Sync(Inbox()); // A rule may already run before the listing ends.
        EXPECT_TRUE(Eventually([&] { return Other("print(is_away, end='')") == "True"; }))
            << (listed ? "" : listed.error().text);
    }
    std::optional<unsigned> GetRuleFlags(const FolderHandle& folder, std::stop_token stop) override {
        if (!isMainThreadOpen) return std::nullopt;
        const auto ask = [this, number = folder.FolderNumber()] {
            return rules->offices.GetSnapshot(*engine->store.FindFolderByNumber(number))
                ->GetServerSearchFlags();
        };
        return queue->Call(ask, stop).value_or(std::nullopt);
    }

    std::shared_ptr<const filters::TMessageFilter> MakeRule(const std::string& action,
                                                            const std::string& condition, bool onlyInbox) {
        const std::string text =
            "beginFilter\nName: r\nFilter: " + condition + "\n" + action + "\nIsActive\nendFilter\n";
        std::string_view rest = text;
        const auto rule = std::make_shared<filters::TMessageFilter>();
        filters::ReadRuleText(*rule, rest, rules->offices.TextContext());
        if (onlyInbox) {
            TFolderIDList inbox;
            inbox.Add(Inbox());
            rule->folderFlags = filters::TMessageFilter::OnlyListedFolders;
            rule->folders = inbox.GetText(engine->store);
        }
        return rule;
    }
    // Makes a rule for new mail, usually for texts that contain "urgent".
    void Use(const std::string& action, const std::string& condition = "0`4`0`urgent",
             bool onlyInbox = false) {
        ASSERT_TRUE(rules->offices.SetFilterList(
            Account(), filters::RuleSetKind::Incoming,
            filters::TMsgFilterList({{MakeRule(action, condition, onlyInbox), 0}})));
    }
    // Returns whether no listed message awaits the rules any more.
    bool HasFiltered() {
        bool isDone = true;
        for (const TMailFolder* folder : engine->Tree().All()) {
            if (!folder->IsImap()) continue;
            EXPECT_TRUE(folder->Handle()->OpenBase()->ForEach({.require = MessageFlag::AwaitsRules},
                                                              [&](const auto&) { return isDone = false; }));
        }
        return isDone;
    }
    // Returns which of these words the messages in the Inbox contain that are not deleted.
    std::string WordsInInbox(const std::string& words) {
        return Other(
            "texts = [each.message.raw for each in find_mailbox('INBOX').entries if '\\\\Deleted' not in "
            "each.flags]\nprint(*(word for word in '" +
            words + "'.split() for text in texts if word.encode() in text), end='')");
    }

    std::optional<Rules> rules;
    std::atomic<bool> isMainThreadOpen = true;
};
INSTANTIATE_TEST_SUITE_P(Profiles, RulesAtProvider, ::testing::ValuesIn(ProviderServer::kProfiles),
                         [](const auto& test) { return std::string(test.param); });

TEST_P(RulesAtProvider, NewMailInSpecialFoldersStaysThere) {
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    for (const TMailFolder* folder : engine->Tree().All())
        if (folder->IsImap() && GetPresence(*folder) == Mailbox::Presence::Selectable) {
            ASSERT_TRUE(engine->Sync(*folder));
        }
    const std::string work = GetParam() == std::string("small") ? "INBOX.Work" : "Work";
    const std::string path = FindImapFolder(engine->Tree(), work)->GetRelativePath();
    Use("MoveMessage folder " + ReplaceAll(path, "\\", "\\5C"));
    // The server files one message as junk, and the phone has sent one and deleted another.
    Other(R"(
junk = next(box.name for box in mailboxes if 'Junk' in box.name + box.attributes)
for name, subject in ((junk, 'spam'), (profile.sent, 'mine'), (profile.trash, 'gone'), ('INBOX', 'new')):
    add(name, subject, body='urgent')
)");
    // "All Mail" may be listed before the Inbox.
    std::vector<TMailFolder*> folders = engine->Tree().All();
    std::ranges::stable_partition(folders, [this](const auto* folder) { return folder != &Inbox(); });
    for (const TMailFolder* folder : folders)
        if (folder->IsImap() && GetPresence(*folder) == Mailbox::Presence::Selectable) {
            ASSERT_TRUE(engine->Sync(*folder));
        }
    EXPECT_TRUE(Eventually([&] { return OnServer(work) == "new:"; })) << OnServer(work);
    EXPECT_EQ(Other("show(junk); show(profile.sent); show(profile.trash)"), "spam:mine:gone:");
}

TEST_P(RulesAtProvider, WhatARuleDeletesGoesToTheTrash) {
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(Synced(Inbox()), "");
    Use("Delete");
    Other("add('INBOX', 'a', body='urgent'); add('INBOX', 'b')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    EXPECT_TRUE(Eventually([&] { return Other("show(profile.trash)") == "a:S"; })) << OnServer("INBOX");
    EXPECT_TRUE(Eventually([&] { return WordsInInbox("urgent Subject") == "Subject"; }))
        << WordsInInbox("urgent Subject");

    // The user filters the Inbox again while the server is away.
    EXPECT_TRUE(Eventually([&] { return HasFiltered(); }));
    Use("Flag\nDelete", "0`2`0`b");
    Other("leave()");
    EXPECT_TRUE(Eventually([&] { return engine->service->Locate(*Inbox().Handle()).account->IsAway(); }));
    rules->runner.Start(Inbox().Handle(), Find(Inbox(), "b"), {{filters::RuleSetKind::Incoming}});
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "b:DS"; })) << Local(Inbox());
    Other("come_back()");
    EXPECT_TRUE(Eventually([&] { return Other("show(profile.trash)") == "a:S b:S"; }))
        << Other("show(profile.trash)");
    EXPECT_THAT(TakeNotices(), ::testing::IsEmpty());
}

TEST_P(RulesAtProvider, ARuleDeletesNoMessageThatTheUserHasProtectedMeanwhile) {
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    Other("add('INBOX', 'a')");
    ASSERT_EQ(Synced(Inbox()), "a:");
    const Ref<FolderHandle> inbox = Inbox().Handle();
    filters::TBaseMsgSource message(rules->services, inbox,
                                    *inbox->OpenBase()->GetMessage(Find(Inbox(), "a").front()), "",
                                    {.trash = rules->offices.GetSnapshot(Inbox())->trash});
    message.DeleteMessage();
    EXPECT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Parked}).AllDone());
    EXPECT_TRUE(engine->OnWorker([&] { return message.Commit(), true; }));
    EXPECT_EQ(Synced(Inbox()), "a:");
    EXPECT_EQ(Other("show(profile.trash)"), "");
}

TEST_P(RulesAtProvider, NothingFollowsAFolderThatThePhoneMovesToTheTrash) {
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const std::string work = GetParam() == std::string("small") ? "INBOX.Work" : "Work";
    const TMailFolder &folder = *FindImapFolder(engine->Tree(), work), &sent = *engine->Tree().Sent();
    Use("MoveMessage folder " + ReplaceAll(folder.GetRelativePath(), "\\", "\\5C"), "0`2`0`new");
    Other("add('" + work + "', 'a', 'b'); add(profile.sent, 'c')");
    ASSERT_EQ(Synced(folder), "a: b:");
    ASSERT_EQ(Synced(sent), "c:");
    ASSERT_EQ(Synced(Inbox()), "");
    Other("for name in '" + work + R"(', profile.sent:
    below = profile.trash + profile.delimiter + name.split(profile.delimiter)[-1]
    find_mailbox(name).name = below
)");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_EQ(folder.Get(FolderProperty::ImapName), work);
    EXPECT_EQ(GetPresence(folder), Mailbox::Presence::Missing);
    Other("add('INBOX', 'new')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    EXPECT_TRUE(Eventually([&] { return HasFiltered(); }));
    EXPECT_EQ(OnServer("INBOX"), "new:");

    const auto store = engine->actions.CreateStoreAction(sent.Handle());
    store->messages = {NewMessage::FromBytes("Subject: mine\r\nMessage-ID: <mine@x>\r\n\r\nHello\r\n")};
    EXPECT_TRUE(engine->Run(store).AllDone());
    EXPECT_EQ(Other("show(profile.sent)"), "mine:");
    EXPECT_EQ(Synced(sent), "mine:");

    // Within the Trash, a folder is followed as anywhere else.
    TMailFolder* deleted = FindImapFolder(engine->Tree(), Other("print(below.replace(below.split(profile."
                                                                "delimiter)[-1], 'Work'), end='')"));
    ASSERT_TRUE(deleted);
    ASSERT_EQ(Synced(*deleted), "a: b:");
    Other("find_mailbox('" + deleted->Get(FolderProperty::ImapName) + "').name += '2'");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_EQ(deleted->GetName(), "Work2");
}

TEST_P(RulesAtProvider, AMessageIsPassedOnOnceTheServerHandsOutItsText) {
    std::atomic<int> sounds = 0;
    rules->services.beep = [&] { ++sounds; };
    Use("PlaySound SystemSound\nRedirect address eve@x\nIsSendQueue", "0`2`0`a");
    ASSERT_EQ(Synced(Inbox()), "");
    Other(R"(
fetch = Session.do_fetch
Session.do_fetch = lambda self, words, by_uid: (
    'NO Later' if 'PEEK[]' in str(words) else fetch(self, words, by_uid))
add('INBOX', 'a'))");
    ASSERT_TRUE(engine->Sync(Inbox()));
    EXPECT_TRUE(
        Eventually([&] { return Other("print(any('Later' in line for line in log), end='')") == "True"; }));
    const Ref<FolderHandle> outbox = engine->Tree().Outbox()->Handle();
    EXPECT_EQ(outbox->GetCounts().total, 0);
    Other("Session.do_fetch = fetch");
    EXPECT_TRUE(Eventually([&] { return engine->Sync(Inbox()) && outbox->GetCounts().total == 1; }));
    EXPECT_TRUE(Eventually([&] { return sounds == 1; }));
}

// The server has taken the mail, but the program was killed before it knew.
TEST_P(RulesAtProvider, NoForwardStaysADraftAfterACrash) {
    rules->help.actions = &engine->actions;
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    Account().Set(AccountProperty::ImapServerOutbox, true);
    Account().Set(AccountProperty::ImapOutboxPath,
                  GetParam() == std::string("small") ? "INBOX.Work" : "Work");
    engine->service->Update();
    Use("Forward template t address eve@x\nIsSendQueue", "0`2`0`a");
    for (const TMailFolder* folder : engine->Tree().All())
        if (folder->IsImap()) (void)engine->Sync(*folder);
    Other(R"(
append = Session.do_append
def hang_up(self, words):
    append(self, words)
    leave()
    raise ConnectionError
Session.do_append = hang_up
add('INBOX', 'a'))");
    RunRulesUntilServerLeaves();
    const std::vector<std::string> notes = Account().Retrieved().StartingWith("");
    ASSERT_FALSE(notes.empty());
    Restart();
    ASSERT_TRUE(Account().Retrieved().Add(notes)); // The exit has taken them back, unlike a crash.
    rules->help.actions = &engine->actions;
    Other("Session.do_append = append\ncome_back()");
    const Ref<FolderHandle> outbox = engine->Tree().Outbox()->Handle();
    ASSERT_TRUE(engine->Sync(*engine->Tree().Outbox()));
    EXPECT_EQ(outbox->GetParkedCount(), 1);
    EXPECT_TRUE(Eventually(
        [&] { return engine->Sync(Inbox()) && outbox->GetCounts().total - outbox->GetParkedCount() == 1; }));
}

// The user ends the connection, or the program, while it waits for a server that has just gone away.
TEST_P(RulesAtProvider, AnInterruptedMoveIsMadeLater) {
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const std::string work = GetParam() == std::string("small") ? "INBOX.Work" : "Work";
    const std::string path = FindImapFolder(engine->Tree(), work)->GetRelativePath();
    Use("MoveMessage folder " + ReplaceAll(path, "\\", "\\5C"), "0`2`0`a");
    ASSERT_EQ(Synced(Inbox()), "");
    Other(R"(
copying, moving = Session.do_copy, Session.do_move
def hang_up(self, words, by_uid):
    leave()
    raise ConnectionError)");
    for (const bool isExit : {false, true}) {
        Other("Session.do_copy = Session.do_move = hang_up\nadd('INBOX', 'a" + std::to_string(isExit) + "')");
        RunRulesUntilServerLeaves();
        if (isExit)
            Restart();
        else // The second call aborts what the first waits for.
            for (int calls = 0; calls < 2; ++calls) engine->service->Disconnect(Account());
        Other("Session.do_copy, Session.do_move = copying, moving\ncome_back()");
        EXPECT_TRUE(Eventually(
            [&] { return engine->Sync(Inbox()) && OnServer(work) == (isExit ? "a0: a1:" : "a0:"); }));
    }
}

TEST_P(RulesAtProvider, AnInterruptedMoveSparesWhatTheUserHasMoved) {
    const std::string prefix = GetParam() == std::string("small") ? "INBOX." : "";
    const std::string kept = prefix + "Kept";
    Other("create('" + kept + "')");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const std::string path = FindImapFolder(engine->Tree(), prefix + "Work")->GetRelativePath();
    Use("MoveMessage folder " + ReplaceAll(path, "\\", "\\5C"), "0`2`0`a");
    ASSERT_EQ(Synced(Inbox()), "");
    ASSERT_EQ(Synced(*FindImapFolder(engine->Tree(), kept)), "");
    Other(R"(
copying, moving = Session.do_copy, Session.do_move
def hang_up(self, words, by_uid):
    leave()
    raise ConnectionError
Session.do_copy = Session.do_move = hang_up
add('INBOX', 'a'))");
    RunRulesUntilServerLeaves();
    Restart();
    Other("Session.do_copy, Session.do_move = copying, moving\nmove('INBOX', 'a', '" + kept +
          "')\ncome_back()");
    const TMailFolder& folder = *FindImapFolder(engine->Tree(), kept);
    ASSERT_TRUE(Eventually([&] { return engine->Sync(folder) && folder.Handle()->GetCounts().total == 1; }));
    (void)folder.Handle()->OpenBase()->ForEach({}, [](const MessageRow& row) {
        EXPECT_FALSE(row.Record().Is(MessageFlag::AwaitsRules));
        return true;
    });
    EXPECT_EQ(OnServer(kept), "a:");
}

// The program was killed when the message was in the local folder, but still on the server.
TEST_P(RulesAtProvider, AnInterruptedMoveToALocalFolderEndsOnTheServerToo) {
    TMailFolder& common = **engine->store.MakeFolder("Common", engine->store.Root());
    Use("MoveMessage folder \\5C\\5C\\5CCommon");
    ASSERT_EQ(Synced(Inbox()), "");
    Other(R"(
fetch = Session.do_fetch
Session.do_fetch = lambda self, words, by_uid: (
    'NO Later' if 'PEEK[]' in str(words) else fetch(self, words, by_uid))
add('INBOX', 'a', body='urgent'))");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const auto countAttempts = [&] {
        return std::stoi(Other("print(sum('Later' in line for line in log), end='')"));
    };
    ASSERT_TRUE(Eventually([&] { return countAttempts() > 0; }));
    const std::string text = Other("sys.stdout.write(find('INBOX', 'a').message.raw.decode())");
    ASSERT_TRUE(common.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(text)));
    // The present attempt may have begun before that.
    const int before = countAttempts();
    ASSERT_TRUE(Eventually([&] { return engine->Sync(Inbox()) && countAttempts() > before + 1; }));
    Other("Session.do_fetch = fetch");
    EXPECT_TRUE(Eventually([&] { return engine->Sync(Inbox()) && WordsInInbox("urgent").empty(); }));
    EXPECT_EQ(Find(common).size(), 1u);
}

TEST_P(RulesAtProvider, DeletingFromTheServerSparesWhatOtherActionsKeep) {
    const TMailFolder& common = **engine->store.MakeFolder("Common", engine->store.Root());
    const std::string toCommon = " folder \\5C\\5C\\5CCommon";
    const struct {
        std::string otherAction;
        std::size_t inInbox, inCommon;
    } cases[] = {
        {"MoveMessage" + toCommon, 0, 1},
        {"CopyMessage" + toCommon, 0, 1},
        {"CreateFormatted template text" + toCommon + "\nMoveMessage" + toCommon, 0, 2},
        {"CopyMessage folder Missing", 1, 0},
        {"MoveMessage folder Inbox", 1, 0}, // as when the user runs the rules in the folder that they move to
        {"Park", 1, 0},
        {"Flag", 0, 0},
    };
    ASSERT_EQ(Synced(Inbox()), "");
    int next = 0;
    for (const auto& [otherAction, inInbox, inCommon] : cases) {
        SCOPED_TRACE(otherAction);
        const std::size_t before = Find(common).size();
        const std::string subject = "a" + std::to_string(next++);
        Use("DeleteFromServer\n" + otherAction, "0`2`0`a");
        Other("add('INBOX', '" + subject + "')");
        ASSERT_TRUE(engine->Sync(Inbox()));
        ASSERT_TRUE(Eventually([&] { return HasFiltered(); }));
        ASSERT_TRUE(Eventually([&] { return Find(common).size() - before == inCommon; }));
        ASSERT_TRUE(Eventually([&] { return Find(Inbox(), subject).size() == inInbox; }));
        const std::string left = inInbox == 0 ? "" : subject;
        ASSERT_TRUE(Eventually([&] { return WordsInInbox(subject) == left; })) << WordsInInbox(subject);
    }
}

TEST_P(RulesAtProvider, NoRedirectIsLostIfTheServerRefusesTheTextOnce) {
    Use("Redirect address eve@x\nIsSendQueue\nRedirect address bob@x\nIsSendQueue", "0`2`0`a");
    ASSERT_EQ(Synced(Inbox()), "");
    Other(R"(
fetch = Session.do_fetch
left = [1]
def once(self, words, by_uid):
    if 'PEEK[]' in str(words) and left:
        left.pop()
        return 'NO Later'
    return fetch(self, words, by_uid)
Session.do_fetch = once
add('INBOX', 'a'))");
    ASSERT_TRUE(engine->Sync(Inbox()));
    const Ref<FolderHandle> outbox = engine->Tree().Outbox()->Handle();
    EXPECT_TRUE(Eventually([&] { return engine->Sync(Inbox()) && outbox->GetCounts().total == 2; }));
    EXPECT_EQ(outbox->GetCounts().total, 2);
}

TEST_P(RulesAtProvider, NoForwardIsLostIfTheServerWithTheOutboxIsAway) {
    rules->help.actions = &engine->actions;
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    Account().Set(AccountProperty::ImapServerOutbox, true);
    Account().Set(AccountProperty::ImapOutboxPath,
                  GetParam() == std::string("small") ? "INBOX.Work" : "Work");
    engine->service->Update();
    const Ref<FolderHandle> outbox = engine->Tree().Outbox()->Handle();
    ASSERT_TRUE(outbox->IsServerFolder());
    Use("Forward template t address eve@x\nIsSendQueue", "0`2`0`a");
    ASSERT_EQ(Synced(Inbox()), "");
    // After that many attempts, the session gives up.
    Other(R"(
append, left = Session.do_append, [10]
def hang_up(self, words):
    if not left[0]: return append(self, words)
    left[0] -= 1
    raise ConnectionError
Session.do_append = hang_up
add('INBOX', 'a'))");
    // Otherwise, listing the Inbox again and again would hold up the Outbox.
    const auto listBoth = [&] { return engine->Sync(Inbox()) && engine->Sync(*engine->Tree().Outbox()); };
    EXPECT_TRUE(Eventually([&] { return listBoth() && outbox->GetCounts().total == 1; }));
}

// Labels, virtual folders and the server's own filters show one message in several folders.
TEST_P(RulesAtProvider, NewMailMeetsTheRulesOnceWhicheverFolderIsListedFirst) {
    std::atomic<int> sounds = 0, announced = 0;
    rules->services.beep = [&] { ++sounds; };
    engine->transfer.received = [&](const auto& folders) {
        for (const auto& [folder, count] : folders) announced += count;
    };
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(Synced(Inbox()), "");
    Other(R"(
work = next(box for box in mailboxes if box.name.endswith('Work'))
held = ''
fetch = Session.do_fetch
def fetch_unless_held(self, words, by_uid):
    isHeld = (held == 'inbox' and self.box is find_mailbox('INBOX') and 'ENVELOPE' in str(words)
              or held == 'texts' and 'PEEK[' in str(words))
    return 'NO Request is throttled' if isHeld else fetch(self, words, by_uid)
Session.do_fetch = fetch_unless_held
def file(subject):
    add('INBOX', subject, body='urgent')
    copy_entry(find_mailbox('INBOX'), find('INBOX', subject), work)
)");
    const auto listOthers = [&] {
        for (const TMailFolder* folder : engine->Tree().All())
            if (folder != &Inbox() && folder->IsImap() &&
                GetPresence(*folder) == Mailbox::Presence::Selectable) {
                ASSERT_TRUE(engine->Sync(*folder));
            }
    };
    struct Case {
        const char *subject, *condition;
        bool onlyInbox, needsTexts;
    };
    // The other folders are listed for the first time with the first message.
    for (const auto& [subject, condition, onlyInbox, needsTexts] :
         {Case{"first", "0`2`0`first", false, false}, Case{"any", "0`2`0`any", false, false},
          Case{"inbox", "0`2`0`inbox", true, false}, Case{"text", "0`4`0`urgent", false, true}}) {
        SCOPED_TRACE(subject);
        Use("PlaySound SystemSound", condition, onlyInbox);
        sounds = announced = 0;
        Other("held = 'inbox'; file('" + std::string(subject) + "')");
        listOthers();
        Other(needsTexts ? "held = 'texts'" : "held = ''");
        ASSERT_TRUE(engine->Sync(Inbox()));
        Other("held = ''");
        ASSERT_TRUE(Eventually([&] { return HasFiltered(); }));
        EXPECT_EQ(sounds, 1);
        EXPECT_EQ(announced, 1);
    }

    // What the phone moves later is not new.
    Use("PlaySound SystemSound", "0`2`0`moved", true);
    sounds = announced = 0;
    Other("add(work.name, 'moved')");
    listOthers();
    test.clock.Advance(2min);
    ASSERT_TRUE(engine->Sync(Inbox()));
    Other("move(work.name, 'moved', 'INBOX')");
    EXPECT_THAT(Synced(Inbox()), HasSubstr("moved:"));
    ASSERT_TRUE(Eventually([&] { return HasFiltered(); }));
    EXPECT_EQ(sounds, 0);
    EXPECT_EQ(announced, 1);
}

// Without MOVE, the original only gets a flag.
TEST_P(RulesAtProvider, NewMailThatThePhoneFilesMeetsTheRules) {
    std::atomic<int> sounds = 0;
    rules->services.beep = [&] { ++sounds; };
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    TMailFolder& work =
        *FindImapFolder(engine->Tree(), GetParam() == std::string("small") ? "INBOX.Work" : "Work");
    ASSERT_EQ(Synced(Inbox()), "");
    ASSERT_EQ(Synced(work), "");
    Use("PlaySound SystemSound");
    Other(R"(
work = next(box for box in mailboxes if box.name.endswith('Work'))
def file(subject):
    copy_entry(find_mailbox('INBOX'), find('INBOX', subject), work)
    mark('INBOX', subject, '\\Deleted')
fetch = Session.do_fetch
def refuse_texts(self, words, by_uid):
    return 'NO Request is throttled' if 'PEEK[' in str(words) else fetch(self, words, by_uid)
add('INBOX', 'before', body='urgent')
file('before'))");
    ASSERT_TRUE(engine->Sync(Inbox()));
    ASSERT_TRUE(engine->Sync(work));
    ASSERT_TRUE(Eventually([&] { return HasFiltered(); }));
    EXPECT_EQ(sounds, 1);

    // The phone is faster than the rules.
    Other("Session.do_fetch = refuse_texts\nadd('INBOX', 'after', body='urgent')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    Other("file('after')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    Other("Session.do_fetch = fetch");
    ASSERT_TRUE(Eventually([&] { return HasFiltered(); }));
    ASSERT_TRUE(engine->Sync(work));
    ASSERT_TRUE(Eventually([&] { return HasFiltered(); }));
    EXPECT_EQ(sounds, 2);
}

// The server does not report anything new in the folder, because nothing has changed there.
TEST_P(RulesAtProvider, InterruptedRulesGoOnInAQuietFolder) {
    std::atomic<int> sounds = 0;
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const std::string name = GetParam() == std::string("small") ? "INBOX.Work" : "Work";
    ASSERT_EQ(Synced(Inbox()), "");
    ASSERT_EQ(Synced(*FindImapFolder(engine->Tree(), name)), "");
    Use("PlaySound SystemSound");
    Other(R"(
fetch = Session.do_fetch
def hang_up(self, words, by_uid):
    if 'PEEK[' not in str(words): return fetch(self, words, by_uid)
    leave()
    raise ConnectionError)");
    for (const bool isExit : {false, true}) {
        SCOPED_TRACE(isExit);
        Other("Session.do_fetch = hang_up\nadd('" + name + "', 'a" + std::to_string(isExit) +
              "', body='urgent')");
        ASSERT_TRUE(engine->Sync(*FindImapFolder(engine->Tree(), name)));
        ASSERT_TRUE(Eventually([&] { return Other("print(is_away, end='')") == "True"; }));
        if (isExit)
            Restart();
        else // The second call aborts what the first waits for.
            for (int calls = 0; calls < 2; ++calls) engine->service->Disconnect(Account());
        ASSERT_TRUE(Eventually([&] { return !engine->service->IsConnected(Account()); }));
        rules->services.beep = [&] { ++sounds; };
        Other("Session.do_fetch = fetch\ncome_back()");
        ASSERT_TRUE(engine->Sync(Inbox()));
        EXPECT_TRUE(Eventually([&] { return HasFiltered(); }));
        EXPECT_EQ(sounds, 1 + isExit);
    }
}

// The main thread has stopped answering which rules there are, but the connections still work.
TEST_P(RulesAtProvider, WhatArrivesDuringTheExitMeetsTheRulesLater) {
    ASSERT_EQ(Synced(Inbox()), "");
    Use("PlaySound SystemSound");
    Other("add('INBOX', 'a', body='urgent')");
    engine->service->RequestStop();
    isMainThreadOpen = false;
    EXPECT_FALSE(engine->Sync(Inbox()));
    Restart();
    isMainThreadOpen = true;
    std::atomic<int> sounds = 0;
    rules->services.beep = [&] { ++sounds; };
    ASSERT_TRUE(engine->Sync(Inbox()));
    EXPECT_TRUE(Eventually([&] { return HasFiltered(); }));
    EXPECT_EQ(sounds, 1);
}

// Some servers report a size that the text does not have. One copy has its text before the rules run.
TEST_P(RulesAtProvider, ADownloadedCopyMeetsNoRules) {
    std::atomic<int> sounds = 0;
    rules->services.beep = [&] { ++sounds; };
    Account().Set(ImapProperty::DownloadUnread, static_cast<int>(DownloadKind::Whole));
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const TMailFolder& work =
        *FindImapFolder(engine->Tree(), GetParam() == std::string("small") ? "INBOX.Work" : "Work");
    ASSERT_EQ(Synced(Inbox()), "");
    ASSERT_EQ(Synced(work), "");
    Use("PlaySound SystemSound", "0`2`0`a");
    Other(R"(
fetch, isHeld = Session.do_fetch, True
def fetch_unless_held(self, words, by_uid):
    return 'NO Later' if isHeld and self.box is find_mailbox('INBOX') else fetch(self, words, by_uid)
Session.do_fetch = fetch_unless_held
add('INBOX', 'a')
copy_entry(find_mailbox('INBOX'), find('INBOX', 'a'), next(box for box in mailboxes if box.name.endswith('Work'))))");
    ASSERT_TRUE(engine->Sync(work));
    ASSERT_TRUE(
        Eventually([&] { return work.Handle()->OpenBase()->GetRecord(Find(work, "a").at(0))->Complete(); }));
    Other("isHeld = False");
    ASSERT_TRUE(engine->Sync(Inbox()));
    ASSERT_TRUE(Eventually([&] { return HasFiltered(); }));
    EXPECT_EQ(sounds, 1);
}

// Otherwise it would meet the rules again if the program ended meanwhile.
TEST_P(RulesAtProvider, ACopyDoesNotWaitForItsText) {
    std::atomic<int> sounds = 0;
    rules->services.beep = [&] { ++sounds; };
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const TMailFolder& work =
        *FindImapFolder(engine->Tree(), GetParam() == std::string("small") ? "INBOX.Work" : "Work");
    ASSERT_EQ(Synced(Inbox()), "");
    ASSERT_EQ(Synced(work), "");
    Use("PlaySound SystemSound");
    Other(R"(
fetch, work = Session.do_fetch, next(box for box in mailboxes if box.name.endswith('Work'))
def refuse_texts(self, words, by_uid):
    isRefused = self.box is work and 'PEEK[' in str(words)
    return 'NO Request is throttled' if isRefused else fetch(self, words, by_uid)
Session.do_fetch = refuse_texts
add('INBOX', 'a', body='urgent')
copy_entry(find_mailbox('INBOX'), find('INBOX', 'a'), work))");
    ASSERT_TRUE(engine->Sync(work));
    ASSERT_TRUE(engine->Sync(Inbox()));
    EXPECT_TRUE(Eventually([&] { return HasFiltered(); }));
    EXPECT_EQ(sounds, 1);
}

class RulesAmongLabels : public RulesAtProvider {};
INSTANTIATE_TEST_SUITE_P(Profiles, RulesAmongLabels, ::testing::Values("gmail"));

// The server's filters have archived the message. Weeks later, the phone gives it a label.
TEST_P(RulesAmongLabels, ArchivedMailIsNotNewUnderALaterLabel) {
    std::atomic<int> sounds = 0;
    rules->services.beep = [&] { ++sounds; };
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const auto listAll = [&] {
        for (const TMailFolder* folder : engine->Tree().All())
            if (folder->IsImap() && GetPresence(*folder) == Mailbox::Presence::Selectable) {
                ASSERT_TRUE(engine->Sync(*folder));
            }
    };
    listAll();
    Use("PlaySound SystemSound", "0`2`0`a");
    Other("archive = with_attribute('\\\\All'); add(archive.name, 'a')");
    listAll();
    test.clock.Advance(2min);
    listAll();
    Other(
        "work = next(box for box in mailboxes if box.name.endswith('Work')); "
        "copy_entry(archive, find(archive.name, 'a'), work)");
    listAll();
    Other("add('INBOX', 'a2')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    ASSERT_TRUE(Eventually([&] { return HasFiltered(); }));
    EXPECT_EQ(sounds, 1);
}

// A rule can name only the Inbox.
TEST_P(RulesAmongLabels, EachRuleRunsOnceIfTheLabelIsListedFirst) {
    std::atomic<int> sounds = 0;
    rules->services.beep = [&] { ++sounds; };
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    const TMailFolder& work = *FindImapFolder(engine->Tree(), "Work");
    ASSERT_EQ(Synced(Inbox()), "");
    ASSERT_EQ(Synced(work), "");
    const std::string action = "PlaySound SystemSound\nIsContinue";
    ASSERT_TRUE(
        rules->offices.SetFilterList(Account(), filters::RuleSetKind::Incoming,
                                     filters::TMsgFilterList({{MakeRule(action, "0`2`0`a", true), 0},
                                                              {MakeRule(action, "0`2`0`a", false), 0}})));
    Other("add('INBOX', 'a'); copy_entry(find_mailbox('INBOX'), find('INBOX', 'a'), find_mailbox('Work'))");
    ASSERT_TRUE(engine->Sync(work));
    ASSERT_TRUE(Eventually([&] { return HasFiltered(); }));
    ASSERT_TRUE(engine->Sync(Inbox()));
    ASSERT_TRUE(Eventually([&] { return HasFiltered(); }));
    EXPECT_EQ(sounds, 2);
}

// Gmail keeps the first of two messages with the same Message-ID.
TEST_P(RulesAtProvider, OnlyAStoredTextReplacesAnEncryptedMessage) {
    struct SecureMail final : filters::RuleSecureMail {
        Result<Decrypted> Decrypt(const TMsgContent& message, bool, std::stop_token) override {
            const std::string id(message.Headers().MessageId());
            return Decrypted{
                std::make_shared<MemoryFile>("Subject: a\r\nMessage-ID: " + id + "\r\n\r\nclear"), {}};
        }
        Result<std::string> GetSignatureData(const TMsgContent&,
                                             filters::SignatureSettings::Format) override {
            return "";
        }
        void OfferCertificates(const TMsgContent&, const addrbook::Contact&, const std::string&) override {}
    } secureMail;
    rules->services.secureMail = &secureMail;
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(Synced(Inbox()), "");
    Use("decrypt StoreDecrypted replace");
    Other("add('INBOX', 'a', body='urgent')");
    ASSERT_TRUE(engine->Sync(Inbox()));
    EXPECT_TRUE(
        Eventually([&] { return Other("print(any('APPEND' in line for line in log), end='')") == "True"; }));
    rules->runner.StopThreads();
    if (GetParam() == std::string("gmail")) {
        EXPECT_EQ(Synced(Inbox()), "a:");
        EXPECT_EQ(WordsInInbox("urgent clear"), "urgent");
    } else {
        EXPECT_TRUE(Eventually([&] { return WordsInInbox("urgent clear") == "clear"; }))
            << WordsInInbox("urgent clear");
    }
}

TEST_P(RulesAtProvider, OnlyAStoredTextReplacesAnInfectedMessage) {
    rules->help.actions = &engine->actions;
    plugins::AntiVirus antiVirus(rules->help);
    ASSERT_TRUE(antiVirus.SaveAVSettings({}, {std::make_shared<plugins::TSampleAVChecker>()}));
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    Other(
        R"(add('INBOX', 'a', body='abracadabra', headers='Content-Type: application/x-old; name=a.bin\r\n'))");
    ASSERT_EQ(Synced(Inbox()), "a:");
    std::string found;
    plugins::FolderCheck check{.folders = {Inbox().Handle()}, .action = plugins::FolderCheck::Action::Cure};
    check.compacts = false;
    check.found = [&](auto, bool, const std::string& text) { found = text; };
    engine->OnWorker([&] { return check.Run(antiVirus, {}), true; });
    const bool keepsFirst = GetParam() == std::string("gmail");
    EXPECT_THAT(found, HasSubstr(keepsFirst ? "Could not store" : "cured"));
    const std::string left = keepsFirst ? "abracadabra" : "###########";
    EXPECT_TRUE(Eventually([&] { return WordsInInbox("abracadabra ###########") == left; }))
        << WordsInInbox("abracadabra ###########");
}

class AmongLabels : public Provider {};
INSTANTIATE_TEST_SUITE_P(Profiles, AmongLabels, ::testing::Values("gmail"));

TEST_P(AmongLabels, AMessageThatTheServerHasFiledBeforeGetsItsMemo) {
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    TMailFolder& outbox = *engine->Tree().Outbox();
    TMailFolder& sent = *FindImapFolder(engine->Tree(), "[Gmail]/Gesendet");
    Other("add(profile.sent, 'a')");
    ASSERT_EQ(Synced(sent), "a:");
    NewMessage own = NewMessage::FromBytes(Other("print(text('a').decode(), end='')"));
    own.memo = "Call Bob";
    ASSERT_TRUE(outbox.Handle()->OpenBase()->AddMessage(own));
    EXPECT_TRUE(engine
                    ->Run(engine->actions.CreateMsgCopyAction(outbox, sent, Find(outbox),
                                                              {.move = true, .force = true, .unpark = true}))
                    .AllDone());
    ASSERT_EQ(Synced(sent), "a:");
    EXPECT_EQ((*sent.Handle()->OpenBase()->GetMessage(Find(sent).front()))->Memo(), "Call Bob");
}

TEST_P(AmongLabels, AMessageWhoseTextTheServerDoesNotTakeStaysInTheOtherAccount) {
    const ProviderServer second("small");
    const Ref<TUser> bob = AddBob(second.ImapPort());
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    // A mailing list has changed the copies that the server has, and removed the photo from one of them.
    Other("add('[Gmail]/Alle Nachrichten', 'a', 'photo'); add('INBOX', 'picture')");
    second.Python(R"(
add('INBOX', 'a', body='changed'); add('INBOX', 'b')
for subject in 'photo', 'picture': add('INBOX', subject, body='x' * 5000)
)");
    TMailFolder& source = *engine->store.Folders(*bob).Inbox();
    ASSERT_EQ(Synced(source), "a: b: photo: picture:");
    EXPECT_THAT(MoveByHand(source, Inbox(), "").FirstProblem(), HasSubstr("a shorter copy"));
    EXPECT_TRUE(Eventually([&] { return second.Python("show('INBOX')") == "a:D photo: picture:"; }))
        << second.Python("show('INBOX')");
    engine.reset();
}

class WithoutIdle : public Provider {};
INSTANTIATE_TEST_SUITE_P(Profiles, WithoutIdle, ::testing::Values("yahoo"));

// The connection that has selected the folder may not know yet what else has happened there.
TEST_P(WithoutIdle, AFlagReachesAMessageThatAnotherConnectionHasJustFiled) {
    Other("add('Work', 'a', 'b1')");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    for (const TMailFolder* folder : engine->Tree().All())
        if (folder->IsImap()) (void)engine->Sync(*folder);
    TMailFolder& work = *FindImapFolder(engine->Tree(), "Work");
    ASSERT_EQ(Synced(work), "a: b1:");
    std::vector<MessageNumber> filed;
    const auto [account, mirror] = engine->service->Locate(*work.Handle());
    // A listing never runs at the same time as a task that files messages in its folder.
    const auto filing = std::make_shared<SimpleMirrorTask>(
        TImapCmdTask::Traits{Text::DownloadFolderContentsTask, 50}, *account, mirror,
        TImapCmdTask::State::Appending, [&](TImapThread&) -> Status {
            // The phone moves another message at the same time.
            NewMessage message = NewMessage::FromBytes(
                Other("add('Work', 'b2'); move('Work', 'a', 'Archive'); print(text('b2').decode(), end='')"));
            message.serverId = "3";
            filed = mirror->AddOwnMessages({message}).ValueOr({});
            return {};
        });
    ASSERT_TRUE(engine->OnWorker([&] { return account->Run(filing, ImapService::Trigger::Asked); }));
    EXPECT_TRUE(Set(work, "b", {.setFlags = MessageFlag::Flagged}).AllDone());
    EXPECT_TRUE(Eventually([&] { return OnServer("Work") == "b1:F b2:F"; })) << OnServer("Work");
    EXPECT_EQ(Synced(work), "b1:F b2:F");
    EXPECT_EQ(Find(work, "b2"), filed); // It has not vanished in between.
}

class WithRights : public Provider {};
INSTANTIATE_TEST_SUITE_P(Profiles, WithRights, ::testing::Values("icloud"));

TEST_P(WithRights, ASharedFolderThatHasToStayIsFoundBeforeItIsEmptied) {
    EXPECT_TRUE(engine->Run(MakeCheckDeletionTask({"Archive", "Work"})));
    Other("find_mailbox('Work').rights = 'lrswite'");
    EXPECT_THAT(engine->Run(MakeCheckDeletionTask({"Archive", "Work"})).error().text, HasSubstr("\"Work\""));
}

class AfterAMove : public Provider {};
INSTANTIATE_TEST_SUITE_P(Profiles, AfterAMove, ::testing::Values("small"));

// The provider's new machine calls folders otherwise and numbers the messages anew, but all folders have the
// same UIDVALIDITY as before.
TEST_P(AfterAMove, SentMailThatGotLostThereStaysHere) {
    Other(R"(
add('INBOX', 'a', 'b'); add('INBOX.Sent', 'c', 'd')
for box in mailboxes:
    for entry in box.entries: entry.message.date -= 3600 * entry.uid
)");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    ASSERT_EQ(Synced(*engine->Tree().Sent()), "c: d:");
    Other(R"(
leave()
find_mailbox('INBOX.Sent').name = 'INBOX.Sent Items'
find_mailbox('INBOX.Trash').name = 'INBOX.Deleted Items'
for box in mailboxes:
    box.entries.reverse()
    for uid, entry in enumerate(box.entries, 1): entry.uid = uid
find_mailbox('INBOX.Sent Items').entries.pop()
come_back()
)");
    ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
    EXPECT_EQ(Synced(*engine->Tree().Sent()), "d:");
    const TMailFolder* kept = engine->Tree().FindByPath("Sent.1");
    ASSERT_TRUE(kept);
    EXPECT_EQ(Local(*kept), "c:");

    ASSERT_EQ(Synced(Inbox()), "a: b:");
    EXPECT_TRUE(Move(Inbox(), *engine->Tree().Trash(), "a").AllDone());
    EXPECT_EQ(OnServer("INBOX.Deleted Items"), "a:");
}

class OnTheRoad : public Provider {
protected:
    void SetUp() override {
        Provider::SetUp();
        Other("add('INBOX', 'a')");
        ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
        ASSERT_EQ(Synced(Inbox()), "a:");
    }
};
INSTANTIATE_TEST_SUITE_P(Profiles, OnTheRoad, ::testing::Values("small"));

TEST_P(OnTheRoad, TheProgramStartsBehindALoginPageAndConnectsLater) {
    link->Forge(".*ready.*", "HTTP/1.1 400 Bad Request\r\n");
    Start();
    EXPECT_FALSE(engine->Sync(Inbox()));
    Other("add('INBOX', 'b')");
    link->Forge("", "");
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "a: b:"; }));
}

TEST_P(OnTheRoad, NothingWaitsForAServerThatHasBeenAwayForLong) {
    TMailFolder& work = *FindImapFolder(engine->Tree(), "INBOX.Work");
    Other("leave()");
    EXPECT_FALSE(Move(Inbox(), work).AllDone());
    link->HoldWhenServerSends("ready");
    Other("come_back()");
    const ActionResult refused = Move(Inbox(), work);
    EXPECT_THAT(refused.FirstProblem(), HasSubstr("could not be moved"));
    link->Release();
    EXPECT_TRUE(Eventually([&] { return engine->service->Locate(*work.Handle()).account->IsConnected(); }));
    EXPECT_TRUE(Move(Inbox(), work).AllDone());
}

TEST_P(OnTheRoad, TheExitWaitsForNoFolderOfAServerThatIsAway) {
    const ProviderServer second(GetParam());
    const Ref<TUser> bob = AddBob(second.ImapPort());
    second.Python("add('INBOX', 'a'); mark('INBOX', 'a', '\\\\Deleted')");
    Other("leave()");
    const auto result = engine->Await<FolderJobResult>([&](auto done) {
        engine->jobs.Run(*engine->jobs.CreateFolderActions(FolderJob::kCompress,
                                                           {&Inbox(), engine->store.Folders(*bob).Inbox()},
                                                           false, {.skipsAway = true}),
                         done);
    });
    EXPECT_FALSE(result.stopped);
    EXPECT_EQ(result.problems, 1u) << Join(result.report, "\n");
    EXPECT_EQ(second.Python("show('INBOX')"), "") << "the folders of other accounts are compacted";
    engine.reset();
}

TEST_P(OnTheRoad, TheExitDoesNotWaitForAServerThatNeverAnswers) {
    link->HoldWhenServerSends("ready");
    Start();
    Account().Set(AccountProperty::Timeout, 3600);
    const auto result = engine->Await<FolderJobResult>([&](auto done) {
        engine->jobs.Run(
            *engine->jobs.CreateFolderActions(FolderJob::kCompress, {&Inbox()}, false, {.skipsAway = true}),
            done);
    });
    EXPECT_FALSE(result.stopped);
    EXPECT_EQ(result.problems, 1u) << Join(result.report, "\n");
}

TEST_P(OnTheRoad, ATextThatWasWantedOfflineArrivesLater) {
    const MessageNumber number = Find(Inbox()).front();
    Other("leave()");
    const Status fetched = FetchText(Inbox(), number);
    ASSERT_FALSE(fetched);
    EXPECT_THAT(fetched.error().text, HasSubstr("not on this computer"));
    Other("come_back()");
    EXPECT_TRUE(Eventually([&] { return Inbox().Handle()->OpenBase()->GetRecord(number)->Complete(); }));
}

TEST_P(OnTheRoad, ADeletionWaitsForNoServerWhoseLossItHasRevealed) {
    Other("add('INBOX', 'b')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    std::string trash;
    // The first command that gets no answer.
    for (const auto& [subject, command] : {std::pair("a", "DONE"), std::pair("b", "STATUS")}) {
        ASSERT_TRUE(Eventually([&] { return link->Last().find("idling") != std::string::npos; }));
        link->CutWhenClientSends(command);
        link->HoldWhenServerSends("ready");
        bool isDone = false;
        engine->actions.Run(*engine->actions.CreateMsgDeleteAction(Inbox(), Find(Inbox(), subject),
                                                                   MailActions::DeleteHow::ToTrash),
                            [&](const ActionResult& result) { isDone = result.AllDone(); });
        EXPECT_TRUE(Eventually([&] { return isDone; })) << command;
        EXPECT_TRUE(link->IsHolding());
        link->Release();
        trash += (trash.empty() ? "" : " ") + std::string(subject) + ":S";
        EXPECT_TRUE(Eventually([&] { return Other("show(profile.trash)") == trash; })) << command;
    }
}

TEST_P(OnTheRoad, DeletionsThatTheExitInterruptsAreCarriedOutLater) {
    Other("add('INBOX', 'b', 'c', 'd')");
    ASSERT_EQ(Synced(Inbox()), "a: b: c: d:");
    // A signal or the end of the session stops the account before the actions.
    for (const bool stopsAccount : {false, true}) {
        ASSERT_TRUE(Eventually([&] { return link->Last().find("idling") != std::string::npos; }));
        link->HoldWhenServerSends("OK");
        std::vector<std::shared_ptr<TaskRun>> runs;
        int ended = 0;
        // The second one waits for its turn.
        for (const char* subject : stopsAccount ? std::array{"c", "d"} : std::array{"a", "b"}) {
            const auto deletion = engine->actions.CreateMsgDeleteAction(Inbox(), Find(Inbox(), subject),
                                                                        MailActions::DeleteHow::ToTrash);
            ASSERT_TRUE(deletion);
            (*deletion)->askUser = [](const std::string&) { return true; };
            runs.push_back(engine->actions.Run(*deletion, [&](const ActionResult&) { ++ended; }));
        }
        ASSERT_TRUE(Eventually([&] { return link->IsHolding(); }));
        if (stopsAccount) engine->service->RequestStop();
        for (auto run = runs.rbegin(); run != runs.rend() && !stopsAccount; ++run) (*run)->Cancel();
        EXPECT_TRUE(Eventually([&] { return ended == 2; }));
        link->Release();
        Start();
        EXPECT_EQ(Synced(Inbox()), stopsAccount ? "" : "c: d:");
        EXPECT_TRUE(Eventually(
            [&] { return Other("show(profile.trash)") == (stopsAccount ? "a:S b:S c:S d:S" : "a:S b:S"); }));
    }
}

TEST_P(OnTheRoad, ADeletionThatNeitherTheServerNorTheDiskTakesIsReported) {
    const std::filesystem::path notWritable = Inbox().Handle()->BaseFile().parent_path() / "PENDING.EMQ.new";
    std::filesystem::create_directories(notWritable / "x");
    ASSERT_TRUE(Eventually([&] { return link->Last().find("idling") != std::string::npos; }));
    link->CutWhenClientSends("DONE");
    link->HoldWhenServerSends("ready");
    const ActionResult result = engine->Run(
        *engine->actions.CreateMsgDeleteAction(Inbox(), Find(Inbox()), MailActions::DeleteHow::ToTrash));
    EXPECT_THAT(result.FirstProblem(), HasSubstr("could not be moved"));
    EXPECT_FALSE(result.stopped);
    link->Release();
}

TEST_P(OnTheRoad, WhatTheUserMovesToThisComputerLeavesTheServer) {
    TMailFolder& local = **engine->Tree().Add(engine->Tree().Root(), "Box");
    Other("add('INBOX', 'b', 'c', 'd', 'e'); mark('INBOX', 'e', '\\\\Deleted')");
    ASSERT_EQ(Synced(Inbox()), "a: b: c: d: e:D");
    const std::vector<MessageNumber> restored = Find(Inbox(), "c");
    for (const MessageNumber number : Find(Inbox())) ASSERT_TRUE(FetchText(Inbox(), number));
    EXPECT_TRUE(MoveByHand(Inbox(), local, "a").AllDone());
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX") == "b: c: d: e:D"; })) << OnServer("INBOX");

    // Without a Trash, the user wants deleted mail to stay.
    Account().Set(AccountProperty::DeleteMode, static_cast<int>(DeleteMode::MarkOnly));
    EXPECT_TRUE(MoveByHand(Inbox(), local, "d").AllDone());
    Account().Set(AccountProperty::DeleteMode, static_cast<int>(DeleteMode::ToTrash));

    // Without a connection, the others wait, and the user can restore them.
    Other("leave()");
    EXPECT_TRUE(MoveByHand(Inbox(), local, "b").AllDone());
    EXPECT_TRUE(MoveByHand(Inbox(), local, "c").AllDone());
    EXPECT_TRUE(
        engine->Run(engine->actions.SetValues(Inbox(), restored, {.clearFlags = MessageFlag::Deleted}))
            .AllDone());
    EXPECT_EQ(Local(local), "a: b: c: d:");
    Start();
    Other("come_back()");
    EXPECT_TRUE(Eventually([&] { return Synced(Inbox()) == "c: d:D e:D"; })) << Local(Inbox());
    EXPECT_EQ(OnServer("INBOX"), "c: d:D e:D");
}

// After the first piece, it sends nothing.
TEST_P(OnTheRoad, AMessageOfWhichTheServerSendsOnlyAPartStaysThere) {
    TMailFolder& local = **engine->Tree().Add(engine->Tree().Root(), "Box");
    Other(R"(
add('INBOX', 'b', body='x' * 32768)
message = find('INBOX', 'b').message
message.raw, message.size = message.raw[:32768], 300000
)");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    EXPECT_FALSE(MoveByHand(Inbox(), local, "").AllDone());
    EXPECT_EQ(Local(local), "a:");
    EXPECT_EQ(Synced(Inbox()), "b:");
    EXPECT_EQ(OnServer("INBOX"), "b:");

    // After a short piece, this may be the end, because some servers only estimate sizes.
    Other("add('INBOX', 'c', body='x' * 40000); find('INBOX', 'c').message.size = 300000");
    ASSERT_EQ(Synced(Inbox()), "b: c:");
    EXPECT_TRUE(MoveByHand(Inbox(), local, "c").AllDone());
    EXPECT_EQ(Synced(Inbox()), "b: c:D");
    EXPECT_EQ(OnServer("INBOX"), "b: c:D");

    // Instead of a message that it cannot read, a server may send a notice.
    Other("add('INBOX', 'd', body='x' * 1300); find('INBOX', 'd').message.size = 5000");
    ASSERT_EQ(Synced(Inbox()), "b: c:D d:");
    EXPECT_TRUE(MoveByHand(Inbox(), local, "d").AllDone());
    EXPECT_EQ(Synced(Inbox()), "b: c:D d:D");
    EXPECT_EQ(OnServer("INBOX"), "b: c:D d:D");

    // Received mail is no notice, however badly the server estimates its size.
    Other(
        "add('INBOX', 'e', body='x' * 1300, headers='Received: by mail.test\\r\\n')\n"
        "find('INBOX', 'e').message.size = 5000");
    ASSERT_EQ(Synced(Inbox()), "b: c:D d:D e:");
    EXPECT_TRUE(MoveByHand(Inbox(), local, "e").AllDone());
    EXPECT_EQ(Synced(Inbox()), "b: c:D d:D");
    EXPECT_EQ(OnServer("INBOX"), "b: c:D d:D");
}

TEST_P(OnTheRoad, AFlagSetOfflineFollowsAMessageThatThePhoneHasMoved) {
    const TMailFolder& work = *FindImapFolder(engine->Tree(), "INBOX.Work");
    Other("add('INBOX', 'b')");
    ASSERT_EQ(Synced(Inbox()), "a: b:");
    ASSERT_EQ(Synced(work), "");
    Other("leave()");
    // This text is fetched before the flag is sent.
    const MessageNumber number = Find(Inbox(), "b").front();
    ASSERT_FALSE(FetchText(Inbox(), number));
    EXPECT_TRUE(Set(Inbox(), "a", {.setFlags = MessageFlag::Flagged}).AllDone());
    Other("move('INBOX', 'a', 'INBOX.Work'); come_back()");
    EXPECT_TRUE(Eventually([&] { return Local(Inbox()) == "b:"; })) << Local(Inbox());
    EXPECT_TRUE(engine->Sync(work));
    EXPECT_TRUE(Eventually([&] { return OnServer("INBOX.Work") == "a:F"; })) << OnServer("INBOX.Work");
}

}
}
