#pragma once

#include <QWidget>
#include <vector>

#include "cardfile/CardFile.h"
#include "html/view/FormEvents.h"

class QPlainTextEdit;
class QTableWidget;
class QTabWidget;

namespace mailer::cardfile {

// The page of the form editor on which the fields of a form are described.
class ParametersPage final : public QWidget {
public:
    explicit ParametersPage(const std::vector<TCardFileParam>& parameters);

    // Matches the parameters with the form's controls, and adds one for each new control.
    void DetectParameters(const std::vector<html::FormValue>& controls);
    // Leaves out the deleted parameters and those without a name.
    std::vector<TCardFileParam> Parameters() const;

private:
    struct Entry {
        TCardFileParam parameter;
        std::string_view controlKind = {};
        bool isPresent = false, isDeleted = false;
        bool isDetected = false; // It came from a control, and the user has not changed it.
    };

    QWidget* MakeStandardPage();
    Entry* Current();
    void ShowRow(int row);
    void ShowParameter();
    void StoreParameter();
    void EnableControls();
    void AddExternal();
    void SetDeleted(bool isDeleted);

    std::vector<Entry> entries_;
    QTableWidget* const grid_;
    QTabWidget* const details_;
    QPlainTextEdit* const template_;
    QAction *delete_, *undelete_;
    bool isShowing_ = false;
};

}
