#include "organizer/actions/ActionServices.h"

#include "core/Ascii.h"
#include "message/text/Url.h"
#include "organizer/actions/AppStartAction.h"
#include "organizer/actions/MailboxActions.h"
#include "organizer/actions/MessageActions.h"
#include "organizer/actions/SendFileAction.h"
#include "organizer/actions/TextNames.h"
#include "templates/parser/AutomaticLeaks.h"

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

std::vector<std::string> ProgramsOf(const TTimeTemplate& event, const ActionClasses& classes) {
    namespace M = MessageProperty;
    std::vector<std::string> programs;
    for (const ActionTime list : {ActionTime::Start, ActionTime::End})
        for (const auto& action : event.GetActionsCopy(list, classes)) {
            const std::string text = action->GetDisplayText();
            // An automatic backup holds all mail, and belongs in the data folder unless the user says
            // otherwise.
            const bool isBackup = action->GetKind() == ActionKind::Backup &&
                                  (!StartsWithNoCase(text, "%WDIR%") || text.find("..") != text.npos);
            if (action->GetKind() == ActionKind::AppStart || isBackup) programs.push_back(text);
            const auto* sender = dynamic_cast<const MessageMakingAction*>(action.get());
            if (!sender) continue;
            std::vector<std::string> files = templates::FindAutomaticLeaks(sender->GetOwnTemplate());
            if (const auto* sent = dynamic_cast<const TSendFileAction*>(sender))
                files.push_back(sent->GetDisplayText());
            const std::string links =
                sender->Get(M::AttachLinks) ? sender->Get(TTimeAction::kLinkedDocuments) : "";
            for (const std::string_view link : SplitLines(links))
                if (const auto url = ParseURL(Trim(link)); dynamic_cast<const TURLFile*>(url.get()))
                    files.emplace_back(Trim(link));
            const std::string recipients =
                sender->Get(sender->Get(M::UseAddr) ? M::To : TTimeAction::kLinkedPersons);
            for (const std::string& file : files) programs.push_back(file + " \u2192 " + recipients);
        }
    return programs;
}

}
