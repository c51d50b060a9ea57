#include "msglist/list/MessageCommands.h"

#include <QApplication>
#include <QClipboard>
#include <QPointer>
#include <algorithm>
#include <future>
#include <map>
#include <mutex>

#include "core/Ascii.h"
#include "core/CountText.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "filters/run/RuleRunner.h"
#include "filters/run/SortingOffices.h"
#include "message/rfc822/HeaderFields.h"
#include "message/text/Url.h"
#include "msglist/list/MessageLists.h"
#include "msglist/list/SaveMessages.h"
#include "msglist/list/SendingQuestions.h"
#include "msglist/list/TextNames.h"
#include "msglist/list/VisitMessages.h"
#include "msglist/model/MessageLink.h"
#include "msglist/selector/FolderSelector.h"
#include "resources/definitions/TextNames.h"
#include "store/config/Confirmations.h"
#include "store/config/Settings.h"
#include "store/config/Tags.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/base/Counts.h"
#include "ui/base/HeldKeys.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OneByOne.h"
#include "ui/dialogs/TaskExecProcessor.h"
#include "ui/shell/FolderWindows.h"
#include "ui/shell/MailLink.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Printing.h"
#include "ui/shell/Selection.h"
#include "ui/shell/UserTasks.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/ColorGroupLook.h"

namespace mailer::msglist {
namespace {

using Response = MessageEditors::Response;

// Changing more messages than this may take longer than a second.
constexpr std::size_t kManyMessages = 1000;

// Asks the user each question once for a whole command, which may consist of many actions and steps.
class AskedOnce {
public:
    explicit AskedOnce(UserPrompts& prompts) : prompts_(prompts) {}

