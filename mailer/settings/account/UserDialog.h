#pragma once

#include <QDialog>

#include "settings/account/AccountPages.h"
#include "ui/shell/Feature.h"

class QScrollArea;
class QStackedWidget;
class QTreeWidget;
class QTreeWidgetItem;

namespace mailer {

class ConnectionCentre;
class CopiesAhead;
class OldMailCopies;

// The properties of an account, or of the root user for the common folders. Pages are built when first shown,
// and nothing is stored before OK.
class TUserDialog final : public QDialog {
public:
    struct Environment {
        MailStore& store;
        Settings& settings;
        ConnectionCentre& connections;
        const Interfaces& interfaces;
        std::vector<FeaturePage> featurePages = {};
        Services* services = nullptr; // See PageContext.
    };
    TUserDialog(Environment environment, TUser& account, QWidget* owner);
    ~TUserDialog() override;

    void ShowPage(AccountEditor::Page id);
    // Returns the page with this object name after showing it, or null if the account has none.
    SettingsPage* ShowPage(std::string_view name);
    // Enters values that were proposed from outside, marks them and returns the notice for the user. Returns
    // an empty text, and does nothing, if the lists differ in length.
    QString MarkChangedProperties(const QStringList& names, const QStringList& values);

    void accept() override;
    void reject() override;
    void done(int result) override;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    struct Entry {
        AccountPage info;
        const FeaturePage* feature = nullptr;
        QTreeWidgetItem* node = nullptr;
        QScrollArea* area = nullptr; // This and `page` are null until the page is first shown.
        SettingsPage* page = nullptr;
        PageHooks hooks = {};
    };

    void FillTree();
    void RemovePages();
    void Build(Entry& entry);
    void Show(Entry& entry);
    void Step(int direction);
    void StorePages();
    bool CheckPages();
    bool CheckNewHome(const std::filesystem::path& target);
    // Asks what becomes of the old server's mail. Returns false if the dialog has to wait, or stays open.
    bool SettleOldMail();
    void CopyOldMail();
    void DropOldMailCopies();
    bool CopyFilesTo(const std::filesystem::path& home);

    const Environment environment_;
    AccountDraft draft_;
    PageContext context_;
    QTreeWidget* tree_;
    QStackedWidget* book_;
    std::vector<Entry> entries_;
    bool isOldMailSettled_ = false;
    std::shared_ptr<OldMailCopies> oldMailCopies_; // Set until the account has its new server.
    std::shared_ptr<CopiesAhead> copies_;          // Set for the accept() that moves their originals.
};

}
