// Folders that were removed from the tree while their files stay on disk.

#include <algorithm>
#include <set>

#include "core/Ascii.h"
#include "store/accounts/AccountFiles.h"
#include "store/folders/DeletedBases.h"
#include "store/folders/MailStore.h"
#include "store/folders/ServerIds.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kDumpFile = "msgs.dump";
// FindBases counts levels from 0, so directories at depths 0 to 32 are looked at and deeper ones
// are skipped, which bounds the recursion.
constexpr int kMaxDepth = 32;

// Returns one spelling for all paths of a directory.
fs::path Canonical(const fs::path& directory) {
    std::error_code ignored;
    const fs::path path = fs::weakly_canonical(directory, ignored);
    // A path that ends in a separator has an empty file name; its parent is the same directory
    // without the separator, so both spellings match in the set of known directories.
    return path.has_filename() ? path : path.parent_path();
}

struct LostBase {
    fs::path directory;
    std::string path;              // of the folder that it becomes
    MessageNumber lastForeign = 0; // FolderProperty::LastForeignServerId
};

// Lists the bases below a directory, the deepest first, so that each can be moved without affecting the rest.
void FindBases(const fs::path& directory, const std::string& path, int depth, const std::set<fs::path>& known,
               StoredFiles& files, std::vector<LostBase>& found) {
    std::error_code ignored;
    for (const auto& entry : ListDirectory(directory)) {
        const fs::path& below = entry.path();
        const std::string name = below.filename().string();
        // Whatever is skipped here is skipped with everything below it, because the recursion
        // comes later. Links could lead out of the account's directory or back into it, and a
        // directory with account settings is the home of an account.
        if (depth > kMaxDepth || !entry.is_directory(ignored) || entry.is_symlink(ignored) ||
            known.contains(Canonical(below)) || IsDeletedBase(below) ||
            (depth == 0 && EqualNoCase(name, kAttachmentDirectory)) ||
            fs::exists(below / kDumpFile, ignored) ||
            fs::exists(below / DataFiles::AccountSettings.Name(files.Enciphered()), ignored))
            continue;
        // A backslash separates folder names in a path, so one inside a directory name would read
        // as an extra level: "a\b" becomes "a_b".
        const std::string own = path + ReplaceAll(name, "\\", "_");
        FindBases(below, own + "\\", depth + 1, known, files, found);
        if (fs::exists(below / DataFiles::Messages.Name(files.Enciphered()), ignored)) {
            // The mark holds the former path, a line break and the number, as in "Friends\Old",
            // then 17. Without a mark the path follows from the directories and the number is 0.
            const std::string mark = files.Read(below / kLeftFolderFile).ValueOr(own);
            std::string_view rest = mark;
            const std::string_view former = CutToken(rest, '\n');
            found.push_back({below, std::string(former), ParseInteger<MessageNumber>(rest).value_or(0)});
        }
    }
}

}

// Works in two passes: first every lost base moves to a fresh directory, then the folders are made
// from the collected list. Returns how many bases were restored, or the first error, which ends
// the work.
Result<int> FolderTree::RestoreLostFolders() {
    std::set<fs::path> known;
    const auto addKnown = [&](const TUser& account) {
        const FolderTree& tree = store_.Folders(account);
        for (const TMailFolder* folder : tree.All()) known.insert(Canonical(tree.BaseDir(*folder)));
        known.insert(Canonical(account.GetHomeDir()));
    };
    addKnown(store_.Root());
    // The folders of all accounts count as known, so a directory that another account uses inside
    // this home isn't taken for a lost one.
    for (const Ref<TUser>& account : store_.Accounts().All()) addKnown(*account);

    const fs::path home = account_->GetHomeDir();
    std::vector<LostBase> found;
    FindBases(home, {}, 0, known, store_.Context().files, found);
    // Every base gets a directory of its own in the account's: deleting a folder deletes its whole directory.
    for (LostBase& base : found) {
        const fs::path target = home / FreshBaseName();
        // The mark is written before the move, because the fresh directory name no longer tells
        // the former path. If a later step fails, path and number can still be read from it.
        const std::string mark = base.path + "\n" + std::to_string(base.lastForeign);
        Status moved =
            store_.Context().files.Replace(base.directory / kLeftFolderFile, mark, platform::Previous::Drop);
        if (moved) moved = platform::RenameReplacing(base.directory, target);
        if (!moved) return moved.error();
        base.directory = target;
    }

    // A path sorts before its own extensions, so "Friends" is restored before "Friends\Old" asks
    // for it as its parent.
    std::ranges::sort(found, {}, &LostBase::path); // parents first
    for (const LostBase& base : found) {
        const std::size_t split = base.path.rfind('\\');
        const auto parent =
            split == std::string::npos ? root_ : store_.MakeFolder(base.path.substr(0, split), *account_);
        if (!parent) return parent.error();
        // For "Friends\Old" the split is 7, which leaves "Old". Without a backslash, npos + 1
        // wraps to 0 and the whole path is the name.
        const std::string wanted = base.path.substr(split + 1);
        std::string name = wanted;
        for (int n = 2;; ++n) {
            const Status usable = CheckName(**parent, name, nullptr);
            if (usable) break;
            // A name in use is tried again as "Old (2)", then "Old (3)". One refused for another
            // reason gives way to the directory's name with a number.
            name = (usable.error().kind == ErrorKind::Exists ? wanted : base.directory.filename().string()) +
                   " (" + std::to_string(n) + ")";
        }
        auto folder = store_.Creator().CreateFolder(0);
        folder->Set(FolderProperty::Name, name);
        folder->Set(FolderProperty::BaseName, base.directory.filename().string());
        folder->Set(FolderProperty::LastForeignServerId, base.lastForeign);
        if (const auto stored = Put(std::move(folder), *parent, kAtEnd); !stored) return stored.error();
        std::error_code ignored;
        // The mark goes last, when the folder is stored, so an earlier error leaves it in place.
        fs::remove(base.directory / kLeftFolderFile, ignored);
    }
    if (!found.empty()) store_.CountAgain(false);
    return static_cast<int>(found.size());
}

}
