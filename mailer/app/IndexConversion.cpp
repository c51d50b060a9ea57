#include "app/IndexConversion.h"

#include "app/TextNames.h"
#include "core/Ascii.h"
#include "core/Log.h"
#include "store/actions/FolderJobs.h"
#include "store/folders/MailStore.h"
#include "store/msgbase/SharedBase.h"
#include "ui/dialogs/TaskExecProcessor.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Services.h"

namespace mailer {

namespace {

bool HasOnlyOldIndex(const TMailFolder& folder) {
    if (!folder.HasMessageBase()) return false;
    const BasePaths paths(folder.Handle()->BaseFile());
    std::error_code ignored;
    return exists(paths.oldIndex, ignored) && !exists(paths.index, ignored);
}

}

void OfferIndexConversion(Services& services) {
    std::vector<TMailFolder*> folders;
    std::vector<Ref<TUser>> accounts = services.store.Accounts().All();
    accounts.emplace_back(&services.store.Root());
    for (const Ref<TUser>& account : accounts)
        for (TMailFolder* folder : services.store.Folders(*account).All())
            if (HasOnlyOldIndex(*folder)) folders.push_back(folder);
    if (folders.empty() ||
        services.prompts.Ask({.text = FormatText(NamedText::AskConvertIndexes, folders.size()),
                              .buttons = Buttons::YesNo,
                              .icon = PromptIcon::Question,
                              .preset = Answer::Yes}) != Answer::Yes)
        return;
    auto actions = services.jobs.CreateFolderActions(FolderJob::kConvertIndex, folders, false);
    if (!actions) return TellUser(actions.error().text);
    const TTaskExecProcessor progress(&services.window.Widget());
    const auto finish = [progress](const FolderJobResult& result) {
        progress.Finish();
        if (result.problems > 0) TellUser(Join(result.report, "\n"));
    };
    services.jobs.Run(std::move(*actions), finish, progress.Updater());
}

}
