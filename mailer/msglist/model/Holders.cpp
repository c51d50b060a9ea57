#include "msglist/model/Holders.h"

#include <algorithm>
#include <map>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/MailAddress.h"
#include "core/SearchFolding.h"
#include "core/Texts.h"
#include "core/platform/SmallFile.h"
#include "message/rfc822/MessageFile.h"
#include "msglist/model/TextNames.h"
#include "store/folders/MailStore.h"
#include "store/folders/TemporaryFolder.h"

namespace mailer::msglist {
namespace {

namespace fs = std::filesystem;

// Returns the folders with messages of their own, in all accounts that may be used: those of the ticker, or
// all except those with deleted mail.
std::vector<std::uint32_t> FindFolders(const MailStore& store, bool onlyTicker) {
    std::vector<const TUser*> accounts{&store.Root()};
    for (const auto& top : store.GetOrder())
        if (const auto* account = std::get_if<Ref<TUser>>(&top); account && (*account)->IsAccessible())
            accounts.push_back(account->get());
    std::vector<std::uint32_t> numbers;
    for (const TUser* account : accounts)
        for (const TMailFolder* folder : store.Folders(*account).All())
            if (folder->HasMessageBase() && !folder->IsVirtual() &&
                (onlyTicker ? folder->Get(FolderProperty::ShowInTicker) : !folder->HoldsDeletedMail()))
                numbers.push_back(folder->Number());
    return numbers;
}

class TMultiHolderMLHolder final : public TMsgListHolder, private IMsgListHolderListener {
public:
    TMultiHolderMLHolder(TMLHolders& registry, HolderSource source)
        : TMsgListHolder(registry), source_(std::move(source)) {}
    ~TMultiHolderMLHolder() override { Deactivate(); }

    bool IsFilled() const override { return std::ranges::all_of(sources_, &TMsgListHolder::IsFilled); }
    bool IsPartial() const override { return std::ranges::any_of(sources_, &TMsgListHolder::IsPartial); }
    std::optional<Error> LoadError() const override {
        for (const auto& source : sources_)
            if (auto error = source->LoadError()) return error;
        return std::nullopt;
    }
    void Refresh() override { std::ranges::for_each(sources_, &TMsgListHolder::Refresh); }
    bool UsesFolder(std::uint32_t) const override { return false; } // The sources answer for themselves.

private:
    void Activate() override {
        for (const std::uint32_t number : source_.folders)
            if (const TMailFolder* folder = registry_.Store().FindFolderByNumber(number))
                sources_.push_back(registry_.AcquireFolderHolder(*folder, source_.includeDeleted));
        std::erase(sources_, nullptr);
        for (const auto& source : sources_) source->AddListener(*this);
        Merge();
    }
    void Deactivate() override {
        for (const auto& source : std::exchange(sources_, {})) source->RemoveListener(*this);
    }

    void Merge() {
        const auto key = [](const auto& entry) { return entry->Key(); };
        std::vector<const Entries*> lists;
        for (const auto& source : sources_)
            if (!source->GetEntries().empty()) lists.push_back(&source->GetEntries());
        std::ranges::sort(lists, {}, [](const Entries* list) { return list->front()->Key(); });
        Entries merged;
        for (const Entries* list : lists) {
            const auto middle = merged.insert(merged.end(), list->begin(), list->end());
            if (middle != merged.begin() && key(middle[-1]) > key(*middle))
                std::ranges::inplace_merge(merged, middle, {}, key);
        }
        merged.erase(std::ranges::unique(merged, {}, key).begin(), merged.end());
        ReplaceAll(std::move(merged));
    }

    void MessagesChanged(TMsgListHolder& changed, const ListChange& change) override {
        std::vector<MessageKey> keys, gone;
        std::ranges::merge(change.added, change.changed, std::back_inserter(keys));
        Entries entries;
        for (const MessageKey key : keys) entries.emplace_back(changed.Find(key));
        for (const MessageKey key : change.removed)
            if (std::ranges::none_of(sources_, [&](const auto& source) { return source->Find(key); }))
                gone.push_back(key);
        Update(entries, gone);
    }
    void ListReloaded(TMsgListHolder&) override { Merge(); }
    void LoadStateChanged(TMsgListHolder&) override { NotifyLoadState(); }

    const HolderSource source_;
    std::vector<TMLHolders::Holder> sources_;
};

class TMailTickerHolder final : public TSMLHolder {
public:
    TMailTickerHolder(TMLHolders& registry, const HolderSource&) : TSMLHolder(registry) {}

private:
    std::vector<std::uint32_t> GetSourceFolders() const override {
        return FindFolders(registry_.Store(), true);
    }
    Test GetTest() const override { return {.exclude = MessageFlag::Deleted | MessageFlag::Read}; }
};

class TSimpleListMsgHolder : public TSMLHolder {
public:
    TSimpleListMsgHolder(TMLHolders& registry, const HolderSource& source)
        : TSMLHolder(registry), keys_(source.messages.begin(), source.messages.end()) {}

protected:
    std::vector<std::uint32_t> GetSourceFolders() const override {
        std::vector<std::uint32_t> folders;
        for (const MessageKey key : keys_)
            if (folders.empty() || folders.back() != FolderOf(key)) folders.push_back(FolderOf(key));
        return folders;
    }
    Test GetTest() const override {
        return {.accept = [keys = keys_](const ListEntry& entry) { return keys.contains(entry.Key()); }};
    }

