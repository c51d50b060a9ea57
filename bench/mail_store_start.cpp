// Loads a mail store of 20 accounts with 500 folders each, and compares that with reading the same files.

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "crypto/EncipheredFile.h"
#include "store/folders/MailStore.h"

using namespace mailer;

int main() {
    const auto folder = platform::PrivateFolder::Make("bench");
    if (!folder) return 1;
    const auto key = crypto::MasterKey::Random();
    crypto::EncipheredFiles files(key);
    const crypto::SecretBox secrets(*key);
    platform::RequestQueue mainQueue;
    const StoreContext context{folder->Path() / "MAIL", files, secrets, platform::SystemClock(), mainQueue};
    const auto seconds = [](auto work) {
        const auto start = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };

    // Makes 31 folders with 15 below each, 31 + 31 * 15 = 496 for an account and 9920 for all 20,
    // besides any that the store adds itself. Closing the store is part of the measured time.
    const double made = seconds([&] {
        MailStore store(context);
        if (!store.Load()) std::abort();
        for (int a = 0; a < 20; ++a) {
            const auto account = store.AddAccount("Account " + std::to_string(a));
            if (!account) std::abort();
            FolderTree& tree = store.Folders(**account);
            for (int top = 0; top < 31; ++top) {
                const auto parent = tree.Add(tree.Root(), "Project " + std::to_string(top));
                for (int below = 0; parent && below < 15; ++below)
                    if (!tree.Add(**parent, "Year " + std::to_string(2000 + below))) std::abort();
            }
        }
        store.Close();
    });

    std::size_t folders = 0, bytes = 0;
    // Starts above any real time, so the first round replaces it. The shortest of five rounds
    // counts, because disturbances only make a round longer.
    double loaded = 1e9, read = 1e9;
    for (int round = 0; round < 5; ++round) {
        // A new store in each round has to load from the files again.
        MailStore store(context);
        loaded = std::min(loaded, seconds([&] {
                              if (!store.Load()) std::abort();
                          }));
        // Set back in each round, or the totals would be those of five rounds.
        folders = bytes = 0;
        for (const auto& account : store.Accounts().All()) folders += store.Folders(*account).All().size();
        // Reads the settings and folder files of each account without building anything from them,
        // as the measure for loading.
        read = std::min(
            read, seconds([&] {
                for (const auto& account : store.Accounts().All())
                    for (const DataFile& file : {DataFiles::AccountSettings, DataFiles::AccountFolders})
                        bytes += files.Read(account->GetFile(file))->size();
            }));
        store.Close();
    }
    // Loading in 0.030 s against reading in 0.010 s prints 3.0 times. The KB are rounded down.
    std::printf("%zu folders made in %.1f s; loaded in %.3f s, %.1f times reading the %zu KB alone\n",
                folders, made, loaded, loaded / read, bytes / 1024);
}
