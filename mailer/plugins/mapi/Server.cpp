/*
 * Answers Simple MAPI requests on the thread of the connection that brought them.
 * HandleMapiRequest decodes a payload, lets an Exchange carry it out and frames the outcome with
 * its data. Dispatch picks the method, and calls on stored mail pass through InInbox, which
 * prepares the session, the folder and the message table for them. Sessions and permissions are
 * kept in the server by program and are shared between threads. The server's mutex_ guards the map
 * of sessions, each session's own mutex guards its contents, and asking_ guards the permissions.
 */
#include "plugins/mapi/Server.h"

#include <unistd.h>

#include <algorithm>
#include <list>

#include "addrbook/AddressBooks.h"
#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Unicode.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/ContentLoader.h"
#include "plugins/library/StoredMail.h"
#include "store/actions/StandardActions.h"
#include "store/folders/AccountChoice.h"
#include "templates/makers/TemplateMakers.h"

namespace mailer::plugins::mapi {

// Held by shared pointers, so a request can finish its work on a session that a Logoff has just
// removed from the map.
struct MapiServer::TMAPISession {
    std::mutex mutex; // Guards everything below.
    Ref<TUser> account;
    std::optional<std::vector<MessageNumber>> table; // The Inbox when it was first needed, ascending.
    std::list<platform::PrivateFolder> folders;      // with the files that were written for the caller
};

// One request and its answer.
class MapiServer::Exchange {
public:
    Exchange(MapiServer& server, Request request, const std::string& program, std::stop_token stop)
        : server_(server),
          help_(server.help_),
          windows_(server.windows_),
          request_(std::move(request)),
          program_(program),
          stop_(stop) {}
    // The password is cleared on every way out, including an exception in Dispatch.
    ~Exchange() { Wipe(request_.password); }

    std::string fields, section; // of a successful answer

    Outcome Dispatch() {
        switch (request_.call) {
            case Call::ResolveName:
                return ResolveName();
            case Call::Details:
                return Details();
            case Call::Address:
                return Address();
            case Call::FreeBuffer:
                return Outcome::Success;
            case Call::DeleteMail:
                return InInbox(&Exchange::DeleteMail);
            case Call::SaveMail:
                // A request without a session fails here, before InInbox looks for one.
                return request_.session ? InInbox(&Exchange::SaveMail) : Outcome::Failure;
            case Call::ReadMail:
                return InInbox(&Exchange::ReadMail);
            case Call::FindNext:
                return InInbox(&Exchange::FindNext);
            case Call::SendDocuments:
                return SendDocuments();
            case Call::SendMail:
                return SendMail();
            case Call::Logoff:
                return Logoff();
            case Call::Logon:
                return Logon();
        }
        // Reached for a call number that no case covers.
        return Outcome::NotSupported;
    }

private:
    bool Has(std::uint32_t flag) const { return request_.flags & flag; }

    bool IsAllowed(Permission permission) {
        // The lock is held while the user is asked. A second request from the same program waits
        // here and then finds the answer instead of opening another question.
        const std::lock_guard lock(server_.asking_);
        // The answer is kept for each program and permission, a refusal as well, so leave to read
        // does not include leave to send.
        const auto [answer, isNew] = server_.permissions_.try_emplace({program_, permission}, false);
        if (isNew) answer->second = windows_.Allow(program_, permission, stop_);
        return answer->second;
    }

    // ---- Sessions

    static bool IsUsable(const Ref<TUser>& account) {
        // Checked before each use and not just at logon, because an account can be removed or
        // become inaccessible while a session is open.
        return account && !account->IsRoot() && account->IsAccessible() &&
               !account->GetRemovalToken().stop_requested();
    }

    Ref<TUser> DefaultAccount() const { return FindDefaultAccount(help_.store->Accounts()); }

