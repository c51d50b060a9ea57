#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "addrbook/ui/contacts/EntryPages.h"
#include "addrbook/ui/forms/BookContext.h"
#include "addrbook/ui/forms/Forms.h"

class QDateEdit;
class QFormLayout;
class QLabel;
class QLineEdit;

namespace mailer::addrbook {

// Returns the http or https address that a contact's home page stands for; nothing for any other text.
std::optional<QString> WebAddressOf(const QString& homePage);

// The editor of one contact. It closes with OK only after the contact is on disk.
class TAddressEditor final : public OkCancelDialog {
public:
    TAddressEditor(BookContext& context, QWidget* owner);

    // Edits a contact of the book. One whose id is kNoEntry is added to it.
    void LoadEntry(TAddressItem contact, BookPtr book);
    // Starts a new contact. `groups` are handles joined with "+".
    void LoadNew(const std::string& name, const std::string& address, BookPtr book,
                 const std::string& groups = {});
    // Edits a card that belongs to no book; OK passes it to `store`, which may only ask if `mayAsk` is set.
    using Store = std::function<Status(const TAddressItem&, bool mayAsk)>;
    void LoadDetached(TAddressItem contact, Store store);
    // Adds the page of an account's certificates to such a card. OK stores them with the account.
    void ShowOwnCertificates(TUser& account, bool atOnce);
    // Offers contacts that belong to no book, each to be added by a button.
    void FillAddList(std::vector<TAddressItem> contacts, BookPtr book);
    void SetBaseCaption(const QString& caption);

    // Returns the contact as it was last loaded or stored; an empty one while it is new.
    Contact Stored() const;
    // Offers to save what the user has entered. Returns false if the editor must stay open.
    bool QuerySave();
    // Saves it without a question, because the session ends. What would need an answer is stored as a new
    // contact, so nothing is lost.
    Status SaveSilently();

protected:
    void reject() override;

private:
    struct TextField {
        int code;
        QWidget* control; // a QLineEdit or a QPlainTextEdit
        QString shown;    // as loaded
    };

    void AddGeneralPage();
    void AddPersonalPage();
    void AddBusinessPage();
    void AddOtherPage();
    std::pair<QFormLayout*, QFormLayout*> AddTwoColumnPage(const char* name, TextId title);
    QLineEdit* MakeLine(const char* name, int code);
    QWidget* MakeMemo(const char* name, int code);
    void AddLocation(QFormLayout& form, const std::string& prefix, int streetCode);
    void AddWebRow(QFormLayout& form, TextId caption, const char* name, const char* button, int code);

    void ShowDefaultAddress();
    void ComposeName();
    void UpdateCaption();
    void ChooseGroups();
    BookPtr TargetBook() const;
    void StoreTexts(TAddressItem& contact) const;
    Result<TAddressItem> ContactOfForm() const;
    std::vector<std::string> Snapshot() const;
    bool CheckForm(const TAddressBook& target);
    bool Save();
    // `hasConflicts` is set if another program has changed the same fields.
    Result<EntryId> SaveInto(TAddressBook& target, TAddressItem edited, const std::string& groups,
                             bool& hasConflicts);
    void ChooseListed(int index);

    BookContext& context_;
    std::vector<BookPtr> books_; // those of bookCombo_
    BookPtr book_;
    TAddressItem contact_;
    Result<std::string> loadedPhoto_ = std::string(), loadedCertificates_ = std::string();
    std::string loadedGroups_;
    std::vector<std::string> loadedSnapshot_, declinedSnapshot_;
    Store storeDetached_;
    std::vector<std::pair<TAddressItem, BookPtr>> listed_; // A contact gets an id when it is added.
    int listedIndex_ = -1;
    QString baseCaption_;
    bool isLoading_ = false;

    QTabWidget* const pages_;
    std::vector<TextField> fields_;
    QLineEdit *displayName_, *handle_, *groups_;
    QLabel* defaultAddress_;
    QComboBox *style_, *gender_, *bookCombo_;
    QCheckBox *hasBirthday_, *favourite_, *addSecondary_;
    QDateEdit* birthday_;
    QPushButton *groupsButton_, *add_ = nullptr;
    QWidget* bookLine_;
    PhotoBox* photo_;
    CharsetChoice* charset_;
    CertificatesPage* certificates_;
    std::array<TemplatePage*, 3> templates_;
    EventWatcher watcher_;
};

// Runs the editor modally on the contact of "Name <address>", or on a new one in the book. Returns the
// contact, which is empty if there is none afterwards.
Contact EditOrAddContact(BookContext& context, QWidget* owner, std::string_view addressText, BookPtr book);

}
