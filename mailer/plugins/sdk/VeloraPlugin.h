#pragma once

// The interface between Velora and its plug-ins and virus checkers. It needs nothing but this file; see
// docs/plugins.md. Identifiers and method orders never change.
//
// - An interface is a pointer to a table of functions in the order of their declaration. Each takes the
//   interface pointer first and uses the platform's C calling convention.
// - `char` text is UTF-8 and `char16_t` text is UTF-16. Text that is passed in ends with a zero.
// - A method that returns text always sets `length`. If `size` is smaller, it answers kBufferTooSmall and
//   copies nothing. It never adds a zero.
// - An interface that is returned has one reference, which the caller releases. It is null after a failure.
// - Booleans are passed as non-zero and returned as -1.

#include <cstdint>

namespace kvx {

using Int = std::int32_t;
using Wide = char16_t;

// ---- Results

using Code = std::int32_t;
constexpr Code kOk = 0;
constexpr Code kFalse = 1; // There is no such object, or the user cancelled.
constexpr Code kNotImplemented = Code(0x80004001);
constexpr Code kNoInterface = Code(0x80004002);
constexpr Code kFail = Code(0x80004005);
constexpr Code kAccessDenied = Code(0x80070005);
constexpr Code kInvalidArgument = Code(0x80070057);
constexpr Code kBufferTooSmall = Code(0x80028016);

// ---- Values

struct Guid {
    std::uint32_t first;
    std::uint16_t second, third;
    std::uint8_t rest[8];
};

// Writes {AAAAAAAA-BBBB-CCCC-DDDD-DDDDDDDDDDDD} as four numbers.
constexpr Guid MakeGuid(std::uint32_t a, std::uint16_t b, std::uint16_t c, std::uint64_t d) {
    Guid guid{a, b, c, {}};
    for (int i = 0; i < 8; ++i) guid.rest[i] = std::uint8_t(d >> (56 - 8 * i));
    return guid;
}

// Units of 100 ns since 1 January 1601, in local time.
using FileTime = std::uint64_t;
// Days since 30 December 1899. It comes with a zone, in minutes ahead of UTC.
using DateTime = double;

struct SystemTime {
    std::uint16_t year, month, dayOfWeek, day, hour, minute, second, milliseconds;
};

// ---- Basic interfaces

// An interface has no virtual destructor, which would take up slots.
#define KVX_NOT_DELETABLE(name) \
protected:                      \
    ~name() = default;          \
                                \
public:                         \
    using Self = name
#define KVX_INTERFACE(name, parent, a, b, c, d) \
    KVX_NOT_DELETABLE(name);                    \
    using Parent = parent;                      \
    static constexpr Guid kId = MakeGuid(a, b, c, d)

struct IUnknown {
    KVX_INTERFACE(IUnknown, void, 0, 0, 0, 0xC000000000000046);
    virtual Code QueryInterface(const Guid& id, void** object) = 0;
    virtual std::uint32_t AddRef() = 0;
    virtual std::uint32_t Release() = 0;
};

struct ISequentialStream : IUnknown {
    KVX_INTERFACE(ISequentialStream, IUnknown, 0x0C733A30, 0x2A1C, 0x11CE, 0xADE500AA0044773D);
    virtual Code Read(void* buffer, std::uint32_t size, std::uint32_t* read) = 0; // 0 bytes at the end
    virtual Code Write(const void* data, std::uint32_t size, std::uint32_t* written) = 0;
};

enum SeekOrigin : std::uint32_t { kFromStart = 0, kFromCurrent = 1, kFromEnd = 2 };

struct StreamStatus {
    Wide* name; // always null
    std::uint32_t type;
    std::uint64_t size;
    FileTime modified, created, accessed;
    std::uint32_t mode, locks;
    Guid classId;
    std::uint32_t state, reserved;
};

// The host calls only Read, Write and Seek of a plug-in's streams.
struct IStream : ISequentialStream {
    KVX_INTERFACE(IStream, ISequentialStream, 0x0000000C, 0, 0, 0xC000000000000046);
    virtual Code Seek(std::int64_t distance, std::uint32_t origin, std::uint64_t* position) = 0;
    virtual Code SetSize(std::uint64_t size) = 0;
    virtual Code CopyTo(IStream* target, std::uint64_t count, std::uint64_t* read,
                        std::uint64_t* written) = 0;
    virtual Code Commit(std::uint32_t flags) = 0;
    virtual Code Revert() = 0;
    virtual Code LockRegion(std::uint64_t offset, std::uint64_t count, std::uint32_t kind) = 0;
    virtual Code UnlockRegion(std::uint64_t offset, std::uint64_t count, std::uint32_t kind) = 0;
    virtual Code Stat(StreamStatus* status, std::uint32_t flags) = 0;
    virtual Code Clone(IStream** copy) = 0;
};

// How the host recognises its own objects. Plug-ins do not use it.
struct IKVXObject : IUnknown {
    KVX_INTERFACE(IKVXObject, IUnknown, 0xD3F223AD, 0xD631, 0x4B26, 0x948C0E63A77E6995);
    virtual std::intptr_t GetHostMarker() = 0;
    virtual std::intptr_t GetHostObject() = 0;
};

// Texts by number. An id without a value answers kInvalidArgument.
struct IKVXStringProvider : IUnknown {
    KVX_INTERFACE(IKVXStringProvider, IUnknown, 0x038E3490, 0x9ACB, 0x4E81, 0x9DFF03A594E541F3);
    virtual Code GetString(Int id, char* buffer, Int size, Int* length) = 0;
    virtual Code SetString(Int id, const char* text) = 0;
    virtual Code GetWideString(Int id, Wide* buffer, Int size, Int* length) = 0;
    virtual Code SetWideString(Int id, const Wide* text) = 0;
    virtual Code Assign(IUnknown* source) = 0; // another object of the host, of the same kind
    virtual Code LoadFromStream(IStream* stream) = 0;
    virtual Code SaveToStream(IStream* stream) = 0;
};

struct IKVXDataProvider : IKVXStringProvider {
    KVX_INTERFACE(IKVXDataProvider, IKVXStringProvider, 0xAF195BAD, 0xD158, 0x4C0E, 0xB962784158A3AE32);
    virtual Code GetInteger(Int id, Int* value) = 0;
    virtual Code SetInteger(Int id, Int value) = 0;
    virtual Code GetInt64(Int id, std::int64_t* value) = 0;
    virtual Code SetInt64(Int id, std::int64_t value) = 0;
    virtual Code GetBoolean(Int id, Int* value) = 0;
    virtual Code SetBoolean(Int id, Int value) = 0;
    virtual Code GetDouble(Int id, double* value) = 0;
    virtual Code SetDouble(Int id, double value) = 0;
    virtual Code GetObject(Int id, std::intptr_t* value) = 0; // The host only keeps the value.
    virtual Code SetObject(Int id, std::intptr_t value) = 0;
    virtual Code GetInterface(Int id, IUnknown** object) = 0;
    virtual Code SetInterface(Int id, IUnknown* object) = 0;
};

// ---- Interfaces that plug-ins implement. The host never queries them for an identifier.

enum EventKind : Int {
    kMainWindowCreated = 1, // The first four are sent once, on the main thread.
    kMainWindowShowing = 2,
    kMainWindowShown = 3,
    kMainWindowClosing = 4,
    kAccountChanged = 5,
    kFolderChanged = 6,
    kMessageChanged = 7,
    kBeforeFiltering = 8, // On the filtering thread. The answer 1 keeps the rules from running.
    kAfterFiltering = 9,
    kCommandRun = 10, // for IKVXMenu::Subscribe
};

// The ids in the object of kBeforeFiltering and kAfterFiltering. All but the first are booleans.
enum FilteringId : Int {
    kFilteredMessage = 2, // IKVXMessage
    kRunsIncoming = 3,    // These four are absent if they do not apply.
    kRunsOutgoing = 4,
    kRunsRead = 5,
    kRunsReplied = 6,
    kRulesSkipped = 7,
    kRuleStopped = 8,
    kRuleDeleted = 9,
    kManualRun = 10,
    kHotKeyRun = 11,
    kOnlyManualRules = 12,
    kTestRun = 13,
};

// The ids in the object of kCommandRun.
enum CommandId : Int { kCommandElement = 2, kCommandIdentifier = 3, kCommandParameter = 4 };

struct IKVXEventListener : IUnknown {
    KVX_NOT_DELETABLE(IKVXEventListener);
    virtual Int OnEvent(Int kind, IKVXDataProvider* object, std::intptr_t parameter) = 0;
};

// Compares two IKVXMessage or two IKVXAddress objects.
struct IKVXComparer : IUnknown {
    KVX_NOT_DELETABLE(IKVXComparer);
    virtual Int Compare(IUnknown* first, IUnknown* second) = 0;
};

struct IKVXAccount;
struct IKVXAddrBookContact;
struct IKVXAddressBook;
struct IKVXAddressList;
struct IKVXFolder;
struct IKVXMessage;
struct IKVXMessageStructure;

struct IKVXMessageFilter : IUnknown {
    KVX_INTERFACE(IKVXMessageFilter, IUnknown, 0x1D904026, 0xDD2F, 0x4C3C, 0x9F7FAAB6F4F318D3);
    virtual Int Match(IKVXMessage* message) = 0;
};

// ---- Messages

// GetWideString decodes; GetString returns the stored bytes. SetWideString accepts only kMemo.
enum MessageTextId : Int {
    kSenderAddress = 5,
    kSenderName = 6,
    kMessageId = 7,
    kReplyToAddress = 11,
    kReplyToName = 12,
    kSubject = 13,
    kRecipientAddresses = 14,
    kRecipientNames = 15,
    kOrganization = 27,
    kMemo = 36,
    kComments = 38,
    kDecodedRecipientNames = 45,
    kDecodedSenderName = 46,
    kDecodedSubject = 47,
    kDecodedReplyToName = 48,
};

enum MessageFlag : std::uint32_t {
    kDeleted = 1 << 0,
    kRead = 1 << 1,
    kReplied = 1 << 2,
    kParked = 1 << 3,
    kFlagged = 1 << 6,
    kForwarded = 1 << 7,
    kSigned = 1 << 11,
    kPartial = 1 << 16,
};

// A stored message. Without recipients, Forward, Redirect and CreateMessage leave a draft.
struct IKVXMessage : IKVXStringProvider {
    KVX_INTERFACE(IKVXMessage, IKVXStringProvider, 0x87F58F3A, 0xC4CC, 0x4B9B, 0x9B98CBEC5404DB29);
    virtual Code GetStructure(IKVXMessageStructure** structure) = 0;
    virtual Code Reply(const Wide* templateText, Int sendNow) = 0;
    virtual Code Forward(const Wide* templateText, const Wide* recipients, Int sendNow) = 0;
    virtual Code Redirect(const Wide* recipients, Int sendNow) = 0;
    virtual Code CreateMessage(const Wide* templateText, const Wide* recipients, Int sendNow) = 0;
    virtual Code GetFolder(IKVXFolder** folder) = 0;
    virtual Code CopyTo(IKVXFolder* target) = 0;
    virtual Code CopyToPath(const Wide* path) = 0;
    virtual Code MoveTo(IKVXFolder* target) = 0;
    virtual Code MoveToPath(const Wide* path) = 0;
    virtual Code Delete(Int permanently) = 0;
    virtual Code ReadRaw(IStream* target, Int offset, Int count) = 0;
    virtual Code GetFlags(std::uint32_t* flags) = 0;
    virtual Code ChangeFlags(std::uint32_t set, std::uint32_t clear) = 0;
    virtual Code GetDate(FileTime* date) = 0;
    virtual Code GetZonedDate(DateTime* date, Int* zone) = 0;
    virtual Code GetReceivedDate(FileTime* date) = 0;
    virtual Code GetIndexValue(Int* number) = 0; // the message's lasting number in its folder
    virtual Code GetSize(Int* size) = 0;
};

struct IKVXMessageList : IUnknown {
    KVX_INTERFACE(IKVXMessageList, IUnknown, 0xA18F7033, 0x9AF3, 0x4E58, 0xA0EB5A40B0246BE4);
    virtual Int GetCount() = 0;
    virtual Code GetItem(Int index, IKVXMessage** message) = 0;
    virtual Code SetItem(Int index, IKVXMessage* message) = 0;
    virtual Code Clear() = 0;
    virtual Code Add(IKVXMessage* message) = 0;
    virtual Code Insert(Int index, IKVXMessage* message) = 0;
    virtual Code Delete(Int index) = 0; // from the list only
    virtual Code Exchange(Int first, Int second) = 0;
    virtual Code Move(Int from, Int to) = 0;
    virtual Code Sort(IKVXComparer* comparer) = 0;
    virtual Code GetFolder(IKVXFolder** folder) = 0;
    virtual Code SetFolder(IKVXFolder* folder) = 0;
    virtual Code GetFilter(IKVXMessageFilter** filter) = 0;
    virtual Code SetFilter(IKVXMessageFilter* filter) = 0;
    virtual Code Refresh() = 0;
    virtual Code Filter(IKVXMessageFilter* filter, IKVXMessageList** list) = 0;
    virtual Code CopyTo(IKVXFolder* target) = 0;
    virtual Code CopyToPath(const Wide* path) = 0;
    virtual Code MoveTo(IKVXFolder* target) = 0;
    virtual Code MoveToPath(const Wide* path) = 0;
    virtual Code DeleteAll(Int permanently, Int includingParked) = 0;
    virtual Code ChangeFlags(std::uint32_t set, std::uint32_t clear) = 0;
};

// Some ids of a part's texts. A structure also has those of the message's header.
enum PartTextId : Int {
    kHeaderSubject = 1,
    kHeaderDate = 2,
    kHeaderMessageId = 5,
    kPartType = 8,
    kPartSubtype = 9,
    kPartCharset = 18,
    kHeaderFrom = 74,
    kHeaderTo = 75,
    kHeaderCc = 76,
    kHeaderBcc = 77,
    kHeaderReplyTo = 78,
    kPartFileName = 500,
};

// Returns the CRC-32 register of a name in upper case. It identifies MIME keywords, commands and glyphs.
constexpr std::uint32_t KeywordHash(const char* name) {
    std::uint32_t value = 0xFFFFFFFF;
    for (; *name; ++name) {
        value ^= std::uint8_t(*name >= 'a' && *name <= 'z' ? *name - 32 : *name);
        for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? 0xEDB88320 : 0);
    }
    return value;
}

