// search_mail --password-file FILE FOLDER LINE...
//
// Searches the Inbox of a data folder from make_data_folder, as the Message Finder does. Each LINE is one
// condition, such as "00:word" for the text or "10:ann" for the sender, or "on:2020-03-14" for the day of
// receipt; all must hold. Prints the subjects of the hits, and on standard error the milliseconds until the
// first and the last. check_search.py drives it.

#include <cstdio>
#include <fstream>
#include <iostream>
#include <thread>

#include "crypto/EncipheredFile.h"
#include "store/folders/MailStore.h"
#include "tools/MessageSearch.h"

using namespace mailer;

int main(int argc, char** argv) {
    if (argc < 5) return std::cerr << "Usage: search_mail --password-file FILE FOLDER LINE...\n", 2;
    std::string password;
    std::ifstream input(argv[2]);
    std::getline(input, password);
    const auto key = crypto::PasswordToken(argv[3]).Open(password);
    if (!key) return std::cerr << key.error().text << "\n", 1;

    const auto start = std::chrono::steady_clock::now();
    const auto elapsed = [&] {
        return (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(1);
    };
    crypto::EncipheredFiles files(*key);
    const crypto::SecretBox secrets(**key);
    platform::RequestQueue mainQueue;
    MailStore store(StoreContext{argv[3], files, secrets, platform::SystemClock(), mainQueue});
    if (!store.Load() || store.Accounts().All().empty()) return 1;
    const Ref<FolderHandle> inbox = store.Folders(*store.Accounts().All().front()).Inbox()->Handle();
    const filters::SourceContext context;
    tools::TFindMsgParams params{.searchText = "&"};
    for (int i = 4; i < argc; ++i) {
        if (int year, month, day; std::sscanf(argv[i], "on:%d-%d-%d", &year, &month, &day) == 3) {
            params.testsAfter = params.testsBefore = true;
            params.after = std::chrono::year(year) / month / day;
            params.before = params.after + std::chrono::days(1);
        } else {
            params.searchText += std::string("\r\n") + argv[i];
        }
    }
    {
        msglist::TMLHolders holders(store);
        const auto results = std::make_shared<tools::TMsgFinderHolder>(holders);
        long first = -1;
        results->Start(params, {inbox}, context);
        while (results->GetState().isRunning) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            mainQueue.Drain();
            if (first < 0 && !results->GetEntries().empty()) first = elapsed();
        }
        std::cerr << first << " " << elapsed() << "\n";
        auto base = inbox->OpenBase();
        for (const auto& entry : results->GetEntries())
            if (const auto message = base->GetMessage(msglist::NumberOf(entry->Key())))
                std::cout << (*message)->Subject() << "\n";
    }
    store.Close();
}
