#pragma once

#include <QDialog>
#include <functional>
#include <vector>

#include "ui/pages/SettingsPage.h"

class QDialogButtonBox;
class QTabWidget;

namespace mailer {

// Returns the buttons "bOK" and "bCancel", connected to the dialog.
QDialogButtonBox* MakeOkCancel(QDialog& dialog);

// Sets what the Help button of every PageDialog does. Later dialogs have no such button while this is null.
void SetPageHelp(std::function<void()> showHelp);

// A modal dialog of settings pages over one property bag, which only OK changes. Several pages become tabs.
class PageDialog : public QDialog {
public:
    PageDialog(const char* name, const QString& title, TDataContainer& settings,
               const crypto::SecretBox& secrets, QWidget* owner);

    // Returns the new page, filled from the bag.
    SettingsPage& AddPage(const char* name, std::span<const PageRow> rows, TextId tab = {});
    // Returns true if the user chose OK.
    bool Run();

    // Called on OK before anything is stored. Returning false keeps the dialog open.
    std::function<bool()> canAccept;

    void accept() override;

private:
    TDataContainer& settings_;
    const crypto::SecretBox& secrets_;
    QTabWidget* book_;
    std::vector<SettingsPage*> pages_;
};

}