struct IKVXMessagePart : IKVXStringProvider {
    KVX_INTERFACE(IKVXMessagePart, IKVXStringProvider, 0x2C70DD26, 0x7FE9, 0x410A, 0x911CC3D7E1605D08);
    virtual Int GetPartCount() = 0;
    virtual Code GetPart(Int index, IKVXMessagePart** part) = 0;
    virtual Code GetEmbeddedMessage(IKVXMessageStructure** structure) = 0;
    virtual Int GetOffset() = 0;
    virtual Int GetHeaderSize() = 0;
    virtual Int GetSize() = 0;
    virtual Int GetHeaderLines() = 0;
    virtual Int GetLines() = 0;
    virtual std::uint32_t GetTypeHash() = 0;
    virtual std::uint32_t GetSubtypeHash() = 0;
    virtual std::uint32_t GetEncodingHash() = 0;
    virtual std::uint32_t GetDispositionHash() = 0;
    virtual std::uint32_t GetCharsetHash() = 0;
    virtual Code ReadRaw(IStream* target, Int offset, Int count) = 0;
    virtual Code SaveDecoded(IStream* target) = 0;
    virtual Int GetHeaderCount() = 0;
    virtual Code GetHeaderName(Int index, char* buffer, Int size, Int* length) = 0;
    virtual Code GetHeaderValue(Int index, char* buffer, Int size, Int* length) = 0;
    virtual Code GetParent(IKVXMessagePart** part) = 0;
    virtual Code GetStructure(IKVXMessageStructure** structure) = 0;
    virtual Code GetMessage(IKVXMessage** message) = 0;
    virtual Code SetMessage(IKVXMessage* message) = 0;
    virtual Code GetStream(IStream** stream) = 0;
    virtual Code SetStream(IStream* stream) = 0;
};

