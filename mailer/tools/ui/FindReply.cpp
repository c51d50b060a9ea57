/*
 * Jumps from a message to its counterpart: from the user's own message to the one it answers, from
 * a received one to the reply. The sender address decides the direction, which sets the job, the
 * message id and the folders tried first. Search() runs the job and, on a miss, calls itself again
 * with folders the user picks, until there is a hit, a stop or a cancelled choice.
 */
#include <QWidget>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "msglist/selector/FolderSelector.h"
#include "store/actions/FolderJobs.h"
#include "tools/ui/TextNames.h"
#include "tools/ui/ToolDialogs.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/TaskExecProcessor.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Services.h"

namespace mailer::tools {

namespace {

// Opens the hit, or offers to search further folders.
void Search(Services& services, QWidget& owner, std::string_view job, const std::string& id,
            std::vector<TMailFolder*> folders) {
    std::erase(folders, nullptr);
    const TTaskExecProcessor progress(&owner);
    // The job may end after the owner window has gone, hence the QPointer. The job name is
    // captured as a view, so its text must outlive the search.
    const auto done = [&services, owner = QPointer(&owner), job, id,
                       progress](const FolderJobResult& result) {
        progress.Finish();
        if (result.found)
            return services.interfaces.Get<MessageNavigator>().OpenMessage(
                {result.found->folder, result.found->number});
        if (!owner || result.stopped) return;
        const auto choice = SelectFolders(owner, services.store,
                                          {.caption = Lng(NamedText::ReplySearchIn),
                                           .flags = sfNoNewButton | sfNoVirtual | sfAccessibleOnly,
                                           .checked = std::vector<TMailFolder*>()});
        // The owner is tested again because it can be destroyed while the folder selection is
        // open.
        if (owner && choice && !choice->checked.empty()) Search(services, *owner, job, id, choice->checked);
    };
    // An empty list would stand for all folders.
    auto actions = services.jobs.CreateFolderActions(job, folders, false, {.messageId = id});
    // With no folder to search, the empty result counts as a miss and leads straight to the folder
    // selection.
    if (folders.empty() || !actions) return done({});
    services.jobs.Run(std::move(*actions), done, progress.Updater());
}

// For "<a@x> <b@y>" start is 6 and end is 10, which gives "<b@y>". Without a complete pair of
// brackets the whole trimmed text is the id, so blank input gives an empty string.
std::string LastIdOf(std::string_view ids) {
    const std::size_t start = ids.rfind('<'), end = ids.find('>', start);
    return std::string(end == ids.npos ? Trim(ids) : ids.substr(start, end - start + 1));
}

}

void FindReplyOrRepliedMessage(Services& services, QWidget& owner, MessageId id) {
    const Ref<FolderHandle> handle = services.store.FindHandle(id.folder);
    if (!handle) return;
    const auto found = handle->OpenBase()->GetMessage(id.number);
    if (!found) return ShowError(&owner, found.error());
    const TMailMessage& message = **found;
    const TUser& account = handle->Account();
    const std::string ownId(message.Get(MessageField::MessageId));
    if (IsSameAddress(Trim(message.Get(MessageField::SenderAddress)),
                      Trim(account.Get(AccountProperty::FromAddress)))) {
        const FolderTree& tree = services.store.Folders(account);
        std::string answered = LastIdOf(message.Get(MessageField::InReplyTo));
        // References lists the ancestors with the direct parent last, so its last id can stand in
        // for In-Reply-To.
        if (answered.empty()) answered = LastIdOf(message.Get(MessageField::References));
        if (answered.empty())
            return Search(services, owner, FolderJob::kSearchReplied, ownId,
                          {tree.Inbox(), tree.Outbox(), tree.Sent()});
        return Search(services, owner, FolderJob::kSearchReplied, answered, {tree.Inbox()});
    }
    const Prompt question{.text = GetLng(NamedText::ReplyNotMarked),
                          .buttons = Buttons::YesNo,
                          .icon = PromptIcon::Question,
                          .preset = Answer::Yes};
    if (!message.record.Is(MessageFlag::Replied) && ShowConfirmation(&owner, question) != Answer::Yes) return;
    // The folder may have been removed while the question was open.
    if (handle->IsRemoved()) return;
    const FolderTree& tree = services.store.Folders(account);
    Search(services, owner, FolderJob::kSearchReply, ownId, {tree.Outbox(), tree.Sent()});
}

}