    bool Allows(const std::string& question) {
        std::promise<bool> answer;
        const auto [known, isNew] = [&] {
            const std::lock_guard lock(mutex_);
            const auto [entry, isAdded] = answers_.try_emplace(question);
            if (isAdded) entry->second = answer.get_future().share();
            return std::pair(entry->second, isAdded);
        }();
        if (isNew)
            answer.set_value(prompts_.Ask({.text = question,
                                           .buttons = Buttons::YesNo,
                                           .icon = PromptIcon::Question,
                                           .preset = Answer::No}) == Answer::Yes);
        return known.get();
    }

private:
    UserPrompts& prompts_;
    std::mutex mutex_; // Guards answers_.
    std::map<std::string, std::shared_future<bool>> answers_;
};

// Returns the folder's name in the syntax of captions.
std::string ShownName(const TMailFolder& folder) {
    return LiteralCaption(QString::fromStdString(folder.GetDisplayName())).toStdString();
}

constexpr struct FlagCommand {
    NameId command;
    std::uint32_t flag;
    bool sets; // for a check box: when it is checked
    bool isCheckBox = false;
} kFlagCommands[] = {
    {"MessageMarkRead"_id, MessageFlag::Read, true},
    {"MessageMarkUnread"_id, MessageFlag::Read, false},
    {"MessagePark"_id, MessageFlag::Parked, true},
    {"MessageUnpark"_id, MessageFlag::Parked, false},
    {"mMsgFlagFlagged"_id, MessageFlag::Flagged, true, true},
    {"mMsgFlagReplied"_id, MessageFlag::Replied, true, true},
    {"mMsgFlagForwarded"_id, MessageFlag::Forwarded, true, true},
    {"mMsgFlagParked"_id, MessageFlag::Parked, true, true},
    {"mMsgFlagUnread"_id, MessageFlag::Read, false, true},
};

constexpr NameId kQueries[] = {"MsgTags"_id, "QueryColourGroupItems"_id, "ThreadKeeping"_id};

// The values of the command "ThreadAction".
enum ThreadAction : PropertyValue { kCopy, kMove, kDelete, kRead, kUnread, kPark, kUnpark };

constexpr struct {
    NameId command;
    std::string_view header;
} kListHeaders[] = {
    {"MailListActionHelp"_id, "List-Help"},     {"MailListActionUnsub"_id, "List-Unsubscribe"},
    {"MailListActionSub"_id, "List-Subscribe"}, {"MailListActionPost"_id, "List-Post"},
    {"MailListActionOwner"_id, "List-Owner"},   {"MailListActionArchive"_id, "List-Archive"},
};

constexpr struct {
    NameId action;
    Response response;
    bool quotesSelection = false;
} kResponses[] = {
    {"MsgReply"_id, Response::Reply},
    {"MsgReplySelection"_id, Response::Reply, true},
    {"MsgReplyNoQuotes"_id, Response::ReplyWithoutQuotes},
    {"MsgReplyOriginator"_id, Response::ReplyToSender},
    {"MsgReplyAll"_id, Response::ReplyToAll},
    {"MsgReplyAllSelected"_id, Response::ReplyToAll, true},
    {"MsgReplyAllNoQuotes"_id, Response::ReplyToAllWithoutQuotes},
    {"MsgForward"_id, Response::Forward},
    {"MsgAltForward"_id, Response::ForwardAlternative},
    {"ForwardText"_id, Response::ForwardAsText},
    {"ForwardMIME"_id, Response::ForwardAsAttachment},
    {"MsgRedirect"_id, Response::Redirect},
    {"EditAsNew"_id, Response::EditAsNew},
};

constexpr std::pair<NameId, SaveMode> kSaveModes[] = {{"MsgSaveAs"_id, SaveMode::Ask},
                                                      {"MsgExportMSG"_id, SaveMode::MsgFiles},
                                                      {"MsgExportEML"_id, SaveMode::EmlFiles},
                                                      {"MsgExportUNIX"_id, SaveMode::Mailbox}};

// Returns what a toolbar button means with the keys that are held.
NameId ResolveButton(NameId action, Qt::KeyboardModifiers keys) {
    const bool shift = keys & Qt::ShiftModifier, control = keys & Qt::ControlModifier,
               alt = keys & Qt::AltModifier;
    if (action == "MsgReplyStraight"_id)
        return alt       ? "MsgReplyOriginator"_id
               : control ? "MsgReplyNoQuotes"_id
               : shift   ? "MsgReplySelection"_id
                         : "MsgReply"_id;
    if (action == "MsgReplyAllButton"_id)
        return control ? "MsgReplyAllNoQuotes"_id : shift ? "MsgReplyAllSelected"_id : "MsgReplyAll"_id;
    if (action == "MsgForwardButton"_id)
        return alt       ? "MsgAltForward"_id
               : control ? "ForwardMIME"_id
               : shift   ? "ForwardText"_id
                         : "MsgForward"_id;
    return action;
}

bool IsShiftHeld() { return GetHeldModifiers() & Qt::ShiftModifier; }

MessageValues FlagValues(std::uint32_t flag, bool isSet) {
    return isSet ? MessageValues{.setFlags = flag} : MessageValues{.clearFlags = flag};
}

// Returns the last link in angle brackets of a List-* header.
std::string LinkOfListHeader(std::string_view value) {
    const std::size_t start = value.rfind('<'), end = value.find('>', start);
    if (end != value.npos) value = value.substr(start + 1, end - start - 1);
    std::string link(value);
    std::erase_if(link, IsSpace);                              // left over from folding
    return link.find(':') == link.npos ? std::string() : link; // "NO" means that there is none
}

// Groups the numbers by folder, in the order of each folder's first message.
std::vector<std::pair<std::uint32_t, std::vector<MessageNumber>>> ByFolder(
    const std::vector<MessageId>& messages) {
    std::vector<std::pair<std::uint32_t, std::vector<MessageNumber>>> groups;
    std::map<std::uint32_t, std::size_t> places;
    for (const MessageId message : messages) {
        const auto [place, isNew] = places.try_emplace(message.folder, groups.size());
        if (isNew) groups.emplace_back().first = message.folder;
        groups[place->second].second.push_back(message.number);
    }
    return groups;
}

}

const Command<MessageCommands> MessageCommands::kCommands[] = {
    {"DelMoveNextMsg"_id, &MessageCommands::DeleteSelected, &MessageCommands::CanAnnotate},
    {"PrintSetup"_id, &MessageCommands::PrintSetup},
    {"ExtractAllFiles"_id, &MessageCommands::SaveAttachments, &MessageCommands::CanSaveAttachments},
    {"ExtractAllFilesTo"_id, &MessageCommands::SaveAttachments, &MessageCommands::CanSaveAttachments},
    {"FolderColourGroup"_id, &MessageCommands::SetFolderColour, &MessageCommands::HasFolder},
    {"MailListActionArchive"_id, &MessageCommands::MailListAction, &MessageCommands::HasListHeader},
    {"MailListActionHelp"_id, &MessageCommands::MailListAction, &MessageCommands::HasListHeader},
    {"MailListActionOwner"_id, &MessageCommands::MailListAction, &MessageCommands::HasListHeader},
    {"MailListActionPost"_id, &MessageCommands::MailListAction, &MessageCommands::HasListHeader},
    {"MailListActionSub"_id, &MessageCommands::MailListAction, &MessageCommands::HasListHeader},
    {"MailListActionUnsub"_id, &MessageCommands::MailListAction, &MessageCommands::HasListHeader},
    {"MessageAction"_id, &MessageCommands::MessageAction, &MessageCommands::HasSelection},
    {"MessageAltDelete"_id, &MessageCommands::DeleteSelected, &MessageCommands::CanAnnotate},
    {"MessageDelete"_id, &MessageCommands::DeleteSelected, &MessageCommands::CanAnnotate},
    {"MessageFollow"_id, &MessageCommands::Follow, &MessageCommands::HasCurrent},
    {"MessageHoldBack"_id, &MessageCommands::ReleaseOrHoldBack, &MessageCommands::CanRelease},
    {"MessageMarkRead"_id, &MessageCommands::Mark, &MessageCommands::CanAnnotate},
    {"MessageMarkUnread"_id, &MessageCommands::Mark, &MessageCommands::CanAnnotate},
    {"MessageMove"_id, &MessageCommands::MoveOrCopy, &MessageCommands::HasSelection},
    {"MessagePark"_id, &MessageCommands::Mark, &MessageCommands::CanMark},
    {"MessageRelease"_id, &MessageCommands::ReleaseOrHoldBack, &MessageCommands::CanRelease},
    {"MessageUndelete"_id, &MessageCommands::DeleteSelected, &MessageCommands::CanAnnotate},
    {"MessageUnpark"_id, &MessageCommands::Mark, &MessageCommands::CanMark},
    {"MoreTags"_id, &MessageCommands::EditTags, &MessageCommands::CanAnnotate},
    {"MsgColourGroup"_id, &MessageCommands::SetColour, &MessageCommands::CanAnnotate},
    {"MsgPriority"_id, &MessageCommands::SetPriority, &MessageCommands::CanMark},
    {"MsgTags"_id, &MessageCommands::ToggleTags, &MessageCommands::CanAnnotate},
    {"OpenMessage"_id, &MessageCommands::Open, &MessageCommands::CanOpen},
    {"ResendMessage"_id, &MessageCommands::Resend, &MessageCommands::CanResend},
    {"ThreadAction"_id, &MessageCommands::ThreadAction, &MessageCommands::HasSelection},
    {"ViewMemoAuto"_id, &MessageCommands::ToggleMemo},
    {"mMsgFlagFlagged"_id, &MessageCommands::Mark, &MessageCommands::CanMark},
    {"mMsgFlagForwarded"_id, &MessageCommands::Mark, &MessageCommands::CanMark},
    {"mMsgFlagParked"_id, &MessageCommands::Mark, &MessageCommands::CanMark},
    {"mMsgFlagReplied"_id, &MessageCommands::Mark, &MessageCommands::CanMark},
    {"mMsgFlagUnread"_id, &MessageCommands::Mark, &MessageCommands::CanMark},
};

MessageCommands::MessageCommands(TMessageListFrame& frame)
    : frame_(frame),
      services_(frame.GetServices()),
      runner_(*this, frame.Commands(), kCommands),
      captions_(frame.Commands()) {
    for (const NameId query : kQueries) frame.Commands().AddDynamicProvider(query, this);
    watchers_.push_back(frame.stateChanged.Watch([this] { Publish(); }));
}

MessageCommands::~MessageCommands() {
    for (const NameId query : kQueries) frame_.Commands().RemoveDynamicProvider(query);
}

// State

void MessageCommands::Publish() {
    const decltype(runner_)::Quiet quiet(runner_);
    TPropertyCollection& commands = frame_.Commands();
    const Ref<const ListEntry> entry(frame_.Model().GetFirstSelectedMessage());
    const auto groupValue = [this](std::int32_t key) -> PropertyValue {
        return services_.store.ColorGroups().IndexOfKey(key) > 0 ? std::uint32_t(key) : 0;
    };
    if (std::exchange(published_, entry) != entry) {
        const MessageId id = entry ? IdOf(entry->Key()) : MessageId();
        const Ref<TMailMessage> message = frame_.ReadMessage(id);
        const TTagList tags(services_.tags, message ? message->Get(MessageField::Tags) : std::string_view());
        const std::vector<PropertyValue> ids(tags.GetIds().begin(), tags.GetIds().end());
        if (std::exchange(publishedTags_, ids) != ids) commands.RefreshDynamic("MsgTags"_id);
        commands.FindProperty("MsgTags"_id)->SetSelection(publishedTags_);
        for (const FlagCommand& each : kFlagCommands)
            if (each.isCheckBox) commands.SetBool(each.command, entry && entry->Is(each.flag) == each.sets);
        const int priority = entry ? entry->priority : 0;
        commands.SetInt("MsgPriority"_id, priority > 0   ? "HighPty"_id
                                          : priority < 0 ? "LowPty"_id
                                                         : "NormalPty"_id);
        commands.SetInt("MsgColourGroup"_id, groupValue(entry ? entry->colour : 0));
        ReadListHeaders(id);
    }
    const bool isInOutbox = IsInOutbox();
    if (commands.FindProperty("MessageRelease"_id)->IsVisible() != isInOutbox)
        commands.RefreshDynamic("ThreadKeeping"_id);
    commands.SetVisible({"MessageRelease"_id, "MessageHoldBack"_id}, isInOutbox);
    const bool isDeleted = entry && entry->Is(MessageFlag::Deleted);
    commands.SetVisible({"MessageDelete"_id}, !isDeleted);
    commands.SetVisible({"MessageUndelete"_id}, isDeleted);
    const TMLHolders::Holder& holder = frame_.Model().Holder();
    commands.SetVisible({"MessageFollow"_id}, holder && holder->MayOverlap());
    const TMailFolder* selected = frame_.GetSelection().Folder();
    if (selected)
        commands.SetInt("FolderColourGroup"_id, groupValue(selected->Get(FolderProperty::ColourGroup)));
    const TMailFolder* folder = entry ? services_.store.FindFolderByNumber(entry->Folder()) : selected;
    if (folder && !folder->IsRoot()) ShowDeleteCaptions(*folder);
    runner_.UpdateEnabled();
}

void MessageCommands::ShowDeleteCaptions(const TMailFolder& folder) {
    // Asking for the targets would create a missing Trash, which must wait until something is deleted.
    const TUser& account = folder.Account();
    const bool isTrashOnServer =
        account.GetProtocol() == MailProtocol::Imap && account.Get(AccountProperty::ImapServerTrash);
    if (!folder.Tree().Trash() && !isTrashOnServer) {
        for (const NameId command : {"MessageDelete"_id, "MessageAltDelete"_id}) captions_.Set(command, {});
        return;
    }
    const auto hintOf = [](const DeleteTarget& target) {
        return FormatText(NamedText::ListDeleteToHint, ShownName(*target.folder));
    };
    const DeleteTarget usual = folder.GetDeleteTarget(false), other = folder.GetDeleteTarget(true);
    if (usual.folder)
        captions_.Set("MessageDelete"_id, {}, hintOf(usual));
    else if (other.folder)
        captions_.Set("MessageDelete"_id, GetLng(NamedText::ListMarkDeleted),
                      GetLng(NamedText::ListMarkDeletedHint));
    else
        captions_.Set("MessageDelete"_id, {});
    if (other.folder)
        captions_.Set("MessageAltDelete"_id, FormatText(NamedText::ListDeleteTo, ShownName(*other.folder)),
                      hintOf(other));
    else
        captions_.Set("MessageAltDelete"_id, {});
}

void MessageCommands::ReadListHeaders(MessageId message) {
    constexpr std::uint64_t kMaxHeader = 32 * 1024;
    listLinks_.clear();
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
    if (!folder) return;
    const auto body = folder->OpenBase()->FindBody(message.number, TUnixMsgBase::Need::Unverified);
    if (!body) return;
    const std::string start =
        body->file->ReadExactly(body->offset, std::min(body->size, kMaxHeader)).ValueOr({});
    HeaderBlock header;
    header.Read(start);
    for (const auto& each : kListHeaders)
        if (std::string link = LinkOfListHeader(header.Fields().Raw(each.header)); !link.empty())
            listLinks_[each.command] = std::move(link);
}

std::vector<DynamicItem> MessageCommands::Items(NameId query) {
    std::vector<DynamicItem> items;
    if (query == "MsgTags"_id) {
        std::vector<PropertyValue> tags = publishedTags_;
        for (const TagNumber recent : services_.tags.GetRecentTags())
            if (std::ranges::count(tags, recent) == 0) tags.push_back(recent);
        if (tags.empty()) return {{.value = kNoTag, .caption = GetLng(NamedText::NoTags)}};
        for (const PropertyValue tag : tags)
            items.push_back(
                {.value = tag, .caption = services_.tags.GetTagName(static_cast<TagNumber>(tag))});
        return items;
    }
    if (query == "ThreadKeeping"_id) {
        const bool isInOutbox = IsInOutbox();
        return {
            {.value = kPark,
             .caption = GetLng(isInOutbox ? NamedText::MHoldBackAsADraft : NamedText::MKeepFromDeletion),
             .image = isInOutbox ? "mail_mark_task"_id : "window_pin"_id},
            {.value = kUnpark,
             .caption = GetLng(isInOutbox ? NamedText::MReleaseForSending : NamedText::MDoNotKeepAnyLonger),
             .image = isInOutbox ? "mail_queue"_id : "window_unpin"_id}};
    }
    for (const TColorGroup& group : services_.store.ColorGroups().Groups()) {
        DynamicItem item{.value = items.empty() ? 0 : group.GetKey(), .caption = group.GetCaption()};
        for (const std::int32_t stored :
             {group.GetFontColor(RowState::Normal), group.GetBackColor(RowState::Normal)})
            if (const QColor color = ColorOfStored(stored); color.isValid())
                item.color = ColorValue{color.rgb() & RGB_MASK};
        const std::uint8_t style = group.GetFontStyle(RowState::Normal);
        item.font.bold = bool(style & FontStyle::Bold);
        item.font.italic = bool(style & FontStyle::Italic);
        item.font.underline = bool(style & FontStyle::Underline);
        item.font.strikeOut = bool(style & FontStyle::StrikeOut);
        const QFont font = FontOfGroup(group, QFont(), false);
        if (group.useCustomFont && !group.customFontName.empty())
            item.font.name = font.family().toStdString();
        if (group.GetFontPercent() != 100) item.font.size = std::max(1, qRound(font.pointSizeF()));
        items.push_back(std::move(item));
    }
    return items;
}

bool MessageCommands::HasSelection(NameId) const { return frame_.Tree().Nodes().SelectedCount() > 0; }
bool MessageCommands::HasCurrent(NameId) const { return bool(frame_.CurrentMessage()); }

// After a message was taken away, the next one has the focus, but is not selected.
bool MessageCommands::CanOpen(NameId command) const {
    const TXTVNodes& nodes = frame_.Tree().Nodes();
    return HasCurrent(command) || (nodes.SelectedCount() == 0 && frame_.Tree().isVisible() &&
                                   frame_.Model().EntryAt(nodes.GetFocused()));
}

bool MessageCommands::HasListHeader(NameId command) const { return listLinks_.contains(command); }

bool MessageCommands::HasFolder(NameId) const {
    const TMailFolder* folder = frame_.GetSelection().Folder();
    return folder && !folder->IsRoot();
}

bool MessageCommands::IsInOutbox() const {
    const Ref<FolderHandle> folder = published_ ? services_.store.FindHandle(published_->Folder()) : nullptr;
    return folder && folder->IsOutbox();
}

bool MessageCommands::CanMark(NameId command) const { return CanAnnotate(command) && !IsInOutbox(); }

bool MessageCommands::CanResend(NameId command) const { return HasSelection(command) && !IsInOutbox(); }

bool MessageCommands::CanRelease(NameId command) const {
    return HasSelection(command) && IsInOutbox() && !published_->Is(MessageFlag::Deleted);
}

// A message file is shown through a temporary copy, which is lost with its window. The file does not change.
bool MessageCommands::CanAnnotate(NameId command) const {
    const TMailFolder* folder = frame_.GetFolder();
    // Nothing is left to delete permanently.
    const bool isDone =
        command == "MessageAltDelete"_id && published_ && published_->Is(MessageFlag::Deleted);
    return HasSelection(command) && !isDone && !(folder && folder->IsTemporary());
}

// Actions

bool MessageCommands::RunOnMessages(const Messages& messages, const MakeAction& make,
                                    const ReportDone& report) {
    std::vector<MailActions::Action> actions;
    for (const auto& [number, numbers] : ByFolder(messages)) {
        TMailFolder* folder = services_.store.FindFolderByNumber(number);
        if (!folder || !folder->Account().IsAccessible()) continue;
        const auto action = make(*folder, numbers);
        if (!action) {
            ShowError(&frame_, action.error());
            return false;
        }
        if (*action) actions.push_back(*action);
    }
    const auto left = std::make_shared<std::size_t>(actions.size());
    // A moment's work needs no window. The list may be closed before the work is done.
    std::optional<TTaskExecProcessor> progress;
    if (messages.size() > kManyMessages) progress.emplace(&services_.window.Widget());
    const Ref<TTaskUpdater> updater = progress ? progress->Updater() : Ref<TTaskUpdater>();
    if (updater) updater->Notify(Progress::FolderCount, static_cast<std::int64_t>(actions.size()));
    auto* tasks = services_.interfaces.Find<UserTasks>();
    const auto asked = std::make_shared<AskedOnce>(services_.prompts);
    for (const MailActions::Action& action : actions) {
        action->askUser = [asked](const std::string& question) { return asked->Allows(question); };
        // The messages are hidden in all lists.
        const std::vector<TMessageListFrame*>& frames = frame_.Lists().Frames();
        const std::vector<QPointer<TMessageListFrame>> lists(frames.begin(), frames.end());
        const auto finish = [lists, folder = action->Folder()->FolderNumber(), progress, updater, left,
                             report, &interfaces = services_.interfaces](const ActionResult& result) {
            if (updater) updater->Notify(Progress::FolderDone, 1);
            if (--*left == 0 && progress) progress->Finish();
            if (auto* running = interfaces.Find<UserTasks>()) running->RunEnded();
            Messages staying, done;
            for (const auto* problems : {&result.refused, &result.failed})
                for (const auto& problem : *problems) staying.push_back({folder, problem.number});
            for (const MessageNumber number : result.done) done.push_back({folder, number});
            for (const QPointer<TMessageListFrame>& frame : lists) {
                if (!frame) continue;
                frame->Model().TakeBack(staying);
                // The list learns of a removal a moment later. If the server has refused it by then, it may
                // never learn of it. What it has seen go and come back was restored on purpose, and what is
                // not leaving yet may be deleted meanwhile.
                const auto stays = [frame](MessageId id) { return !frame->Model().IsLeaving(id); };
                Messages leaving = done;
                std::erase_if(leaving, stays);
                if (leaving.empty()) continue;
                QTimer::singleShot(std::chrono::seconds(5), frame.data(), [frame, leaving, stays]() mutable {
                    std::erase_if(leaving, stays);
                    frame->Model().TakeBack(leaving);
                });
            }
            if (report && !done.empty()) report(folder, done.size());
            const std::string problem = result.stopped ? std::string() : result.FirstProblem();
            if (!problem.empty()) TellUser(problem);
        };
        const std::string name =
            FormatText(NamedText::ListChangingMessages,
                       MessageCountText(static_cast<std::int64_t>(action->MessageCount())).toStdString(),
                       action->Folder()->DisplayName());
        const auto run = services_.actions.Run(action, finish, updater);
        if (tasks) tasks->Add(name, run);
    }
    return true;
}

void MessageCommands::SetValues(const Messages& messages, const MessageValues& values) {
    if (const TMailFolder* folder = frame_.GetFolder(); folder && folder->IsTemporary()) return;
    RunOnMessages(messages, [&](TMailFolder& folder, auto numbers) {
        return services_.actions.SetValues(folder, numbers, values);
    });
    if (values.clearFlags & MessageFlag::Read) frame_.Lists().KeepUnread(messages);
}

void MessageCommands::SetSelected(const MessageValues& values) {
    if (const Messages messages = Selected(); !messages.empty()) SetValues(messages, values);
}

void MessageCommands::Release(const Messages& messages) {
    AskBeforeRelease(services_, frame_, messages, [this, messages] {
        RunOnMessages(messages, [&](TMailFolder& folder, auto numbers) {
            return folder.Handle()->IsOutbox() ? services_.actions.Release(folder.Handle(), numbers)
                                               : nullptr;
        });
    });
}

void MessageCommands::ReleaseOrHoldBack(TProperty& command) {
    if (command.Id() != "MessageRelease"_id) return SetSelected({.setFlags = MessageFlag::Parked});
    if (const Messages messages = Selected(); !messages.empty()) Release(messages);
}

void MessageCommands::ToggleFlag(const ListEntry& message, std::uint32_t flag) {
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.Folder());
    // A click must not decide whether a message is sent.
    if (flag == MessageFlag::Parked && folder && folder->IsOutbox()) return;
    SetValues({IdOf(message.Key())}, FlagValues(flag, !message.Is(flag)));
}