enum AddressListIndex : Int { kTo, kCc, kBcc, kFrom, kReplyTo, kSender, kXSender };

// The top part of a message. Its stream form is the raw message.
struct IKVXMessageStructure : IKVXMessagePart {
    KVX_INTERFACE(IKVXMessageStructure, IKVXMessagePart, 0xD6936721, 0x6F65, 0x4CF7, 0xB6592BF1B31183AE);
    virtual Code GetAddressList(Int index, IKVXAddressList** list) = 0;
    virtual Code GetDate(FileTime* date) = 0;
    virtual Code GetZonedDate(DateTime* date, Int* zone) = 0;
};

// ---- Accounts and folders. Their other ids are the numbers of their settings.

// A path is \\Account\Inbox\Friends.
enum FolderTextId : Int { kFolderName = 500, kFolderPath = 501, kFolderTitle = 502, kFolderTitlePath = 503 };

struct IKVXFolder : IKVXDataProvider {
    KVX_INTERFACE(IKVXFolder, IKVXDataProvider, 0x67D0A3E1, 0xA1EB, 0x4C1D, 0x99DFFEAEB93F1AF7);
    virtual Int GetSubfolderCount() = 0;
    virtual Code GetSubfolder(Int index, IKVXFolder** folder) = 0;
    virtual Code FindFolder(const Wide* path, IKVXFolder** folder) = 0;
    virtual Code GetMessages(IKVXMessageFilter* filter, IKVXMessageList** list) = 0;
    virtual Code GetParent(IKVXFolder** folder) = 0;
    virtual Code GetAccount(IKVXAccount** account) = 0;
    virtual Int GetTotalCount() = 0;
    virtual Int GetUnreadCount() = 0;
    virtual Int GetSubfoldersTotalCount() = 0;
    virtual Int GetSubfoldersUnreadCount() = 0;
    virtual Code FindFolderForPath(const Wide* path, Int create, IKVXFolder** folder) = 0;
};

