#pragma once

#include "html/hints/HintLink.h"
#include "store/folders/MailStore.h"
#include "templates/TemplateHelp.h"

class QWidget;

namespace mailer {
struct Services;
}

// What the links of hint pages do. A link to something that no longer exists does nothing. Main thread only.
namespace mailer::msglist {

class TMessageListFrame;

// "msglist" links go to the main window's list.
void RunHintCommand(Services& services, const html::HintLink& link, QWidget* owner);
// Carries out a "msglist" link, and returns false for any other.
bool RunListCommand(TMessageListFrame& frame, const html::HintLink& link);

// These return null if the field names nothing. A folder is named by its path or its id text.
Ref<TUser> FindLinkedAccount(const MailStore& store, std::string_view field);
TMailFolder* FindLinkedFolder(const MailStore& store, std::string_view field);
Ref<TMailMessage> FindLinkedMessage(const MailStore& store, std::string_view field);

templates::TemplateHelp::ImageDownloads DescribeDownloads(Services& services);

}
