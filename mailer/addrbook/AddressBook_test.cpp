#include "addrbook/AddressBook.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <random>

#include "addrbook/formats/BookRecords.h"
#include "core/Log.h"
#include "support/CrashFiles.h"
#include "support/TestContext.h"

namespace mailer::addrbook {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

class Book : public testing::Test {
protected:
    void SetUp() override { TakeNotices(); }

    // Another instance of the program with the same file.
    BookPtr Open(StoredFiles* files = nullptr) {
        auto book = std::make_shared<TAddressBook>(files ? *files : test_.files, path_, test_.clock);
        EXPECT_TRUE(book->Refresh());
        return book;
    }
    static ContactPtr Add(TAddressBook& book, const std::string& name, const std::string& photo = {}) {
        TAddressItem contact(name, name + "@x.org");
        contact.photo.pending = photo;
        return book.AddItem(contact).ValueOr(nullptr);
    }
    static Result<BookEdit::Updated> Set(TAddressBook& book, const TAddressItem& before, int code,
                                         std::string_view text) {
        TAddressItem after = before;
        after.SetField(code, text);
        return book.Update(before, after);
    }
    static void AddMany(TAddressBook& book, int count) {
        EXPECT_TRUE(book.Edit([&](BookEdit& edit) {
            for (int i = 0; i < count; ++i) EXPECT_TRUE(edit.AddItem({}));
            return Status();
        }));
    }
    static std::vector<std::string> Names(const TAddressBook& book) {
        std::vector<std::string> names;
        for (const ContactPtr& contact : book.Contents()->Contacts()) names.push_back(contact->DisplayName());
        return names;
    }
    std::string Bytes() { return *test_.files.Read(path_); }
    void Overwrite(std::size_t offset, std::string_view bytes) {
        EXPECT_TRUE((*test_.files.Open(path_, platform::OpenMode::Write))->WriteAt(offset, bytes));
    }

