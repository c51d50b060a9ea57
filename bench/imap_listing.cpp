// imap_listing [COUNT]: compares the first listing of a large Dovecot mailbox with the time that the server
// needs to send the summaries, and then opens the unchanged folder again.

#include <cstdio>
#include <fstream>

#include "core/Ascii.h"
#include "core/platform/Process.h"
#include "support/TestData.h"
#include "support/net/ImapServer.h"

using namespace mailer;
using net::testing::ImapServer;

namespace {

// The answer is read in blocks and never parsed.
constexpr const char* kServerTime = R"(
import time
ok(imap.select("INBOX"))
start = time.time()
imap.send(b"x UID FETCH 1:* (UID RFC822.SIZE INTERNALDATE FLAGS ENVELOPE BODYSTRUCTURE)\r\n")
last = b""
while b"\r\nx OK" not in last:
    last = last[-10:] + imap.sock.recv(1 << 20)
print(time.time() - start)
)";

}

int main(int argc, char** argv) {
    // Without COUNT there are 100,000 messages, and text that is not a number gives 0.
    const int count = argc > 1 ? ParseInteger<int>(argv[1]).value_or(0) : 100'000;
    const ImapServer server("dovecot");
    // Writing straight into the Maildir avoids delivering the messages one by one. The growing
    // number keeps the file names unique, and ":2,S" marks the messages as seen.
    for (int i = 0; i < count; ++i)
        std::ofstream(server.Maildir() / "cur" / (std::to_string(1'700'000'000 + i) + ".bench:2,S"))
            << "From: Sender " << i % 500 << " <sender" << i % 500
            << "@mail.test>\r\nTo: Ann <ann@mail.test>\r\n"
            << "Date: Mon, 4 May 2026 10:11:12 +0000\r\nSubject: The quarterly report, part " << i
            << "\r\nMessage-ID: <" << i << "@mail.test>\r\n\r\nHello\r\n";
    // The files belong to the user who runs this, so they are handed over after the last one is
    // written and before the server is asked for them.
    net::testing::GiveToServerAccount(server.Maildir());
    // The order counts: the first fetch makes Dovecot fill its cache, from which the second is
    // answered.
    const double cold = std::stod(server.Python(kServerTime)), cached = std::stod(server.Python(kServerTime));
    std::printf("The server sends the summaries in %.3f s, and from its cache in %.3f s.\n", cold, cached);

    // Both runs below share this folder, so the second finds the key and the local copy that the
    // first one left.
    const TestFolder folder;
    std::ofstream(folder / "key") << std::string(32, 'k');
    std::ofstream(folder / "password") << ImapServer::kPassword;
    for (const char* title : {"First listing", "Again, in a new process"}) {
        // The program is looked for beside this one, so both must be built into the same folder.
        const auto run = platform::RunProcess(
            std::filesystem::canonical("/proc/self/exe").replace_filename("imap_session"),
            {"--key-file", folder / "key", "--data", folder / "MAIL", "--port", std::to_string(server.Port()),
             "--security", "plain", "--user", ImapServer::kUser, "--password-file", folder / "password",
             "sync", "INBOX"});
        if (!run) return 1;
        std::printf("%s: %s%s", title, run->output.c_str(), run->errors.c_str());
        // Checked after the output is printed, so that errors are seen, and before the parsing,
        // which needs the line of a successful run.
        if (run->exitCode != 0) return 1;
        // Skips the four characters of " in " and reads up to the next space: "100000 messages in
        // 12.345 s" gives 12.345.
        const double seconds = std::stod(run->output.substr(run->output.find(" in ") + 4));
        std::printf("    %.2f times the server's time, %.2f times that from its cache\n", seconds / cold,
                    seconds / cached);
    }
}