struct IKVXAccount : IKVXDataProvider {
    KVX_INTERFACE(IKVXAccount, IKVXDataProvider, 0xC97577E4, 0x98DB, 0x4DBC, 0xA85AEE04A64FD876);
    virtual Int GetFolderCount() = 0;
    virtual Code GetFolder(Int index, IKVXFolder** folder) = 0;
    virtual Code FindFolder(const Wide* path, IKVXFolder** folder) = 0;
    virtual Int GetTotalCount() = 0;
    virtual Int GetUnreadCount() = 0;
    virtual Code FindFolderForPath(const Wide* path, Int create, IKVXFolder** folder) = 0;
    virtual Code SendMessage(const Wide* templateText, const Wide* recipients, Int sendNow) = 0;
    virtual Code GetOwnContact(IKVXAddrBookContact** contact) = 0;
};

// ---- Addresses and address books

enum AddressTextId : Int {
    kRawName = 1,
    kRoute = 2,
    kLocalPart = 3,
    kDomain = 4,
    kRawComment = 5,
    kName = 20,
    kComment = 21,
    kAddress = 22,     // read-only
    kFullAddress = 23, // read-only
};

struct IKVXAddress : IKVXStringProvider {
    KVX_INTERFACE(IKVXAddress, IKVXStringProvider, 0x97AFED9D, 0x01FE, 0x45D7, 0x8AFE6E6E547CC482);
    virtual Code GetAddressList(IKVXAddressList** list) = 0;
    virtual Code GetContact(IKVXAddrBookContact** contact) = 0;
    virtual Code SetContact(IKVXAddrBookContact* contact) = 0;
};

