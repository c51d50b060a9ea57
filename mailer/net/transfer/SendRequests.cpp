/*
 * Keeps, for each account, a list of the messages that are to be sent and a journal on disk that
 * follows it. Each public method takes the lock and goes through Find(), which reads the journal
 * of an earlier run at the first call for an account. Add() and Remove() change list and journal
 * together, and the journal is emptied and closed with the last message. Failures of the journal
 * are logged and not returned.
 */
#include "net/transfer/SendRequests.h"

#include "core/Log.h"
#include "store/accounts/AccountFiles.h"

namespace mailer {

namespace {

using State = SendingJournal::State;

// The messages are sent in any case.
void Check(const Status& status) {
    if (!status) LogError("SendRequests", status.error().text);
}

std::unique_ptr<SendingJournal> OpenJournal(const TUser& account) {
    auto journal = std::make_unique<SendingJournal>(account.Context().files, account.GetFile(kSendRequests));
    if (const Status opened = journal->Open(); !opened) {
        Check(opened);
        return nullptr;
    }
    return journal;
}

}

// Call it with mutex_ locked.
SendRequests::Requests& SendRequests::Find(const TUser& account) {
    const auto [found, isNew] = accounts_.try_emplace(account.Number());
    Requests& requests = found->second;
    std::error_code ignored;
    if (!isNew || !std::filesystem::exists(account.GetFile(kSendRequests), ignored)) return requests;
    auto journal = OpenJournal(account);
    if (!journal) return requests;
    // Left() has the last state of each message, so one that was requested and then kept is not
    // listed.
    for (const auto& [number, state] : journal->Left())
        if (state == State::Requested) requests.messages[number] = From::EarlierRun;
    if (!requests.messages.empty()) requests.journal = std::move(journal);
    return requests;
}

void SendRequests::Add(const TUser& account, const std::vector<MessageNumber>& messages) {
    const std::lock_guard lock(mutex_);
    Requests& requests = Find(account);
    if (!requests.journal) requests.journal = OpenJournal(account);
    // Without a journal, the messages are not listed either.
    if (!requests.journal) return;
    // A message already in the list keeps its origin, and no second entry is written for it.
    for (const MessageNumber number : messages)
        if (requests.messages.emplace(number, From::ThisRun).second)
            Check(requests.journal->Note(number, State::Requested));
}

void SendRequests::Remove(const TUser& account, const std::vector<MessageNumber>& messages) {
    const std::lock_guard lock(mutex_);
    Requests& requests = Find(account);
    for (const MessageNumber number : messages)
        if (requests.messages.erase(number) > 0) Check(requests.journal->Note(number, State::Kept));
    if (!requests.journal || !requests.messages.empty()) return;
    Check(requests.journal->Clear());
    requests.journal.reset();
}

SendRequests::Messages SendRequests::List(const TUser& account) {
    const std::lock_guard lock(mutex_);
    return Find(account).messages;
}

void SendRequests::NoteBreak(const TUser& account, MessageNumber message) {
    const std::lock_guard lock(mutex_);
    // This is held in memory alone, and Remove() leaves it as it is.
    Find(account).broken.insert(message);
}

bool SendRequests::HasBroken(const TUser& account, MessageNumber message) {
    const std::lock_guard lock(mutex_);
    return Find(account).broken.contains(message);
}

}
