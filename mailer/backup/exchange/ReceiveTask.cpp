/*
 * Fetches new mail from the folders of an Exchange account into the local folders. Transfer reads
 * the server's folder tree, maps it to local folders on the main queue, loads what is already
 * known and then walks the tree. For each folder, FolderListing calls Visit, which drops known
 * messages, converts the others to RFC 822 files and queues them for a MessageStorer. The storer
 * calls back on its own thread, where Remember saves the record keys, and only then may a message
 * be deleted from the server. The deletions follow once the storer has finished.
 */
#include <map>
#include <mutex>
#include <set>

#include "backup/exchange/ExchangeJobs.h"
#include "backup/exchange/FolderListing.h"
#include "backup/exchange/TextNames.h"
#include "backup/mapi/Conversion.h"
#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "crypto/TemporaryFile.h"
#include "net/transfer/MessageStorer.h"
#include "net/transfer/TextNames.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/MailStore.h"
#include "store/folders/ServerIds.h"

namespace mailer::exchange {

namespace {

// Returns the id that the account's list and its folders have for a message.
std::string IdOf(const MessageKeys& keys) { return crypto::Base64(keys.searchKey); }

// Returns how many copies of each message the folders have outside the Trash, by its id.
std::map<std::string, int> CountMail(const std::vector<Ref<FolderHandle>>& folders) {
    // Copies in the Trash add 0 but still create an entry. Two copies in folders and one in the
    // Trash give 2; a message that is only in the Trash gives 0, yet its id is present.
    std::map<std::string, int> copies;
    for (const Ref<FolderHandle>& folder : folders)
        (void)folder->OpenBase()->ForEach({}, [&](const MessageRow& row) {
            if (const std::string_view id = row.Text(MessageField::ServerId); !id.empty())
                copies[std::string(id)] += !IsTrash(folder->FolderNumber());
            return true;
        });
    return copies;
}

// One thread runs Transfer and everything it calls, except for the mapping request and the events
// of the storer. State shared with those events is guarded by mutex_.
class ReceiveTask final : public TMapiConnectionCentreTask {
public:
    ReceiveTask(const TransferContext& context, Ref<TUser> account, mapi::TMapiInterface* provider,
                MailStore& store)
        : TMapiConnectionCentreTask(context, std::move(account), provider, LogCategory::Fetch),
          store_(store) {
        SetStatus(
            [this](JobStatus& status) { status.name = FormatText(NamedText::ExCheckMail, AccountName()); });
    }

    std::string_view Kind() const override { return "exchange"; }

private:
    // The check of one folder.
    struct Check {
        // Both references come from CheckFolder, which keeps their targets alive until the folder
        // is done.
        const TMapiFolderInfo& info;
        mapi::Folder& folder;
        // The place of a message in queued is the number it is given in the storer, so entries
        // must not be removed or reordered.
        std::vector<MessageKeys> queued = {}, toDelete = {}; // Guarded by mutex_.
        std::map<Ref<FolderHandle>, int> newMail = {};       // Belongs to the storer's thread.
        // The record keys queued from this folder so far. They stop a message that is listed twice
        // before the storer has remembered it.
        std::set<std::string> queuedKeys = {};
        int position = 0, known = 0;
        // Declared last and so destroyed first, since its events refer to the other members.
        std::optional<MessageStorer> storer = {};
    };

    bool IsCoveredBy(const TMapiConnectionCentreTask&) const override { return true; }

    bool Prepare(std::stop_token) override {
        Log(LogLevel::Information, GetLng(NamedText::LogReceiving));
        return true;
    }

    void Conclude() override {
        Log(LogLevel::Information, FormatText(NamedText::LogReceiveFinished, received_));
    }