// The lists of a message are read-only.
struct IKVXAddressList : IKVXStringProvider {
    KVX_INTERFACE(IKVXAddressList, IKVXStringProvider, 0x6A3B8DE5, 0x62EE, 0x4C16, 0x94236BF20AC288CA);
    virtual Int GetCount() = 0;
    virtual Code GetItem(Int index, IKVXAddress** address) = 0;
    virtual Code SetItem(Int index, IKVXAddress* address) = 0;
    virtual Code Clear() = 0;
    virtual Code Add(IKVXAddress* address) = 0;
    virtual Code AddText(const char* text) = 0;
    virtual Code AddTextW(const Wide* text) = 0;
    virtual Code Insert(Int index, IKVXAddress* address) = 0;
    virtual Code InsertText(Int index, const char* text) = 0;
    virtual Code InsertTextW(Int index, const Wide* text) = 0;
    virtual Code Delete(Int index) = 0;
    virtual Code Exchange(Int first, Int second) = 0;
    virtual Code Move(Int from, Int to) = 0;
    virtual Code Sort(IKVXComparer* comparer) = 0;
    virtual Int MakeStringId(Int index, Int field) = 0;
    virtual Code RemoveDuplicates() = 0;
    virtual Code GetStructure(IKVXMessageStructure** structure) = 0;
};

enum GroupTextId : Int { kGroupName = 0, kGroupHandle = 1, kGroupNotes = 5 };

// Changes are stored by Update.
struct IKVXAddrBookGroup : IKVXStringProvider {
    KVX_INTERFACE(IKVXAddrBookGroup, IKVXStringProvider, 0x3316BCF3, 0x874E, 0x4DB9, 0xB968F049EA133C26);
    virtual Int GetContactCount() = 0;
    virtual Code GetContact(Int index, IKVXAddrBookContact** contact) = 0;
    virtual Code GetAddressBook(IKVXAddressBook** book) = 0;
    virtual Code GetParent(IKVXAddrBookGroup** group) = 0;
    virtual Code SetParent(IKVXAddrBookGroup* group) = 0;
    virtual Code Update() = 0;
    virtual Code Delete() = 0; // with its subgroups
    virtual Int HasSubgroups() = 0;
};

// The ids from 0 to 42 are the contact's other texts.
enum ContactTextId : Int {
    kContactAddress = -100,
    kContactAddresses = -99,
    kContactMiddleName = -4,
    kContactLastName = -3,
    kContactFirstName = -2,
    kContactName = -1,
};

// Changes are stored by Update.
struct IKVXAddrBookContact : IKVXStringProvider {
    KVX_INTERFACE(IKVXAddrBookContact, IKVXStringProvider, 0x34E8BBAB, 0x699E, 0x4E42, 0xAA09807E6F0B91D2);
    virtual Code GetAddressBook(IKVXAddressBook** book) = 0;
    virtual Code Update() = 0;
    virtual Int HasPhoto() = 0;
    virtual Code GetPhoto(IStream** stream) = 0;
    virtual Code SetPhoto(IStream* stream) = 0; // Null removes it.
    virtual Int HasCertificateData() = 0;
    virtual Code GetCertificateData(IStream** stream) = 0; // PKCS#12
    virtual Code SetCertificateData(IStream* stream) = 0;
    virtual Code Delete() = 0;
};

enum BookTextId : Int { kBookName = 1, kBookNotes = 2, kBookFile = 3 };

// A null group stands for the book itself.
struct IKVXAddressBook : IKVXStringProvider {
    KVX_INTERFACE(IKVXAddressBook, IKVXStringProvider, 0xCA1CECFD, 0x3A45, 0x4A82, 0xAD35DE5820026C9C);
    virtual Int GetGroupCount() = 0;
    virtual Code GetGroup(Int index, IKVXAddrBookGroup** group) = 0;
    virtual Int GetContactCount() = 0;
    virtual Code GetContact(Int index, IKVXAddrBookContact** contact) = 0;
    virtual Code IsMember(IKVXAddrBookGroup* group, IKVXAddrBookContact* contact) = 0;
    virtual Code AddToGroup(IKVXAddrBookGroup* group, IKVXAddrBookContact* contact) = 0;
    virtual Code RemoveFromGroup(IKVXAddrBookGroup* group, IKVXAddrBookContact* contact) = 0;
    virtual Code CreateGroup(const Wide* name, const Wide* parentPath, IKVXAddrBookGroup** group) = 0;
    virtual Code CreateContact(IKVXAddrBookContact** contact) = 0;
    virtual Code Remove(Int deleteFile) = 0;
    virtual Code Save() = 0;
    virtual Int BeginUpdate() = 0;
    virtual Code EndUpdate() = 0;
};

