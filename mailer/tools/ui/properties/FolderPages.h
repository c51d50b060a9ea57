#pragma once

#include <span>

#include "store/folders/MailFolder.h"
#include "ui/pages/PageRow.h"

namespace mailer::tools {

enum class FolderKind { Local, Imap, Filter, Chat };

// The values that a template page edits.
struct TemplateProperties {
    Property<std::string> own, old, ofAccount;
};

struct IdentityField {
    const char* control;
    Property<std::string> own, ofAccount;
};
inline constexpr IdentityField kIdentityFields[] = {
    {"eFromName", FolderProperty::FromName, AccountProperty::FromName},
    {"eFromAddr", FolderProperty::FromAddress, AccountProperty::FromAddress},
    {"eOrg", FolderProperty::Organization, AccountProperty::Organization},
    {"eReplyName", FolderProperty::ReplyName, AccountProperty::ReplyName},
    {"eReplyAddr", FolderProperty::ReplyAddress, AccountProperty::ReplyAddress}};

// One page of the folder properties dialog.
struct FolderPage {
    const char* name;
    TextId title;
    const char* glyph;
    std::span<const PageRow> rows;
    bool isChild = false; // listed below the last page that is not a child
    const TemplateProperties* text = nullptr;
};

// `isStandard` leaves out the pages that the account's standard folders do not have.
std::vector<FolderPage> GetFolderPages(FolderKind kind, bool isStandard);

// Puts the account's values into the settings where the folder has none of its own, for display.
void FillInherited(TDataContainer& settings, const TUser& account);
// Clears the identity values that equal the account's, so that they follow it. `filledFrom` is the account
// whose values were on display; the folder may have left it since.
void ClearInherited(TMailFolder& folder, const TUser& filledFrom);

}
