#include "msglist/model/MessageLink.h"

#include "msglist/model/EntryTexts.h"

namespace mailer::msglist {

TURLMsgID MakeMessageLink(const TMailMessage& message, const TMailFolder& folder) {
    return MakeMessageLink(message, folder.GetPath());
}

TURLMsgID MakeMessageLink(const TMailMessage& message, std::string folderPath) {
    TURLMsgID link;
    link.messageId = BareMessageId(message.Get(MessageField::MessageId));
    link.folder = std::move(folderPath);
    link.number = message.record.number;
    link.from = message.SenderName();
    link.to = message.RecipientNames();
    link.subject = message.Subject();
    link.date = TimeOf(message.record.date);
    return link;
}

}
