#include "plugins/objects/Messages.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Log.h"
#include "plugins/library/StoredMail.h"
#include "plugins/library/Streams.h"
#include "plugins/objects/Folders.h"
#include "plugins/objects/ListEdits.h"
#include "plugins/objects/Providers.h"
#include "plugins/objects/Structures.h"
#include "store/msgbase/MessageTexts.h"
#include "templates/makers/AutoMaker.h"

namespace mailer::plugins {

namespace {

using Places = std::vector<MessagePlace>;
using Numbers = std::vector<MessageNumber>;

// ---- Changes of stored messages

// Runs the action that `make` returns for each folder of the messages.
template <class Make>
Code Change(Environment& environment, const Places& messages, Make make) {
    return environment.Blocking([&] {
        std::map<Ref<FolderHandle>, Numbers> byFolder;
        for (const MessagePlace& message : messages) byFolder[message.folder].push_back(message.number);
        bool allDone = true;
        for (const auto& [folder, numbers] : byFolder) allDone &= bool(RunAction(make(folder, numbers)));
        return allDone ? kvx::kOk : kvx::kFail;
    });
}

Code Copy(Environment& environment, const Places& messages, const Ref<FolderHandle>& target, bool move) {
    if (!target) return kvx::kInvalidArgument;
    return Change(environment, messages, [&](const auto& folder, const Numbers& numbers) {
        return environment.actions.CreateMsgCopyAction(folder, target, numbers, {.move = move});
    });
}

Code DeleteMessages(Environment& environment, const Places& messages, bool permanently, bool evenParked) {
    using How = MailActions::DeleteHow;
    return Change(environment, messages, [&](const auto& folder, const Numbers& numbers) {
        return MakeDeleteAction(environment.store, environment.actions, folder, numbers,
                                permanently ? How::MarkOnly : How::AsSet, evenParked);
    });
}

Code SetValues(Environment& environment, const Places& messages, const MessageValues& values) {
    return Change(environment, messages, [&](const auto& folder, const Numbers& numbers) {
        return environment.actions.SetValues(folder, numbers, values);
    });
}

// The other flags describe how the message is stored.
MessageValues FlagChange(std::uint32_t set, std::uint32_t clear) {
    constexpr std::uint32_t kChangeable = kvx::kDeleted | kvx::kRead | kvx::kReplied | kvx::kParked |
                                          kvx::kFlagged | kvx::kForwarded | kvx::kSigned;
    return {.setFlags = set & kChangeable, .clearFlags = clear & kChangeable};
}

template <class Maker>
Code MakeAutomatic(Environment& environment, Ref<TUser> account, const MessagePlace& original,
                   const Wide* templateText, const Wide* recipients, bool sendNow) {
    return environment.Blocking([&] {
        Maker maker(environment.help,
                    original.folder ? std::make_shared<TMessageMakerSource>(original.folder, original.number)
                                    : nullptr);
        maker.account = account;
        maker.templateText = TextOf(templateText);
        maker.storeMode = sendNow ? templates::StoreMode::SendNow : templates::StoreMode::Queue;
        if (!std::is_same_v<Maker, templates::TAutoReplyMaker>)
            maker.SetRequiredRecipients(std::string(Trim(TextOf(recipients))), maker.storeMode);
        return CodeOf(maker.Run());
    });
}

// ---- One message

class TKVXMessage final : public StringProvider<kvx::IKVXMessage>, public AccountBound {
public:
    TKVXMessage(Environment& environment, MessagePlace itsPlace)
        : place(std::move(itsPlace)), environment_(environment) {}

    const MessagePlace place;

    Ref<TUser> Account() const override { return Ref(&place.folder->Account()); }

