#include "store/msgbase/MessageBase.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <set>
#include <thread>

#include "core/Log.h"
#include "support/CrashFiles.h"
#include "support/TestData.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;

std::string MakeMail(int id, std::size_t size = 300) {
    std::string mail = "From: Ann <ann@example.org>\r\nSubject: Letter " + std::to_string(id) +
                       "\r\nMessage-ID: <" + std::to_string(id) + "@example.org>\r\n\r\n";
    std::mt19937 random(static_cast<unsigned>(id));
    while (mail.size() < size) mail += static_cast<char>('a' + random() % 26);
    return mail;
}

class SurvivalTest : public testing::Test {
protected:
    SurvivalTest() { SetLogFile(folder / "log"); }
    ~SurvivalTest() override { TakeNotices(); }

    std::string TextOf(TUnixMsgBase& base, MessageNumber number) {
        const auto body = base.FindBody(number);
        if (!body) return "error: " + body.error().text;
        return std::move(*body->Bytes());
    }

    TestFolder folder;
    std::shared_ptr<const crypto::MasterKey> key = crypto::MasterKey::Random();
    crypto::EncipheredFiles files{key};
    fs::path data = folder / "MESSAGES.EBB";
};

// A folder in use: what was reported must be there after every kind of end.
class Story {
public:
    explicit Story(fs::path data, unsigned seed) : data_(std::move(data)), random_(seed) {}

    // Works until something fails. What was asked for and not reported may have happened or not.
    void Work(StoredFiles& files, int steps) {
        TUnixMsgBase base(files, data_);
        for (int i = 0; i < steps; ++i)
            if (!Step(base)) return;
    }

    void Verify(StoredFiles& files) {
        TUnixMsgBase base(files, data_);
        std::map<MessageNumber, std::uint32_t> found;
        std::map<std::string, int> unreported;
        for (const std::string& mail : pending_) ++unreported[mail];
        const auto walked = base.ForEach({}, [&](const MessageRow& row) {
            found[row.Record().number] = row.Record().flags;
            return true;
        });
        ASSERT_TRUE(walked) << walked.error().text;
        for (const auto& [number, message] : stored_) {
            if (!found.contains(number)) {
                ASSERT_TRUE(message.mayBeGone) << "message " << number << " is lost";
                continue;
            }
            ASSERT_FALSE(message.gone) << "message " << number << " came back";
            const auto body = base.FindBody(number);
            ASSERT_TRUE(body) << body.error().text;
            ASSERT_EQ(*body->Bytes(), message.text) << number;
            if (!message.serverId.empty()) {
                ASSERT_EQ((*base.GetMessage(number))->Get(MessageField::ServerId), message.serverId);
            }
            if (!message.mayBeRead) {
                ASSERT_EQ((found[number] & MessageFlag::Read) != 0, message.read) << number;
            }
        }
        for (const auto& [number, flags] : found) {
            if (stored_.contains(number)) continue;
            const std::string text = *base.FindBody(number)->Bytes();
            ASSERT_GT(unreported[text]--, 0) << "message " << number << " is nobody's";
            stored_[number] = {.text = text, .read = (flags & MessageFlag::Read) != 0};
        }
        pending_.clear();
        std::erase_if(stored_, [&](const auto& entry) { return !found.contains(entry.first); });
        for (auto& [number, message] : stored_) {
            message.mayBeGone = message.mayBeRead = false;
            message.read = (found[number] & MessageFlag::Read) != 0;
        }
        const auto report = base.Check();
        ASSERT_TRUE(report) << report.error().text;
        ASSERT_TRUE(report->damaged.empty()); // A write that was cut may have left stray bytes.
        ASSERT_EQ(base.GetCounters()->live, static_cast<int>(stored_.size()));
    }

private:
    struct Message {
        std::string text, serverId;
        bool read = false, mayBeRead = false, gone = false, mayBeGone = false;
    };

    bool Step(TUnixMsgBase& base) {
        const unsigned what = random_() % 10;
        if (what < 5 || stored_.empty()) return Add(base, 1 + random_() % 3);
        if (what == 9) return static_cast<bool>(base.Compress());
        auto at = std::next(stored_.begin(), static_cast<std::ptrdiff_t>(random_() % stored_.size()));
        const MessageNumber number = at->first;
        if (what < 8) {
            at->second.mayBeRead = true;
            if (!base.Change({&number, 1}, {.setFlags = MessageFlag::Read})) return false;
            at->second.mayBeRead = false;
            at->second.read = true;
            return true;
        }
        at->second.mayBeGone = true;
        if (!base.DeleteMessages({&number, 1})) return false;
        at->second.gone = true;
        return true;
    }

