#pragma once

#include <vector>

#include "plugins/objects/Environment.h"

namespace mailer::plugins {

struct MessagePlace {
    Ref<FolderHandle> folder; // null for no message
    MessageNumber number = 0;
};

// Returns null for no message.
Held<kvx::IKVXMessage> WrapMessage(Environment& environment, const MessagePlace& message);
// Returns no message for an object that is not one of the host's messages.
MessagePlace PlaceOf(kvx::IUnknown* message);

// The folder may be null.
Held<kvx::IKVXMessageList> MakeMessageList(Environment& environment, Ref<FolderHandle> folder = {},
                                           std::vector<MessagePlace> messages = {});

// Makes a new message of the account from a template. Without recipients it stays a draft.
Code SendNewMessage(Environment& environment, Ref<TUser> account, const Wide* templateText,
                    const Wide* recipients, bool sendNow);

}