    std::optional<std::string> ReadText(Int id, TextForm form) override {
        const Ref<TMailMessage> message = Stored();
        if (!message) return std::nullopt;
        {
            const std::lock_guard lock(mutex_);
            for (const auto& [field, text] : changed_) message->Set(MessageField(field), text);
        }
        const std::string_view raw = message->Get(MessageField(id));
        if (form == TextForm::Wide) switch (id) {
                case kvx::kSenderName:
                case kvx::kDecodedSenderName:
                    return message->SenderName();
                case kvx::kReplyToName:
                case kvx::kDecodedReplyToName:
                    return message->ReplyToName();
                case kvx::kSubject:
                case kvx::kDecodedSubject:
                    return message->Subject();
                case kvx::kRecipientNames:
                case kvx::kDecodedRecipientNames:
                    return message->RecipientNames();
                case kvx::kMemo:
                    return message->Memo();
                case kvx::kOrganization:
                case kvx::kComments:
                    return DecodeStored(raw, message->GetCharsetKey());
                case kvx::kSenderAddress:
                case kvx::kReplyToAddress:
                case kvx::kRecipientAddresses:
                    return TextOfBytes(raw);
            }
        if (raw.empty()) return std::nullopt;
        return form == TextForm::Wide ? TextOfBytes(raw)
               : id == kvx::kMemo     ? message->Memo()
                                      : std::string(raw);
    }

    Code WriteText(Int id, std::string text, TextForm form) override {
        if (form == TextForm::Wide)
            return id == kvx::kMemo ? SetValues(environment_, {place}, {.memo = text}) : kvx::kAccessDenied;
        if (id < 0) return kvx::kInvalidArgument;
        const std::lock_guard lock(mutex_);
        changed_[id] = id == kvx::kMemo ? PackText(text) : text;
        return kvx::kOk;
    }

    Code GetStructure(kvx::IKVXMessageStructure** structure) override {
        return Give(structure, [&] { return MakeStructure(environment_, place); });
    }

    Code Reply(const Wide* text, Int sendNow) override {
        return MakeAutomatic<templates::TAutoReplyMaker>(environment_, {}, place, text, nullptr, sendNow);
    }
    Code Forward(const Wide* text, const Wide* recipients, Int sendNow) override {
        return MakeAutomatic<templates::TFwdMsgMaker>(environment_, {}, place, text, recipients, sendNow);
    }
    Code Redirect(const Wide* recipients, Int sendNow) override {
        return MakeAutomatic<templates::TAutoRedirectMaker>(environment_, {}, place, nullptr, recipients,
                                                            sendNow);
    }
    Code CreateMessage(const Wide* text, const Wide* recipients, Int sendNow) override {
        return MakeAutomatic<templates::TMsgAutoMaker>(environment_, {}, place, text, recipients, sendNow);
    }

    Code GetFolder(kvx::IKVXFolder** folder) override {
        return Give(folder, [&] { return WrapFolder(environment_, place.folder); });
    }
    Code CopyTo(kvx::IKVXFolder* target) override { return CopyInto(target, false); }
    Code CopyToPath(const Wide* path) override { return CopyInto(path, false); }
    Code MoveTo(kvx::IKVXFolder* target) override { return CopyInto(target, true); }
    Code MoveToPath(const Wide* path) override { return CopyInto(path, true); }
    Code Delete(Int permanently) override {
        return Guard([&] { return DeleteMessages(environment_, {place}, permanently, false); });
    }
    Code ChangeFlags(std::uint32_t set, std::uint32_t clear) override {
        return Guard([&] { return SetValues(environment_, {place}, FlagChange(set, clear)); });
    }

    Code ReadRaw(kvx::IStream* target, Int offset, Int count) override {
        if (count == 0) return kvx::kOk;
        return Guard([&] {
            const std::optional<TRFCMessage> message = ReadMessage(environment_, place);
            return message ? CopyRange(*message, message->Root(), target, offset, count) : kvx::kFail;
        });
    }

    Code GetFlags(std::uint32_t* flags) override { return GiveOfRecord(flags, &MessageRecord::flags); }
    Code GetIndexValue(Int* number) override { return GiveOfRecord(number, &MessageRecord::number); }
    Code GetSize(Int* size) override { return GiveOfRecord(size, &MessageRecord::size); }
    Code GetDate(kvx::FileTime* date) override {
        return GiveOfRecord(
            date, [](const auto& record) { return record.date ? FileTimeOf(TimeOf(record.date)) : 0; });
    }
    Code GetReceivedDate(kvx::FileTime* date) override {
        return GiveOfRecord(date, [](const auto& record) { return FileTimeOf(TimeOf(record.received)); });
    }
    // Only the header has the sender's zone.
    Code GetZonedDate(kvx::DateTime* date, Int* zone) override {
        return Guard([&] {
            const Held<kvx::IKVXMessageStructure> structure = MakeStructure(environment_, place);
            return structure ? structure->GetZonedDate(date, zone) : kvx::kFail;
        });
    }

private:
    Ref<TMailMessage> Stored() const {
        return place.folder->OpenBase()->GetMessage(place.number).ValueOr({});
    }

