#include "msglist/model/FolderColumns.h"

#include "core/LocalTime.h"
#include "core/Texts.h"

namespace mailer {

std::string FormatCounts(std::int32_t count, std::int32_t below) {
    return below > 0 ? FormatPattern("%0.0n (%0.0n)", {count, below}) : FormatPattern("%0.0n", {count});
}

std::string FolderColumnText(const TMailFolder& folder, FolderColumn column) {
    const FolderCounts own = folder.GetCounts(), below = folder.GetSubfolderCounts();
    const bool known = folder.Handle()->CountsKnown();
    const auto mark = [](bool set) { return std::string(set ? "+" : ""); };
    switch (column) {
        case FolderColumn::Name:
            return folder.GetDisplayName();
        case FolderColumn::Unread:
            return known && (own.unread > 0 || below.unread > 0) ? FormatCounts(own.unread, below.unread)
                                                                 : "";
        case FolderColumn::Total:
            return known ? FormatCounts(own.total, below.total) : "";
        case FolderColumn::InTicker:
            return mark(folder.Get(FolderProperty::ShowInTicker));
        case FolderColumn::AccountColumns:
            return mark(folder.Get(FolderProperty::AccountColumns));
        case FolderColumn::Deleted: {
            const std::int32_t deleted = folder.Handle()->GetDeletedCount();
            return deleted > 0 ? std::to_string(deleted) : "";
        }
        case FolderColumn::Size: {
            const std::int32_t kilobytes = folder.Get(FolderProperty::BaseKilobytes);
            return kilobytes > 0 ? FormatByteSize(static_cast<std::uint64_t>(kilobytes) * 1024) : "";
        }
        case FolderColumn::Path:
            return folder.GetPath();
        case FolderColumn::BaseFile:
            return folder.Handle()->BaseFile().string();
        case FolderColumn::OwnUnread:
            return known && own.unread > 0 ? FormatCounts(own.unread, 0) : "";
        case FolderColumn::OwnTotal:
            return known ? FormatCounts(own.total, 0) : "";
        case FolderColumn::Account:
            return folder.Account().GetName();
    }
    return {};
}

}
