/*
 * Declares a wizard that goes from page to page, runs its folder scan on thread_ and adds the
 * result to the given history. When setting up, it also shows an account list, whose checks reach
 * the accounts only through Store.
 */
#pragma once

#include <QDialog>
#include <vector>

#include "addrbook/history/Scanner.h"
#include "core/platform/Thread.h"
#include "ui/tree/CheckListBox.h"

class QAbstractButton;
class QCheckBox;
class QComboBox;
class QLabel;
class QProgressBar;
class QPushButton;
class QStackedLayout;
class QVBoxLayout;

namespace mailer {
class FolderView;
class MailStore;
class TXSpinEdit;
struct Services;
}

namespace mailer::addrbook {

// A check list of the accounts whose addresses are collected.
class CollectingAccounts final : public TXTVCheckListBox {
public:
    CollectingAccounts(MailStore& store, const char* name, bool checksAll);
    void Store() const;

private:
    std::vector<Ref<TUser>> accounts_;
};

// The wizard that scans folders for correspondents and sets up the address history.
class TAddrHistoryScanner final : public QDialog {
public:
    enum class Purpose {
        SetUp, // also asks which mail and accounts to collect from
        Scan,
    };
    TAddrHistoryScanner(Services& services, TMailHistory& history, QWidget* owner, Purpose purpose);

    void reject() override;

private:
    // Back's default case steps to the value before the current one, so Folders must follow
    // General and Imap must follow Folders.
    enum Page { General, Folders, Imap, Progress, Results, Finish };

    QVBoxLayout& AddPage(const char* name, const QString& note);
    void AddGeneralPage();
    void AddFolderPages();
    void AddProgressPage();
    void AddResultPages();
    void ShowPage(Page page);
    void SelectAll();
    void Next();
    void Back();
    void StartScan(bool withImap);
    void Scan(const std::vector<Ref<FolderHandle>>& folders, std::stop_token stop);
    void ScanEnded(std::vector<TMailHistoryItem> found, const std::vector<std::string>& skipped);
    std::vector<TMailHistoryItem> Recent() const;
    void ShowAddCount();
    void Complete();

    Services& services_;
    TMailHistory& history_;
    const Purpose purpose_;
    // Used on the GUI thread only. Scan builds its own list and posts it to ScanEnded, so no lock
    // is needed.
    std::vector<TMailHistoryItem> found_;
    QStackedLayout* const pages_;
    // Qt deletes the widgets with the dialog that contains them; these pointers don't own them.
    QPushButton *back_, *next_;
    QCheckBox *scanNow_, *fromIncoming_, *fromOutgoing_, *isLimited_;
    FolderView* folders_;
    QAbstractButton* skipImap_;
    QProgressBar *inFolder_, *overall_;
    QLabel *folderName_, *messages_, *correspondents_, *lists_, *summary_, *addCount_;
    TXSpinEdit* age_;
    QComboBox* ageUnit_;
    CollectingAccounts* accounts_;
    // Declared last, so it is destroyed before the other members, some of which Scan uses.
    platform::Thread thread_;
};

}
