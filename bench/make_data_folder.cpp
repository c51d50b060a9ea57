// make_data_folder --password-file FILE FOLDER
//
// Creates a data folder that the program opens with the master password on the first line of FILE. It has one
// POP3 account, "Ann", whose Inbox holds the message files named on standard input, one per line. Each counts
// as received when its file was written.
//
//     find mail -name '*.eml' | make_data_folder --password-file pw /tmp/try/velora/MAIL
//     XDG_DATA_HOME=/tmp/try XDG_CONFIG_HOME=/tmp/try ./run /PASSWORD_FD:3 3< pw

#include <cstdio>
#include <fstream>
#include <iostream>

#include "support/MakeStore.h"

using namespace mailer;

namespace {

constexpr std::size_t kBatchSize = 500; // below the usual limit of open files

Status FillInbox(TMailFolder& inbox) {
    auto base = inbox.Handle()->OpenBase();
    std::vector<NewMessage> batch;
    const auto flush = [&]() -> Status {
        const auto added = base->AddMessages(batch);
        batch.clear();
        return added ? Status() : added.error();
    };
    for (std::string name; std::getline(std::cin, name);) {
        if (name.empty()) continue;
        auto file = platform::File::Open(name, platform::OpenMode::Read);
        if (!file) return file.error();
        const auto written = std::chrono::file_clock::to_sys(std::filesystem::last_write_time(name));
        batch.push_back(
            {.raw = std::move(*file), .received = std::chrono::floor<std::chrono::seconds>(written)});
        if (batch.size() == kBatchSize)
            if (Status stored = flush(); !stored) return stored;
    }
    return batch.empty() ? Status() : flush();
}

Status MakeDataFolder(const char* passwordFile, const std::filesystem::path& folder) {
    std::ifstream input(passwordFile);
    std::string password;
    if (!std::getline(input, password) || password.empty())
        return Error(std::string("no password in ") + passwordFile);
    return MakeStore(folder, password, [](MailStore& store) -> Status {
        const auto account = store.AddAccount("Ann");
        if (!account) return account.error();
        (*account)->Set(AccountProperty::FromName, "Ann");
        (*account)->Set(AccountProperty::FromAddress, "ann@example.org");
        const Status done = (*account)->SaveSettings();
        return done ? FillInbox(*store.Folders(**account).Inbox()) : done;
    });
}

}

int main(int argc, char** argv) {
    if (argc != 4 || std::string_view(argv[1]) != "--password-file") {
        std::fputs("usage: make_data_folder --password-file FILE FOLDER < names of message files\n", stderr);
        return 2;
    }
    const Status done = MakeDataFolder(argv[2], std::filesystem::absolute(argv[3]));
    if (!done) std::fprintf(stderr, "make_data_folder: %s\n", done.error().text.c_str());
    return done ? 0 : 1;
}
