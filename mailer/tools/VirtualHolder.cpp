#include "tools/VirtualHolder.h"

#include <algorithm>
#include <set>

#include "core/CountText.h"
#include "core/Texts.h"
#include "filters/conditions/ConditionKinds.h"
#include "filters/sources/MsgMsgSource.h"
#include "imap/folders/ImapFolder.h"
#include "store/actions/FolderJobs.h"
#include "store/folders/MailStore.h"
#include "tools/TextNames.h"
#include "tools/VirtualFolder.h"
#include "tools/VirtualIndex.h"

namespace mailer::tools {

namespace {

using namespace msglist;
using filters::TMsgComplexFilter;
namespace fs = std::filesystem;

fs::path StateFolderOf(const TUser& account) { return account.GetHomeDir() / "virtual"; }

fs::path GetStateFileName(const TMailFolder& folder) {
    return StateFolderOf(folder.Account()) /
           std::to_string(static_cast<std::uint64_t>(folder.GetUniqueId())) / "msgs.dump";
}

// Returns false if the result may change with the time or the address books.
bool DependsOnlyOnMessage(const TMsgComplexFilter& condition) {
    using enum filters::ConditionType;
    bool isStable = true;
    condition.Transform([&](const filters::TBasicMsgFilter& plain) {
        for (const auto type : {Age, Date, TimeOfDay, TimeInterval, AddressBook, AddressBookEx, AddressGroup,
                                SourceFolder, ScreenSaver, Signature})
            isStable &= plain.Kind().type != type;
        return plain;
    });
    return isStable;
}

bool PassesFastSearch(const MessageRecord& record, std::int32_t wanted) {
    using namespace FastSearchFlag;
    const std::int32_t has = (record.Unread() ? Unread : 0) | (record.Is(MessageFlag::Parked) ? Parked : 0) |
                             (record.Is(MessageFlag::Flagged) ? Flagged : 0) |
                             (record.Is(MessageFlag::Replied) ? 0 : NotReplied) |
                             (record.HasAttachments() ? Attachments : 0);
    return (wanted & ~has & (Attachments * 2 - 1)) == 0;
}

// One version of a folder's tests, shared with the workers.
struct FolderTest {
    FolderTest(std::int32_t flags, std::string itsText)
        : fastSearch(flags),
          text(std::move(itsText)),
          condition(TMsgComplexFilter::Parse(text)),
          usesIndex(!condition.Members().empty() && DependsOnlyOnMessage(condition)),
          incomplete((condition.GetFlags() & filters::ConditionFlag::Content ? MessageFlag::SomeParts : 0) |
                     (condition.GetFlags() & filters::ConditionFlag::HeaderBlock ? MessageFlag::NoBody : 0)),
          index(text) {}

    const std::int32_t fastSearch;
    const std::string text;
    const TMsgComplexFilter condition;
    const bool usesIndex;
    const std::uint32_t incomplete; // Flags of messages that lack something of what the condition reads.
    TVFMessageIndex index;
    std::once_flag isLoaded;

    std::mutex mutex; // Guards the members below.
    bool isWatched = false;
    std::set<MessageKey> matching;
    // Messages that have stopped matching while the list is shown. They stay in it, but do not count.
    std::set<MessageKey> setAside;
    // Messages whose text is not stored here, and what their servers have answered.
    std::set<MessageKey> untested;
    std::map<MessageKey, bool> answers;
    std::string unanswered; // Why the condition could not be tested, for example because a group is missing.

    // Returns nothing for a message that could not be tested.
    std::optional<bool> FindAnswer(MessageKey key) {
        const std::lock_guard lock(mutex);
        const auto answer = answers.find(key);
        if (answer != answers.end()) return answer->second;
        untested.insert(key);
        return std::nullopt;
    }

    void NoteUnanswered(const Error& why) {
        const std::lock_guard lock(mutex);
        unanswered = why.text;
    }

    void NoteTested(MessageKey key) {
        const std::lock_guard lock(mutex);
        untested.erase(key);
    }

