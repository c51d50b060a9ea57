#pragma once

#include <functional>
#include <span>
#include <vector>

#include "settings/account/AccountDraft.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/Interfaces.h"

// The pages of the account properties dialog.
namespace mailer {

class Settings;
struct Services;

// What a page's own code works with. It outlives the page.
struct PageContext {
    AccountDraft& draft;
    const Settings& program;
    const Interfaces& interfaces;
    bool isRestricted = false;      // The person who logged on has user rights...
    bool isTransportLocked = false; // ...and may not change the transport.
    Services* services = nullptr;   // The condition editor needs them; without them it is not offered.
    // Stores all pages and builds them again from the event loop, after the protocol has changed.
    std::function<void()> rebuild = {};
};

// What a page does besides moving the values of its rows.
struct PageHooks {
    // Copies the unbound controls into the draft.
    std::function<void()> store = {};
    // Runs on OK, after `store`. Returns false after telling the user what is wrong.
    std::function<bool()> check = {};
};

struct AccountPage {
    const char* name;
    TextId title;
    const char* glyph;
    std::span<const PageRow> rows;
    // Called once, after the page was filled.
    PageHooks (*setUp)(PageContext&, SettingsPage&) = nullptr;
    TextId parentTitle = {};
    AccountEditor::Page id = AccountEditor::Page::Last;
};

// Returns the pages that apply to the account, in the order of the tree.
std::vector<AccountPage> GetAccountPages(const PageContext& context);

// These return parts of that list.
std::vector<AccountPage> GetTransportPages(const PageContext& context);
std::vector<AccountPage> GetManagementPages(const PageContext& context);
std::vector<AccountPage> GetTemplatePages();

// Calls `action` when the page's button is clicked.
void OnClick(SettingsPage& page, const char* button, std::function<void()> action);
// Focuses the control and shows a warning. Always returns false.
bool Refuse(SettingsPage& page, const char* control, const QString& text);

}
