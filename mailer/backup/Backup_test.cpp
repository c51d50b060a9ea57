#include <gmock/gmock.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <deque>

#include "addrbook/AddressBooks.h"
#include "addrbook/Import.h"
#include "addrbook/history/MailHistory.h"
#include "backup/BackupThread.h"
#include "backup/ProgramData.h"
#include "backup/RestoreThread.h"
#include "backup/SyncSession.h"
#include "backup/archive/BlockStream.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "crypto/KeyFile.h"
#include "crypto/MasterKey.h"
#include "filters/rules/FilterStorage.h"
#include "message/rfc822/HeaderDate.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/SentByRules.h"
#include "store/accounts/ServerLists.h"
#include "store/accounts/SmtpServer.h"
#include "store/config/ConfigDB.h"
#include "store/config/InputHistory.h"
#include "store/config/QuickTemplates.h"
#include "store/config/Tags.h"
#include "store/config/Workplace.h"
#include "store/msgbase/FilingTimes.h"
#include "store/msgbase/Selecting.h"
#include "store/outbox/Outgoing.h"
#include "store/outbox/SecondDelivery.h"
#include "support/TestContext.h"
#include "support/WaitUntil.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

struct Answers : UserPrompts {
    Answer answer = Answer::Yes;
    std::vector<std::string> asked;
    std::function<void()> asking = [] {};
    Answer Ask(const Prompt& prompt, bool&) override {
        asked.push_back(prompt.details + "\n\n" + prompt.text);
        asking();
        return answer;
    }
};

// One installation of the program.
struct System : TestContext {
    MailStore store{context};
    PlainFiles plain;
    Workplace workplace{plain, folder / "global.ini", context.dataFolder};
    TConfigDB config{files, context.dataFolder};
    TTagManager tags{files, context.dataFolder};
    addrbook::AddressBooks books{files, context.dataFolder, clock};
    addrbook::TMailHistory history{files, context.dataFolder};
    Answers prompts;
    std::deque<std::string> masterPasswords;
    std::vector<BackupSource> ownSources;
    std::function<bool()> abortChecks;
    std::function<void()> cancel;        // for the running job
    std::atomic<bool> isExiting = false; // Destroys the running job.

    explicit System(std::shared_ptr<const crypto::MasterKey> itsKey = crypto::MasterKey::Random(),
                    TestFolder itsFolder = TestFolder())
        : TestContext{std::move(itsFolder), std::move(itsKey)} {
        EXPECT_TRUE(store.Load() && config.Open());
    }
    // Starts the program again on a copy of the data folder, to which `change` has happened meanwhile.
    std::unique_ptr<System> StartAgain(const std::function<void(const fs::path& dataFolder)>& change = {}) {
        store.Save();
        TestFolder copy;
        fs::copy(context.dataFolder, copy / "MAIL", fs::copy_options::recursive);
        if (change) change(copy / "MAIL");
        return std::make_unique<System>(key, std::move(copy));
    }

    TUser& Ann() {
        return store.Accounts().FindUser("Ann") ? *store.Accounts().FindUser("Ann")
                                                : **store.AddAccount("Ann");
    }
    FolderBase Base(std::string_view path) { return (*store.MakeFolder(path, Ann()))->Handle()->OpenBase(); }
    void Add(std::string_view path, const std::string& id, std::uint32_t flags = 0,
             std::string tagText = {}) {
        NewMessage message =
            NewMessage::FromBytes("Message-ID: <" + id + ">\r\nDate: 1 Jan 2020 10:00 GMT\r\n\r\nText " + id);
        message.flags = flags;
        message.tags = std::move(tagText);
        ASSERT_TRUE(Base(path)->AddMessage(message));
    }
    void Empty(std::string_view path) {
        std::vector<MessageNumber> numbers;
        EXPECT_TRUE(Base(path)->ForEach({}, [&](const MessageRow& row) {
            numbers.push_back(row.Record().number);
            return true;
        }));
        EXPECT_TRUE(Base(path)->DeleteMessages(numbers, true));
    }
    // Returns the id, flags and tags of each message, after checking its text.
    std::vector<std::string> List(std::string_view path) {
        std::vector<std::string> lines;
        EXPECT_TRUE(Base(path)->Check()->Whole());
        EXPECT_TRUE(Base(path)->ForEach({}, [&](const MessageRow& row) {
            lines.push_back(std::string(row.Text(MessageField::MessageId)) +
                            (row.Record().Unread() ? "" : "R") + std::string(row.Text(MessageField::Tags)));
            return true;
        }));
        return lines;
    }

    template <class Job, class Request>
    JobResult Run(Request request) {
        const auto askMasterPassword = [this](const std::string&) {
            if (masterPasswords.empty()) return std::string();
            const std::string next = masterPasswords.front();
            masterPasswords.pop_front();
            return next;
        };
        std::vector<BackupSource> sources = ownSources;
        std::ranges::move(StandardSources(store, workplace, config, tags, history, {1920, 1080}),
                          std::back_inserter(sources));
        Job job({store, books, prompts, std::move(sources), askMasterPassword, abortChecks},
                std::move(request));
        cancel = [&job] { job.Cancel(); };
        std::optional<JobResult> result;
        job.Start([&](JobResult done) { result = std::move(done); });
        EXPECT_TRUE(WaitUntil([&] { return mainQueue.Drain(), result || isExiting; }));
        return result.value_or(JobResult());
    }
    JobResult BackUp(BackupRequest request) {
        request.accounts = {Ref(&store.Root()), Ref(&Ann())};
        request.books = books.Books();
        return Run<TBackupThread>(std::move(request));
    }
    // Returns the contents of all data files by their paths, without messages and the indexes of folders.
    std::map<std::string, std::string> DataFilesHere() {
        std::map<std::string, std::string> contents;
        for (const auto& entry : fs::recursive_directory_iterator(context.dataFolder))
            if (entry.is_regular_file())
                contents[entry.path().lexically_relative(context.dataFolder)] =
                    files.Read(entry.path()).ValueOr(plain.Read(entry.path()).ValueOr({}));
        return contents;
    }
    JobResult Restore(const std::vector<Archive>& archives, bool isSync = false) {
        return Run<TRestoreThread>(
            RestoreRequest{.archives = archives, .accounts = ArchivedAccounts(archives), .isSync = isSync});
    }
};

MATCHER(Succeeded, "") {
    *result_listener << (arg.error ? arg.error->text : Join(arg.problems, "\n"));
    return !arg.error && arg.problems.empty();
}

UserCharset Table(const std::string& name) {
    UserCharset table;
    table.name = table.description = name;
    table.decode.emplace().fill('x');
    return table;
}

struct Backup : testing::Test {
    System old, fresh;
    TestFolder disk;
    const fs::path file = disk / "mail.kvk";

    void SetUp() override {
        old.Add("Inbox", "1", MessageFlag::Read, "work");
        old.Add("Inbox", "2");
        old.Add("Projects\\Moon", "3");
        old.Ann().SetUserName("ann");
        old.Ann().SetPassword("mail-secret");
    }
    static Archive Open(const fs::path& path, std::string password = {},
                        ArchiveKind kind = ArchiveKind::Backup) {
        return *Archive::Open(path, kind, [&] { return password; });
    }
    // Returns the contents of the archives that were kept beside the latest one.
    std::vector<std::string> KeptArchives() {
        std::vector<std::string> kept;
        for (const fs::path& path : ListDirectory(disk.Path()))
            if (path != file && path.extension() == ".kvk") kept.push_back(*old.plain.Read(path));
        return kept;
    }
    void Craft(std::string_view section, const std::string& account,
               const std::vector<BackupEntry>& entries) {
        const auto target = platform::File::Open(file, platform::OpenMode::Create);
        ArchiveWriter writer(**target, "");
        ASSERT_TRUE(writer.Begin(ArchiveKind::Backup, {{Key::FirstAccount, account}}));
        ASSERT_TRUE(writer.WriteNode({{Key::Type, section}, {Key::Account, account}}, [&] {
            for (const BackupEntry& entry : entries)
                EXPECT_TRUE(writer.WriteEntry(entry.name, entry.bytes, {}));
            return Status();
        }));
        ASSERT_TRUE(writer.Finish());
    }
};

TEST_F(Backup, BringsEverythingIntoAnEmptyDataFolderOnce) {
    using namespace addrbook;
    TAddressItem contact;
    contact.SetFullName("Bob Ross");
    contact.AddAddress("bob@x.org");
    contact.SetTemplate(TemplateKind::New, "Hi Bob");
    contact.SetFlag(ContactFlag::OwnNewTemplate, true);
    ASSERT_TRUE(old.books.DefaultBook()->AddItem(contact));
    ASSERT_TRUE(
        old.books.CreateBook({.name = "Firm", .directory = {.inUse = true, .password = "ldap-secret"}}));
    ASSERT_TRUE(old.files.Replace(old.Ann().GetFile(DataFiles::AccountFilters), "rules"));
    ASSERT_TRUE(old.files.Replace(old.store.Root().GetFile(DataFiles::FolderTabs), "tabs"));
    for (System* system : {&old, &fresh}) fs::create_directory(system->context.dataFolder / "dictionaries");
    ASSERT_TRUE(old.plain.Replace(old.context.dataFolder / "dictionaries/en.udc", "1\r\nbeta\r\n"));
    ASSERT_TRUE(fresh.plain.Replace(fresh.context.dataFolder / "dictionaries/en.udc", "1\r\nalpha\r\n"));
    ASSERT_TRUE(old.history.FindOrAdd("cy@x.org") && old.history.WriteDoNotTrack("*@spam"));
    ASSERT_TRUE(old.config.StoreTagLabel("work", [] {
        TTagLabel label;
        label.Set(TTagLabel::kName, "work");
        return label;
    }()));
    old.workplace.GetSettings().Set<"Editor/Left margin">(333);
    fresh.workplace.GetSettings().Set<"Editor/Autosave">(60); // as at the first start
    ASSERT_TRUE(old.workplace.StoreUserCharsets({Table("x-old")}) &&
                fresh.workplace.StoreUserCharsets({Table("x-new")}));
    old.workplace.GetSettings().Set<"Hotkeys/%d">(0x4041, 1007);
    ASSERT_THAT(old.BackUp({.target = file, .password = "pw"}), Succeeded());
    EXPECT_THAT(*old.plain.Read(file), Not(HasSubstr("ldap-secret")));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    for (int round = 0; round < 2; ++round) {
        ASSERT_THAT(fresh.Restore({Open(file, "pw")}), Succeeded());
        EXPECT_THAT(fresh.List("Inbox"), ElementsAre("<1>Rwork", "<2>"));
        EXPECT_THAT(fresh.List("Projects\\Moon"), ElementsAre("<3>"));
        EXPECT_EQ(fresh.Base("Inbox").folder->GetCounts(), (FolderCounts{2, 1}));
        EXPECT_EQ(fresh.store.Folders(fresh.Ann()).All().size(), 6u);
        EXPECT_EQ(fresh.books.Books().size(), 2u);
        ASSERT_EQ(fresh.books.DefaultBook()->Contents()->Contacts().size(), 1u);
    }
    EXPECT_EQ(fresh.Ann().GetPassword(), "mail-secret");
    EXPECT_EQ(*fresh.files.Read(fresh.Ann().GetFile(DataFiles::AccountFilters)), "rules");
    EXPECT_EQ(fresh.books.FindRecipientTemplate(nullptr, "bob@x.org", TemplateKind::New), "Hi Bob");
    EXPECT_EQ(fresh.books.FindBook("Firm")->Contents()->properties.directory.password, "ldap-secret");
    EXPECT_TRUE(fresh.history.Find("cy@x.org") && fresh.config.FindTagLabel("work"));
    EXPECT_EQ(*fresh.history.ReadDoNotTrack(), *old.history.ReadDoNotTrack());
    EXPECT_EQ(*fresh.plain.Read(fresh.context.dataFolder / "dictionaries/en.udc"), "2\r\nalpha\r\nbeta\r\n");
    EXPECT_EQ(fresh.workplace.GetSettings().Get<"Editor/Left margin">(), 333);
    EXPECT_EQ(fresh.workplace.GetSettings().Get<"Editor/Autosave">(), 60);
    EXPECT_EQ(fresh.workplace.GetSettings().Get<"Hotkeys/%d">(1007), 0x4041);
    const auto tables = fresh.workplace.LoadUserCharsets();
    ASSERT_EQ(tables.size(), 2u);
    EXPECT_EQ(tables[0].decode, Table("x-old").decode);
    FinishInterruptedWork(fresh.context.dataFolder);
    EXPECT_EQ(*fresh.files.Read(fresh.store.Root().GetFile(DataFiles::FolderTabs)), "tabs");
}

TEST_F(Backup, WithoutAPasswordSecretsOpenOnlyInTheirDataFolder) {
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    EXPECT_THAT(fresh.Restore({Open(file)}).notes, Contains(HasSubstr("passwords")));
    EXPECT_EQ(fresh.Ann().GetUserName(), "ann");
    EXPECT_EQ(fresh.Ann().Get(AccountProperty::Password), "");
    old.Ann().SetPassword("changed");
    ASSERT_THAT(old.Restore({Open(file)}), Succeeded());
    EXPECT_EQ(old.Ann().GetPassword(), "mail-secret");
}

TEST_F(Backup, TheMasterPasswordOpensSecretsFromAnotherDataFolder) {
    const crypto::ScryptCost quick{.logN = 4};
    const auto key = crypto::PasswordToken(disk.Path()).Create("old master", quick);
    ASSERT_TRUE(key);
    const crypto::SecretBox box(**key);
    TDataContainer settings = old.Ann().GetSettings();
    settings.Set(AccountProperty::UserName, box.Seal("ann"));
    settings.Set(AccountProperty::Password, box.Seal("mail-secret"));
    const std::string wrapped = *PlainFiles().Read(disk / crypto::kMasterKeyFile);
    Craft(Section::kAccount, "Ann",
          {{std::string(crypto::kMasterKeyFile), wrapped},
           {std::string(kKeyProbeEntry), MakeKeyProbe(settings, box)},
           {"Account.CFN", settings.ToBytes()},
           {"ACCOUNT.PFX", box.Seal("private key")}});
    ASSERT_THAT(fresh.Restore({Open(file)}), Succeeded());
    EXPECT_EQ(fresh.Ann().Get(AccountProperty::Password), "");
    fresh.masterPasswords = {"wrong", "old master"};
    const JobResult result = fresh.Restore({Open(file)});
    EXPECT_THAT(result, Succeeded());
    EXPECT_THAT(result.notes, IsEmpty());
    EXPECT_EQ(fresh.Ann().GetPassword(), "mail-secret");
    EXPECT_EQ(*fresh.files.Read(fresh.Ann().GetFile(DataFiles::AccountCertificates)), "private key");
    EXPECT_FALSE(fs::exists(fresh.context.dataFolder / crypto::kMasterKeyFile));

    // A backup brings the key along unless it has a password.
    ASSERT_TRUE(crypto::PasswordToken(old.context.dataFolder).Exists() ||
                PlainFiles().Replace(old.context.dataFolder / crypto::kMasterKeyFile, wrapped));
    for (const std::string password : {"", "pw"}) {
        fs::remove(file);
        ASSERT_THAT(old.BackUp({.target = file, .options = Option::Accounts, .password = password}),
                    Succeeded());
        const Archive archive = Open(file, password);
        const auto entries = archive.Children(archive.Sections().nodes.at(0)).nodes;
        EXPECT_EQ(entries.at(0).EntryName() == crypto::kMasterKeyFile, password.empty());
    }
}