    // Records a result and returns whether the message is to be listed.
    bool Note(MessageKey key, bool matches) {
        const std::lock_guard lock(mutex);
        if (matches) {
            setAside.erase(key);
            if (isWatched) matching.insert(key);
        } else if (matching.erase(key) > 0) {
            setAside.insert(key);
        }
        return matches || setAside.contains(key);
    }
};

class TVFFilterHolder final : public TSMLHolder {
public:
    TVFFilterHolder(TMLHolders& registry, const HolderSource& source, const filters::SourceContext& context,
                    ServerSearch searchServer)
        : TSMLHolder(registry),
          folder_(source.folders.at(0)),
          context_(context),
          searchServer_(std::move(searchServer)) {}

    TMailFolder* GetFolder() const override { return registry_.Store().FindFolderByNumber(folder_); }

    void Follow() {
        if (!test_ && RenewTest()) TSMLHolder::Activate();
    }

    void Refresh() override {
        RenewTest();
        TSMLHolder::Refresh();
    }

    // Also tells why, or how many, messages could not be tested.
    std::optional<Error> LoadError() const override {
        if (auto error = TSMLHolder::LoadError()) return error;
        const TMailFolder* folder = GetFolder();
        if (!unanswered_.empty() && folder)
            return Error(FormatText(NamedText::SearchFolderFailed, folder->GetDisplayPath(), unanswered_));
        if (untested_ == 0 || !folder) return std::nullopt;
        return Error(
            FormatText(NamedText::SearchTextsMissing, folder->GetDisplayName(), FormatCount(untested_)));
    }

    void ProcessChange(const FolderChange& change) override {
        const TMailFolder* folder =
            change.folder == folder_ && change.settings && test_ ? GetFolder() : nullptr;
        const bool refreshedItself = refreshesItself_;
        if (folder) refreshesItself_ = folder->Get(VirtualProperty::AutoRefresh);
        if (folder && (folder->Get(VirtualProperty::FastSearch) != test_->fastSearch ||
                       ConditionOf(*folder) != test_->text || (refreshesItself_ && !refreshedItself)))
            Refresh();
        if (test_) ForgetUntested(change);
        TSMLHolder::ProcessChange(change);
    }

    // Returns the messages that count, without the given flags, by their folders.
    std::map<std::uint32_t, std::vector<MessageNumber>> GetMatching(std::uint32_t without) const {
        std::map<std::uint32_t, std::vector<MessageNumber>> found;
        ForEachMatching([&](const ListEntry& entry) {
            if (!entry.Is(without)) found[entry.Folder()].push_back(entry.number);
        });
        return found;
    }

    // Returns nothing unless the index is complete and worth keeping.
    std::optional<std::string> GetState() const {
        return test_ && test_->usesIndex && isIdle_ ? std::optional(test_->index.ToBytes()) : std::nullopt;
    }

private:
    static std::string ConditionOf(const TMailFolder& folder) {
        return folder.Get(VirtualProperty::UseCondition) ? folder.Get(VirtualProperty::Condition)
                                                         : std::string();
    }

    bool RenewTest() {
        const TMailFolder* folder = GetFolder();
        if (!folder) return false;
        if (!test_)
            stateFile_ = GetStateFileName(*folder);
        else
            stateFile_.clear();
        // During Activate, the first listener is not counted yet. Only this thread writes the flag.
        const bool isWatched = test_ && test_->isWatched;
        test_ = std::make_shared<FolderTest>(folder->Get(VirtualProperty::FastSearch), ConditionOf(*folder));
        test_->isWatched = isWatched;
        refreshesItself_ = folder->Get(VirtualProperty::AutoRefresh);
        return true;
    }

    template <class Visit>
    void ForEachMatching(Visit visit) const {
        if (!test_) return;
        const std::lock_guard lock(test_->mutex);
        for (const auto& entry : GetEntries())
            if (!test_->setAside.contains(entry->Key())) visit(*entry);
    }

