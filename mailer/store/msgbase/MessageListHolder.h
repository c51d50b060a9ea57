#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ref.h"
#include "core/platform/Clock.h"
#include "core/tasks/SmallTask.h"
#include "store/msgbase/MailMessage.h"

// Lists of messages that parts of the program show or work on: a folder's, a search's, the ticker's.
namespace mailer {

class TMsgListHolder;

// Hears what happens to a list. Called on the thread that changes the list.
class MessageListListener {
public:
    virtual ~MessageListListener() = default;
    virtual void MessagesAdded(TMsgListHolder&, std::span<const Ref<TMailMessage>>) {}
    virtual void MessagesChanged(TMsgListHolder&, std::span<const Ref<TMailMessage>>) {}
    virtual void MessagesRemoved(TMsgListHolder&, std::span<const std::uint64_t> /*message keys*/) {}
    virtual void ListReloaded(TMsgListHolder&) {}
    virtual void Redisplay(TMsgListHolder&) {}       // texts or colours look different now
    virtual void ListenerRemoved(TMsgListHolder&) {} // nothing more will come
};

// One change that is applied to the messages of lists.
class TMsgListChanger {
public:
    virtual ~TMsgListChanger() = default;
    // Whether the message is another one now.
    virtual bool ApplyTo(TMailMessage& message) = 0;
};

// Owns a list of messages, or knows where to get each, and tells its listeners what changes. Used by one
// thread at a time.
class TMsgListHolder {
public:
    explicit TMsgListHolder(const platform::Clock& clock = platform::SystemClock()) : clock_(clock) {}
    virtual ~TMsgListHolder();
    TMsgListHolder(const TMsgListHolder&) = delete;
    TMsgListHolder& operator=(const TMsgListHolder&) = delete;

    virtual std::size_t GetCount() const = 0;
    // Made when it is asked for; not to be called for rows that nobody sees.
    virtual Ref<TMailMessage> GetMessage(std::size_t index) const = 0;
    // Called before the first listener comes: the list is needed from now on.
    virtual void Activate() {}

    // A listener is kept once, however often it is added.
    void AddListener(std::shared_ptr<MessageListListener> listener);
    void RemoveListener(const MessageListListener& listener);
    bool HasListeners() const { return !listeners_.empty(); }

    // Until the visitor says false; gives the index where it did.
    std::optional<std::size_t> ForEach(const std::function<bool(TMailMessage&)>& visit) const;
    std::vector<Ref<TMailMessage>> GetMessages() const;

    // Gives the number of messages that changed; the listeners hear of them.
    std::size_t Apply(TMsgListChanger& changer);

    // The caption of a window that shows the list, or one message of it.
    std::string GetCaption(const TMailMessage* message, std::string_view folderName) const;

    // When the list changed last or lost its last listener: lists that nobody used for long can go.
    platform::SteadyTime LastChange() const { return lastChange_; }

protected:
    // For the concrete lists, after each of their changes.
    void NotifyAdded(std::span<const Ref<TMailMessage>> messages);
    void NotifyChanged(std::span<const Ref<TMailMessage>> messages);
    void NotifyRemoved(std::span<const std::uint64_t> messageKeys);
    void NotifyReloaded();
    void NotifyRedisplay();

private:
    void Tell(const std::function<void(MessageListListener&)>& call);
    void Touch() { lastChange_ = clock_.Steady(); }

    const platform::Clock& clock_;
    std::vector<std::shared_ptr<MessageListListener>> listeners_;
    platform::SteadyTime lastChange_{};
};

// Fills a list on a worker thread. The list outlives the task.
class TMsgListHolderTask : public TSmallTask {
public:
    explicit TMsgListHolderTask(TMsgListHolder& holder) : holder_(holder) {}

protected:
    TMsgListHolder& Holder() const { return holder_; }

private:
    TMsgListHolder& holder_;
};

}
