/*
 * Turns the folder tree that an older program left in one file into folders of an account.
 * TakeOverOldFolders reads the file, ReadOldFolders parses it into a flat list of paths and
 * properties, and AddOldFolders makes and saves these folders in the store. The whole file is
 * parsed before the first folder is made, so a damaged file adds nothing. The kind of an error
 * decides whether the caller has to try again.
 */
#include "store/folders/OldFolders.h"

#include <algorithm>
#include <cstdio>

#include "core/Ascii.h"
#include "core/SyncOnce.h"
#include "core/TaggedInteger.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "store/accounts/OldSettings.h"
#include "store/folders/FolderProperty.h"
#include "store/folders/MailStore.h"

// The file is a count and that many folders. A folder is a row of records: tag, length and payload.
namespace mailer {
namespace {

using namespace FolderProperty;

constexpr std::int32_t kEndTag = -1, kNameTag = 0, kSubfoldersTag = 24, kSoundTimesTag = 28;
constexpr std::int32_t kViewOfAccount = 3;
constexpr int kMaxNesting = 100;
// The number of folders is limited because a damaged file may claim far too many. The same value
// marks a top folder in Entry::parent, which works because an index always stays below it.
constexpr std::size_t kMaxFolders = 100'000, kMaxNameLength = 255;

template <class T>
using Tag = std::pair<std::int32_t, Property<T>>;
constexpr Tag<std::string> kTexts[] = {{1, NewMessageTemplate},
                                       {2, ReplyTemplate},
                                       {3, ForwardTemplate},
                                       {4, Memo},
                                       {15, SoundFile},
                                       {17, FromName},
                                       {18, FromAddress},
                                       {19, ReplyName},
                                       {20, ReplyAddress},
                                       {21, Organization},
                                       {25, FolderProperty::Charset},
                                       {31, ConfirmationTemplate},
                                       {38, SaveTemplate}};
constexpr Tag<std::int32_t> kNumbers[] = {
    {6, MaxMessages}, {7, MaxDays}, {16, SoundMode}, {32, ConfirmationAction}};
constexpr Tag<bool> kFlags[] = {
    {8, KeepMessages},    {9, KeepDays},      {10, PurgeInMaintenance}, {11, CompressInMaintenance},
    {27, Expanded},       {29, ShowInTicker}, {30, AccountColumns},     {33, AskBeforeConfirmation},
    {34, OwnConfirmation}};

// This has a reader of its own, so a payload that is too short does not fail the reader of the
// whole file.
std::int32_t NumberOf(std::string_view payload) { return ByteReader(payload).I32(); }

// A tag that is in none of the tables is ignored. ReadFolders can therefore pass each record on,
// even the name and the number of subfolders.
void SetProperty(TDataContainer& properties, std::int32_t tag, std::string_view payload) {
    // Texts that did not fit the code page of that time are marked.
    for (const auto& [own, property] : kTexts)
        if (tag == own)
            properties.Set(property, payload.starts_with("\xFE\xFF") ? CleanUtf8(payload.substr(2))
                                                                     : TextOfBytes(payload));
    for (const auto& [own, property] : kNumbers)
        if (tag == own) properties.Set(property, NumberOf(payload));
    for (const auto& [own, property] : kFlags)
        if (tag == own) properties.Set(property, ByteReader(payload).U8() != 0);
    // The four numbers are packed into one, two decimal digits each: "08:30-17:45" becomes
    // 8301745. If one of them is missing, the property stays unset. The copy is needed because
    // sscanf expects a terminating zero, which a string_view need not have.
    if (int t[4]; tag == kSoundTimesTag &&
                  std::sscanf(std::string(payload).c_str(), "%2d:%2d-%2d:%2d", t, t + 1, t + 2, t + 3) == 4)
        properties.Set(SoundTimes, ((t[0] * 100 + t[1]) * 100 + t[2]) * 100 + t[3]);
}

struct Parser {
    struct Entry {
        std::size_t parent; // its index; kMaxFolders for a top folder
        std::string name = {};
        TDataContainer properties = {};
    };

    // Reads the folders of one level. A subfolder record holds only their number. Their rows
    // follow at once, before the remaining records of their parent, so the call for them has to
    // happen in the middle of the parent's row.
    void ReadFolders(std::int32_t count, std::size_t parent, int depth) {
        for (; count > 0 && in.Ok(); --count) {
            if (depth > kMaxNesting || entries.size() == kMaxFolders) return in.Fail();
            // The index is kept rather than a reference, because reading subfolders adds to the
            // vector and may move its elements.
            const std::size_t index = entries.size();
            entries.push_back({parent});
            for (std::int32_t tag; (tag = ReadTaggedInteger(in)) != kEndTag && in.Ok();) {
                // The cast turns a negative length into a very large one: -1 becomes 4294967295,
                // more than such a file could hold.
                const std::string_view payload = in.Bytes(static_cast<std::uint32_t>(ReadTaggedInteger(in)));
                if (tag == kNameTag) entries[index].name = TextOfBytes(payload.substr(0, kMaxNameLength));
                if (tag == kSubfoldersTag) ReadFolders(NumberOf(payload), index, depth + 1);
                SetProperty(entries[index].properties, tag, payload);
            }
            // In one form of the file the end tag has a length too, which must be 0. Anything else
            // shows that the other form was used or that the file is damaged.
            if (endHasLength && ReadTaggedInteger(in) != 0) in.Fail();
        }
    }

