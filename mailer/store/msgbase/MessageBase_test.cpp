#include "store/msgbase/MessageBase.h"

#include <gtest/gtest.h>

#include <map>
#include <set>
#include <thread>

#include "core/Log.h"
#include "core/TestData.h"
#include "store/msgbase/CrashFiles.h"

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

class MessageBaseTest : public testing::Test {
protected:
    MessageBaseTest() { SetLogFile(folder / "log"); }
    ~MessageBaseTest() override { TakeNotices(); }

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
        ASSERT_TRUE(report->Whole());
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

TEST_F(MessageBaseTest, SurvivesWritesCutAtEverySector) {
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

TEST_F(MessageBaseTest, SurvivesPowerCuts) {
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

}
}