void MessageCommands::Mark(TProperty& command) {
    const FlagCommand& row = *std::ranges::find(kFlagCommands, command.Id(), &FlagCommand::command);
    SetSelected(FlagValues(row.flag, row.isCheckBox ? command.GetBool() == row.sets : row.sets));
}

void MessageCommands::SetPriority(TProperty& priority) {
    const auto chosen = NameId(priority.GetInt());
    SetSelected({.priority = chosen == "HighPty"_id ? 1 : chosen == "LowPty"_id ? -1 : 0});
}

void MessageCommands::SetColour(TProperty& group) { SetSelected({.colour = std::int32_t(group.GetInt())}); }

void MessageCommands::SetFolderColour(TProperty& group) {
    TMailFolder* folder = frame_.GetSelection().Folder();
    if (!folder) return;
    folder->Set(FolderProperty::ColourGroup, std::int32_t(group.GetInt()));
    if (const Status saved = folder->Save(); !saved) ShowError(&frame_, saved.error());
}

void MessageCommands::ChangeTags(const Messages& messages, const TTagList& before, const TTagList& after) {
    TTagList added(services_.tags), removed(services_.tags);
    added.Merge(after);
    added.RemoveTags(before);
    removed.Merge(before);
    removed.RemoveTags(after);
    services_.tags.NoteTagsUsed(added.GetIds());
    for (const TTagList* tags : {&added, &removed}) {
        const auto change = tags == &added ? MailActions::TagChange::Add : MailActions::TagChange::Remove;
        if (tags->GetIds().empty()) continue;
        RunOnMessages(messages, [&](TMailFolder& folder, auto numbers) {
            return services_.actions.ChangeTags(folder, numbers, change, tags->GetText());
        });
    }
}

