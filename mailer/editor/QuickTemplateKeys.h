#pragma once

#include <functional>

#include "core/Property.h"
#include "store/accounts/Account.h"
#include "ui/shell/Services.h"

class QWidget;

namespace mailer::editor {

// Makes the shortcuts that the user has given to quick templates work in a widget.
class QuickTemplateKeys final {
public:
    // Returns the account whose templates count when a key is pressed, or null.
    using GetAccount = std::function<Ref<TUser>()>;
    // Receives the template's text. Returns false if there is no use for it now.
    using Use = std::function<bool(const std::string& text)>;

    // `key` is the template's property with the shortcut.
    QuickTemplateKeys(Services& services, QWidget& scope, const Property<std::int32_t>& key,
                      GetAccount getAccount, Use use);
    ~QuickTemplateKeys();

private:
    void Update();
    bool Press(std::int32_t code) const;

    Services& services_;
    QWidget& scope_;
    const Property<std::int32_t>& key_;
    const GetAccount getAccount_;
    const Use use_;
    EventWatcher watcher_;
};

}
