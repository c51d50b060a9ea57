#pragma once

#include <QDialog>
#include <vector>

class QCheckBox;
class QLineEdit;

namespace mailer {
class Charset;
class Settings;
class TMsgViewerProfile;
class TXTreeView;
}

namespace mailer::editctl {

// Edits the name of a view profile and the character sets for which it is chosen automatically.
//
//     TVProfileEditor dialog(this, settings, profile, allProfiles);
//     if (dialog.exec() == QDialog::Accepted) dialog.StoreProfile(*profile);
class TVProfileEditor final : public QDialog {
public:
    // `profile` is null for a new one. The profiles are read here and not kept.
    TVProfileEditor(QWidget* parent, const Settings& settings, const TMsgViewerProfile* profile,
                    const std::vector<TMsgViewerProfile*>& allProfiles);

    // Sets the name and the character sets. Writing the profile to the configuration is left to the caller.
    void StoreProfile(TMsgViewerProfile& profile) const;

    // Refuses an empty name, and the name of another profile.
    void accept() override;

private:
    struct Item {
        const Charset* charset;
        bool visible, checked;
    };
    class Columns;

    bool IsTaken(const QString& name) const;
    bool IsChecked(const Item& item) const;
    void ShowItems();

    QStringList otherNames_;
    std::vector<Item> items_;
    QLineEdit* name_;
    TXTreeView* list_;
    QCheckBox* showAll_;
};

}