    // The program is part of the key, so an id is of no use to a different program. The shared
    // pointer is copied under the lock and stays valid after it.
    std::shared_ptr<TMAPISession> FindMapiSession() const {
        const std::lock_guard lock(server_.mutex_);
        const auto found = server_.sessions_.find({program_, request_.session});
        return found == server_.sessions_.end() ? nullptr : found->second;
    }

    Outcome Logon() {
        Ref<TUser> account =
            request_.name.empty() ? DefaultAccount() : help_.store->Accounts().FindUser(request_.name);
        // The user is asked only if the caller permits it. Without the flag a missing account goes
        // on to the next check and gives LoginFailure.
        if (!account && Has(Flag::LogonUi) && !(account = windows_.ChooseAccount(stop_)))
            return Outcome::UserAbort;
        if (!IsUsable(account)) return Outcome::LoginFailure;
        // Taken only now, so that an open account window does not hold up other callers.
        std::unique_lock lock(server_.mutex_);
        // Without the flag, repeated logons of a program share one session, and the last one sets
        // its account.
        const std::uint32_t id = Has(Flag::NewSession) ? server_.nextSession_++ : kDefaultSession;
        std::shared_ptr<TMAPISession>& entry = server_.sessions_[{program_, id}];
        if (!entry) entry = std::make_shared<TMAPISession>();
        // The server's lock is released before the session's is taken. A long operation in this
        // session would otherwise block all lookups of sessions.
        const std::shared_ptr<TMAPISession> session = entry;
        lock.unlock();
        const std::lock_guard sessionLock(session->mutex);
        session->account = account;
        // The numbers belong to the Inbox of the earlier account. The next call that needs the
        // table builds it again.
        session->table.reset();
        ByteWriter(fields).U32(id);
        return Outcome::Success;
    }

    Outcome Logoff() {
        // The default session is not removed, so other parts of the program that share it can go
        // on.
        if (request_.session <= kDefaultSession) return Outcome::Success;
        const std::shared_ptr<TMAPISession> session = FindMapiSession(); // Its files go after the lock.
        const std::lock_guard lock(server_.mutex_);
        return server_.sessions_.erase({program_, request_.session}) ? Outcome::Success
                                                                     : Outcome::InvalidSession;
    }

    // ---- Sending

    std::optional<NewMail> TakeMail() const {
        const Message& message = request_.message;
        NewMail mail{ListsOf(message.recipients), std::string(Trim(message.subject)), message.text};
        // One file that cannot be opened rejects the whole mail, so nothing is sent with a file
        // missing.
        for (const File& file : message.files)
            if (!mail.attachments.emplace_back(OpenAttachment(file))) return std::nullopt;
        return mail;
    }

    // Returns 0 if that fails.
    MessageNumber Store(const NewMail& mail, const Ref<TUser>& account, const Ref<FolderHandle>& folder,
                        std::uint32_t flags) const {
        // Only mail for the Outbox counts as outgoing. Without a folder the action below stays
        // null and the result is 0.
        const auto file = BuildMessage(mail, account, help_.maker, folder && folder->IsOutbox(), stop_);
        // The program learns only that it has failed, and the user may have to get a key.
        if (!file && file.error().kind != ErrorKind::Cancelled) TellUser(file.error().text);
        const auto store = file && folder ? help_.actions->CreateStoreAction(folder) : nullptr;
        if (!store) return 0;
        store->messages.push_back({.raw = *file, .flags = flags, .isOurs = folder->IsOutbox()});
        store->mayQueue = true; // The program has asked to send it.
        // The number comes from the copy that the action has made, so the action must have run to
        // its end first.
        return RunAction(store, stop_) && !store->Result().copies.empty() ? store->Result().copies.front()
                                                                          : 0;
    }

    Outcome Compose(const Ref<TUser>& account, const NewMail& mail) {
        return windows_.Compose(account, mail, stop_) ? Outcome::Success : Outcome::UserAbort;
    }

