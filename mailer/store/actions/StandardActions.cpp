#include "store/actions/StandardActions.h"

#include <algorithm>
#include <map>

#include "core/Log.h"
#include "store/config/Tags.h"

namespace mailer {

namespace {

constexpr const char* kNotThere = "The message is no longer there";

// Files the messages under done or, when they have gone meanwhile, under refused.
void NoteDone(TUnixMsgBase& base, std::span<const MessageNumber> numbers, int changed, ActionResult& result) {
    const bool all = changed == static_cast<int>(numbers.size());
    for (const MessageNumber number : numbers) {
        if (all || base.GetRecord(number))
            result.done.push_back(number);
        else
            result.refused.push_back({number, kNotThere});
    }
}

// What was deleted here goes on the server too, when the account wants that.
void TellServer(TUser& account, const std::vector<DeletedMessage>& deleted) {
    if (!account.Get(AccountProperty::DeleteTrashFromServer)) return;
    std::vector<std::string> ids;
    for (const DeletedMessage& message : deleted)
        if (!message.serverId.empty()) ids.push_back(message.serverId);
    if (ids.empty()) return;
    if (auto added = account.DeleteFromServer().Add(ids); !added)
        LogError("MailActions", "delete list: " + added.error().text);
}

}

Status SetValuesAction::Process(std::span<const MessageNumber> numbers, ActionResult& result) {
    FolderBase folder = Folder()->OpenBase();
    MessageValues others = values;
    others.setFlags &= ~MessageFlag::Deleted;
    const bool deletes = values.setFlags & MessageFlag::Deleted;
    const auto changed = folder->Change(numbers, others);
    if (!changed) return changed.error();
    if (!deletes) {
        NoteDone(folder.base, numbers, *changed, result);
        return {};
    }
    const auto deleted = folder->DeleteMessages(numbers);
    if (!deleted) return deleted.error();
    std::vector<MessageNumber> gone;
    for (const DeletedMessage& message : *deleted) gone.push_back(message.number);
    std::sort(gone.begin(), gone.end());
    for (const MessageNumber number : numbers) {
        if (std::binary_search(gone.begin(), gone.end(), number)) {
            result.done.push_back(number);
            continue;
        }
        const auto record = folder->GetRecord(number);
        if (record && !record->Live())
            result.done.push_back(number);
        else
            result.refused.push_back({number, record ? "The message is parked" : kNotThere});
    }
    TellServer(Folder()->Account(), *deleted);
    return {};
}

Status ChangeTagsAction::Process(std::span<const MessageNumber> numbers, ActionResult& result) {
    FolderBase folder = Folder()->OpenBase();
    // Messages that end up with the same tags are written together.
    std::map<std::string, std::vector<MessageNumber>> byText;
    for (const MessageNumber number : numbers) {
        const auto message = folder->GetMessage(number);
        if (!message) {
            result.refused.push_back({number, kNotThere});
            continue;
        }
        const std::string old((*message)->Get(MessageField::Tags));
        std::string text = changeText(old);
        if (text == old)
            result.done.push_back(number);
        else
            byText[std::move(text)].push_back(number);
    }
    for (const auto& [text, group] : byText) {
        MessageValues values;
        values.tags = text;
        const auto changed = folder->Change(group, values);
        if (changed)
            NoteDone(folder.base, group, *changed, result);
        else
            for (const MessageNumber number : group) result.failed.push_back({number, changed.error().text});
    }
    return {};
}

Status DeleteFromServerAction::Process(std::span<const MessageNumber> numbers, ActionResult& result) {
    FolderBase folder = Folder()->OpenBase();
    std::vector<std::string> ids;
    std::vector<MessageNumber> known;
    for (const MessageNumber number : numbers) {
        const auto message = folder->GetMessage(number);
        const std::string_view id = message ? (*message)->Get(MessageField::ServerId) : std::string_view();
        if (id.empty()) {
            result.refused.push_back({number, message ? "The server does not know the message" : kNotThere});
            continue;
        }
        ids.emplace_back(id);
        known.push_back(number);
    }
    if (auto added = Folder()->Account().DeleteFromServer().Add(ids); !added) return added;
    result.done.insert(result.done.end(), known.begin(), known.end());
    return {};
}

Status TMsgCopyAction::Process(std::span<const MessageNumber> numbers, ActionResult& result) {
    FolderBase source = Folder()->OpenBase(), target = target_->OpenBase();
    // Those that went meanwhile are left out, so that the rest can be copied together.
    std::vector<MessageNumber> present;
    for (const MessageNumber number : numbers) {
        const auto record = source->GetRecord(number);
        if (record && record->Live())
            present.push_back(number);
        else
            result.refused.push_back({number, kNotThere});
    }
    if (present.empty()) return {};
    const auto copies = target->CopyMessagesFrom(source.base, present, options);
    if (!copies) return copies.error();
    result.done.insert(result.done.end(), present.begin(), present.end());
    result.copies.insert(result.copies.end(), copies->begin(), copies->end());
    return {};
}

void StoreAction::Execute() {
    const auto stored = target_->OpenBase()->AddMessages(messages);
    if (!stored) {
        result_.whole = stored.error();
        return;
    }
    result_.done = result_.copies = *stored;
    for (const auto& file : sourceFiles) {
        std::error_code failure;
        if (!std::filesystem::remove(file, failure) && failure)
            LogError("StoreAction", "cannot remove " + file.string() + ": " + failure.message());
    }
    if (origin) {
        MessageValues values;
        values.setFlags = origin->flags;
        if (auto marked = origin->folder->OpenBase()->Change({&origin->number, 1}, values); !marked)
            LogError("StoreAction", marked.error().text);
    }
    if (replaces) {
        const auto deleted = replaces->folder->OpenBase()->DeleteMessages({&replaces->number, 1}, true);
        if (!deleted) LogError("StoreAction", deleted.error().text);
    }
}

}