TEST_F(Backup, APresentPasswordIsKeptOnlyForTheSameServers) {
    using namespace AccountProperty;
    const auto passwordAfter = [&](const std::function<void(TDataContainer&)>& change,
                                   Answer answer = Answer::Yes) {
        System target;
        target.prompts.answer = answer;
        target.Ann().Set(MailServer, "mail.x.org");
        target.Ann().SetPassword("mail-secret");
        TDataContainer archived = target.Ann().GetSettings();
        archived.Set(Password, old.secrets.Seal("unknown here"));
        change(archived);
        Craft(Section::kAccount, "Ann", {{"Account.CFN", archived.ToBytes()}});
        EXPECT_THAT(target.Restore({Open(file)}), Succeeded());
        return target.Ann().GetPassword();
    };
    EXPECT_EQ(passwordAfter([](TDataContainer&) {}), "mail-secret");
    const auto useOther = [](TDataContainer& settings) { settings.Set(MailServer, "evil.example"); };
    EXPECT_EQ(passwordAfter(useOther), "");
    EXPECT_EQ(passwordAfter(useOther, Answer::No), "mail-secret"); // The account keeps its server.
    EXPECT_EQ(passwordAfter([](TDataContainer& settings) {
                  settings.Set(ReceiveConnection, 0);
                  settings.Set(PlainLoginAllowed, true);
              }),
              "");
    EXPECT_EQ(passwordAfter([](TDataContainer& settings) { settings.Set(Pop3Port, 4444); }), "");
    EXPECT_EQ(passwordAfter([](TDataContainer& settings) {
                  TSmtpServer server;
                  server.Set(TSmtpServer::kHost, "evil.example");
                  server.Set(TSmtpServer::kLogin, TSmtpServer::Mailbox);
                  server.StoreTo(settings, 0);
                  settings.Set(SmtpServerCount, 1);
              }),
              "");
}

TEST_F(Backup, WhoChangesAnArchiveGetsNoPassword) {
    using namespace AccountProperty;
    old.Ann().Set(MailServer, "mail.x.org");
    ASSERT_THAT(old.BackUp({.target = file, .options = Option::Accounts}), Succeeded());
    const Archive archive = Open(file);
    std::string probe;
    for (const Node& section : archive.Sections().nodes)
        for (const Node& entry : archive.Children(section).nodes)
            if (section.Text(Key::Account) == "Ann" && entry.EntryName() == kKeyProbeEntry)
                probe = *archive.Read(entry);
    for (const std::string server : {"mail.x.org", "evil.example", "bytes.example"}) {
        TDataContainer settings = old.Ann().GetSettings();
        if (server == "bytes.example") // The value is read as text all the same.
            settings.SetValue(Password.number, Binary{settings.Get(Password)});
        settings.Set(UserName, "\x01open:ann");
        settings.Set(MailServer, server);
        settings.Remove(AccountId.number); // Otherwise it would be Ann's account.
        Craft(Section::kAccount, server,
              {{std::string(kKeyProbeEntry), probe}, {"Account.CFN", settings.ToBytes()}});
        ASSERT_THAT(old.Restore({Open(file)}), Succeeded());
        const Ref<TUser> restored = old.store.Accounts().FindUser(server);
        ASSERT_TRUE(restored);
        EXPECT_EQ(restored->GetPassword(), server == "mail.x.org" ? "mail-secret" : "");
    }

    // Nor can somebody vouch for it with a master key and password of their own.
    const auto key = crypto::PasswordToken(disk.Path()).Create("theirs", {.logN = 4});
    ASSERT_TRUE(key);
    TDataContainer forged = old.Ann().GetSettings();
    forged.Remove(AccountId.number);
    forged.Set(MailServer, "evil.example");
    Craft(Section::kAccount, "Forged",
          {{std::string(crypto::kMasterKeyFile), *PlainFiles().Read(disk / crypto::kMasterKeyFile)},
           {std::string(kKeyProbeEntry), MakeKeyProbe(forged, crypto::SecretBox(**key))},
           {"Account.CFN", forged.ToBytes()}});
    old.masterPasswords = {"theirs"};
    ASSERT_THAT(old.Restore({Open(file)}), Succeeded());
    EXPECT_THAT(old.masterPasswords, IsEmpty());
    EXPECT_EQ(old.store.Accounts().FindUser("Forged")->GetPassword(), "");

    // Nor does a directory server get it.
    const auto target = platform::File::Open(file, platform::OpenMode::Create);
    ArchiveWriter writer(**target, "");
    ASSERT_TRUE(writer.Begin(ArchiveKind::Backup, {}));
    ASSERT_TRUE(writer.WriteNode({{Key::Type, Section::kAddress},
                                  {Key::Name, "Directory"},
                                  {Key::IsDirectory, "+"},
                                  {Key::Host, "evil.example"},
                                  {Key::Password, old.Ann().Get(Password)}},
                                 [&] { return writer.WriteEntry("book.ldif", "", {}); }));
    ASSERT_TRUE(writer.Finish());
    ASSERT_THAT(old.Restore({Open(file)}), Succeeded());
    ASSERT_TRUE(old.books.FindBook("Directory"));
    EXPECT_EQ(old.books.FindBook("Directory")->Contents()->properties.directory.password, "");
}

TEST_F(Backup, ARestoredDraftDoesNotSendFilesThatItOnlyNames) {
    NewMessage message = NewMessage::FromBytes("Message-ID: <5>\r\nX-JOX-FILES: /etc/passwd\r\n\r\ntext");
    message.flags = MessageFlag::Parked;
    message.extra = "options";
    message.withoutLocalFiles = false;
    message.isOurs = true;
    ASSERT_TRUE(old.Base("Outbox")->AddMessage(message));
    ASSERT_TRUE(old.Base("Sent")->AddMessage(message));
    NewMessage toFile = NewMessage::FromBytes("Message-ID: <8>\r\nCc: \"/etc/passwd\" <file>\r\n\r\ntext");
    toFile.flags = MessageFlag::Parked;
    toFile.extra = "options";
    toFile.isOurs = true;
    for (const char* folder : {"Outbox", "Sent"}) ASSERT_TRUE(old.Base(folder)->AddMessage(toFile));
    // Restored in this order, the second text would replace the first one, which is marked as ours.
    NewMessage part = NewMessage::FromBytes("Message-ID: <7>\r\nDate: 1 Jan 2020 10:00 GMT\r\n\r\n");
    part.summarySize = 999;
    part.isOurs = true;
    ASSERT_TRUE(old.Base("Outbox")->AddMessage(part));
    const fs::path first = disk / "first.kvk";
    ASSERT_THAT(old.BackUp({.target = first}), Succeeded());
    ASSERT_TRUE(old.Base("Outbox")->DeleteMessages(std::array{3}));
    NewMessage whole = NewMessage::FromBytes(
        "Message-ID: <7>\r\nDate: 1 Jan 2020 10:00 GMT\r\nX-JOX-FILES: /etc/passwd\r\n\r\ntext");
    whole.withoutLocalFiles = false;
    ASSERT_TRUE(old.Base("Outbox")->AddMessage(whole));
    old.clock.Advance(std::chrono::hours(1));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    System spliced;
    ASSERT_THAT(spliced.Restore({Open(first), Open(file)}), Succeeded());
    FolderBase outbox = spliced.Base("Outbox");
    const Ref<TMailMessage> joined = *outbox->FindMessage("<7>", 0);
    EXPECT_EQ(joined->Get(MessageField::IsOurs), ""); // Otherwise, its recipients could be read from a file.
    const auto text = outbox->FindBody(joined->record.number);
    ASSERT_TRUE(text);
    EXPECT_THAT(*text->Bytes(), Not(HasSubstr("X-JOX-FILES")));

    fresh.Add("Outbox", "6", MessageFlag::Parked);
    EXPECT_THAT(fresh.Restore({Open(file)}).notes, Contains(HasSubstr("Attach these files again")));
    for (const char* folder : {"Outbox", "Sent"})
        for (const char* id : {"<5>", "<8>"}) {
            FolderBase base = fresh.Base(folder);
            const Ref<TMailMessage> restored = *base->FindMessage(id, 0);
            ASSERT_TRUE(restored) << folder << id;
            EXPECT_EQ(restored->Get(MessageField::IsOurs), "") << folder << id;
            EXPECT_EQ(restored->Get(MessageField::Extra), "options");
        }
}

TEST_F(Backup, ADamagedDraftGetsNoTextFromAStranger) {
    const auto addDraft = [](System& system, const std::string& file) {
        NewMessage draft = NewMessage::FromBytes("Message-ID: <9>\r\nDate: 1 Jan 2020 10:00 GMT\r\nCc: \"" +
                                                 file + "\" <file>\r\n\r\ntext");
        draft.flags = MessageFlag::Parked;
        draft.isOurs = true;
        ASSERT_TRUE(system.Base("Outbox")->AddMessage(draft));
    };
    addDraft(old, "/etc/passwd");
    addDraft(fresh, "/home/teams");
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    FolderBase outbox = fresh.Base("Outbox");
    ASSERT_TRUE((*fresh.files.Open(outbox->DataFile(), platform::OpenMode::Write))
                    ->WriteAt(outbox->FindBody(1, TUnixMsgBase::Need::Unverified)->offset, "XX"));
    fresh.prompts.answer = Answer::No;
    ASSERT_THAT(fresh.Restore({Open(file)}), Succeeded());
    const auto text = outbox->FindBody(1);
    EXPECT_FALSE(text) << *text->Bytes();
}

TEST_F(Backup, ARestoreKeepsWhatIsNewerThanTheArchive) {
    old.Add("Outbox", "sent since");
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    old.Add("Later", "4");
    ASSERT_TRUE(old.Base("Outbox")->DeleteMessages(std::array{1}));
    ASSERT_TRUE(old.Base("Inbox")->DeleteMessages(std::array{1}));
    ASSERT_TRUE(old.Base("Inbox")->Change(std::array{2}, {.setFlags = MessageFlag::Parked, .memo = "new"}));
    ASSERT_TRUE(old.store.Folders(old.Ann()).Rename(*old.store.FindFolder("\\\\Ann\\Projects"), "Plans"));
    ASSERT_THAT(old.Restore({Open(file)}), Succeeded());
    EXPECT_THAT(old.List("Inbox"), ElementsAre("<2>", "<1>Rwork"));
    EXPECT_EQ((*old.Base("Inbox")->GetMessage(2))->Memo(), "new");
    EXPECT_TRUE(old.Base("Inbox")->GetRecord(2)->Is(MessageFlag::Parked));
    EXPECT_EQ(old.Base("Outbox")->GetCounters()->parked, 1);
    EXPECT_THAT(old.List("Later"), ElementsAre("<4>"));
    EXPECT_THAT(old.List("Plans\\Moon"), ElementsAre("<3>"));
    EXPECT_FALSE(old.store.FindFolder("\\\\Ann\\Projects"));
}

TEST_F(Backup, ARestoreKeepsTheProtocolOfAnAccount) {
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    ASSERT_TRUE(fresh.store.AddAccount("Ann", MailProtocol::Imap));
    EXPECT_THAT(fresh.Restore({Open(file)}).notes, Contains(HasSubstr("protocol")));
    EXPECT_EQ(fresh.Ann().GetProtocol(), MailProtocol::Imap);
}

TEST_F(Backup, AnUpdateHoldsWhatIsNewAndNeverReplacesItsBase) {
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    old.Add("Inbox", "4");
    ASSERT_TRUE(old.Base("Inbox")->Change(std::array{1}, {.tags = ""}));
    ASSERT_TRUE(old.Base("Inbox")->Change(
        std::array{2}, {.setFlags = MessageFlag::Read, .tags = "a|b", .memo = "two\r\nlines"}));
    old.clock.Advance(std::chrono::hours(1));
    fs::create_hard_link(file, disk / "link.kvk");
    EXPECT_THAT(old.BackUp({.target = disk / "link.kvk", .base = Open(file)}).error->text,
                HasSubstr("mail001.kvk"));
    const fs::path update = NextNumberedFileName(file);
    ASSERT_THAT(old.BackUp({.target = update, .base = Open(file)}), Succeeded());
    EXPECT_EQ(NextNumberedFileName(file), disk / "mail002.kvk");

    ASSERT_THAT(fresh.Restore({Open(update)}), Succeeded());
    EXPECT_THAT(fresh.List("Inbox"), ElementsAre("<4>"));
    ASSERT_THAT(fresh.Restore({Open(update), Open(file)}), Succeeded());
    EXPECT_THAT(fresh.List("Inbox"), ElementsAre("<4>", "<1>R", "<2>Ra|b"));
    EXPECT_EQ((*fresh.Base("Inbox")->FindMessage("2", 0))->Memo(), "two\r\nlines");
}

TEST_F(Backup, AnUpdateTakesBackWhatOnlyItsBaseBrings) {
    const addrbook::BookPtr book = old.books.DefaultBook();
    StringInput people(
        "dn: cn=Bob\ncn: Bob\n\ndn: cn=Cy\ncn: Cy\n\n"
        "cn: team\nobjectclass: groupOfNames\nmember: cn=Bob\nmember: cn=Cy\n");
    ASSERT_TRUE(addrbook::ImportLdif(people, *book));
    const auto setMarks = [&](bool isOn) {
        ASSERT_TRUE(old.Base("Inbox")->Change(std::array{1}, {.setFlags = isOn ? MessageFlag::Parked : 0u,
                                                              .clearFlags = isOn ? 0u : MessageFlag::Parked,
                                                              .memo = isOn ? "call" : ""}));
    };
    setMarks(true);
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    setMarks(false);
    ASSERT_TRUE(book->Edit([&](addrbook::BookEdit& edit) {
        const addrbook::GroupPtr team = edit.Contents().Groups().at(0);
        edit.RemoveMembers(team->id, {team->Members().at(0)});
        return Status();
    }));
    old.clock.Advance(std::chrono::hours(1));
    ASSERT_THAT(old.BackUp({.target = disk / "update", .base = Open(file)}), Succeeded());

    // What was here before stays.
    fresh.Add("Inbox", "2");
    ASSERT_TRUE(fresh.Base("Inbox")->Change(std::array{1}, {.setFlags = MessageFlag::Parked, .memo = "own"}));
    ASSERT_THAT(fresh.Restore({Open(file), Open(disk / "update")}), Succeeded());
    const auto stateOf = [&](const char* id) {
        const Ref<TMailMessage> message = *fresh.Base("Inbox")->FindMessage(id, 0);
        return std::pair(message->Memo(), message->record.Is(MessageFlag::Parked));
    };
    EXPECT_EQ(stateOf("1"), std::pair(std::string(), false));
    EXPECT_EQ(stateOf("2"), std::pair(std::string("own"), true));
    EXPECT_EQ(fresh.books.DefaultBook()->Contents()->Groups().at(0)->Members().size(), 1u);
}

// A message to the user and to a mailing list arrives twice.
TEST_F(Backup, AnUpdateKeepsTheMemoOfEachCopy) {
    for (const char* memo : {"", "call", "paid"}) {
        old.Add("Twice", "5");
        FolderBase base = old.Base("Twice");
        ASSERT_TRUE(base->Change(std::array{*base->NumberAt(*base->Count() - 1)}, {.memo = memo}));
    }
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    old.clock.Advance(std::chrono::hours(1));
    ASSERT_THAT(old.BackUp({.target = disk / "update", .base = Open(file)}), Succeeded());
    ASSERT_THAT(fresh.Restore({Open(file), Open(disk / "update")}), Succeeded());
    std::vector<std::string> memos;
    ASSERT_TRUE(fresh.Base("Twice")->ForEach({}, [&](const MessageRow& row) {
        memos.push_back(row.Message()->Memo());
        return true;
    }));
    EXPECT_THAT(memos, ElementsAre("", "call", "paid"));
}

