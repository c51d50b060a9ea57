/*
 * Keeps the table of actions that can be denied to an account, and reads and writes the file of
 * user groups. Counts and texts carry a tag that tells their width, and the reading helpers mirror
 * the writing ones, so both sides must change together. Names and passwords are sealed on the way
 * out and opened on the way in. A reading error only marks the reader as failed, and the loader
 * looks at that mark before it hands out any groups.
 */
#include "settings/network/UserGroups.h"

#include <algorithm>

#include "core/ByteReader.h"
#include "core/Product.h"
#include "core/Unicode.h"
#include "settings/network/TextNames.h"
#include "store/accounts/AccountRestrictions.h"

namespace mailer {

namespace {

constexpr RightsRow kRights[] = {
    {Text::ChangingAccountTransportProperties, AccountProperty::NoTransport, Restriction::Transport},
    {Text::FolderManagement, AccountProperty::NoFolders, Restriction::Folders},
    {Text::SortingOffice, AccountProperty::NoSortingOffice, Restriction::SortingOffice},
    {Text::AttachFilesToOutgoingMessages, AccountProperty::SendRestriction, Restriction::Attachments},
    {Text::ConfiguringGeneralPreferences, AccountProperty::NoPreferences, Restriction::Preferences},
    {Text::ConfiguringMessageListAndColour, AccountProperty::NoMessageList, Restriction::MessageList},
    {Text::ConfiguringEditorViewer, AccountProperty::NoEditor, Restriction::Editor},
    {Text::EditingXLATTables, AccountProperty::NoCharsets, Restriction::Charsets},
    {Text::ConfiguringSystemHotKeys, AccountProperty::NoHotKeys, Restriction::HotKeys},
    {Text::EditingShortcuts, AccountProperty::NoShortcuts, Restriction::Shortcuts},
};

// The file is a sequence of tagged values: the header, the number of groups, and for each group its name, its
// password, the number of its members and their names. All texts but the header are sealed.
constexpr std::string_view kHeaderEnd = " Groups file\r\n\x1A";
enum Tag : std::uint8_t { kInt8 = 2, kInt16 = 3, kInt32 = 4, kShortText = 6, kLongText = 12 };

// The limits are those of signed numbers: 127 takes tag 2 and one byte, 128 takes tag 3 and two
// bytes, 40000 takes tag 4 and four bytes.
void WriteCount(ByteWriter& writer, std::size_t count) {
    writer.U8(count <= INT8_MAX ? kInt8 : count <= INT16_MAX ? kInt16 : kInt32);
    count <= INT8_MAX    ? writer.U8(std::uint8_t(count))
    : count <= INT16_MAX ? writer.U16(std::uint16_t(count))
                         : writer.U32(std::uint32_t(count));
}

std::uint32_t ReadCount(ByteReader& reader) {
    const std::uint8_t tag = reader.U8();
    // A wrong tag only marks the reader as failed. A number is still returned, so the caller has
    // to check Ok().
    if (tag < kInt8 || tag > kInt32) reader.Fail();
    return tag == kInt8 ? reader.U8() : tag == kInt16 ? reader.U16() : reader.U32();
}

void WriteText(ByteWriter& writer, std::string_view text) {
    const bool isShort = text.size() <= UINT8_MAX;
    writer.U8(isShort ? kShortText : kLongText);
    isShort ? writer.U8(std::uint8_t(text.size())) : writer.U32(std::uint32_t(text.size()));
    writer.Bytes(text);
}

std::string_view ReadText(ByteReader& reader) {
    const std::uint8_t tag = reader.U8();
    if (tag != kShortText && tag != kLongText) reader.Fail();
    return reader.Bytes(tag == kShortText ? reader.U8() : reader.U32());
}

std::filesystem::path GroupsFile(const StoreContext& context) {
    return context.dataFolder / DataFiles::UserGroups.Name(context.files.Enciphered());
}

}

std::span<const RightsRow> RightsTable() { return kRights; }

UserRights GetAccountRights(const TUser& account) {
    UserRights rights;
    if (account.Get(AccountProperty::UserRights)) rights.Add(Restriction::User);
    // The rows are read even if the account has no user rights: with SendRestriction alone the
    // result holds Attachments, but not User.
    for (const RightsRow& row : kRights)
        if (account.Get(row.property)) rights.Add(row.restriction);
    return rights;
}

const TUserGroup* FindUserGroup(const UserGroups& groups, std::string_view name) {
    const auto found = std::ranges::find(groups, FoldCase(name),
                                         [](const TUserGroup& group) { return FoldCase(group.name); });
    // Points into `groups`, so it is valid only as long as that vector is not changed.
    return found == groups.end() ? nullptr : &*found;
}

Result<UserGroups> LoadUserGroups(const AccountList& accounts) {
    const StoreContext& context = accounts.Root().Context();
    const auto bytes = context.files.Read(GroupsFile(context));
    // Only a missing file means that there are no groups. Other errors are passed on, so that the
    // caller can tell an unreadable list from an empty one.
    if (!bytes && bytes.error().kind == ErrorKind::NotFound) return UserGroups();
    if (!bytes) return bytes.error();
    ByteReader reader(*bytes);
    const auto readSealed = [&] {
        const auto text = context.secrets.Open(ReadText(reader));
        if (!text) reader.Fail();
        return text ? *text : std::string();
    };
    // Only the end of the header is compared, so the product name before it may differ.
    if (!ReadText(reader).ends_with(kHeaderEnd)) reader.Fail();
    UserGroups groups;
    // Ok() ends the loop at the first failure, so a damaged count cannot keep it running. The
    // half-filled group is then discarded with the others below.
    for (std::uint32_t left = ReadCount(reader); left > 0 && reader.Ok(); --left) {
        TUserGroup& group = groups.emplace_back();
        group.name = readSealed();
        group.password = readSealed();
        for (std::uint32_t members = ReadCount(reader); members > 0 && reader.Ok(); --members) {
            const Ref<TUser> account = accounts.FindUser(readSealed());
            // Names without an account, the root and repeated names are left out. If the result is
            // stored, the file loses them too.
            if (account && !account->IsRoot() &&
                std::ranges::find(group.members, account) == group.members.end())
                group.members.push_back(account);
        }
    }
    if (!reader.Ok())
        return Error(ErrorKind::Damaged,
                     FormatText(NamedText::GroupsUnreadable, GroupsFile(context).string()));
    return groups;
}

Status StoreUserGroups(const StoreContext& context, const UserGroups& groups) {
    std::string bytes;
    ByteWriter writer(bytes);
    WriteText(writer, std::string(kProductName).append(kHeaderEnd));
    WriteCount(writer, groups.size());
    for (const TUserGroup& group : groups) {
        WriteText(writer, context.secrets.Seal(group.name));
        WriteText(writer, context.secrets.Seal(group.password));
        WriteCount(writer, group.members.size());
        for (const Ref<TUser>& member : group.members)
            WriteText(writer, context.secrets.Seal(member->GetName()));
    }
    // The whole file is built in memory first, and then handed over in one call.
    return context.files.Replace(GroupsFile(context), bytes);
}

}