    void Transfer(MapiSession& session, KnownIds& keys, std::stop_token stop) override {
        // The helpers use these members instead of parameters, so they must be set before anything
        // else is called.
        session_ = &session;
        keys_ = &keys;
        stop_ = stop;
        session.Trace("Receiving mail...");
        std::optional<TMapiFolderInfo> tree = ReadFolderTree(session, stop);
        if (!tree) return;
        total_ = tree->CountMessages();

        // The request owns what it uses, because a stop ends the wait early.
        struct Mapping {
            TMapiFolderInfo tree;
            std::vector<std::string> problems = {};
            int folders = 0;
            std::vector<Ref<FolderHandle>> all = {};
        };
        // The tree is moved into the request and comes back with the result. After a stop there is
        // no result, and the task ends without touching a folder.
        const std::optional<Mapping> mapped = store_.Context().mainQueue.Call(
            [&store = store_, account = account_, mapping = Mapping{std::move(*tree)}]() mutable {
                // The account may have been removed while the server's tree was being read. Then
                // no folder is mapped.
                if (store.Accounts().FindByNumber(account->Number())) {
                    FolderTree& local = store.Folders(*account);
                    mapping.folders = MapFolders(mapping.tree, local.Root(), local, mapping.problems);
                    // The handles are collected after MapFolders has worked on the tree. They are
                    // the folders that CountMail searches later, so virtual folders are left out.
                    for (const TMailFolder* folder : local.All())
                        if (folder->HasMessageBase() && !folder->IsVirtual())
                            mapping.all.push_back(folder->Handle());
                }
                return std::move(mapping);
            },
            stop);
        if (!mapped) return;
        for (const std::string& problem : mapped->problems) session.Report(problem);
        session.Log(FormatText(NamedText::ExProcessingFolders, mapped->folders));
        started_ = context_.clock.Steady();
        Status done = ReadList(mapped->all);
        if (!done) return session.Report(done.error().text);
        CheckChildren(mapped->tree);
        // The address book comes from the session, so it is released while the session still
        // exists.
        book_.reset();
        // No storer is running any more, so the fields can be used without the mutex. This saves
        // keys from skipped and recognised messages, removals by Delete, and whatever Remember
        // failed to save.
        if (hasUnsavedKeys_) SaveKeys();
        if (!unlisted_.empty()) done = CompleteList(mapped->all);
        // The mark is cleared only after a complete run. After a stop or an error, some messages
        // have not been compared with the list, so the next run must still expect repeated mail.
        if (done && !stop_.stop_requested() && isRestored_) {
            account_->Set(AccountProperty::ExpectsRepeatedMail, false);
            done = account_->SaveSettings();
        }
        if (!done) session.Report(done.error().text);
    }

    // After a restore or synchronisation, a message counts as received if a folder has it or if the account's
    // list names it. The record keys may be those of messages that have been lost.
    Status ReadList(const std::vector<Ref<FolderHandle>>& folders) {
        (void)GetLastUnmarkedDay(*account_); // While the list is empty: it notes all deletions.
        const auto text = account_->Retrieved().Text();
        if (!text) return text.error();
        for (ReceivedEntry& entry : ParseReceivedLines(*text)) listed_.insert(std::move(entry.uidl));
        isRestored_ = account_->Get(AccountProperty::ExpectsRepeatedMail);
        trustsKeys_ = !isRestored_ || listed_.empty(); // Earlier versions had no list.
        // This must come after trustsKeys_ is set, because the test for an empty list means the
        // account's list alone. Ids with 0 copies are added too, so a message in the Trash is not
        // fetched again.
        if (isRestored_)
            for (const auto& [id, copies] : CountMail(folders)) listed_.insert(id);
        return {};
    }

    // Adds what an earlier version has received. What no folder has was deleted.
    Status CompleteList(const std::vector<Ref<FolderHandle>>& folders) {
        const std::map<std::string, int> copies = CountMail(folders);
        std::vector<std::string> lines;
        // An id with two copies gets a line with 2, and one that no folder has gets a line with 0.
        for (const std::string& id : unlisted_) {
            const auto found = copies.find(id);
            lines.push_back(LineOf({.uidl = id, .copies = found == copies.end() ? 0 : found->second}));
        }
        return account_->Retrieved().Add(lines);
    }

    void CheckChildren(const TMapiFolderInfo& parent) {
        for (const TMapiFolderInfo& child : parent.children) {
            if (stop_.stop_requested()) return;
            // Without a local folder, the subfolders are left out as well.
            if (!child.local) {
                session_->Trace("Folder " + Quoted(child.path) + " does not need to be synchronized");
                continue;
            }
            if (!child.isMailFolder)
                session_->Trace("Skipping " + Quoted(child.path) + " because it is not an email folder");
            // A folder of another kind or without messages is passed over, but its subfolders are
            // still checked.
            if (child.isMailFolder && child.contentCount > 0) CheckFolder(child);
            CheckChildren(child);
        }
    }

