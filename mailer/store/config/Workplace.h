#pragma once

#include <filesystem>
#include <vector>

#include "message/charsets/UserCharsets.h"
#include "store/config/Settings.h"

namespace mailer {

// The settings together with the files that store them: "global.ini", which anybody may read, and those for
// OpenPGP and S/MIME in the data folder.
//
//     Workplace workplace(plainFiles, DefaultGlobalIni());
//     workplace.LoadStartup();               // the language and the data folder, before the master password
//     workplace.PrepareDataFolder();
//     workplace.Load(files, screen);         // everything else
//     workplace.Store(files, screen);        // at the end, and after a dialog
class Workplace {
public:
    // The data folder is `usualFolder` unless the user chose another one.
    Workplace(StoredFiles& plainFiles, std::filesystem::path globalIni,
              std::filesystem::path usualFolder = DefaultDataFolder());

    Settings& GetSettings() { return settings_; }
    const Settings& GetSettings() const { return settings_; }

    // A missing file is no error: it is the first start. After an error everything has its default, and
    // nothing is written over the file.
    Status LoadStartup();
    Status Load(StoredFiles& files, const Screen& screen);
    Status Store(StoredFiles& files, const Screen& screen);

    // The folder that the user chose, otherwise the usual one.
    std::filesystem::path GetDataFolder() const;
    // Makes the data folder when it is missing, and sees whether it takes files.
    Status PrepareDataFolder() const;

    // The serial number of the token that opens the data folder at the start; may be empty.
    const std::string& GetInitialToken() const { return initialToken_; }
    void SetInitialToken(const std::string& serial) { initialToken_ = serial; }

    // For SetUserCharsets.
    std::vector<UserCharset> LoadUserCharsets() const;
    Status StoreUserCharsets(const std::vector<UserCharset>& charsets);

    // For backups: all settings but the place of the data folder, in one file. The places of windows stay as
    // they are if the file has none that fit the screen.
    Status LoadFrom(StoredFiles& files, const std::filesystem::path& file, const Screen& screen);
    Status StoreTo(StoredFiles& files, const std::filesystem::path& file, const Screen& screen) const;

private:
    StoredFiles& plainFiles_;
    const std::filesystem::path globalIni_, usualFolder_;
    Settings settings_;
    std::string initialToken_;
};

}
