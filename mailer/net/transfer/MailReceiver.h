#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "message/rfc822/HeaderFields.h"
#include "net/jobs/ProgressMeter.h"
#include "net/pop3/Pop3Session.h"
#include "net/transfer/ForgottenMessages.h"
#include "net/transfer/MessageStorer.h"
#include "net/transfer/Recognition.h"

namespace mailer {

// Receives the messages of one POP3 check. It finds out which of them are new, and hands them to a
// MessageStorer, which stores them while further ones arrive. Only then are they deleted on the server.
class MailReceiver final : public net::Pop3Receiver, private OutputStream {
public:
    // The job that makes the check. What is referred to must outlive the receiver.
    struct Job {
        Ref<TUser> account;
        Ref<FolderHandle> inbox;
        const ActionRegistry& actions;
        const platform::Clock& clock;
        std::stop_token stop;
        const std::atomic<bool>& endSoon; // Once it is set, the remaining messages stay on the server.
        ProgressMeter& progress;
        net::ConnectionEvents& events; // Errors are also logged from the storer's thread.
        // Logs a message that was stored. Called on the storer's thread.
        std::function<void(const std::string&)> logReceived;
    };
    // What the check knows before it fetches any message.
    struct Facts {
        const net::TPopMsgList& list; // It must outlive the receiver.
        std::size_t count;            // of the messages to fetch
        std::uint64_t sizeLimit; // Of a larger message, only the beginning is fetched. 0 if there is none.
        bool userChose;          // The dispatcher has set the flags in the list.
        std::optional<std::string> urlUidl;             // The one message that a pop:// link asks for.
        std::vector<Ref<FolderHandle>> searchedFolders; // See ForgottenMessages.
        // The known messages that the dispatcher's user wants once more, by id.
        std::map<std::string, net::RetrievalHistory::Entry> wantedAgain;
        std::map<std::string, std::string, std::less<>> unconfirmed; // As in RetrievalHistory.
        std::set<std::string> receivedHeaders;                       // See ReusedIds::Forget.
    };
    MailReceiver(Job job, Facts facts, net::TPopSession& session);

    MessageStorer& Storer() { return storer_; }
    // Has the session delete these messages too, although they were not fetched.
    void DeleteUnfetched(std::vector<int> numbers) { unfetched_ = std::move(numbers); }
    // Returns the lines for the account's deletion list that tell the messages in `deleted` from new ones
    // with the same ids. They must be stored before QUIT, because its reply may be lost.
    std::vector<std::string> DescribeDeletions() const;

    std::optional<Error> refusal;           // The first message that the server refused to send.
    int lastHandled = 0;                    // The number of the last message that has arrived.
    std::chrono::sys_seconds latestArrival; // When the server got the latest of the fetched messages.
    std::set<std::string> deleted;          // The ids of the messages that the server deletes at QUIT.
    // These three belong to the storer's thread until it ends.
    std::map<Ref<FolderHandle>, int> newMail; // The counts by final folder.
    std::set<std::string> settled;            // The lines of unconfirmed deletions that were compared.
    std::vector<std::pair<std::string, ArrivedMessage>> toOpen; // With their ids.

private:
    Result<OutputStream*> Begin(const Request& request) override;
    Status Complete(const Request& request) override;
    void Refused(const Request& request, const std::string& reply) override;
    std::vector<int> TakeDeletions() override;
    void Deleted(int number) override;
    bool ShouldStop() override { return job_.endSoon; }
    Status Write(std::string_view bytes) override;

    const net::TPopMsgRecord& RecordOf(int number) const {
        return facts_.list.records[static_cast<std::size_t>(number - 1)];
    }

    // Parses head_, and shows the author and the subject.
    void ReadHead();

    // The following are about the message that has just arrived.

    // Reads enough of its text for the header.
    Result<std::string> ReadBeginning() const;
    // Finds out whether it is new, is here already or was deleted by the user, and notes that in `arrived`.
    Status RecogniseMail(const net::TPopMsgRecord& record, MessageStorer::Arrived& arrived);
    // Returns what an unconfirmed deletion of a message with its id has to do with it.
    Result<FetchedMessage::Deletion> CompareWithDeletion(const std::string& uidl) const;
    // Returns its line for the list of received messages.
    std::string MakeHistoryLine(const net::TPopMsgRecord& record, bool isHere) const;
    // Returns its HeaderNote for that list, or nothing if its id is long.
    Result<std::string> MakeHeaderNote(const net::TPopMsgRecord& record) const;

    // Runs on the storer's thread.
    void OnStored(const MessageStorer::Arrived& arrived);

    const Job job_;
    const Facts facts_;
    const std::int64_t today_;
    const std::filesystem::path home_;
    ForgottenMessages forgotten_;
    std::map<std::string, std::string> digests_; // of the messages that may be deleted, by id
    std::vector<int> unfetched_;                 // See DeleteUnfetched.
    std::size_t begun_ = 0;
    bool isShown_ = false; // The status names the current message.
    std::shared_ptr<ByteFile> file_;
    std::optional<FileOutput> output_;
    std::uint64_t limit_ = 0;
    std::string head_, subject_;
    std::optional<std::string> author_; // Set once the head has been parsed.
    HeaderBlock header_;
    std::string storedHead_; // This and storedHeader_ belong to the storer's thread.
    HeaderBlock storedHeader_;
    MessageStorer storer_; // Declared last, because its thread uses the other members.
};

}
