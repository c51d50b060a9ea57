#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ref.h"
#include "message/content/Attachment.h"
#include "message/content/SecureParts.h"
#include "store/folders/FolderHandle.h"

namespace mailer {

// The piece of a message that the user marked for a reply.
struct TMsgTextSelection {
    std::string text; // UTF-8
    bool isHtml = false;
};

// A loaded message: what viewer, replies, printing and filters read. Its parts stand in the order in which
// they are shown, the versions of its text first.
//
// Parts are read from where they lie when somebody reads them. The content keeps what it needs for that:
// deleting the message or compacting its folder changes nothing here. Used by one thread at a time; it may
// be handed on.
class TMsgContent final : public Counted {
public:
    TMsgContent() = default;
    explicit TMsgContent(TRFCMessage itsMessage) : message(std::move(itsMessage)) {}

    TRFCMessage message; // as it was received; none for a new one

    // Where it came from; all may be empty.
    Ref<TUser> account;
    Ref<FolderHandle> folder;
    MessageRecord record; // in the folder; its number is 0 for a message from elsewhere
    std::filesystem::path file;
    std::string tags;    // in the stored form, for TTagList
    bool isOurs = false; // written by this program

    std::optional<TMsgTextSelection> selection;
    std::vector<Ref<TMailSecurityObject>> security; // of the message as a whole

    // ---- parts
    const std::vector<Ref<TAttach>>& Parts() const { return parts_; }
    void Add(Ref<TAttach> part) { parts_.push_back(std::move(part)); }
    void Insert(std::size_t place, Ref<TAttach> part);
    // Gives it back; whoever holds it may go on reading. Null when it isn't here.
    Ref<TAttach> Remove(const TAttach* part);
    // The one that a link in the message's HTML means: "cid:..." or the part's location or name. Null when
    // there is none.
    TAttach* FindByCID(std::string_view reference) const;

    // The message's text for people: that of its first text part, HTML as plain text.
    Result<std::string> GetText() const;

    // ---- header
    HeaderFields Headers() const { return message.Headers(); }
    // Decoded; unlabelled bytes are read in the message's charset.
    std::string GetHeaderText(std::string_view name) const;
    // The same for fields that hold addresses, as text that can be parsed again.
    std::string GetAddressText(AddressField field) const;

    enum class HeaderLines { All, WithoutContent, SubjectOnly };
    // The fields as received, without the empty line at the end.
    std::string GetHeaderLines(HeaderLines which) const;

    // ---- charset
    // In which header fields without a charset of their own are read; null when nothing says one.
    const Charset* GetCharset() const { return charset_; }
    // The user's choice: the whole text is read in it from now on. Null takes the choice back.
    void SetCharset(const Charset* charset);
    // Counts only for what names no charset.
    void SetDefaultCharset(const Charset* charset);

    // What the folder's index should say of it: MessageFlag::Attachments, Signed and SMime.
    std::uint32_t ComputeIndexFlags() const;
    // Those of them that the record lacks; the caller sets them through the folder's "flag" action.
    std::uint32_t MissingIndexFlags() const;

private:
    std::vector<Ref<TAttach>> parts_;
    const Charset* charset_ = nullptr;
};

}
