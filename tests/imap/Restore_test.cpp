/*
 * Tests what a backup, a restore and an import of a mailbox file do to an account whose mail lives
 * on an IMAP server. The restore tests share one path: mail is added on the server, synchronised
 * and fetched with its bodies, then archived; something is lost, and the archive is restored over
 * what is left. Afterwards the local mirror is checked, and mail that the server no longer has is
 * looked for under "Restored mail". RunJob starts a backup or restore, drains the main queue until
 * the result arrives and compares the problems reported.
 */
#include <fstream>

#include "ImapFixture.h"
#include "addrbook/AddressBooks.h"
#include "backup/BackupThread.h"
#include "backup/RestoreThread.h"
#include "backup/TextNames.h"
#include "backup/import/UnixMailbox.h"
#include "core/Texts.h"

namespace mailer::imap {
namespace {

using namespace backup;

// The type of updateFolders is taken from the field of JobContext that it fills. With
// expectedProblems left empty, an error or a problem reported by the job fails the test.
template <class Job, class Request>
void RunJob(MailStore& store, Request request, decltype(JobContext::updateFolders) updateFolders = {},
            const std::string& expectedProblems = {}) {
    const StoreContext& context = store.Context();
    addrbook::AddressBooks books(context.files, context.dataFolder, context.clock);
    UserPrompts prompts;
    Job job({store, books, prompts, {}, {}, {}, std::move(updateFolders)}, std::move(request));
    std::optional<JobResult> result;
    job.Start([&](JobResult done) { result = std::move(done); });
    // The queue is drained at every try, as this is the thread that has to run what the job posts
    // to it.
    ASSERT_TRUE(WaitUntil([&] { return context.mainQueue.Drain(), result.has_value(); }));
    EXPECT_EQ((result->error ? result->error->text : "") + Join(result->problems, "\n"), expectedProblems);
}

TEST_P(Imap, ARestoreBringsBackWhatTheServerLost) {
    TMailFolder& work = Mailbox("Work");
    Other("add('Work', 'a', 'b')");
    ASSERT_EQ(Synced(work), "a: b:");
    ASSERT_TRUE(engine->OnWorker([&] { return work.Handle()->FetchBodies(Find(work)); }));
    // The archive takes this tag and memo along. They are emptied below, so that the restore has
    // to bring them back.
    ASSERT_TRUE(work.Handle()->OpenBase()->Change(Find(work, "a"), {.tags = "tag", .memo = "memo"}));
    const auto file = test.folder / "mail.kvk";
    RunJob<TBackupThread>(engine->store, BackupRequest{.target = file, .accounts = {engine->account}});
    const RestoreRequest request{.archives = {*Archive::Open(file, ArchiveKind::Backup)},
                                 .accounts = {"Ann"}};

    // If the account's directory or the whole data folder was lost, the mirror is back without a connection,
    // and the server's mail is not doubled.
    for (const auto& lost : {Account().GetHomeDir(), test.context.dataFolder}) {
        // The engine has to let go of the files before they are removed. The list holds copies of
        // both paths, so they outlive it.
        engine.reset();
        std::filesystem::remove_all(lost);
        {
            // This store has no engine and so no connection. Its block ends before Start opens the
            // same data.
            MailStore store(test.context);
            InitImapMailFolders(store.Creator());
            ASSERT_TRUE(store.Load());
            RunJob<TRestoreThread>(store, request);
        }
        Start();
        EXPECT_EQ(Local(*FindImapFolder(engine->Tree(), "Work")), "a: b:") << lost;
    }
    TMailFolder& restored = *FindImapFolder(engine->Tree(), "Work");
    EXPECT_EQ(restored.GetCounts(), (FolderCounts{.total = 2, .unread = 2}));
    Other(
        "store('Work', 'a', '+FLAGS', '(\\\\Seen)')\nstore('Work', 'b', '+FLAGS', "
        "'(\\\\Deleted)')\nimap.expunge()");
    EXPECT_EQ(Synced(restored), "a:S");

    FolderBase base = restored.Handle()->OpenBase();
    ASSERT_TRUE(base->Change(Find(restored), {.tags = "", .memo = ""}));
    // The second round must add nothing: a stays single, and b, which the server has lost, is
    // rescued once and not uploaded again.
    for (int round = 0; round < 2; ++round) RunJob<TRestoreThread>(engine->store, request);
    EXPECT_EQ(Local(restored), "a:S");
    EXPECT_EQ(OnServer("Work"), "a:S");
    const Ref<TMailMessage> message = *base->GetMessage(Find(restored).at(0));
    EXPECT_EQ(message->Memo() + std::string(message->Get(MessageField::Tags)), "memotag");
    const TMailFolder* rescued =
        engine->store.Folders(engine->store.Root()).FindByPath("Restored mail\\Ann\\Work");
    ASSERT_TRUE(rescued);
    EXPECT_EQ(Local(*rescued), "b:");
    const auto lost = rescued->Handle()->OpenBase()->GetMessage(Find(*rescued).at(0));
    // The rescued copy lies in a folder of the root user but still names the account that received
    // it.
    EXPECT_EQ((*lost)->GetReceiver(), engine->account->GetAccountId());
}

TEST_P(Imap, ARestoreIntoANewAccountRecognisesWhatIsNotListedYet) {
    // The server lists no messages of the parent, which comes first.
    const std::string name = GetParam() == std::string("cyrus") ? "Group.Work" : "Group/Work";
    TMailFolder& work = Mailbox(name);
    Other("add('" + name + "', 'a', 'b')");
    ASSERT_EQ(Synced(work), "a: b:");
    ASSERT_TRUE(engine->OnWorker([&] { return work.Handle()->FetchBodies(Find(work)); }));
    const auto file = test.folder / "mail.kvk";
    RunJob<TBackupThread>(engine->store, BackupRequest{.target = file, .accounts = {engine->account}});
    Other("store('" + name + "', 'b', '+FLAGS', '(\\\\Deleted)')\nimap.expunge()");

    // The new account starts without a mirror. By now the server has only a, while the archive has
    // both messages.
    engine.reset();
    std::filesystem::remove_all(test.context.dataFolder);
    Start();
    const RestoreRequest request{.archives = {*Archive::Open(file, ArchiveKind::Backup)},
                                 .options = Option::Folders,
                                 .accounts = {"Ann"}};
    const auto updateFolders = [&](TUser& account, const auto& done) {
        engine->checkers.GetMailChecker(account)->UpdateFolders(done);
    };
    const auto findRescued = [&] {
        return engine->store.Folders(engine->store.Root()).FindByPath("Restored mail\\Ann\\Group\\Work");
    };
    const int port = Account().Get(AccountProperty::ImapPort);
    Account().Set(AccountProperty::ImapPort, 1); // No server is there, and the question is not answered.
    // Without an answer from the server the restore cannot tell a from b, so it has to stop with
    // this problem and leave no rescued mail behind.
    RunJob<TRestoreThread>(engine->store, request, updateFolders, GetLng(NamedText::RestoreNothingChanged));
    EXPECT_FALSE(findRescued());
    RestoreRequest emptyFolder = request; // It needs no server.
    emptyFolder.folders = {FolderKey("Ann", "Outbox")};
    RunJob<TRestoreThread>(engine->store, emptyFolder, updateFolders);

    Account().Set(AccountProperty::ImapPort, port);
    RunJob<TRestoreThread>(engine->store, request, updateFolders);
    EXPECT_EQ(Local(*FindImapFolder(engine->Tree(), name)), "a:");
    ASSERT_TRUE(findRescued());
    EXPECT_EQ(Local(*findRescued()), "b:");
}

TEST_P(Imap, ARestoreBringsTheServerOfAnAccountWithoutAny) {
    TMailFolder& work = Mailbox("Work");
    Other("add('Work', 'a')");
    ASSERT_EQ(Synced(work), "a:");
    ASSERT_TRUE(engine->OnWorker([&] { return work.Handle()->FetchBodies(Find(work)); }));
    const auto file = test.folder / "mail.kvk";
    RunJob<TBackupThread>(engine->store, BackupRequest{.target = file, .accounts = {engine->account}});
    Account().Set(AccountProperty::MailServer, ""); // as after a restore without settings
    RunJob<TRestoreThread>(
        engine->store,
        RestoreRequest{.archives = {*Archive::Open(file, ArchiveKind::Backup)}, .accounts = {"Ann"}},
        [&](TUser& account, const auto& done) {
            engine->checkers.GetMailChecker(account)->UpdateFolders(done);
        });
    EXPECT_NE(Account().Get(AccountProperty::MailServer), "");
    // Message a is still on the server, so nothing had to be rescued.
    EXPECT_FALSE(engine->store.Folders(engine->store.Root()).FindByPath("Restored mail"));
}

TEST_P(Imap, ImportedMailKeepsWhatWasReadAnsweredAndFlagged) {
    TMailFolder& work = Mailbox("Work");
    const auto file = test.folder / "box";
    std::ofstream box(file);
    // Each literal holds the subject at index 0 and the status from index 2. The status is a set
    // of hexadecimal bits: 1 is read, 2 answered, 4 flagged and 8 deleted. So 0003 gives AS, and
    // 0009 is a read message that was deleted.
    for (const char* message : {"a 0001", "b 0003", "c 0004", "d 0009", "e 0000"})
        box << "From ann@x.org Tue Mar  3 10:15:20 2020\nX-Mozilla-Status: " << message + 2
            << "\nSubject: " << message[0] << "\n\ntext\n\n";
    box.close();
    ImportReport report;
    ASSERT_TRUE(engine->OnWorker([&] {
        ImportSink sink(engine->actions, work.Handle(), "box", report);
        return sink.Run([&](ImportSink& target) { return ImportUnixMailbox(file, false, target); });
    }));
    EXPECT_EQ(report.skipped, 1u) << "the deleted one";
    // The server is asked before the synchronisation, so the flags must have gone up with the
    // import itself.
    EXPECT_EQ(OnServer("Work"), "a:S b:AS c:F e:");
    EXPECT_EQ(Synced(work), "a:S b:AS c:F e:");
}

}
}