    template <class T, class Read>
    Code GiveOfRecord(T* out, Read read) const {
        return GiveValue(out, [&]() -> std::optional<T> {
            const Result<MessageRecord> record = place.folder->OpenBase()->GetRecord(place.number);
            return record ? std::optional(T(std::invoke(read, *record))) : std::nullopt;
        });
    }

    template <class Target>
    Code CopyInto(Target target, bool move) {
        return Guard([&] { return Copy(environment_, {place}, FindTarget(environment_, target), move); });
    }

    Environment& environment_;
    std::mutex mutex_;                   // Guards changed_.
    std::map<Int, std::string> changed_; // Fields that only this object has.
};

// ---- Lists

using FilterRef = std::shared_ptr<ForeignObject>;

bool Passes(const FilterRef& filter, kvx::IKVXMessage* message) {
    return !filter ||
           filter->With<kvx::IKVXMessageFilter>([&](auto* each) { return each->Match(message); }, 0);
}

class TKVXMsgFlt_AND final : public Implements<kvx::IKVXMessageFilter> {
public:
    TKVXMsgFlt_AND(FilterRef first, FilterRef second)
        : first_(std::move(first)), second_(std::move(second)) {}
    Int Match(kvx::IKVXMessage* message) override {
        return Passes(first_, message) && Passes(second_, message);
    }

private:
    const FilterRef first_, second_;
};

// Used by one thread at a time.
class TKVXMessageList final : public Implements<kvx::IKVXMessageList>, public AccountBound {
public:
    TKVXMessageList(Environment& environment, Ref<FolderHandle> folder, Places items)
        : environment_(environment), folder_(std::move(folder)), items_(std::move(items)) {}

    Ref<TUser> Account() const override { return folder_ ? Ref(&folder_->Account()) : nullptr; }

    Int GetCount() override { return Int(items_.size()); }
    Code GetItem(Int index, kvx::IKVXMessage** message) override {
        const auto wrap = [&] {
            return IsIndexOf(index, items_) ? WrapMessage(environment_, items_[index]) : nullptr;
        };
        return Give(message, wrap, kvx::kInvalidArgument);
    }
    Code SetItem(Int index, kvx::IKVXMessage* message) override {
        return IsIndexOf(index, items_) && Insert(index, message) == kvx::kOk ? Delete(index + 1)
                                                                              : kvx::kInvalidArgument;
    }
    Code Clear() override {
        items_.clear();
        return kvx::kOk;
    }
    Code Add(kvx::IKVXMessage* message) override { return Insert(GetCount(), message); }
    Code Insert(Int index, kvx::IKVXMessage* message) override {
        return Guard([&] {
            const MessagePlace place = PlaceOf(message);
            return place.folder ? InsertItems(items_, index, {place}) : kvx::kInvalidArgument;
        });
    }
    Code Delete(Int index) override { return DeleteItem(items_, index); }
    Code Exchange(Int first, Int second) override { return ExchangeItems(items_, first, second); }
    Code Move(Int from, Int to) override { return MoveItem(items_, from, to); }
    Code Sort(kvx::IKVXComparer* comparer) override {
        return SortItems(items_, comparer,
                         [&](const MessagePlace& item) { return WrapMessage(environment_, item); });
    }