    ByteReader in;
    const bool endHasLength;
    std::vector<Entry> entries = {};
};

// Some trees have two folders for sent mail. Both would be shown under the same name.
void JoinSentFolders(std::vector<Parser::Entry>& entries) {
    // Only top folders are compared. A subfolder with one of these names stays as it is.
    const auto find = [&](std::string_view name) {
        return std::ranges::find_if(entries, [&](const Parser::Entry& entry) {
            return entry.parent == kMaxFolders && EqualNoCase(entry.name, name);
        });
    };
    // The older entry keeps its place, because other entries refer to it by index, but it loses
    // its properties and takes the name of the other. Both then have the same path, and so the
    // subfolders of both come to be below it.
    const auto older = find("SENT"), present = find("SENT MAIL");
    if (older != entries.end() && present != entries.end())
        *older = {.parent = kMaxFolders, .name = present->name};
}

}

// Nothing in the file tells which form it has, so both are tried. A form is accepted only if
// reading succeeds and leaves no bytes over.
std::optional<std::vector<OldFolder>> ReadOldFolders(std::string_view bytes) {
    for (const bool endHasLength : {false, true}) {
        Parser parser{ByteReader(bytes), endHasLength};
        parser.ReadFolders(ReadTaggedInteger(parser.in), kMaxFolders, 0);
        if (!parser.in.Ok() || parser.in.Remaining() > 0) continue;
        JoinSentFolders(parser.entries);
        // One pass is enough to build the paths, since a parent precedes its subfolders and its
        // path is already in the list: "2003" below "Work" becomes "Work\2003".
        std::vector<OldFolder> folders;
        for (auto& [parent, name, properties] : parser.entries) {
            // A backslash separates the parts of a path, so a name must not contain one: "a\b"
            // becomes "a_b". The parameter is unsigned because bytes of non-ASCII letters could
            // otherwise be negative and pass for control characters.
            std::ranges::replace_if(name, [](unsigned char c) { return c == '\\' || c < ' '; }, '_');
            if (Trim(name).empty()) name = "_";
            if (properties.Get(AccountColumns)) properties.Set(ViewSource, kViewOfAccount);
            folders.push_back(
                {parent == kMaxFolders ? name : folders[parent].path + "\\" + name, std::move(properties)});
        }
        return folders;
    }
    return std::nullopt;
}

Status AddOldFolders(MailStore& store, TUser& account, std::string_view bytes) {
    const auto folders = ReadOldFolders(bytes);
    if (!folders) return Error(ErrorKind::Damaged, FormatText(Text::ErrorReadingFile, kOldTreeFile));
    // These were stored with each folder, even if they were the account's.
    const TDataContainer::Entry inherited[] = {
        {ConfirmationTemplate.number, account.Get(AccountProperty::ConfirmationTemplate)},
        {SaveTemplate.number, account.Get(AccountProperty::SaveTemplate)}};
    // The first error ends the loop, but the folders made before it remain. Another try starts
    // again with the first folder and has to cope with them.
    return SyncOnce([&]() -> Status {
        for (const auto& [path, properties] : *folders) {
            const auto folder = store.MakeFolder(path, account);
            if (!folder) return folder.error();
            // A template that equals the account's is not copied to the folder, where it would
            // stay the same when the account's is changed.
            for (const TDataContainer::Entry& entry : properties.Entries())
                if (std::ranges::count(inherited, entry) == 0) (*folder)->SetValue(entry.id, entry.value);
            if (auto saved = (*folder)->Save(); !saved) return saved;
        }
        return {};
    });
}

bool TakeOverOldFolders(MailStore& store, TUser& account) {
    // An IMAP account gets its folders from the server. They would have the same names.
    if (account.GetProtocol() == MailProtocol::Imap) return true;
    const auto file = platform::File::Open(account.GetHomeDir() / kOldTreeFile, platform::OpenMode::Read);
    const auto bytes = file ? (*file)->ReadWhole() : Result<std::string>(file.error());
    // Without such a file there is nothing to take over, which counts as success.
    const Status added = bytes ? AddOldFolders(store, account, *bytes) : Status();
    if (!added) TellUser(added.error().text);
    // A damaged file would be just as damaged next time, so the matter is closed once the user has
    // been told. After another error, such as a folder that could not be saved, the result is
    // false.
    return added || added.error().kind == ErrorKind::Damaged;
}

}
