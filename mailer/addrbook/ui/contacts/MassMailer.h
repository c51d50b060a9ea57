#pragma once

#include <string>
#include <vector>

#include "addrbook/ui/forms/BookContext.h"
#include "ui/dialogs/OkCancelDialog.h"

class QComboBox;
class QLabel;
class QLineEdit;
class QListWidget;
class QPlainTextEdit;
class QPushButton;

namespace mailer {
class TQTemplate;
}

namespace mailer::addrbook {

// Returns "Name <address>" for each person in the recipients, which may include groups ("handle <list>").
// Nobody is listed twice, whatever the name beside the address.
std::vector<std::string> PersonsIn(AddressBooks& books, const TUser* account,
                                   const std::vector<std::string>& recipients);

// The dialog "Mass mailing". It makes a message of its own for each person from a quick template, and puts
// them into the Outbox.
class TMassMailer final : public OkCancelDialog {
public:
    // `withoutAddress` are the names of the chosen contacts that get no message.
    TMassMailer(BookContext& context, QWidget* owner, const std::vector<std::string>& recipients,
                std::vector<std::string> withoutAddress = {});

private:
    struct TemplateKey {
        std::uint32_t account = 0;
        std::string handle = {};
    };

    void ListTemplates(const TemplateKey& chosen);
    void ShowPersons();
    void ShowPreview();
    void ChooseRecipients();
    void EditTemplate();
    bool MakeMessages();

    Ref<TUser> Account() const;
    TemplateKey ChosenKey() const;
    // Valid until quick templates change.
    TQTemplate* FindTemplate(const TemplateKey& key) const;

    BookContext& context_;
    std::vector<std::string> persons_, withoutAddress_;
    std::vector<TemplateKey> templates_; // those in the list
    QComboBox *const accounts_, *const template_;
    QLineEdit* const subject_;
    QPushButton* edit_;
    QLabel* const count_;
    QListWidget* const list_;
    QPlainTextEdit* const preview_;
    EventWatcher watcher_;
};

}
