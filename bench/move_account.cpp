// move_account [MESSAGES]
//
// Moves an account to other folders while the process is killed or its disk is full, and checks after each
// attempt that there is exactly one account with every message. The full disk is a limit on the size of
// files.

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <thread>

#include "store/folders/MailStore.h"
#include "support/TestContext.h"

using namespace mailer;

namespace {

// The text follows from the index alone, so the check can build it again instead of keeping a
// copy. The letter changes from one message to the next, which reveals mixed-up bodies.
std::string MessageText(int index) {
    return "Subject: " + std::to_string(index) + "\r\n\r\n" + std::string(2000, char('a' + index % 26)) +
           "\r\n";
}

// Loads the data into a new store, as a program started after the crash would. It sets home before
// it compares the messages, so the caller learns the place even if a message is wrong. Messages
// must also be in their original order.
bool HasEverything(TestContext& test, int count, std::filesystem::path& home) {
    MailStore store(test.context);
    if (!store.Load() || store.Accounts().All().size() != 1) return false;
    const Ref<TUser> account = store.Accounts().All().front();
    home = account->GetHomeDir();
    FolderBase inbox = store.Folders(*account).Inbox()->Handle()->OpenBase();
    for (int i = 0; i < count; ++i) {
        const auto body = inbox->FindBody(inbox->NumberAt(i).ValueOr(0));
        if (!body || body->Bytes().ValueOr({}) != MessageText(i)) return false;
    }
    return true;
}

// Runs in the child. It leaves with _exit, so that the child neither runs the exit handlers nor
// writes the buffered output it inherited from the parent.
[[noreturn]] void Move(TestContext& test, const std::filesystem::path& target, bool isDiskFull) {
    // Exceeding the limit raises this signal, which would kill the process. When it is ignored,
    // the write fails with an error, as on a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    const rlimit limit{1 << 20, 1 << 20};
    MailStore store(test.context);
    if (!store.Load()) ::_exit(2);
    // Set after loading, so that only the move meets the limit. One MiB is far less than the
    // roughly 100 MB of text in 50,000 messages.
    if (isDiskFull) ::setrlimit(RLIMIT_FSIZE, &limit);
    ::_exit(store.MoveAccount(*store.Accounts().All().front(), target) ? 0 : 1);
}

}

int main(int argc, char** argv) {
    const int count = argc > 1 ? std::atoi(argv[1]) : 50'000;
    TestContext test;
    {
        MailStore store(test.context);
        if (!store.Load()) return 1;
        std::vector<NewMessage> messages;
        for (int i = 0; i < count; ++i) messages.push_back(NewMessage::FromBytes(MessageText(i)));
        if (!store.Folders(**store.AddAccount("Ann")).Inbox()->Handle()->OpenBase()->AddMessages(messages))
            return 1;
        // The store is closed and gone before the first fork, so each child opens the data itself.
        store.Close();
    }
    // Neither value is positive, so neither leads to a kill.
    constexpr int kDiskFull = -1, kUndisturbed = 0;
    std::filesystem::path home;
    int target = 0;
    for (const int killAfterMs : {kDiskFull, 10, 30, 60, 100, 150, 200, 300, 500, 800, kUndisturbed}) {
        const auto place = test.context.dataFolder / ("Place" + std::to_string(target));
        const auto started = std::chrono::steady_clock::now();
        const pid_t child = ::fork();
        if (child == 0) Move(test, place, killAfterMs == kDiskFull);
        if (killAfterMs > 0) {
            // The child may finish earlier. The signal then does nothing, and the process number
            // cannot be reused before waitpid.
            std::this_thread::sleep_for(std::chrono::milliseconds(killAfterMs));
            ::kill(child, SIGKILL);
        }
        int status = 0;
        ::waitpid(child, &status, 0);
        const std::chrono::duration<double> took = std::chrono::steady_clock::now() - started;
        const bool isIntact = HasEverything(test, count, home);
        std::printf("%-7s after %.2f s: %s, %s\n",
                    WIFSIGNALED(status)   ? "killed"
                    : WEXITSTATUS(status) ? "failed"
                                          : "ended",
                    took.count(), home == place ? "moved" : "stayed", isIntact ? "intact" : "DAMAGED");
        if (!isIntact) return 1;
        // Advances only after a move. An attempt that stayed is followed by one to the same
        // folder, with whatever the interrupted one left there.
        target += home == place;
    }
}
