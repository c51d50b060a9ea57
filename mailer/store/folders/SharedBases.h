#pragma once

namespace mailer {

class MailStore;
class TMailFolder;

// Returns another folder of any account in the list that has its messages in the same directory, or null.
const TMailFolder* FindOtherUser(const MailStore& store, const TMailFolder& folder);

}