    bool Add(TUnixMsgBase& base, std::size_t count) {
        std::vector<NewMessage> messages;
        pending_.clear();
        for (std::size_t i = 0; i < count; ++i) {
            pending_.push_back(MakeMail(++made_, 100 + random_() % 3000));
            messages.push_back(NewMessage::FromBytes(pending_.back()));
            if (made_ % 3 == 0) messages.back().serverId = "id" + std::to_string(made_);
        }
        const auto numbers = base.AddMessages(messages);
        if (!numbers) return false;
        for (std::size_t i = 0; i < count; ++i)
            stored_[(*numbers)[i]] = {.text = pending_[i], .serverId = messages[i].serverId};
        pending_.clear();
        return true;
    }

    fs::path data_;
    std::mt19937 random_;
    int made_ = 0;
    std::map<MessageNumber, Message> stored_;
    std::vector<std::string> pending_;
};

TEST_F(SurvivalTest, SurvivesWritesCutAtEverySector) {
    std::vector<std::unique_ptr<CrashFiles>> ended; // the addresses stay taken
    for (std::uint64_t sectors = 1; sectors < 400 && !HasFatalFailure(); sectors += 3) {
        TestFolder place;
        Story story(place / "MESSAGES.EBB", 7);
        ended.push_back(std::make_unique<CrashFiles>(key, sectors * CrashFiles::kSector));
        story.Work(*ended.back(), 100);
        SCOPED_TRACE(sectors);
        story.Verify(files);
    }
}

TEST_F(SurvivalTest, SurvivesPowerCuts) {
    std::vector<std::unique_ptr<CrashFiles>> ended;
    std::mt19937 random(1);
    Story story(data, 3);
    for (int round = 0; round < 50 && !HasFatalFailure(); ++round) {
        ended.push_back(std::make_unique<CrashFiles>(key, (1 + random() % 600) * CrashFiles::kSector));
        story.Work(*ended.back(), 30);
        ended.back()->CutPower(random);
        SCOPED_TRACE(round);
        story.Verify(files);
    }
}

TEST_F(SurvivalTest, SummariesSurviveAPowerCut) {
    std::vector<std::unique_ptr<CrashFiles>> ended;
    std::mt19937 random(1);
    NewMessage summary = NewMessage::FromBytes(MakeMail(1, 0));
    summary.summarySize = 1000;
    for (int round = 1; round <= 10; ++round) {
        ended.push_back(std::make_unique<CrashFiles>(key, 1 << 30));
        ASSERT_TRUE(TUnixMsgBase(*ended.back(), data).AddMessages(std::vector(3, summary)));
        ended.back()->CutPower(random);
        ASSERT_EQ(*TUnixMsgBase(files, data).Count(), 3 * round);
    }
}

// Works on a base until it is killed, and writes to the pipe what was reported to it.
[[noreturn]] void WorkUntilKilled(StoredFiles& files, const fs::path& data, int pipe, int firstId) {
    const auto say = [pipe](char what, int a, int b = 0) {
        char line[64];
        const int size = std::snprintf(line, sizeof line, "%c %d %d\n", what, a, b);
        if (::write(pipe, line, static_cast<std::size_t>(size)) != size) ::_exit(1);
    };
    TUnixMsgBase base(files, data);
    std::vector<MessageNumber> numbers;
    for (int id = firstId;; ++id) {
        const auto number = base.AddMessage(NewMessage::FromBytes(MakeMail(id, 100 + id * 7919u % 50000)));
        if (!number) ::_exit(2);
        say('+', *number, id);
        numbers.push_back(*number);
        if (!base.Change(numbers, {.setFlags = MessageFlag::Read})) ::_exit(3);
        if (id % 3 == 0) {
            say('?', numbers.front());
            if (!base.DeleteMessages({numbers.data(), 1})) ::_exit(4);
            say('-', numbers.front());
            numbers.erase(numbers.begin());
        }
        if (id % 5 == 0 && !base.Compress()) ::_exit(5);
    }
}