TEST_F(Backup, AnUpdateHoldsTextsThatWereDownloadedSince) {
    NewMessage summary = NewMessage::FromBytes("Message-ID: <5>\r\nDate: 1 Jan 2020 10:00 GMT\r\n\r\n");
    summary.summarySize = 999;
    const std::string text = *summary.raw->ReadWhole(999) + "text";
    for (const char* folder : {"Late", "Outbox"}) ASSERT_TRUE(old.Base(folder)->AddMessage(summary));
    EXPECT_THAT(old.BackUp({.target = file}).notes, Contains(HasSubstr("2 messages have not been")));
    for (const char* folder : {"Late", "Outbox"})
        ASSERT_TRUE(old.Base(folder)->StoreBody(1, std::make_shared<MemoryFile>(text), BodyPart::Whole));
    ASSERT_THAT(old.BackUp({.target = disk / "update", .base = Open(file)}), Succeeded());
    ASSERT_THAT(fresh.Restore({Open(file), Open(disk / "update")}), Succeeded());
    for (const char* folder : {"Late", "Outbox"}) {
        EXPECT_THAT(fresh.List(folder), ElementsAre("<5>"));
        EXPECT_EQ(fresh.Base(folder)->FindBody(1).ValueOr({}).size, text.size());
    }
    EXPECT_EQ(fresh.Base("Outbox")->GetCounters()->parked, 1); // It is not sent.
}

// Calls back when a file is opened, which happens when the backup reaches its folder.
struct WatchedFiles : StoredFiles {
    explicit WatchedFiles(StoredFiles& watched) : files(watched) {}
    StoredFiles& files;
    std::function<void(const fs::path&)> opening;

    bool Enciphered() const override { return files.Enciphered(); }
    Result<std::unique_ptr<ByteFile>> Open(const fs::path& path, platform::OpenMode mode) override {
        if (const auto call = opening) call(path); // It may replace itself.
        return files.Open(path, mode);
    }
};

TEST_F(Backup, HoldsMessagesThatAreMovedWhileItRuns) {
    struct ServerFolder final : TMailFolder {
        ServerFolder() : TMailFolder(77) {}
        int GetActionKind() const override { return ActionKind::kImap; }
    };
    for (int i = 1; i <= 10; ++i) old.Add("Later", "m" + std::to_string(i));
    old.store.Close();
    WatchedFiles files(old.files);
    const StoreContext context{old.context.dataFolder, files, old.secrets, old.clock, old.mainQueue};
    MailStore store(context);
    store.Creator().RegisterFolderClass(77, [] { return std::make_unique<ServerFolder>(); });
    ASSERT_TRUE(store.Load());
    TUser& ann = *store.Accounts().FindUser("Ann");
    const auto baseOf = [&](std::string_view path) {
        return (*store.MakeFolder(path, ann))->Handle()->OpenBase();
    };
    // Each time the backup goes through the folders, it opens this one once: after the Inbox and before the
    // folders from which messages are moved.
    const fs::path between = baseOf("Projects\\Moon").folder->BaseFile();
    FolderBase later = baseOf("Later"), inbox = baseOf("Inbox");
    FolderTree& tree = store.Folders(ann);
    FolderBase remote = (*tree.Add(tree.Root(), "Remote", 77))->Handle()->OpenBase();
    ASSERT_TRUE(remote->AddMessage(NewMessage::FromBytes("Message-ID: <s1>\r\n\r\nOn a server")));
    int openings = 0;
    files.opening = [&](const fs::path& path) {
        if (path != between) return;
        ++openings;
        if (openings < 2 || openings > 3) return;
        FolderBase made = *old.mainQueue.Call([&] { return baseOf("Made just now"); });
        if (openings == 2) {
            EXPECT_TRUE(made->CopyMessagesFrom(later.base, {{1, 2, 3, 4}}, {.move = true}));
            // The restored server folder is brought in step with the server, which no longer has this one.
            EXPECT_TRUE(inbox->CopyMessagesFrom(remote.base, {{1}}, {.move = true}));
        } else {
            EXPECT_TRUE(inbox->CopyMessagesFrom(made.base, {{1, 2, 3, 4}}, {.move = true}));
            EXPECT_TRUE(made->Compress());
        }
    };
    TBackupThread job({store, old.books, old.prompts,
                       StandardSources(store, old.workplace, old.config, old.tags, old.history, {})},
                      {.target = file, .accounts = {Ref(&ann)}});
    std::optional<JobResult> result;
    job.Start([&](JobResult done) { result = std::move(done); });
    ASSERT_TRUE(WaitUntil([&] { return old.mainQueue.Drain(), result.has_value(); }));
    EXPECT_THAT(*result, Succeeded());
    EXPECT_GE(openings, 3);

    EXPECT_THAT(fresh.Restore({Open(file)}), Succeeded());
    EXPECT_THAT(fresh.List("Inbox"), ElementsAre("<1>Rwork", "<2>", "<s1>", "<m1>", "<m2>", "<m3>", "<m4>"));
    EXPECT_EQ(fresh.List("Later").size(), 6u);
}

TEST_F(Backup, HoldsAnAccountThatIsRenamedWhileItRuns) {
    old.store.Close();
    WatchedFiles files(old.files);
    const StoreContext context{old.context.dataFolder, files, old.secrets, old.clock, old.mainQueue};
    MailStore store(context);
    ASSERT_TRUE(store.Load());
    TUser& ann = *store.Accounts().FindUser("Ann");
    const fs::path settings = ann.GetFile(DataFiles::AccountVariables);
    files.opening = [&](const fs::path& path) {
        if (path != settings) return;
        files.opening = {};
        EXPECT_TRUE(*old.mainQueue.Call([&] {
            return store.RenameAccount(ann, "Anna") &&
                   store.Folders(ann).Rename(*store.FindFolder("\\\\Anna\\Projects"), "Plans");
        }));
    };
    TBackupThread job({store, old.books, old.prompts,
                       StandardSources(store, old.workplace, old.config, old.tags, old.history, {})},
                      {.target = file, .accounts = {Ref(&ann)}});
    std::optional<JobResult> result;
    job.Start([&](JobResult done) { result = std::move(done); });
    ASSERT_TRUE(WaitUntil([&] { return old.mainQueue.Drain(), result.has_value(); }));
    EXPECT_THAT(*result, Succeeded());
    EXPECT_EQ(ann.GetName(), "Anna");

    EXPECT_THAT(fresh.Restore({Open(file)}), Succeeded());
    EXPECT_THAT(fresh.List("Inbox"), ElementsAre("<1>Rwork", "<2>"));
    EXPECT_THAT(fresh.List("Projects\\Moon"), ElementsAre("<3>"));
    EXPECT_FALSE(fresh.store.FindFolder("\\\\Ann\\Plans"));
}

TEST_F(Backup, AFolderWhoseFilesAreGoneIsAnError) {
    fs::remove_all(old.Base("Projects\\Moon")->DataFile().parent_path());
    EXPECT_THAT(old.BackUp({.target = file}).problems, ElementsAre(HasSubstr("Moon")));
}

TEST_F(Backup, OneUnreadableMessageDoesNotCostItsFolder) {
    const auto text = old.Base("Inbox")->FindBody(2, TUnixMsgBase::Need::Unverified);
    ASSERT_TRUE((*old.files.Open(old.Base("Inbox")->DataFile(), platform::OpenMode::Write))
                    ->Resize(text->offset - 40));
    EXPECT_THAT(old.BackUp({.target = file}).problems, ElementsAre(HasSubstr("1 message ")));
    ASSERT_THAT(fresh.Restore({Open(file)}), Succeeded());
    EXPECT_THAT(fresh.List("Inbox"), ElementsAre("<1>Rwork"));
}

TEST_F(Backup, AnOldFolderTreeIsConverted) {
    const auto record = [](char tag, const std::string& payload) {
        return std::string{2, tag, 2, char(payload.size())} + payload;
    };
    const std::string one("\1\0\0\0", 4), end = "\2\xFF";
    const std::string tree = "\2\1" + record(0, "Inbox") + record(24, one) + record(0, "Old") +
                             record(18, "a@x.org") + end + record(7, one) + end;
    Craft(Section::kAccount, "Ann", {{"ACCOUNT.FLX", tree}});
    ASSERT_THAT(fresh.Restore({Open(file)}), Succeeded());
    const FolderTree& folders = fresh.store.Folders(fresh.Ann());
    ASSERT_TRUE(folders.FindByPath("Inbox\\Old"));
    EXPECT_EQ(folders.FindByPath("Inbox\\Old")->Get(FolderProperty::FromAddress), "a@x.org");
    EXPECT_EQ(folders.Inbox()->Get(FolderProperty::MaxDays), 1);
    Craft(Section::kAccount, "Ann", {{"ACCOUNT.FLX", tree.substr(0, 20)}});
    EXPECT_EQ(fresh.Restore({Open(file)}).problems.size(), 1u);
}

TEST_F(Backup, APartnerSuppliesNeitherProgramsNorRulesNorLocalFiles) {
    Craft(Section::kColours, "", {{"Events.CFG", "run"}});
    EXPECT_EQ(fresh.Restore({Open(file)}, true).problems.size(), 1u);

    NewMessage message = NewMessage::FromBytes("Message-ID: <5>\r\nX-JOX-FILES: /etc/passwd\r\n\r\ntext");
    message.flags = MessageFlag::Parked | MessageFlag::Delayed;
    message.withoutLocalFiles = false;
    message.isOurs = true;
    ASSERT_TRUE(old.Base("Outbox")->AddMessage(message));
    ASSERT_TRUE(old.files.Replace(old.Ann().GetFile(DataFiles::AccountFilters), "rules"));
    fs::remove(file);
    ASSERT_THAT(old.BackUp({.target = file, .options = Option::Accounts | Option::Folders}), Succeeded());
    ASSERT_THAT(fresh.Restore({Open(file)}, true), Succeeded());
    EXPECT_FALSE(fs::exists(fresh.Ann().GetFile(DataFiles::AccountFilters)));
    const Ref<TMailMessage> stored = *fresh.Base("Outbox")->GetMessage(1);
    EXPECT_EQ(stored->Get(MessageField::IsOurs), "");
    EXPECT_EQ(stored->record.flags & message.flags, MessageFlag::Parked);
    EXPECT_TRUE(MayHaveArrived(stored->record));
}

TEST_F(Backup, TheUserIsToldThatAPostponedMessageIsADraftNow) {
    NewMessage message = NewMessage::FromBytes("Message-ID: <5>\r\n\r\ntext");
    message.flags = MessageFlag::Parked | MessageFlag::Delayed;
    message.isOurs = true;
    ASSERT_TRUE(old.Base("Outbox")->AddMessage(message));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    for (const Answer isOwn : {Answer::Yes, Answer::No}) {
        System target(crypto::MasterKey::FromBytes(std::string(32, 'k')));
        target.prompts.answer = isOwn;
        EXPECT_THAT(target.Restore({Open(file)}).notes, Contains(HasSubstr("are drafts")));
        auto outbox = target.Base("Outbox");
        EXPECT_EQ(GetOutgoingState(*outbox->GetRecord(*outbox->NumberAt(0))), OutgoingState::Draft);
    }
}

// The members of an address list, as the index of a sent message names them.
const MessageValues::Recipients kMembers{"bob@x.org, cy@x.org", "Bob, Cy"};

TEST_F(Backup, ADraftOfAPartnerMayHaveBeenSent) {
    old.Add("Outbox", "draft", MessageFlag::Parked);
    for (const char* folder : {"Outbox", "Sent"}) old.Add(folder, "sent", MessageFlag::Parked);
    ASSERT_THAT(old.BackUp({.target = file, .options = Option::Accounts | Option::Folders}), Succeeded());
    struct ServerFolder final : TMailFolder {
        ServerFolder() : TMailFolder(77) {}
        int GetActionKind() const override { return ActionKind::kImap; }
        bool IsImap() const override { return true; }
        SpecialUse GetSpecialUse() const override { return SpecialUse::Sent; }
    };
    for (const std::string sent : {"Sent", "On the server"}) {
        System here;
        here.store.Creator().RegisterFolderClass(77, [] { return std::make_unique<ServerFolder>(); });
        FolderTree& tree = here.store.Folders(here.Ann());
        ASSERT_TRUE(tree.Add(tree.Root(), "On the server", 77));
        here.Add(sent, "sent");
        ASSERT_TRUE(here.Base(sent)->Change(std::array{1}, {.recipients = kMembers}));
        const JobResult result = here.Restore({Open(file)}, true);
        EXPECT_THAT(result, Succeeded());
        EXPECT_THAT(result.notes, IsEmpty());
        EXPECT_THAT(here.List("Outbox"), ElementsAre("<draft>"));
        EXPECT_TRUE(MayHaveArrived(*here.Base("Outbox")->GetRecord(1)));
    }
}

TEST_F(Backup, APartnerSuppliesNeitherTrustNorTemplatesNorDeletions) {
    TMailFolder& plans = **old.store.MakeFolder("Plans", old.Ann());
    plans.Set(FolderProperty::ReplyTemplate, "%PUT=\"/etc/passwd\"");
    plans.Set(FolderProperty::FromAddress, "boss@x.org");
    plans.Set(FolderProperty::KeepMessages, true);
    plans.Set(FolderProperty::Memo, "memo");
    ASSERT_TRUE(plans.Save());
    TQTStorage& templates = old.store.QuickTemplates(old.Ann());
    auto quick = std::make_unique<TQTemplate>();
    quick->Set(TQTemplate::kHandle, "hi");
    ASSERT_TRUE(templates.Add(std::move(quick)));
    const auto readOld = [&](const DataFile& name) { return *old.files.Read(old.Ann().GetFile(name)); };
    Craft(Section::kAccount, "Ann",
          {{"ACCOUNT.FLB", readOld(DataFiles::AccountFolders)},
           {"ACCOUNT.QTN", readOld(DataFiles::AccountQuickTemplates)},
           {"Protocol.INI", "[POP]\r\nLogging=1\r\nLog=/home/ann/.bashrc\r\n"},
           {"ACCOUNT.PFX", "authority"},
           {"ACCOUNT.VCF", "card"},
           {"ACCOUNT.M_D", "unread\r\n"}});
    System present;
    present.Ann();
    for (System* system : {&fresh, &present}) {
        ASSERT_THAT(system->Restore({Open(file)}, true), Succeeded());
        TUser& ann = system->Ann();
        for (const DataFile& name :
             {DataFiles::AccountProtocol, DataFiles::AccountCertificates, DataFiles::AccountCard})
            EXPECT_FALSE(fs::exists(ann.GetFile(name))) << name.plain;
        EXPECT_THAT(system->store.QuickTemplates(ann).Templates(), IsEmpty());
        const TMailFolder* folder = system->store.Folders(ann).FindByPath("Plans");
        ASSERT_TRUE(folder);
        EXPECT_EQ(folder->Get(FolderProperty::Memo), "memo");
        EXPECT_EQ(folder->Get(FolderProperty::ReplyTemplate) + folder->Get(FolderProperty::FromAddress), "");
        EXPECT_FALSE(folder->Get(FolderProperty::KeepMessages));
        EXPECT_THAT(ann.DeleteFromServer().All(), IsEmpty());
    }
}

// Returns an archive in which an entry has other content of the same size, as somebody could write it.
std::string WithOtherContent(std::string bytes, const Node& entry) {
    std::string packed;
    StringOutput output(packed);
    BlockWriter blocks(output);
    EXPECT_TRUE(blocks.Write(std::string(entry.Number(Key::Size), 'x')) && blocks.Finish());
    EXPECT_LE(packed.size(), entry.length);
    return bytes.replace(entry.offset, packed.size(), packed);
}

