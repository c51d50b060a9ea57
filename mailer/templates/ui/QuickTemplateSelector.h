#pragma once

#include <QDialog>
#include <cstdint>
#include <string>
#include <vector>

class QLineEdit;
class QTreeWidget;

namespace mailer {
class MailStore;
class TQTemplate;
class TUser;
}

namespace mailer::templates {

// The dialog "Select Quick Template". It offers the account's own templates, the common ones and those that
// other accounts share.
class TQTSelector final : public QDialog {
public:
    // The search starts with the longest beginning of `startText` that matches a template.
    TQTSelector(const MailStore& store, const TUser& account, QString startText, QWidget* owner);

    // Returns null if nothing is selected or the template no longer exists.
    const TQTemplate* GetChoice() const;

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    // Selects the first match. A direction of 0 starts at the selected row, 1 after it and -1 before it.
    bool Find(const QString& text, int direction);

    struct Entry {
        std::uint32_t account, storageId;
    };
    const MailStore& store_;
    std::vector<Entry> entries_; // one for each row
    QLineEdit* search_;
    QTreeWidget* list_;
};

}