    Outcome SendMail() {
        Ref<TUser> account;
        // Session 0 means that the program has not logged on. The default account then serves, or
        // one that the user chooses if the flag permits asking.
        if (request_.session == 0) {
            account = DefaultAccount();
            if (!account && Has(Flag::LogonUi)) account = windows_.ChooseAccount(stop_);
        } else if (const auto session = FindMapiSession()) {
            // The account is copied and the lock released at the end of this branch, so a window
            // or a slow send does not block the session.
            const std::lock_guard lock(session->mutex);
            account = session->account;
        } else {
            return Outcome::InvalidSession;
        }
        if (!IsUsable(account)) return Outcome::LoginFailure;
        const std::optional<NewMail> mail = TakeMail();
        if (!mail) return Outcome::AttachmentNotFound;
        // Without recipients it could only wait in the Outbox.
        const bool hasRecipients = std::any_of(mail->addresses.begin() + Recipient::To, mail->addresses.end(),
                                               [](const auto& list) { return !list.empty(); });
        // The search for recipients starts at To, because position 0 holds the originator. In the
        // compose window the user decides about the mail, so the question of permission comes only
        // after this line.
        if (Has(Flag::Dialog) || !hasRecipients) return Compose(account, *mail);
        if (!IsAllowed(Permission::Send)) return Outcome::UserAbort;
        const MessageNumber number = Store(
            *mail, account, templates::FindStandardFolder(help_, account, StandardFolder::Outbox, stop_), 0);
        if (number == 0) return Outcome::Failure;
        // With deferred delivery the mail stays in the Outbox. Success means that it has been
        // stored there, as the result of sending is not awaited.
        if (!account->Get(AccountProperty::DeferredDelivery)) windows_.SendQueued(account, number);
        return Outcome::Success;
    }

    Outcome SendDocuments() {
        // Without a delimiter the list of paths cannot be split.
        if (!request_.delimiter) return Outcome::Failure;
        NewMail mail;
        std::string_view names = request_.name;
        for (const std::string_view path : Split(request_.paths, request_.delimiter)) {
            // A name is cut off in every turn, even for an empty path, so that names and paths
            // stay in step. With ';', the paths "/a;;/b" and the names "x;y;z" give "/a" the name
            // x and "/b" the name z.
            const File file{std::string(Trim(path)), std::string(Trim(CutToken(names, request_.delimiter)))};
            if (!file.path.empty() && !mail.attachments.emplace_back(OpenAttachment(file)))
                return Outcome::AttachmentOpenFailure;
        }
        // The request names no account, so the window gets null for it.
        return mail.attachments.empty() ? Outcome::AttachmentOpenFailure : Compose(nullptr, mail);
    }

    // ---- The Inbox

    Outcome InInbox(Outcome (Exchange::*operation)()) {
        // The order matters. Keeping the session in a member holds it alive during the operation,
        // and the question to the user comes before its lock, which would otherwise block other
        // calls of the session.
        if (!(session_ = FindMapiSession())) return Outcome::InvalidSession;
        if (!IsAllowed(Permission::Read)) return Outcome::UserAbort;
        // Held until the operation returns, so calls on one session run one after the other.
        const std::lock_guard lock(session_->mutex);
        if (!IsUsable(session_->account)) return Outcome::InvalidSession;
        if (!(inbox_ = templates::FindStandardFolder(help_, session_->account, StandardFolder::Inbox, stop_)))
            return Outcome::Failure;
        // The table is built once, so the numbers that a caller walks through do not shift. Mail
        // that arrives later is missing from it until a new logon resets it.
        if (!session_->table) {
            std::vector<MessageNumber> numbers;
            // The comma makes the callback return true after each number.
            if (!inbox_->OpenBase()->ForEach(
                    {}, [&](const MessageRow& row) { return numbers.push_back(row.Record().number), true; }))
                return Outcome::Failure;
            // NamedMessage and FindNext search by halving and need this order. The table is stored
            // only when complete, so after a failure the next call tries again.
            std::ranges::sort(numbers);
            session_->table = std::move(numbers);
        }
        return (this->*operation)();
    }