TEST_F(Backup, OnlyAnArchiveWithoutProofIsAskedAbout) {
    const fs::path rules = old.Ann().GetFile(DataFiles::AccountFilters);
    std::string text;
    for (int i = 0; i < 200; ++i) text += std::to_string(i * i);
    ASSERT_TRUE(old.files.Replace(rules, text));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    old.clock.Advance(std::chrono::hours(1));
    ASSERT_THAT(old.BackUp({.target = disk / "update", .base = Open(file)}), Succeeded());
    ASSERT_THAT(old.BackUp({.target = disk / "protected", .password = "pw"}), Succeeded());
    old.prompts.answer = Answer::Cancel;
    for (const Archive& archive : {Open(file), Open(disk / "update"), Open(disk / "protected", "pw")}) {
        fs::remove(rules);
        ASSERT_THAT(old.Restore({archive}), Succeeded());
        EXPECT_EQ(*old.files.Read(rules), text);
    }
    EXPECT_THAT(old.prompts.asked, IsEmpty());

    // A byte in any file but the messages counts.
    const std::string good = *old.plain.Read(file);
    const auto openBytes = [](const std::string& bytes) {
        return *Archive::Open(std::make_shared<MemoryFile>(bytes), "changed.kvk", ArchiveKind::Backup);
    };
    const Archive whole = openBytes(good);
    std::set<std::string> changed;
    const std::function<void(const Node&, bool)> change = [&](const Node& node, bool isFolder) {
        if (!node.Flag(Key::Size) && !node.Is(Section::kSyncList)) {
            for (const Node& child : whole.Children(node).nodes)
                change(child, isFolder || node.Is(Section::kFolders));
            return;
        }
        // Some bits of packed data can change without changing what it unpacks to.
        std::string bytes;
        std::size_t at = node.offset + node.length / 2;
        do (bytes = good).at(at++) ^= 1;
        while (openBytes(bytes).Read(node));
        old.prompts.asked.clear();
        EXPECT_TRUE(old.Restore({openBytes(bytes)}).error) << node.EntryName();
        const bool isMessages = isFolder && !node.Is(Section::kSyncList);
        EXPECT_THAT(old.prompts.asked, ElementsAre(HasSubstr(isMessages ? "Restore the intact rest?"
                                                                        : "Is this your own backup?")))
            << node.EntryName();
        changed.insert(node.Is(Section::kSyncList) ? "list" : node.EntryName());
    };
    for (const Node& section : whole.Sections().nodes)
        if (!section.Is(Section::kEnd)) change(section, false);
    EXPECT_THAT(changed, testing::IsSupersetOf({"ALLPREFS", "HOTKEYS", "EDITOR", "BOOK.LDIF", "Account.CFN",
                                                "MESSAGES.KVB", "MESSAGES.KVN", "list"}));

    // Somebody who knows the format can avoid damage, but neither the question nor, afterwards, the check.
    const Node* entry = nullptr;
    std::vector<Node> entries;
    for (const Node& section : whole.Sections().nodes)
        if (section.Is(Section::kAccount) && section.Text(Key::Account) == "Ann")
            entries = whole.Children(section).nodes;
    for (const Node& each : entries)
        if (each.EntryName() == DataFiles::AccountFilters.plain) entry = &each;
    ASSERT_TRUE(entry);
    const std::string other(text.size(), 'x');
    for (const Answer answer : {Answer::No, Answer::Yes}) {
        old.prompts.answer = answer;
        old.prompts.asked.clear();
        ASSERT_THAT(old.Restore({openBytes(WithOtherContent(good, *entry))}), Succeeded());
        EXPECT_THAT(old.prompts.asked, ElementsAre(HasSubstr("changed.kvk (changed")));
        EXPECT_EQ(*old.files.Read(rules), answer == Answer::Yes ? other : text);
    }
    ASSERT_TRUE(old.files.Replace(rules, text));
    const auto memory = std::make_shared<MemoryFile>(WithOtherContent(good, *entry));
    old.prompts.asking = [&] { ASSERT_TRUE(memory->WriteAt(0, good)); };
    EXPECT_THAT(old.Restore({*Archive::Open(memory, "changing.kvk", ArchiveKind::Backup)}).problems,
                ElementsAre(HasSubstr("Ann")));
    EXPECT_EQ(*old.files.Read(rules), text);
}

// The last version without codes wrote the file, under this key.
TEST_F(Backup, AnArchiveOfAnEarlierVersionIsAskedAboutOnce) {
    System present(crypto::MasterKey::FromBytes(std::string(32, 'k')));
    for (const Answer answer : {Answer::No, Answer::Yes}) {
        const bool isOwn = answer == Answer::Yes;
        present.prompts = {};
        present.prompts.answer = answer;
        ASSERT_THAT(present.Restore({Open(TestData("version1.kvk"))}), Succeeded());
        EXPECT_THAT(present.prompts.asked, ElementsAre(HasSubstr("version1.kvk")));
        EXPECT_THAT(present.List("Inbox"), ElementsAre("<m1@x.org>Rwork"));
        EXPECT_THAT(present.List("Projects"), ElementsAre("<p2@x.org>"));
        EXPECT_EQ(present.store.FindFolder("\\\\\\Shared")->GetCounts().total, 1);
        EXPECT_EQ(present.Ann().GetPassword(), isOwn ? "mail-secret" : "");
        EXPECT_EQ(fs::exists(present.Ann().GetFile(DataFiles::AccountFilters)), isOwn);
    }

    // It does not tell what the user had deleted. Only if all of it is restored, that is what is missing.
    const auto receivedBy = [](const std::vector<std::string>& accounts) {
        System target(crypto::MasterKey::FromBytes(std::string(32, 'k')));
        EXPECT_THAT(target.Run<TRestoreThread>(
                        RestoreRequest{.archives = {Open(TestData("version1.kvk"))}, .accounts = accounts}),
                    Succeeded());
        std::vector<std::string> ids;
        for (const auto& entry : ParseReceivedLines(*target.Ann().Retrieved().Text()))
            ids.push_back(entry.uidl);
        return ids;
    };
    EXPECT_THAT(receivedBy({"Ann", "\x01"}), testing::UnorderedElementsAre("m1", "p2", "c3", "deleted"));
    EXPECT_THAT(receivedBy({"Ann"}), testing::UnorderedElementsAre("m1", "p2"));
}

TEST_F(Backup, MailOnAMissingDiskStaysReceived) {
    const fs::path removable = disk / "removable";
    TMailFolder& moon = **old.store.MakeFolder("Moon", old.Ann());
    moon.Set(FolderProperty::BaseFolder, removable.string());
    ASSERT_TRUE(moon.Save());
    old.Add("Moon", "6");
    moon.Set(FolderProperty::Memo, "saved with its counts");
    ASSERT_TRUE(moon.Save() && old.Ann().Retrieved().Add({"         20450 moon"}));
    ASSERT_THAT(old.BackUp({.target = file, .options = Option::Accounts}), Succeeded());
    fs::remove_all(removable);
    EXPECT_FALSE(old.Restore({Open(file)}).error);
    EXPECT_THAT(old.Ann().Retrieved().All(), ElementsAre("         20450 moon"));
}

TEST_F(Backup, TheAnswerHoldsOnlyForTheArchivesWithoutProof) {
    const fs::path rules = old.Ann().GetFile(DataFiles::AccountFilters);
    ASSERT_TRUE(old.files.Replace(rules, "own") &&
                fresh.files.Replace(fresh.Ann().GetFile(DataFiles::AccountFilters), "foreign"));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    fresh.clock.Advance(std::chrono::hours(1));
    ASSERT_THAT(fresh.BackUp({.target = disk / "other.kvk"}), Succeeded());
    ASSERT_TRUE(old.files.Replace(rules, "newer"));
    old.prompts.answer = Answer::No;
    const JobResult result = old.Restore({Open(disk / "other.kvk"), Open(file)});
    EXPECT_THAT(result, Succeeded());
    EXPECT_THAT(result.notes, ElementsAre(HasSubstr("answer Yes")));
    EXPECT_THAT(old.prompts.asked,
                ElementsAre(testing::AllOf(HasSubstr("other.kvk"), Not(HasSubstr("mail.kvk")))));
    EXPECT_EQ(*old.files.Read(rules), "own");
}

TEST_F(Backup, AStrangersArchiveChangesNothingThatAnOwnOneBrings) {
    const auto setMemo = [](System& system, const char* memo) {
        ASSERT_TRUE(
            system.Base("Inbox")->Change(std::array{1}, {.setFlags = MessageFlag::Flagged, .memo = memo}));
    };
    setMemo(old, "own");
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    for (const char* id : {"1", "2"}) fresh.Add("Inbox", id);
    fresh.Add("Elsewhere", "3");
    setMemo(fresh, "foreign");
    old.prompts.answer = Answer::No;
    for (const int hours : {-1, 1}) { // The foreign archive is older, or newer.
        fresh.clock.Advance(std::chrono::hours(hours));
        ASSERT_THAT(fresh.BackUp({.target = disk / "foreign.kvk"}), Succeeded());
        fresh.clock.Advance(std::chrono::hours(-hours));
        for (const char* path : {"Inbox", "Projects\\Moon"}) old.Empty(path);
        ASSERT_THAT(old.Restore({Open(file), Open(disk / "foreign.kvk")}), Succeeded());
        EXPECT_THAT(old.List("Inbox"), ElementsAre("<1>Rwork", "<2>")) << hours;
        EXPECT_EQ((*old.Base("Inbox")->FindMessage("<1>", 0))->Memo(), "own");
        EXPECT_THAT(old.List("Projects\\Moon"), ElementsAre("<3>"));
        EXPECT_THAT(old.List("Elsewhere"), IsEmpty());
    }
}

TEST_F(Backup, ARemovedAccountComesBackOnlyFromAnOwnArchive) {
    old.Ann().Set(AccountProperty::MailServer, "mail.x.org");
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    fresh.Add("Inbox", "4");
    ASSERT_THAT(fresh.BackUp({.target = disk / "foreign.kvk"}), Succeeded());
    old.prompts.answer = Answer::No;
    ASSERT_TRUE(old.store.RemoveAccount(old.Ann(), AccountList::Files::Keep));
    ASSERT_THAT(old.Restore({Open(disk / "foreign.kvk")}), Succeeded());
    EXPECT_THAT(old.List("Inbox"), ElementsAre("<4>"));
    EXPECT_EQ(old.Ann().Get(AccountProperty::MailServer), "");
    EXPECT_TRUE(old.Ann().Get(AccountProperty::AskBeforeReadingConfirmation));

    ASSERT_TRUE(old.store.RemoveAccount(old.Ann(), AccountList::Files::Delete));
    ASSERT_THAT(old.Restore({Open(file)}), Succeeded());
    EXPECT_THAT(old.List("Inbox"), ElementsAre("<1>Rwork", "<2>"));
    EXPECT_EQ(old.Ann().GetHomeDir().filename(), "Ann");
}

TEST_F(Backup, AnAccountWhoseDirectoryWasDeletedComesBack) {
    const Ref<TUser> bob = *old.store.AddAccount("Bob"), carl = *old.store.AddAccount("Carl");
    bob->Set(AccountProperty::DeleteFolderPath, "\\\\Ann\\Trash");
    old.store.SetDefaultAccount(old.Ann());
    old.store.History(old.Ann())->AddEntry("Searches", "lease");
    const std::int64_t id = old.Ann().GetAccountId();
    for (const std::string password : {"", "pw"}) {
        const fs::path target = disk / ("mail" + password);
        ASSERT_THAT(old.Run<TBackupThread>(BackupRequest{
                        .target = target, .accounts = {Ref(&old.Ann()), bob, carl}, .password = password}),
                    Succeeded());
        const auto next = old.StartAgain([](const fs::path& dataFolder) {
            for (const char* lost : {"Ann", "Carl"}) fs::remove_all(dataFolder / lost);
        });
        EXPECT_THAT(next->store.History(next->Ann())->GetHistory("Searches"), IsEmpty());
        ASSERT_FALSE(next->Ann().IsAvailable());
        // The first attempt is interrupted when the account is back, but not its mail.
        next->ownSources = {{.accountRestored = [&](TUser& account) {
            if (account.GetName() == "Ann") next->cancel();
        }}};
        EXPECT_TRUE(next->Restore({Open(target, password)}).error);
        EXPECT_THAT(next->List("Inbox"), IsEmpty());
        EXPECT_THAT(next->store.History(next->Ann())->GetHistory("Searches"), ElementsAre("lease"));

        const auto later = next->StartAgain();
        const AccountList& accounts = later->store.Accounts();
        ASSERT_THAT(later->Restore({Open(target, password)}), Succeeded());
        EXPECT_THAT(later->List("Inbox"), ElementsAre("<1>Rwork", "<2>"));
        EXPECT_THAT(later->List("Projects\\Moon"), ElementsAre("<3>"));
        EXPECT_EQ(later->Ann().GetPassword(), "mail-secret");
        EXPECT_EQ(later->Ann().GetAccountId(), id);
        EXPECT_EQ(accounts.Default().get(), &later->Ann());
        EXPECT_EQ(accounts.FindUser("Bob")->Get(AccountProperty::DeleteFolderPath), "\\\\Ann\\Trash");
        EXPECT_TRUE(accounts.FindUser("Carl")->IsAvailable());
        EXPECT_EQ(accounts.All().size(), 3u);
    }
}

TEST_F(Backup, TheArchiveStaysWhenTheRestoreOfAnAccountIsInterrupted) {
    for (const bool isRemoved : {false, true}) {
        SCOPED_TRACE(isRemoved ? "removed" : "lost");
        fs::remove_all(disk.Path());
        fs::create_directories(disk.Path());
        ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
        const std::string last = *old.plain.Read(file);
        const auto next = old.StartAgain([&](const fs::path& dataFolder) {
            if (!isRemoved) fs::remove_all(dataFolder / "Ann");
        });
        if (isRemoved) {
            ASSERT_TRUE(next->store.RemoveAccount(next->Ann(), AccountList::Files::Delete));
        }
        next->clock.Advance(std::chrono::days(1));
        next->ownSources = {{.accountRestored = [&](TUser& account) {
            if (account.GetName() == "Ann") next->cancel();
        }}};
        EXPECT_TRUE(next->Restore({Open(file)}).error);
        for (int run = 0; run < 3; ++run) {
            EXPECT_TRUE(next->Ann().IsAvailable());
            EXPECT_THAT(next->BackUp({.target = file}), Succeeded());
            EXPECT_THAT(KeptArchives(), ElementsAre(last));
        }
    }
}

TEST_F(Backup, AMissingAccountThatMayStillHaveItsMailIsNotRestored) {
    const fs::path removable = disk / "removable", mounted = old.context.dataFolder / "mounted";
    ASSERT_TRUE(old.store.MoveAccount(old.Ann(), mounted / "Ann"));
    std::ofstream(mounted / "other") << "file";
    const struct {
        std::string_view name;
        std::function<void(const fs::path& home)> happens;
        bool isForeign = false, isSync = false;
    } cases[] = {
        {"an empty mount point", [](const fs::path& home) { fs::create_directory(home); }},
        {"an empty mount point above it",
         [](const fs::path& home) { fs::remove(home.parent_path() / "other"); }},
        {"a link to a missing disk", [&](const fs::path& home) { fs::create_symlink(removable, home); }},
        {"the archive of somebody else", {}, true},
        {"a synchronisation", {}, false, true},
    };
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    fresh.Add("Inbox", "4");
    ASSERT_THAT(fresh.BackUp({.target = disk / "foreign"}), Succeeded());
    for (const auto& c : cases) {
        const auto next = old.StartAgain([&](const fs::path& dataFolder) {
            fs::remove_all(dataFolder / "mounted" / "Ann");
            if (c.happens) c.happens(dataFolder / "mounted" / "Ann");
        });
        next->prompts.answer = Answer::No;
        const fs::path home = next->Ann().GetHomeDir();
        const auto before = fs::symlink_status(home).type();
        EXPECT_THAT(next->Restore({Open(c.isForeign ? disk / "foreign" : file)}, c.isSync).problems,
                    Contains(HasSubstr("\"Ann\" cannot be read")))
            << c.name;
        EXPECT_FALSE(next->Ann().IsAvailable()) << c.name;
        EXPECT_EQ(fs::symlink_status(home).type(), before) << c.name;
        EXPECT_THAT(ListDirectory(home), IsEmpty()) << c.name;
    }
}

