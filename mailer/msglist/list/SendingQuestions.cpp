#include "msglist/list/SendingQuestions.h"

#include <algorithm>
#include <memory>
#include <set>
#include <string>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/CountText.h"
#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "editor/draft/Draft.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/LocalFiles.h"
#include "msglist/list/TextNames.h"
#include "msglist/list/VisitMessages.h"
#include "net/transfer/OutgoingMessage.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "store/msgbase/AddressLists.h"
#include "store/outbox/SecondDelivery.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {

namespace {

// A question names no more addresses than this.
constexpr std::size_t kMaxNamed = 10;

// Different addresses or names for a question, which shows only the first ones.
class NameList {
public:
    void Add(std::string name) {
        name = WholeOnOneLine(name);
        if (name.empty() || !known_.insert(name).second) return;
        if (first_.size() < kMaxNamed) first_.push_back(std::move(name));
    }

    std::string Text() const {
        const std::size_t more = known_.size() - first_.size();
        return more == 0 ? Join(first_, ", ")
                         : FormatText(NamedText::ListAndMore, Join(first_, ", "), FormatCount(more));
    }

private:
    std::vector<std::string> first_;
    std::unordered_set<std::string> known_;
};

// Adds those who would receive the message. An address list is called by its name.
void AddRecipients(const MailStore& store, MessageId id, const TMailMessage& message, NameList& list) {
    const Ref<FolderHandle> folder = store.FindHandle(id.folder);
    if (!folder) return;
    const std::vector<std::string> served = GetServedRecipients(message.Get(MessageField::ServerId));
    const bool isOurs = !message.Get(MessageField::IsOurs).empty();
    FolderBase base = folder->OpenBase();
    for (const TRFCAddressItem& item : TRFCAddressList(GetFutureRecipients(base.base, message))) {
        const std::string address = item.GetAddress();
        if (std::ranges::any_of(served, [&](const auto& other) { return IsSameAddress(other, address); }))
            continue;
        list.Add(isOurs && IsLocalRecipient(item) ? item.GetDisplayName() : address);
    }
}

// The messages that a question is about. Filled on a worker.
struct Outgoing {
    const MailStore& store;
    std::vector<MessageId> messages;
    NameList authors, recipients;

    void Add(MessageId id, const TMailMessage& message) {
        messages.push_back(id);
        authors.Add(std::string(message.Get(MessageField::SenderAddress)));
        AddRecipients(store, id, message, recipients);
    }

    // Asks whether the messages may leave in their authors' names.
    std::string Question() const {
        return FormatText(messages.size() == 1 ? NamedText::ListSendOneAgain : NamedText::ListSendAgain,
                          FormatCount(messages.size()), OnOneLine(authors.Text(), kMostPathBytes));
    }
    std::string Target() const {
        return FormatText(messages.size() == 1 ? NamedText::ListOneGoesTo : NamedText::ListGoTo,
                          recipients.Text());
    }
};

// The folder numbers of the open accounts' Outboxes, by the accounts' addresses. A snapshot for workers.
class OutboxesOfSenders {
public:
    explicit OutboxesOfSenders(MailStore& store) {
        for (const auto& top : store.GetOrder())
            if (const auto* account = std::get_if<Ref<TUser>>(&top); account && (*account)->IsAccessible())
                if (const TMailFolder* outbox = store.Folders(**account).Outbox())
                    outboxes_.emplace_back((*account)->Get(AccountProperty::FromAddress), outbox->Number());
    }

    // Returns 0 if the sender is none of the accounts.
    std::uint32_t Find(const TMailMessage& message) const {
        const std::string_view sender = message.Get(MessageField::SenderAddress);
        for (const auto& [address, outbox] : outboxes_)
            if (!sender.empty() && IsSameAddress(address, sender)) return outbox;
        return 0;
    }

private:
    std::vector<std::pair<std::string, std::uint32_t>> outboxes_;
};

// Returns why a draft must be opened before it is sent. Empty if it need not be.
std::string ReasonToOpen(const TMailMessage& message) {
    const bool awaits = message.record.extendedFlags & ExtendedFlag::AwaitsProtection;
    return awaits ? FormatText(NamedText::ListDraftNeedsProtection, OnOneLine(message.Subject())) : "";
}

bool AskWhetherToSend(QWidget& owner, const std::string& text, const std::string& details) {
    Prompt question;
    question.text = text;
    question.details = details;
    question.buttons = Buttons::YesNo;
    question.icon = PromptIcon::Question;
    question.preset = Answer::No;
    return ShowConfirmation(&owner, question) == Answer::Yes;
}

}

