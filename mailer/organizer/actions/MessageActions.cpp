#include "organizer/actions/MessageActions.h"

#include "addrbook/AddressBooks.h"
#include "core/Ascii.h"
#include "message/rfc822/AddressList.h"
#include "message/text/Url.h"
#include "organizer/actions/TextNames.h"
#include "store/actions/ActionRegistry.h"
#include "store/folders/AccountChoice.h"
#include "templates/makers/AutoMaker.h"

namespace mailer::organizer {

using namespace templates;
namespace M = MessageProperty;

std::string BuildRecipientList(std::string_view links, addrbook::AddressBooks* books) {
    std::vector<std::string> recipients;
    for (const std::string_view line : SplitLines(links)) {
        const auto url = ParseURL(Trim(line));
        if (const auto* mail = dynamic_cast<const TURLMailTo*>(url.get()))
            recipients.insert(recipients.end(), {mail->to, mail->cc, mail->bcc});
        const auto* entry = dynamic_cast<const TURLAddrBook*>(url.get());
        if (!entry) continue;
        if (!books || entry->group.empty()) {
            recipients.push_back(FullAddress(Trim(entry->name), Trim(entry->address)));
            continue;
        }
        addrbook::Group group = books->FindGroup(entry->group + "@" + entry->book);
        if (!group) group = books->FindGroup(entry->group);
        if (group) recipients.push_back(Join(group.Recipients(), ", "));
    }
    std::erase(recipients, "");
    return Join(recipients, ", ");
}

void MessageMakingAction::SetOwnTemplate(const std::string& text) {
    Set(WideTemplate(), text);
    Set(M::Template, text);
}

Status MessageMakingAction::Prepare(TMsgAutoMaker& maker, const TUser& account, const ActionRun& run) const {
    if (Get(M::Source) == 0) {
        maker.templateText = GetOwnTemplate();
    } else if (Get(M::Source) == 1) {
        const std::string handle = Get(M::QTName);
        const auto find = [&store = services_.store, user = Ref(&account), handle] {
            return store.FindQuickTemplate(*user, handle);
        };
        const auto found = services_.MainQueue().Call(find, run.stop);
        if (!found) return Error(ErrorKind::Cancelled, {}); // The program is being closed.
        // The standard template has the event's description, which is not meant for the recipients.
        if (!*found && !Trim(handle).empty())
            return Error(ErrorKind::NotFound, GetLng(NamedText::SchUnknownSource));
        maker.templateText = found->value_or("");
    } else {
        return Error(ErrorKind::Invalid, GetLng(NamedText::SchUnknownSource));
    }
    constexpr StoreMode kModes[] = {StoreMode::SendNow, StoreMode::Queue, StoreMode::Edit};
    const auto mode = std::size_t(Get(M::Action));
    maker.storeMode = mode < std::size(kModes) ? kModes[mode] : StoreMode::Park;
    // A draft can be completed by hand, but files that were sent may be deleted.
    maker.needsRecipients = maker.storeMode == StoreMode::Park ? GetKind() == ActionKind::SendFile
                                                               : maker.storeMode != StoreMode::Edit;
    maker.event = Get(kDescription);
    if (Get(M::AttachLinks)) maker.urlAttachments = GetLines(kLinkedDocuments);
    std::erase(maker.urlAttachments, "");
    return {};
}

std::string MessageMakingAction::DescribeMessage() const {
    constexpr TextId kFates[] = {NamedText::SchFateSend, NamedText::SchFateQueue, NamedText::SchFateEdit};
    const std::string text = GetOwnTemplate();
    std::string used = GetLng(NamedText::SchStandardTemplate);
    if (Get(M::Source) == 1)
        used = FormatText(NamedText::SchNamedTemplate, Get(M::QTName));
    else if (!Trim(text).empty())
        used = FormatText(NamedText::SchNamedTemplate, Trim(SplitLines(Trim(text)).front()));
    const auto fate = std::size_t(Get(M::Action));
    return used + ", " + GetLng(fate < std::size(kFates) ? kFates[fate] : NamedText::SchFateDraft);
}

std::span<const PropertyInfo> TNewMsgAction::GetPropertyTable() const {
    static constexpr auto kTable =
        PropertyTable(M::UseAddr, M::To, M::Source, M::Template, M::TemplateW, M::QTName, M::Action, M::User,
                      M::Separate, M::ClearDraft, M::AttachLinks);
    return kTable;
}

std::string TNewMsgAction::GetDisplayText() const {
    return (Get(M::UseAddr) ? Get(M::To) : GetLng(NamedText::SchToLinkedPersons)) + "; " + DescribeMessage();
}

bool TNewMsgAction::FollowPath(std::string_view oldPath, std::string_view newPath) {
    std::string user = Get(M::User);
    const bool isChanged = FollowAccountName(user, oldPath, newPath);
    if (isChanged) Set(M::User, user);
    return isChanged;
}

std::vector<std::string> TNewMsgAction::GetRecipientLists() const {
    const std::string all =
        Get(M::UseAddr)
            ? Get(M::To)
            : BuildRecipientList(Get(kLinkedPersons), Get(M::Separate) ? services_.help.books : nullptr);
    std::vector<std::string> lists = Get(M::Separate) ? SplitAddressList(all) : std::vector{all};
    if (lists.empty()) lists.emplace_back(); // The user or the template may add the recipients.
    return lists;
}

Status TNewMsgAction::MakeMessage(const TemplateHelp& help, const std::string& recipients,
                                  std::vector<Ref<TAttach>> attachments, const ActionRun& run) const {
    TMsgAutoMaker maker(help);
    maker.account = services_.store.Accounts().FindUser(Get(M::User));
    if (!maker.account || !maker.account->IsAvailable())
        return Error(ErrorKind::NotFound, FormatText(NamedText::SchNoAccount, Get(M::User)));
    if (const Status prepared = Prepare(maker, *maker.account, run); !prepared) return prepared;
    if (maker.templateText.empty()) maker.templateText = GetLng(Text::DearONAMEUbjectReminderVENT);
    maker.to = recipients;
    maker.recipientsEnteredByUser = Get(M::UseAddr);
    maker.attachments = std::move(attachments);
    const Result<StoredMessage> stored = maker.Run(run.stop);
    return stored ? Status() : stored.error();
}

Status TNewMsgAction::Execute(ActionRun& run) {
    // A recipient whose message fails does not keep the others from getting theirs.
    Status outcome;
    for (const std::string& recipients : GetRecipientLists())
        if (const Status made = MakeMessage(services_.help, recipients, {}, run); outcome) outcome = made;
    return outcome;
}

std::span<const PropertyInfo> TReplyMsgAction::GetPropertyTable() const {
    static constexpr auto kTable = PropertyTable(M::Action, M::Source, M::Template, M::TemplateW, M::QTName,
                                                 M::AttachLinks, M::AttachOriginal);
    return kTable;
}

Status TReplyMsgAction::Execute(ActionRun& run) {
    Status missing;
    for (const std::string& line : GetLines(kLinkedDocuments)) {
        const auto url = ParseURL(line);
        const auto* link = dynamic_cast<const TURLMsgID*>(url.get());
        if (!link) continue;
        const auto found = services_.help.actions->Tracker()->Find(TrackedMessage::FromLink(*link), run.stop);
        if (!found) {
            missing = found.error();
            continue;
        }
        const auto& [folder, message] = *found;

        TAutoReplyMaker maker(services_.help,
                              std::make_shared<TMessageMakerSource>(folder, message->record.number));
        if (const Status clear = maker.FindAccount(); !clear) return clear;
        const Ref<TUser> account = maker.account ? maker.account : Ref(&folder->Account());
        if (const Status prepared = Prepare(maker, *account, run); !prepared) return prepared;
        if (!Get(M::AttachOriginal)) std::erase(maker.urlAttachments, line);
        const auto findTemplate = [&store = services_.store, folder = folder, account] {
            return FindTemplate(*account, store.FindFolderByNumber(folder->FolderNumber()),
                                TemplateUse::Reply);
        };
        if (maker.templateText.empty())
            maker.templateText = services_.MainQueue().Call(findTemplate, run.stop).value_or("");
        const Result<StoredMessage> stored = maker.Run(run.stop);
        return stored ? Status() : stored.error();
    }
    return missing;
}

}
