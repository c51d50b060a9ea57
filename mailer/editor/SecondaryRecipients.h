#pragma once

#include <QObject>
#include <map>
#include <set>
#include <string>

namespace mailer::editor {

class TMsgEditor;

// Keeps the secondary addresses of the contacts in To and CC in the BCC field, for contacts that have this
// option. An address is added once, so the user can delete it, and is removed together with its contact.
class SecondaryRecipients final : public QObject {
public:
    // The editor owns the object. The recipients that a stored message already has add nothing.
    SecondaryRecipients(TMsgEditor& editor, bool isStoredMessage);

private:
    // Maps lower-case addresses to their text in a header.
    using Addresses = std::map<std::string, std::string>;

    Addresses Wanted() const;
    void Update();

    TMsgEditor& editor_;
    Addresses known_;             // the result of Wanted at the last update
    std::set<std::string> typed_; // Those that were in the field before their contact. They stay.
};

}