    void Activate() override {
        if (!test_ && !RenewTest()) return;
        {
            const std::lock_guard lock(test_->mutex);
            test_->isWatched = true;
            for (const auto& entry : GetEntries())
                test_->matching.insert(test_->matching.end(), entry->Key());
        }
        asked_.clear();
        // Conditions such as "older than a week" may have other results by now.
        const bool isOutdated = IsFilled() && !DependsOnlyOnMessage(test_->condition);
        if (isOutdated && GetFolder() && GetFolder()->Get(VirtualProperty::AutoRefresh))
            Refresh();
        else
            TSMLHolder::Activate();
    }

    void Deactivate() override {
        if (!test_) return;
        std::unique_lock lock(test_->mutex);
        test_->isWatched = false;
        test_->matching.clear();
        const std::set<MessageKey> gone = std::exchange(test_->setAside, {});
        lock.unlock();
        Update({}, {gone.begin(), gone.end()});
        // A read that is under way may list one of them again.
        if (!isIdle_ && !gone.empty()) TSMLHolder::Refresh();
    }

    std::vector<std::uint32_t> GetSourceFolders() const override {
        std::vector<std::uint32_t> numbers;
        if (const auto* folder = dynamic_cast<const TFilterMailFolder*>(GetFolder()))
            for (const TMailFolder* source : folder->GetSourceFolders())
                if (source->HasMessageBase()) numbers.push_back(source->Number());
        return numbers;
    }

    Test GetTest() const override { return {}; }

    Test GetTestForChanges(const std::vector<MessageNumber>&, std::uint32_t number) override {
        isIdle_ = false;
        const TMailFolder* sourceFolder = registry_.Store().FindFolderByNumber(number);
        const auto makeRowTest = [test = test_, &context = context_,
                                  &files = registry_.Store().Context().files, stateFile = stateFile_,
                                  id = sourceFolder ? sourceFolder->GetUniqueId()
                                                    : 0](const Ref<FolderHandle>& folder) -> Test::RowTest {
            // The file is valid only after a regular exit, so it is removed as soon as it has been read.
            std::call_once(test->isLoaded, [&] {
                if (stateFile.empty()) return;
                test->index.LoadFrom(files.Read(stateFile).ValueOr({}));
                std::error_code ignored;
                fs::remove(stateFile, ignored);
            });
            return [=, source = std::make_shared<filters::TMsgMsgSource>(context)](const MessageRow& row,
                                                                                   bool isChanged) {
                const MessageRecord& record = row.Record();
                std::optional<bool> matches = PassesFastSearch(record, test->fastSearch);
                if (*matches && !test->condition.Members().empty())
                    matches = test->usesIndex && !isChanged ? test->index.Find(id, record) : std::nullopt;
                const MessageKey key = KeyOf(folder->FolderNumber(), record.number);
                if (!matches) {
                    source->SetRow(folder, row);
                    matches = test->condition.Match(*source);
                    if (const auto why = source->TakeUnanswered(*matches)) {
                        test->NoteUnanswered(*why);
                        return test->Note(key, false);
                    }
                    // A missing text would pass for an empty one.
                    if (source->HasReadFailed() || record.Is(test->incomplete))
                        matches = test->FindAnswer(key);
                    if (test->usesIndex && matches) test->index.Add(id, record, *matches);
                }
                if (matches) test->NoteTested(key);
                return test->Note(key, matches.value_or(false));
            };
        };
        return {.makeRowTest = makeRowTest};
    }

    void ReadsEnded() override {
        isIdle_ = true;
        // A folder that its server has lost counts no unread mail, here as in the tree.
        std::set<std::uint32_t> lost;
        for (const std::uint32_t number : GetSourceFolders())
            if (const TMailFolder* source = registry_.Store().FindFolderByNumber(number);
                source && imap::GetPresence(*source) == imap::Mailbox::Presence::Missing)
                lost.insert(number);
        FolderCounts counts;
        ForEachMatching([&](const ListEntry& entry) {
            counts += {1, entry.IsUnread() && !lost.contains(entry.Folder())};
        });
        if (const TMailFolder* folder = GetFolder(); folder && folder->GetCounts() != counts)
            folder->Handle()->SetCounts(counts);
        std::unique_lock lock(test_->mutex);
        const std::size_t untested = test_->untested.size();
        const std::string unanswered = test_->unanswered;
        lock.unlock();
        const bool isSame = untested == untested_ && unanswered == unanswered_;
        untested_ = untested;
        unanswered_ = unanswered;
        if (!isSame) NotifyLoadState();
        AskServers();
    }

