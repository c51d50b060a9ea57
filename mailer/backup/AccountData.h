#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "backup/WorkFolder.h"
#include "core/Ascii.h"
#include "crypto/MasterKey.h"
#include "store/config/BackupSources.h"
#include "store/folders/MailStore.h"

// The files of an account in an archive.
namespace mailer::backup {

// Who has made an archive. The further down, the less is taken from it.
enum class Origin {
    Own,     // proven, or confirmed by the user
    Partner, // of a synchronisation: anybody who can write to the exchange folder
    Stranger
};

// Contents by plain file name.
using AccountFiles = std::map<std::string, std::string, LessNoCase>;

// Returns the files that a backup takes, in their order. A synchronisation takes only the folder tree and the
// lists of known messages.
std::vector<DataFile> FilesToBackUp(const TUser& account, bool isSync);
// Returns false if the bytes of an account's settings are damaged.
bool ParseSettings(std::string_view bytes, TDataContainer& settings);
// Returns whether an account with either settings sends its passwords to the same servers and protects them
// alike.
bool HaveSameServers(TDataContainer one, TDataContainer other, const crypto::SecretBox& box);
// Returns the server and the user in archived settings. Spaces around them and the case of the server make no
// difference.
std::string DescribeMailbox(const TDataContainer& archivedSettings);
// Returns null for a name that no account file has.
const DataFile* FindAccountFile(std::string_view entryName);
// Returns whether an archive of this origin may bring the account file.
bool IsTakenFrom(Origin origin, const DataFile& file);

// An archive without a password also has these entries in the section of each account: the data folder's
// wrapped master key, and a text sealed with it. The text shows whether another data folder has the same key,
// and whether the archived settings are still those with which the passwords were stored. Otherwise anybody
// who can change the archive could have them sent to another server.
inline constexpr std::string_view kKeyProbeEntry = "master.probe"; // see SecretBox::kProbeMark
std::string MakeKeyProbe(const TDataContainer& archivedSettings, const crypto::SecretBox& box);
std::vector<BackupEntry> MasterKeyEntries(const TUser& account);

// Returns the form of a file for an archive. Secrets are opened for an archive with a password, so that they
// can be restored anywhere; otherwise they stay sealed with this data folder's key.
std::string ToArchivedForm(const TUser& account, const DataFile& file, std::string bytes, bool hasPassword);

// Puts archived files into an account. Main thread.
class AccountRestorer {
public:
    AccountRestorer(MailStore& store, const WorkFolder& work)
        : store_(store), files_(store.Context().files), work_(work) {}

    // The origin of the files that follow. The caller has left out those that are not taken from it.
    Origin origin = Origin::Own;
    // Their archive is the user's own and was made here. Backups keep those of other computers by themselves.
    bool isFromHere = false;
    // The accounts that have other names here than in the archive of these files: the old and the new path.
    std::vector<std::pair<std::string, std::string>> renamed;

    // Returns the path that an archived one has here.
    std::string FollowPath(const std::string& archived) const;

    // Creates an account that starts with these files. From the user's own archive, it returns a removed
    // account of that name instead if its files were kept; `isNew` is then false.
    Result<Ref<TUser>> Create(const std::string& name, MailProtocol protocol, AccountFiles files,
                              bool& isNew);
    // Gives an account whose directory was lost a new one with these files. Fails if there is anything in its
    // place.
    Status Revive(TUser& lost, MailProtocol protocol, AccountFiles files);
    // Replaces the settings and rules, and merges folders, templates and lists, so that nothing newer than
    // the archive is lost. From others than the user, it only adds missing folders and known messages.
    Status Restore(TUser& account, AccountFiles files);
    // Merges the folders and their properties if the files have only a tree in the format of older versions.
    Status MergeOldTree(TUser& account, const AccountFiles& files);

    // Returns whether the archived settings and rules are of this account, and would change its servers,
    // logins or rules. The account is known by its id: a new one of the same name has nothing to lose.
    // Earlier versions gave the common folders none, so those count if the archive `isFromHere`. Any thread.
    bool ChangesServersOrRules(const TUser& account, const AccountFiles& files, bool isFromHere);
    // Removes the settings and rules from the files.
    static void LeaveOutSettings(AccountFiles& files);

    // Returns the lines of an archived list of messages on the server.
    Result<std::string> ReadList(const DataFile& file, const std::string& archived);

    // Returns the folder that had this path when the archive was made; null if there is none.
    TMailFolder* FindFolder(const TUser& account, const std::string& archivedPath) const;
    // Adds the key of another data folder, with which archived secrets are opened.
    void AddSecrets(std::unique_ptr<crypto::SecretBox> box) { otherSecrets_.push_back(std::move(box)); }
    // Opens a secret with this data folder's key or an added one.
    Result<std::string> OpenSecret(std::string_view sealed) const { return FindKeyOf(sealed).Open(sealed); }
    // Returns whether a secret was sealed with another key, and therefore left out.
    bool LostSecrets() const { return lostSecrets_; }
    // Returns the names of the accounts that have kept their settings, because they get their mail by another
    // protocol now. By the old one, they might take all mail off the server.
    const std::vector<std::string>& KeptProtocols() const { return keptProtocols_; }

private:
    // Returns this data folder's key if none opens the secret.
    const crypto::SecretBox& FindKeyOf(std::string_view sealed) const;
    Status PrepareFiles(AccountFiles& files, const std::string& name, TUser* present);
    void FollowPathsInRules(AccountFiles& files);
    // Returns the rules of a rule file as text, without their counters.
    std::string DescribeRules(const std::string& bytes);
    // Returns the secrets in settings by their ids. Those that cannot be opened have no value.
    std::map<std::uint32_t, std::optional<std::string>> OpenSecrets(const TDataContainer& settings) const;
    void FollowPathsIn(TDataContainer& bag, std::initializer_list<Property<std::string>> paths) const;
    Result<std::filesystem::path> Stage(const AccountFiles& files);
    // Returns a directory with everything that a new account needs. With `keepsArchive`, the next backup does
    // not replace the archive: its mail is not here yet, and the restore may be interrupted.
    Result<std::filesystem::path> StageAccount(const std::string& name, MailProtocol protocol,
                                               AccountFiles files, bool keepsArchive);
    Status CleanTree(const std::filesystem::path& file);
    Status MergeTree(TUser& account, const std::filesystem::path& file);
    Status MergeFolder(const TMailFolder& archived, TMailFolder& live, bool isNew);
    Status MergeTemplates(TUser& account, const std::filesystem::path& directory);

    MailStore& store_;
    StoredFiles& files_;
    const WorkFolder& work_;
    std::vector<std::unique_ptr<crypto::SecretBox>> otherSecrets_;
    bool lostSecrets_ = false;
    std::vector<std::string> keptProtocols_;
    std::map<std::pair<std::uint32_t, std::string>, std::uint32_t> folders_; // by account and archived path
};

}
