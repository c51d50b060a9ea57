#pragma once

#include <string_view>
#include <vector>

#include "store/folders/FolderHandle.h"
#include "store/msgbase/FastSearch.h"

namespace mailer {

// A read-only view of a folder's messages for plug-ins and tools. A folder without a base, or one that cannot
// be opened, has no messages. Safe from any thread.
class TMsgBaseWrapper {
public:
    explicit TMsgBaseWrapper(Ref<FolderHandle> folder) : folder_(std::move(folder)) {}

    // These leave out deleted messages.
    std::vector<Ref<TMailMessage>> LoadAll() const { return LoadFiltered({}); }
    std::vector<Ref<TMailMessage>> LoadFiltered(TMsgFastSearch filter) const;

    // These return null if there is no such message.
    Ref<TMailMessage> GetMessage(int position) const;
    Ref<TMailMessage> GetMessageByNumber(MessageNumber number) const;
    Ref<TMailMessage> GetMessageByID(std::string_view messageId) const;

private:
    const Ref<FolderHandle> folder_;
};

}