void MessageCommands::ToggleTags(TProperty& tags) {
    TTagList before(services_.tags), after(services_.tags);
    for (const PropertyValue tag : std::exchange(publishedTags_, tags.Selection()))
        before.Add(static_cast<TagNumber>(tag));
    std::erase(publishedTags_, PropertyValue(kNoTag)); // The entry "( None )" stands for no tag.
    for (const PropertyValue tag : publishedTags_) after.Add(static_cast<TagNumber>(tag));
    if (const Messages messages = Selected(); !messages.empty()) ChangeTags(messages, before, after);
}

void MessageCommands::EditTags(TProperty&) {
    const Messages messages = Selected();
    if (messages.empty()) return;
    const auto before = MakeRef<TTagList>(services_.tags);
    VisitMessages(
        services_, frame_, messages,
        [before, &tags = services_.tags](MessageId, const TMailMessage& message) {
            before->Merge(TTagList(tags, message.Get(MessageField::Tags)));
        },
        [this, messages, before](bool isComplete) {
            std::string text = before->GetText();
            if (isComplete && frame_.Lists().EditTags(text, {}, &frame_))
                ChangeTags(messages, *before, TTagList(services_.tags, text));
        });
}

void MessageCommands::ToggleMemo(TProperty& isShown) { frame_.Lists().ShowMemoWindow(isShown.GetBool()); }

