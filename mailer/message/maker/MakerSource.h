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

// The original of a reply, forward, redirection or report. It is loaded on first use. Use it from one thread
// at a time.
class TMessageMakerSource {
public:
    // A message in a folder. `help` finds the local files that it names.
    TMessageMakerSource(Ref<FolderHandle> folder, MessageNumber number,
                        std::shared_ptr<const SendingHelp> help = {});
    // A message that is not in a folder.
    TMessageMakerSource(Ref<TUser> account, std::filesystem::path file);
    TMessageMakerSource(Ref<TUser> account, TRFCMessage message);

    TUser& Account() const { return *account_; }
    const Ref<FolderHandle>& Folder() const { return folder_; } // may be null

    // Puts the decrypted form of the message in its place.
    void UseDecrypted(Ref<TMsgContent> content) {
        content_ = std::move(content);
        message_ = {};
    }

    // Makes the message appear as it will be when the changes that a rule has decided on are made: in this
    // folder and with these values. Templates and the choice of the sender depend on them.
    Status ShowChanged(Ref<FolderHandle> folder, const TMailMessage& message);
    // Returns the memo that ShowChanged has set.
    const std::string& Memo() const { return memo_; }

    // Returns the content for display and quoting.
    Result<Ref<TMsgContent>> GetContent();
    // Returns the message for passing on: its local files are embedded, and no field names one. Fails if a
    // part of the message is still on its server and cannot be fetched.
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
    std::string memo_;
};

}
