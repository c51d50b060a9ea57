// A phone and this program use the same mailbox at random. VELORA_PHONE_ROUNDS=1000 takes a long walk.

#include <random>

#include "ImapFixture.h"

namespace mailer::imap {
namespace {

// After each step, every message must be where the user has put it, and have the flags that the user has
// given it.
class RandomPhone : public Provider {
protected:
    struct Message {
        std::size_t box = 0;
        bool isRead = false, isReplied = false;
    };

    void SetUp() override {
        Provider::SetUp();
        ASSERT_TRUE(engine->Run(MakeListFoldersTask("")));
        const std::string work = GetParam() == std::string("small") ? "INBOX.Work" : "Work";
        // The order matters: Message::box is an index into this list, new mail lands in box 0 and
        // kTrash is 2. The server's script is asked for the name of the Trash, and end='' keeps a
        // line break out of it.
        for (const std::string& name : {std::string("INBOX"), work, Other("print(profile.trash, end='')")})
            boxes.push_back(name);
    }

    TMailFolder& Folder(std::size_t box) { return *FindImapFolder(engine->Tree(), boxes[box]); }
    std::size_t Random(std::size_t count) { return random() % count; }
    static std::string Quoted(const std::string& text) { return "'" + text + "'"; }

    // Returns the messages of a mailbox in the form of OnServer.
    std::string Expected(std::size_t box) const {
        // The map yields the subjects in order, and A is put before S. An answered and read m101
        // becomes "m101:AS", an untouched m102 becomes "m102:".
        std::vector<std::string> rows;
        for (const auto& [subject, message] : messages)
            if (message.box == box)
                rows.push_back(subject + ":" + (message.isReplied ? "A" : "") + (message.isRead ? "S" : ""));
        return Join(rows, " ");
    }
    // Leaves out what is marked as deleted, as a server without MOVE keeps it.
    static std::string Present(const std::string& rows) {
        // The search for D starts at the colon, so a D in the subject does not count. Of "m100:S
        // m101:DS" only "m100:S" is left.
        std::vector<std::string> present;
        for (const std::string_view row : Split(rows, ' '))
            if (!row.empty() && row.find('D', row.find(':')) == row.npos) present.emplace_back(row);
        return Join(present, " ");
    }
    ::testing::AssertionResult IsAsExpected() {
        for (std::size_t box = 0; box < boxes.size(); ++box) {
            const std::string expected = Expected(box);
            // Both sides are read again at each try, since a change by the phone may take a while
            // to arrive. The server is not asked until the local copy matches.
            const auto isSame = [&] {
                return Present(Synced(Folder(box))) == expected && Present(OnServer(boxes[box])) == expected;
            };
            if (!WaitUntil(isSame, 10s))
                return ::testing::AssertionFailure()
                       << boxes[box] << "\nexpected " << expected << "\nserver   " << OnServer(boxes[box])
                       << "\nhere     " << Local(Folder(box));
        }
        return ::testing::AssertionSuccess();
    }

    // Does one thing on the phone or here, and returns what.
    std::string Step(bool isOffline) {
        // Entries are never erased, so the size gives a new subject each time: m100 for the first
        // message, m101 for the second.
        const std::string added = "m" + std::to_string(100 + messages.size());
        // While the program is offline, the phone leaves its messages alone.
        const std::size_t kind = messages.empty() ? 0 : isOffline ? 4 + Random(3) : Random(8);
        // Kinds 0 to 7 are drawn online and 4 to 6 offline. Kind 0 is also forced while there is
        // no message to choose from; round 0 is online, so this is over before the first offline
        // step.
        if (kind == 0) {
            messages[added] = {};
            Other("add('INBOX', '" + added + "')");
            return "new " + added;
        }
        auto& [subject, message] =
            *std::next(messages.begin(), static_cast<std::ptrdiff_t>(Random(messages.size())));
        // Built with the old box, as case 3 changes message.box before the text is sent.
        const std::string phone = Quoted(boxes[message.box]) + ", " + Quoted(subject);
        // Never gives the present box: with three boxes and box 2, Random(2) yields 0 or 1, hence
        // (2 + 1 + 0) % 3 = 0 or (2 + 1 + 1) % 3 = 1.
        const std::size_t target = (message.box + 1 + Random(boxes.size() - 1)) % boxes.size();
        TMailFolder& folder = Folder(message.box);
        // What was deleted offline is not in the Trash yet.
        if (isOffline && Find(folder, subject).empty()) return "nothing";
        switch (kind) {
            case 1:
                message.isRead = true;
                Other("mark(" + phone + ", '\\\\Seen')");
                return "phone reads " + subject;
            case 2:
                message.isRead = false;
                Other("unmark(" + phone + ", '\\\\Seen')");
                return "phone marks as unread " + subject;
            case 3:
                message.box = target;
                Other("move(" + phone + ", " + Quoted(boxes[target]) + ")");
                return "phone moves " + subject + " to " + boxes[target];
            case 4:
                message.isRead = true;
                EXPECT_TRUE(Set(folder, subject, {.setFlags = MessageFlag::Read}).AllDone());
                return "read " + subject;
            case 5:
                message.isReplied = true;
                EXPECT_TRUE(Set(folder, subject, {.setFlags = MessageFlag::Replied}).AllDone());
                return "reply to " + subject;
            case 6: {
                // The model has no state for a message that is gone for good, so one in the Trash
                // is not deleted again.
                if (message.box == kTrash) return "nothing";
                const auto action = engine->actions.CreateMsgDeleteAction(folder, Find(folder, subject),
                                                                          MailActions::DeleteHow::ToTrash);
                EXPECT_TRUE(engine->Run(*action).AllDone());
                message.box = kTrash;
                // A deletion here is expected to mark the message as read too, unlike a move by
                // the default case.
                message.isRead = true;
                return "delete " + subject;
            }
            default:
                EXPECT_TRUE(Move(folder, Folder(target), subject).AllDone());
                message.box = target;
                return "move " + subject + " to " + boxes[target];
        }
    }

    static constexpr std::size_t kTrash = 2;
    std::vector<std::string> boxes;
    std::map<std::string, Message> messages; // By subject.
    // The fixed seed makes each profile take the same walk every time, and a longer walk begins
    // with the same steps.
    std::minstd_rand random{7};
};

INSTANTIATE_TEST_SUITE_P(Profiles, RandomPhone, ::testing::ValuesIn(ProviderServer::kProfiles),
                         [](const auto& test) { return std::string(test.param); });

TEST_P(RandomPhone, OnlyTheUserChangesMessages) {
    const char* const wanted = std::getenv("VELORA_PHONE_ROUNDS");
    const int rounds = wanted ? std::atoi(wanted) : 12;
    for (int round = 0; round < rounds; ++round) {
        // Some rounds are spent without a connection, and some end with a restart.
        const bool isOffline = round % 4 == 3;
        std::string steps;
        if (isOffline) Other("leave()");
        for (int step = 0; step < 3; ++step) {
            steps += Step(isOffline) + "\n";
            if (!isOffline) {
                ASSERT_TRUE(IsAsExpected()) << steps;
            }
        }
        // With 12 rounds, those numbered 5 and 11 include a restart. Round 11 is offline as well,
        // so what was done without a connection has to outlive the program before the server is
        // back.
        if (round % 6 == 5) Start();
        if (isOffline) Other("come_back()");
        ASSERT_TRUE(IsAsExpected()) << steps;
    }
}

}
}
