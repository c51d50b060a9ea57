/*
 * Each call asks the folder for its base and turns a failure into an empty list or a null pointer,
 * so the caller gets no error to handle.
 */
#include "store/folders/MsgBaseWrapper.h"

#include "core/Log.h"

namespace mailer {

std::vector<Ref<TMailMessage>> TMsgBaseWrapper::LoadFiltered(TMsgFastSearch filter) const {
    std::vector<Ref<TMailMessage>> messages;
    const Status walked = folder_->OpenBase()->ForEach(filter.Selection(), [&](const MessageRow& row) {
        messages.push_back(row.Message());
        return true;
    });
    // What was gathered before the failure is still returned, so the list may be incomplete.
    if (!walked) LogError("MBase", walked.error().text);
    return messages;
}

// A failed lookup goes on as number 0, which relies on no message having that number.
Ref<TMailMessage> TMsgBaseWrapper::GetMessage(int position) const {
    return GetMessageByNumber(folder_->OpenBase()->NumberAt(position).ValueOr(0));
}

Ref<TMailMessage> TMsgBaseWrapper::GetMessageByNumber(MessageNumber number) const {
    return folder_->OpenBase()->GetMessage(number).ValueOr(nullptr);
}

Ref<TMailMessage> TMsgBaseWrapper::GetMessageByID(std::string_view messageId) const {
    return GetMessageByNumber(folder_->OpenBase()->FindByMessageID(messageId).ValueOr(0));
}

}
