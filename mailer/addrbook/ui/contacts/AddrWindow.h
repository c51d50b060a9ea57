#pragma once

#include <QMainWindow>
#include <QPointer>
#include <memory>
#include <vector>

#include "addrbook/ui/contacts/BookTree.h"
#include "ui/controls/CommandTable.h"

class QLabel;
class QLineEdit;
class QSplitter;

namespace mailer::addrbook {

class ContactPage;
class TAddressBookGrid;
class TAddressEditor;

// The address book window: books and groups, their contacts, and the page of the selected one.
class TAddrWindow final : public QMainWindow {
public:
    // Where its place and columns are stored.
    static constexpr std::string_view kSection = "\\AddressBook";

    explicit TAddrWindow(BookContext& context);
    ~TAddrWindow() override;

    const TPropertyCollection& Commands() const { return *commands_; }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override; // for the quick search
    void hideEvent(QHideEvent* event) override;

private:
    static const Command<TAddrWindow> kCommands[];

    void BuildControls();
    void AllowDrops();
    void RefreshView();
    void ShowPlace();
    void ShowSelection();
    void ShowEditor(TAddressEditor* editor);
    GroupPtr CurrentGroup() const;
    // Whether a command for recipients means the group in the tree, and not the contacts beside it.
    bool MeansGroup() const;
    void Transfer(const std::vector<Contact>& contacts, const BookPlace& target, bool moves);

    bool HasContacts(NameId) const;
    bool HasGroup(NameId) const { return CurrentGroup() != nullptr; }
    bool HasMembers(NameId command) const { return HasGroup(command) && HasContacts(command); }
    bool HasRecipients(NameId command) const;
    bool TakesContacts(NameId) const;
    bool CanCloseBook(NameId) const;

    void NewBook(TProperty&);
    void OpenBook(TProperty&);
    void CloseBook(TProperty&);
    void EditPlace(TProperty& command);
    void NewGroup(TProperty&);
    void DeleteGroup(TProperty&);
    void NewContact(TProperty&);
    void EditContact(TProperty&);
    void CopyOrMove(TProperty& command);
    void Copy(TProperty&);
    void Paste(TProperty&);
    void RemoveFromGroup(TProperty&);
    void DeleteContacts(TProperty&);
    void Write(TProperty&);
    void MailEach(TProperty&);
    void Import(TProperty& format);
    void Export(TProperty& format);
    void Print(TProperty&);
    void ShowQrCode(TProperty&);
    void Search(TProperty&);
    void FocusQuickSearch(TProperty&);
    void Close(TProperty&) { close(); }

    BookContext& context_;
    const std::unique_ptr<TPropertyCollection> commands_;
    std::unique_ptr<CommandRunner<TAddrWindow>> runner_;
    BookTree* const tree_;
    TAddressBookGrid* const grid_;
    ContactPage* const page_;
    QLineEdit* const search_;
    QLabel* const count_;
    QSplitter *across_, *down_;
    BookPlace shown_;
    std::shared_ptr<const BookContents> shownContents_;
    std::vector<QPointer<TAddressEditor>> editors_;
    EventWatcher watcher_;
};

}
