/*
 * Presents a parsed message to plug-ins as a tree of part objects. Each object holds a shared
 * TMsgContext and a part number and looks its part up again on each call, so replacing the message
 * in the context changes what its existing objects show. Texts that a plug-in sets do not alter
 * the parsed message: WriteText puts them in the context's maps, the header queries read them from
 * there, and SaveToStream merges the new headers with the original bytes. An attached message gets
 * a context of its own that points to the outer one, and its account, stored message and stream
 * are those of the outermost context.
 */
#include "plugins/objects/Structures.h"

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "message/charsets/Charset.h"
#include "message/charsets/HeaderText.h"
#include "message/content/Attachment.h"
#include "message/rfc822/HeaderWriter.h"
#include "message/rfc822/MessageRecords.h"
#include "plugins/library/StoredMail.h"
#include "plugins/library/Streams.h"
#include "plugins/objects/Addresses.h"
#include "plugins/objects/Providers.h"

namespace mailer::plugins {

namespace {

// The header of a part after a plug-in has set fields in it.
struct ChangedHeader {
    // The block is read from the member, because the argument has already been moved from.
    explicit ChangedHeader(std::string itsBytes) : bytes(std::move(itsBytes)) { block.Read(bytes); }
    ChangedHeader(const ChangedHeader&) = delete;

    const std::string bytes;
    HeaderBlock block;
};

// One parsed message and where it came from.
struct TMsgContext {
    Environment& environment;
    TRFCMessage message = {};
    MessagePlace stored = {};
    std::shared_ptr<ForeignObject> stream = {};
    std::shared_ptr<TMsgContext> outer = {};                                  // for an attached message
    std::uint64_t offset = 0;                                                 // in the outermost message
    // WriteText updates both maps together. This one keeps each text as it was passed, for
    // ReadText; the other keeps the whole header with the new field in it.
    std::map<std::pair<std::size_t, Int>, std::string> changed = {};          // texts, by part and id
    std::map<std::size_t, std::shared_ptr<const ChangedHeader>> headers = {}; // by part

    TMsgContext& Outermost() { return outer ? outer->Outermost() : *this; }

    // Both maps are keyed by part numbers of the old message, so they must be emptied when the
    // message changes. Otherwise a header set for part 2 of the old message would show up in part
    // 2 of the new one.
    void Replace(TRFCMessage parsed, MessagePlace itsPlace, std::shared_ptr<ForeignObject> itsStream) {
        message = std::move(parsed);
        stored = std::move(itsPlace);
        stream = std::move(itsStream);
        changed.clear();
        headers.clear();
    }
};

using Context = std::shared_ptr<TMsgContext>;

// Declared ahead because PartObject calls both, while their definitions need the classes derived
// from it.
Held<kvx::IKVXMessageStructure> WrapStructure(const Context& context);
Held<kvx::IKVXMessagePart> WrapPart(const Context& context, const TRFCMessagePart& part);

// A failure to buffer the input and a failure to parse it both give an empty result; callers
// cannot tell them apart.
std::optional<TRFCMessage> Parse(InputStream& input) {
    const auto file = BufferStream(input);
    Result<TRFCMessage> message = file ? ParseRFCMessage(*file) : file.error();
    return message ? std::optional(std::move(*message)) : std::nullopt;
}

bool IsAddressField(Int id) {
    constexpr Int kLastAddressField = 80;
    return id >= kvx::kHeaderFrom && id <= kLastAddressField;
}

// Wider than IsAddressField by one id. That id is decoded as addresses when it is read, but
// WriteText, which asks IsAddressField, writes it as plain text.
bool IsAddressText(Int id) {
    constexpr Int kOriginalRecipient = 93;
    return IsAddressField(id) || id == kOriginalRecipient;
}

// Returns the header with one field in place of all that have one of the names. All other bytes stay.
std::string ReplaceField(const std::string& header, const HeaderFields& fields,
                         const std::pair<std::string_view, std::string_view>& names,
                         const std::string& field) {
    std::string result;
    std::size_t copied = 0;
    bool isPlaced = false;
    // Each round copies the bytes up to the field, or through it if it stays. With fields at 0-10,
    // 10-30 and 30-40 and the second one replaced, it copies 0-10, skips to 30, adds the new field
    // and copies 30-40. The last append then adds what follows byte 40, such as the empty line
    // that ends the header.
    for (std::size_t i = 0; i < fields.Count(); ++i) {
        const FieldPosition position = fields.Position(i);
        const bool isReplaced =
            EqualNoCase(fields.Name(i), names.first) || EqualNoCase(fields.Name(i), names.second);
        result.append(header, copied, (isReplaced ? position.begin : position.end) - copied);
        copied = position.end;
        // Only the first match is exchanged for the new field; further matches are dropped.
        if (isReplaced && !std::exchange(isPlaced, true)) result += field;
    }
    // Without a match the field goes after the last existing one, still before the empty line. If
    // the last field has no line end, one is added first, or the two would run together.
    if (!isPlaced) {
        if (!result.empty() && !result.ends_with('\n')) result += "\r\n";
        result += field;
    }
    return result.append(header, copied);
}

template <class I>
class PartObject : public StringProvider<I>, public AccountBound {
public:
    // The index is the part's number in the whole message, with 0 for the root. It is not the
    // position among its siblings that GetPart takes.
    PartObject(Context context, std::size_t index) : context_(std::move(context)), index_(index) {}

