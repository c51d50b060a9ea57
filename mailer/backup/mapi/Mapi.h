#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "core/Property.h"
#include "core/base/Result.h"
#include "core/base/Streams.h"

// The objects of a MAPI message store. A provider implements what it supports; every other operation fails
// with kNoSupport. An object and everything opened through it are used by one thread at a time.
namespace mailer::mapi {

using HResult = std::uint32_t;
inline constexpr HResult kFailed = 0x80004005, kNoSupport = 0x80040102, kNotFound = 0x8004010F,
                         kLogonFailed = 0x80040111, kNetworkError = 0x80040115, kCorruptData = 0x8004011B;

// Returns an error whose detail is the code in eight hexadecimal digits. kNotFound has ErrorKind::NotFound.
Error MakeError(HResult code);
// Returns the code of an error from MakeError, and kFailed for any other.
HResult CodeOf(const Error& error);

// The published property ids, without their types.
enum class Prop : std::uint32_t {
    DeliverTime = 0x0010,
    Importance = 0x0017,
    MessageClass = 0x001A,
    DeliveryReportRequested = 0x0023,
    Priority = 0x0026,
    ReadReceiptRequested = 0x0029,
    Sensitivity = 0x0036,
    Subject = 0x0037,
    ClientSubmitTime = 0x0039,
    ReportName = 0x003A,
    SentRepresentingName = 0x0042,
    ReportEntryId = 0x0045,
    ReadReceiptEntryId = 0x0046,
    ReplyRecipientEntries = 0x004F,
    ReplyRecipientNames = 0x0050,
    SentRepresentingAddressType = 0x0064,
    SentRepresentingAddress = 0x0065,
    ConversationTopic = 0x0070,
    TransportHeaders = 0x007D,
    TnefCorrelationKey = 0x007F,
    RecipientType = 0x0C15,
    SenderEntryId = 0x0C19,
    SenderName = 0x0C1A,
    SenderAddressType = 0x0C1E,
    SenderAddress = 0x0C1F,
    DeleteAfterSubmit = 0x0E01,
    MessageDeliveryTime = 0x0E06,
    MessageFlags = 0x0E07,
    SentMailEntryId = 0x0E0A,
    AttachNumber = 0x0E21,
    RecordKey = 0x0FF9,
    EntryId = 0x0FFF,
    Body = 0x1000,
    RtfBody = 0x1009,
    Html = 0x1013,
    InternetMessageId = 0x1035,
    DisplayName = 0x3001,
    AddressType = 0x3002,
    EmailAddress = 0x3003,
    CreationTime = 0x3007,
    LastModificationTime = 0x3008,
    SearchKey = 0x300B,
    DefaultStore = 0x3400,
    StoreSupportMask = 0x340D,
    IpmSubtreeEntryId = 0x35E0,
    IpmOutboxEntryId = 0x35E2,
    IpmWastebasketEntryId = 0x35E3,
    IpmSentMailEntryId = 0x35E4,
    ContentCount = 0x3602,
    Subfolders = 0x360A,
    ContainerClass = 0x3613,
    IpmAppointmentEntryId = 0x36D0,
    IpmContactEntryId = 0x36D1,
    IpmJournalEntryId = 0x36D2,
    IpmNoteEntryId = 0x36D3,
    IpmTaskEntryId = 0x36D4,
    AttachData = 0x3701,
    AttachExtension = 0x3703,
    AttachFileName = 0x3704,
    AttachMethod = 0x3705,
    AttachLongFileName = 0x3707,
    AttachMimeTag = 0x370E,
    AttachContentBase = 0x3711,
    AttachContentId = 0x3712,
    AttachContentLocation = 0x3713,
    SmtpAddress = 0x39FE,
    ServiceUid = 0x3D0C,
    InternetCodePage = 0x3FDE,
    MessageCodePage = 0x3FFD,
    EditorFormat = 0x5909,
    SenderSmtpAddress = 0x5D01,
    SentRepresentingSmtpAddress = 0x5D02,
    RecipientDisplayName = 0x5FF6,
    ProfileUnresolvedName = 0x6607,
    ProfileUnresolvedServer = 0x6608,
    InternetContent = 0x6659,
};

// Returns the id under which a provider serves the named property with this number.
constexpr Prop NamedProp(std::uint16_t number) { return Prop{0x10000u | number}; }

inline constexpr std::int64_t kMessageRead = 1;                                  // of Prop::MessageFlags
inline constexpr std::int64_t kStoreHtmlOk = 0x10000;                            // of Prop::StoreSupportMask
inline constexpr std::int64_t kTo = 1, kCc = 2, kBcc = 3;                        // Prop::RecipientType
inline constexpr std::int64_t kByValue = 1, kEmbedded = 5, kOle = 6;             // Prop::AttachMethod
inline constexpr std::int64_t kPlainFormat = 1, kHtmlFormat = 2, kRtfFormat = 3; // Prop::EditorFormat

// Converts a count of 100 ns since 1601. Returns nothing for the values that stand for "no date".
std::optional<std::chrono::sys_seconds> TimeOfFileTime(std::int64_t time);

// Property values, or one row of a table. Texts are UTF-8. Booleans are numbers, and so are times, which
// count 100 ns since 1601. A value that is absent or of another kind reads as empty.
struct Props {
    using Value = std::variant<std::int64_t, std::string, Binary>;
    std::map<Prop, Value> values;

