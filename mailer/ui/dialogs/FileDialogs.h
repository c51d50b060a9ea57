#pragma once

#include <QString>
#include <QStringList>
#include <functional>

class QWidget;

namespace mailer {

// Asks for files to open, with the desktop's own dialog. Fields are set before Execute() and hold the choice
// after it; when the user cancels, they stay as they were.
class TOpenDialog {
public:
    virtual ~TOpenDialog() = default;

    QString title;            // the desktop's own when empty
    QString filter;           // descriptions and masks: "Text files|*.txt;*.log|All files|*.*"
    int filterIndex = 1;      // of the pairs in `filter`, from 1
    QString initialDir;       // where the last choice was made when empty
    QString fileName;         // proposed; a name from outside must have been cleaned
    QString defaultExtension; // for a name typed without one, unless the chosen filter has its own
    bool allowMultiSelect = false;
    QStringList files; // all that were chosen; `fileName` is the first

    std::function<void()> onTypeChange; // `filterIndex` has changed while the dialog is open
    std::function<bool()> onCanClose;   // refuses a choice, which already stands in the fields

    // True when the user chose; otherwise nothing has changed.
    bool Execute(QWidget* parent);

protected:
    virtual bool Saves() const { return false; }

private:
    bool CompleteName(QWidget& dialog);
};

// Asks for the name of a file to write, and before one is written over.
class TSaveDialog final : public TOpenDialog {
    bool Saves() const override { return true; }
};

// Asks for a folder, starting at `initialPath` if that is one. Returns an empty text if the user cancels.
QString BrowseForFolder(const QString& title, const QString& initialPath, QWidget* owner);

}