    Code GetFolder(kvx::IKVXFolder** folder) override {
        return Give(folder, [&] { return WrapFolder(environment_, folder_); }, kvx::kOk);
    }
    Code SetFolder(kvx::IKVXFolder* folder) override {
        return Guard([&] {
            const Ref<FolderHandle> handle = HandleOf(folder);
            if (folder && !handle) return kvx::kInvalidArgument;
            folder_ = handle;
            return kvx::kOk;
        });
    }
    Code GetFilter(kvx::IKVXMessageFilter** filter) override {
        return Give(
            filter, [&] { return filter_ ? filter_->Get<kvx::IKVXMessageFilter>() : nullptr; }, kvx::kOk);
    }
    Code SetFilter(kvx::IKVXMessageFilter* filter) override {
        return Guard([&] { return filter_ = ForeignObject::Keep(filter), kvx::kOk; });
    }

    Code Refresh() override {
        items_.clear();
        if (!folder_) return kvx::kFalse;
        return Guard([&] {
            std::vector<MessageNumber> numbers;
            const Status read = folder_->OpenBase()->ForEach({}, [&](const MessageRow& row) {
                numbers.push_back(row.Record().number);
                return true;
            });
            if (!read) LogError("Plugins", read.error().text);
            for (const MessageNumber number : numbers) AddIfPassing({folder_, number});
            return kvx::kOk;
        });
    }

    Code Filter(kvx::IKVXMessageFilter* filter, kvx::IKVXMessageList** list) override {
        return Give(list, [&] {
            auto made = MakeObject<TKVXMessageList>(environment_, folder_, filter ? Places() : items_);
            made->filter_ = filter ? ForeignObject::Keep(filter) : filter_;
            if (!filter) return made;
            if (filter_) made->SetFilter(MakeObject<TKVXMsgFlt_AND>(filter_, made->filter_).get());
            for (const MessagePlace& item : Places(items_)) made->AddIfPassing(item);
            return made;
        });
    }

    Code CopyTo(kvx::IKVXFolder* target) override { return CopyInto(target, false); }
    Code CopyToPath(const Wide* path) override { return CopyInto(path, false); }
    Code MoveTo(kvx::IKVXFolder* target) override { return CopyInto(target, true); }
    Code MoveToPath(const Wide* path) override { return CopyInto(path, true); }

    Code DeleteAll(Int permanently, Int includingParked) override {
        return Guard([&] {
            Places parked, others;
            for (const MessagePlace& item : items_)
                (!includingParked && RecordOf(item).Is(MessageFlag::Parked) ? parked : others)
                    .push_back(item);
            const Code code = DeleteMessages(environment_, others, permanently, includingParked);
            if (code == kvx::kOk) items_ = parked;
            return code;
        });
    }

    Code ChangeFlags(std::uint32_t set, std::uint32_t clear) override {
        return SetValues(environment_, items_, FlagChange(set, clear));
    }

private:
    static MessageRecord RecordOf(const MessagePlace& item) {
        return item.folder->OpenBase()->GetRecord(item.number).ValueOr({});
    }

    void AddIfPassing(const MessagePlace& item) {
        if (!filter_ || Passes(filter_, WrapMessage(environment_, item).get())) items_.push_back(item);
    }

    template <class Target>
    Code CopyInto(Target target, bool move) {
        const Code code =
            Guard([&] { return Copy(environment_, items_, FindTarget(environment_, target), move); });
        if (move && code == kvx::kOk) items_.clear();
        return code;
    }

    Environment& environment_;
    Ref<FolderHandle> folder_;
    FilterRef filter_;
    Places items_;
};

}

Held<kvx::IKVXMessage> WrapMessage(Environment& environment, const MessagePlace& message) {
    if (!message.folder) return nullptr;
    return WrapperOf<TKVXMessage>(message.folder.get(), message.number, environment, message);
}

MessagePlace PlaceOf(kvx::IUnknown* message) {
    const auto* own = HostObjectOf<TKVXMessage>(message);
    return own ? own->place : MessagePlace();
}

Held<kvx::IKVXMessageList> MakeMessageList(Environment& environment, Ref<FolderHandle> folder,
                                           Places messages) {
    return MakeObject<TKVXMessageList>(environment, std::move(folder), std::move(messages));
}

Code SendNewMessage(Environment& environment, Ref<TUser> account, const Wide* templateText,
                    const Wide* recipients, bool sendNow) {
    return MakeAutomatic<templates::TMsgAutoMaker>(environment, account, {}, templateText, recipients,
                                                   sendNow);
}

}