    Ref<TUser> Account() const override {
        const Ref<FolderHandle>& folder = context_->Outermost().stored.folder;
        return folder ? Ref(&folder->Account()) : nullptr;
    }

    std::optional<std::string> ReadText(Int id, TextForm form) override {
        if (id == kvx::kPartFileName) return Part().FileName();
        const auto changed = context_->changed.find({index_, id});
        std::string raw = changed != context_->changed.end() ? changed->second : GetPartRecord(Part(), id);
        // Only the root falls back to the texts of the message. A text that was changed to empty
        // does not fall back, so a field that a plug-in has cleared stays absent.
        if (raw.empty() && index_ == 0 && changed == context_->changed.end())
            raw = GetMessageRecord(context_->message, id);
        if (raw.empty()) return std::nullopt;
        if (form == TextForm::Narrow) return raw;
        // The charset of the root part is used for the headers of all parts, not that of the part
        // itself.
        const Charset* charset = FindCharset(context_->message.Root().Charset());
        return IsAddressText(id) ? TRFCAddressList(raw).ToText(charset) : DecodeHeaderText(raw, charset);
    }
    Code WriteText(Int id, std::string text, TextForm) override {
        const auto names = FieldsOfRecord(std::uint32_t(id));
        if (names.first.empty()) return kvx::kInvalidArgument;
        const Result<std::string> header = HeaderBytes();
        if (!header) return kvx::kFail;
        HeaderWriter field;
        // An empty text that is not an address field writes nothing, so the old fields are removed
        // without a replacement.
        if (IsAddressField(id))
            field.Addresses(names.first, TRFCAddressList(text));
        else if (!text.empty())
            field.Text(names.first, text);
        // The right side must be evaluated first, as C++17 guarantees for an assignment. If
        // headers[index_] ran earlier, it would insert a null pointer, which Headers() would then
        // find and dereference. Starting from HeaderBytes() keeps the fields set by earlier calls.
        context_->headers[index_] =
            std::make_shared<ChangedHeader>(ReplaceField(*header, Headers(), names, field.Take()));
        context_->changed[{index_, id}] = std::move(text);
        return kvx::kOk;
    }

    Int GetPartCount() override { return Part().IsMultipart() ? Int(Part().GetPartCount()) : 0; }
    Code GetPart(Int index, kvx::IKVXMessagePart** part) override {
        // A part that is not a multipart has a count of 0, so any index is refused for it.
        const bool exists = index >= 0 && index < GetPartCount();
        return Give(
            part, [&] { return exists ? WrapPart(context_, Part().GetPart(index)) : nullptr; },
            kvx::kInvalidArgument);
    }
    Code GetEmbeddedMessage(kvx::IKVXMessageStructure** structure) override {
        const auto open = [&]() -> Held<kvx::IKVXMessageStructure> {
            const auto inner = Part().MediaType() == "message/rfc822" ? Parse(*Part().Body()) : std::nullopt;
            if (!inner) return nullptr;
            // Each call parses the body again and makes a new context, so changes made through one
            // returned structure do not appear in the next. The link to the outer context also
            // keeps that one alive.
            return WrapStructure(
                std::make_shared<TMsgContext>(TMsgContext{.environment = context_->environment,
                                                          .message = *inner,
                                                          .outer = context_,
                                                          .offset = context_->offset + Part().BodyOffset()}));
        };
        return Give(structure, open, kvx::kFalse);
    }

