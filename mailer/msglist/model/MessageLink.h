#pragma once

#include "message/text/Url.h"
#include "store/folders/MailFolder.h"

namespace mailer::msglist {

// Returns the "msgid:" link of a message in this folder. Main thread only.
TURLMsgID MakeMessageLink(const TMailMessage& message, const TMailFolder& folder);
// The same for the folder with this path (TMailFolder::GetPath). Any thread.
TURLMsgID MakeMessageLink(const TMailMessage& message, std::string folderPath);

}
