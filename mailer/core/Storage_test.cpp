/*
 * Tests stored objects and files against cut files, noise, damaged bytes, full or removed disks,
 * killed processes and power cuts, and also checks file names, masks and path macros. Items is a
 * small store whose objects carry one text each. Most storage tests change a file through one
 * store and load it through a second one, so that they compare what is on the disk and not what is
 * in memory. FullDisk and RemovableFiles replace the file layer and fail at chosen moments.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <set>

#include "core/DataFiles.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/StoredObjects.h"
#include "core/SyncOnce.h"
#include "support/CrashFiles.h"
#include "support/TestData.h"

namespace mailer {
namespace {

constexpr Property<std::string> kName{1, "Name"};

class Item : public TStoredDC {
public:
    // CreateByClassId must know the same number, or stored items can't be made again on loading.
    std::uint32_t ClassId() const override { return 7; }
};

class Items : public TDCStorageAbstract {
public:
    using TDCStorageAbstract::TDCStorageAbstract;
    // As a set, the names compare without regard to the order of the objects, but two equal names
    // count once.
    std::set<std::string> Names() const {
        std::set<std::string> names;
        for (const TStoredDC* item : Objects()) names.insert(item->Get(kName));
        return names;
    }
    // The store owns the item; the returned pointer is for changing or deleting it later. If
    // adding fails, taking the value out of the error throws and ends the test.
    TStoredDC* AddNamed(const std::string& name) {
        auto item = std::make_unique<Item>();
        item->Set(kName, name);
        return *Add(std::move(item));
    }

protected:
    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) override {
        return classId == 7 ? std::make_unique<Item>() : nullptr;
    }
};

using Names = std::set<std::string>;

TEST(StoredObjects, AFileCutAnywhereGivesAnEarlierState) {
    const TestFolder folder;
    PlainFiles files;
    std::vector<std::pair<std::uintmax_t, Names>> states; // what is there once the file has that size
    {
        Items items(files, folder / "a.cdb");
        ASSERT_TRUE(items.Load());
        // Stands for every size at which the first record is not yet complete.
        states.push_back({0, {}});
        const auto note = [&] {
            states.push_back({std::filesystem::file_size(folder / "a.cdb"), items.Names()});
        };
        TStoredDC* first = items.AddNamed("one");
        note();
        items.AddNamed("two");
        note();
        first->Set(kName, "uno");
        // Set changes only the object in memory; this call brings the change into the file.
        ASSERT_TRUE(items.WriteChanged());
        note();
        ASSERT_TRUE(items.Delete(first->StorageId()));
        note();
    }
    const std::string whole = *files.Read(folder / "a.cdb");
    for (std::size_t size = 128; size <= whole.size(); ++size) {
        // No previous version is kept beside the file, so loading has to make do with the cut one.
        ASSERT_TRUE(files.Replace(folder / "cut.cdb", std::string_view(whole).substr(0, size),
                                  platform::Previous::Drop));
        Items cut(files, folder / "cut.cdb");
        ASSERT_TRUE(cut.Load());
        Names expected;
        // The states are in the order of their sizes, so the last one that fits wins. With ends at
        // 200 and 260, a size of 259 gives the state of 200.
        for (const auto& [end, names] : states)
            if (end <= size) expected = names;
        // Only the zeros after a record may be missing.
        if (cut.Names() != expected) {
            // Up to 15 bytes may be missing: a state that ends at 208 is also accepted from size
            // 193 on.
            for (const auto& [end, names] : states)
                if (end <= size + 15) expected = names;
            EXPECT_EQ(cut.Names(), expected) << size;
        }
        // A new object must not get lost behind the rest of a cut record, so the file is extended
        // and loaded once more.
        cut.AddNamed("new");
        Items again(files, folder / "cut.cdb");
        ASSERT_TRUE(again.Load());
        expected.insert("new");
        EXPECT_EQ(again.Names(), expected) << size;
    }
    // Takes the notices about the cut files away, as other tests count theirs.
    TakeNotices();
}

TEST(StoredObjects, AFileOfNoiseIsPutAsideAndNeverWrittenOver) {
    const TestFolder folder;
    PlainFiles files;
    const std::string noise(5000, 'x');
    ASSERT_TRUE(files.Replace(folder / "a.cdb", noise));
    Items items(files, folder / "a.cdb");
    // Loading succeeds with an empty store, because the noise is moved out of the way first.
    ASSERT_TRUE(items.Load());
    items.AddNamed("one");
    bool kept = false;
    // Looks at the content of every file in the folder, so the test does not depend on the name
    // under which the noise was kept.
    for (const auto& entry : std::filesystem::directory_iterator(folder.Path()))
        kept |= *files.Read(entry.path()) == noise;
    EXPECT_TRUE(kept);
    EXPECT_EQ(TakeNotices().size(), 1u);
}

TEST(StoredObjects, DamageCostsOnlyTheObjectThatItTouches) {
    const TestFolder folder;
    PlainFiles files;
    {
        Items items(files, folder / "a.cdb");
        ASSERT_TRUE(items.Load());
        for (const char* name : {"one", "two", "three"}) items.AddNamed(name);
    }
    // Loading also repairs the file, which is why a second call with the same names expects no
    // notice.
    const auto load = [&](const Names& left, std::size_t notices) {
        Items items(files, folder / "a.cdb");
        ASSERT_TRUE(items.Load());
        EXPECT_EQ(items.Names(), left);
        EXPECT_EQ(TakeNotices().size(), notices);
    };
    const auto damage = [&](std::string_view name) {
        std::string bytes = *files.Read(folder / "a.cdb");
        // Changes the second letter and keeps the length, so two becomes t?o and the other records
        // stay where they are. The name must occur in the file: for a missing one, npos + 1 is 0
        // and the first byte would be hit.
        bytes[bytes.find(name) + 1] = '?';
        ASSERT_TRUE(files.Replace(folder / "a.cdb", bytes));
    };
    damage("two");
    load({"one", "three"}, 1);
    load({"one", "three"}, 0); // it is whole again
    damage("one");
    load({"three"}, 1);
    // The version that was lost first is still in its own copy.
    EXPECT_NE(files.Read(folder / "a.cdb.damaged")->find("t?o"), std::string::npos);
    // The second repair picks a new name instead of replacing the first copy.
    EXPECT_NE(files.Read(folder / "a.cdb.damaged-2")->find("o?e"), std::string::npos);
}

// A disk without space for another file.
class FullDisk final : public StoredFiles {
public:
    bool Enciphered() const override { return false; }
    Result<std::unique_ptr<ByteFile>> Open(const std::filesystem::path& path,
                                           platform::OpenMode mode) override {
        // Only new files are refused. Those that exist can still be opened, so a store can go on
        // writing to its file.
        if (mode == platform::OpenMode::CreateNew) return Error("No room");
        return files_.Open(path, mode);
    }

private:
    PlainFiles files_;
};

TEST(StoredObjects, AFullDiskHidesNothingAndForgetsNothing) {
    const TestFolder folder;
    PlainFiles files;
    FullDisk full;
    {
        Items items(files, folder / "a.cdb");
        ASSERT_TRUE(items.Load());
        for (const char* name : {"one", "two"}) items.AddNamed(name);
    }
    const std::string whole = *files.Read(folder / "a.cdb");

    // The end of a write that was cut off can't be tidied away.
    ASSERT_TRUE(files.Replace(folder / "a.cdb", whole + whole.substr(whole.size() - 60, 40)));
    {
        Items items(full, folder / "a.cdb");
        ASSERT_TRUE(items.Load());
        // Must be stored although the rest of the cut write is still in the file; the next block
        // checks that with a normal disk.
        items.AddNamed("three");
        EXPECT_EQ(items.Names(), (Names{"one", "two", "three"}));
    }
    {
        Items items(files, folder / "a.cdb");
        ASSERT_TRUE(items.Load());
        EXPECT_EQ(items.Names(), (Names{"one", "two", "three"}));
    }

    // The previous file can't take the place of one that was put aside, until there is space again.
    ASSERT_TRUE(files.Replace(folder / "b.cdb", whole));
    // Replacing keeps the good content as the previous version, which loading can fall back on.
    ASSERT_TRUE(files.Replace(folder / "b.cdb", std::string(500, 'x')));
    // Loading has to fail here. An empty store would hide that the objects still exist in the
    // previous version.
    EXPECT_FALSE(Items(full, folder / "b.cdb").Load());
    Items items(files, folder / "b.cdb");
    ASSERT_TRUE(items.Load());
    EXPECT_EQ(items.Names(), (Names{"one", "two"}));
    TakeNotices();
}

TEST(StoredObjects, CompactingKeepsObjectsAndIds) {
    const TestFolder folder;
    PlainFiles files;
    Items items(files, folder / "a.cdb");
    ASSERT_TRUE(items.Load());
    TStoredDC* item = items.AddNamed(std::string(1000, 'a'));
    // The 200 versions of more than 1000 bytes each come to over 200,000 bytes, of which
    // compacting may leave only the last.
    for (int i = 0; i < 200; ++i) {
        item->Set(kName, std::string(1000, 'a') + std::to_string(i));
        ASSERT_TRUE(items.Write(*item));
    }
    // This is the newest object, so its id is the highest given out so far. It is noted before the
    // object is deleted.
    const std::uint32_t gone = items.AddNamed("gone")->StorageId();
    ASSERT_TRUE(items.Delete(gone));
    ASSERT_TRUE(items.Compact());
    EXPECT_LT(std::filesystem::file_size(folder / "a.cdb"), 3000u);
    Items again(files, folder / "a.cdb");
    ASSERT_TRUE(again.Load());
    EXPECT_EQ(again.Names(), items.Names());
    // The id of a deleted object must not be given out again, even when compacting has removed its
    // records and the file was loaded anew.
    EXPECT_GT(again.AddNamed("next")->StorageId(), gone);
}

// Files on a disk that can be pulled out. Those that are open then fail for good, even if the disk comes
// back.
class RemovableFiles final : public StoredFiles {
public:
    // Counting up pulls the disk out for all files that are open. Setting isMissing also keeps
    // files from being opened until it is cleared.
    int removals = 0;
    bool isMissing = false;

    bool Enciphered() const override { return false; }
    Result<std::unique_ptr<ByteFile>> Open(const std::filesystem::path& path,
                                           platform::OpenMode mode) override {
        if (isMissing) return Error("No disk");
        auto file = platform::File::Open(path, mode);
        if (!file) return file.error();
        // The file gets a reference to the counter, so this object must outlive the files that it
        // opens.
        return std::unique_ptr<ByteFile>(std::make_unique<Opened>(std::move(*file), removals));
    }

private:
    class Opened final : public ByteFile {
    public:
        Opened(std::unique_ptr<ByteFile> file, const int& removals)
            : file_(std::move(file)), removals_(removals), before_(removals) {}
        Result<std::size_t> ReadAt(std::uint64_t offset, char* data, std::size_t size) const override {
            return file_->ReadAt(offset, data, size);
        }
        Status WriteAt(std::uint64_t offset, std::string_view bytes) override {
            // A file works as long as the counter is what it was on opening. Once it differs, it
            // never gets back to that value, as the tests only count up.
            return removals_ == before_ ? file_->WriteAt(offset, bytes) : Error("No disk");
        }
        Result<std::uint64_t> Size() const override { return file_->Size(); }
        Status Resize(std::uint64_t size) override { return file_->Resize(size); }
        Status Sync() override { return removals_ == before_ ? file_->Sync() : Error("No disk"); }

    private:
        const std::unique_ptr<ByteFile> file_;
        const int& removals_;
        const int before_;
    };
};

TEST(StoredObjects, CanBeChangedAgainWhenTheirDiskIsBack) {
    const TestFolder folder;
    RemovableFiles files;
    Items items(files, folder / "items");
    ASSERT_TRUE(items.Load());
    TStoredDC* item = items.AddNamed("one");
    ++files.removals;
    item->Set(kName, "two");
    // The first attempt meets the file that was opened before the removal. It must make the store
    // open the file again, so that the second attempt succeeds.
    EXPECT_FALSE(items.Write(*item));
    EXPECT_TRUE(items.Write(*item));
    Items reopened(files, folder / "items");
    ASSERT_TRUE(reopened.Load());
    EXPECT_EQ(reopened.Names(), Names{"two"});
}

TEST(StoredObjects, ChangesThatWereNotSyncedAreWrittenWhenTheirDiskIsBack) {
    const TestFolder folder;
    const std::filesystem::path path = folder / "items";
    RemovableFiles files;
    Items items(files, path);
    ASSERT_TRUE(items.Load());
    TStoredDC* const first = items.AddNamed("one");
    TStoredDC* const second = items.AddNamed("two");
    // The size up to which the file is certain to survive; the test cuts it back to this below.
    const auto synced = std::filesystem::file_size(path);
    EXPECT_FALSE(SyncOnce([&] {
        first->Set(kName, "changed");
        const Status written = items.Write(*first);
        // The write has gone through by now, but the disk disappears before SyncOnce syncs it. As
        // the write's own status is returned, the expected failure comes from syncing.
        ++files.removals;
        files.isMissing = true;
        return written;
    }));
    // Plays the loss of everything that was written but not synced.
    std::filesystem::resize_file(path, synced);
    files.isMissing = false;
    second->Set(kName, "later");
    // Only the second object is passed here, but the store must also write the first one again,
    // whose change was lost with the disk.
    EXPECT_TRUE(items.Write(*second));
    Items reopened(files, path);
    ASSERT_TRUE(reopened.Load());
    EXPECT_EQ(reopened.Names(), (Names{"changed", "later"}));
}

TEST(StoredFiles, AKillDuringReplaceLeavesTheOldOrTheNewContent) {
    const TestFolder folder;
    PlainFiles files;
    const std::filesystem::path path = folder / "settings.ini";
    // Different letters and lengths make a mixture or a half-written file show up as neither
    // state.
    const std::string states[] = {std::string(200'000, 'a'), std::string(300'000, 'b')};
    ASSERT_TRUE(files.Replace(path, states[0]));
    // The waits grow from 500 to 500 + 39 * 97 = 4283 microseconds, so the kills fall on different
    // moments of a replacement.
    for (int round = 0; round < 40; ++round) {
        const pid_t child = ::fork();
        ASSERT_GE(child, 0);
        if (child == 0) {
            // The child replaces the file until it is killed. On an error it leaves with _exit,
            // which skips the cleanup that belongs to the parent.
            for (int i = 0;; ++i)
                if (!files.Replace(path, states[i % 2])) ::_exit(1);
        }
        ::usleep(static_cast<useconds_t>(500 + round * 97));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        const std::string now = *files.Read(path);
        ASSERT_TRUE(now == states[0] || now == states[1])
            << "round " << round << ", " << now.size() << " bytes";
    }
    // Whatever the killed children left behind must not stand in the way of a later replacement.
    ASSERT_TRUE(files.Replace(path, "last"));
    EXPECT_EQ(*files.Read(path), "last");
    EXPECT_NE(*files.Read(platform::PreviousName(path)), "last");
}

TEST(StoredFiles, WhatWasReportedAsStoredSurvivesAPowerCut) {
    const auto key = crypto::MasterKey::Random();
    crypto::EncipheredFiles files(key);
    // The fixed seed gives the same random numbers on each run.
    std::mt19937 random(1);
    const TestFolder folder;
    std::set<std::string> names;
    for (char letter = 'a'; letter < 'f'; ++letter) {
        const std::string text(20'000, letter);
        // Each round has its own files to lose power, while the folder and the expected names
        // carry on. So a cut must not harm what earlier rounds stored either.
        CrashFiles doomed(key, UINT64_MAX);
        Items items(doomed, folder / "items");
        ASSERT_TRUE(items.Load());
        ASSERT_TRUE(doomed.Replace(folder / "settings", text));
        items.AddNamed(*names.insert(text).first);
        // The object above was added on its own; these three share one sync. Both ways must hold
        // once success is reported.
        EXPECT_TRUE(SyncOnce([&]() -> Status {
            for (const char second : {'x', 'y', 'z'})
                items.AddNamed(*names.insert(std::string(3000, second) + letter).first);
            return {};
        }));
        // The store is still open here, so nothing that it does on closing can help the files.
        doomed.CutPower(random);

        // Comparing inside EXPECT_TRUE keeps texts of 20,000 characters out of the failure
        // message.
        EXPECT_TRUE(files.Read(folder / "settings").ValueOr("") == text);
        Items reopened(files, folder / "items");
        ASSERT_TRUE(reopened.Load());
        EXPECT_TRUE(reopened.Names() == names);
    }
}

TEST(FileNames, NoNameFromOutsideLeavesItsFolder) {
    const struct {
        const char* name;
        const char* clean;
    } cases[] = {
        {"../../etc/passwd", "passwd"},
        {"..", "FILE.DAT"},
        {"", "FILE.DAT"},
        {"C:\\x\\a.txt", "a.txt"},
        {".bashrc", "bashrc"},
        {"nul.txt", "#nul.txt"},
        {"a:b?.txt", "a_b_.txt"},
        {"\"q.txt\"", "q.txt"},
        {"a\nb", "a_b"},
        {"photo_\u202Egpj\u061C.exe", "photo_gpj.exe"},
        {"Grüße .pdf. ", "Grüße .pdf"},
    };
    const TestFolder folder;
    for (const auto& c : cases) {
        EXPECT_EQ(CleanFileName(c.name), c.clean) << c.name;
        EXPECT_TRUE(LiesIn(folder.Path(), FreshPathIn(folder.Path(), c.name))) << c.name;
    }
    // Cleaning a clean name must change nothing, even after a cut. The first name has 191 + 9 =
    // 200 bytes up to and including its space, so a cut at 200 would end in a space that has to go
    // as well.
    for (const std::string& name : {std::string(191, 'x') + ".desktop " + std::string(30, 'y'),
                                    "nul." + std::string(300, 'x'), "con" + std::string(300, ' ') + "x.txt"})
        EXPECT_EQ(CleanFileName(CleanFileName(name)), CleanFileName(name));
    EXPECT_LE(CleanFileName(std::string(999, 'x') + ".pdf").size(), 200u);
    std::ofstream(folder / "a.txt") << "";
    // The name is taken now, so the number goes before the extension.
    EXPECT_EQ(FreshPathIn(folder.Path(), "a.txt").filename(), "a(1).txt");
}

TEST(FileNames, MasksMatchWholeNames) {
    // Case is ignored, *.* also fits a name without a dot, and an empty list fits nothing. The
    // question mark stands for a character and not a byte, as ä has two in UTF-8.
    const struct {
        const char* name;
        const char* masks;
        bool matches;
    } cases[] = {
        {"a.JPG", "*.png, *.jpg", true}, {"a.jpg.exe", "*.jpg", false}, {"README", "*.*", true},
        {"ä.txt", "?.txt", true},        {"ab.txt", "?.txt", false},    {"aXbXc", "a*b*c", true},
        {"a.pdf.exe", "*.?*.?*", true},  {"a.pdf", "*.?*.?*", false},   {"x", "", false},
    };
    for (const auto& c : cases) EXPECT_EQ(MatchFileMasks(c.name, c.masks), c.matches) << c.name << c.masks;
}

TEST(PathMacros, CompactAndExpandAreInverse) {
    const PathMacros macros("/data/MAIL");
    EXPECT_EQ(macros.Compact("/data/MAIL/Ann/Inbox"), "%WDIR%\\Ann\\Inbox");
    EXPECT_EQ(macros.Expand("%WDIR%\\Ann\\Inbox"), "/data/MAIL/Ann/Inbox");
    // A relative path counts from the base folder.
    EXPECT_EQ(macros.Expand("Ann"), "/data/MAIL/Ann");
    // This folder only begins with the same letters as the base and does not lie in it, so the
    // path must come back unchanged.
    EXPECT_EQ(macros.Expand(macros.Compact("/data/MAILER/x")), "/data/MAILER/x");
}

}
}