    TestContext test_;
    const fs::path path_ = test_.folder / "book.EBD";
};

TEST_F(Book, GrowsItsIndexWithoutMovingOffsets) {
    PlainFiles plain;
    const BookPtr book = Open(&plain), other = Open(&plain);
    EXPECT_FALSE(fs::exists(path_));
    AddMany(*book, 0);
    EXPECT_EQ(fs::file_size(path_), 68 + 3328 + 28 + 256);
    const ContactPtr ann = Add(*book, "ann", "photo");
    AddMany(*other, 254);
    EXPECT_EQ(BookHeader::FromBytes(*plain.Read(path_))->capacity, 256);
    const ContactPtr bob = Add(*book, "bob", "second photo");
    EXPECT_EQ(BookHeader::FromBytes(*plain.Read(path_))->capacity, 512);
    EXPECT_EQ(*other->GetPhoto(ann->id), "photo");
    EXPECT_EQ(*other->GetPhoto(bob->id), "second photo");
    EXPECT_EQ(Open(&plain)->Contents()->Contacts().size(), 256);
}

TEST_F(Book, MergesEditsOfTwoInstancesFieldByField) {
    const BookPtr mine = Open(), theirs = Open();
    const ContactPtr ann = Add(*mine, "ann", "photo");
    ASSERT_TRUE(Set(*theirs, *ann, Field::Mobile, "theirs"));
    EXPECT_THAT(Set(*mine, *ann, Field::Notes, "mine")->conflicts, ElementsAre());
    EXPECT_EQ(Open()->Contents()->FindItem(ann->id)->Text(Field::Mobile), "theirs");
    EXPECT_THAT(TakeNotices(), ElementsAre());

    EXPECT_THAT(Set(*mine, *ann, Field::Mobile, "mine")->conflicts, ElementsAre(Field::Mobile));
    EXPECT_EQ(TakeNotices().size(), 1);
    EXPECT_EQ(*theirs->GetPhoto(ann->id), "photo");
    EXPECT_EQ(theirs->Contents()->FindItem(ann->id)->Text(Field::Mobile), "mine");

    ASSERT_TRUE(theirs->DeleteEntries({ann->id}));
    EXPECT_EQ(Set(*mine, *ann, Field::Notes, "late").error().kind, ErrorKind::NotFound);
}

TEST_F(Book, CopiesHaveTheirOwnBlobsAndSavingDropsOldRecords) {
    const BookPtr book = Open(), other = Open();
    const ContactPtr ann = Add(*book, "ann", "first");
    EXPECT_FALSE(book->AddItem(*ann));
    const ContactPtr copy = *book->AddItem(*book->Detach(ann->id));
    TAddressItem edited = *ann;
    edited.photo.pending = "other";
    ASSERT_TRUE(book->Update(*ann, edited));
    ASSERT_TRUE(other->Refresh());

    const auto size = fs::file_size(path_);
    ASSERT_TRUE(book->SaveToFile(test_.files, path_));
    EXPECT_LT(fs::file_size(path_), size);
    ASSERT_TRUE(Set(*other, *copy, Field::Notes, "from a copy with the old blob id"));
    ASSERT_TRUE(book->SaveToFile(test_.files, test_.folder / "new/book.EBD"));
    EXPECT_EQ(book->SaveToFile(test_.files, path_).error().kind, ErrorKind::Exists);
    for (const BookPtr& each : {book, other}) {
        EXPECT_EQ(*each->GetPhoto(ann->id), "other");
        EXPECT_EQ(*each->GetPhoto(copy->id), "first");
    }
}

TEST_F(Book, DoesNotFillUpWithOutdatedRecords) {
    const BookPtr book = Open();
    const ContactPtr ann = Add(*book, "ann", "photo");
    for (char c = 'a'; c < 'm'; ++c) ASSERT_TRUE(Set(*book, *ann, Field::Notes, std::string(1 << 20, c)));
    EXPECT_LT(fs::file_size(path_), 8 << 20);
    EXPECT_EQ(*Open()->GetPhoto(ann->id), "photo");
    EXPECT_EQ(Open()->Contents()->FindItem(ann->id)->Text(Field::Notes)[0], 'l');
}

TEST_F(Book, SkipsADamagedRecordAndReportsADamagedPhoto) {
    const ContactPtr ann = Add(*Open(), "ann", "the photo");
    Add(*Open(), "bob");
    Overwrite(Bytes().find("bob@"), "x");
    Overwrite(Bytes().find("the photo"), "x");
    const BookPtr book = Open();
    EXPECT_THAT(Names(*book), ElementsAre("ann"));
    EXPECT_EQ(TakeNotices().size(), 1);
    EXPECT_FALSE(book->GetPhoto(ann->id));
    ASSERT_TRUE(Set(*book, *ann, Field::Notes, "x"));
    EXPECT_TRUE(Open()->Contents()->FindItem(ann->id)->HasPhoto());
}

TEST_F(Book, RefusesToWriteOverADamagedHeaderAndRecovers) {
    for (const bool undelete : {false, true}) {
        fs::remove(path_);
        const BookPtr book = Open();
        const ContactPtr ann = Add(*book, "ann", "photo");
        ASSERT_TRUE(Set(*book, *ann, Field::DisplayName, "newest"));
        const ContactPtr deleted = Add(*book, "deleted");
        ASSERT_TRUE(Set(*book, *deleted, Field::DisplayName, "last version"));
        ASSERT_TRUE(book->DeleteEntries({deleted->id}));
        Overwrite(Bytes().find("last version"), "x");
        ASSERT_TRUE(book->CreateGroup("Friends"));
        int reports = 0;
        book->SetListeners({.damaged = [&] { ++reports; }});
        Overwrite(0, std::string(68, 'x'));
        const std::string damaged = Bytes();
        EXPECT_EQ(book->AddItem({"bob", ""}).error().kind, ErrorKind::Damaged);
        EXPECT_EQ(Bytes(), damaged);
        EXPECT_EQ(reports, 1);

        const auto keptAs = TAddressBook(test_.files, path_, test_.clock).Recover(undelete);
        ASSERT_TRUE(keptAs);
        EXPECT_EQ(*test_.files.Read(*keptAs), damaged);
        EXPECT_EQ(book->GetPhoto(ann->id).ValueOr(""), "photo");
        EXPECT_EQ(Names(*book), (undelete ? std::vector<std::string>{"newest", "deleted"}
                                          : std::vector<std::string>{"newest"}));
        EXPECT_TRUE(book->Contents()->FindGroupByHandle("friends"));
        EXPECT_GT(Add(*book, "bob")->id, 3);
    }
}

TEST_F(Book, FindsARecordWhoseOffsetWasTornBetweenTwoSectors) {
    const BookPtr book = Open();
    AddMany(*book, 200);
    int position = 1;
    while ((68 + position * 13 + 8) % 512 < 509) ++position;
    ASSERT_TRUE(Set(*book, *book->Contents()->Contacts().at(position - 1), Field::DisplayName, "torn"));
    Overwrite(68 + position * 13 + 8, "\x01");
    EXPECT_EQ(Names(*Open()).at(position - 1), "torn");
}

TEST_F(Book, EveryConfirmedChangeSurvivesAPowerCut) {
    const ContactPtr ann = Add(*Open(), "ann", "0");
    AddMany(*Open(), 252); // The third new contact makes the index grow.
    const std::string start = Bytes();
    std::mt19937 random(1);
    for (int sectors = 0, confirmed = 0; confirmed < 4; sectors += sectors < 60 ? 1 : 7) {
        ASSERT_TRUE(test_.files.Replace(path_, start));
        CrashFiles files(test_.key, sectors * CrashFiles::kSector);
        const BookPtr book = Open(&files);
        for (confirmed = 0; confirmed < 4; ++confirmed) {
            TAddressItem edited = *ann;
            edited.photo.pending = std::to_string(confirmed + 1);
            const auto change = [&](BookEdit& edit) {
                return edit.Update(*ann, edited) && edit.AddItem({}) ? Status() : Error("full");
            };
            if (!book->Edit(change)) break;
        }
        EXPECT_EQ(Names(*book).size(), 253 + confirmed) << "a failed change stays in memory";
        files.CutPower(random);

        const BookPtr after = Open();
        ASSERT_THAT(Names(*after).size(), testing::AnyOf(253 + confirmed, 254 + confirmed)) << sectors;
        ASSERT_THAT(after->GetPhoto(ann->id).ValueOr(""),
                    testing::AnyOf(std::to_string(confirmed), std::to_string(confirmed + 1)));
        ASSERT_TRUE(Add(*after, "bob"));
        ASSERT_THAT(TakeNotices(), ElementsAre());
    }
}

TEST_F(Book, TwoKilledProcessesLoseNoConfirmedChange) {
    const ContactPtr shared = Add(*Open(), "shared");
    AddMany(*Open(), 200);
    std::mt19937 random(2);
    for (int round = 0; round < 12; ++round) {
        // Each process adds contacts and counts them in its own field of the shared contact.
        const auto nameOf = [&](int field, int n) {
            return std::to_string(round * 100'000 + n * 10 + field);
        };
        int pipes[2][2], confirmed[2] = {};
        pid_t children[2];
        for (int field : {0, 1}) {
            ASSERT_EQ(pipe(pipes[field]), 0);
            if ((children[field] = fork()) == 0) {
                TAddressBook book(test_.files, path_, test_.clock);
                for (int n = 1;; ++n) {
                    while (!Add(book, nameOf(field, n), "photo") ||
                           !Set(book, *shared, field, nameOf(field, n))) {
                    }
                    if (write(pipes[field][1], "+", 1) != 1) _exit(1);
                    usleep(random() % 10'000); // lets the other process take the lock
                }
            }
            close(pipes[field][1]);
        }
        char mark;
        for (int field : {0, 1})
            for (int wanted = 1 + random() % 4; confirmed[field] < wanted; ++confirmed[field])
                EXPECT_EQ(read(pipes[field][0], &mark, 1), 1);
        for (int field : {0, 1}) {
            usleep(random() % 10'000);
            kill(children[field], SIGKILL);
            waitpid(children[field], nullptr, 0);
            while (read(pipes[field][0], &mark, 1) == 1) ++confirmed[field];
            close(pipes[field][0]);
        }

        const BookPtr book = Open();
        for (int field : {0, 1}) {
            EXPECT_THAT(book->Contents()->FindItem(shared->id)->Text(field),
                        testing::AnyOf(nameOf(field, confirmed[field]), nameOf(field, confirmed[field] + 1)));
            for (int n = 1; n <= confirmed[field]; ++n)
                EXPECT_EQ(*book->GetPhoto(book->Contents()->FindByName(nameOf(field, n)).at(0)->id), "photo");
        }
    }
}

TEST_F(Book, HandlesNameOneEntry) {
    const BookPtr book = Open();
    for (const char* handle : {"My_[Team]", "My_[Team]_1", "My_[Team]_2"})
        EXPECT_EQ((*book->CreateGroup("My (Team)"))->Handle(), handle);
    EXPECT_FALSE(book->CreateGroup("x", "my_[team]"));
    const ContactPtr ann = Add(*book, "ann"), bob = Add(*book, "bob");
    ASSERT_TRUE(Set(*book, *ann, Field::Handle, "Émile"));
    EXPECT_EQ(Set(*book, *bob, Field::Handle, "éMILE").error().text, "Duplicate handle");
    EXPECT_TRUE(Set(*book, *ann, Field::Handle, "ÉMILE"));
    EXPECT_EQ((*book->AddItem(*book->Detach(ann->id)))->Handle(), "");
    EXPECT_EQ(Open()->Contents()->FindByHandle(" émile "), ann->id);
}

TEST_F(Book, KeepsMembershipApartInAnyNumberOfGroupsAndDeletesTrees) {
    const BookPtr book = Open();
    const EntryId ann = Add(*book, "ann")->id, bob = Add(*book, "bob")->id;
    ASSERT_TRUE(book->Edit([&](BookEdit& edit) {
        for (int i = 0; i < 300; ++i) EXPECT_TRUE(edit.CreateGroup("g" + std::to_string(i)));
        EXPECT_TRUE(edit.CreateGroup("child", "", edit.Contents().FindByHandle("g299")));
        edit.SetGroupsText(ann, "g1+g280");
        edit.SetGroupsText(ann, "child + g280+unknown");
        edit.SetGroupsText(bob, "child");
        return Status();
    }));
    const auto contents = Open()->Contents();
    EXPECT_EQ(contents->GroupsText(ann), "g280+child");
    const GroupPtr parent = contents->FindGroupByHandle("g299"), child = contents->FindGroupByHandle("child");
    EXPECT_EQ(contents->GetPath(*child), "() g299/child");
    ASSERT_TRUE(book->Edit([&](BookEdit& edit) {
        TAddressGroup moved = *parent;
        moved.parent = child->id;
        EXPECT_FALSE(edit.Update(*parent, moved));
        edit.DeleteGroupTree(parent->id, true);
        return Status();
    }));
    EXPECT_THAT(Names(*Open()), ElementsAre("ann"));
    EXPECT_EQ(Open()->Contents()->Groups().size(), 299);
}

}
}