    // Counted from the start of the outermost message. If an attached message has its body at 2000
    // there, a part at 350 inside it answers 2350.
    Int GetOffset() override { return Int(context_->offset + Part().Offset()); }
    Int GetHeaderSize() override { return Int(Part().HeaderSize()); }
    // Sizes, offsets and line counts describe the message as it was parsed and ignore headers that
    // were changed since. The size and the line count include the part's own header.
    Int GetSize() override { return Int(Part().Size()); }
    Int GetHeaderLines() override { return CountLines(Part().HeaderSize()); }
    Int GetLines() override { return CountLines(Part().Size()); }

    // The second argument is the keyword that is hashed if the part does not state one. The hashes
    // too come from the parsed message, not from texts set later.
    std::uint32_t GetTypeHash() override { return HashOf(kvx::kPartType, "TEXT"); }
    std::uint32_t GetSubtypeHash() override { return HashOf(kvx::kPartSubtype, "PLAIN"); }
    std::uint32_t GetEncodingHash() override { return HashOf(kEncodingText, "NONE"); }
    std::uint32_t GetDispositionHash() override { return HashOf(kDispositionText, "INLINE"); }
    std::uint32_t GetCharsetHash() override { return HashOf(kvx::kPartCharset, "US-ASCII"); }

    // Copies the parsed bytes, so a changed header does not appear here. SaveToStream does write
    // it.
    Code ReadRaw(kvx::IStream* target, Int offset, Int count) override {
        return Guard([&] { return CopyRange(context_->message, Part(), target, offset, count); });
    }
    Code SaveDecoded(kvx::IStream* target) override {
        // The part can be missing, for example after a smaller message has replaced the one this
        // object was made for. Nothing is written then, and the answer is still kOk.
        return Guard([&] { return Part() ? WriteAll(target, *Part().Body()) : kvx::kOk; });
    }

    Int GetHeaderCount() override { return Int(Headers().Count()); }
    Code GetHeaderName(Int index, char* buffer, Int size, Int* length) override {
        return GiveText(buffer, size, length, [&] { return Field(index, &HeaderFields::Name); });
    }
    Code GetHeaderValue(Int index, char* buffer, Int size, Int* length) override {
        return GiveText(buffer, size, length, [&] { return Field(index, &HeaderFields::RawValue); });
    }

    Code GetParent(kvx::IKVXMessagePart** part) override {
        // The root has no parent and answers kFalse. For a part directly below it, WrapPart
        // returns the structure object.
        return Give(
            part, [&] { return index_ && Part() ? WrapPart(context_, Part().Parent()) : nullptr; },
            kvx::kFalse);
    }
    Code GetStructure(kvx::IKVXMessageStructure** structure) override {
        return Give(structure, [&] { return index_ ? WrapStructure(context_) : nullptr; }, kvx::kFalse);
    }

    Code GetMessage(kvx::IKVXMessage** message) override {
        return Give(
            message, [&] { return WrapMessage(context_->environment, context_->Outermost().stored); },
            kvx::kFalse);
    }
    Code SetMessage(kvx::IKVXMessage* message) override {
        return Guard([&] {
            // A new place drops the kept stream. If the message cannot be read, Replace fails
            // before it touches the context, and the old content remains.
            const MessagePlace place = PlaceOf(message);
            return place.folder ? Replace(ReadMessage(context_->environment, place), place, nullptr)
                                : kvx::kInvalidArgument;
        });
    }
    Code GetStream(kvx::IStream** stream) override {
        const auto& kept = context_->Outermost().stream;
        return Give(stream, [&] { return kept ? kept->template Get<kvx::IStream>() : nullptr; }, kvx::kFalse);
    }
    // Parses from the start of the stream and keeps the stream for GetStream. The message then has
    // no stored place, so GetMessage no longer leads to the former one.
    Code SetStream(kvx::IStream* stream) override {
        if (!stream) return kvx::kInvalidArgument;
        return Guard([&] {
            stream->Seek(0, kvx::kFromStart, nullptr);
            PluginInput input(stream);
            return Replace(Parse(input), {}, stream);
        });
    }

protected:
    static constexpr Int kEncodingText = 17, kDispositionText = 26;

    TRFCMessagePart Part() const { return context_->message.GetPart(index_); }
    HeaderFields Headers() const {
        const auto changed = context_->headers.find(index_);
        return changed == context_->headers.end() ? Part().Headers() : changed->second->block.Fields();
    }