// ---- Menus

enum MenuId : Int {
    kMenuIdentifier = 1,
    kMenuKind = 2,
    kMenuName = 3,
    kMenuCaption = 4,
    kMenuHint = 5,
    kMenuImage = 6, // the KeywordHash of a glyph's name; a command must have one
};
enum MenuKind : Int { kMenuCollection = 0, kMenuToolBar = 2, kMenuCommand = 13, kMenuSeparator = 16 };

// A window's collection of bars, a toolbar in it, or a command on that.
struct IKVXMenu : IKVXDataProvider {
    KVX_INTERFACE(IKVXMenu, IKVXDataProvider, 0xB99B79E3, 0xAB6F, 0x4AF1, 0xB485892EDE954433);
    virtual Int GetCount() = 0;
    virtual Code GetItem(Int index, IKVXMenu** item) = 0; // not implemented
    virtual Code Apply() = 0;
    virtual Code AddItem(IKVXDataProvider* description, IKVXMenu** item) = 0;
    virtual Code Reserved1(std::intptr_t, std::intptr_t, IKVXMenu** item) = 0;
    virtual Code Reserved2() = 0;
    virtual Code Subscribe(Int kind, std::intptr_t reserved, IKVXEventListener* listener) = 0;
    virtual Code Unsubscribe(Int kind, std::intptr_t reserved, IKVXEventListener* listener) = 0;
};

// Every menu object has it too. The host calls it when the user runs a command.
struct IKVXMenuEvents : IUnknown {
    KVX_INTERFACE(IKVXMenuEvents, IUnknown, 0xAE76B60B, 0xC20D, 0x445A, 0x9420D65781173BAA);
    virtual Code OnCommand(Int parameter) = 0;
};

// ---- S/MIME

enum VerifyStatus : Int { kCannotVerify = 1, kSignatureValid = 2, kSignatureInvalid = 3, kSignerExpired = 4 };

enum SignerField : Int {
    kSignerCertificate = 1, // DER
    kSignerStatus = 2,      // 4 bytes: a VerifyStatus
    kSignerIndex = 3,       // 4 bytes
    kSigningTime = 4,       // a FileTime, or 0
};

enum CertificateField : Int {
    kSerialNumber = 1, // hexadecimal
    kIssuerCommonName = 2,
    kIssuer = 3,    // one relative name on each line
    kValidFrom = 4, // a FileTime
    kValidTo = 5,
    kCertificateSubject = 6, // as kIssuer
    kSubjectCommonName = 7,
    kCertificateAddress = 9,
    kCertificateData = 10, // DER
    kSubjectOrganization = 11,
    kIssuerOrganization = 12,
    kSha1Fingerprint = 15, // hexadecimal
    kSha256Fingerprint = 16,
    kKeyBits = 17, // 4 bytes
};

struct IKVXVerifyResult : IUnknown {
    KVX_INTERFACE(IKVXVerifyResult, IUnknown, 0x3D39EA7E, 0x01BD, 0x4B9C, 0x9565EBE1AC5047EC);
    virtual Code GetStatus(Int* status) = 0;
    virtual Code GetSignerCount(Int* count) = 0;
    virtual Code GetSignerInfo(Int index, Int field, ISequentialStream* output) = 0;
    virtual Code GetCertificateField(Int index, Int field, std::intptr_t, std::intptr_t,
                                     ISequentialStream* output) = 0;
};

// Works on CMS data in DER. Lists have one address on each line. `context` is an account, a folder or a
// message, whose account's certificates are used; null means the default account.
struct IKVXCrypto : IUnknown {
    KVX_INTERFACE(IKVXCrypto, IUnknown, 0x3FEEBCB3, 0x1DDC, 0x45C0, 0x81376969FC19BCDE);
    virtual Code Sign(const char* signers, IStream* input, std::intptr_t reserved, ISequentialStream* output,
                      IUnknown* context) = 0;
    // `content` is null if the signature encloses it.
    virtual Code Verify(IStream* signature, IStream* content, IKVXVerifyResult** result,
                        IUnknown* context) = 0;
    virtual Code Encrypt(const char* recipients, const char* moreRecipients, std::intptr_t reserved,
                         IStream* input, ISequentialStream* output, IUnknown* context) = 0;
    virtual Code Decrypt(IStream* input, ISequentialStream* output, IUnknown* context) = 0;
};

// ---- The core bridge

enum VersionKind : Int {
    kProductName,
    kProductVersion,
    kLegalRights,
    kFileVersion,
    kDescription,
    kAboutText
};