    bool Has(Prop id) const { return values.contains(id); }
    std::int64_t Number(Prop id, std::int64_t other = 0) const;
    // Returns a text or the bytes of a binary value.
    std::string Text(Prop id) const;
    std::optional<std::chrono::sys_seconds> Time(Prop id) const { return TimeOfFileTime(Number(id)); }
    void Set(Prop id, Value value) { values[id] = std::move(value); }
};
using Rows = std::vector<Props>;
using Columns = std::vector<Prop>;
using EntryId = std::string; // opaque bytes

class Object {
public:
    virtual ~Object() = default;

    // Leaves out the properties that the object does not have.
    virtual Result<Props> GetProps(const Columns& ids) = 0;
    virtual Status SetProps(const Props&) { return MakeError(kNoSupport); }
    // Reads a large property, or fails with kNotFound. Prop::Body is UTF-8, Prop::RtfBody is uncompressed,
    // and a binary Prop::Html is in the message's Internet code page. The default uses GetProps.
    virtual Result<Props::Value> ReadStream(Prop id);
    // The default uses SetProps.
    virtual Status WriteStream(Prop id, Props::Value value);
    virtual Status SaveChanges() { return MakeError(kNoSupport); }
};

class Table {
public:
    struct State {
        std::uint32_t status = 0, type = 0;
    };
    struct Position {
        std::uint32_t row = 0, numerator = 0, denominator = 0;
    };
    struct SortOrder {
        std::uint32_t sorts = 0, categories = 0, expanded = 0;
    };

    virtual ~Table() = default;
    virtual Status SetColumns(const Columns& ids) = 0;
    // Returns up to `count` further rows; none at the end.
    virtual Result<Rows> QueryRows(std::size_t count) = 0;
    // Returns all rows of a table that has not been read yet.
    virtual Result<Rows> QueryAllRows(const Columns& ids);
    virtual Result<State> GetStatus() { return MakeError(kNoSupport); }
    virtual Result<std::uint32_t> GetRowCount() { return MakeError(kNoSupport); }
    virtual Result<Position> QueryPosition() { return MakeError(kNoSupport); }
    virtual Result<std::optional<SortOrder>> QuerySortOrder() { return MakeError(kNoSupport); }
};

class Message;

class Attachment : public Object {
public:
    struct Storage {
        std::string name;
        std::vector<std::string> streams;
    };

