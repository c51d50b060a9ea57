#pragma once

#include <QWidget>
#include <map>
#include <set>

#include "backup/ui/Controls.h"
#include "store/folders/FolderIdList.h"
#include "store/folders/MailStore.h"

class QCheckBox;
class QComboBox;

namespace mailer {
class TConfigDB;
struct Services;
}

namespace mailer::backup {

// A named choice of folders, kept in the configuration.
struct FolderSet {
    std::string name, folders; // the text of a TFolderIDList
    bool subfolders = false;
};
std::vector<FolderSet> LoadFolderSets(TConfigDB& config);

// A tree of folders to check, with the stored folder sets.
class FolderChooser final : public QWidget {
public:
    // `subfoldersName` is the object name of the check box for subfolders.
    FolderChooser(Services& services, const char* subfoldersName);

    // Both start with everything checked. A path is an account's key and the path within the account.
    void ShowAccounts(const std::vector<Ref<TUser>>& accounts);
    // `present` has the keys that the accounts of an archive have here, if these differ.
    void ShowPaths(std::vector<std::pair<std::string, std::string>> paths,
                   std::map<std::string, std::string> present = {});
    bool IsEmpty() const { return folders_.empty(); }

    void Check(const FolderSet& set);
    // The name is that of the chosen set, if the checks still are that set's.
    FolderSet GetChoice() const;
    // Returns the checked folders that exist.
    TFolderIDList GetFolders() const;
    // Returns the FolderKey of every checked or included folder.
    std::set<std::string> GetKeys() const;

private:
    struct Folder {
        bool IsCalled(std::string_view name) const { return name == path || name == archivedPath; }

        TreeNode node;
        std::string path, archivedPath; // with the account, as MailStore::FindFolder takes them
    };
    TreeNode AddPath(const std::string& account, const std::string& path);
    std::set<TreeNode> FindNodes(const FolderSet& set) const;
    std::optional<std::string> AskName(const QString& caption, const QString& prompt, std::string name,
                                       int own);
    void NewSet();
    void RenameSet();
    void DeleteSet();
    void SaveSet();
    void StoreSets(int current);
    void ShowSets(int current);

    Services& services_;
    TMLVGrid* tree_;
    QCheckBox* subfolders_;
    QComboBox* setBox_;
    std::vector<QWidget*> setButtons_;
    std::vector<FolderSet> sets_;
    std::map<std::string, Folder> folders_; // by FolderKey
    std::map<std::string, TreeNode> accounts_;
    std::map<std::string, std::string> present_; // see ShowPaths
};

}