// VELORA_KILLS=1000 for the long run.
TEST_F(SurvivalTest, SurvivesBeingKilled) {
    const char* wanted = std::getenv("VELORA_KILLS");
    const int kills = wanted ? std::atoi(wanted) : 15;
    std::map<MessageNumber, int> stored;
    std::set<MessageNumber> maybeDeleted;
    std::mt19937 random(5);
    for (int round = 0; round < kills; ++round) {
        int ends[2];
        ASSERT_EQ(::pipe(ends), 0);
        const pid_t child = ::fork();
        ASSERT_GE(child, 0);
        if (child == 0) WorkUntilKilled(files, data, ends[1], round * 10000 + 1);
        ::close(ends[1]);
        ::usleep(random() % 60000);
        ::kill(child, SIGKILL);
        int status = 0;
        ::waitpid(child, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status)) << WEXITSTATUS(status);
        FILE* said = ::fdopen(ends[0], "r");
        char what;
        for (int a, b; std::fscanf(said, " %c %d %d", &what, &a, &b) == 3;) {
            if (what == '+') stored[a] = b;
            if (what == '?') maybeDeleted.insert(a);
            if (what == '-') stored.erase(a);
        }
        std::fclose(said);

        TUnixMsgBase base(files, data);
        std::set<MessageNumber> found;
        ASSERT_TRUE(base.ForEach({}, [&](const MessageRow& row) {
            found.insert(row.Record().number);
            return true;
        }));
        for (auto at = stored.begin(); at != stored.end();) {
            const auto [number, id] = *at;
            if (maybeDeleted.contains(number) && !found.contains(number)) {
                at = stored.erase(at);
                continue;
            }
            ASSERT_TRUE(found.contains(number)) << "message " << number << " is lost in round " << round;
            ASSERT_EQ(TextOf(base, number), MakeMail(id, 100 + id * 7919u % 50000));
            ++at;
        }
        const auto report = base.Check();
        ASSERT_TRUE(report && report->Whole()) << round;
    }
}

TEST_F(SurvivalTest, KeepsWhatAShortenedFileStillHolds) {
    std::vector<std::pair<MessageNumber, std::string>> mails;
    {
        TUnixMsgBase base(files, data);
        for (int id = 1; id <= 6; ++id) {
            const std::string mail = MakeMail(id);
            mails.emplace_back(*base.AddMessage(NewMessage::FromBytes(mail)), mail);
        }
        ASSERT_TRUE(
            base.Change({&mails[0].first, 1}, {.tags = "urgent"})); // its texts are the last in the index
    }
    const fs::path index = NewIndexFileName(data);
    for (const fs::path& cut : {data, index}) {
        const auto whole = fs::file_size(cut);
        for (std::uint64_t size = 0; size < whole && !HasFatalFailure(); size += whole / 12 + 1) {
            TestFolder place;
            const fs::path copy = place / "MESSAGES.EBB";
            fs::copy_file(data, copy);
            fs::copy_file(index, NewIndexFileName(copy));
            fs::resize_file(cut == data ? copy : NewIndexFileName(copy), size);
            SCOPED_TRACE(cut.filename().string() + " cut at " + std::to_string(size));

            TUnixMsgBase base(files, copy);
            int found = 0;
            ASSERT_TRUE(base.ForEach({}, [&](const MessageRow& row) {
                found += !row.Record().Is(MessageFlag::Damaged);
                return true;
            }));
            // Each message takes its record, filled up to 16, and a free cell: a cut cell takes the one
            // before it along, and that must not be the message's.
            const std::uint64_t readable = size % 16 == 0 ? size : size - 16;
            std::uint64_t end = crypto::EncipheredFile::kHeaderSize + 3088;
            for (const auto& [number, mail] : mails) {
                if (cut == data && end + 48 + mail.size() > readable) break;
                end += (48 + mail.size() + 15) / 16 * 16 + 16;
                ASSERT_EQ(TextOf(base, number), mail);
                --found;
            }
            ASSERT_EQ(found, 0);
            ASSERT_EQ(base.Check()->newlyDamaged, 0);
            const auto added = base.AddMessage(NewMessage::FromBytes("Subject: new\r\n\r\n"));
            ASSERT_TRUE(added) << added.error().text;
            ASSERT_EQ(TextOf(base, *added), "Subject: new\r\n\r\n");
        }
    }
}

