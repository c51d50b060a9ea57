#pragma once

#include <QWidget>
#include <optional>
#include <string>

#include "store/accounts/Account.h"

namespace mailer {
struct Services;
}
namespace mailer::editctl {
class TPlainEdW;
}

namespace mailer::templates {

// The embeddable editor of a template.
class TFr_Template : public QWidget {
    Q_OBJECT
public:
    TFr_Template(Services& services, QWidget* parent);

    // Sets the account whose values the preview uses. Null is allowed.
    void SetAccount(Ref<TUser> account) { account_ = std::move(account); }
    // Afterwards the frame counts as not modified.
    void SetText(const std::string& text);
    std::string GetText() const;
    bool IsModified() const;
    void SetModified(bool modified);

signals:
    // The user has changed the template.
    void Changed();

private:
    Ref<TUser> account_;
    editctl::TPlainEdW* editor_;
};

// Runs the dialog "Edit template". Returns nothing if the user cancels.
std::optional<std::string> EditTemplate(Services& services, QWidget* owner, Ref<TUser> account,
                                        const std::string& text);

}