    void CheckFolder(const TMapiFolderInfo& info) {
        session_->Trace("Checking folder " + Quoted(info.path) + ", " + std::to_string(info.contentCount) +
                        " total message(s)");
        const std::shared_ptr<mapi::Folder> folder = session_->OpenFolder(info.entryId);
        if (!folder) return;
        // The events of the storer keep a reference to this object, so it has to stay in place
        // until Finish has returned.
        Check check{info, *folder};
        FolderListing(*session_, *folder, info, stop_, [&](const MessageKeys& keys) {
            Visit(check, keys);
        }).Run();
        if (check.known > 0)
            session_->Trace("Skipped " + std::to_string(check.known) + " messages in the folder " +
                            Quoted(info.path) + " because we have retrieved them in previous sessions");
        // The storer exists only if a message was queued. Finish must come before newMail and
        // toDelete are used below, since its thread fills both.
        if (check.storer) {
            OnStatus(GetLng(Text::ImportingMessages));
            received_ += check.storer->Finish().stored;
        }
        if (context_.received && !check.newMail.empty()) context_.received(check.newMail);
        if (!check.toDelete.empty()) Delete(check, 0, check.toDelete.size());
    }

    void Visit(Check& check, const MessageKeys& keys) {
        ShowProgress(check);
        // Known messages have already been counted by ShowProgress, so the position moves on for
        // them too.
        if (!IsNew(check, keys)) return void(++check.known);
        const auto message = check.folder.OpenMessage(keys.entryId);
        // A message that cannot be opened is not recorded, so the next run tries it again.
        if (!session_->Check(message, "Cannot open a MAPI message")) return;
        // The address book is opened with the first new message, and only once. If that fails, the
        // conversions go on with a null book and no second attempt is made.
        if (!std::exchange(hasTriedBook_, true)) book_ = session_->Logon().OpenAddressBook().ValueOr(nullptr);

        mapi::TM2R_InternalAttributes attributes;
        const auto file = crypto::WriteTemporaryFile([&](OutputStream& output) {
            return mapi::ConvertMapiMessageToRfc822(**message, output, {}, book_.get(), attributes);
        });
        const std::string details =
            " (Class: " + Quoted(attributes.messageClass) + ", Subject: " + Quoted(attributes.subject) + ')';
        // This comes before the test of the size, so a skipped message with an empty file is not
        // reported as a failure. Its record key is remembered, so that later runs do not convert
        // it again.
        if (file && attributes.skipped) {
            session_->Trace("Skipped a message in " + Quoted(check.info.path) + " which is not an e-mail" +
                            details);
            const std::lock_guard lock(mutex_);
            keys_->recordKeys.insert(keys.recordKey);
            hasUnsavedKeys_ = true;
        } else if (!file || (*file)->Size().ValueOr(0) == 0) {
            // It is not recorded, so it stays on the server and is tried again.
            session_->Report(FormatText(NamedText::ExNotReceived, check.info.path) + details +
                             (file ? "" : ' ' + file.error().text));
        } else {
            Queue(check, keys, *file, attributes);
        }
    }

    bool IsNew(Check& check, const MessageKeys& keys) {
        const std::lock_guard lock(mutex_);
        const std::string id = IdOf(keys);
        // If the keys are not trusted, as after a restore with a filled list, only the list and
        // the folders decide whether a message is known.
        const bool isKnown = trustsKeys_ && keys_->recordKeys.contains(keys.recordKey);
        if (isKnown || check.queuedKeys.contains(keys.recordKey)) {
            // The record key is known, but neither the list nor the search keys of sent mail have
            // the message. It is noted for CompleteList, which adds the missing line at the end.
            if (isKnown && !listed_.contains(id) && !keys_->searchKeys.contains(keys.searchKey))
                unlisted_.insert(id);
            session_->Trace(
                "This message has the same RECORD_KEY as a previously received message, skipping. "
                "RECORD_KEY " +
                HexOfBytes(keys.recordKey));
            return false;
        }
        // The message is in the list or in a folder, though its record key was not accepted.
        // Adding the key lets later runs recognise it by that alone.
        if (isRestored_ && listed_.contains(id)) {
            keys_->recordKeys.insert(keys.recordKey);
            hasUnsavedKeys_ = true;
            return false;
        }
        // The copies of what this program has sent are recognised by their search keys.
        const bool isSent = check.info.kind == StandardFolder::Sent;
        // In other folders an equal search key does not make a message known, so the test below is
        // limited to Sent and Outbox.
        if (!isSent && check.info.kind != StandardFolder::Outbox) return true;
        session_->Trace(std::string("For message of this special folder (") + (isSent ? "Sent" : "Outbox") +
                        ") will check the SEARCH_KEY as well amongst the messages already received");
        if (!keys_->searchKeys.contains(keys.searchKey)) return true;
        session_->Trace(
            "This message has the same SEARCH_KEY as a previously received message, skipping. SEARCH_KEY " +
            HexOfBytes(keys.searchKey));
        // The program has this message already, so nothing has to be stored before the server's
        // copy may go. A message in the Outbox is not marked, as it has yet to be sent.
        if (isSent && account_->Get(AccountProperty::DeleteFromServer)) {
            check.toDelete.push_back(keys);
            session_->Trace("Marking this sent message for deletion.");
        }
        return false;
    }

