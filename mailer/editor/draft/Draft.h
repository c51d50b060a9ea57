#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "message/charsets/TransferCoders.h"
#include "message/content/Attachment.h"
#include "store/accounts/Account.h"

// The values of a message that is being written. All text is decoded UTF-8.
namespace mailer::editor {

// One version of the message's text.
struct TEditContentPart {
    std::string text;
    std::string contentType = "text/plain";
};

// The body as an edit control hands it over.
struct TEditContent {
    std::vector<TEditContentPart> parts; // the plain version first
    std::vector<Ref<TAttach>> related;   // pictures that the HTML version refers to by their content ids
};

struct DraftField {
    std::string name, text;
    bool isAddresses = false;
    bool operator==(const DraftField&) const = default;
};

struct DraftAttachment {
    Ref<TAttach> part;
    std::optional<TransferEncoding> encoding = {}; // unset: whatever its bytes need
    bool operator==(const DraftAttachment& other) const { return part.get() == other.part.get(); }
};

// The values are stored with drafts.
enum class PgpMime { Auto = 0, On = 1, Off = 2 };

struct DraftOptions {
    bool sign = false, encrypt = false, usePgp = false, useSmime = false;
    PgpMime pgpMime = PgpMime::Auto;
    bool split = false, readConfirm = false, receiptConfirm = false;
    int priority = 0;                 // 1 high, -1 low
    std::string delay = {};           // see Delay.h
    const Charset* charset = nullptr; // null: the account's
    bool operator==(const DraftOptions&) const = default;
};

// The field in which a draft keeps its further links, separated by spaces.
inline constexpr std::string_view kFurtherLinksField = "X-Jox-Further-Messages";

// Everything but the body. Recipients from outside must pass through CleanAddressList before they get here,
// because the fields count as entered by the user.
struct Draft {
    Ref<TUser> account;
    std::vector<DraftField> fields = {};
    std::vector<DraftAttachment> attachments = {};
    DraftOptions options = {};
    std::string referredLink = {}; // the "msgid:" link of the original, with the action "reply" or "forward"
    std::vector<std::string> furtherLinks = {}; // the same for the others, if several messages are forwarded
    bool quotesSecret = false;                  // The original was encrypted.
    bool isResent = false; // It has another author's From: only in drafts of earlier versions.
    // The recipient of a reply who has the sender's name, but another address. Others may read what arrives
    // there.
    std::string namedAfterSender = {};
    // The account only keeps the message, and the user must choose the one that sends it.
    bool needsAccount = false;
    // Files are attached beside an encrypted text. The user must be asked before they leave, so only the
    // editor may send the stored draft.
    bool hasReadableFiles = false;

    // Field names are compared without regard to case.
    std::string Get(std::string_view name) const;
    void Set(std::string_view name, std::string text, bool isAddresses = false);

    // Returns the addresses of To, CC and BCC in lower case, sorted and without duplicates.
    std::vector<std::string> Recipients() const;

    // Appends an attachment. If its name is taken, it is numbered: "report(2).pdf".
    void Attach(DraftAttachment attachment);

    bool IsSameAs(const Draft& other) const;
};

// Opens a file for attaching, without reading it. It stays open, so it may be moved or deleted afterwards.
Result<Ref<TAttach>> OpenAttachmentFile(const std::filesystem::path& path);
// Returns a body that copies the given one when it is first opened, into memory or an enciphered temporary
// file. Later changes of a file do not affect it. Open it soon, on a worker thread.
BodyRef CopyWhenOpened(BodyRef body);

// Whether an attachment has the name and size of a file that is to be attached, so that their contents should
// be compared.
bool MayBeSameFile(const TAttach& attached, const TAttach& file);
Result<bool> HaveSameContent(const BodySource& first, const BodySource& second);

// The options that no header field holds are kept in the stored message's extra field.
std::string EncodeExtra(const Draft& draft);
// Returns false if the editor did not write the field. Then only needsAccount is set.
bool DecodeExtra(std::string_view extra, Draft& draft);

}