    // Returns 0 unless the request names a message of the table.
    MessageNumber NamedMessage() const {
        // Needs the table that InInbox has filled. An empty id or one that is not a number also
        // gives 0.
        const MessageNumber number = ParseInteger<MessageNumber>(Trim(request_.messageId)).value_or(0);
        return std::ranges::binary_search(*session_->table, number) ? number : 0;
    }

    // A number can stay in the table after its message has been deleted, so each use has to check
    // the record again.
    std::optional<MessageRecord> LiveRecord(MessageNumber number) const {
        const Result<MessageRecord> record = inbox_->OpenBase()->GetRecord(number);
        return record && record->Live() ? std::optional(*record) : std::nullopt;
    }

    Outcome Answer(MessageNumber number) {
        ByteWriter out(fields);
        WriteString(out, std::to_string(number));
        return Outcome::Success;
    }

    Outcome FindNext() {
        const std::vector<MessageNumber>& table = *session_->table;
        // With an empty table an unknown id is no error, and the answer is NoMessages.
        if (!table.empty() && !Trim(request_.messageId).empty() && !NamedMessage())
            return Outcome::InvalidMessage;
        // The search starts behind the named message. In a table of 3, 7 and 9, the id "7" leads
        // to 9, and an empty id counts as 0 and leads to 3. Deleted messages are passed over, as
        // are read ones if the caller wants unread mail.
        for (auto next = std::ranges::upper_bound(table, NamedMessage()); next != table.end(); ++next)
            if (const auto record = LiveRecord(*next); record && (record->Unread() || !Has(Flag::UnreadOnly)))
                return Answer(*next);
        return Outcome::NoMessages;
    }

    Outcome DeleteMail() {
        const MessageNumber number = NamedMessage();
        if (!LiveRecord(number)) return Outcome::InvalidMessage;
        // The last argument leaves evenParked off. RunAction waits, so the answer tells whether
        // the deletion was done. The number stays in the table, where LiveRecord filters it out
        // later.
        const auto action = MakeDeleteAction(*help_.store, *help_.actions, inbox_, {number},
                                             MailActions::DeleteHow::AsSet, false);
        return RunAction(action, stop_) ? Outcome::Success : Outcome::Failure;
    }

    Outcome SaveMail() {
        const MessageNumber earlier = NamedMessage();
        // An empty id asks for a new message, while an id that is not in the table is an error.
        if (!earlier && !Trim(request_.messageId).empty()) return Outcome::InvalidMessage;
        const std::optional<NewMail> mail = TakeMail();
        if (!mail) return Outcome::AttachmentNotFound;
        // The new message counts as read unless the caller marks it unread.
        const MessageNumber number = Store(*mail, session_->account, inbox_,
                                           request_.message.flags & Message::kUnread ? 0 : MessageFlag::Read);
        if (number == 0) return Outcome::Failure;
        // The earlier message stays in the folder and gets the flag Parked. This comes after the
        // store, so a failed save leaves it untouched. The change is started and not waited for.
        if (earlier)
            help_.actions->Start(
                help_.actions->SetValues(inbox_, {&earlier, 1}, {.setFlags = MessageFlag::Parked}));
        std::vector<MessageNumber>& table = *session_->table; // The caller may use the id that it gets.
        // The table has to stay ascending: 8 goes between 7 and 9.
        table.insert(std::ranges::upper_bound(table, number), number);
        return Answer(number);
    }

    Result<std::filesystem::path> WriteForCaller(const TAttach& part) {
        // The first file of a request makes the folder and later ones share it. It belongs to the
        // session, since the caller opens the files after the answer has been sent.
        if (!hasFolder_) {
            auto folder = platform::PrivateFolder::Make("velora-mapi");
            if (!folder) return folder.error();
            session_->folders.push_back(std::move(*folder));
            hasFolder_ = true;
        }
        // Numbering keeps two parts with the same name apart.
        return SaveAttachment(part, session_->folders.back().Path(), IfExists::Number);
    }

