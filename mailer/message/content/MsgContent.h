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

// The text that the user selected for a reply.
struct TMsgTextSelection {
    std::string text; // UTF-8
    bool isHtml = false;
};

// A loaded message, as used by the viewer, replies, printing and filters. Its parts are in display order,
// with the versions of its text first.
//
// Bodies are read on demand and stay readable if the message is deleted or its folder is compacted. Use it
// from one thread at a time.
class TMsgContent final : public Counted {
public:
    TMsgContent() = default;
    explicit TMsgContent(TRFCMessage itsMessage) : message(std::move(itsMessage)) {}

    TRFCMessage message; // As received; empty for a new message.

    // The source of the message. Each of these may be empty.
    Ref<TUser> account;
    Ref<FolderHandle> folder;
    MessageRecord record; // Its number is 0 if the message is not in a folder.
    std::filesystem::path file;
    std::string tags;    // in the stored form, for TTagList
    bool isOurs = false; // written by this program
    // The AccountProperty::AccountId of the account that received the message, which may be in a common
    // folder now. 0 if that is unknown, or if this program wrote the message.
    std::int64_t receiver = 0;

    std::optional<TMsgTextSelection> selection;
    std::vector<Ref<TMailSecurityObject>> security; // For the message as a whole.

    // ---- parts
    const std::vector<Ref<TAttach>>& Parts() const { return parts_; }
    void Add(Ref<TAttach> part) { parts_.push_back(std::move(part)); }
    void Insert(std::size_t place, Ref<TAttach> part);
    // Removes and returns the part, which stays readable. Returns null if it is not in this content.
    Ref<TAttach> Remove(const TAttach* part);
    // Finds the part that a link in the HTML refers to, by "cid:...", location or name. Returns null if there
    // is none.
    TAttach* FindByCID(std::string_view reference) const;

    // Returns the first text part as plain text.
    Result<std::string> GetText() const;

    // ---- header
    HeaderFields Headers() const { return message.Headers(); }
    // Returns the decoded value. Unlabelled 8-bit text is read in the message's charset.
    std::string GetHeaderText(std::string_view name) const;
    // Returns a decoded address list that parses back to the same addresses.
    std::string GetAddressText(AddressField field) const;

    enum class HeaderLines { All, WithoutContent, SubjectOnly };
    // Returns the fields as received, without the final empty line.
    std::string GetHeaderLines(HeaderLines which) const;

    // ---- charset
    // Returns the charset of unlabelled header text, or null if none is known.
    const Charset* GetCharset() const { return charset_; }
    // Overrides the charset of the header and the text with the user's choice. Null removes the override.
    void SetCharset(const Charset* charset);
    // Sets the charset of text that has no label and is not valid UTF-8.
    void SetDefaultCharset(const Charset* charset);

    // Returns which of MessageFlag::Attachments, Signed and SMime apply to the message.
    std::uint32_t ComputeIndexFlags() const;
    // Returns those flags that the record lacks. The caller sets them through the folder's "flag" action.
    std::uint32_t MissingIndexFlags() const;

private:
    std::vector<Ref<TAttach>> parts_;
    const Charset* charset_ = nullptr;
};

}
