#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <csignal>
#include <future>

#include "app/startup/CrashReport.h"
#include "app/startup/LifeCycle.h"
#include "app/startup/SessionBus.h"
#include "app/startup/SingleInstance.h"
#include "core/Ascii.h"
#include "core/Log.h"
#include "core/StoredFiles.h"
#include "core/platform/FileDescriptor.h"
#include "core/startup/LocalSocket.h"
#include "core/startup/StartOptions.h"
#include "support/TestData.h"

namespace mailer {
namespace {

using namespace std::chrono_literals;

TEST(LifeCycle, StopsBackwardsWhatHadStarted) {
    std::string order;
    LifeCycle life;
    const auto step = [&](char name, bool works) {
        life.Add({std::string(1, name),
                  [&order, name, works]() -> Status {
                      order += name;
                      if (!works) return Error("no");
                      return {};
                  },
                  [&order, name] { order += ToUpperAscii(std::string(1, name)); }});
    };
    step('a', true);
    step('b', true);
    step('c', false);
    step('d', true);
    EXPECT_FALSE(life.Start());
    EXPECT_EQ(order, "abcBA");
    life.Stop();
    EXPECT_EQ(order, "abcBA");
}

TEST(SessionBus, IsFrozenIfItAcceptsButNeverAnswers) {
    const TestFolder folder;
    const std::string address = "unix:path=" + (folder / "bus").string() + ",guid=1";
    EXPECT_FALSE(IsBusFrozen(address, 10s));
    sockaddr_un place;
    ASSERT_TRUE(MakeAddress(folder / "bus", place));
    const platform::FileDescriptor server(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(::bind(server.Get(), reinterpret_cast<const sockaddr*>(&place), sizeof place), 0);
    ASSERT_EQ(::listen(server.Get(), 5), 0);
    EXPECT_TRUE(IsBusFrozen(address, 10ms));
    const platform::FileDescriptor first(::accept(server.Get(), nullptr, nullptr));
    const auto answer = std::async(std::launch::async, [&] {
        const platform::FileDescriptor second(::accept(server.Get(), nullptr, nullptr));
        return ::send(second.Get(), "REJECTED\r\n", 10, MSG_NOSIGNAL);
    });
    EXPECT_FALSE(IsBusFrozen(address, 10s));

    // A busy server has a full queue, and accepts the connection after the earlier ones.
    std::vector<platform::FileDescriptor> queue;
    for (bool isAccepted = true; isAccepted;) {
        queue.emplace_back(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        isAccepted =
            ::connect(queue.back().Get(), reinterpret_cast<const sockaddr*>(&place), sizeof place) == 0;
    }
    EXPECT_TRUE(IsBusFrozen(address, 10ms));
    auto isFrozen = std::async(std::launch::async, [&] { return IsBusFrozen(address, 10s); });
    std::vector<platform::FileDescriptor> accepted;
    for (std::size_t i = 0; i < queue.size(); ++i) { // The last one is the tested connection.
        accepted.emplace_back(::accept(server.Get(), nullptr, nullptr));
        EXPECT_EQ(::send(accepted.back().Get(), "REJECTED\r\n", 10, MSG_NOSIGNAL), 10);
    }
    EXPECT_FALSE(isFrozen.get());
}

TEST(CrashReport, NamesTheSignalAndTheModules) {
    const TestFolder folder;
    {
        const CrashReport unused(folder.Path());
    }
    EXPECT_EXIT(
        {
            const CrashReport report(folder.Path());
            std::raise(SIGSEGV); // The sanitizers would stop a wrong write themselves.
        },
        testing::KilledBySignal(SIGSEGV), "");
    TakeNotices();
    {
        const CrashReport next(folder.Path());
    }
    const auto notices = TakeNotices();
    ASSERT_EQ(notices.size(), 1u);
    EXPECT_NE(notices[0].find(folder / "crash.txt"), std::string::npos);
    const std::string text = *PlainFiles().Read(folder / "crash.txt");
    for (const char* part : {"SIGSEGV\n", "_test\n", "libc.so"})
        EXPECT_NE(text.find(part), std::string::npos) << part << " in " << text;
    {
        const CrashReport afterwards(folder.Path());
    }
    EXPECT_TRUE(TakeNotices().empty());
}

TEST(StartOptions, ReadsSwitchesInAnyCase) {
    const StartOptions options =
        ReadStartOptions({"/reg:work", "/NOLOGO", "/LNG=ab", "-lng=123", "/Delay:", "/checkall"});
    EXPECT_EQ(options.instanceSuffix, "work");
    EXPECT_EQ(options.language, 12);
    EXPECT_EQ(options.delay, 1000ms);
    EXPECT_TRUE(options.minimised && options.exitWhenIdle && options.noLogo);
    EXPECT_EQ(options.lines.size(), 5u);
    EXPECT_EQ(ReadStartOptions({"/NOLOGO", "/password_fd:3"}).lines, std::vector<std::string>{"/ACTIVATE"});
    EXPECT_EQ(LanguageNumber("de_AT.UTF-8"), 8);
    EXPECT_EQ(LanguageNumber("en_GB"), 0);
    EXPECT_EQ(LanguageNumber("C"), 41);
}

TEST(SingleInstance, TheSecondHandsOverAndALaterOneIsFirst) {
    const TestFolder folder;
    const std::vector<std::string> lines{"mailto:ann@example.org?body=" + std::string(500'000, 'x'),
                                         "/OPEN:a b"};
    {
        SingleInstance first(folder.Path());
        ASSERT_EQ(*first.Enter({}), SingleInstance::Outcome::First);
        std::promise<std::vector<std::string>> received;
        ASSERT_TRUE(
            first.Listen([&](std::vector<std::string> got, auto) { received.set_value(std::move(got)); }));
        ::setenv("XDG_RUNTIME_DIR", "/elsewhere", 1);
        SingleInstance second(folder.Path());
        ::unsetenv("XDG_RUNTIME_DIR");
        EXPECT_EQ(*second.Enter(lines), SingleInstance::Outcome::HandedOver);
        EXPECT_EQ(received.get_future().get(), lines);

        // While the first one ends it answers no more but still holds the folder.
        first.Close();
        SingleInstance third(folder.Path());
        EXPECT_EQ(third.Enter(lines, 0ms).error().kind, ErrorKind::Busy);
    }
    SingleInstance last(folder.Path());
    EXPECT_EQ(*last.Enter(lines), SingleInstance::Outcome::First);
}

TEST(SingleInstance, IsReachedAlthoughItsDiskWasRemoved) {
    const TestFolder folder;
    ::setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    SingleInstance first(folder / "MAIL"), second(folder / "MAIL");
    ::unsetenv("XDG_RUNTIME_DIR");
    ASSERT_EQ(*first.Enter({}), SingleInstance::Outcome::First);
    std::promise<std::vector<std::string>> received;
    ASSERT_TRUE(
        first.Listen([&](std::vector<std::string> got, auto) { received.set_value(std::move(got)); }));
    std::filesystem::remove(folder / "MAIL/instance.lock");
    ASSERT_EQ(*second.Enter({"/OPEN:a"}), SingleInstance::Outcome::HandedOver);
    EXPECT_EQ(received.get_future().get(), std::vector<std::string>{"/OPEN:a"});
}

TEST(SingleInstance, DropsTheLinesOfAnInstanceThatHasGivenUp) {
    const TestFolder folder;
    ::setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    SingleInstance first(folder / "MAIL"), second(folder / "MAIL"), third(folder / "MAIL");
    const std::filesystem::path socketFile = SocketFileOf(folder / "MAIL");
    ::unsetenv("XDG_RUNTIME_DIR");
    ASSERT_EQ(*first.Enter({}), SingleInstance::Outcome::First);
    std::vector<std::string> received;
    std::promise<void> isBusy, mayGoOn;
    ASSERT_TRUE(first.Listen([&](std::vector<std::string> got, auto) {
        received.push_back(got.at(0));
        if (received.size() > 1) return;
        isBusy.set_value();
        mayGoOn.get_future().wait();
    }));
    auto done = std::async(std::launch::async, [&] { return *second.Enter({"/OPEN1"}); });
    isBusy.get_future().wait();
    {
        sockaddr_un address;
        ASSERT_TRUE(MakeAddress(socketFile, address));
        const platform::FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        ASSERT_EQ(::connect(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        ASSERT_TRUE(SendAll(socket.Get(), {"\x0a\0\0\0\x06\0\0\0/OPEN2", 14}));
    }
    mayGoOn.set_value();
    EXPECT_EQ(done.get(), SingleInstance::Outcome::HandedOver);
    EXPECT_EQ(*third.Enter({"/OPEN3"}), SingleInstance::Outcome::HandedOver);
    EXPECT_EQ(received, (std::vector<std::string>{"/OPEN1", "/OPEN3"}));
}

// A script may write the next person's file under the same name.
TEST(SingleInstance, EndsOnlyWhenTheFilesHaveBeenTaken) {
    const TestFolder folder;
    ::setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    SingleInstance first(folder / "MAIL"), second(folder / "MAIL");
    ::unsetenv("XDG_RUNTIME_DIR");
    ASSERT_EQ(*first.Enter({}), SingleInstance::Outcome::First);
    std::promise<std::shared_ptr<Caller>> received;
    ASSERT_TRUE(first.Listen([&](auto, std::shared_ptr<Caller> caller) { received.set_value(caller); }));
    auto done = std::async(std::launch::async, [&] { return *second.Enter({"/MAILATTACH=invoice.pdf"}); });
    std::shared_ptr<Caller> caller = received.get_future().get();
    EXPECT_TRUE(caller->Begin());
    EXPECT_EQ(done.wait_for(100ms), std::future_status::timeout);
    caller.reset();
    EXPECT_EQ(done.get(), SingleInstance::Outcome::HandedOver);

    received = {}; // The program ends while it asks for the master password.
    done = std::async(std::launch::async, [&] { return *second.Enter({"/IMPORTIN=letter.eml"}); });
    received.get_future().get().reset();
    EXPECT_EQ(done.get(), SingleInstance::Outcome::Failed);
}

// A script may delete the files if the running program has imported them.
TEST(SingleInstance, KnowsWhetherTheLinesWereCarriedOut) {
    using Outcome = SingleInstance::Outcome;
    const std::pair<std::string_view, Outcome> cases[] = {{"+r.", Outcome::HandedOver},
                                                          {"+r-", Outcome::Failed},
                                                          {"+r", Outcome::Failed},     // It was killed.
                                                          {"+", Outcome::HandedOver}}; // an earlier version
    const TestFolder folder;
    ::setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    SingleInstance first(folder / "MAIL"), second(folder / "MAIL");
    sockaddr_un address;
    ASSERT_TRUE(MakeAddress(SocketFileOf(folder / "MAIL"), address));
    ::unsetenv("XDG_RUNTIME_DIR");
    ASSERT_EQ(*first.Enter({}), Outcome::First);
    const platform::FileDescriptor listener(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(::bind(listener.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(::listen(listener.Get(), 1), 0);
    for (const auto& [answer, outcome] : cases) {
        auto done = std::async(std::launch::async, [&] { return *second.Enter({"/IMPORTIN=letter.eml"}); });
        {
            const platform::FileDescriptor socket(::accept(listener.Get(), nullptr, nullptr));
            char lines[100];
            EXPECT_GT(::recv(socket.Get(), lines, sizeof lines, 0), 0);
            EXPECT_TRUE(SendAll(socket.Get(), answer));
        }
        EXPECT_EQ(done.get(), outcome) << answer;
    }
}

TEST(SingleInstance, RemembersTheComputerThatUsesTheFolder) {
    const TestFolder folder;
    const auto write = [&](const char* text) { std::ofstream(folder / "instance.lock") << text; };
    const auto read = [&] { return *PlainFiles().Read(folder / "instance.lock"); };
    std::string whileOpen;
    {
        SingleInstance first(folder.Path());
        ASSERT_TRUE(first.Enter({}));
        ASSERT_TRUE(first.Listen({}));
        EXPECT_EQ(first.OtherComputer(), "");
        whileOpen = read();
    }
    EXPECT_LT(read().size(), whileOpen.size());
    std::string renamed = whileOpen;
    renamed.insert(renamed.find('\n') + 1, "old-");
    const bool hasId = std::ifstream("/etc/machine-id").peek() != EOF;
    for (const std::string& text : {whileOpen, hasId ? renamed : whileOpen}) {
        write(text.c_str()); // It was killed here.
        SingleInstance next(folder.Path());
        ASSERT_TRUE(next.Enter({}));
        EXPECT_EQ(next.OtherComputer(), "");
    }
    const std::string otherComputer = "/run/socket\nlaptop 12\n";
    write(otherComputer.c_str());
    for (const bool agrees : {false, true}) {
        SingleInstance here(folder.Path());
        ASSERT_TRUE(here.Enter({}));
        ASSERT_TRUE(here.Listen({}));
        EXPECT_EQ(here.OtherComputer(), "laptop");
        EXPECT_EQ(read(), otherComputer);
        if (agrees) here.TakeOver();
    }
    EXPECT_EQ(read().find("laptop"), std::string::npos);
}

TEST(SingleInstance, IsReachedAlthoughTheUsualFolderBelongsToSomebodyElse) {
    const TestFolder folder;
    std::ofstream(folder / "velora") << "not a private folder";
    ::setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    SingleInstance first(folder.Path()), second(folder.Path());
    ::unsetenv("XDG_RUNTIME_DIR");
    ASSERT_EQ(*first.Enter({}), SingleInstance::Outcome::First);
    std::promise<std::vector<std::string>> received;
    ASSERT_TRUE(
        first.Listen([&](std::vector<std::string> got, auto) { received.set_value(std::move(got)); }));
    EXPECT_EQ(*second.Enter({"/OPEN:a"}), SingleInstance::Outcome::HandedOver);
    EXPECT_EQ(received.get_future().get(), std::vector<std::string>{"/OPEN:a"});
}

}
}
