#pragma once

#include <functional>

#include "crypto/EncipheredFile.h"
#include "store/folders/MailStore.h"

namespace mailer {

// Makes a data folder with this master password. `fill` puts accounts and mail into its store.
inline Status MakeStore(const std::filesystem::path& folder, std::string_view password,
                        const std::function<Status(MailStore&)>& fill) {
    if (Status made = platform::MakeFolders(folder); !made) return made;
    const auto key = crypto::PasswordToken(folder).Create(password);
    if (!key) return key.error();
    crypto::EncipheredFiles files(*key);
    const crypto::SecretBox secrets(**key);
    platform::RequestQueue mainQueue;
    MailStore store(StoreContext{folder, files, secrets, platform::SystemClock(), mainQueue});
    Status done = store.Load();
    if (done) done = fill(store);
    mainQueue.Drain(); // updates the counts of folders
    store.Close();
    return done;
}

}
