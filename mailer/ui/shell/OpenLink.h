#pragma once

#include <string>
#include <string_view>

#include "ui/shell/MessageId.h"

class QWidget;

namespace mailer {

struct Services;
class TUser;

// Opens a link that the user activated in a message, a header or a memo. Every such link must go through this
// function. Web, mail and address book links open directly, any other target only after a question, and
// programs never.
// `shown` is the message that has the link, or only its folder, or none. It gives a new message its account,
// and its folder is searched for messages whose own folder is gone. A mail link elsewhere, such as in a note,
// opens a message of the selected account. Main thread only.
void OpenLink(Services& services, std::string_view text, QWidget* owner, MessageId shown = {});

struct LinkTarget {
    enum class Kind { None, Web, Mail, StoredMessage, MessageId, Contact, Other, Program };
    Kind kind = Kind::None;
    std::string url; // with a scheme
};
// Decides what OpenLink does with a text.
LinkTarget ClassifyLink(std::string_view text);

// Asks for the access password of a locked account until it is right. Returns whether the account may be
// used.
bool UnlockAccount(TUser& account, QWidget* owner);

}
