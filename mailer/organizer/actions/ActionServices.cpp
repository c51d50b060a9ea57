#include "organizer/actions/ActionServices.h"

#include "core/Ascii.h"
#include "organizer/actions/AppStartAction.h"
#include "organizer/actions/MailboxActions.h"
#include "organizer/actions/MessageActions.h"
#include "organizer/actions/SendFileAction.h"
#include "organizer/actions/TextNames.h"

namespace mailer::organizer {

namespace {

template <class... Actions>
void Register(ActionClasses& classes, ActionServices& services) {
    (classes.Register([&services] { return std::make_unique<Actions>(services); }), ...);
}

}

Ref<FolderHandle> ServedAction::FindFolder(std::string path, const ActionRun& run) const {
    const auto find = [&store = services_.store, path = std::move(path)] {
        const TMailFolder* folder = store.FindFolder(path);
        return folder && folder->Handle()->HasBase() ? folder->Handle() : nullptr;
    };
    return services_.MainQueue().Call(find, run.stop).value_or(nullptr);
}

Result<Ref<TMailMessage>> ServedAction::FindMessage(FolderHandle& folder, const TURLMsgID& link) {
    Result<Ref<TMailMessage>> message = folder.OpenBase()->FindMessage(link.messageId, link.number);
    if (message && *message && !(*message)->record.Live()) return Ref<TMailMessage>();
    return message;
}

Status ServedAction::CheckAccount(const std::string& name) const {
    if (services_.store.Accounts().FindUser(name)) return {};
    const std::lock_guard lock(services_.reporting);
    if (!services_.reportedAccounts.insert(name).second) return {};
    return Error(ErrorKind::NotFound, FormatText(NamedText::SchNoAccount, name));
}

std::vector<std::string> ServedAction::GetLines(const Property<std::string>& property) const {
    const std::string text = Get(property);
    std::vector<std::string> lines;
    for (const std::string_view line : SplitLines(text)) lines.emplace_back(Trim(line));
    return lines;
}

std::string ServedAction::GetEither(const Property<std::string>& first,
                                    const Property<std::string>& second) const {
    const std::string text = Get(first);
    return text.empty() ? Get(second) : text;
}

void RegisterActionClasses(ActionClasses& classes, ActionServices& services) {
    classes.Register([] { return std::make_unique<TZeroAction>(); });
    classes.Register([] { return std::make_unique<TAnalyzeMsgsAction>(); });
    Register<TAppStartAction, TCheckMailAction, TNewMsgAction, TReplyMsgAction, TOpenLinkAction,
             TSendFileAction, TTimeMntAction, TRefilterAction, TSendMsgsAction>(classes, services);
}

}
