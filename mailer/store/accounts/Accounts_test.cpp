#include <gtest/gtest.h>

#include <algorithm>

#include "core/ByteReader.h"
#include "core/Log.h"
#include "store/accounts/AccountAccess.h"
#include "store/accounts/AccountFiles.h"
#include "store/accounts/AccountList.h"
#include "store/accounts/AccountValues.h"
#include "store/accounts/CopiesAhead.h"
#include "store/accounts/MoveFolder.h"
#include "store/accounts/OldSettings.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"
#include "store/accounts/SmtpServer.h"
#include "support/TestContext.h"

namespace mailer {
namespace {

using namespace AccountProperty;

std::vector<std::string> Names(const AccountList& accounts) {
    std::vector<std::string> names;
    for (const auto& account : accounts.All()) names.push_back(account->GetName());
    return names;
}
using Strings = std::vector<std::string>;

TEST(Accounts, ANewOneIsSafeFromTheStart) {
    TestContext test;
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    const auto ann = accounts.Add("Ann / Büro");
    ASSERT_TRUE(ann);
    EXPECT_TRUE(std::filesystem::is_directory((*ann)->GetHomeDir()));
    EXPECT_EQ((*ann)->GetHomeDir().parent_path(), test.context.dataFolder);
    EXPECT_EQ((*ann)->GetReceivePort(), 995);
    EXPECT_EQ((*ann)->GetSmtpPort(), 465);
    EXPECT_FALSE((*ann)->Get(PlainLoginAllowed));
    for (const TUser* each : {ann->get(), &accounts.Root()})
        EXPECT_TRUE(each->Get(AskBeforeReadingConfirmation));
    (*ann)->Set(Protocol, static_cast<std::int32_t>(MailProtocol::Imap));
    EXPECT_EQ((*ann)->GetReceivePort(), 993);

    for (const char* name : {"", "a\\b", " a", "ANN / BÜRO", "a\nb"})
        EXPECT_FALSE(accounts.Add(name)) << name;
}

TEST(Accounts, OneThatWasTakenOutComesBackFromItsFolder) {
    TestContext test;
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    const auto ann = accounts.Add("Ann"), bob = accounts.Add("Bob", MailProtocol::Imap, test.folder / "b");
    ASSERT_TRUE(ann && bob);
    EXPECT_EQ((*bob)->GetHomeDir(), test.folder / "b");
    (*ann)->SetPassword("hush");
    EXPECT_TRUE(accounts.FindKept("Ann").empty());
    ASSERT_TRUE(accounts.Rename(**ann, "Anna") && accounts.Remove(**ann, AccountList::Files::Keep));
    EXPECT_TRUE(accounts.FindKept("Ann").empty());
    const auto next = accounts.Add("Ann");
    ASSERT_TRUE(accounts.Remove(**next, AccountList::Files::Keep));
    EXPECT_EQ(accounts.FindKept("Ann"), (*next)->GetHomeDir());
    const auto kept = accounts.FindKept("anna");
    ASSERT_EQ(kept, (*ann)->GetHomeDir());

    for (const auto& used : {test.context.dataFolder, test.folder.Path(), test.folder / "b" / "c"})
        EXPECT_FALSE(accounts.Add("Carl", MailProtocol::Pop3, used)) << used;

    const auto back = accounts.Add("Ann again", MailProtocol::Imap, kept);
    ASSERT_TRUE(back);
    EXPECT_EQ((*back)->GetPassword(), "hush");
    AccountList later(test.context);
    ASSERT_TRUE(later.Load());
    EXPECT_EQ(Names(later), (Strings{"Bob", "Ann again"}));
}

TEST(Accounts, SecretsAreSealedAndOldOnesBecomeSo) {
    TestContext test;
    const auto account = MakeRef<TUser>(test.context, TUser::Role::Account, test.folder / "x");
    account->SetPassword("hush-1");
    EXPECT_EQ(account->GetPassword(), "hush-1");
    EXPECT_EQ(account->GetSettings().ToBytes().find("hush"), std::string::npos);

    TDataContainer old;
    old.Set(OldPassword, "hush-2");
    old.Set(OldUserName, "ann");
    old.Set(OldImapConnectAtStart, true);
    old.Set(OldReplyTemplate,
            "Gr\xFC\xDF"
            "e");
    ASSERT_TRUE(platform::MakeFolders(test.folder / "y"));
    const auto converted = MakeRef<TUser>(test.context, TUser::Role::Account, test.folder / "y");
    ASSERT_TRUE(test.files.Replace(converted->GetFile(DataFiles::AccountSettings), old.ToBytes()));
    converted->LoadSettings();
    EXPECT_EQ(converted->GetPassword(), "hush-2");
    EXPECT_EQ(converted->GetUserName(), "ann");
    EXPECT_EQ(converted->GetTemplate(ReplyTemplate), "Grüße");
    EXPECT_TRUE(converted->AllowsImapConnect(TUser::ConnectTrigger::ProgramStart));
    EXPECT_EQ(converted->GetSettings().ToBytes().find("hush"), std::string::npos);
}

TEST(Accounts, OnlyMissingTemplatesAreFilledAtTheNextStart) {
    TestContext test;
    AccountList accounts(test.context);
    const Ref<TUser> ann = *accounts.Add("Ann", MailProtocol::Pop3);
    const std::string standard = ann->Get(ReplyTemplate);
    ann->Set(NewMessageTemplate, "");
    TDataContainer settings = ann->GetSettings();
    settings.Remove(ReplyTemplate.number);
    ann->SetSettings(settings);
    ASSERT_TRUE(ann->SaveSettings());
    const auto later = MakeRef<TUser>(test.context, TUser::Role::Account, ann->GetHomeDir());
    later->LoadSettings();
    EXPECT_EQ(later->Get(NewMessageTemplate), "");
    EXPECT_EQ(later->Get(ReplyTemplate), standard);
    EXPECT_NE(standard, "");
}

TEST(Accounts, SettingsOfOlderProgramsAreReadAsFarAsTheyGo) {
    const auto record = [](std::int32_t tag, const std::string& payload) {
        std::string bytes;
        ByteWriter out(bytes);
        out.I32(tag);
        out.U32(static_cast<std::uint32_t>(payload.size()));
        out.Bytes(payload);
        return bytes;
    };
    const auto text = [](const std::string& value) {
        std::string bytes;
        ByteWriter(bytes).U32(static_cast<std::uint32_t>(value.size()));
        return bytes + value;
    };
    using namespace std::string_literals;
    const std::string bytes = record(1, text("J\xF6rg")) + record(34, "what is this") +
                              record(13, "\0\0\0\0"s) + record(24, text("\xFE\xFF%Œuvre")) +
                              record(14, "\x40\0\0\0"s) + record(16, "") + text("secret") +
                              record(69, "\x24\0\0\x40\0\x02\0\0\0\0\x01\0\0"s) + record(-1, "") +
                              record(1, text("behind the end"));
    const TDataContainer settings = ReadOldSettings(bytes);
    EXPECT_EQ(settings.Get(FromName), "Jörg");
    EXPECT_EQ(settings.Get(ReplyTemplate), "%Œuvre");
    EXPECT_EQ(settings.Get(Pop3Port), 110);
    EXPECT_EQ(settings.Get(ImapPort), 64);
    EXPECT_EQ(settings.Get(ReceiveConnection), 0);
    EXPECT_EQ(settings.ToBytes().find("secret"), std::string::npos);
    EXPECT_EQ(settings.Get(Protocol), static_cast<int>(MailProtocol::Imap));
    EXPECT_TRUE(settings.Get(DeleteFromServer));
    EXPECT_FALSE(settings.Get(ForwardAsAttachment) || settings.Get(UserRights));
    EXPECT_EQ(settings.Get(BodyEncoding), 0);
    EXPECT_EQ(settings.Get(AccountProperty::DeleteMode), 2);
    for (std::size_t size = 0; size < bytes.size(); ++size)
        EXPECT_EQ(ReadOldSettings(std::string_view(bytes).substr(0, size)).Get(FromName),
                  size < 16 ? "" : "Jörg")
            << size;
}

TEST(Accounts, TheListIsFoundAgainWhateverHappenedToItsFiles) {
    for (const Damage damage : kAllDamage)
        for (const bool previousToo : {false, true})
            for (const DataFile& file : {DataFiles::UserDepot, DataFiles::AccountSettings}) {
                SCOPED_TRACE(std::string(file.plain) + " " + std::to_string(static_cast<int>(damage)) +
                             (previousToo ? " twice" : ""));
                TestContext test;
                std::filesystem::path harmed;
                {
                    AccountList accounts(test.context);
                    ASSERT_TRUE(accounts.Load());
                    const auto ann = accounts.Add("Ann");
                    ASSERT_TRUE(ann && accounts.Add("Bob"));
                    (*ann)->Set(FromAddress, "ann@example.org");
                    accounts.StoreSettings();
                    harmed = file.plain == DataFiles::UserDepot.plain
                                 ? test.context.dataFolder / file.enciphered
                                 : (*ann)->GetFile(file);
                }
                Harm(harmed, damage);
                if (previousToo) std::filesystem::remove(platform::PreviousName(harmed));
                TakeNotices();
                AccountList accounts(test.context);
                ASSERT_TRUE(accounts.Load());
                EXPECT_EQ(Names(accounts).front(), "Ann");
                EXPECT_TRUE(!TakeNotices().empty() || damage != Damage::Noise);
                if (file.plain == DataFiles::UserDepot.plain) {
                    EXPECT_EQ(accounts.All()[0]->Get(FromAddress), "ann@example.org");
                    EXPECT_EQ(Names(accounts), (Strings{"Ann", "Bob"}));
                }
            }
}

TEST(Accounts, OneWhoseFolderIsMissingStaysInTheList) {
    TestContext test;
    const auto away = test.folder / "away";
    std::filesystem::path home;
    {
        AccountList accounts(test.context);
        ASSERT_TRUE(accounts.Load());
        home = (*accounts.Add("Ann"))->GetHomeDir();
        ASSERT_TRUE(accounts.Add("Bob"));
    }
    std::filesystem::rename(home, away);
    for (const bool isMountPoint : {true, false}) {
        if (isMountPoint) std::filesystem::create_directory(home);
        AccountList accounts(test.context);
        ASSERT_TRUE(accounts.Load());
        EXPECT_EQ(Names(accounts), (Strings{"Ann", "Bob"}));
        EXPECT_EQ(accounts.All()[0]->GetAvailability(), TUser::Availability::FolderMissing);
        EXPECT_NE(CheckAccess(*accounts.All()[0]).error().text.find(home.string()), std::string::npos);
        accounts.StoreSettings();
        EXPECT_EQ(std::filesystem::remove(home), isMountPoint);
        accounts.SetDefault(*accounts.All()[1]);
        ASSERT_TRUE(accounts.Store());
    }
    std::filesystem::rename(away, home);
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    EXPECT_TRUE(accounts.All()[0]->IsAvailable());
    EXPECT_EQ(accounts.Default()->GetName(), "Bob");
    TakeNotices();
}

TEST(Accounts, WhatWasRemovedStaysAway) {
    TestContext test;
    std::filesystem::path ann, bob;
    {
        AccountList accounts(test.context);
        ASSERT_TRUE(accounts.Load());
        for (const char* name : {"Ann", "Bob", "Cid"}) ASSERT_TRUE(accounts.Add(name));
        ann = accounts.All()[0]->GetHomeDir();
        bob = accounts.All()[1]->GetHomeDir();
        // Bob's account was taken over from an older program. So was one that an earlier version has deleted.
        std::filesystem::create_directory(test.context.dataFolder / "Dan");
        for (const std::string_view file : {kOldSettingsFile, kOldTreeFile})
            for (const std::filesystem::path& home : {bob, test.context.dataFolder / "Dan"})
                std::ofstream(home / file) << "text";
        ASSERT_TRUE(accounts.Remove(*accounts.All()[0], AccountList::Files::Keep));
        ASSERT_TRUE(accounts.Remove(*accounts.All()[0], AccountList::Files::Delete));
    }
    EXPECT_TRUE(std::filesystem::exists(ann));
    EXPECT_FALSE(std::filesystem::exists(bob));
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    EXPECT_EQ(Names(accounts), Strings{"Cid"});
}

TEST(Accounts, TheNextStartFinishesADeletion) {
    TestContext test;
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    const Ref<TUser> ann = *accounts.Add("Ann");
    ASSERT_TRUE(accounts.Add("Bob"));
    const std::filesystem::path home = ann->GetHomeDir(), copy = home.parent_path().parent_path() / "copy";
    std::filesystem::copy(home, copy, std::filesystem::copy_options::recursive);
    Strings namesBefore, names, namesWithCopy;
    bool hasFiles = true;
    const std::stop_callback beforeDeleting(ann->GetRemovalToken(), [&] {
        AccountList later(test.context); // The program is killed before any file is deleted.
        ASSERT_TRUE(later.Load());
        namesBefore = Names(later);
    });
    ASSERT_TRUE(accounts.Remove(*ann, AccountList::Files::Delete, [&] {
        AccountList later(test.context); // The program is killed here.
        ASSERT_TRUE(later.Load());
        names = Names(later);
        hasFiles = std::filesystem::exists(home);
        // Before the next start, the user puts back a copy.
        std::filesystem::rename(copy, home);
        AccountList again(test.context);
        ASSERT_TRUE(again.Load());
        namesWithCopy = Names(again);
    }));
    EXPECT_EQ(namesBefore, Strings{"Bob"});
    EXPECT_EQ(names, Strings{"Bob"});
    EXPECT_FALSE(hasFiles);
    EXPECT_EQ(namesWithCopy, (Strings{"Bob", "Ann"}));
}

TEST(Accounts, MovingCopiesAllOrStays) {
    TestContext test;
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    const auto ann = *accounts.Add("Ann");
    const auto home = ann->GetHomeDir(), target = test.folder / "other";
    std::filesystem::create_directories(home / "ABC" / "deep");
    std::ofstream(home / "ABC" / "deep" / "MESSAGES") << std::string(3'000'000, 'm');

    std::filesystem::create_directories(target / "ABC" / "deep");
    std::ofstream(target / "ABC" / "deep" / "MESSAGES") << "another one's";
    EXPECT_FALSE(accounts.MoveHome(*ann, target));
    EXPECT_EQ(ann->GetHomeDir(), home);
    EXPECT_TRUE(std::filesystem::exists(home / "ABC" / "deep" / "MESSAGES"));
    EXPECT_EQ(std::filesystem::file_size(target / "ABC" / "deep" / "MESSAGES"), 13u);

    const auto free = test.folder / "free";
    ASSERT_TRUE(accounts.MoveHome(*ann, free));
    EXPECT_FALSE(std::filesystem::exists(home));
    EXPECT_EQ(std::filesystem::file_size(free / "ABC" / "deep" / "MESSAGES"), 3'000'000u);
    AccountList again(test.context);
    ASSERT_TRUE(again.Load());
    EXPECT_EQ(again.All()[0]->GetHomeDir(), free);
    EXPECT_TRUE(again.All()[0]->IsAvailable());
}

TEST(Accounts, AMoveTakesOnlyCopiesThatAreStillTrue) {
    namespace fs = std::filesystem;
    const TestFolder folder;
    const fs::path from = folder / "from", to = folder / "disk" / "to", kept = from / "kept",
                   changed = from / "changed";
    fs::create_directories(from);
    fs::create_directories(folder / "disk");
    std::ofstream(kept) << "text";
    std::ofstream(changed) << "old text";
    TestContext test;
    fs::create_directories(test.context.dataFolder);
    const auto copiesLeft = [&] {
        fs::path found;
        for (const fs::directory_entry& entry : fs::directory_iterator(folder / "disk"))
            if (entry.path().filename().string().starts_with(".velora-")) found = entry.path();
        return found;
    };
    {
        CopiesAhead stopped(test.context, {{from, to, true}});
        const Status made = stopped.Make([&](std::uint64_t, std::uint64_t) {
            EXPECT_NE(copiesLeft(), fs::path());
            CopiesAhead::RemoveLeftovers(test.context); // as the next start does after a crash
            EXPECT_EQ(copiesLeft(), fs::path());
            return false;
        });
        EXPECT_EQ(made.error().kind, ErrorKind::Cancelled);
    }
    EXPECT_EQ(copiesLeft(), fs::path());
    {
        CopiesAhead copies(test.context, {{from, to, true}});
        ASSERT_TRUE(copies.Make([](std::uint64_t, std::uint64_t total) { return total == 12; }));
        for (const fs::directory_entry& entry : fs::directory_iterator(copiesLeft()))
            fs::create_hard_link(entry, folder / entry.path().filename().string());
        std::ofstream(changed) << "new text";
        ASSERT_TRUE(MoveFolder(from, to, [] { return Status(); }));
    }
    EXPECT_EQ(copiesLeft(), fs::path());
    EXPECT_FALSE(fs::exists(from));
    EXPECT_EQ(fs::hard_link_count(to / "kept"), 2u) << "copied once more";
    EXPECT_EQ(fs::hard_link_count(to / "changed"), 1u);
    std::string text;
    std::getline(std::ifstream(to / "changed"), text);
    EXPECT_EQ(text, "new text");
}

TEST(Accounts, ACopiedDirectoryIsNoSecondAccount) {
    TestContext test;
    std::filesystem::path home, copy, unlisted;
    {
        AccountList accounts(test.context);
        ASSERT_TRUE(accounts.Load());
        home = (*accounts.Add("Ann"))->GetHomeDir();
        unlisted = (*accounts.Add("Bob"))->GetHomeDir();
        copy = home.string() + ".backup";
        std::filesystem::copy(home, copy, std::filesystem::copy_options::recursive);
    }
    std::filesystem::remove(test.context.dataFolder / DataFiles::UserDepot.enciphered);
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    EXPECT_EQ(Names(accounts), (Strings{"Ann", "Bob"})); // Both are found again, but the copy is left alone.
    EXPECT_TRUE(accounts.FindKept("Ann.backup").empty());
    EXPECT_FALSE(accounts.Add("Twin", MailProtocol::Pop3, copy));
    EXPECT_TRUE(std::filesystem::exists(copy / DataFiles::AccountSettings.enciphered));

    // Nor does it take the place of the account when that is deleted, until the user wants it back.
    ASSERT_TRUE(accounts.Remove(*accounts.FindUser("Ann"), AccountList::Files::Delete));
    AccountList later(test.context);
    ASSERT_TRUE(later.Load());
    EXPECT_EQ(Names(later), Strings{"Bob"});
    EXPECT_TRUE(later.Add("Ann", MailProtocol::Pop3, copy));
    TakeNotices();
}

// It was copied from a backup of the data folder, and a new account has its name.
TEST(Accounts, ADirectoryWhoseNameIsTakenGetsAnother) {
    TestContext test;
    const std::filesystem::path home = test.context.dataFolder / "Backup";
    {
        AccountList accounts(test.context);
        ASSERT_TRUE(accounts.Load());
        ASSERT_TRUE(accounts.Add("Ann"));
        TUser older(test.context, TUser::Role::Account, home);
        older.Set(AccountProperty::Name, std::string("Ann"));
        older.GetAccountId();
        ASSERT_TRUE(older.SaveSettings());
    }
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    EXPECT_EQ(Names(accounts), (Strings{"Ann", "Ann 2"}));
    EXPECT_EQ(accounts.FindUser("Ann 2")->GetHomeDir(), home);
}

TEST(Accounts, OnlyTheirOwnFilesMoveAndGo) {
    TestContext test;
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    std::filesystem::create_directories(test.context.dataFolder);
    const auto documents = test.folder / "Documents";
    const auto ann = *accounts.Add("Ann", MailProtocol::Pop3, documents);
    const auto write = [](const std::filesystem::path& file) {
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << "text";
    };
    for (const char* name :
         {"thesis.odt", "Photos/1.jpg", "Attach/sent.pdf", "0A1B2C3D.4E5F/MESSAGES.EBB", "Old/MESSAGES.EBB"})
        write(documents / name);
    const auto home = test.context.dataFolder / "Ann";
    ASSERT_TRUE(accounts.MoveHome(*ann, home));
    for (const char* name : {"thesis.odt", "Photos/1.jpg", "Attach/sent.pdf"})
        EXPECT_TRUE(std::filesystem::exists(documents / name)) << name;
    for (const char* name : {"0A1B2C3D.4E5F/MESSAGES.EBB", "Old/MESSAGES.EBB"})
        EXPECT_TRUE(std::filesystem::exists(home / name)) << name;
    EXPECT_EQ(ann->GetAttachmentDir(), documents / "Attach");

    write(home / "notes.txt");
    ASSERT_TRUE(accounts.Remove(*ann, AccountList::Files::Delete));
    EXPECT_EQ(std::vector<std::filesystem::path>(std::filesystem::directory_iterator(home), {}),
              std::vector{home / "notes.txt"});
}

TEST(Accounts, KeepTheirNamesIfANewOneCannotBeStored) {
    TestContext test;
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    const auto ann = *accounts.Add("Ann");
    const auto settings = ann->GetFile(DataFiles::AccountSettings);
    std::filesystem::remove(settings);
    std::filesystem::create_directories(settings / "in the way");
    EXPECT_FALSE(accounts.Rename(*ann, "Eve"));
    EXPECT_EQ(ann->GetName(), "Ann");
}

TEST(IdList, KeepsWholeLinesOfAFileCutAnywhere) {
    TestContext test;
    const auto path = test.folder / "ids";
    {
        IdList ids(test.files, [&] { return path; });
        ASSERT_TRUE(ids.Add({"one", "two", "", "x\r\ny"}));
        ASSERT_TRUE(ids.Add({"two", "three"}));
        EXPECT_EQ(ids.All(), (Strings{"one", "three", "two"}));
    }
    const std::string whole = *test.files.Read(path);
    for (std::size_t size = 0; size <= whole.size(); ++size) {
        ASSERT_TRUE(test.files.Replace(path, whole.substr(0, size)));
        IdList ids(test.files, [&] { return path; });
        EXPECT_EQ(ids.Contains("one"), size >= 14) << size;
        EXPECT_EQ(ids.Contains("thre"), false) << size;
        ASSERT_TRUE(ids.Add({"four"}));
        IdList again(test.files, [&] { return path; });
        EXPECT_EQ(again.All(), ids.All()) << size;
    }
}

void FlipBit(const std::filesystem::path& file, std::size_t at) {
    std::string bytes = *PlainFiles().Read(file);
    bytes[crypto::EncipheredFile::kHeaderSize + at] ^= 1;
    std::ofstream(file, std::ios::binary) << bytes;
}

TEST(IdList, ReportsAFlippedBitAndKeepsTheOtherLines) {
    TestContext test;
    // The lines fill whole cipher blocks: a few random bytes at the end may pass for an unfinished line.
    const Strings all{"a-rather-long-identifier-number-1", "a-rather-long-identifier-number-2",
                      "the-last-line"};
    for (std::size_t at = 0; at < 100; at += 16) {
        const auto path = test.folder / std::to_string(at);
        ASSERT_TRUE(IdList(test.files, [&] { return path; }).Add(all));
        FlipBit(path, at);
        TakeNotices();
        const Strings left = IdList(test.files, [&] { return path; }).All();
        EXPECT_TRUE(std::ranges::includes(all, left) && !left.empty()) << at;
        EXPECT_EQ(TakeNotices().size(), 1u) << at;
    }
}

TEST(Accounts, AFlippedBitInTheSettingsBringsBackThePreviousOnes) {
    TestContext test;
    TUser written(test.context, TUser::Role::Account, test.folder / "Ann");
    for (const char letter : {'a', 'b'}) {
        written.Set(FromName, std::string(200, letter));
        ASSERT_TRUE(written.SaveSettings());
    }
    FlipBit(written.GetFile(DataFiles::AccountSettings), 100);
    TUser read(test.context, TUser::Role::Account, test.folder / "Ann");
    read.LoadSettings();
    EXPECT_EQ(read.Get(FromName), std::string(200, 'a'));
    EXPECT_FALSE(TakeNotices().empty());
}

TEST(Accounts, KeepVariablesAndKnownIds) {
    TestContext test;
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    const Ref<TUser> ann = *accounts.Add("Ann");
    const TDCVariableContainer variables(ann);
    ASSERT_TRUE(variables.SetValue("Count", "1") && variables.SetValue("COUNT", "2"));
    EXPECT_EQ(*variables.GetValue("count"), "2");
    ASSERT_TRUE(variables.SetValue("count", ""));
    EXPECT_EQ(*variables.GetValue("count"), "");
    std::ofstream(test.context.dataFolder / "intval.dat") << "[Shop]\r\nOrder=17\r\n";
    EXPECT_EQ(*variables.GetValue("Shop:Order"), "17");

    ASSERT_TRUE(StoreKnownIds(*ann, {{"r"}, {"s"}}));
    const auto file = ann->GetFile(DataFiles::AccountKnownIds);
    std::string bytes = *test.files.Read(file);
    EXPECT_EQ(bytes, std::string("\2\0\0\0\0\1\0r\1\1\0s", 12));
    bytes[0] = 9; // More than there are.
    ASSERT_TRUE(test.files.Replace(file, bytes));
    EXPECT_EQ(LoadKnownIds(*ann)->searchKeys, std::set<std::string>{"s"});
}

TEST(Accounts, SendThroughTheChosenOneOfSeveralServers) {
    TestContext test;
    TUser ann(test.context, TUser::Role::Account, test.folder / "Ann");
    ann.Set(SmtpHost, "own");
    EXPECT_EQ(GetSmtpServers(ann).at(0).Get(TSmtpServer::kHost), "own");
    std::vector<TSmtpServer> servers(3);
    servers[0].Set(TSmtpServer::kHost, "home");
    servers[2].Set(TSmtpServer::kHost, "office");
    SetSmtpServers(ann, servers);
    EXPECT_EQ(GetSmtpServers(ann).size(), 2u);
    ann.Set(ChosenSmtpServer, 1);
    for (const bool several : {false, true}) {
        ann.Set(SeveralSmtpServers, several);
        ApplyChosenSmtpServer(ann);
        EXPECT_EQ(ann.Get(SmtpHost), several ? "office" : "own");
    }
    servers[2].Set(TSmtpServer::kPort, 587);
    SetSmtpServers(ann, servers);
    ApplyChosenSmtpServer(ann);
    EXPECT_EQ(ann.Get(SmtpPort), 587);
}

TEST(Accounts, AUserNameMayGetOrLoseItsDomain) {
    TestContext test;
    const auto userAt = [&](const char* server, const char* user) {
        auto account = MakeRef<TUser>(test.context, TUser::Role::Account, test.folder / "x");
        account->Set(MailServer, server);
        account->SetUserName(user);
        return account;
    };
    const struct {
        const char *userBefore, *server, *user;
        bool isSame;
    } cases[] = {
        {"ann", "mail.test", "ann@mail.test", true},  {"ann@mail.test", "Mail.test ", "Ann", true},
        {"ann", "mail.test", "bob@mail.test", false}, {"ann@mail.test", "mail.test", "ann@other.test", false},
        {"ann", "other.test", "ann", false},
    };
    for (const auto& each : cases)
        EXPECT_EQ(NamesSameMailbox(*userAt("mail.test", each.userBefore),
                                   userAt(each.server, each.user)->GetSettings()),
                  each.isSame)
            << each.userBefore << " " << each.server << " " << each.user;
}

TEST(Accounts, ARestoreWithoutTheUserNameForgetsNoLongIds) {
    TestContext test;
    AccountList accounts(test.context);
    ASSERT_TRUE(accounts.Load());
    TUser& ann = **accounts.Add("Ann");
    ann.SetUserName("ann");
    ASSERT_TRUE(NoteServer(ann, [] { return false; }));
    ASSERT_TRUE(ann.Retrieved().Add({LineOf({.day = 1, .uidl = "0123456789abcdef", .copies = 0})}));
    const TDataContainer before = ann.GetSettings();
    for (const char* user : {"", "bob"}) {
        ann.Set(UserName, "");
        if (*user) ann.SetUserName(user);
        ASSERT_TRUE(NoteReplacedSettings(ann, before));
        EXPECT_EQ(HasReceivedMail(ann), !*user) << user;
    }
}

}
}