    void Queue(Check& check, const MessageKeys& keys, std::shared_ptr<ByteFile> file,
               const mapi::TM2R_InternalAttributes& attributes) {
        // The storer is created with the first new message, so a folder without new mail needs
        // none.
        if (!check.storer)
            check.storer.emplace(
                context_.actions, account_, check.info.local,
                MessageStorer::Events{
                    .stored =
                        [&check](const MessageStorer::Arrived& arrived) {
                            // Only unread messages that were stored and not deleted count as new,
                            // and they count for the folder where they ended up. If one of three
                            // is moved to another folder, the target has 2 and the other 1.
                            if (const ArrivedMessage& outcome = arrived.outcome;
                                outcome.folder && !outcome.deleted &&
                                !(arrived.message.flags & MessageFlag::Read))
                                ++check.newMail[outcome.movedTo ? outcome.movedTo : outcome.folder];
                        },
                    .problem =
                        [this](const Error& error) {
                            Note(LogLevel::Error, FormatText(NamedText::LogCouldNotStore, error.text));
                        },
                    .remember =
                        [this, &check](const std::vector<int>& numbers) { return Remember(check, numbers); }},
                stop_);
        MessageStorer::Arrived arrived;
        bytes_ += file->Size().ValueOr(0);
        arrived.message.raw = std::move(file);
        arrived.message.serverId = IdOf(keys);
        // The list notes the local calendar day as a number of days since 1 January 1970, so 3
        // January 1970 is 2.
        const std::chrono::sys_days today(ToLocal(context_.clock.NowSeconds()).date);
        arrived.historyLine = LineOf({today.time_since_epoch().count(), IdOf(keys)});
        // A message without a delivery time is dated with the moment of its arrival here.
        arrived.message.received = attributes.deliveryTime.value_or(context_.clock.NowSeconds());
        if (attributes.read) arrived.message.flags |= MessageFlag::Read;
        // The server is about to send what is in its Outbox. The local copy must not be sent as well.
        if (check.info.kind == StandardFolder::Outbox) arrived.message.flags |= MessageFlag::Parked;
        check.queuedKeys.insert(keys.recordKey);
        {
            // The mutex is needed because Remember reads queued on the storer's thread, and
            // push_back may move its elements. The keys must be in the list before the storer can
            // report the number.
            const std::lock_guard lock(mutex_);
            arrived.number = static_cast<int>(check.queued.size());
            check.queued.push_back(keys);
        }
        // The mutex is released by now. Remember takes it on the storer's thread, so holding it
        // during this call could block both threads.
        check.storer->Add(std::move(arrived));
    }

    // Called on the storer's thread for messages that are on disk.
    Status Remember(Check& check, const std::vector<int>& numbers) {
        const std::lock_guard lock(mutex_);
        for (const int number : numbers) keys_->recordKeys.insert(check.queued[number].recordKey);
        // The whole set is saved, so a success also covers keys that skipped messages have added.
        // After a failure the keys stay in memory and Transfer tries to save them again at the
        // end.
        const Status saved = StoreKnownIds(*account_, *keys_);
        hasUnsavedKeys_ = !saved;
        // A message is marked for deletion only once its key has been saved; otherwise the
        // server's copy stays. Messages in the Outbox are left for the server to send.
        if (saved && account_->Get(AccountProperty::DeleteFromServer) &&
            check.info.kind != StandardFolder::Outbox)
            for (const int number : numbers) check.toDelete.push_back(check.queued[number]);
        return saved;
    }

    void SaveKeys() {
        if (const Status saved = StoreKnownIds(*account_, *keys_); !saved)
            session_->Report(saved.error().text);
    }

