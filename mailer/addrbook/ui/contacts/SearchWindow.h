#pragma once

#include <QDialog>
#include <array>
#include <vector>

#include "addrbook/ContactSearch.h"
#include "addrbook/ui/forms/BookContext.h"

class QCheckBox;
class QLabel;
class QLineEdit;
class QPushButton;
class QTabWidget;

namespace mailer::addrbook {

class TAddressBookGrid;
class TFilterGrid;

struct FoundInDirectory {
    std::vector<Contact> contacts; // without a book
    bool hasMore = false;
};
// Asks the directory that the book stands for, with a progress window that can cancel.
Result<FoundInDirectory> LookUpInDirectory(BookContext& context, QWidget* owner, const TAddressBook& book,
                                           const ContactSearch& search);

// Searches all local books, or one book or directory.
class TABSearchWindow final : public QDialog {
public:
    TABSearchWindow(BookContext& context, QWidget* owner, const BookPtr& book);

private:
    QWidget* MakeSimplePage();
    QWidget* MakeAdvancedPage();
    ContactSearch Conditions() const;
    std::string Unseal(const std::string& stored) const;
    void SaveConditions();
    void Search();
    void ShowHits();
    void Open();
    void AddToBook();
    void UpdateButtons();

    BookContext& context_;
    const std::vector<BookPtr> books_; // They follow "All address books" in the combo.
    std::vector<Contact> hits_;
    QComboBox* const where_;
    QTabWidget* const pages_;
    std::array<QLineEdit*, 5> simple_;
    QCheckBox *simpleAny_, *advancedAny_;
    TFilterGrid* advanced_;
    TAddressBookGrid* const grid_;
    QLabel* const status_;
    QPushButton *write_, *open_, *add_;
    EventWatcher watcher_;
};

}