bool MessageCommands::CanSaveAttachments(NameId) const {
    const auto count = frame_.Tree().Nodes().SelectedCount();
    return count > 1 || (count == 1 && published_ && published_->HasAttachments());
}

void MessageCommands::SaveAttachments(TProperty& command) {
    const bool asksWhere = command.Id() == "ExtractAllFilesTo"_id;
    const Messages messages = Selected();
    if (messages.empty()) return;
    if (frame_.Viewer() && messages == Messages{frame_.Viewer()->ShownMessage()}) {
        TProperty* save = frame_.ViewerCommands()->FindProperty(asksWhere ? "SaveAllAttachmentsTo"_id
                                                                          : "SaveAllAttachments"_id);
        if (save && save->IsEnabled()) return save->Fire();
    }
    if (auto* windows = services_.interfaces.Find<FolderWindows>())
        windows->ExtractAttachments(frame_.window(), messages, asksWhere);
}

void MessageCommands::DeleteSelected(TProperty& command) {
    const bool alternative =
        command.Id() == "MessageAltDelete"_id || (command.Id() == "MessageDelete"_id && IsShiftHeld());
    const Messages messages = Selected();
    if (messages.empty()) return;
    bool isConfirmed = false;
    if (const std::size_t hidden = HasSelectedGroup() ? 0 : CountHiddenUnread(messages); hidden > 0) {
        isConfirmed = AskToConfirm(
            &frame_,
            FormatText(NamedText::ListDeleteCollapsed, MessageCountText(std::ssize(messages)).toStdString(),
                       FormatCount(hidden)),
            Buttons::YesNo, Answer::No);
        if (!isConfirmed) return;
    }
    Delete(messages, alternative,
           command.Id() == "DelMoveNextMsg"_id && NameId(command.GetInt()) == "prev"_id, isConfirmed);
}

