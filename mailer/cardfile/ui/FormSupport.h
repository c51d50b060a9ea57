#pragma once

#include <optional>

#include "cardfile/CardFile.h"

class QWidget;

namespace mailer {
struct Services;
}
namespace mailer::html {
class TViewerCss;
}

// What the windows that show a form have in common.
namespace mailer::cardfile {

// Returns the selected account, or else the default one. It is null only if there is no account.
Ref<TUser> CurrentAccount(const Services& services);

// Reads a card file, verifying and decrypting it with the account's keys. The account may be null.
Result<LoadedCardFile> OpenCardFile(Services& services, QWidget* owner, std::string rawMessage,
                                    Ref<TUser> account);

// Creates the view for a form. It loads nothing that the form refers to.
html::TViewerCss* MakeFormView();
void ShowForm(html::TViewerCss& view, const std::string& rawHtml);

// Creates the line that says whether a form is signed, with a button for the details.
QWidget* MakeSecurityPanel(const std::vector<Ref<TMailSecurityObject>>& signatures);

// Returns the addresses that the user chose, starting with `current`; nothing if cancelled.
std::optional<std::string> PickAddresses(Services& services, QWidget* owner, const TUser* account,
                                         std::string current);

// Writes a link to the configuration, as a new one if `id` names none, and updates the menus. Returns its id.
Result<std::uint32_t> StoreLink(Services& services, std::uint32_t id, const TDataContainer& properties);
void RefreshFormMenus(Services& services);

}
