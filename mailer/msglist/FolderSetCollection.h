#pragma once

#include <memory>
#include <set>
#include <vector>

#include "msglist/FolderSets.h"

namespace mailer {

// The folder sets of the main window, their order and which are hidden, kept in the folder-tabs file. If that
// file cannot be read or written, the user is told and the sets last for this run. Main thread only.
class TFolderSetCollection {
public:
    using Sets = std::vector<TFldTabHandler*>;

    // Loads the sets and adds the default ones that are missing.
    explicit TFolderSetCollection(MailStore& store);
    ~TFolderSetCollection();

    // In the user's order.
    const Sets& All() const { return sets_; }
    // Returns the first set of a kind. Only Color and Favourite can be missing.
    TFldTabHandler* Find(FolderSetKind kind) const;

    bool IsHidden(const TFldTabHandler& set) const { return hidden_.contains(&set); }
    // Hiding lasts for this run; showing, like ApplyConfiguration, stores the hidden list.
    void Hide(const TFldTabHandler& set);
    void Show(const TFldTabHandler& set);
    // Sets that `order` lacks follow it.
    void ApplyConfiguration(Sets order, const Sets& hidden);

    TFldTabHandler& AddSet(std::unique_ptr<TFldTabHandler> set);
    // Frees the set.
    void DeleteSet(TFldTabHandler& set);
    // Keeps one colour set for each colour group. `removing` is called before a set is freed.
    void SyncColourSets(const std::function<void(TFldTabHandler&)>& removing = {});

    // Returns "Favourites", followed by a number if a set is already called that.
    std::string ProposeFavouriteName() const;
    // Returns whether another set than `except` has this caption, ignoring case.
    bool IsCaptionTaken(const std::string& caption, const TFldTabHandler* except) const;

    // Writes whatever has changed.
    void SaveModified();

private:
    class Storage;
    TStoredDC* Adopt(std::unique_ptr<TStoredDC> object);
    void WriteOrder();
    void WriteHidden();
    void Report(const Status& status);

    MailStore& store_;
    std::unique_ptr<Storage> storage_;
    std::vector<std::unique_ptr<TStoredDC>> unstored_; // objects that the file would not take
    TStoredDC* record_ = nullptr;                      // the order, the hidden list and the shared columns
    Sets sets_;
    std::set<const TFldTabHandler*> hidden_;
    bool reported_ = false;
};

}