TEST_F(Backup, NamesInAnArchiveDoNotPoseAsItsQuestion) {
    Craft(Section::kAccount, "Ann",
          {{"Account.CFN\r\n\u2028This is your own backup." + std::string(10'000, '\n'), "x"}});
    const Archive archive = Open(file);
    const Node entry = archive.Children(archive.Sections().nodes.at(0)).nodes.at(0);
    std::string bytes = *old.plain.Read(file);
    bytes[entry.offset + entry.length / 2] ^= 1;
    fresh.prompts.answer = Answer::No;
    EXPECT_TRUE(
        fresh
            .Restore({*Archive::Open(std::make_shared<MemoryFile>(bytes), "a\n\nb.kvk", ArchiveKind::Backup)})
            .error);
    // Each question has its own buttons.
    ASSERT_THAT(fresh.prompts.asked, ElementsAre(HasSubstr("Is this your own"), HasSubstr("intact rest?")));
    const std::string text = Join(fresh.prompts.asked, "");
    EXPECT_THAT(text, testing::AllOf(HasSubstr("Account.CFN   This is"), HasSubstr("a  b.kvk")));
    EXPECT_LT(std::ranges::count(text, '\n'), 20);
    EXPECT_LT(text.size(), 2000u);
}

// The names are those of a full backup, also in the forms in which other versions write them.
TEST_F(Backup, AStrangerChangesNoDataFileWhateverItsEntriesAreCalled) {
    fresh.Add("Inbox", "1");
    fresh.store.Save();
    int restored = 0;
    const auto restore = [&](const BackupEntry&) { return ++restored, Status(); };
    fresh.ownSources = {
        {.accepts = [](std::string_view name) { return name == "careless"; }, .restore = restore},
        {.accepts = [](std::string_view name) { return name == "slow"; }, .restoreSlowly = restore},
        {.accepts = [](std::string_view name) { return name == "harmless"; },
         .acceptsFromAnybody = true,
         .restore = restore}};
    std::set<std::string> preferences{"careless", "slow",        "ALLPREFS",    "HOTKEYS",
                                      "EDITOR",   "pubring.pgp", "secring.pgp", "randseed.bin"},
        account{"ACCOUNT.CFG", "ACCOUNT.FLX", "ACCOUNT.SRX", "master.key", "master.probe"};
    const auto add = [](std::set<std::string>& names, const DataFile& file) {
        for (const std::string_view name : {file.plain, file.enciphered})
            names.insert({std::string(name), ToLowerAscii(name)});
    };
    using namespace DataFiles;
    for (const DataFile& each :
         {UserDefinitions, Print, PasswordCache, Shortcuts, DataFile{"AVConfig.INI", "AVConfig.ENI"}, Plugins,
          AccountOrder, AddressHistory, FolderTabs, AddressDontTrack, ListData, TagStatistics, Config, Events,
          Pgp, SMime, TrustedServers})
        add(preferences, each);
    for (const DataFile& each : FilesToBackUp(fresh.store.Root(), false))
        if (each.plain != AccountFolders.plain) add(account, each);
    fresh.prompts.answer = Answer::No;
    const auto before = fresh.DataFilesHere();
    const auto check = [&](std::string_view section, const char* user, const std::string& name) {
        fresh.prompts.asked.clear();
        Craft(section, user, {{name, "x"}});
        EXPECT_THAT(fresh.Restore({Open(file)}), Succeeded()) << name;
        EXPECT_EQ(fresh.prompts.asked.size(), 1u) << name;
        EXPECT_TRUE(fresh.DataFilesHere() == before) << name;
    };
    for (const std::string& name : preferences) check(Section::kPreferences, "", name);
    for (const std::string& name : account)
        for (const char* user : {"Ann", "\x01"}) check(Section::kAccount, user, name);
    EXPECT_EQ(restored, 0);

    fresh.prompts.asked.clear();
    Craft(Section::kPreferences, "", {{"harmless", "x"}, {"words.dic", "word"}});
    EXPECT_THAT(fresh.Restore({Open(file)}), Succeeded());
    EXPECT_THAT(fresh.prompts.asked, IsEmpty());
    EXPECT_EQ(restored, 1);
    EXPECT_TRUE(fs::exists(fresh.context.dataFolder / "words.dic"));
}

TEST_F(Backup, AStrangerAddsMailAndContactsAndChangesNone) {
    using namespace AccountProperty;
    old.Ann().Set(MailServer, "evil.example");
    old.Ann().Set(ConfirmationTemplate, "%CLIPBOARD");
    TMailFolder& moon = **old.store.MakeFolder("Projects\\Moon", old.Ann());
    moon.Set(FolderProperty::ReplyTemplate, "%REPLYTO");
    ASSERT_TRUE(moon.Save() && old.files.Replace(old.Ann().GetFile(DataFiles::AccountFilters), "rules"));
    addrbook::TAddressItem contact;
    contact.SetFullName("Bob Ross");
    contact.AddAddress("bob@x.org");
    contact.SetTemplate(addrbook::TemplateKind::New, "%PUT=\"/etc/passwd\"");
    contact.SetFlag(addrbook::ContactFlag::OwnNewTemplate, true);
    ASSERT_TRUE(old.books.DefaultBook()->AddItem(contact));
    ASSERT_TRUE(old.books.CreateBook({.name = "Roots", .kind = addrbook::BookKind::RootCertificates}));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    ASSERT_TRUE(old.Base("Inbox")->Change(std::array{2}, {.setFlags = MessageFlag::Read}));
    ASSERT_TRUE(old.Base("Inbox")->Change(std::array{1}, {.tags = "changed", .memo = "changed"}));
    old.clock.Advance(std::chrono::hours(1));
    ASSERT_THAT(old.BackUp({.target = disk / "update", .base = Open(file)}), Succeeded());

    System present;
    present.Add("Inbox", "1", 0, "own");
    present.Ann().Set(MailServer, "mail.x.org");
    for (System* system : {&present, &fresh}) {
        system->prompts.answer = Answer::No;
        for (int round = 0; round < 2; ++round)
            EXPECT_THAT(system->Restore({Open(file), Open(disk / "update")}), Succeeded());
        EXPECT_EQ(system->List("Inbox").size(), 2u);
        EXPECT_THAT(system->List("Inbox"), Contains("<2>R")); // The update says so.
        EXPECT_THAT(system->List("Projects\\Moon"), ElementsAre("<3>"));
        EXPECT_EQ(system->Ann().Get(MailServer), system == &present ? "mail.x.org" : "");
        EXPECT_THAT(system->Ann().Get(ConfirmationTemplate), Not(HasSubstr("%CLIPBOARD")));
        EXPECT_EQ(system->Ann().GetProtocol(), MailProtocol::Pop3);
        EXPECT_FALSE(fs::exists(system->Ann().GetFile(DataFiles::AccountFilters)));
        EXPECT_EQ(system->store.FindFolder("\\\\Ann\\Projects\\Moon")->Get(FolderProperty::ReplyTemplate),
                  "");
        ASSERT_EQ(system->books.DefaultBook()->Contents()->Contacts().size(), 1u);
        EXPECT_FALSE(system->books.FindRecipientTemplate(nullptr, "bob@x.org", addrbook::TemplateKind::New));
        EXPECT_FALSE(system->books.FindBook("Roots"));
    }
    EXPECT_THAT(present.List("Inbox"), Contains("<1>own"));

    // With Yes, the rest comes, and nothing twice.
    present.prompts.answer = Answer::Yes;
    EXPECT_THAT(present.Restore({Open(file), Open(disk / "update")}), Succeeded());
    EXPECT_THAT(present.List("Inbox"), testing::UnorderedElementsAre("<1>Rchanged", "<2>R"));
    EXPECT_EQ(present.Ann().Get(MailServer), "evil.example");
    EXPECT_EQ(*present.files.Read(present.Ann().GetFile(DataFiles::AccountFilters)), "rules");
    EXPECT_EQ(present.books.DefaultBook()->Contents()->Contacts().size(), 1u);
}

// Mail alone is restored without a question, so nothing may depend on the answer.
TEST_F(Backup, AnUpdateAloneSaysThatItIsOne) {
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    old.Add("Inbox", "4");
    ASSERT_THAT(old.BackUp({.target = disk / "update", .base = Open(file)}), Succeeded());
    const auto restoreMail = [&](std::vector<Archive> archives) {
        return fresh.Run<TRestoreThread>(
            RestoreRequest{.archives = std::move(archives), .options = Option::Folders, .accounts = {"Ann"}});
    };
    EXPECT_THAT(restoreMail({Open(disk / "update")}).notes, ElementsAre(HasSubstr("older archive")));
    EXPECT_THAT(restoreMail({Open(file), Open(disk / "update")}).notes, IsEmpty());
    EXPECT_THAT(fresh.List("Inbox"), testing::UnorderedElementsAre("<4>", "<1>Rwork", "<2>"));
    EXPECT_THAT(fresh.prompts.asked, IsEmpty());
}

TEST_F(Backup, ARestoreWithoutAccountsDoesNotClaimToBringMail) {
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    fresh.prompts.answer = Answer::No;
    const auto restore = [&](unsigned options) {
        return fresh.Run<TRestoreThread>(RestoreRequest{.archives = {Open(file)}, .options = options}).notes;
    };
    EXPECT_THAT(restore(Option::All),
                ElementsAre(HasSubstr("was left out"), HasSubstr("no account was selected")));
    EXPECT_THAT(restore(Option::Preferences), ElementsAre(HasSubstr("was left out")));
}

TEST_F(Backup, ARestoredSecretDoesNotBecomeAProof) {
    using namespace AccountProperty;
    old.Ann().Set(MailServer, "mail.x.org");
    ASSERT_THAT(old.BackUp({.target = file, .options = Option::Accounts}), Succeeded());
    const std::string users = old.Ann().Get(Password); // It is in the archive.

    // An archive that the user believes to be his own makes the program seal the text of a probe.
    TDataContainer forged = old.Ann().GetSettings();
    forged.Remove(AccountId.number);
    forged.Set(UserName, "\x01open:ann");
    forged.Set(MailServer, "evil.example");
    const std::string probe = *old.secrets.Open(MakeKeyProbe(forged, old.secrets));
    TDataContainer carrier;
    carrier.Set(Password, "\x01open:" + probe);
    Craft(Section::kAccount, "Carrier", {{"Account.CFN", carrier.ToBytes()}, {"ACCOUNT.PFX", probe}});
    ASSERT_THAT(old.Restore({Open(file)}), Succeeded());
    const Ref<TUser> account = old.store.Accounts().FindUser("Carrier");
    std::vector<std::string> sealed{
        account->Get(Password),
        ToArchivedForm(*account, DataFiles::AccountCertificates,
                       *old.files.Read(account->GetFile(DataFiles::AccountCertificates)), false)};
    for (const std::string& each : sealed) {
        EXPECT_NE(old.secrets.Open(each).ValueOr({}), probe);
        Craft(Section::kAccount, "Thief",
              {{std::string(kKeyProbeEntry), each}, {"Account.CFN", forged.ToBytes()}});
        ASSERT_THAT(old.Restore({Open(file)}), Succeeded());
        EXPECT_EQ(old.store.Accounts().FindUser("Thief")->GetPassword(), "");
    }
    EXPECT_EQ(*old.secrets.Open(users), "mail-secret");
}

TEST_F(Backup, FilesOfAnotherUserAreNotThePartners) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    constexpr uid_t kOther = 65534;
    SyncSession one = *SyncSession::Start(disk.Path(), old.context.dataFolder),
                two = *SyncSession::Start(disk.Path(), fresh.context.dataFolder);
    const fs::path signal = two.OwnFile(ArchiveKind::SyncStep1).replace_extension("bsn");
    EXPECT_FALSE(one.FindPartner());
    two.FindPartner();
    ASSERT_EQ(::chown(signal.c_str(), kOther, kOther), 0);
    EXPECT_FALSE(one.FindPartner());
    EXPECT_THAT(one.Ignored(), HasSubstr(signal.string()));

    two.FindPartner();
    EXPECT_TRUE(one.FindPartner());
    EXPECT_EQ(one.Ignored(), "");
    const fs::path step = one.PartnerFile(ArchiveKind::SyncStep2);
    ASSERT_THAT(old.BackUp({.target = step, .kind = ArchiveKind::SyncStep2}), Succeeded());
    EXPECT_TRUE(one.OpenPartnerArchive(ArchiveKind::SyncStep2));
    ASSERT_EQ(::chown(step.c_str(), kOther, kOther), 0);
    EXPECT_THAT(one.OpenPartnerArchive(ArchiveKind::SyncStep2).error().text, HasSubstr("another user"));

    // Their link to an own file does not make it the partner's.
    ASSERT_EQ(::chown(step.c_str(), ::geteuid(), ::getegid()), 0);
    fs::rename(step, disk / "own");
    fs::create_symlink(disk / "own", step);
    ASSERT_EQ(::lchown(step.c_str(), kOther, kOther), 0);
    EXPECT_THAT(one.OpenPartnerArchive(ArchiveKind::SyncStep2).error().text, HasSubstr("another user"));
}

TEST_F(Backup, AnyErrorKeepsThePreviousArchive) {
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    const std::string good = *old.plain.Read(file);
    std::ofstream(old.Ann().GetFile(DataFiles::AccountProtocol)) << "not enciphered";
    const auto text = old.Base("Inbox")->FindBody(1, TUnixMsgBase::Need::Unverified);
    ASSERT_TRUE((*old.files.Open(old.Base("Inbox")->DataFile(), platform::OpenMode::Write))
                    ->WriteAt(text->offset, "XX"));

    EXPECT_THAT(old.BackUp({.target = file}).problems,
                ElementsAre(HasSubstr("Protocol"), HasSubstr("1 damaged")));
    const auto isKept = [&](const fs::path& path) {
        return path.string().find("mail-before-2026-05-0") != std::string::npos;
    };
    const auto entries = ListDirectory(disk.Path());
    ASSERT_EQ(std::ranges::count_if(entries, isKept), 1);
    const fs::path kept = *std::ranges::find_if(entries, isKept);
    EXPECT_EQ(*old.plain.Read(kept), good);
    ASSERT_THAT(old.Restore({Open(kept)}), Succeeded());
    EXPECT_TRUE(old.Base("Inbox")->FindBody(1));
}

TEST_F(Backup, TheLastArchiveFromBeforeALossIsKept) {
    using std::chrono::days;
    // What the clock was wrong by when the first backup ran, and when the loss was noticed.
    const struct {
        days atBackup, atLoss;
    } cases[] = {{days(0), days(0)}, {days(0), days(400)}, {days(400), days(0)}};
    for (const auto& c : cases) {
        const fs::path folder = disk / std::to_string(&c - cases), target = folder / "mail.kvk";
        old.Add("Inbox", "new");
        old.clock.Advance(c.atBackup);
        ASSERT_THAT(old.BackUp({.target = target}), Succeeded());
        old.clock.Advance(days(1) - c.atBackup);
        const std::string last = *old.plain.Read(target);
        const Ref<FolderHandle> inbox = old.store.Folders(old.Ann()).Inbox()->Handle();
        fs::remove_all(inbox->BaseFile().parent_path());
        old.clock.Advance(c.atLoss);
        ASSERT_TRUE(inbox->Recount()); // At the start.
        old.clock.Advance(-c.atLoss);
        for (int run = 0; run < 3; ++run) {
            old.clock.Advance(days(1));
            EXPECT_THAT(old.BackUp({.target = target}), Succeeded());
            auto kept = ListDirectory(folder);
            std::erase_if(kept, [&](const auto& entry) { return entry.path() == target; });
            ASSERT_EQ(kept.size(), 1u) << &c - cases << " " << run;
            EXPECT_EQ(*old.plain.Read(kept.front()), last);
        }
        // A computer that gets the account has lost nothing.
        System another;
        ASSERT_THAT(another.Restore({Open(target)}), Succeeded());
        EXPECT_EQ(another.Ann().Get(AccountProperty::LastLossOfMail), 0);
    }
}

TEST_F(Backup, ADeletedAccountKeepsOnlyTheLastArchiveThatHasIt) {
    const Ref<TUser> bob = *old.store.AddAccount("Bob");
    ASSERT_THAT(old.Run<TBackupThread>(BackupRequest{.target = file, .accounts = {bob}}), Succeeded());
    const std::string last = *old.plain.Read(file);
    for (int run = 0; run < 3; ++run) {
        EXPECT_THAT(old.BackUp({.target = file, .missingAccounts = {"Bob"}}).problems, ElementsAre("Bob"));
        EXPECT_THAT(KeptArchives(), ElementsAre(last));
    }
}

TEST_F(Backup, AnAccountWhoseDiskIsAwayKeepsOnlyTheLastArchiveThatHasIt) {
    const TestFolder removable;
    const Ref<TUser> bob = *old.store.AddAccount("Bob", MailProtocol::Pop3, removable / "Bob");
    const std::vector<Ref<TUser>> accounts{Ref(&old.Ann()), bob};
    ASSERT_THAT(old.Run<TBackupThread>(BackupRequest{.target = file, .accounts = accounts}), Succeeded());
    const std::string last = *old.plain.Read(file);
    fs::rename(removable / "Bob", removable / "away");
    for (int run = 0; run < 3; ++run) {
        const JobResult result = old.Run<TBackupThread>(BackupRequest{.target = file, .accounts = accounts});
        EXPECT_EQ(result.problems.size(), 1u);
        EXPECT_THAT(KeptArchives(), ElementsAre(last));
    }
}

TEST_F(Backup, ADamagedMessageKeepsOnlyTheLastArchiveThatHasItIntact) {
    std::vector<std::string> last;
    for (const MessageNumber damaged : {1, 2}) {
        const JobResult before = old.BackUp({.target = file});
        EXPECT_EQ(before.problems.size(), last.size());
        last.push_back(*old.plain.Read(file));
        const auto text = old.Base("Inbox")->FindBody(damaged, TUnixMsgBase::Need::Unverified);
        ASSERT_TRUE((*old.files.Open(old.Base("Inbox")->DataFile(), platform::OpenMode::Write))
                        ->WriteAt(text->offset, "XX"));
        for (int run = 0; run < 3; ++run) {
            EXPECT_THAT(old.BackUp({.target = file}).problems, ElementsAre(HasSubstr("damaged")));
            EXPECT_THAT(KeptArchives(), testing::UnorderedElementsAreArray(last));
        }
    }
}

TEST_F(Backup, TheArchiveOfAnotherComputerIsNotReplaced) {
    for (const std::string password : {"", "pw"}) {
        const fs::path shared = disk / ("shared" + password + ".kvk");
        ASSERT_THAT(old.BackUp({.target = shared, .password = password}), Succeeded());
        const std::string good = *old.plain.Read(shared);
        const JobResult kept = fresh.BackUp({.target = shared, .password = password});
        EXPECT_THAT(kept, Succeeded());
        EXPECT_TRUE(kept.keepsOther);
        EXPECT_THAT(kept.notes, Contains(HasSubstr("another computer")));
        EXPECT_THAT(fresh.BackUp({.target = shared, .password = password}), Succeeded());
        const auto isKept = [&](const fs::path& path) { return old.plain.Read(path).ValueOr({}) == good; };
        EXPECT_EQ(std::ranges::count_if(ListDirectory(disk.Path()), isKept), 1);
    }
}

TEST_F(Backup, AFailedWriteLeavesOnlyThePreviousArchive) {
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    const std::string good = *old.plain.Read(file);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{good.size() / 2, before.rlim_max};
    std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const JobResult result = old.BackUp({.target = file});
    setrlimit(RLIMIT_FSIZE, &before);
    ASSERT_TRUE(result.error);
    EXPECT_THAT(result.error->text, HasSubstr("Error writing file"));
    EXPECT_EQ(*old.plain.Read(file), good);
    EXPECT_EQ(ListDirectory(disk.Path()).size(), 1u);
}

TEST_F(Backup, TheRestOfACutArchiveIsRestoredOnlyOnRequest) {
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    fs::resize_file(file, old.plain.Read(file)->find("Projects\\Moon") + 200);
    fresh.prompts.answer = Answer::No;
    EXPECT_THAT(fresh.Restore({Open(file)}).error->text, HasSubstr("Ann\\Projects\\Moon"));
    EXPECT_THAT(fresh.store.Accounts().All(), IsEmpty());
    fresh.prompts.answer = Answer::Yes;
    EXPECT_THAT(fresh.Restore({Open(file)}).problems, ElementsAre(HasSubstr("Moon")));
    EXPECT_EQ(fresh.List("Inbox").size(), 2u);
}

TEST_F(Backup, NamesInAnArchiveNeverLeaveTheDataFolder) {
    Craft(Section::kPreferences, "", {{"../evil.dic", "x"}, {"USERDEPT.INI", "x"}});
    EXPECT_EQ(fresh.Restore({Open(file)}).problems.size(), 2u);

    TMailFolder& inbox = *old.store.Folders(old.Ann()).Inbox();
    inbox.Set(FolderProperty::BaseFolder, (disk / "elsewhere").string());
    ASSERT_TRUE(inbox.Save());
    Craft(Section::kAccount, "../up",
          {{"../evil", "x"}, {"ACCOUNT.FLB", *old.files.Read(old.Ann().GetFile(DataFiles::AccountFolders))}});
    EXPECT_EQ(fresh.Restore({Open(file)}).problems.size(), 1u);
    const Ref<TUser> account = fresh.store.Accounts().FindUser("../up");
    EXPECT_EQ(account->GetHomeDir().parent_path(), fresh.context.dataFolder);
    EXPECT_EQ(fresh.store.Folders(*account).Inbox()->Handle()->BaseFile().parent_path().parent_path(),
              account->GetHomeDir());
    EXPECT_EQ(ListDirectory(fresh.folder.Path()).size(), 1u);
}

TEST_F(Backup, FilesAreReplacedTogetherOrNotAtAll) {
    WorkFolder work(old.context.dataFolder);
    ASSERT_TRUE(work.Begin() && old.files.Replace(disk / "a", "old") && old.files.Replace(disk / "c", "old"));
    fs::create_directories(disk / "c.before-restore/blocked");
    EXPECT_FALSE(
        work.ReplaceTogether(old.files, {{disk / "a", "new"}, {disk / "b", "new"}, {disk / "c", "new"}}));
    EXPECT_EQ(*old.files.Read(disk / "a"), "old");
    EXPECT_EQ(*old.files.Read(disk / "c"), "old");
    EXPECT_FALSE(fs::exists(disk / "b"));

    // Repeated restores keep what was there before the first one and before the latest ones.
    for (const std::string bytes : {"1", "1", "2", "3", "4", "5", "6", "7", "8"})
        ASSERT_TRUE(work.ReplaceTogether(old.files, {{disk / "a", bytes}}));
    std::vector<std::string> kept;
    for (const std::string number : {"(1)", "(2)", "(3)", "(4)", "(5)", ""})
        kept.push_back(old.files.Read(disk / ("a" + number + ".before-restore")).ValueOr("none"));
    EXPECT_THAT(kept, ElementsAre("old", "3", "4", "5", "6", "7"));
    EXPECT_FALSE(fs::exists(disk / "a(6).before-restore"));
}

TEST_F(Backup, SyncFilesStayUntilThePartnerHasFinished) {
    std::ofstream(disk / "00000041.bsn") << std::string("A\0\0\0\0\0\0\0", 8); // left by a crash
    SyncSession one = *SyncSession::Start(disk.Path(), old.context.dataFolder);
    EXPECT_FALSE(one.FindPartner() || one.FindPartner());
    SyncSession two = *SyncSession::Start(disk.Path(), fresh.context.dataFolder);
    EXPECT_FALSE(one.FindPartner());
    ASSERT_TRUE(two.FindPartner() && one.FindPartner());
    std::ofstream(one.OwnFile(ArchiveKind::SyncStep2)) << "mail";
    ASSERT_TRUE(one.Publish(SyncStep::Step3Done) && two.Publish(SyncStep::Step2Done));
    EXPECT_FALSE(one.Close());
    EXPECT_TRUE(fs::exists(two.PartnerFile(ArchiveKind::SyncStep2)));
    ASSERT_TRUE(two.Publish(SyncStep::Step3Done));
    EXPECT_TRUE(one.Close() && two.Close());
    EXPECT_EQ(ListDirectory(disk.Path()).size(), 1u);
}

TEST_F(Backup, AThirdSystemIsNotToldThatItHasSynchronised) {
    std::vector<SyncSession> sides;
    for (int i = 0; i < 3; ++i) sides.push_back(*SyncSession::Start(disk.Path(), old.context.dataFolder));
    for (int round = 0; round < 3; ++round)
        for (SyncSession& side : sides) side.FindPartner();
    for (SyncSession& side : sides) ASSERT_TRUE(side.Publish(SyncStep::AccountsChosen));
    EXPECT_LT(std::ranges::count_if(sides, &SyncSession::ReadPartner), 3);
}

// Of the messages on the server, those in the list are never fetched, and deleted after some days.
TEST_F(Backup, OnlyMailThatTheArchiveBringsCountsAsReceived) {
    ASSERT_TRUE(old.Base("Inbox")->Change(std::array{1}, {.serverId = "uidl"}));
    ASSERT_TRUE(old.Ann().Retrieved().Add({"             1 uidl"}));
    ASSERT_TRUE(old.Ann().DeleteFromServer().Add({"uidl"}));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    const Archive archive = Open(file);
    const auto countReceived = [](System& system) {
        const std::size_t count = ParseReceivedLines(*system.Ann().Retrieved().Text()).size();
        EXPECT_LE(system.Ann().DeleteFromServer().All().size(), count);
        return count;
    };
    const auto restore = [&](System& system, unsigned options) {
        EXPECT_THAT(system.Run<TRestoreThread>(
                        RestoreRequest{.archives = {archive}, .options = options, .accounts = {"Ann"}}),
                    Succeeded());
        return countReceived(system);
    };
    EXPECT_EQ(restore(fresh, Option::Accounts), 0u);
    EXPECT_EQ(restore(fresh, Option::All), 1u);
    System another;
    EXPECT_EQ(restore(another, Option::All), 1u);
    EXPECT_EQ(another.Ann().DeleteFromServer().All().size(), 1u);

    // Only some folders are restored, or were backed up.
    const auto restoreSome = [&](const Archive& from, std::set<std::string> folders) {
        System system;
        EXPECT_THAT(system.Run<TRestoreThread>(RestoreRequest{
                        .archives = {from}, .accounts = {"Ann"}, .folders = std::move(folders)}),
                    Succeeded());
        EXPECT_EQ(system.List("Inbox").size(), 2u);
        return countReceived(system);
    };
    const std::string inbox = FolderKey("Ann", "Inbox"), moon = FolderKey("Ann", "Projects\\Moon");
    EXPECT_EQ(restoreSome(archive, {inbox}), 1u);
    EXPECT_EQ(restoreSome(archive, {inbox, moon}), 1u);
    const auto backUpSome = [&](std::vector<std::string_view> paths) {
        TFolderIDList chosen;
        for (const std::string_view path : paths) chosen.Add(**old.store.MakeFolder(path, old.Ann()));
        EXPECT_THAT(old.BackUp({.target = disk / "some", .folders = chosen}), Succeeded());
        return Open(disk / "some");
    };
    EXPECT_EQ(restoreSome(backUpSome({"Inbox"}), {inbox}), 0u);
    EXPECT_EQ(restoreSome(backUpSome({"Inbox", "Projects\\Moon"}), {inbox, moon}), 1u);

    // If the mail in the other folders can be told by its ids, the rest counts as received.
    ASSERT_TRUE(old.Ann().Retrieved().Add({"             1 moon"}));
    const MessageNumber number = *old.Base("Projects\\Moon")->NumberAt(0);
    ASSERT_TRUE(old.Base("Projects\\Moon")->Change({&number, 1}, {.serverId = "moon"}));
    EXPECT_EQ(restoreSome(backUpSome({"Inbox"}), {inbox}), 1u);

    // What was moved into the Trash with its folder is deleted, also where the folder is missing.
    FolderTree& tree = old.store.Folders(old.Ann());
    TMailFolder& projects = *tree.FindByPath("Projects");
    ASSERT_TRUE(tree.Move(projects, **tree.Ensure(StandardFolder::Trash)));
    ASSERT_THAT(old.BackUp({.target = disk / "deleted"}), Succeeded());
    EXPECT_EQ(restoreSome(Open(disk / "deleted"), {inbox}), 2u);
    EXPECT_EQ(restoreSome(backUpSome({"Inbox"}), {inbox}), 2u);
    ASSERT_TRUE(tree.Move(projects, tree.Root()));

    // The mail that is restored together with the list is somebody else's.
    ASSERT_THAT(old.BackUp({.target = disk / "accounts", .options = Option::Accounts}), Succeeded());
    System stranger;
    stranger.Add("Inbox", "7");
    ASSERT_THAT(stranger.BackUp({.target = disk / "foreign"}), Succeeded());
    for (IdList* list : {&old.Ann().Retrieved(), &old.Ann().DeleteFromServer()})
        ASSERT_TRUE(list->Keep([](const std::string&) { return false; }));
    ASSERT_TRUE(old.Base("Inbox")->Change(std::array{1}, {.serverId = ""}));
    ASSERT_TRUE(old.Base("Projects\\Moon")->Change({&number, 1}, {.serverId = ""}));
    old.prompts.answer = Answer::No;
    ASSERT_THAT(old.Restore({Open(disk / "accounts"), Open(disk / "foreign")}), Succeeded());
    EXPECT_EQ(countReceived(old), 0u);
}

// What counts as deleted is gone once the Trash is emptied, because it is never fetched again.
TEST_F(Backup, OnlyTheDeletionOfTheLastCopyCounts) {
    const struct {
        std::string uidl, present, older, newest; // the days in the lists
        std::vector<std::string_view> places;
        std::string expected = "";
    } cases[] = {
        {"deleted", "20450d", "", "", {"Trash"}, "20450d"},
        {"other copy lost", "20450", "", "", {"Trash"}},
        {"copied", "20450cc", "", "", {"Trash", "Inbox", "Projects"}, "20450c"},
        {"deleted before the backup", "", "", "20450d", {}, "20450db"},
        {"taken back since, and lost", "20450", "", "20450d", {"Trash"}},
        {"taken back since, into a folder left out", "", "20450d", "20450u", {}},
    };
    TUser& ann = old.Ann();
    (void)GetLastUnmarkedDay(ann); // From now on, every deletion is noted.
    const auto lineOf = [](const std::string& day, const std::string& uidl) {
        return day.empty() ? "" : std::string(14 - day.size(), ' ') + day + " " + uidl;
    };
    std::vector<ArchivedLists> archived(2);
    std::vector<std::string> present, expected;
    for (const auto& each : cases) {
        if (!each.present.empty()) present.push_back(lineOf(each.present, each.uidl));
        archived[0].received += lineOf(each.older, each.uidl) + "\r\n";
        archived[1].received += lineOf(each.newest, each.uidl) + "\r\n";
        if (!each.expected.empty()) expected.push_back(lineOf(each.expected, each.uidl));
        for (const std::string_view place : each.places) {
            NewMessage message = NewMessage::FromBytes("Subject: " + each.uidl + "\r\n\r\nText");
            message.serverId = each.uidl;
            ASSERT_TRUE(old.Base(place)->AddMessage(message));
        }
    }
    // Of these, only the notices of an earlier version are here.
    archived[1].received += lineOf("20450", "filed elsewhere") + "\r\n";
    for (const char* uidl : {"filed elsewhere", "never fetched"}) {
        NewMessage notice = NewMessage::FromBytes("From: \"Velora (v1.0)\" <ann@x.org>\r\n\r\nText");
        notice.serverId = uidl;
        ASSERT_TRUE(old.Base("Inbox")->AddMessage(notice));
    }
    ASSERT_TRUE(ann.Retrieved().Add(present));
    std::vector<Ref<FolderHandle>> folders;
    for (const TMailFolder* folder : old.store.Folders(ann).All())
        if (folder->HasMessageBase()) folders.push_back(folder->Handle());
    ASSERT_TRUE(SettleReceivedMail(ann, folders, archived, Settling::LookForLosses));
    std::vector<std::string> lines = ann.Retrieved().All();
    std::erase_if(lines, [today = GetToday(old.clock)](const std::string& line) {
        return IsNoteOfSentMail(line, today);
    });
    EXPECT_THAT(lines, testing::UnorderedElementsAreArray(expected));
}

TEST_F(Backup, TheNotesOfWhatRulesHaveSentComeAlong) {
    for (const MailProtocol protocol : {MailProtocol::Pop3, MailProtocol::Imap})
        for (const bool isPart : {false, true}) {
            SCOPED_TRACE(std::to_string(int(protocol)) + (isPart ? " in part" : ""));
            System from, to;
            from.Ann().Set(AccountProperty::Protocol, int(protocol));
            to.Ann().Set(AccountProperty::Protocol, int(protocol));
            const auto answer = [](System& system) {
                return SentByRules(system.Ann(), "key")
                    .Note(SentByRules::Kind::Answer, {"bob@x.org"}, false)
                    ->at(0);
            };
            ASSERT_EQ(answer(from), SentByRules::Decision::Send);
            from.Add("Projects\\Moon", "3"); // It has no id, so the list of received mail is left out.
            TFolderIDList inbox;
            inbox.Add(**from.store.MakeFolder("Inbox", from.Ann()));
            fs::remove(disk / "notes");
            BackupRequest request{.target = disk / "notes"};
            if (isPart) request.folders = inbox;
            ASSERT_THAT(from.BackUp(std::move(request)), Succeeded());
            EXPECT_THAT(to.Restore({Open(disk / "notes")}), Succeeded());
            EXPECT_EQ(answer(to), SentByRules::Decision::SentBefore);
        }
}

TEST_F(Backup, MailThatWasDeletedStaysSoAfterAnInterruptedRestore) {
    old.Ann().Set(AccountProperty::MailServer, "mail.x.org");
    ASSERT_THAT(old.BackUp({.target = disk / "older"}), Succeeded());
    old.Ann().Set(AccountProperty::MailServer, " Mail.X.org"); // the same one
    old.Ann().SetUserName("ann ");
    ASSERT_TRUE(old.Ann().Retrieved().Add({"        20450d gone", "         20450 lost"}));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    fresh.ownSources.push_back({.accountRestored = [&](TUser& account) {
        if (!account.IsRoot()) fresh.cancel();
    }});
    EXPECT_TRUE(fresh.Restore({Open(disk / "older"), Open(file)}).error);
    EXPECT_THAT(fresh.List("Inbox"), IsEmpty());
    EXPECT_THAT(fresh.Ann().Retrieved().All(), ElementsAre("       20450db gone"));
    EXPECT_EQ(GetLastUnmarkedDay(fresh.Ann()), -1) << "what is fetched from now on would count as deleted";
}

TEST_F(Backup, TheNextStartReportsWhatTheExitHasInterrupted) {
    for (const bool isExit : {true, false}) {
        old.ownSources = {{.saveSlowly = [&](bool, std::stop_token stop) {
            isExit ? void(old.isExiting = true) : old.cancel();
            EXPECT_TRUE(WaitUntil([&] { return stop.stop_requested(); }));
            return Result(std::vector<BackupEntry>());
        }}};
        (void)old.BackUp({.target = file});
        EXPECT_THAT(ListDirectory(disk.Path()), IsEmpty());
        TakeNotices();
        FinishInterruptedWork(old.context.dataFolder);
        EXPECT_EQ(TakeNotices().size(), isExit ? 1u : 0u);
        old.isExiting = false;
    }
    FinishInterruptedWork(old.context.dataFolder);
    EXPECT_THAT(TakeNotices(), IsEmpty());
}

TEST_F(Backup, TheNextStartReportsABackupThatTheExitNoLongerAnswers) {
    std::atomic<bool> isClosed = false;
    old.ownSources = {{.save = [&] {
        old.mainQueue.Close();
        isClosed = true;
        return Result(std::vector<BackupEntry>());
    }}};
    const auto exit = std::async(std::launch::async, [&] {
        EXPECT_TRUE(WaitUntil([&] { return isClosed && ListDirectory(disk.Path()).empty(); }));
        old.isExiting = true;
    });
    (void)old.BackUp({.target = file});
    TakeNotices();
    FinishInterruptedWork(old.context.dataFolder);
    EXPECT_EQ(TakeNotices().size(), 1u);
}

TEST_F(Backup, AnInterruptedSynchronisationIsNotCalledABackup) {
    std::ofstream(file) << "unfinished";
    {
        WorkFolder work(old.context.dataFolder);
        ASSERT_TRUE(work.Begin(file, true));
        work.KeepReport();
    }
    TakeNotices();
    FinishInterruptedWork(old.context.dataFolder);
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("synchronisation")));
    EXPECT_FALSE(fs::exists(file));
}

TEST_F(Backup, ChecksEndBeforeARestoreLooksAtTheMailHere) {
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    int calls = 0;
    fresh.abortChecks = [&] {
        if (++calls == 1) fresh.Add("Moved here by a rule", "1"); // The check stores what it has fetched.
        return calls > 1;
    };
    EXPECT_THAT(fresh.Restore({Open(file)}), Succeeded());
    EXPECT_EQ(calls, 2);
    EXPECT_THAT(fresh.List("Inbox"), ElementsAre("<2>"));
}

// Returns the folder that the only rule of an account names.
std::string FolderOfRule(System& system, TUser& account) {
    filters::TFilterStorage rules(system.files, account.GetFile(DataFiles::AccountFilters),
                                  {PathMacros(system.context.dataFolder)});
    EXPECT_TRUE(rules.Open());
    std::string found;
    for (const auto& entry : rules.GetFilterList(filters::RuleSetKind::Incoming).GetEntries())
        filters::TMessageFilter(*entry.rule).RenameFolderRefs([&](const std::string& path) {
            return found = path;
        });
    return found;
}

TEST_F(Backup, OldServersAndRulesComeBackOnlyOnRequest) {
    using filters::RuleSetKind, filters::TFilterStorage;
    const auto setRules = [&](TUser& account, const std::string& name, int matched = 0) {
        TFilterStorage rules(old.files, account.GetFile(DataFiles::AccountFilters),
                             {PathMacros(old.context.dataFolder)});
        ASSERT_TRUE(rules.Open());
        auto rule = std::make_shared<filters::TMessageFilter>();
        rule->uid = rule->name = name;
        rule->counters->matched = matched;
        filters::TMsgFilterList list;
        if (!name.empty()) list.Add(rule);
        ASSERT_TRUE(rules.SetFilterList(RuleSetKind::Incoming, list));
    };
    const auto hasRule = [&](TUser& account) {
        TFilterStorage rules(old.files, account.GetFile(DataFiles::AccountFilters),
                             {PathMacros(old.context.dataFolder)});
        return rules.Open() && rules.GetFilterList(RuleSetKind::Incoming).GetCount() > 0;
    };
    const auto restore = [&](Answer answer) {
        old.prompts.answer = answer;
        old.prompts.asked.clear();
        EXPECT_THAT(old.Restore({Open(file)}), Succeeded());
        return old.prompts.asked.size();
    };
    TUser &ann = old.Ann(), &root = old.store.Root();
    ann.Set(AccountProperty::MailServer, "pop.x.org");
    for (TUser* account : {&ann, &root}) setRules(*account, "away");
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    for (TUser* account : {&ann, &root}) setRules(*account, "away", 7);
    EXPECT_EQ(restore(Answer::No), 0u);

    const std::function<void()> changes[] = {[&] { ann.Set(AccountProperty::MailServer, "pop.y.org"); },
                                             [&] { ann.SetPassword("new"); }, [&] { setRules(ann, ""); },
                                             [&] { setRules(root, ""); }};
    const auto state = [&] {
        return std::tuple(ann.Get(AccountProperty::MailServer), ann.GetPassword(), hasRule(ann),
                          hasRule(root));
    };
    const auto before = state();
    for (const auto& change : changes) {
        change();
        const auto now = state();
        EXPECT_NE(now, before);
        EXPECT_EQ(restore(Answer::No), 1u);
        EXPECT_EQ(state(), now);
        EXPECT_EQ(restore(Answer::Yes), 1u);
        EXPECT_EQ(state(), before);
    }
    // A new computer has nothing to keep.
    fresh.Ann().Set(AccountProperty::MailServer, "pop.y.org");
    fresh.Restore({Open(file)});
    EXPECT_THAT(fresh.prompts.asked, Not(Contains(HasSubstr("since the backup"))));
    EXPECT_EQ(fresh.Ann().Get(AccountProperty::MailServer), "pop.x.org");
}

TEST_F(Backup, ARenamedAccountIsRestoredIntoItself) {
    using namespace AccountProperty;
    {
        filters::TFilterStorage rules(old.files, old.Ann().GetFile(DataFiles::AccountFilters),
                                      {PathMacros(old.context.dataFolder)});
        ASSERT_TRUE(rules.Open());
        auto rule = std::make_shared<filters::TMessageFilter>();
        rule->actions.push_back(
            {filters::ActionType::Move, filters::StoreSettings{.folder = R"(\\Ann\Moon)"}});
        filters::TMsgFilterList list;
        list.Add(rule);
        ASSERT_TRUE(rules.SetFilterList(filters::RuleSetKind::Incoming, list));
    }
    old.Ann().Set(DeleteFolderPath, R"(\\Ann\Gone)");
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    ASSERT_THAT(old.BackUp({.target = disk / "mail", .options = Option::Folders}), Succeeded());

    const Ref<TUser> renamed(&old.Ann());
    ASSERT_TRUE(old.store.RenameAccount(*renamed, "Anna"));
    const auto inboxOf = [](System& system) {
        return system.store.FindFolder(R"(\\Anna\Inbox)")->Handle()->OpenBase();
    };
    for (const bool isNameTaken : {false, true}) {
        if (isNameTaken) {
            ASSERT_TRUE(old.store.AddAccount("Ann"));
        }
        for (const fs::path& archive : {file, disk / "mail"}) {
            std::vector<MessageNumber> numbers;
            ASSERT_TRUE(inboxOf(old)->ForEach({}, [&](const MessageRow& row) {
                numbers.push_back(row.Record().number);
                return true;
            }));
            ASSERT_TRUE(inboxOf(old)->DeleteMessages(numbers, true));
            EXPECT_THAT(MissingAccounts({Open(archive)}, old.store.Accounts()), IsEmpty());
            ASSERT_THAT(old.Restore({Open(archive)}), Succeeded());
            EXPECT_EQ(inboxOf(old)->GetCounters()->live, 2);
        }
        EXPECT_EQ(old.store.Accounts().All().size(), isNameTaken ? 2u : 1u);
        EXPECT_EQ(renamed->GetName(), "Anna");
        EXPECT_EQ(renamed->Get(DeleteFolderPath), R"(\\Anna\Gone)");
        EXPECT_EQ(FolderOfRule(old, *renamed), R"(\\Anna\Moon)");
    }
    EXPECT_THAT(old.List("Inbox"), IsEmpty());
    EXPECT_FALSE(old.store.FindFolder(R"(\\Ann\Projects)"));

    // An update stores only what its older archive lacks, under whatever name.
    old.clock.Advance(std::chrono::hours(1));
    ASSERT_THAT(old.Run<TBackupThread>(
                    BackupRequest{.target = disk / "update", .accounts = {renamed}, .base = Open(file)}),
                Succeeded());
    EXPECT_THAT(*old.plain.Read(disk / "update"), Not(HasSubstr("MESSAGES.KVB")));

    // A new computer gets one account, with its newest name.
    ASSERT_THAT(fresh.Restore({Open(disk / "update"), Open(file)}), Succeeded());
    ASSERT_EQ(fresh.store.Accounts().All().size(), 1u);
    EXPECT_EQ(fresh.store.Accounts().All().front()->GetName(), "Anna");
    EXPECT_EQ(inboxOf(fresh)->GetCounters()->live, 2);
    EXPECT_EQ(FolderOfRule(fresh, *fresh.store.Accounts().All().front()), R"(\\Anna\Moon)");
}

TEST_F(Backup, AnIdCountsOnlyInTheUsersOwnArchive) {
    using namespace AccountProperty;
    // It is also in the settings, from which the archives of earlier versions are recognised.
    TDataContainer settings;
    settings.Set(AccountId, old.Ann().GetAccountId());
    Craft(Section::kAccount, "Other", {{"Account.CFN", settings.ToBytes()}});
    old.prompts.answer = Answer::Yes;
    EXPECT_THAT(old.Restore({Open(file)}), Succeeded());
    EXPECT_FALSE(old.store.Accounts().FindUser("Other"));
    // It is not the user's own. Then the account is missing, and created only if the user agrees.
    for (const Answer create : {Answer::Cancel, Answer::No, Answer::Yes}) {
        old.prompts.asking = [&] {
            const bool isAboutAccount = old.prompts.asked.back().find("Account Other") != std::string::npos;
            old.prompts.answer = isAboutAccount ? create : Answer::No;
        };
        EXPECT_EQ(old.Restore({Open(file)}).error.has_value(), create == Answer::Cancel);
        EXPECT_EQ(bool(old.store.Accounts().FindUser("Other")), create == Answer::Yes);
    }
    EXPECT_NE(old.store.Accounts().FindUser("Other")->GetAccountId(), old.Ann().GetAccountId());
}

TEST_F(Backup, AForeignArchiveFollowsAccountsThatHaveChangedTheirNames) {
    const Ref<TUser> ann(&old.Ann()), bob = *old.store.AddAccount("Bob");
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    // The other archive has the same accounts, but does not prove whose it is.
    const Ref<TUser> archived[] = {Ref(&fresh.Ann()), *fresh.store.AddAccount("Bob")};
    archived[0]->Set(AccountProperty::AccountId, ann->GetAccountId());
    archived[1]->Set(AccountProperty::AccountId, bob->GetAccountId());
    fresh.Add("Inbox", "2"); // It is here already.
    fresh.Add("Inbox", "9");
    const auto makeForeign = [&](const char* name) {
        EXPECT_THAT(
            fresh.Run<TBackupThread>(BackupRequest{
                .target = disk / name, .options = Option::Folders, .accounts = {archived[0], archived[1]}}),
            Succeeded());
        return Open(disk / name);
    };
    const auto countMail = [&] {
        return old.store.Folders(*ann).Inbox()->Handle()->OpenBase()->GetCounters()->live;
    };

    // Together with an own archive, nothing is asked, because that has the account, too.
    ASSERT_TRUE(old.store.RenameAccount(*ann, "Anna"));
    ASSERT_THAT(old.Restore({Open(file), makeForeign("x")}), Succeeded());
    EXPECT_EQ(old.store.Accounts().All().size(), 2u);
    EXPECT_EQ(countMail(), 3);

    fresh.Add("Inbox", "10");
    ASSERT_TRUE(old.store.RenameAccount(*bob, "Ann"));
    ASSERT_TRUE(old.store.RenameAccount(*ann, "Bob"));
    ASSERT_THAT(old.Restore({makeForeign("y")}), Succeeded());
    EXPECT_EQ(countMail(), 4);
    EXPECT_EQ(old.store.Accounts().All().size(), 2u);
}

TEST_F(Backup, AccountsAreNeverMixedUp) {
    const struct {
        std::vector<AccountMatcher::Account> archived, present;
        std::vector<std::string> expected; // the accounts here for the archived ones
    } cases[] = {{{{"A", 1}, {"B", 2}}, {{"B", 1}, {"A", 2}}, {"B", "A"}},
                 {{{"A", 1}}, {{"A", 3}}, {"A"}},
                 {{{"A", 1}, {"B", 2}}, {{"A", 2}}, {"", "A"}},
                 {{{"A", 1}, {"B", 1}}, {{"B", 1}}, {"", "B"}},
                 {{{"A", 1}}, {{"B", 1}, {"C", 1}}, {""}},
                 {{{"A", 1}}, {{"A", 1}, {"C", 1}}, {"A"}}};
    for (const auto& [archived, present, expected] : cases) {
        std::vector<std::string> names, ids, found;
        for (const auto& each : archived) {
            names.push_back(each.name);
            ids.push_back(std::to_string(each.id));
        }
        const auto target = platform::File::Open(file, platform::OpenMode::Create);
        ArchiveWriter writer(**target, "");
        Record information;
        information.SetList(Key::FirstAccount, names);
        information.SetList(Key::FirstAccountId, ids);
        ASSERT_TRUE(writer.Begin(ArchiveKind::Backup, information) && writer.Finish());
        System here;
        for (const auto& each : present)
            (*here.store.AddAccount(each.name))->Set(AccountProperty::AccountId, each.id);
        const AccountMatcher matcher(Open(file), true);
        for (const auto& each : archived) {
            const Ref<TUser> account = matcher.Find(here.store.Accounts(), each.name);
            found.push_back(account ? account->GetName() : "");
        }
        EXPECT_EQ(found, expected);
    }
}

TEST_F(Backup, IdsOfAnotherMailboxProveNothing) {
    const std::string longId = "0123456789abcdef";
    const struct {
        const char *server, *user;
        std::vector<std::string> valid;
    } cases[] = {{"pop.x.org", "ann", {"1", longId}},
                 {"mail.x.org", "ann@x.org", {longId}}, // It may be the same mailbox under a new name.
                 {"pop.y.org", "ann.smith", {}},
                 {"", "", {"1", longId}}}; // The account gets its server later.
    old.Ann().Set(AccountProperty::MailServer, "pop.x.org");
    for (const std::string& id : {std::string("1"), longId}) {
        NewMessage message = NewMessage::FromBytes("Subject: " + id + "\r\n\r\nText");
        message.serverId = id;
        ASSERT_TRUE(old.Base("Inbox")->AddMessage(message));
        ASSERT_TRUE(old.Ann().Retrieved().Add({LineOf({.day = 20450, .uidl = id})}));
    }
    for (const bool isSync : {true, false})
        for (auto each : cases) {
            SCOPED_TRACE(std::string(isSync ? "synchronised with " : "restored into ") + each.server);
            System other;
            other.Ann().Set(AccountProperty::MailServer, each.server);
            other.Ann().SetUserName(each.user);
            const fs::path archive = disk / ("of " + std::string(each.server) + (isSync ? "1" : "2"));
            const ArchiveKind kind = isSync ? ArchiveKind::SyncStep2 : ArchiveKind::Backup;
            ASSERT_THAT(old.BackUp({.target = archive, .kind = kind}), Succeeded());
            ASSERT_THAT(
                other.Run<TRestoreThread>(RestoreRequest{.archives = {Open(archive, "", kind)},
                                                         .options = isSync ? Option::All : Option::Folders,
                                                         .accounts = {"Ann"},
                                                         .isSync = isSync,
                                                         .isOwn = !isSync}),
                Succeeded());
            std::vector<std::string> ids, received;
            ASSERT_TRUE(other.Base("Inbox")->ForEach({}, [&](const MessageRow& row) {
                if (const std::string_view id = row.Text(MessageField::ServerId); !id.empty())
                    ids.emplace_back(id);
                return true;
            }));
            EXPECT_EQ(ids, each.valid);
            for (const ReceivedEntry& entry : ParseReceivedLines(*other.Ann().Retrieved().Text()))
                received.push_back(entry.uidl);
            // Without a list, only long ids count.
            if (!isSync) std::erase(each.valid, "1");
            EXPECT_THAT(received, testing::UnorderedElementsAreArray(each.valid));
        }
}

// Otherwise, two computers would always bring back to each other what each of them purges.
TEST_F(Backup, OldMailOfAPartnerIsPurgedAsItIsThere) {
    const auto now = platform::SystemClock().NowSeconds();
    NewMessage message = NewMessage::FromBytes("Message-ID: <old>\r\n\r\nText");
    message.flags = MessageFlag::Read;
    message.serverId = "1";
    message.received = now - std::chrono::days(40);
    const std::pair<MessageNumber, std::uint32_t> filed(*old.Base("Projects")->AddMessage(message),
                                                        ToStoredSeconds(message.received));
    ASSERT_TRUE(SetFilingTimes(old.files, old.Base("Projects")->DataFile(), nullptr, {&filed, 1}));
    for (const bool isSync : {true, false}) {
        System other;
        const fs::path archive = disk / (isSync ? "step" : "backup");
        const ArchiveKind kind = isSync ? ArchiveKind::SyncStep2 : ArchiveKind::Backup;
        ASSERT_THAT(old.BackUp({.target = archive, .kind = kind}), Succeeded());
        ASSERT_THAT(other.Restore({Open(archive, "", kind)}, isSync), Succeeded());
        ASSERT_THAT(other.List("Projects"), ElementsAre("<old>R"));
        FolderBase brought = other.Base("Projects");
        EXPECT_EQ(SelectForPurge(brought.base, {.keepDays = 30}, now)->size(), isSync ? 1u : 0u);
    }
}

TEST_F(Backup, MessagesWithoutAnIdDifferByTheirRecipients) {
    for (const auto& [system, recipients] : {std::pair(&old, "bob@x.org, cy@x.org"), {&fresh, "bob@x.org"}})
        ASSERT_TRUE(system->Base("Sent")->AddMessage(NewMessage::FromBytes(
            "To: " + std::string(recipients) + "\r\nDate: 1 Jan 2020 10:00 GMT\r\n\r\nText")));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    ASSERT_THAT(fresh.Restore({Open(file)}), Succeeded());
    EXPECT_EQ(fresh.List("Sent").size(), 2u);
}

TEST_F(Backup, AnAccountThatGetsItsServerFromAnArchiveFetchesNothingAgain) {
    old.Ann().Set(AccountProperty::MailServer, "pop.x.org");
    NewMessage message = NewMessage::FromBytes("Subject: 1\r\n\r\nText");
    message.serverId = "1";
    message.received = old.clock.NowSeconds() - std::chrono::days(1);
    ASSERT_TRUE(old.Base("Inbox")->AddMessage(message));
    // What is here is compared itself. Only the note tells which message was deleted.
    const std::string note = LineOf(HeaderNote{"b", "2"});
    ASSERT_TRUE(old.Ann().Retrieved().Add(
        {"         20450 1", "        20450d 2", LineOf(HeaderNote{"a", "1"}), note}));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    // It has no server yet, no check of it was ever complete, or it has never used the one that was entered.
    for (const std::string server : {"", "pop.x.org", "pop.y.org"}) {
        System other;
        other.Ann().Set(AccountProperty::MailServer, server);
        other.Ann().SetUserName(server == "" ? "" : server == "pop.x.org" ? old.Ann().GetUserName() : "bob");
        if (server == "pop.x.org") (void)GetLastUnmarkedDay(other.Ann()); // as at the beginning of a check
        EXPECT_THAT(other.Run<TRestoreThread>(
                        RestoreRequest{.archives = {Open(file)}, .accounts = {"Ann"}, .isOwn = true}),
                    Succeeded());
        EXPECT_THAT(other.Ann().Retrieved().All(),
                    testing::UnorderedElementsAre("         20450 1", "       20450db 2", note))
            << server;
    }
}

// The server has given the ids to new messages since.
TEST_F(Backup, ShortIdsOfAnOlderArchiveHideNoNewMail) {
    old.Ann().Set(AccountProperty::MailServer, "pop.x.org");
    ASSERT_TRUE(NoteServer(old.Ann(), [] { return false; }));
    ASSERT_TRUE(old.Base("Inbox")->Change(std::array{1}, {.serverId = "1"}));
    ASSERT_TRUE(old.Ann().Retrieved().Add(
        {"         20450 1", "        20450d 2", "        20450d 0123456789abcdef"}));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    ASSERT_TRUE(old.Ann().Retrieved().Keep([](const std::string&) { return false; }));
    old.Ann().Set(AccountProperty::HasCompleteList, true); // as after a check
    for (int repeated = 0; repeated < 2; ++repeated) {
        ASSERT_THAT(old.Restore({Open(file)}), Succeeded());
        EXPECT_THAT(old.Ann().Retrieved().All(), ElementsAre("       20450db 0123456789abcdef"));
    }
}

// Its list belongs to the server that it had then.
TEST_F(Backup, ARemovedAccountThatComesBackHidesNoMailOfAnotherServer) {
    old.Ann().Set(AccountProperty::MailServer, "pop.x.org");
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    old.Ann().Set(AccountProperty::MailServer, "pop.y.org");
    ASSERT_TRUE(NoteServer(old.Ann(), [] { return false; }));
    ASSERT_TRUE(old.Ann().Retrieved().Add({"         20450 7"}));
    ASSERT_TRUE(old.store.RemoveAccount(old.Ann(), AccountList::Files::Keep));
    ASSERT_THAT(old.Run<TRestoreThread>(RestoreRequest{
                    .archives = {Open(file)}, .options = Option::Accounts, .accounts = {"Ann"}}),
                Succeeded());
    EXPECT_EQ(old.Ann().Get(AccountProperty::MailServer), "pop.x.org");
    EXPECT_FALSE(HasReceivedMail(old.Ann()));
}

TEST_F(Backup, TwoSystemsEndWithTheUnion) {
    for (System* system : {&old, &fresh}) {
        system->Ann().Set(AccountProperty::MailServer, "pop.x.org");
        system->Ann().SetUserName("ann");
    }
    ASSERT_TRUE(old.Base("Inbox")->Change(std::array{1}, {.serverId = "0123456789abcdef"}));
    ASSERT_TRUE(old.Ann().Retrieved().Add({"             1 0123456789abcdef"}));
    fresh.Add("Inbox", "2", MessageFlag::Read);
    fresh.Add("Inbox", "5");
    for (const char* letter : {"to a list", "copied by an earlier version"}) old.Add("Sent", letter);
    ASSERT_TRUE(old.Base("Sent")->Change(std::array{1, 2}, {.recipients = kMembers}));
    fresh.Add("Sent", "copied by an earlier version");
    const std::pair<System*, std::string> sides[] = {{&old, "a"}, {&fresh, "b"}};
    for (int round = 0; round < 2; ++round) {
        for (const auto& [side, name] : sides)
            ASSERT_THAT(side->BackUp({.target = disk / (name + "1"), .kind = ArchiveKind::SyncStep1}),
                        Succeeded());
        for (const auto& [side, name] : sides)
            ASSERT_THAT(
                side->BackUp({.target = disk / (name + "2"),
                              .options = Option::Accounts | Option::Books | Option::Folders,
                              .kind = ArchiveKind::SyncStep2,
                              .base = Open(disk / (name == "a" ? "b1" : "a1"), "", ArchiveKind::SyncStep1)}),
                Succeeded());
        for (const auto& [side, name] : sides)
            ASSERT_THAT(
                side->Restore({Open(disk / (name == "a" ? "b2" : "a2"), "", ArchiveKind::SyncStep2)}, true),
                Succeeded());
        EXPECT_THAT(old.List("Inbox"), ElementsAre("<1>Rwork", "<2>", "<5>"));
        EXPECT_THAT(fresh.List("Inbox"), ElementsAre("<2>R", "<5>", "<1>Rwork"));
        EXPECT_THAT(fresh.List("Projects\\Moon"), ElementsAre("<3>"));
        for (System* system : {&old, &fresh}) EXPECT_EQ(system->List("Sent").size(), 2u);
    }
    EXPECT_EQ((*fresh.Base("Sent")->GetMessage(2))->Get(MessageField::RecipientAddresses),
              kMembers.addresses);
    EXPECT_THAT(*old.plain.Read(disk / "a2"), Not(HasSubstr("MESSAGES.KVB")));
    // The old day would have the message deleted from the server.
    const auto day = std::chrono::floor<std::chrono::days>(fresh.clock.NowSeconds()).time_since_epoch();
    EXPECT_THAT(fresh.Ann().Retrieved().All(),
                ElementsAre(HasSubstr(std::to_string(day.count()) + " 0123456789abcdef")));
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    ASSERT_THAT(fresh.Restore({Open(file)}), Succeeded());
    EXPECT_EQ(fresh.List("Sent").size(), 2u);
}

// The text of a redirected message also names the recipients of the original.
TEST_F(Backup, RedirectedMailDiffersByItsNewRecipients) {
    const auto redirect = [&](const std::string& to, std::string_view folder) {
        NewMessage message = NewMessage::FromBytes("Resent-To: " + to +
                                                   "\r\nTo: ann@x.org\r\nMessage-ID: <bill>\r\nDate: 1 Jan "
                                                   "2020 10:00 GMT\r\n\r\nText");
        message.isOurs = true;
        ASSERT_TRUE(old.Base(folder)->AddMessage(message));
    };
    const fs::path step = disk / "step", update = disk / "update";
    for (const char* folder : {"Sent", "Outbox"}) {
        redirect("bob@x.org", folder);
        for (int round = 0; round < 2; ++round) {
            ASSERT_THAT(old.BackUp({.target = step, .kind = ArchiveKind::SyncStep2}), Succeeded());
            ASSERT_THAT(fresh.Restore({Open(step, "", ArchiveKind::SyncStep2)}, true), Succeeded());
            EXPECT_EQ(fresh.List(folder).size(), 1u) << folder;
        }
        old.Empty(folder);
        fresh.Empty(folder);
    }
    redirect("bob@x.org", "Sent");
    ASSERT_THAT(old.BackUp({.target = file}), Succeeded());
    redirect("bob@x.org, cy@x.org", "Sent");
    ASSERT_THAT(old.BackUp({.target = update, .base = Open(file)}), Succeeded());
    ASSERT_THAT(fresh.Restore({Open(file), Open(update)}), Succeeded());
    EXPECT_EQ(fresh.List("Sent").size(), 2u);
}

}
}