bool MessageCommands::HasSelectedGroup() const {
    const auto& nodes = frame_.Tree().Nodes();
    return std::ranges::any_of(nodes.GetSelected(), [&](TreeNode node) { return nodes.IsFullRow(node); });
}

std::size_t MessageCommands::CountHiddenUnread(const Messages& messages) const {
    const TXTMessages& model = frame_.Model();
    return std::ranges::count_if(messages, [&](MessageId message) {
        const TreeNode node = model.NodeOf(KeyOf(message));
        const ListEntry* entry = model.EntryAt(node);
        return entry && entry->IsUnread() && !entry->Is(MessageFlag::Deleted) && !model.IsLeaving(message) &&
               !frame_.Tree().Nodes().IsSelected(node);
    });
}

bool MessageCommands::ConfirmInViewer(std::size_t count) const {
    if (!frame_.Viewer() || !frame_.Tree().isVisible() ||
        !frame_.Viewer()->Widget().isAncestorOf(frame_.window()->focusWidget()))
        return true;
    Confirmations confirmations(services_.config, services_.prompts);
    const bool isOneRow = frame_.Tree().Nodes().SelectedCount() == 1;
    if (count == 1 || (isOneRow && !confirmations.IsAsked(Confirmation::DeleteFromPreview)))
        return confirmations.Confirm(Confirmation::DeleteFromPreview, Buttons::YesNo);
    const std::string messages = MessageCountText(static_cast<std::int64_t>(count)).toStdString();
    return AskToConfirm(&frame_, FormatText(NamedText::ListDeleteSeveral, messages), Buttons::YesNo,
                        Answer::No);
}

void MessageCommands::Delete(Messages messages, bool alternative, bool focusPrevious, bool isConfirmed) {
    TXTMessages& model = frame_.Model();
    const TMLHolders::Holder holder = model.Holder();
    Messages undeleted, parked, deleted;
    for (const MessageId message : messages)
        if (const ListEntry* entry = holder ? holder->Find(KeyOf(message)) : nullptr;
            entry && !model.IsLeaving(message))
            (entry->Is(MessageFlag::Deleted)  ? undeleted
             : entry->Is(MessageFlag::Parked) ? parked
                                              : deleted)
                .push_back(message);
    if (alternative) undeleted.clear(); // They are deleted permanently already.
    if (undeleted.empty() && parked.empty() && deleted.empty()) return;

    Confirmations confirmations(services_.config, services_.prompts);
    if (HasSelectedGroup()) {
        isConfirmed |= confirmations.IsAsked(Confirmation::DeleteGroups);
        if (!confirmations.Confirm(Confirmation::DeleteGroups, Buttons::YesNo)) return;
    }
    if (!parked.empty()) {
        const Answer answer = confirmations.Ask(Confirmation::DeleteParked, Buttons::YesNoCancel);
        if (answer != Answer::Yes && answer != Answer::No) return;
        if (answer == Answer::No) parked.clear();
    }
    deleted.insert(deleted.end(), parked.begin(), parked.end());
    if (!isConfirmed && !deleted.empty() && !ConfirmInViewer(deleted.size())) return;

    const auto how = alternative ? MailActions::DeleteHow::Alternative : MailActions::DeleteHow::AsSet;
    const bool isStarted = RunOnMessages(
        deleted,
        [&](TMailFolder& folder, auto numbers) -> Result<MailActions::Action> {
            const auto action =
                services_.actions.CreateMsgDeleteAction(folder, numbers, how, !parked.empty());
            if (action && !*action)
                return Error(FormatText(NamedText::ListNoDeleteAction, folder.GetDisplayName()));
            return action;
        },
        [alternative, &services = services_](std::uint32_t number, std::size_t count) {
            const TMailFolder* folder = services.store.FindFolderByNumber(number);
            if (!folder) return;
            const TMailFolder* target = folder->GetDeleteTarget(alternative).folder;
            const QString messages = MessageCountText(static_cast<std::int64_t>(count));
            // Some servers keep nothing that is deleted from their Trash.
            const auto deletedHere = folder->GetSpecialUse() == SpecialUse::Trash
                                         ? NamedText::ListDeletedFromTrash
                                         : NamedText::ListMarkedDeleted;
            services.window.ShowStatus(
                target ? Lng(NamedText::ListMovedTo, target->GetDisplayName(), messages.toStdString())
                       : Lng(deletedHere, messages.toStdString()));
        });
    if (!isStarted) return;
    if (model.Holder() == holder) model.MarkLeaving(deleted, focusPrevious);
    frame_.Lists().HideLeaving(deleted);
    RunOnMessages(undeleted, [&](TMailFolder& folder, auto numbers) -> Result<MailActions::Action> {
        if (auto action = services_.actions.SetValues(folder, numbers, {.clearFlags = MessageFlag::Deleted}))
            return action;
        return Error(FormatText(NamedText::ListNoFlagAction, folder.GetDisplayName()));
    });
}

void MessageCommands::MoveOrCopy(TProperty& isCopy) {
    const bool move = isCopy.GetInt() == 0;
    if (const Messages messages = Selected(); !messages.empty()) AskAndTransfer(messages, move);
}

void MessageCommands::AskAndTransfer(const Messages& messages, bool move) {
    if (messages.empty()) return;
    FolderRequest request{.initial = services_.store.FindFolderByNumber(messages.front().folder),
                          .caption = Lng(move ? NamedText::ListMoveTo : NamedText::ListCopyTo),
                          .flags = sfRequireFolder | sfNoVirtual | sfExpandAsTree | sfNoKind5};
    if (!move) request.flags |= sfClipboardButton;
    if (services_.settings.Get<"CopyToOutboxProhibited">()) request.flags |= sfNoOutbox;
    const std::optional<FolderChoice> choice = SelectFolders(&frame_, services_.store, request);
    if (choice && choice->toClipboard) return CopyLinks();
    if (choice && choice->folder) Transfer(messages, *choice->folder, move);
}