    Outcome ReadMail() {
        const MessageNumber number = NamedMessage();
        if (!LiveRecord(number)) return Outcome::InvalidMessage;
        const auto files = std::make_shared<AttachmentFolders>(help_.store->Accounts(), *session_->account,
                                                               help_.store->Context().dataFolder);
        // The first call is there for its effect: it fetches a body that is still on a server. Its
        // message is dropped, and the loader then reads the stored one.
        const auto content = ReadStoredMessage(*inbox_, number)
                                 ? TMsgContentLoader(ContentOptions::PlainText(), {.files = files})
                                       .LoadFromFolder(*inbox_, number)
                                 : Error(std::string());
        if (!content) return Outcome::Failure;
        Message message = EnvelopeOf(**content);
        if (!Has(Flag::EnvelopeOnly)) message.text = (*content)->GetText().ValueOr({});
        // The text was left empty for an envelope, so no file is written for that. Otherwise a
        // file such as "42.txt" goes first in the list, with an empty name, and the text also
        // stays in the record.
        if (Has(Flag::BodyAsFile) && !message.text.empty()) {
            const auto text = MakeRef<TAttach>(BodyOfBytes(message.text), Origin::Received);
            text->fileName = std::to_string(number) + ".txt";
            const auto path = WriteForCaller(*text);
            // A body that cannot be written ends the call, while an attachment that cannot be
            // written is logged and left out.
            if (!path)
                return path.error().kind == ErrorKind::NoSpace ? Outcome::DiskFull
                                                               : Outcome::AttachmentWriteFailure;
            message.files.push_back({*path, {}});
        }
        for (const Ref<TAttach>& part : (*content)->Parts()) {
            if (Has(Flag::SuppressAttach) || part->isBodyText || part->fileName.empty()) continue;
            if (const auto path = WriteForCaller(*part))
                message.files.push_back({*path, SavedNameOf(*part)});
            else
                LogError("MAPIAuto", "10");
        }
        ByteWriter out(section);
        WriteMessage(out, message);
        return Outcome::Success;
    }

    // ---- Addresses

    static std::string EntryIdOf(const addrbook::Contact& contact) {
        // Contact 12 of the book "Home" gets the id "HOME\12". FindContact builds the same text to
        // compare, so a change here makes ids that callers have kept useless.
        return UpperCase(contact.book->Name()) + "\\" + std::to_string(contact->id);
    }

    Outcome Answer(const std::vector<Recipient>& recipients) {
        ByteWriter out(section);
        WriteRecipients(out, recipients);
        return Outcome::Success;
    }

    Outcome ResolveName() {
        const std::string_view name = Trim(request_.name);
        if (name.empty()) return Outcome::AmbiguousRecipient;
        if (!IsAllowed(Permission::Read)) return Outcome::UserAbort;
        const std::vector<addrbook::Contact> found = help_.books->ResolveName(name);
        // A single match is taken without asking. Several matches need the flag for a dialog, and
        // without it the typed text is tried as an address below.
        std::optional<std::size_t> chosen = found.size() == 1 ? std::optional<std::size_t>(0) : std::nullopt;
        if (found.size() > 1 && Has(Flag::Dialog) && !(chosen = windows_.ChooseContact(found, stop_)))
            return Outcome::UserAbort;
        if (chosen) {
            const addrbook::Contact& contact = found[*chosen];
            return Answer(
                {{Recipient::To, contact->DisplayName(), contact->GetDefaultAddress(), EntryIdOf(contact)}});
        }
        const NameAndAddress typed = ExtractAddrInfo(name);
        if (typed.address.empty()) return Outcome::AmbiguousRecipient;
        // A name that merely repeats the address is left out. The address also serves as the entry
        // id, and FindContact then finds nothing by id and goes on to the address.
        return Answer(
            {{Recipient::To, typed.name == typed.address ? "" : typed.name, typed.address, typed.address}});
    }