    Code Replace(const std::optional<TRFCMessage>& message, const MessagePlace& place, kvx::IStream* stream) {
        // An attached message is derived from the bytes of its outer message, so its source cannot
        // be exchanged on its own.
        if (context_->outer) return kvx::kAccessDenied;
        if (!message) return kvx::kFail;
        context_->Replace(*message, place, ForeignObject::Keep(stream));
        return kvx::kOk;
    }

    // The pointer is constant: a replacement changes the shared context in place, which is how the
    // other objects of the message see it.
    const Context context_;

private:
    Result<std::string> HeaderBytes() const {
        if (const auto changed = context_->headers.find(index_); changed != context_->headers.end())
            return changed->second->bytes;
        // This lets a field be set in an empty structure: ReplaceField puts the new field before
        // this line, which gives a complete header.
        if (!Part()) return std::string("\r\n"); // the line that ends a header
        return ReadAll(*context_->message.Raw(Part().Offset(), Part().HeaderSize()));
    }

    Int CountLines(std::uint64_t size) const {
        if (size == 0) return 0;
        return Guard(
            [&] {
                const auto input = context_->message.Raw(Part().Offset(), size);
                TTextReader reader(*input);
                Int count = 0;
                for (std::string line; reader.ReadLine(line);) ++count;
                return count;
            },
            0);
    }

    std::uint32_t HashOf(Int id, std::string_view absent) const {
        return std::uint32_t(Guard(
            [&] {
                const std::string name = GetPartRecord(Part(), id);
                // The hash passes through Int and back without losing bits: 0xFFFFFFFF becomes -1
                // and then 0xFFFFFFFF again.
                return Int(KeywordHash(name.empty() ? absent : name));
            },
            0));
    }

    std::optional<std::string> Field(Int index, std::string_view (HeaderFields::*read)(std::size_t) const) {
        if (index < 0 || index >= GetHeaderCount()) return std::nullopt;
        // The text is copied out because the getters return views, not strings of their own.
        return std::string((Headers().*read)(index));
    }

    const std::size_t index_;
};

using TKVXMessagePart = PartObject<kvx::IKVXMessagePart>;

class TKVXMessageStructure final : public PartObject<kvx::IKVXMessageStructure> {
public:
    explicit TKVXMessageStructure(Context context) : PartObject(std::move(context), 0) {}

    Code Assign(kvx::IUnknown* source) override {
        return Guard([&] {
            const auto* other = HostObjectOf<TKVXMessageStructure>(source);
            if (!other) return kvx::kInvalidArgument;
            // A full copy is needed because the source may share this object's context. Replace
            // empties the maps there, and the changes would be lost before they could be copied
            // back.
            const TMsgContext from = *other->context_;
            const Code code = Replace(from.message, from.stored, nullptr);
            if (code == kvx::kOk) {
                // Must follow Replace, which clears both maps. Sharing the header objects is
                // harmless, since WriteText puts a new one in the map and does not modify the old
                // one.
                context_->changed = from.changed;
                context_->headers = from.headers;
            }
            return code;
        });
    }
    // Unlike SetStream, this does not ask the stream to go back to its start and does not keep it.
    Code LoadFromStream(kvx::IStream* stream) override {
        PluginInput input(stream);
        return Guard([&] { return Replace(Parse(input), {}, nullptr); });
    }
    Code SaveToStream(kvx::IStream* stream) override {
        if (context_->outer) return kvx::kAccessDenied;
        return Guard([&] {
            const TRFCMessage& message = context_->message;
            std::uint64_t written = 0;
            Code code = kvx::kOk;
            // Copies the original bytes from the last written position up to the given one. After
            // a failure it does nothing, so the first error is what the caller gets.
            const auto copyTo = [&](std::uint64_t end) {
                if (code == kvx::kOk && end > written)
                    code = WriteAll(stream, *message.Raw(written, end - written));
            };
            // The map runs in ascending part number, which has to match the order of the parts in
            // the message. Take 1000 bytes with a changed root header at 0-200 and a changed part
            // header at 600-650: the output is the new root header, bytes 200-600, the new part
            // header and bytes 650-1000.
            for (const auto& [index, header] : context_->headers) {
                const TRFCMessagePart part = message.GetPart(index);
                copyTo(part.Offset());
                if (code == kvx::kOk) code = WriteAll(stream, header->bytes);
                written = part.BodyOffset();
            }
            copyTo(message.Size());
            return code;
        });
    }