    // For the methods kEmbedded and kOle. Other attachments have Prop::AttachData.
    virtual Result<std::shared_ptr<Message>> OpenMessage() { return MakeError(kNoSupport); }
    virtual Result<Storage> OpenStorage() { return MakeError(kNoSupport); }
};

class Message : public Object {
public:
    virtual Result<Rows> GetRecipients(const Columns& ids) = 0;
    virtual Status AddRecipient(const Props&) { return MakeError(kNoSupport); }
    virtual Result<std::size_t> CountAttachments() = 0;
    // Attachments are counted from 0.
    virtual Result<std::shared_ptr<Attachment>> OpenAttach(std::size_t index) = 0;
    virtual Result<std::shared_ptr<Attachment>> CreateAttach() { return MakeError(kNoSupport); }
    virtual Status SubmitMessage() { return MakeError(kNoSupport); }
};

class Folder : public Object {
public:
    enum class Deleted { All, Some };

    virtual Result<std::unique_ptr<Table>> GetHierarchyTable() = 0;
    virtual Result<std::unique_ptr<Table>> GetContentsTable() = 0;
    virtual Result<std::shared_ptr<Message>> OpenMessage(const EntryId& id) = 0;
    virtual Result<std::shared_ptr<Message>> CreateMessage() { return MakeError(kNoSupport); }
    virtual Result<Deleted> DeleteMessages(const std::vector<EntryId>&) { return MakeError(kNoSupport); }
    // Succeeds if the folder has search criteria.
    virtual Status GetSearchCriteria() { return MakeError(kNoSupport); }
};

class Store : public Object {
public:
    // An empty id opens the root folder.
    virtual Result<std::shared_ptr<Folder>> OpenFolder(const EntryId& id) = 0;
    virtual Result<EntryId> GetReceiveFolder() { return MakeError(kNoSupport); }
    virtual Result<bool> CompareEntryIds(const EntryId& a, const EntryId& b) { return a == b; }
};

class AddressBook {
public:
    virtual ~AddressBook() = default;
    // Returns the entry with the properties that the directory knows, such as Prop::SmtpAddress.
    virtual Result<Props> ResolveName(const Props& entry) = 0;
    // Returns the id of an SMTP address that is in no directory.
    virtual Result<EntryId> CreateOneOff(const std::string& name, const std::string& address) = 0;
};

class Session {
public:
    virtual ~Session() = default;
    virtual Result<std::unique_ptr<Table>> GetMsgStoresTable() = 0;
    virtual Result<std::shared_ptr<Store>> OpenMsgStore(const EntryId& id) = 0;
    virtual Result<std::shared_ptr<AddressBook>> OpenAddressBook() = 0;
    virtual Status Logoff() = 0;
};

class ServiceAdmin {
public:
    virtual ~ServiceAdmin() = default;
    virtual Status CreateMsgService(const std::string& service) = 0;
    virtual Result<std::unique_ptr<Table>> GetMsgServiceTable() = 0;
    virtual Status ConfigureMsgService(const std::string& uid, const Props& values) = 0;
};

class ProfileAdmin {
public:
    virtual ~ProfileAdmin() = default;
    virtual Result<std::unique_ptr<Table>> GetProfileTable() = 0;
    virtual Status CreateProfile(const std::string& name) = 0;
    virtual Status DeleteProfile(const std::string& name) = 0;
    virtual Result<std::shared_ptr<ServiceAdmin>> AdminServices(const std::string& name) = 0;
};

// The entry points of a provider that talks to servers. Each thread initialises it for itself.
class TMapiInterface {
public:
    virtual ~TMapiInterface() = default;
    // Returns the provider's name for logs.
    virtual std::string GetName() const = 0;
    virtual Status Initialize() = 0;
    virtual void Uninitialize() = 0;
    virtual Result<std::shared_ptr<ProfileAdmin>> AdminProfiles() = 0;
    virtual Result<std::shared_ptr<Session>> Logon(const std::string& profile) = 0;
};

}
