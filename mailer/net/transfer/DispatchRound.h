#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "net/pop3/Pop3Session.h"
#include "net/pop3/PopMessage.h"
#include "store/accounts/Account.h"

namespace mailer {

// The exchange between a POP3 session that waits and the window in which the user chooses what to do with the
// messages on the server. Requests are queued and served in order.
class DispatchRound final : public std::enable_shared_from_this<DispatchRound> {
public:
    // The flags that the user chooses: Present, Retrieve, Delete and OpenAfterStoring.
    static constexpr std::uint16_t kChoiceFlags = 0xF;

    struct Entry {
        net::TPopMessage message;
        std::string rawHeader;
        // The message is marked for deletion only because it would be received, and not by the user.
        bool isDeletePreset = false;

        // Sets or clears one of kChoiceFlags as the user wishes. A preset Delete follows Retrieve, so that no
        // message is deleted that was neither received nor marked by the user.
        void Choose(std::uint16_t flag, bool isSet);
    };

    // Called on the main thread.
    class Watcher {
    public:
        virtual void OnProgress(std::uint64_t bytes) = 0;
        // Answers RequestMessage with the message, or with the server's refusal.
        virtual void OnMessage(Result<std::shared_ptr<ByteFile>> raw) = 0;
        // The session no longer waits.
        virtual void OnEnded() = 0;

    protected:
        ~Watcher() = default;
    };

    // Lists the messages whose header is present.
    DispatchRound(Ref<TUser> user, const net::TPopMsgList& list, bool isAskedFor);

    const Ref<TUser> account;
    const std::size_t serverCount;
    const bool isAskedFor; // The user has started the check, so the window may take the focus.
    // From the start of the round until StartTransfer, only the main thread may use these.
    std::vector<Entry> entries;

    // For the main thread. After StartTransfer or Cancel, further requests are ignored.
    void SetWatcher(Watcher* watcher) { watcher_ = watcher; }
    // Returns true once the session has stopped waiting.
    bool HasEnded() const { return hasEnded_; }
    void RequestMessage(int number);
    // Hands over the flags in `entries`.
    void StartTransfer();
    // Ends the wait at once, even while a message is being fetched.
    void Cancel();

    // For the session's thread. Serves the requests and keeps the connection alive. Returns true after
    // StartTransfer, with the user's choices written into `list`, and false after Cancel.
    Result<bool> Serve(net::TPopSession& session, net::TPopMsgList& list);

private:
    class Receiver;
    enum class Decision { None, Transfer, Cancel };
    Result<bool> Wait(net::TPopSession& session, const net::TPopMsgList& list);
    void Notify(std::function<void(Watcher&)> event);

    Watcher* watcher_ = nullptr;
    std::atomic<bool> hasEnded_ = false;
    std::mutex mutex_;                    // guards everything below
    net::TPopSession* session_ = nullptr; // Set during Serve.
    std::deque<int> requests_;            // The first stays here while it is being fetched.
    Decision decision_ = Decision::None;
    std::vector<std::pair<int, std::uint16_t>> choices_; // The flags by message number.
};

}
