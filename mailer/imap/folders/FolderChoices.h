#pragma once

#include <map>

#include "imap/folders/FolderTreeTasks.h"
#include "imap/folders/ImapFolder.h"
#include "store/folders/FolderTree.h"

namespace mailer::imap {

// The folders of a server as a tree, with the subscriptions and download settings that the user has chosen
// but not yet applied. Main thread.
class FolderChoices {
public:
    struct Download {
        DownloadMode mode = DownloadMode::Inherit;
        DownloadKind unread = DownloadKind::Headers, read = DownloadKind::Headers;

        bool operator==(const Download&) const = default;
    };
    struct Item {
        ServerFolder server;
        std::string name;         // Its own name, for the user.
        std::uint32_t folder = 0; // The number of the local folder; 0 if there is none.
        bool isSubscribed = false;
        Download download, storedDownload;
        Item* parent = nullptr;
        std::vector<Item*> children; // Sorted by name, with INBOX first.

        bool HasSubscribedBranch() const;
    };

    // Replaces all items. Choices that are still open pass to the items of the same names.
    void Install(const FolderListing& listing, const FolderTree& tree);

    const std::vector<Item*>& Top() const { return top_; }
    // From the top down.
    std::vector<Item*> All() const;
    Item* Find(const std::string& rawName);

    // Returns the item's own mode with the kinds that are in effect for it.
    Download Effective(const Item& item) const;
    // An item that inherits its settings gets its own, starting from the inherited ones.
    void SetKind(Item& item, DownloadKind Download::* which, DownloadKind kind) const;

    bool HasChanges() const;
    std::vector<SubscriptionChange> SubscriptionChanges() const;
    void RevertSubscriptions();
    // Writes the download settings to the local folders. Those of items without one are dropped.
    Status StoreDownloads(FolderTree& tree);

private:
    Item& Add(const ServerFolder& folder);

    std::map<std::string, Item> items_; // By MailboxKey.
    std::vector<Item*> top_;
    Download account_;
};

}
