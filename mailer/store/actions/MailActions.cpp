/*
 * Builds and starts actions that change mail, and repairs at startup the moves that were cut
 * short. The constructor connects the registry to the move journal and the tracker and registers
 * the tag actions. Other functions turn a wish, such as deleting, into an action, and Run hands it
 * to the executor, whose callbacks hold the action or task until its result has been read.
 * SettleInterruptedMoves joins these parts: it matches journal entries with folders and then
 * settles, finishes or drops each move.
 */
#include "store/actions/MailActions.h"

#include "core/DataFiles.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "store/actions/TextNames.h"

namespace mailer {

namespace {

constexpr DataFile kMoveJournal{"MOVES.JRN", "MOVES.EJN"};

// The originals may have been marked as deleted before the change was noted for their server.
ActionRegistry::Action DeleteAgain(const ActionRegistry& actions, const Ref<FolderHandle>& folder,
                                   std::span<const MessageNumber> numbers) {
    // Live messages and numbers without a record are left out. With 4 deleted, 5 live and 6 gone,
    // only 4 is flagged again; if none is left, the null result tells the caller that there is
    // nothing to run.
    std::vector<MessageNumber> deleted;
    FolderBase base = folder->OpenBase();
    for (const MessageNumber number : numbers)
        if (const auto record = base->GetRecord(number); record && !record->Live()) deleted.push_back(number);
    return deleted.empty() ? nullptr : actions.SetValues(folder, deleted, {.setFlags = MessageFlag::Deleted});
}

}

MailActions::MailActions(MailStore& store, TTagManager& tags, TaskExecutor& executor)
    : store_(store),
      executor_(executor),
      moveJournal_(store.Context().files,
                   store.Context().dataFolder / kMoveJournal.Name(store.Context().files.Enciphered())),
      tracker_(store) {
    // The base class is constructed before these two members, so it can only be given them here in
    // the body.
    SetMoveJournal(moveJournal_);
    SetTracker(tracker_);
    const auto add = [&](std::string_view name, TagChange change) {
        // The function outlives this constructor inside the registered actions. So `change` is
        // copied, while `tags` is held by reference and must live as long as those actions.
        const auto changeText = [&tags, change](std::string_view present, std::string_view given) {
            if (change == TagChange::RemoveAll) return std::string();
            TTagList list(tags, present);
            const TTagList other(tags, given);
            // If nothing changed, the text is returned exactly as it was, not as GetText would
            // write it.
            const bool changed = change == TagChange::Add ? list.Merge(other) : list.RemoveTags(other);
            return changed ? list.GetText() : std::string(present);
        };
        // Each request makes a new action, named as it was asked for, with its own copy of the
        // text function.
        RegisterMailAction(name, ActionKind::kLocal,
                           [changeText](std::string_view asked, const Ref<FolderHandle>& folder) -> Action {
                               auto action = std::make_shared<ChangeTagsAction>(std::string(asked), folder);
                               action->changeText = changeText;
                               return action;
                           });
    };
    add(ActionName::kAddTags, TagChange::Add);
    add(ActionName::kClearTags, TagChange::Remove);
    add(ActionName::kClearAllTags, TagChange::RemoveAll);
}

// Paths are compared as written, without asking the file system, so a different spelling of the
// same file does not match. Folders without a message base are passed over before their handle is
// used.
Ref<FolderHandle> MailActions::FindByBase(const std::filesystem::path& baseFile) const {
    std::vector<Ref<TUser>> accounts = store_.Accounts().All();
    accounts.emplace_back(&store_.Root());
    for (const Ref<TUser>& account : accounts)
        for (const TMailFolder* folder : store_.Folders(*account).All())
            if (folder->HasMessageBase() && folder->Handle()->BaseFile() == baseFile) return folder->Handle();
    return nullptr;
}

void MailActions::SettleInterruptedMoves() {
    const auto moves = moveJournal_.ReadInterrupted();
    // If the journal cannot be read, no move is touched and no entry is removed.
    if (!moves) return LogError("MoveJournal", moves.error().text);
    std::vector<Action> toFinish;
    for (const MoveJournal::Move& move : *moves) {
        // Either one is null if its folder is no longer found. Such a move is neither finished nor
        // settled, and its entry is simply removed below.
        const Ref<FolderHandle> source = FindByBase(move.source), target = FindByBase(move.target);
        if (source && target && target->IsServerFolder()) {
            // This removes the entry when it is done, and otherwise leaves it to the next start.
            if (const Action action = FinishMove(source, target, move)) toFinish.push_back(action);
            continue;
        }
        if (source && target)
            if (const Status settled = SettleMove(move, *source, *target); !settled)
                LogError("MoveJournal", settled.error().text);
        Action telling;
        if (source && target && source->IsServerFolder()) telling = DeleteAgain(*this, source, move.numbers);
        // The id is copied because the callback can run after `moves` is gone. The entry stays in
        // the journal until the action has ended, so a program that quits earlier meets it again
        // at the next start.
        const auto remove = [this, id = move.id](const ActionResult&) { moveJournal_.Remove(id); };
        telling ? void(Run(telling, remove)) : remove({});
    }
    // Started only after the loop, so that these actions do not change mail while other moves are
    // still being settled.
    for (const Action& action : toFinish) Run(action);
}

Result<MailActions::Action> MailActions::CreateMsgDeleteAction(TMailFolder& folder,
                                                               std::span<const MessageNumber> numbers,
                                                               DeleteHow how, bool evenParked) {
    const bool markRead = !folder.Account().Get(AccountProperty::KeepDeletedUnread);
    const DeleteTarget target = how == DeleteHow::MarkOnly ? DeleteTarget()
                                : how == DeleteHow::ToTrash
                                    ? folder.Tree().TrashTarget()
                                    : folder.GetDeleteTarget(how == DeleteHow::Alternative);
    Action action;
    // Deleting inside the target folder itself, for instance in the trash with ToTrash, cannot
    // move anything, so the messages are only marked there.
    if (target.mode == DeleteMode::MarkOnly || target.folder == &folder)
        action = SetValues(folder, numbers,
                           {.setFlags = MessageFlag::Deleted | (markRead ? MessageFlag::Read : 0),
                            .clearFlags = evenParked ? MessageFlag::Parked : 0});
    else if (target.folder)
        action = CreateMsgCopyAction(folder, *target.folder, numbers,
                                     {.move = true, .force = true, .unpark = true, .markRead = markRead});
    else
        return Error(ErrorKind::NotFound, FormatText(NamedText::NoDeletionFolder, folder.GetDisplayPath()));
    // Turns a null action into an error, so a successful result always holds an action that can be
    // run.
    if (!action)
        return Error(ErrorKind::Invalid, FormatText(NamedText::ActionNotAvailable, folder.GetDisplayPath()));
    return action;
}

std::optional<StoreAction::Origin> MailActions::FindOrigin(std::string_view link) const {
    const auto url = ParseURL(link);
    // The cast also gives null when the link could not be parsed, so that case and other kinds of
    // link leave here together.
    const auto* source = dynamic_cast<const TURLMsgID*>(url.get());
    if (!source) return std::nullopt;
    const std::uint32_t flags = EqualNoCase(source->action, "reply")     ? MessageFlag::Replied
                                : EqualNoCase(source->action, "forward") ? MessageFlag::Forwarded
                                                                         : 0;
    // The link is tracked only if its action is one of the two known ones; for others TrackLink is
    // not called.
    return flags == 0 ? std::nullopt : std::optional(StoreAction::Origin{tracker_.TrackLink(*source), flags});
}

std::shared_ptr<TaskRun> MailActions::Run(Action action, Done done, Ref<TTaskUpdater> updater) const {
    std::function<void()> report;
    // Copies the action before it is moved into the executor's list below, which keeps its result
    // alive for `done`. Without `done`, the report stays empty.
    if (done) report = [action, done = std::move(done)] { done(action->Result()); };
    return executor_.Execute({std::move(action)}, std::move(updater), std::move(report));
}

std::shared_ptr<TaskRun> MailActions::ChangeTracked(TrackedMessage message, MessageValues values,
                                                    ChangeDone done, bool isByReply) const {
    struct Task final : TSmallTask {
        std::function<Status(std::stop_token)> work;
        Status outcome;
        std::stop_source stop;
        void Execute() override { outcome = work(stop.get_token()); }
        bool Cancel() override { return stop.request_stop(); }
    };
    const auto task = std::make_shared<Task>();
    // The work uses `this`, so this object must outlive the task. Message and values are moved in
    // because the caller's variables are gone by the time it runs.
    task->work = [this, isByReply, message = std::move(message), values = std::move(values)](
                     std::stop_token stop) { return ChangeTrackedAndWait(message, values, isByReply, stop); };
    // The callback shares ownership of the task, so the outcome that Execute stored can still be
    // read here.
    return executor_.Execute({task}, {}, [task, done = std::move(done)] {
        if (done) done(task->outcome);
    });
}

void MailActions::Start(const Action& action) const {
    // A null action is ignored, so callers can pass on what a factory returned without checking
    // it.
    if (action) Run(action, ReportFailure);
}

}