    // Tries the entry id first, then the address and last the name, from the most exact to the
    // least.
    addrbook::Contact FindContact(const Recipient& recipient) const {
        const std::string& entry = recipient.entryId;
        // Takes what follows the last backslash, so "HOME\12" gives 12. Without a backslash the
        // whole text is tried.
        const auto id =
            ParseInteger<addrbook::EntryId>(std::string_view(entry).substr(entry.rfind('\\') + 1));
        // The same number can occur in several books, so the full id, with the book's name, has to
        // match too.
        for (const addrbook::BookPtr& book : help_.books->Books())
            if (const addrbook::Contact contact{book, id ? book->Contents()->FindItem(*id) : nullptr};
                contact && EntryIdOf(contact) == entry)
                return contact;
        const std::string_view address =
            std::string_view(recipient.address).substr(recipient.address.find(':') + 1);
        if (const auto contact =
                address.empty() ? addrbook::Contact() : help_.books->FindItemByAddress(address))
            return contact;
        // The first book with that name wins. An empty name matches nothing.
        for (const addrbook::BookPtr& book : help_.books->Books())
            for (const addrbook::ContactPtr& item : book->Contents()->FindByName(recipient.name))
                if (!recipient.name.empty()) return {book, item};
        return {};
    }

    Outcome Details() {
        if (request_.recipients.empty()) return Outcome::Failure;
        const addrbook::Contact contact = FindContact(request_.recipients.front());
        // The caller learns whether the contact was found, not what the user did in the window.
        if (contact) windows_.ShowContact(contact, Has(Flag::NoModify), stop_);
        return contact ? Outcome::Success : Outcome::UnknownRecipient;
    }

    Outcome Address() {
        // Drops entries whose address is empty or ends at its first colon, such as "SMTP:", where
        // 4 + 1 equals the size 5. An empty address gives npos + 1, which is 0 and also equals the
        // size. ListsOf would otherwise read the name of such an entry as an address.
        std::erase_if(request_.recipients, [](const Recipient& each) {
            return each.address.find(':') + 1 == each.address.size();
        });
        const std::optional<AddressLists> lists = windows_.EditAddresses(ListsOf(request_.recipients), stop_);
        return lists ? Answer(RecipientsOf(*lists)) : Outcome::UserAbort;
    }

    MapiServer& server_;
    const templates::TemplateHelp& help_;
    MapiWindows& windows_;
    Request request_;
    // Refers to the caller's string, which must outlive the exchange.
    const std::string& program_;
    const std::stop_token stop_;
    // InInbox sets this and inbox_. The operations that it calls use both without a check, so they
    // must not be called directly.
    std::shared_ptr<TMAPISession> session_;
    Ref<FolderHandle> inbox_;
    bool hasFolder_ = false;
};

std::string MapiServer::HandleMapiRequest(std::string_view payload, const std::string& program,
                                          std::stop_token stop) {
    constexpr std::uint32_t kSectionHandle = 1;
    Exchange exchange(*this, ReadRequest(payload), program, stop);
    Outcome outcome = Outcome::Failure;
    // An exception becomes a Failure, so the caller still gets an answer and the connection goes
    // on.
    try {
        outcome = exchange.Dispatch();
    } catch (const std::exception& exception) {
        LogError("MAPIAuto", "4", &exception);
    }
    // An outcome other than Success is sent alone, even if some data had been written before it.
    const bool hasSection = outcome == Outcome::Success && !exchange.section.empty();
    std::string answer, framed;
    ByteWriter out(answer), frames(framed);
    // The order is part of the format: outcome, fields, then process id and handle if a section
    // follows. A successful Logon gives 8 bytes, the outcome and the session id, and no section.
    out.U32(std::uint32_t(outcome));
    if (outcome == Outcome::Success) out.Bytes(exchange.fields);
    if (hasSection) {
        out.U32(std::uint32_t(::getpid()));
        out.U32(kSectionHandle);
    }
    WriteString(frames, answer);
    if (hasSection) WriteString(frames, exchange.section);
    return framed;
}

}