    Code GetAddressList(Int index, kvx::IKVXAddressList** list) override {
        using enum AddressField;
        // The order must match AddressListIndex in the plug-in interface: index 3 is kFrom there
        // and From here.
        static constexpr std::array kFields{To, Cc, Bcc, From, ReplyTo, Sender, XSender};
        const bool isKnown = IsIndexOf(index, kFields);
        const auto make = [&] {
            const TRFCAddressList addresses =
                isKnown ? Headers().Addresses(kFields[index]) : TRFCAddressList();
            // A known field without addresses answers kFalse, an unknown index kInvalidArgument.
            // The addresses come from Headers(), so they include changes made by WriteText.
            return addresses.empty()
                       ? nullptr
                       : WrapAddressList(Held<kvx::IKVXMessageStructure>(this), index, addresses);
        };
        return Give(list, make, isKnown ? kvx::kFalse : kvx::kInvalidArgument);
    }

    Code GetDate(kvx::FileTime* date) override {
        return GiveValue(
            date,
            [&] {
                const std::optional<HeaderDate> parsed = Headers().Date();
                return parsed ? std::optional(FileTimeOf(parsed->time)) : std::nullopt;
            },
            kvx::kFalse);
    }
    Code GetZonedDate(kvx::DateTime* date, Int* zone) override {
        // The zone is checked and set to 0 first, so it has a defined value even if there is no
        // date.
        if (!zone) return kvx::kInvalidArgument;
        *zone = 0;
        return GiveValue(
            date,
            [&]() -> std::optional<double> {
                constexpr std::chrono::sys_days kEpoch = std::chrono::year(1899) / 12 / 30;
                const std::optional<HeaderDate> parsed = Headers().Date();
                if (!parsed) return std::nullopt;
                *zone = Int(parsed->zone.count());
                // Adding the zone gives the sender's local time. For 12:00 on 1 January 1900 and a
                // zone of 120 minutes, the result is 2 days and 14 hours, about 2.5833.
                return std::chrono::duration<double, std::chrono::days::period>(parsed->time + parsed->zone -
                                                                                kEpoch)
                    .count();
            },
            kvx::kFalse);
    }
};

Held<kvx::IKVXMessageStructure> WrapStructure(const Context& context) {
    return WrapperOf<TKVXMessageStructure>(context.get(), 0, context);
}

Held<kvx::IKVXMessagePart> WrapPart(const Context& context, const TRFCMessagePart& part) {
    // The root is handed out as a structure even where a part is asked for, so there is one kind
    // of object for part 0.
    if (part.Index() == 0) return WrapStructure(context);
    return WrapperOf<TKVXMessagePart>(context.get(), std::int64_t(part.Index()), context, part.Index());
}

}

// The folder must not be null, because it is dereferenced here; callers check it first. The
// callback answers kOk even if reading fails, so the empty result is the only sign of a failure.
std::optional<TRFCMessage> ReadMessage(Environment& environment, const MessagePlace& message) {
    std::optional<TRFCMessage> parsed;
    environment.Blocking([&] {
        if (auto read = ReadStoredMessage(*message.folder, message.number)) parsed = std::move(*read);
        return kvx::kOk;
    });
    return parsed;
}

Held<kvx::IKVXMessageStructure> MakeStructure(Environment& environment, const MessagePlace& message) {
    const auto parsed = message.folder ? ReadMessage(environment, message) : TRFCMessage();
    if (!parsed) return nullptr;
    // The values are given by position and rely on the environment, the message and its place
    // being the first three members of TMsgContext.
    return WrapStructure(std::make_shared<TMsgContext>(TMsgContext{environment, *parsed, message}));
}

Code CopyRange(const TRFCMessage& message, const TRFCMessagePart& part, kvx::IStream* target, Int offset,
               Int count) {
    // A count of 0 succeeds whatever the offset is, since this comes before the range check.
    if (count == 0) return kvx::kOk;
    // The sum is formed in 64 bits because two large Int values would overflow. In a part of 100
    // bytes, offset 90 with count 10 is accepted and with count 11 refused. Offset 0 is the first
    // byte of the part's header.
    if (offset < 0 || count < 0 || std::uint64_t(offset) + std::uint64_t(count) > part.Size())
        return kvx::kInvalidArgument;
    return WriteAll(target, *message.Raw(part.Offset() + std::uint64_t(offset), std::uint64_t(count)));
}

}