void AskBeforeRelease(Services& services, QWidget& owner, const MessageIds& messages,
                      std::function<void()> send) {
    const auto doubtful = std::make_shared<Outgoing>(services.store);
    const auto refusal = std::make_shared<std::string>();
    VisitMessages(
        services, owner, messages,
        [doubtful, refusal](MessageId id, const TMailMessage& message) {
            if (!message.record.Is(MessageFlag::Parked)) return;
            if (MayHaveArrived(message.record)) doubtful->Add(id, message);
            editor::Draft draft;
            editor::DecodeExtra(message.Get(MessageField::Extra), draft);
            if (draft.needsAccount)
                *refusal = FormatText(NamedText::ListDraftNeedsAccount, OnOneLine(message.Subject()));
            else if (refusal->empty())
                *refusal = ReasonToOpen(message);
        },
        [&owner, doubtful, refusal, send = std::move(send)](bool isComplete) {
            if (!refusal->empty()) return ShowError(&owner, Error(*refusal));
            const std::size_t count = doubtful->messages.size();
            const auto asks = [&] {
                return AskWhetherToSend(
                    owner,
                    FormatText(count == 1 ? NamedText::ListMayHaveArrivedOne : NamedText::ListMayHaveArrived,
                               FormatCount(count)),
                    doubtful->Target());
            };
            if (isComplete && (count == 0 || asks())) send();
        });
}

void AskBeforeQueuing(Services& services, QWidget& owner, const MessageIds& messages,
                      std::function<void(const MessageIds& own, const MessageIds& others)> send) {
    const auto others = std::make_shared<Outgoing>(services.store);
    // A draft that the phone has begun is moved to go on writing it, whichever of the user's addresses it
    // has.
    std::set<std::uint32_t> draftFolders;
    for (const MessageId id : messages) draftFolders.insert(id.folder);
    std::erase_if(draftFolders, [&](std::uint32_t number) {
        const TMailFolder* folder = services.store.FindFolderByNumber(number);
        return !folder || folder->GetSpecialUse() != SpecialUse::Drafts;
    });
    VisitMessages(
        services, owner, messages,
        [others, draftFolders, senders = OutboxesOfSenders(services.store)](MessageId id,
                                                                            const TMailMessage& message) {
            if (message.Get(MessageField::IsOurs).empty() && senders.Find(message) == 0 &&
                !draftFolders.contains(id.folder))
                others->Add(id, message);
        },
        [&owner, messages, others, send = std::move(send)](bool isComplete) {
            if (!isComplete ||
                (!others->messages.empty() && !AskWhetherToSend(owner, others->Question(), others->Target())))
                return;
            // They are in the order of all messages.
            MessageIds own;
            auto other = others->messages.begin();
            for (const MessageId message : messages)
                if (other != others->messages.end() && *other == message)
                    ++other;
                else
                    own.push_back(message);
            send(own, others->messages);
        });
}

void AskBeforeSendingAgain(Services& services, QWidget& owner, const MessageIds& messages,
                           std::function<void(const std::map<std::uint32_t, MessageIds>& byOutbox)> send) {
    // Each folder's own Outbox; 0 for a common folder, where the sender decides.
    std::map<std::uint32_t, std::uint32_t> outboxes;
    for (const MessageId id : messages)
        if (const auto [outbox, isNew] = outboxes.try_emplace(id.folder); isNew)
            if (TMailFolder* folder = services.store.FindFolderByNumber(id.folder);
                folder && !folder->Account().IsRoot())
                if (const TMailFolder* own = folder->Tree().Outbox()) outbox->second = own->Number();
    struct Found {
        Outgoing all;
        std::map<std::uint32_t, MessageIds> byOutbox;
        std::uint32_t folderWithoutOutbox = 0;
        std::string refusal;
    };
    const auto found = std::make_shared<Found>(Outgoing{services.store});
    VisitMessages(
        services, owner, messages,
        [found, outboxes, senders = OutboxesOfSenders(services.store)](MessageId id,
                                                                       const TMailMessage& message) {
            const std::uint32_t own = outboxes.at(id.folder), outbox = own != 0 ? own : senders.Find(message);
            found->all.Add(id, message);
            if (found->refusal.empty()) found->refusal = ReasonToOpen(message);
            if (outbox != 0)
                found->byOutbox[outbox].push_back(id);
            else if (found->folderWithoutOutbox == 0)
                found->folderWithoutOutbox = id.folder;
        },
        [&services, &owner, found, send = std::move(send)](bool isComplete) {
            if (!isComplete || found->all.messages.empty()) return;
            if (!found->refusal.empty()) return ShowError(&owner, Error(found->refusal));
            if (const auto* folder = services.store.FindFolderByNumber(found->folderWithoutOutbox))
                return ShowError(&owner,
                                 Error(FormatText(NamedText::ListNoOutbox, folder->GetDisplayName())));
            const bool isProhibited = services.settings.Get<"CopyToOutboxProhibited">();
            if (isProhibited || AskWhetherToSend(owner, found->all.Question(), found->all.Target()))
                send(found->byOutbox);
        });
}

}