// As after one of the two files was restored from a backup.
TEST_F(SurvivalTest, AnIndexOfAnotherTimeLosesNoMessage) {
    for (const bool sameSizes : {false, true}) {
        const fs::path source = folder / (sameSizes ? "same" : "mixed") / "MESSAGES.EBB";
        struct Moment {
            std::string data, index;
            std::set<std::string> texts;
        };
        std::vector<Moment> moments;
        TUnixMsgBase base(files, source);
        const auto add = [&](int first, int last) {
            std::vector<NewMessage> messages;
            for (int id = first; id <= last; ++id)
                messages.push_back(NewMessage::FromBytes(
                    MakeMail(id, sameSizes ? 300u : 200u + static_cast<unsigned>(id) % 9 * 40)));
            ASSERT_TRUE(base.AddMessages(messages));
        };
        const auto remember = [&] {
            moments.push_back({*PlainFiles().Read(source), *PlainFiles().Read(base.IndexFile()), {}});
            ASSERT_TRUE(base.ForEach({}, [&](const MessageRow& row) {
                moments.back().texts.insert(TextOf(base, row.Record().number));
                return true;
            }));
        };
        add(100, 129);
        remember();
        add(130, 159);
        const std::vector<MessageNumber> early{5, 6, 7, 8, 9, 10}, later{1, 2, 40};
        ASSERT_TRUE(base.DeleteMessages(early));
        remember();
        ASSERT_TRUE(base.Compress());
        remember();
        add(160, 189);
        ASSERT_TRUE(base.DeleteMessages(later));
        remember();
        for (std::size_t d = 0; d < moments.size(); ++d)
            for (std::size_t i = 0; i < moments.size(); ++i) {
                SCOPED_TRACE(testing::Message() << sameSizes << " data " << d << " index " << i);
                TestFolder place;
                const fs::path data = place / "MESSAGES.EBB";
                ASSERT_TRUE(PlainFiles().Replace(data, moments[d].data));
                ASSERT_TRUE(PlainFiles().Replace(NewIndexFileName(data), moments[i].index));
                TUnixMsgBase mixed(files, data);
                ASSERT_TRUE(mixed.Compress());
                std::set<std::string> missing = moments[d].texts;
                ASSERT_TRUE(mixed.ForEach({}, [&](const MessageRow& row) {
                    const std::string text = TextOf(mixed, row.Record().number);
                    EXPECT_NE(text.find("Subject: " + std::string(row.Text(MessageField::RawSubject)) + "\r"),
                              text.npos);
                    missing.erase(text);
                    return true;
                }));
                EXPECT_EQ(missing.size(), 0u);
            }
    }
}

TEST_F(SurvivalTest, AFullDiskTakesNothingAway) {
    CrashFiles small(key, 200 * CrashFiles::kSector);
    small.kind = ErrorKind::NoSpace;
    TUnixMsgBase base(small, data);
    std::map<MessageNumber, std::string> stored;
    for (int id = 1; id < 200; ++id) {
        const std::string mail = MakeMail(id, 2000);
        const auto number = base.AddMessage(NewMessage::FromBytes(mail));
        if (number)
            stored[*number] = mail;
        else
            EXPECT_EQ(number.error().kind, ErrorKind::NoSpace) << number.error().text;
        if (id == 100) small.GiveRoom(100 * CrashFiles::kSector);
    }
    EXPECT_GT(stored.size(), 10u);
    TUnixMsgBase after(files, data);
    EXPECT_EQ(*after.Count(), static_cast<int>(stored.size()));
    for (const auto& [number, mail] : stored) EXPECT_EQ(TextOf(after, number), mail);
    EXPECT_TRUE(after.Check()->Whole());
}

TEST_F(SurvivalTest, AFolderWhoseFirstMessageMetAFullDiskTakesTheNext) {
    for (std::uint64_t sectors = 0; sectors < 100; sectors += 3) {
        CrashFiles small(key, sectors * CrashFiles::kSector);
        small.kind = ErrorKind::NoSpace;
        TUnixMsgBase base(small, folder / std::to_string(sectors) / "MESSAGES.EBB");
        if (base.AddMessage(NewMessage::FromBytes(MakeMail(1)))) continue;
        small.GiveRoom(1000 * CrashFiles::kSector);
        const auto next = base.AddMessage(NewMessage::FromBytes(MakeMail(2)));
        ASSERT_TRUE(next) << sectors << ": " << next.error().text;
        EXPECT_EQ(TextOf(base, *next), MakeMail(2));
    }
    EXPECT_TRUE(TakeNotices().empty());
}

}
}