    std::set<MessageKey> keys_;
};

class TMsgTickerSimpleListHolder final : public TSimpleListMsgHolder {
public:
    using TSimpleListMsgHolder::TSimpleListMsgHolder;

    ListKind GetListKind(bool inOwnWindow) const override {
        return inOwnWindow ? ListKind::Ticker : ListKind::SmallTicker;
    }
    std::string GetCaption(const TMailMessage* message) const override {
        if (!message) return GetLng(NamedText::DefFlowtapeViewCaption);
        return FormatText(NamedText::FlowtapeMsgViewCaption, message->SenderName(), message->Subject(),
                          FolderNameOf(*message));
    }

private:
    std::vector<std::uint32_t> GetSourceFolders() const override {
        std::vector<std::uint32_t> folders = FindFolders(registry_.Store(), true);
        std::ranges::copy(TSimpleListMsgHolder::GetSourceFolders(), std::back_inserter(folders));
        return folders;
    }
    Test GetTestForChanges(const std::vector<MessageNumber>& added, std::uint32_t folder) override {
        for (const auto& entry : GetEntries())
            keys_.insert(entry->Key()); // Arrivals stay once they are read.
        std::set<MessageKey> arrived;
        const TMailFolder* source = registry_.Store().FindFolderByNumber(folder);
        if (source && source->Get(FolderProperty::ShowInTicker))
            for (const MessageNumber number : added) arrived.insert(KeyOf(folder, number));
        return {.accept = [known = GetTest().accept, arrived](const ListEntry& entry) {
            return known(entry) || (entry.IsUnread() && arrived.contains(entry.Key()));
        }};
    }
};

class TAddrHistoryMLHolder final : public TSMLHolder {
public:
    TAddrHistoryMLHolder(TMLHolders& registry, const HolderSource& source)
        : TSMLHolder(registry),
          folders_(source.folders),
          address_(FoldForFinding(WithReadableDomains(Trim(source.text)))) {}

    ListKind GetListKind(bool) const override { return ListKind::AddressHistory; }

private:
    std::vector<std::uint32_t> GetSourceFolders() const override {
        return folders_.empty() ? FindFolders(registry_.Store(), false) : folders_;
    }
    Test GetTest() const override {
        return {.acceptTexts = [address = address_](const StoredTexts& stored) {
            thread_local EntryTexts texts;
            for (const auto field :
                 {EntryTexts::SenderAddress, EntryTexts::RecipientAddresses, EntryTexts::ReplyToAddress}) {
                texts.Read(stored, field, field);
                for (std::string_view rest = texts.Text(field); !rest.empty();)
                    if (Trim(CutToken(rest, ',')) == address) return true;
            }
            return false;
        }};
    }

    const std::vector<std::uint32_t> folders_;
    const std::string address_;
};

// The files are copied into a temporary folder, so that every action and the viewer can work on them.
class TDiskMsgListHolder final : public TSMLHolder {
public:
    TDiskMsgListHolder(TMLHolders& registry, const HolderSource& source)
        : TSMLHolder(registry), path_(source.text) {}

    bool IsFilled() const override { return !isCopying_ && TSMLHolder::IsFilled(); }
    std::optional<Error> LoadError() const override { return error_ ? error_ : TSMLHolder::LoadError(); }
    ListKind GetListKind(bool) const override { return ListKind::MessageFile; }
    bool MayOverlap() const override { return false; }

    // Only new and changed files are copied again, so the other messages keep their numbers.
    void Refresh() override {
        if (isCopying_) return;
        if (!folder_) {
            MailStore& store = registry_.Store();
            auto folder =
                TTmpMailFolder::Create(store, store.Root(), (path_ / "").parent_path().filename().string());
            if (!folder) {
                error_ = folder.error();
                return NotifyLoadState();
            }
            folder_ = *folder;
        }
        isCopying_ = true;
        const auto work = std::make_shared<Work>(Work{std::move(copies_)});
        registry_.StartFillThread([path = path_, handle = folder_->Handle(),
                                   work](std::stop_token stop) { CopyFiles(path, *handle, *work, stop); },
                                  [this, alive = weak_from_this(), work] {
                                      const auto keep = alive.lock();
                                      if (!keep) return;
                                      copies_ = std::move(work->copies);
                                      error_ = work->error;
                                      TSMLHolder::Refresh();
                                      isCopying_ = false;
                                      NotifyLoadState();
                                  });
    }

private:
    struct Copy {
        std::uintmax_t size = 0;
        fs::file_time_type written = {};
        MessageNumber number = 0;
    };
    struct Work {
        std::map<fs::path, Copy> copies;
        std::optional<Error> error = {};
    };