// The ids of GetPrefs.
enum PreferenceId : Int {
    kScoreType = 1001, // 0 average, 1 maximum, 2 minimum
    kDeletesSpam = 1002,
    kMovesJunk = 1003,
    kDeleteScore = 1004,
    kJunkScore = 1005,
    kMarksJunkRead = 1006,
    kMovesMarkedJunk = 1007,
    kUsesCommonJunkFolder = 1008,
};

// Any thread may call. What needs a window or the folder tree waits for the main thread.
struct IKVXCoreBridge : IUnknown {
    KVX_INTERFACE(IKVXCoreBridge, IUnknown, 0x91CF943F, 0xABC2, 0x422B, 0xAFA150DE9D743759);
    virtual Code GetVersionInfo(Int kind, Wide* buffer, Int size, Int* length) = 0;
    virtual Code Reserved1() = 0;
    virtual Int GetAccountCount() = 0;
    virtual Code GetAccount(Int index, IKVXAccount** account) = 0;
    virtual Code FindAccount(const Wide* name, IKVXAccount** account) = 0; // empty: the program's settings
    virtual Code FindFolder(const Wide* path, IKVXFolder** folder) = 0;
    virtual Code GetCurrentAccount(IKVXAccount** account) = 0;
    virtual Code GetCurrentFolder(IKVXFolder** folder) = 0;
    virtual Code GetCurrentMessage(IKVXMessage** message) = 0;
    virtual Code GetSelectedMessages(IKVXMessageList** list) = 0;
    virtual Code Reserved2() = 0;
    virtual Code FindFolderByPath(const Wide* path, Int create, IKVXFolder** folder) = 0;
    virtual Code GetCrypto(IKVXCrypto** crypto) = 0;
    virtual Code Subscribe(Int kind, IKVXEventListener* listener, std::intptr_t reserved) = 0;
    virtual Code Unsubscribe(Int kind, IKVXEventListener* listener, std::intptr_t reserved) = 0;
    virtual Code CreateStringProvider(IKVXStringProvider** provider) = 0;
    virtual Code CreateDataProvider(IKVXDataProvider** provider) = 0;
    virtual Code CreateMessageList(IKVXMessageList** list) = 0;
    virtual Code CreateAddressList(IKVXAddressList** list) = 0;
    virtual Code CreateMessageStructure(IKVXMessageStructure** structure) = 0;
    virtual Code GetMessageStructure(IKVXMessage* message, IKVXMessageStructure** structure) = 0;
    virtual Int GetAddressBookCount() = 0;
    virtual Code GetAddressBook(Int index, IKVXAddressBook** book) = 0;
    virtual Code PickAddresses(IUnknown* context, IKVXAddressList* list) = 0;
    // `mode` is the list that is shown first: kTo, kCc or kBcc.
    virtual Code PickAddressesEx(IUnknown* context, Int mode, IKVXAddressList* to, IKVXAddressList* cc,
                                 IKVXAddressList* bcc) = 0;
    // `skin` is the path of an XML file, or XML text that names its pictures by absolute paths.
    virtual Code LoadGlyphs(const Wide* skin) = 0;
    virtual Code GetMenu(const Wide* collection, IKVXMenu** menu) = 0; // "MailerForm", "MEdit", ...
    virtual Code ImportCertificate(const void* der, Int length) = 0;   // The user is asked about a root.
    virtual Code GetPrefs(IKVXDataProvider** preferences) = 0;
    virtual Code CreateAddressBook(const Wide* name, const Wide* fileName, IKVXAddressBook** book) = 0;
};

// ---- Macros

// The values of a template, or the parameters of a macro, counted from 0. Valid during KVX_ExecMacro only.
struct IKVXMacroStrings : IUnknown {
    KVX_INTERFACE(IKVXMacroStrings, IUnknown, 0x9DD91B89, 0xA551, 0x4180, 0x8A812CCF584CD4BF);
    virtual Int GetString(Int id, char* buffer, Int size) = 0; // the length if `buffer` is null
    virtual Int SetString(Int id, const char* data, Int length) = 0;
    virtual Int GetInteger(Int id) = 0;
    virtual Int SetInteger(Int id, Int value) = 0;
    virtual Int GetKind(Int id) = 0; // 0 none, 1 text, 2 integer, 4 boolean
    virtual Int GetCount() = 0;
    // Stores the expanded text under the id 0 of `target`. Returns 0, or 1 after a failure.
    virtual Int ExpandTemplate(const char* text, Int length, std::intptr_t reserved,
                               IKVXMacroStrings* target) = 0;
};

// ---- Spam

