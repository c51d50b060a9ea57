#pragma once

#include <array>

#include "message/content/MsgContent.h"
#include "message/maker/MessageMaker.h"
#include "plugins/mapi/Wire.h"

// Conversions between the records of Simple MAPI and messages.
namespace mailer::plugins::mapi {

// The originator, To, CC and BCC, by Recipient::Class.
using AddressLists = std::array<std::string, 4>;

// No entry can stand for a local file or an address book group.
AddressLists ListsOf(const std::vector<Recipient>& recipients);
std::vector<Recipient> RecipientsOf(const AddressLists& lists);

// A message that another program has handed over. All of it is data, never a template.
struct NewMail {
    AddressLists addresses = {};
    std::string subject = {};
    std::optional<std::string> text = {}; // nothing: the account's template applies
    std::vector<Ref<TAttach>> attachments = {};
};

// Opens a regular file under a safe form of the name, or of its own. Returns null if that fails.
Ref<TAttach> OpenAttachment(const File& file);

// What is outgoing is signed and encrypted as the account wants it, or fails.
Result<std::shared_ptr<ByteFile>> BuildMessage(const NewMail& mail, Ref<TUser> account, const MakerHelp& help,
                                               bool isOutgoing, std::stop_token stop);

// Returns the record of a stored message, without its text and files.
Message EnvelopeOf(const TMsgContent& content);

}
