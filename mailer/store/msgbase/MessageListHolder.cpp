#include "store/msgbase/MessageListHolder.h"

#include <algorithm>

#include "core/Texts.h"

namespace mailer {

TMsgListHolder::~TMsgListHolder() {
    while (!listeners_.empty()) RemoveListener(*listeners_.back());
}

void TMsgListHolder::AddListener(std::shared_ptr<MessageListListener> listener) {
    if (std::find(listeners_.begin(), listeners_.end(), listener) != listeners_.end()) return;
    if (listeners_.empty()) Activate();
    listeners_.push_back(std::move(listener));
}

void TMsgListHolder::RemoveListener(const MessageListListener& listener) {
    const auto at = std::find_if(listeners_.begin(), listeners_.end(),
                                 [&](const auto& known) { return known.get() == &listener; });
    if (at == listeners_.end()) return;
    const std::shared_ptr<MessageListListener> removed = std::move(*at);
    listeners_.erase(at);
    removed->ListenerRemoved(*this);
    if (listeners_.empty()) Touch();
}

std::optional<std::size_t> TMsgListHolder::ForEach(const std::function<bool(TMailMessage&)>& visit) const {
    for (std::size_t i = 0; i < GetCount(); ++i)
        if (const Ref<TMailMessage> message = GetMessage(i); message && !visit(*message)) return i;
    return std::nullopt;
}

std::vector<Ref<TMailMessage>> TMsgListHolder::GetMessages() const {
    std::vector<Ref<TMailMessage>> messages;
    ForEach([&](TMailMessage& message) {
        messages.emplace_back(&message);
        return true;
    });
    return messages;
}

std::size_t TMsgListHolder::Apply(TMsgListChanger& changer) {
    std::vector<Ref<TMailMessage>> changed;
    ForEach([&](TMailMessage& message) {
        if (changer.ApplyTo(message)) changed.emplace_back(&message);
        return true;
    });
    if (!changed.empty()) NotifyChanged(changed);
    return changed.size();
}

std::string TMsgListHolder::GetCaption(const TMailMessage* message, std::string_view folderName) const {
    if (!message) return GetLng(NamedText::DefMsgListViewCaption);
    return FormatText(NamedText::DefMsgFolderCaption, message->SenderName(), message->Subject(), folderName);
}

// A listener may leave, or bring another one, while it is told.
void TMsgListHolder::Tell(const std::function<void(MessageListListener&)>& call) {
    Touch();
    const auto listeners = listeners_;
    for (const auto& listener : listeners)
        if (std::find(listeners_.begin(), listeners_.end(), listener) != listeners_.end()) call(*listener);
}

void TMsgListHolder::NotifyAdded(std::span<const Ref<TMailMessage>> messages) {
    Tell([&](MessageListListener& listener) { listener.MessagesAdded(*this, messages); });
}
void TMsgListHolder::NotifyChanged(std::span<const Ref<TMailMessage>> messages) {
    Tell([&](MessageListListener& listener) { listener.MessagesChanged(*this, messages); });
}
void TMsgListHolder::NotifyRemoved(std::span<const std::uint64_t> messageKeys) {
    Tell([&](MessageListListener& listener) { listener.MessagesRemoved(*this, messageKeys); });
}
void TMsgListHolder::NotifyReloaded() {
    Tell([&](MessageListListener& listener) { listener.ListReloaded(*this); });
}
void TMsgListHolder::NotifyRedisplay() {
    Tell([&](MessageListListener& listener) { listener.Redisplay(*this); });
}

}
