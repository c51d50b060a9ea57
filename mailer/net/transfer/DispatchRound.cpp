/*
 * Lets the main thread steer a POP3 session that runs on another thread. Requests and the final
 * decision are left in fields under the mutex, and the session is woken to look at them. Serve
 * attaches the session and loops in Wait, which fetches queued messages through a Receiver.
 * Results travel back through Notify, which posts them to the main queue for the watcher. After
 * the wait, Serve writes the flags saved by StartTransfer into the list. The round must be owned
 * by a shared_ptr, because Notify calls shared_from_this.
 */
#include "net/transfer/DispatchRound.h"

#include "core/Texts.h"
#include "net/TextNames.h"
#include "net/transfer/MessageFile.h"

namespace mailer {

namespace {

constexpr std::chrono::seconds kKeepAlive{30};
constexpr std::uint64_t kProgressStep = 256 * 1024;

}

// Receives one message for viewing.
class DispatchRound::Receiver final : public net::Pop3Receiver, private OutputStream {
public:
    explicit Receiver(DispatchRound& round) : round_(round) {}

    Result<OutputStream*> Begin(const Request& request) override {
        auto file = MakeMessageFile(request.size);
        if (!file) return file.error();
        file_ = std::move(*file);
        output_.emplace(*file_);
        limit_ = LargestPlausibleSize(request.size);
        return static_cast<OutputStream*>(this);
    }
    Status Complete(const Request&) override {
        if (auto written = output_->Finish(); !written) return written;
        round_.Notify([file = file_](Watcher& watcher) { watcher.OnMessage(file); });
        return {};
    }
    void Refused(const Request&, const std::string& reply) override {
        const Error error(ErrorKind::Refused, FormatText(Text::ServerReportsErrorTheResponse, reply));
        round_.Notify([error](Watcher& watcher) { watcher.OnMessage(error); });
    }

private:
    Status Write(std::string_view bytes) override {
        const std::uint64_t before = output_->Position(), after = before + bytes.size();
        if (after > limit_) return Error(ErrorKind::Invalid, GetLng(NamedText::NetAnswerTooLong));
        // True when this block crosses a multiple of 262144 bytes: going from 200000 to 300000
        // changes the quotient from 0 to 1 and is reported, while small blocks in between do not
        // flood the main queue.
        if (before / kProgressStep != after / kProgressStep)
            round_.Notify([after](Watcher& watcher) { watcher.OnProgress(after); });
        return output_->Write(bytes);
    }

