#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace mailer {

// The name of a data file, in its plain and its enciphered form. StoredFiles::Enciphered selects one.
struct DataFile {
    std::string_view plain;
    std::string_view enciphered;

    constexpr std::string_view Name(bool isEnciphered) const { return isEnciphered ? enciphered : plain; }
};

namespace DataFiles {

// In the data folder.
inline constexpr DataFile Config{"CONFIG.CDB", "CONFIG.EDB"};
inline constexpr DataFile UserDepot{"USERDEPT.INI", "USERDEPT.ENI"};
inline constexpr DataFile UserGroups{"GROUPS.CFG", "GROUPS.EFG"};
inline constexpr DataFile AccountOrder{"AccOrder.CFG", "AccOrder.EFG"};
inline constexpr DataFile AddressHistory{"AddrHistory.CDB", "AddrHistory.EDB"};
inline constexpr DataFile AddressDontTrack{"AddrDontTrack.TXT", "AddrDontTrack.ETX"};
inline constexpr DataFile FolderTabs{"FolderTabs.CDB", "FolderTabs.EDB"};
inline constexpr DataFile Shortcuts{"Shortcut.CFG", "Shortcut.EFG"};
inline constexpr DataFile Events{"Events.CFG", "Events.EFG"};
inline constexpr DataFile UserDefinitions{"kvuser.DEF", "kvuser.EEF"};
inline constexpr DataFile TagStatistics{"TagStat.TXT", "TagStat.ETX"};
inline constexpr DataFile Colors{"COLORS.INI", "COLORS.ENI"};
inline constexpr DataFile Pgp{"PGP.INI", "PGP.ENI"};
inline constexpr DataFile SMime{"SMIME.INI", "SMIME.ENI"};
inline constexpr DataFile PasswordCache{"PWDCACHE.INI", "PWDCACHE.ENI"};
inline constexpr DataFile Print{"PRINT.INI", "PRINT.ENI"};
inline constexpr DataFile Plugins{"KVXPlugin.INI", "KVXPlugin.ENI"};
inline constexpr DataFile ListData{"ListData.INI", "ListData.ENI"};
inline constexpr DataFile TrustedServers{"TRUSTED.LST", "TRUSTED.EST"};

// In an account's folder.
inline constexpr DataFile AccountSettings{"Account.CFN", "ACCOUNT.EFN"};
inline constexpr DataFile AccountVariables{"ACCOUNT.VAR", "ACCOUNT.EAR"};
inline constexpr DataFile AccountLists{"ACCOUNT.LST", "ACCOUNT.EST"};
inline constexpr DataFile AccountLog{"ACCOUNT.LOG", "ACCOUNT.EOG"};
inline constexpr DataFile AccountDeleteList{"ACCOUNT.M_D", "ACCOUNT.EMD"};
inline constexpr DataFile AccountRetrievedList{"ACCOUNT.M_R", "ACCOUNT.EMR"};
inline constexpr DataFile AccountSendingJournal{"ACCOUNT.SNT", "ACCOUNT.ENT"};
inline constexpr DataFile AccountFilters{"ACCOUNT.SRB", "ACCOUNT.ERB"};
inline constexpr DataFile AccountFolders{"ACCOUNT.FLB", "ACCOUNT.EFB"};
inline constexpr DataFile AccountFoldersBackup{"ACCOUNT.~FLB", "ACCOUNT.~EFB"};
inline constexpr DataFile AccountQuickTemplates{"ACCOUNT.QTN", "ACCOUNT.ETN"};
inline constexpr DataFile AccountProtocol{"Protocol.INI", "Protocol.ENI"};
inline constexpr DataFile AccountKnownIds{"ACCOUNT.XID", "ACCOUNT.EID"};
inline constexpr DataFile AccountCard{"ACCOUNT.VCF", "ACCOUNT.ECF"};
inline constexpr DataFile AccountCertificates{"ACCOUNT.PFX", "ACCOUNT.EFX"};
inline constexpr DataFile AccountAssociations{"ACCOUNT.SCE", "ACCOUNT.ECE"};
inline constexpr DataFile AccountCapabilities{"ACCOUNT.SCC", "ACCOUNT.ECC"};
inline constexpr DataFile AccountHistories{"ACCOUNT.HIS", "ACCOUNT.EIS"};

// In a folder's folder.
inline constexpr DataFile Messages{"MESSAGES.KVB", "MESSAGES.EBB"};

}

// Returns "MAIL/" beside the program if that exists, otherwise a folder under $XDG_DATA_HOME.
std::filesystem::path DefaultDataFolder();
// Returns "global.ini" beside the program if that exists, otherwise a file under $XDG_CONFIG_HOME.
std::filesystem::path DefaultGlobalIni();

// Paths inside stored texts use "\" and may begin with the macro of a known folder: %WDIR% the data folder,
// %PROGRAMDIR%, %APPDATA%, %DESKTOP%, %PROFILE%.
class PathMacros {
public:
    explicit PathMacros(std::filesystem::path dataFolder);

    // A stored path without a separator is relative to the data folder.
    std::filesystem::path Expand(std::string_view stored) const;
    std::string Compact(const std::filesystem::path& path) const;

private:
    struct Macro {
        std::string_view name;
        std::filesystem::path folder;
    };
    std::filesystem::path dataFolder_;
    std::vector<Macro> macros_;
};

}