void MessageCommands::Transfer(Messages messages, TMailFolder& target, bool move) {
    const std::set<MessageId> deleted = FindDeleted(messages);
    if (!target.Handle()->IsOutbox() || services_.settings.Get<"CopyToOutboxProhibited">())
        return TransferTo(std::move(messages), deleted, target, move, false);
    const std::uint32_t number = target.Number();
    std::erase_if(messages, [&](MessageId message) { return message.folder == number; });
    AskBeforeQueuing(services_, frame_, messages,
                     [this, deleted, number, move](const Messages& own, const Messages& others) {
                         // The folder may be gone meanwhile.
                         TMailFolder* present = services_.store.FindFolderByNumber(number);
                         if (present && !others.empty()) TransferTo(others, deleted, *present, move, true);
                         if (present) TransferTo(own, deleted, *present, move, false);
                     });
}

std::set<MessageId> MessageCommands::FindDeleted(const Messages& messages) const {
    std::set<MessageId> deleted;
    const TMLHolders::Holder holder = frame_.Model().Holder();
    for (const MessageId message : messages)
        if (const ListEntry* entry = holder ? holder->Find(KeyOf(message)) : nullptr;
            entry && entry->Is(MessageFlag::Deleted))
            deleted.insert(message);
    return deleted;
}

void MessageCommands::TransferTo(Messages messages, const std::set<MessageId>& deleted, TMailFolder& target,
                                 bool move, bool sends) {
    TXTMessages& model = frame_.Model();
    std::erase_if(messages, [&](MessageId message) {
        return message.folder == target.Number() || model.IsLeaving(message);
    });
    const auto firstDeleted = std::ranges::stable_partition(
        messages, [&](MessageId message) { return !deleted.contains(message); });
    const TMailFolder* trash = target.Tree().Trash();
    const bool isTrash = trash && target.IsSelfOrBelow(*trash);
    // The messages may come from several folders.
    const auto showDone = [move, number = target.Number(), all = std::make_shared<std::size_t>(0),
                           &services = services_](std::uint32_t, std::size_t count) {
        *all += count;
        if (const TMailFolder* folder = services.store.FindFolderByNumber(number))
            services.window.ShowStatus(Lng(move ? NamedText::ListMovedTo : NamedText::ListCopiedTo,
                                           folder->GetDisplayName(),
                                           MessageCountText(static_cast<std::int64_t>(*all)).toStdString()));
    };
    const auto transfer = [&](const Messages& some, const MessageValues& values) {
        // "Keep" spares messages from rules and cleanups, not from the user. Emptying the Trash spares them
        // too, so there the mark would keep them for ever.
        const CopyOptions options{.move = move, .force = true, .unpark = move && isTrash, .values = values};
        return RunOnMessages(
            some,
            [&](TMailFolder& folder, auto numbers) -> Result<MailActions::Action> {
                if (auto action = services_.actions.CreateMsgCopyAction(folder, target, numbers, options)) {
                    action->mayQueue = sends;
                    return action;
                }
                return Error(FormatText(NamedText::ListNoCopyAction, folder.GetDisplayName(),
                                        target.GetDisplayName()));
            },
            showDone);
    };
    const Messages restored(firstDeleted.begin(), firstDeleted.end());
    messages.erase(firstDeleted.begin(), firstDeleted.end());
    if (transfer(messages, {}) && move) {
        model.MarkLeaving(messages, false);
        frame_.Lists().HideLeaving(messages);
    }
    if (!restored.empty()) transfer(restored, {.clearFlags = MessageFlag::Deleted});
}

void MessageCommands::ThreadAction(TProperty& action) {
    const PropertyValue chosen = action.GetInt();
    const bool alternative = IsShiftHeld();
    if (!frame_.AwaitSelection()) return;
    const Messages messages = frame_.Model().CollectThreadMessages();
    if (chosen == kCopy || chosen == kMove) AskAndTransfer(messages, chosen == kMove);
    if (chosen == kDelete && CanAnnotate(action.Id())) Delete(messages, alternative);
    if (chosen == kRead || chosen == kUnread)
        SetValues(messages, FlagValues(MessageFlag::Read, chosen == kRead));
    if (chosen == kUnpark && IsInOutbox())
        Release(messages);
    else if (chosen == kPark || chosen == kUnpark)
        SetValues(messages, FlagValues(MessageFlag::Parked, chosen == kPark));
}

void MessageCommands::Open(TProperty&) {
    const TXTVNodes& nodes = frame_.Tree().Nodes();
    if (nodes.SelectedCount() == 0 && frame_.Model().EntryAt(nodes.GetFocused()))
        frame_.Model().SelectMessage(nodes.GetFocused());
    if (!frame_.AwaitSelection()) return;
    const Messages messages = frame_.Model().GetSelectedRows();
    if (messages.size() > kMaxOpenedUnasked &&
        !AskToConfirm(&frame_, FormatText(NamedText::ListOpenManyWindows, FormatCount(messages.size())),
                      Buttons::OkCancel, Answer::Cancel))
        return;
    const auto open = [&services = services_, &lists = frame_.Lists(), messages](std::size_t index,
                                                                                 const auto& next) {
        const MessageId message = messages[index];
        auto* editors = services.interfaces.Find<MessageEditors>();
        const Ref<FolderHandle> folder = services.store.FindHandle(message.folder);
        if (editors && folder && folder->IsOutbox())
            editors->Respond(Response::Edit, {message}, {});
        else
            lists.OpenMessage(message);
        next(true);
    };
    if (messages.size() == 1) return open(0, [](bool) {});
    OpenOneByOne(&services_.window.Widget(), Lng(NamedText::ListOpeningWindows), messages.size(), open);
}

void MessageCommands::Resend(TProperty&) {
    const Messages messages = Selected();
    if (messages.empty()) return;
    AskBeforeSendingAgain(services_, frame_, messages,
                          [this, deleted = FindDeleted(messages)](const auto& byOutbox) {
                              for (const auto& [number, outgoing] : byOutbox)
                                  if (TMailFolder* outbox = services_.store.FindFolderByNumber(number))
                                      TransferTo(outgoing, deleted, *outbox, true, true);
                          });
}

