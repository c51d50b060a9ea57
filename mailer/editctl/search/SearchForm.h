#pragma once

#include <QDialog>

#include "core/base/TextId.h"

class QCheckBox;
class QFormLayout;
class QHBoxLayout;
class QVBoxLayout;

namespace mailer {
class HistoryCombo;
}

namespace mailer::editctl {

// The layout that the find and replace dialogs share: text fields, options below them, and a row of buttons.
class SearchForm : public QDialog {
protected:
    SearchForm(QWidget* parent, const char* name, TextId caption);

    HistoryCombo* AddField(const char* name, TextId label);
    QCheckBox* AddOption(const char* name, TextId caption);
    QPushButton* AddButton(const char* name, TextId caption);
    QVBoxLayout& Options() { return *options_; }

    // Sets the tab order to the order on the screen, and focuses the first field.
    void showEvent(QShowEvent* event) override;

private:
    QFormLayout* fields_;
    QVBoxLayout* options_;
    QHBoxLayout* buttons_;
};

}