    static void CopyFiles(const fs::path& path, FolderHandle& folder, Work& work, std::stop_token stop) {
        constexpr std::size_t kBatch = 100;
        std::vector<fs::path> files;
        std::error_code failure;
        for (fs::directory_iterator at(path, failure), end; !failure && at != end; at.increment(failure))
            if (std::error_code ignored;
                at->is_regular_file(ignored) && MatchFileMasks(at->path().filename().string(), "*.eml,*.msg"))
                files.push_back(at->path());
        if (failure) files = {path};
        std::ranges::sort(files);

        FolderBase base = folder.OpenBase();
        std::map<fs::path, Copy> old = std::exchange(work.copies, {});
        std::vector<NewMessage> batch;
        std::vector<std::pair<fs::path, Copy>> added;
        const auto store = [&]() -> Status {
            const auto stored = base->AddMessages(std::exchange(batch, {}));
            if (!stored) return stored.error();
            for (std::size_t i = 0; i < added.size(); ++i) {
                added[i].second.number = (*stored)[i];
                work.copies.insert(added[i]);
            }
            added.clear();
            return {};
        };
        Status done;
        for (const fs::path& file : files) {
            if (stop.stop_requested() || !done) break;
            std::error_code ignored;
            const Copy now{fs::file_size(file, ignored), fs::last_write_time(file, ignored)};
            const auto copy = old.find(file);
            if (copy != old.end() && copy->second.size == now.size && copy->second.written == now.written) {
                const auto record = base->GetRecord(copy->second.number); // The user may have moved it.
                if (record && !record->Is(MessageFlag::Deleted)) {
                    work.copies.insert(old.extract(copy));
                    continue;
                }
            }
            auto opened = platform::OpenToRead(file);
            const bool isEmpty = !opened || (*opened)->Size().ValueOr(0) == 0;
            const Status checked = isEmpty ? Status() : CheckMessageFile(**opened);
            if (!isEmpty && checked) {
                NewMessage& message = batch.emplace_back();
                message.raw = std::move(*opened);
                message.flags = MessageFlag::Read;
                message.withoutLocalFiles = true;
                added.emplace_back(file, now);
            } else {
                work.error = Error((work.error ? work.error->text + "\n" : "") +
                                   (isEmpty ? FormatText(NamedText::ListFileUnreadable, file.string())
                                            : file.string() + ": " + checked.error().text));
            }
            if (batch.size() == kBatch) done = store();
        }
        if (done && !batch.empty()) done = store();
        if (!done) work.error = done.error();
        if (!done || stop.stop_requested()) return work.copies.merge(old);
        std::vector<MessageNumber> gone;
        for (const auto& [file, copy] : old) gone.push_back(copy.number);
        if (const auto deleted = base->DeleteMessages(gone, true); !deleted) work.error = deleted.error();
    }

    void Activate() override {
        if (!folder_) Refresh();
    }
    std::vector<std::uint32_t> GetSourceFolders() const override {
        return folder_ ? std::vector{folder_->Number()} : std::vector<std::uint32_t>();
    }
    Test GetTest() const override { return {}; }

    const fs::path path_;
    std::shared_ptr<TTmpMailFolder> folder_;
    std::map<fs::path, Copy> copies_; // moved to the thread while it runs
    std::optional<Error> error_;
    bool isCopying_ = false;
};

template <class Holder>
TMLHolders::HolderClass ClassOf(HolderKind kind, TMLHolders::Lifetime lifetime) {
    return {.kind = kind,
            .create = [](TMLHolders& registry,
                         const HolderSource& source) { return std::make_shared<Holder>(registry, source); },
            .lifetime = lifetime};
}

}

TFolderMsgListHolder::TFolderMsgListHolder(TMLHolders& registry, const HolderSource& source)
    : TSMLHolder(registry),
      folder_(source.folders.empty() ? 0 : source.folders.front()),
      includeDeleted_(source.includeDeleted) {}

TMailFolder* TFolderMsgListHolder::GetFolder() const { return registry_.Store().FindFolderByNumber(folder_); }

std::optional<MessageNumber> TFolderMsgListHolder::GetFirstShown() const {
    const TMailFolder* folder = GetFolder();
    return folder ? std::max(0, folder->Get(FolderProperty::FocusedNumber) - 1) : 0;
}

void RegisterBuiltInHolders(TMLHolders& registry) {
    using enum TMLHolders::Lifetime;
    for (const TMLHolders::HolderClass& each : {
             ClassOf<TFolderMsgListHolder>(HolderKind::Folder, Shared),
             ClassOf<TMultiHolderMLHolder>(HolderKind::Union, Private),
             ClassOf<TMailTickerHolder>(HolderKind::Ticker, Permanent),
             ClassOf<TSimpleListMsgHolder>(HolderKind::SimpleList, Private),
             ClassOf<TMsgTickerSimpleListHolder>(HolderKind::TickerList, Private),
             ClassOf<TAddrHistoryMLHolder>(HolderKind::AddressHistory, Shared),
             ClassOf<TDiskMsgListHolder>(HolderKind::Disk, Private),
         })
        registry.RegisterMsgListHolderClass(each);
}

}
