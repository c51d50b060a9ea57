#pragma once

#include "msglist/model/HolderRegistry.h"

namespace mailer::msglist {

// Lists one folder: HolderKind::Folder, with the folder's number in HolderSource::folders.
//
// The list of a server folder can derive from it and start synchronising in Activate() and Refresh().
class TFolderMsgListHolder : public TSMLHolder {
public:
    TFolderMsgListHolder(TMLHolders& registry, const HolderSource& source);

    TMailFolder* GetFolder() const override;
    bool MayOverlap() const override { return false; }

protected:
    std::vector<std::uint32_t> GetSourceFolders() const override { return {folder_}; }
    Test GetTest() const override { return {.exclude = includeDeleted_ ? 0 : MessageFlag::Deleted}; }
    std::optional<MessageNumber> GetFirstShown() const override;

private:
    const std::uint32_t folder_;
    const bool includeDeleted_;
};

// Registers these kinds, which read the named members of HolderSource:
//
//     Folder          folders   one folder
//     Union           folders   the lists of several folders of any kind, each message once
//     Ticker          -         the unread messages of the folders that the mail ticker shows
//     SimpleList      messages  these messages, until they are deleted
//     TickerList      messages  the same, and unread mail that arrives in the ticker's folders
//     AddressHistory  text      the messages from or to an address; `folders` limits the search
//     Disk            text      copies of a message file, or of the message files in a directory
void RegisterBuiltInHolders(TMLHolders& registry);

}
