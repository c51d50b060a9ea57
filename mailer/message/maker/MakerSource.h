#pragma once

#include <filesystem>
#include <memory>

#include "core/Ref.h"
#include "core/base/Result.h"
#include "message/content/ContentLoader.h"
#include "message/content/MsgContent.h"
#include "message/rfc822/SendableMessage.h"
#include "store/accounts/Account.h"
#include "store/folders/FolderHandle.h"

namespace mailer {

// The message that a new one is made from: answered, forwarded, redirected or reported on. It is read when
// somebody asks for it. Any thread, one at a time.
class TMessageMakerSource {
public:
    // A message in a folder. `help` finds the files that messages of our own only name.
    TMessageMakerSource(Ref<FolderHandle> folder, MessageNumber number,
                        std::shared_ptr<const SendingHelp> help = {});
    // One from outside.
    TMessageMakerSource(Ref<TUser> account, std::filesystem::path file);
    TMessageMakerSource(Ref<TUser> account, TRFCMessage message);

    TUser& Account() const { return *account_; }
    const Ref<FolderHandle>& Folder() const { return folder_; } // may be null

    // As it is shown and quoted.
    Result<Ref<TMsgContent>> GetContent();
    // As it can be passed on: complete, and naming no file of this machine.
    Result<TRFCMessage> GetMessage();

private:
    Result<TRFCMessage> Complete(const TMsgContent& content) const;

    Ref<TUser> account_;
    Ref<FolderHandle> folder_;
    MessageNumber number_ = 0;
    std::shared_ptr<const SendingHelp> help_;
    std::filesystem::path file_;
    TRFCMessage given_;

    Ref<TMsgContent> content_;
    TRFCMessage message_;
};

}