    DispatchRound& round_;
    std::shared_ptr<ByteFile> file_;
    std::optional<FileOutput> output_;
    std::uint64_t limit_ = 0;
};

void DispatchRound::Entry::Choose(std::uint16_t flag, bool isSet) {
    using net::TPopMsgRecord;
    if (flag == TPopMsgRecord::Delete) isDeletePreset = false;
    // With the preset, clearing Retrieve clears Delete too, and setting it again brings both back.
    // Once Delete was chosen explicitly, Retrieve changes alone.
    const int changed =
        flag == TPopMsgRecord::Retrieve && isDeletePreset ? flag | TPopMsgRecord::Delete : flag;
    message.flags = static_cast<std::uint16_t>(isSet ? message.flags | changed : message.flags & ~changed);
}

DispatchRound::DispatchRound(Ref<TUser> user, const net::TPopMsgList& list, bool isAskedFor)
    : account(std::move(user)), serverCount(list.records.size()), isAskedFor(isAskedFor) {
    // Messages are numbered from 1 by their place in the list. Records without a header are
    // skipped, so an index into `entries` is not a message number.
    for (std::size_t i = 0; i < list.records.size(); ++i)
        if (const net::TPopMsgRecord& record = list.records[i]; record.Has(net::TPopMsgRecord::HeaderPresent))
            entries.push_back(
                {{static_cast<int>(i + 1), record, account->Context().clock},
                 record.header,
                 record.Has(net::TPopMsgRecord::Retrieve) && record.Has(net::TPopMsgRecord::Delete)});
}

void DispatchRound::Notify(std::function<void(Watcher&)> event) {
    // The event holds a reference to the round, which therefore outlives the wait for the main
    // thread. The watcher is looked up only when the event runs, so events still queued after it
    // was reset to null are dropped.
    account->Context().mainQueue.Post([self = shared_from_this(), event = std::move(event)] {
        if (self->watcher_) event(*self->watcher_);
    });
}

void DispatchRound::RequestMessage(int number) {
    const std::lock_guard lock(mutex_);
    if (decision_ != Decision::None) return;
    requests_.push_back(number);
    if (session_) session_->Wake();
}

void DispatchRound::StartTransfer() {
    const std::lock_guard lock(mutex_);
    if (decision_ != Decision::None) return;
    decision_ = Decision::Transfer;
    // Copied under the lock, so that the session's thread never has to read `entries`.
    for (const Entry& entry : entries) choices_.emplace_back(entry.message.number, entry.message.flags);
    if (session_) session_->Wake();
}

void DispatchRound::Cancel() {
    const std::lock_guard lock(mutex_);
    if (decision_ != Decision::None) return;
    decision_ = Decision::Cancel;
    // An empty queue means that no message is being fetched, and waking the session is enough.
    // Otherwise a transfer may be running, which has to be broken off.
    if (session_) requests_.empty() ? session_->Wake() : session_->Abort();
}

Result<bool> DispatchRound::Wait(net::TPopSession& session, const net::TPopMsgList& list) {
    for (;;) {
        std::unique_lock lock(mutex_);
        if (decision_ == Decision::Cancel) return false;
        // Messages requested before StartTransfer are still fetched first, whereas Cancel, tested
        // above, drops them.
        if (requests_.empty() && decision_ == Decision::Transfer) return true;
        const int number = requests_.empty() ? 0 : requests_.front();
        // The network calls below run unlocked, or the main thread would block in RequestMessage
        // and Cancel could not abort a transfer.
        lock.unlock();
        if (number == 0) {
            if (const auto waited = session.WaitIdle(kKeepAlive); !waited) return waited.error();
            continue;
        }
        const net::Pop3Receiver::Request request{number, std::nullopt,
                                                 list.records.at(std::size_t(number - 1)).size};
        Receiver receiver(*this);
        if (const Status fetched = session.Retrieve({&request, 1}, receiver); !fetched)
            return fetched.error();
        lock.lock();
        // Removed only now, because Cancel takes a filled queue as the sign of a running fetch.
        // Others only append, so the first is still the one just fetched.
        requests_.pop_front();
    }
}

Result<bool> DispatchRound::Serve(net::TPopSession& session, net::TPopMsgList& list) {
    const auto attach = [this](net::TPopSession* attached) {
        const std::lock_guard lock(mutex_);
        session_ = attached;
    };
    attach(&session);
    // The window must lose the session, and close, even if an exception ends the wait.
    const std::shared_ptr<void> detach(nullptr, [&](void*) {
        attach(nullptr);
        hasEnded_ = true;
        Notify([](Watcher& watcher) { watcher.OnEnded(); });
    });
    const Result<bool> proceeds = Wait(session, list);
    // Declared after `detach` and so released before it runs. In the other order, attach(nullptr)
    // would lock a mutex that this thread already holds.
    const std::lock_guard lock(mutex_);
    // Checked before the result of Wait, so that an error caused by the abort counts as a plain
    // cancellation.
    if (decision_ == Decision::Cancel) return false;
    for (const auto& [number, chosen] : choices_) {
        std::uint16_t& flags = list.records[std::size_t(number - 1)].flags;
        // Replaces only the low four bits: flags 0x35 with the choice 0x0A become 0x3A.
        flags = static_cast<std::uint16_t>((flags & ~kChoiceFlags) | (chosen & kChoiceFlags));
    }
    return proceeds;
}

}
