#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "store/actions/MessageAction.h"

namespace mailer {

// "flag", "set.Priority", "set.Color", "set.Charset", "set.Memo" and "set.Tags": one set of values for all
// messages. A deleted mark also tells the server, as the account wants it, and spares parked messages.
class SetValuesAction final : public TMailMessageAction {
public:
    using TMailMessageAction::TMailMessageAction;
    MessageValues values;

protected:
    std::size_t GroupSize() const override { return 20'000; } // only index records are written
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override;
};

// "set.Tags.add", "set.Tags.clear" and "set.Tags.clear.all": each message's own tags, changed.
class ChangeTagsAction final : public TMailMessageAction {
public:
    using TMailMessageAction::TMailMessageAction;
    std::function<std::string(std::string_view oldTags)> changeText;

protected:
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override;
};

// "delete.from.server": the next connection deletes them there; here they stay.
class DeleteFromServerAction final : public TMailMessageAction {
public:
    using TMailMessageAction::TMailMessageAction;

protected:
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override;
};

// "copy": copies or moves into another folder. Of a moved message the original goes only when its copy is
// safe on the disk, so that a failure in between leaves both.
class TMsgCopyAction final : public TMailMessageAction {
public:
    TMsgCopyAction(Ref<FolderHandle> source, Ref<FolderHandle> target)
        : TMailMessageAction("copy", std::move(source)), target_(std::move(target)) {}
    const Ref<FolderHandle>& Target() const { return target_; }
    CopyOptions options;

protected:
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override;

private:
    const Ref<FolderHandle> target_;
};

// "store": files messages into a folder, all in one call. Result().copies has their numbers; when something
// goes wrong nothing was stored, and Result().whole says why.
class StoreAction final : public TAbstractMailAction {
public:
    explicit StoreAction(Ref<FolderHandle> target) : target_(std::move(target)) {}

    std::vector<NewMessage> messages;
    // Files that have served when all messages are safe on disk; until then they stay.
    std::vector<std::filesystem::path> sourceFiles;
    // The message that a stored reply or forwarding came from gets these marks afterwards.
    struct Origin {
        Ref<FolderHandle> folder;
        MessageNumber number = 0;
        std::uint32_t flags = 0; // Replied, Forwarded
    };
    std::optional<Origin> origin;
    // An earlier version of the same message, deleted afterwards.
    std::optional<Origin> replaces;

    void Execute() override;
    const ActionResult& Result() const { return result_; }

private:
    const Ref<FolderHandle> target_;
    ActionResult result_;
};

}
