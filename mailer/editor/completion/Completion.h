#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "store/accounts/Account.h"

namespace mailer {
struct Services;
struct TXHeaderField;
class TXTHeaderEditorItems;
}

namespace mailer::editor {

class TWAGAddrListHandler;
class TWAGBaseHandler;

// Gives the fields of a header grid their histories, completion and buttons. Create it before the fields are
// added; it may be destroyed before the grid. Main thread only.
class TWAGHandlerBase {
public:
    TWAGHandlerBase(Services& services, TXTHeaderEditorItems& grid, TUser& account);
    ~TWAGHandlerBase();

    void SetUser(TUser& account) { account_ = Ref(&account); }

    // The user has chosen another account's sender in the list of "From". If set, this is called instead of
    // replacing the field's text.
    std::function<void(TUser&)> onAccountChosen;

    // Adds the value of every field that has a history to the account's input history. The recipient whose
    // name belongs to another address is remembered without it.
    void RememberHeaderHistory(const std::string& misnamed = {});

    // Opens the address picker for To, CC and BCC.
    void PickRecipients();

    // Appends a choice of the dynamic query "AddrBookFavorites" to the focused field.
    void AppendFavourite(std::int64_t value);

    // For the handlers.
    Services& GetServices() const { return services_; }
    TXTHeaderEditorItems& Grid() const { return grid_; }
    TUser& Account() const { return *account_; }

private:
    TWAGBaseHandler& HandlerForField(const TXHeaderField& field);

    Services& services_;
    TXTHeaderEditorItems& grid_;
    Ref<TUser> account_;
    std::unique_ptr<TWAGBaseHandler> plain_, identities_, tags_;
    std::unique_ptr<TWAGAddrListHandler> addresses_;
};

}
