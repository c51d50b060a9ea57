// The changes that people make to many messages at once, between two folders of an enciphered store:
//   mail_actions [MESSAGES]
// Prints seconds, and how the time compares with one plain copy of the same bytes that is synced once.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <numeric>

#include "store/actions/MailActions.h"
#include "support/TestContext.h"

using namespace mailer;

namespace {

double Seconds(auto work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Stores the messages in batches, so that a single action never carries more than 10,000: a count
// of 25,000 makes batches of 10,000, 10,000 and 5,000. The numbers that the store gave them are
// returned in the order of the batches.
std::vector<MessageNumber> Fill(MailActions& actions, TMailFolder& folder, int count) {
    std::vector<MessageNumber> numbers;
    for (int begun = 0; begun < count; begun += 10'000) {
        const auto store = std::make_shared<StoreAction>(folder.Handle());
        for (int i = begun; i < std::min(count, begun + 10'000); ++i)
            store->messages.push_back(NewMessage::FromBytes(
                "From: Ann <ann@example.org>\r\nTo: bob@example.org\r\nSubject: Message " +
                std::to_string(i) + "\r\nDate: Mon, 4 May 2026 10:00:00 +0200\r\n\r\n" +
                std::string(2000, 'x') + "\r\n"));
        // The result may be read only once the action has ended, hence the wait.
        actions.Run(store)->Wait();
        numbers.insert(numbers.end(), store->Result().copies.begin(), store->Result().copies.end());
    }
    return numbers;
}

}

int main(int argc, char** argv) {
    const int count = argc > 1 ? std::atoi(argv[1]) : 10'000;
    TestContext test;
    MailStore store(test.context);
    if (!store.Load() || !store.AddAccount("Ann")) return 1;
    TTagManager tags(test.files, test.folder.Path());
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    // These folders come with the account added above. Without the C++ escapes the first path
    // reads \\Ann\Inbox.
    TMailFolder &inbox = *store.FindFolder("\\\\Ann\\Inbox"), &trash = *store.FindFolder("\\\\Ann\\Trash");

    auto numbers = Fill(actions, inbox, count);
    PlainFiles plain;
    // Roughly the size of the messages: 2,000 bytes of body and somewhat over 100 of headers each.
    // The cast comes before the multiplication, so a large count does not overflow an int.
    const std::string bytes(static_cast<std::size_t>(count) * 2200, 'x');
    const double copy = Seconds([&] {
        if (!plain.Replace(test.folder / "plain", bytes)) std::abort();
    });
    // Times the run together with the wait for its end. The creation of the action happens in the
    // caller's argument and is not counted.
    const auto measure = [&](const char* what, const MailActions::Action& action) {
        const double seconds = Seconds([&] { actions.Run(action)->Wait(); });
        std::printf("%-8s %6zu messages: %.2f s, %.1f plain copies%s\n", what, action->Result().done.size(),
                    seconds, seconds / copy, action->Result().AllDone() ? "" : " (NOT ALL DONE)");
    };
    MessageValues read;
    read.setFlags = MessageFlag::Read;
    measure("flag", actions.SetValues(inbox, numbers, read));
    // Copying leaves the originals in the inbox, so the same numbers can serve for the move that
    // follows.
    measure("copy", actions.CreateMsgCopyAction(inbox, trash, numbers, {}));
    CopyOptions move;
    move.move = true;
    // Kept in a variable because the messages have new numbers in the trash, and the deletion
    // needs them from this result. The earlier copies stay there.
    const auto moving = actions.CreateMsgCopyAction(inbox, trash, numbers, move);
    measure("move", moving);
    measure("delete", *actions.CreateMsgDeleteAction(trash, moving->Result().copies));

    // A large folder is marked read while mail arrives in it.
    numbers = Fill(actions, inbox, count * 10);
    // Atomic because this thread sets it while the other one reads it.
    std::atomic<bool> ended = false;
    // A plain int is enough: the mail thread alone changes it, and it is read here after Join.
    int arrived = 0;
    // Opens the folder's base again for each message, so the additions compete with the flagging
    // as separate deliveries would. A failed addition ends the whole program.
    platform::Thread mail("mail", [&](std::stop_token) {
        for (; !ended; ++arrived)
            if (!inbox.Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: new\r\n\r\n")))
                std::abort();
    });
    measure("flag", actions.SetValues(inbox, numbers, read));
    // Must be set before Join, or the mail thread would never leave its loop.
    ended = true;
    mail.Join();
    std::printf("         meanwhile %d arrived\n", arrived);
}
