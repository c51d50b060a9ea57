#pragma once

#include <QDialog>
#include <QTimer>
#include <string>
#include <string_view>

class QLineEdit;
class QListWidget;
class QPushButton;

namespace mailer {
struct Services;
namespace html {
class TViewerCss;
}
}

namespace mailer::msglist {

// The dialog for choosing tags, for messages, conditions and rule actions. It changes no message itself.
//
//     TMsgTagger picker(services, owner);
//     picker.LoadTagsText(text);
//     if (picker.exec() == QDialog::Accepted) text = picker.GetTagsText();
class TMsgTagger final : public QDialog {
public:
    TMsgTagger(Services& services, QWidget* owner);

    // Both use the stored form of TTagList.
    void LoadTagsText(std::string_view text);
    std::string GetTagsText() const;

private:
    void BuildControls();
    int RowOf(const QString& tag) const;
    void Add(const QString& tag);
    void AddTyped();
    void Remove();
    void Edit();
    void TagClicked(const QString& tag);
    void UpdateButtons();
    void ShowTags();

    Services& services_;
    QLineEdit* tag_;
    QPushButton *add_, *edit_, *remove_, *ok_ = nullptr;
    QListWidget* selected_;
    html::TViewerCss* available_;
    QTimer filterTimer_;
    bool isTyped_ = false; // The text in the field is the user's, not that of a selected row.
};

}