    // Those that are still there are noted again when they are read.
    void ForgetUntested(const FolderChange& change) {
        const std::lock_guard lock(test_->mutex);
        for (const auto* numbers : {&change.messages.changed, &change.messages.removed})
            for (const MessageNumber number : *numbers) test_->untested.erase(KeyOf(change.folder, number));
        if (change.messages.everything)
            std::erase_if(test_->untested, [&](MessageKey key) { return FolderOf(key) == change.folder; });
    }

    // Lets the servers test the messages whose texts are only there. Each is asked about once while the list
    // is shown.
    void AskServers() {
        const auto asked = std::make_shared<std::map<std::uint32_t, std::vector<MessageNumber>>>();
        std::unique_lock lock(test_->mutex);
        if (!searchServer_ || isAsking_ || !test_->isWatched) return;
        for (const MessageKey key : test_->untested)
            if (asked_.insert(key).second) (*asked)[FolderOf(key)].push_back(NumberOf(key));
        lock.unlock();
        if (asked->empty()) return;
        isAsking_ = true;
        registry_.StartFillThread(
            [asked, test = test_, search = searchServer_, &store = registry_.Store()](std::stop_token stop) {
                const MessageQuery query({.searchText = "?\r\n" + test->text});
                for (const auto& [number, messages] : *asked) {
                    const Ref<FolderHandle> folder = store.FindHandle(number);
                    if (!folder) continue;
                    auto hits = search(*folder, query, [](const std::string&) {}, stop);
                    if (!hits || !hits->candidates) continue;
                    std::ranges::sort(*hits->candidates);
                    const std::lock_guard guard(test->mutex);
                    for (const MessageNumber message : messages) {
                        const bool isHit = std::ranges::binary_search(*hits->candidates, message);
                        // The text of another hit has been fetched for the test here.
                        if (!isHit || hits->isExact) test->answers[KeyOf(number, message)] = isHit;
                    }
                }
            },
            [asked, weak = weak_from_this()] {
                const auto self = std::static_pointer_cast<TVFFilterHolder>(weak.lock());
                if (!self) return;
                self->isAsking_ = false;
                for (const auto& [number, messages] : *asked)
                    self->TSMLHolder::ProcessChange({.folder = number, .messages = {.changed = messages}});
            });
    }