// The items of a message that is scored or learned. Any other id is a header value; see PartTextId.
enum MessageItem : Int {
    kItemHeader = 100000,
    kItemText = 100001,
    kItemFileNames = 100002, // each ends with a zero, and so does the list
    kItemSender = 100003,
    kItemSubject = 100004,
    kItemRawMessage = 100005,
    kItemDate = 100006,          // a SystemTime
    kItemWideFileNames = 100007, // separated by CR and ended by two
    kItemWideText = 100008,
    kItemWideSenderField = 100009,
    kItemWideSubject = 100010,
};

// Returns the item's size in bytes if `buffer` is null, and otherwise copies at most `size` bytes. Returns -1
// once the call that passed the handle has ended.
using DataCallback = Int (*)(Int handle, Int item, void* buffer, Int size);

// ---- Library functions that the host offers; docs/plugins.md lists their ids.

struct EntryPoint {
    std::uint32_t id;
    void (*function)();
};

// ---- Virus checkers

enum CheckResult : Int {
    kClean = 0,
    kInfected = 1,  // From a cure function: it was infected, and is now cured.
    kSuspected = 2, // The host treats it as kInfected.
    kIncurable = -2,
    kCheckFailed = -3,
    kNotChecked = -5,
};

constexpr Int kReportSize = 1025; // characters, including the zero

#undef KVX_INTERFACE
#undef KVX_NOT_DELETABLE

}

// The functions that a library may export. All are optional. Those that score, learn, check or cure are
// called from several threads at once.
#pragma GCC visibility push(default)
extern "C" {

// For both kinds of library; the first call. The table stays valid.
kvx::Int KVX_SetLibEntryPoints(const kvx::EntryPoint* table, kvx::Int count);

// Plug-ins (*.KVX). A function with `buffer` and `size` is first called with null and returns the size that
// it needs; then it returns the number of bytes written.
kvx::Int KVX_Initialize();
kvx::Int KVX_Finalize();
kvx::Int KVX_SetCoreBridge(kvx::IKVXCoreBridge* bridge); // Call AddRef to keep it.
kvx::Int KVX_MainWindowLoaded();
kvx::Int KVX_GetName(char* buffer, kvx::Int size);
kvx::Int KVX_GetVersion(char* buffer, kvx::Int size);
kvx::Int KVX_GetInfo(char* buffer, kvx::Int size); // plain text, HTML or "<selfdisplay>"
kvx::Int KVX_GetStatus();                          // 0 if it is ready; needed to be added by the user
kvx::Int KVX_NeedConfig();                         // non-zero if the host keeps a configuration for it
kvx::Int KVX_NeedResave();                         // non-zero to have that stored again after loading
kvx::Int KVX_Setup();                              // 0 if the user completed its dialog
kvx::Int KVX_SetConfigData(const void* data, kvx::Int length);
kvx::Int KVX_GetConfigData(char* buffer, kvx::Int size);
kvx::Int KVX_GetSpamScore(kvx::Int message, kvx::DataCallback read); // 0 to 100; negative for no opinion
kvx::Int KVX_FeedSpam(kvx::Int message, kvx::Int isSpam, kvx::DataCallback read);
kvx::Int KVX_GetMacroList(char* buffer, kvx::Int size); // one name on each line
// Returns the id in `data` under which it has stored the result, or a negative number.
kvx::Int KVX_ExecMacro(const char* name, kvx::Int length, kvx::IKVXMacroStrings* data,
                       kvx::IKVXMacroStrings* parameters);

// Virus checkers (*.jav). Questions are answered with 0 for yes; checks and cures return a kvx::CheckResult.
kvx::Int JAV_GetName(char* buffer, kvx::Int size); // First called with null and -1 for the length.
kvx::Int JAV_GetVersion(char* buffer, kvx::Int size);
kvx::Int JAV_Initialize();
kvx::Int JAV_Uninitialize();
kvx::Int JAV_ConfigNeeded();
kvx::Int JAV_GetStatus();
kvx::Int JAV_Setup();
kvx::Int JAV_MemoryChecking();
kvx::Int JAV_FileChecking();
kvx::Int JAV_StreamChecking();
kvx::Int JAV_SetCfgData(const void* data, kvx::Int length);
kvx::Int JAV_GetCfgData(void* buffer, kvx::Int* length); // First called with a length of 0.
kvx::Int JAV_CheckFile(const char* path, char* report);
kvx::Int JAV_CureFile(const char* path, char* report);
kvx::Int JAV_CheckMemory(const void* data, kvx::Int size, char* report);
kvx::Int JAV_CureMemory(void* data, kvx::Int* size, char* report); // The data may only shrink.
kvx::Int JAV_CheckStream(kvx::IStream* input, char* report);
kvx::Int JAV_CureStream(kvx::IStream* input, kvx::IStream* output, char* report);
kvx::Int JAV_CheckStreamEx(kvx::IStream* input, kvx::Wide* report, const kvx::Wide* name);
kvx::Int JAV_CureStreamEx(kvx::IStream* input, kvx::IStream* output, kvx::Wide* report,
                          const kvx::Wide* name);
}
#pragma GCC visibility pop
