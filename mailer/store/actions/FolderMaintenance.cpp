#include "store/actions/FolderMaintenance.h"

namespace mailer {

namespace {

Result<std::vector<MessageNumber>> Select(FolderHandle& folder, const RowSelection& selection) {
    std::vector<MessageNumber> numbers;
    const Status walked = folder.OpenBase()->ForEach(selection, [&](const MessageRow& row) {
        numbers.push_back(row.Record().number);
        return true;
    });
    if (!walked) return walked.error();
    return numbers;
}

Result<int> Begun(bool begun, std::size_t messages) {
    if (messages != 0 && !begun)
        return Error(ErrorKind::Refused, "No action for this folder could be started");
    return static_cast<int>(messages);
}

Result<int> Flag(TMailFolder& folder, Result<std::vector<MessageNumber>> numbers, std::uint32_t flag) {
    if (!numbers) return numbers.error();
    const std::size_t count = numbers->size();
    return Begun(count != 0 && folder.Store().Actions().Flag(folder, *std::move(numbers), flag, 0), count);
}

}

Result<std::vector<MessageNumber>> FindMessagesToEmpty(FolderHandle& folder) {
    return Select(folder, {.exclude = MessageFlag::Deleted | MessageFlag::Parked});
}

Result<std::vector<MessageNumber>> FindUnreadMessages(FolderHandle& folder) {
    return Select(folder, {.exclude = MessageFlag::Deleted | MessageFlag::Read});
}

Result<std::vector<MessageNumber>> FindMessagesToPurge(FolderHandle& folder, const PurgeLimits& limits,
                                                       std::chrono::sys_seconds now) {
    FolderBase base = folder.OpenBase();
    return SelectForPurge(base.base, limits, now);
}

Result<std::vector<MessageNumber>> FindDuplicates(FolderHandle& folder, const DuplicateRules& rules,
                                                  TTaskUpdater* updater) {
    FolderBase base = folder.OpenBase();
    return SelectDuplicates(base.base, rules, updater);
}

Result<int> EmptyFolder(TMailFolder& folder) {
    return Flag(folder, FindMessagesToEmpty(*folder.Handle()), MessageFlag::Deleted);
}

Result<int> MarkAllRead(TMailFolder& folder) {
    return Flag(folder, FindUnreadMessages(*folder.Handle()), MessageFlag::Read);
}

Result<int> PurgeFolder(TMailFolder& folder) {
    auto numbers = FindMessagesToPurge(*folder.Handle(), folder.GetPurgeLimits(),
                                       folder.Store().Context().clock.NowSeconds());
    if (!numbers) return numbers.error();
    const std::size_t count = numbers->size();
    return Begun(count != 0 && folder.Store().Actions().Delete(folder, *std::move(numbers),
                                                               folder.PurgesByAlternative()),
                 count);
}

Result<int> DeleteDuplicates(TMailFolder& folder, const std::vector<MessageNumber>& duplicates) {
    return Flag(folder, duplicates, MessageFlag::Deleted);
}

}
