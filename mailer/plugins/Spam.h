#pragma once

#include <functional>
#include <span>

#include "plugins/PluginList.h"
#include "store/actions/MailActions.h"
#include "templates/TemplateHelp.h"

namespace mailer::plugins {

// Combines the plug-ins' scores into one from 0 to 100. Returns nothing if none has an opinion.
std::optional<Int> CombineScores(std::span<const Int> scores, Int scoreType);

// Has the plug-ins judge fetched mail, and teaches them what the user marks. Any thread but the main one.
class AntiSpam {
public:
    AntiSpam(const PluginList& plugins, const templates::TemplateHelp& help)
        : plugins_(plugins), help_(help) {}

    // This object must outlive all sessions.
    void RegisterStoreHook(ArrivalHooks& hooks) const;

    // Passes the messages to every plug-in that learns. Then junk goes to the junk folder, and other mail
    // leaves that folder for the Inbox, unread. Without such a plug-in it fails and moves nothing.
    Status FeedSpam(std::span<const MessageRef> messages, bool isSpam, std::stop_token stop = {}) const;

    // Returns the account's junk folder or the common one, which is created if necessary. May return null.
    Ref<FolderHandle> GetJunkFolder(TUser& account) const;

    std::function<void(std::string_view event)> playSound; // May be unset.

private:
    class TAntiSpamPOPStoreHook;
    Ref<FolderHandle> GetRescueFolder(const Ref<FolderHandle>& folder, MessageNumber number) const;

    const PluginList& plugins_;
    const templates::TemplateHelp& help_;
};

}
