/*
 * Holds Simple MAPI requests as plain structs, and declares the functions that convert between
 * them and bytes. ReadRequest fills one Request whatever the call is, and fields that the call
 * lacks keep their defaults. Recipient and Message can be both read and written, so their two
 * directions must agree.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/ByteReader.h"

// The byte form of Simple MAPI requests and answers; docs/plugins.md describes it. Text is UTF-8.
namespace mailer::plugins::mapi {

// The numbers are part of the byte form. They count up from 1 to Logon as 12, so a call inserted
// in between would renumber those after it.
enum class Call : std::uint32_t {
    ResolveName = 1,
    Details,
    Address,
    FreeBuffer,
    DeleteMail,
    SaveMail,
    ReadMail,
    FindNext,
    SendDocuments,
    SendMail,
    Logoff,
    Logon
};

// The values are Simple MAPI's return codes, hence the gaps.
enum class Outcome : std::uint32_t {
    Success = 0,
    UserAbort = 1,
    Failure = 2,
    LoginFailure = 3,
    DiskFull = 4,
    AttachmentNotFound = 11,
    AttachmentOpenFailure = 12,
    AttachmentWriteFailure = 13,
    UnknownRecipient = 14,
    NoMessages = 16,
    InvalidMessage = 17,
    InvalidSession = 19,
    AmbiguousRecipient = 21,
    NotSupported = 26,
};

namespace Flag {
// Bits that a request combines: 0x9 is LogonUi with Dialog.
inline constexpr std::uint32_t LogonUi = 0x1, NewSession = 0x2, Dialog = 0x8, UnreadOnly = 0x20,
                               EnvelopeOnly = 0x40, BodyAsFile = 0x200, NoModify = 0x400,
                               SuppressAttach = 0x800;
}

struct Recipient {
    enum Class : std::uint32_t { Originator, To, Cc, Bcc };

    // A plain number instead of Class, since a request may hold any value here.
    std::uint32_t kind = To;
    std::string name = {}, address = {}, entryId = {};
    bool operator==(const Recipient&) const = default;
};

struct File {
    std::string path, name;
};

// ReadMessage fills subject and text by position, so they must stay first and in this order.
struct Message {
    static constexpr std::uint32_t kUnread = 1, kReceiptRequested = 2;

    std::string subject = {}, text = {}, received = {};
    std::uint32_t flags = 0;
    std::vector<Recipient> originator = {}, recipients = {};
    std::vector<File> files = {};
};

struct Request {
    Call call = {};
    std::uint32_t session = 0, flags = 0;
    std::string name = {}; // to resolve, or of the profile; for documents, their names
    std::string messageId = {}, password = {}, paths = {};
    char delimiter = 0;
    std::vector<Recipient> recipients = {};
    Message message = {};
};

// Parses what follows a request's length. Fields that run past the end read as 0 or empty.
Request ReadRequest(std::string_view payload);

std::string ReadString(ByteReader& in);
std::vector<Recipient> ReadRecipients(ByteReader& in);
Message ReadMessage(ByteReader& in);

void WriteString(ByteWriter& out, std::string_view text);
void WriteRecipients(ByteWriter& out, const std::vector<Recipient>& recipients);
void WriteMessage(ByteWriter& out, const Message& message);

}