    const std::uint32_t folder_;
    const filters::SourceContext& context_;
    const ServerSearch searchServer_;
    std::set<MessageKey> asked_;
    std::size_t untested_ = 0;
    std::string unanswered_; // As in the test when its last read ended.
    bool isAsking_ = false;
    std::shared_ptr<FolderTest> test_; // null until the folder is followed
    fs::path stateFile_;               // empty once the user has had the folder tested again
    bool isIdle_ = false;
    bool refreshesItself_ = false; // As the folder was set when its settings were last read.
};

std::shared_ptr<TVFFilterHolder> HolderOf(TMLHolders& holders, const TMailFolder& folder) {
    return std::static_pointer_cast<TVFFilterHolder>(holders.AcquireFolderHolder(folder));
}

using MakeAction = std::function<Result<MailActions::Action>(TMailFolder&, std::span<const MessageNumber>,
                                                             const FolderJobSettings&)>;

// Returns a job that applies an action to the messages that are listed when it is created, in their own
// folders.
FolderJobs::Kind JobOnListed(TMLHolders& holders, std::uint32_t without, bool removes, MakeAction make) {
    const auto makeStep = [removes, make](const MailStore& store, const auto& listed,
                                          const FolderJobSettings& settings) {
        std::vector<Result<MailActions::Action>> actions;
        TMailFolderAction::Step step;
        for (const auto& [number, messages] : listed)
            if (TMailFolder* source = store.FindFolderByNumber(number)) {
                const auto& action = actions.emplace_back(make(*source, messages, settings));
                if (action && *action)
                    std::ranges::copy((*action)->FolderNumbers(), std::back_inserter(step.changes));
            }
        std::ranges::sort(step.changes);
        step.changes.erase(std::ranges::unique(step.changes).begin(), step.changes.end());
        step.run = [actions, removes](TMailFolderAction& job, FolderHandle&) -> Status {
            for (const auto& action : actions) {
                if (!action) return action.error();
                const auto done =
                    *action && !job.MustStop() ? job.RunAction(**action) : Result(std::size_t{0});
                if (!done) return done.error();
                if (removes) job.result.removed += *done;
            }
            return {};
        };
        return step;
    };
    const auto prepare = [&holders, without, makeStep](TMailFolder& folder,
                                                       const FolderJobSettings& settings) {
        return TMailFolderAction::Step{.prepare = [makeStep, settings, &store = folder.Store(),
                                                   listed = HolderOf(holders, folder)->GetMatching(without)] {
            return makeStep(store, listed, settings);
        }};
    };
    return {
        [](const TMailFolder& folder) { return folder.ClassId() == TFilterMailFolder::kClassId ? 100 : -1; },
        prepare};
}

}

VirtualFolderLists::VirtualFolderLists(TMLHolders& holders, const filters::SourceContext& context,
                                       FolderJobs& jobs, MailActions& actions, ServerSearch searchServer)
    : holders_(holders) {
    holders.RegisterMsgListHolderClass(
        {HolderKind::VirtualFolder,
         [searchServer, &context](TMLHolders& registry, const HolderSource& source) {
             return std::make_shared<TVFFilterHolder>(registry, source, context, searchServer);
         },
         [](const TMailFolder& folder) { return folder.IsVirtual(); }, TMLHolders::Lifetime::Permanent});
    jobs.RegisterFolderAction(
        FolderJob::kMarkAllRead,
        JobOnListed(holders, MessageFlag::Read, false, [&actions](auto& folder, auto numbers, auto&) {
            return Result(actions.SetValues(folder, numbers, {.setFlags = MessageFlag::Read}));
        }));
    for (const std::string_view name : {FolderJob::kEmpty, FolderJob::kEmptyCompress})
        jobs.RegisterFolderAction(name, JobOnListed(holders, MessageFlag::Parked, true,
                                                    [&actions](auto& folder, auto numbers, auto& settings) {
                                                        return actions.CreateMsgDeleteAction(
                                                            folder, numbers, settings.deleteHow);
                                                    }));
}

void VirtualFolderLists::FollowAll() {
    for (const TFilterMailFolder* folder : CollectVirtualFolders(holders_.Store()))
        HolderOf(holders_, *folder)->Follow();
    watcher_ = holders_.Store().Changes().Watch([this](const FolderChange& change) {
        if (change.folder != 0 && !change.subfolders) return;
        for (const TFilterMailFolder* folder : CollectVirtualFolders(holders_.Store()))
            HolderOf(holders_, *folder)->Follow();
    });
}

// A state that cannot be written only makes the next start test the messages again.
void VirtualFolderLists::SaveStates() const {
    const MailStore& store = holders_.Store();
    std::vector<Ref<TUser>> accounts = store.Accounts().All();
    accounts.emplace_back(&store.Root());
    std::error_code ignored;
    for (const Ref<TUser>& account : accounts) // This also drops the states of deleted folders.
        if (account->IsAvailable())
            for (const auto& state : fs::directory_iterator(StateFolderOf(*account), ignored)) {
                fs::remove(state.path() / "msgs.dump", ignored);
                fs::remove(state.path(), ignored);
            }
    for (const TFilterMailFolder* folder : CollectVirtualFolders(store)) {
        const auto state =
            folder->Get(VirtualProperty::StoreState) ? HolderOf(holders_, *folder)->GetState() : std::nullopt;
        if (const fs::path file = GetStateFileName(*folder);
            state && platform::MakeFolders(file.parent_path()))
            (void)store.Context().files.Replace(file, *state, platform::Previous::Drop);
    }
}

}
