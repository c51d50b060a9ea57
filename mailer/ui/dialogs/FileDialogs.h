#pragma once

#include <QString>
#include <QStringList>
#include <functional>

class QWidget;

namespace mailer {

// Asks for files to open with the desktop's dialog. Set the fields before Execute(); afterwards they hold the
// choice, or are unchanged if the user cancelled.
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
    bool confirmsOverwrite = true;
    QStringList files; // all that were chosen; `fileName` is the first

    std::function<void()> onTypeChange; // `filterIndex` has changed while the dialog is open

    // Returns false if the user cancelled.
    bool Execute(QWidget* parent);

protected:
    virtual bool Saves() const { return false; }

private:
    bool CompleteName(QWidget& dialog);
};

// Asks for the name of a file to write, and for confirmation if it exists. If `defaultExtension` is empty, a
// name that is typed without an extension gets the one of the proposed name.
class TSaveDialog final : public TOpenDialog {
    bool Saves() const override { return true; }
};

// Asks for a folder, starting at `initialPath` if that is one. Returns an empty text if the user cancels.
QString BrowseForFolder(const QString& title, const QString& initialPath, QWidget* owner);

}
