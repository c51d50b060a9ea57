#pragma once

#include <QString>
#include <functional>
#include <optional>

#include "core/base/TextId.h"
#include "smime/Certificates.h"

class QWidget;

namespace mailer {
struct Services;
}

// The questions around one's own certificates.
namespace mailer::smime {

std::optional<QString> AskForText(QWidget* owner, const QString& caption, TextId prompt, bool isSecret);

// Returns the name that is proposed for a contact's new certificate.
std::vector<NameAttribute> NameAttributesOf(const addrbook::TAddressItem& contact);
// Lets the user edit the name. The dialog stays open until `use` accepts it or the user cancels.
bool EditNameAttributes(QWidget* owner, const std::vector<NameAttribute>& name,
                        const std::function<bool(QWidget* dialog, const std::vector<NameAttribute>&)>& use);

// Returns the password for the private keys, an empty text to leave them out, or nothing after a cancel.
std::optional<std::string> AskHowToExport(QWidget* owner, const QString& caption, const std::string& list,
                                          bool hasKeys);

struct RequestTarget {
    enum Kind { Clipboard, File, Mail } kind;
    std::string text;               // the file or the address
    std::string encryptionKey = {}; // a public key that the request is to name, in DER form
};
std::optional<RequestTarget> AskWhereToSendRequest(Services& services, QWidget* owner);

}