    // A deletion that succeeds only in part is repeated in quarters. A key is forgotten only with its
    // message.
    void Delete(const Check& check, std::size_t first, std::size_t count) {
        // The list is not changed during the recursion, so first and count keep their meaning on
        // each level. The total also tells the first call, which covers everything, from the
        // repeated ones.
        const std::size_t total = check.toDelete.size();
        OnStatus(count == total ? FormatText(NamedText::ExDeletingAll, count, check.info.path)
                 : count == 1   ? FormatText(NamedText::ExDeletingOne, first + 1, total, check.info.path)
                                : FormatText(NamedText::ExDeletingSome, first + 1, first + count, total,
                                             check.info.path));
        const std::span<const MessageKeys> messages = std::span(check.toDelete).subspan(first, count);
        std::vector<mapi::EntryId> ids;
        for (const MessageKeys& keys : messages) ids.push_back(keys.entryId);
        const auto deleted = check.folder.DeleteMessages(ids);
        // After a failed call the keys are kept, so messages that are still on the server are not
        // fetched again.
        if (!session_->Check(deleted, "DeleteMessages")) return;
        if (*deleted == mapi::Folder::Deleted::All) {
            std::set<std::string> gone;
            for (const MessageKeys& keys : messages) {
                keys_->recordKeys.erase(keys.recordKey);
                gone.insert(IdOf(keys));
            }
            // The removals are written by the SaveKeys call at the end of Transfer.
            hasUnsavedKeys_ = true;
            // Lines that cannot be parsed are kept. Only those whose id belongs to a deleted
            // message are removed.
            const Status forgotten = account_->Retrieved().Keep([&](const std::string& line) {
                const std::vector<ReceivedEntry> entries = ParseReceivedLines(line);
                return entries.empty() || !gone.contains(entries.front().uidl);
            });
            if (!forgotten) session_->Report(forgotten.error().text);
            return;
        }
        // 100 messages are repeated as four calls of 25, and 10 as five calls of 2, because the
        // division rounds down. A single message that was not deleted is not tried again and keeps
        // its key. The chunk is smaller than count whenever count exceeds 1, so the recursion
        // ends.
        const std::size_t chunk = std::max<std::size_t>(1, count / 4);
        for (std::size_t done = 0; count > 1 && done < count; done += chunk)
            Delete(check, first + done, std::min(chunk, count - done));
    }

    void ShowProgress(Check& check) {
        ++processed_;
        const std::string text =
            FormatText(NamedText::ExProcessing, check.info.path, ++check.position, check.info.contentCount);
        const double seconds = std::chrono::duration<double>(context_.clock.Steady() - started_).count();
        SetStatus([&](JobStatus& status) {
            status.text = text;
            status.messages = static_cast<std::uint32_t>(processed_);
            status.count = static_cast<std::uint32_t>(total_);
            // The first message has no finished one before it, and this return keeps the divisions
            // below from dividing by zero.
            if (processed_ < 2 || seconds <= 0) return;
            // The sizes are not known beforehand, so the total is extrapolated.
            status.done = bytes_;
            // The current message is not loaded yet, so the average is taken over the ones before
            // it. With 2,000,000 bytes at message 11 of 100, this gives 2,000,000 * 100 / 10 =
            // 20,000,000. The larger of the two counts is used, because more messages may turn up
            // than were counted at the start.
            status.total = bytes_ * std::max(total_, processed_) / (processed_ - 1);
            // After 22 seconds at message 11 of 100, this gives 89 * 22 / 11 = 178 seconds. It
            // does not fall below one second, even at the last message.
            status.timeLeft =
                std::chrono::seconds(std::max<std::int64_t>(1, (total_ - processed_) * seconds / processed_));
            if (bytes_ > 0) status.bytesPerSecond = bytes_ / seconds;
        });
    }

    MailStore& store_;
    MapiSession* session_ = nullptr;
    std::stop_token stop_;
    std::shared_ptr<mapi::AddressBook> book_;
    // The ids of received messages, and of those that the account's list lacks.
    std::set<std::string> listed_, unlisted_;
    // ReadList sets both before the first folder is checked, and IsNew relies on them.
    bool isRestored_ = false, trustsKeys_ = true;
    bool hasTriedBook_ = false;
    // These count the messages of the whole account, whereas position in Check counts those of one
    // folder.
    std::int64_t total_ = 0, processed_ = 0, received_ = 0;
    std::uint64_t bytes_ = 0;
    platform::SteadyTime started_;

    std::mutex mutex_; // While a storer runs, it guards the two fields below and the lists of its Check.
    KnownIds* keys_ = nullptr;
    bool hasUnsavedKeys_ = false;
};

}

ConnectionCentre::Job CreateReceiveTask(const TransferContext& context, Ref<TUser> account,
                                        mapi::TMapiInterface* provider, MailStore& store) {
    return std::make_shared<ReceiveTask>(context, std::move(account), provider, store);
}

}