void MessageCommands::Rethread(MessageId parentId) {
    if (!frame_.AwaitSelection()) return;
    const Messages messages = frame_.Model().GetSelectedRows();
    const Ref<TMailMessage> parent = frame_.ReadMessage(parentId);
    if (messages.empty() || (parentId && !parent)) return;
    Prompt question;
    question.text = FormatText(parent ? NamedText::RethreadQuery : NamedText::CancelThreadQuery,
                               FormatCount(messages.size()));
    question.buttons = Buttons::OkCancel;
    question.icon = PromptIcon::Question;
    if (ShowConfirmation(&frame_, question) != Answer::Ok) return;
    RunOnMessages(messages, [&](TMailFolder& folder, auto numbers) {
        return services_.actions.SetParentMessage(folder.Handle(), numbers, parent.get());
    });
}

void MessageCommands::MessageAction(TProperty& property) {
    const NameId action = ResolveButton(NameId(property.GetInt()), GetHeldModifiers());
    if (auto* editors = services_.interfaces.Find<MessageEditors>())
        for (const auto& row : kResponses) {
            if (row.action != action) continue;
            const bool isAnswer =
                row.response <= Response::ReplyToAllWithoutQuotes || row.response == Response::EditAsNew;
            const Messages messages = isAnswer ? frame_.TakeAnswered() : Selected();
            if (messages.empty()) return;
            const auto respond = [&, focused = frame_.CurrentMessage()] {
                bool isCancelled = false;
                // The marked text belongs to the shown message alone. The others are quoted whole.
                Messages others = messages;
                const std::string marked =
                    row.quotesSelection && frame_.Viewer() ? frame_.Viewer()->SelectedText() : "";
                if (!marked.empty())
                    if (const MessageId shown = frame_.Viewer()->ShownMessage();
                        std::erase(others, shown) > 0)
                        isCancelled = !editors->Respond(row.response, {shown}, marked);
                if (!others.empty()) isCancelled |= !editors->Respond(row.response, others, {}, focused);
                return !isCancelled;
            };
            if (row.response == Response::Redirect) return void(respond());
            return frame_.Lists().RunAnswer(frame_.GetSelection(), respond);
        }
    for (const auto& [name, mode] : kSaveModes)
        if (name == action) {
            const Messages messages = Selected();
            return messages.empty() ? void() : SaveMessages(services_, messages, mode, &frame_);
        }
    auto* printer = services_.interfaces.Find<MessagePrinter>();
    if (!printer || (action != "MsgPrint"_id && action != "MsgPrintPreview"_id)) return;
    const Messages messages = Selected();
    if (messages.empty()) return;
    action == "MsgPrint"_id ? printer->Print(messages, &frame_) : printer->Preview(messages, &frame_);
}

void MessageCommands::PrintSetup(TProperty&) {
    const TMailFolder* folder = frame_.GetFolder();
    if (auto* printer = services_.interfaces.Find<DocumentPrinter>())
        printer->RunPrintSetup(folder ? folder->Number() : 0, &frame_);
}

void MessageCommands::Follow(TProperty&) { frame_.Lists().ShowMessage(frame_.CurrentMessage()); }

void MessageCommands::MailListAction(TProperty& command) {
    const auto found = listLinks_.find(command.Id());
    if (found == listLinks_.end()) return;
    const std::string link = found->second;
    const std::unique_ptr<TURLContainer> url = ParseURL(link);
    const auto* mail = dynamic_cast<const TURLMailTo*>(url.get());
    auto* editors = services_.interfaces.Find<MessageEditors>();
    const MessageId message{published_->Folder(), published_->number};
    if (!mail || !editors) return OpenLink(services_, link, &frame_, message);
    ComposeRequest request = RequestOfLink(*mail, message);
    // A list server may read the text as commands, so no template adds a greeting or signature.
    request.templateText = "";
    editors->Compose(request);
}

void MessageCommands::CopyLinks() {
    if (!frame_.AwaitSelection()) return;
    const Messages messages = frame_.Model().GetSelectedRows();
    std::map<std::uint32_t, std::string> paths;
    for (const MessageId id : messages)
        if (const auto [path, isNew] = paths.try_emplace(id.folder); isNew)
            if (const TMailFolder* folder = services_.store.FindFolderByNumber(id.folder))
                path->second = folder->GetPath();
    const auto lines = std::make_shared<std::string>();
    // What is copied meanwhile, here or in another program, stays on the clipboard.
    QObject::disconnect(clipboardChange_);
    const auto isOvertaken = std::make_shared<bool>(false);
    clipboardChange_ = QObject::connect(QApplication::clipboard(), &QClipboard::dataChanged, &frame_,
                                        [isOvertaken] { *isOvertaken = true; });
    VisitMessages(
        services_, frame_, messages,
        [lines, paths](MessageId id, const TMailMessage& message) {
            *lines += MakeMessageLink(message, paths.at(id.folder)).GetURL() + "\r\n";
        },
        [this, lines, isOvertaken, run = ++linkCopies_](bool isComplete) {
            if (run != linkCopies_) return;
            QObject::disconnect(clipboardChange_);
            if (isComplete && !*isOvertaken && !lines->empty())
                QApplication::clipboard()->setText(QString::fromStdString(*lines));
        });
}

bool MessageCommands::RunHotkeyRule(std::uint16_t key) {
    auto* offices = services_.interfaces.Find<filters::SortingOffices>();
    auto* runner = services_.interfaces.Find<filters::RuleRunner>();
    const TMailFolder* folder = frame_.GetFolder();
    if (!offices || !runner || !folder || !HasSelection(0)) return false;
    std::vector accounts{Ref(&folder->Account()), Ref(&services_.store.Root())};
    for (const auto& top : services_.store.GetOrder())
        if (const auto* account = std::get_if<Ref<TUser>>(&top)) accounts.push_back(*account);
    for (const Ref<TUser>& account : accounts) {
        const filters::RuleRef rule =
            account->IsAccessible() ? offices->GetRuleByShortcut(*account, key) : nullptr;
        if (!rule || !rule->isActive) continue;
        const filters::RuleRunner::Request request{
            .kinds = {}, .mode = filters::RunMode::Hotkey, .ruleUid = rule->uid, .ruleAccount = account};
        const Messages messages = Selected();
        if (messages.empty()) return true;
        frame_.Model().ExpectRemoval(messages);
        for (const auto& [number, numbers] : ByFolder(messages))
            if (const Ref<FolderHandle> handle = services_.store.FindHandle(number))
                runner->Start(handle, numbers, request);
        return true;
    }
    return false;
}

}
