#pragma once

#include <QObject>
#include <chrono>
#include <functional>
#include <map>
#include <utility>

#include "editor/draft/Originals.h"
#include "store/folders/AccountChoice.h"
#include "ui/shell/MessageId.h"
#include "ui/shell/Services.h"

namespace mailer::editor {

struct EditorContext;

// Returns what the folder's index knows of the message, or null if the message is gone.
Ref<TMailMessage> IndexEntryOf(const OriginalRef& original);

// Finds what is needed to answer a stored message, to pass it on or to confirm its reading: the account that
// does so, and the content. Main thread only.
class OriginalLookup final : public QObject {
public:
    // The context must outlive this object.
    explicit OriginalLookup(const EditorContext& context);

    OriginalRef Locate(MessageId message) const;

    // Returns the account that the message belongs to or, in a common folder, seems to be meant for.
    GuessedAccount AccountOf(MessageId message) const;
    // What the user has answered during one command, by what was known of the account.
    using ChosenAccounts = std::map<std::pair<Ref<TUser>, bool>, Ref<TUser>>;
    // Asks the user if the account of the message is not clear or locked. Returns null if the user cancels.
    Ref<TUser> ResolveAccount(const GuessedAccount& guessed, MessageId message, ChosenAccounts& chosen,
                              bool isOneOfSeveral = false) const;
    Ref<TUser> ResolveAccount(MessageId message, ChosenAccounts& chosen, bool isOneOfSeveral = false) const {
        return ResolveAccount(AccountOf(message), message, chosen, isOneOfSeveral);
    }

    // Reads the message in the background and passes its content to `loaded`. A failure is shown to the user.
    // `finished`, if set, is called last, also after a failure. `asked` is when the user gave the command.
    // `adapt`, if set, is called on a worker thread; see TakePartsOfWrapped. `keys` is the request of
    // KeepKeys() if the user may already be writing.
    void Load(MessageId message, std::function<void(Ref<TMsgContent>)> loaded, bool decrypts = true,
              std::function<void()> finished = {},
              std::chrono::steady_clock::time_point asked = std::chrono::steady_clock::now(),
              void (*adapt)(TMsgContent&) = nullptr, int keys = 0);
    // Returns whether the user has had to wait for the last message that was loaded.
    bool WasSlow() const { return wasSlow_; }

private:
    Services& services_;
    const templates::TemplateHelp& help_;
    bool wasSlow_ = false;
};

}
