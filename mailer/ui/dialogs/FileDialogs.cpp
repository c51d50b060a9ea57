#include "ui/dialogs/FileDialogs.h"

#include <QApplication>
#include <QCompleter>
#include <QDateTime>
#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QLocale>
#include <QMimeDatabase>
#include <QPointer>
#include <QRegularExpression>
#include <QScreen>
#include <QStandardPaths>
#include <QTreeView>
#include <tuple>

#include "core/Texts.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

namespace {

// "Text files (*.txt)|*.txt;*.log" as "Text files (*.txt *.log)".
QStringList NameFilters(const QString& filter) {
    const QStringList parts = filter.split('|');
    QStringList filters;
    for (int i = 0; i + 1 < parts.size(); i += 2) {
        QString description = parts[i];
        if (description.endsWith(')')) description.truncate(description.lastIndexOf('('));
        QStringList masks = parts[i + 1].split(';', Qt::SkipEmptyParts);
        for (QString& mask : masks) {
            mask = mask.trimmed();
            if (mask == "*.*") mask = "*"; // many files have no extension here
        }
        filters << QString("%1 (%2)").arg(description.trimmed(), masks.join(' '));
    }
    return filters;
}

// "txt" of "*.txt;*.log"; nothing when the masks leave the extension open.
QString FirstExtension(const QString& filter, int filterIndex) {
    const QString mask = filter.section('|', 2 * filterIndex - 1, 2 * filterIndex - 1).section(';', 0, 0);
    const QString extension = mask.trimmed().mid(2);
    return mask.trimmed().startsWith("*.") && !extension.contains('*') && !extension.contains('?')
               ? extension
               : QString();
}

// Returns whether the name ends in one of the filter's file types. What follows a dot may be part of the
// name, as in "plan v1.2".
bool HasFileType(const QString& name, const QString& filter) {
    const QStringList parts = filter.split('|');
    for (int i = 1; i < parts.size(); i += 2)
        for (const QString& mask : parts[i].split(';', Qt::SkipEmptyParts))
            if (const QString end = mask.trimmed().mid(1);
                end.size() > 1 && !end.contains('*') && name.endsWith(end, Qt::CaseInsensitive))
                return true;
    return false;
}

// Leaves the keyboard in the field for the name while the list of matching files is open. Under Wayland, keys
// that are pressed while the focus moves to such a list or back are lost, and the list may open and close
// with every letter.
class MatchingFiles final : public QObject {
public:
    MatchingFiles(QFileDialog& dialog, QLineEdit& name, QAbstractItemView& list)
        : QObject(&dialog), name_(name), list_(&list) {
        // The dialog would block the mouse in a window that is not its own.
        list.setParent(&dialog, Qt::ToolTip | Qt::WindowDoesNotAcceptFocus);
        dialog.installEventFilter(this);
        name.installEventFilter(this);
        // The field's completer comes first again whenever the field gets the focus, and keeps events back.
        connect(qApp, &QApplication::focusChanged, this, [this](const QWidget*, const QWidget* now) {
            if (now == &name_) name_.installEventFilter(this);
        });
    }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (!list_ || !list_->isVisible()) return false;
        if (event->type() == QEvent::KeyPress && watched == &name_)
            return HandleKey(static_cast<QKeyEvent&>(*event));
        const bool leaves =
            watched == &name_ ? event->type() == QEvent::FocusOut
                              : event->type() == QEvent::MouseButtonPress || event->type() == QEvent::Move ||
                                    event->type() == QEvent::Resize || event->type() == QEvent::Hide;
        if (leaves) list_->hide();
        return false;
    }

private:
    bool HandleKey(QKeyEvent& key) {
        switch (key.key()) {
            case Qt::Key_Up:
            case Qt::Key_Down:
            case Qt::Key_PageUp:
            case Qt::Key_PageDown:
                QCoreApplication::sendEvent(list_, &key);
                return true;
            case Qt::Key_Escape:
                list_->hide();
                return true;
            case Qt::Key_Return: // The field already has the name of the list's current file.
            case Qt::Key_Enter:
            case Qt::Key_Tab:
                list_->hide();
                return false;
            default:
                return false;
        }
    }

    QLineEdit& name_;
    const QPointer<QAbstractItemView> list_; // belongs to the completer
};

void Prepare(QFileDialog& dialog) {
    // Qt's own dialog starts so small that types and dates are cut.
    constexpr QSize kSize(860, 560);
    constexpr int kTypeColumn = 2, kDateColumn = 3, kCellMargins = 16, kTypeLetters = 28;
    dialog.resize(dialog.size().expandedTo(kSize).boundedTo(dialog.screen()->availableSize()));
    const auto* files = dialog.findChild<QTreeView*>(QStringLiteral("treeView"));
    if (!files || files->header()->count() <= kDateColumn) return; // This is the desktop's dialog.
    const QString date =
        QLocale::system().toString(QDateTime({2028, 12, 28}, {20, 58, 58}), QLocale::ShortFormat);
    const int width = files->fontMetrics().horizontalAdvance(date) + kCellMargins;
    if (files->columnWidth(kDateColumn) < width) files->header()->resizeSection(kDateColumn, width);
    files->header()->resizeSection(kTypeColumn, files->fontMetrics().averageCharWidth() * kTypeLetters);
    // A slip of the mouse would move the user's files into another folder.
    for (const char* name : {"treeView", "listView"})
        if (auto* view = dialog.findChild<QAbstractItemView*>(QLatin1String(name)))
            view->setDragDropMode(QAbstractItemView::NoDragDrop);
    auto* name = dialog.findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
    if (name && name->completer()) new MatchingFiles(dialog, *name, *name->completer()->popup());
}

// Returns ".tar.gz" for "backup.tar.gz", and nothing for "plan v1.2" or "Letter to Dr. Smith".
QString ExtensionOf(const QString& name) {
    QString suffix = QMimeDatabase().suffixForFileName(name);
    if (suffix.isEmpty()) { // The system does not know all types, for example ".msg" and ".conf".
        static const QRegularExpression kShortWord(QStringLiteral("^[A-Za-z]{2,4}$"));
        suffix = QFileInfo(name).suffix();
        if (!kShortWord.match(suffix).hasMatch()) return {};
    }
    return '.' + suffix;
}

// Returns the extension that stays when the user types another name. ".bin" and the ".ext" of new pads name
// no type, so they are worth replacing.
QString LastingExtension(const QString& proposed) {
    const QString extension = ExtensionOf(proposed);
    return QStringList{".bin", ".ext"}.contains(extension, Qt::CaseInsensitive) ? QString() : extension;
}

QMimeType TypeOf(const QString& name) {
    return QMimeDatabase().mimeTypeForFile(name, QMimeDatabase::MatchExtension);
}

// Leaves the extension out of the selection, so that it stays when the user types another name. The desktops'
// own dialogs do the same.
void SelectBaseName(const QFileDialog& dialog) {
    auto* name = dialog.findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
    const qsizetype extension = name ? LastingExtension(name->text()).size() : 0;
    if (extension != 0) name->setSelection(0, static_cast<int>(name->text().size() - extension));
}

// Returns the name that the user meant if it was typed in front of the proposed extension.
QString WithoutExtraExtension(const QString& typed, const QString& proposed) {
    const QString extension = ExtensionOf(proposed);
    if (extension.isEmpty() || typed == proposed || !typed.endsWith(extension, Qt::CaseInsensitive))
        return typed;
    const QString name = typed.chopped(extension.size());
    if (name.isEmpty()) return proposed; // Only a folder was typed.
    const bool isReplaced = LastingExtension(proposed).isEmpty() || TypeOf(name) == TypeOf(proposed);
    return isReplaced && !ExtensionOf(name).isEmpty() ? name : typed; // "holiday.jpg.jpeg"
}

// While a path is typed, Qt selects each folder on the way to it. One that it has read only later would stay
// selected, and might be returned instead.
void DeselectFoldersOnTheWay(const QFileDialog& dialog) {
    const auto* name = dialog.findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
    const auto* folders = dialog.findChild<QAbstractItemView*>(QStringLiteral("listView"));
    if (name && folders) // This is not the desktop's dialog.
        QObject::connect(name, &QLineEdit::textEdited, folders, &QAbstractItemView::clearSelection);
}

}

bool TOpenDialog::Execute(QWidget* parent) {
    static QString lastFolder = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    // The dialog would propose the name of a missing folder as the file name.
    if (!QFileInfo(lastFolder).isDir()) lastFolder = QDir::homePath();

    const QStringList filters = NameFilters(filter);
    // The parent may be destroyed while the dialog is open, which deletes the dialog too.
    const QPointer<QFileDialog> dialog =
        new QFileDialog(parent, title, QFileInfo(initialDir).isDir() ? initialDir : lastFolder);
    dialog->setObjectName("fileDialog");
    Prepare(*dialog);
    dialog->setAcceptMode(Saves() ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    dialog->setFileMode(Saves()            ? QFileDialog::AnyFile
                        : allowMultiSelect ? QFileDialog::ExistingFiles
                                           : QFileDialog::ExistingFile);
    dialog->setOption(QFileDialog::DontConfirmOverwrite); // The name may not be complete yet.
    if (!filters.isEmpty()) {
        dialog->setNameFilters(filters);
        dialog->selectNameFilter(filters.value(filterIndex - 1));
    }
    if (!fileName.isEmpty()) {
        dialog->selectFile(fileName);
        if (Saves()) SelectBaseName(*dialog);
    }
    QObject::connect(dialog, &QFileDialog::filterSelected, [&](const QString& chosen) {
        const int index = static_cast<int>(filters.indexOf(chosen)) + 1;
        if (index == 0 || index == filterIndex) return;
        filterIndex = index;
        if (onTypeChange) onTypeChange();
    });

    const auto before = std::tuple(files, fileName, filterIndex);
    while (dialog && dialog->exec() == QDialog::Accepted && dialog) {
        files = dialog->selectedFiles();
        if (files.isEmpty() || (Saves() && !CompleteName(*dialog))) continue;
        fileName = files[0];
        lastFolder = QFileInfo(fileName).absolutePath();
        dialog->deleteLater();
        return true;
    }
    if (dialog) dialog->deleteLater();
    std::tie(files, fileName, filterIndex) = before;
    return false;
}

// Adds the extension that a typed name lacks. Returns false if that file exists and the user wants to keep
// it.
bool TOpenDialog::CompleteName(QWidget& dialog) {
    const QString proposed = QFileInfo(fileName).fileName();
    const QFileInfo typed(files[0]);
    const bool exists = typed.isFile(); // The user may have clicked on it.
    if (!exists) files[0] = typed.dir().filePath(WithoutExtraExtension(typed.fileName(), proposed));
    const QString chosen = FirstExtension(filter, filterIndex), suffix = QFileInfo(files[0]).suffix();
    const bool isComplete = chosen.isEmpty() ? !suffix.isEmpty()
                                             : HasFileType(files[0], filter) ||
                                                   suffix.compare(defaultExtension, Qt::CaseInsensitive) == 0;
    if (!isComplete && !defaultExtension.isEmpty())
        files[0] += '.' + (chosen.isEmpty() ? defaultExtension : chosen);
    // After another type was chosen, the caller completes the name.
    const QString type = filter.section('|', 2 * filterIndex - 2, 2 * filterIndex - 1);
    if (defaultExtension.isEmpty() && !exists && ExtensionOf(files[0]).isEmpty() &&
        (chosen.isEmpty() || HasFileType(proposed, type)))
        files[0] += LastingExtension(proposed);
    if (!confirmsOverwrite || !QFileInfo::exists(files[0])) return true;
    const std::string question = FormatText(Text::TheFileAlreadyExistsDo, files[0].toStdString());
    return ShowConfirmation(&dialog, {.text = question,
                                      .buttons = Buttons::YesNo,
                                      .icon = PromptIcon::Warning,
                                      .preset = Answer::No}) == Answer::Yes;
}

QString BrowseForFolder(const QString& title, const QString& initialPath, QWidget* owner) {
    const QPointer<QFileDialog> dialog =
        new QFileDialog(owner, title, QFileInfo(initialPath).isDir() ? initialPath : QDir::homePath());
    dialog->setObjectName("folderDialog");
    Prepare(*dialog);
    DeselectFoldersOnTheWay(*dialog);
    dialog->setFileMode(QFileDialog::Directory);
    dialog->setOption(QFileDialog::ShowDirsOnly);
    const bool accepted = dialog->exec() == QDialog::Accepted;
    if (!dialog) return {};
    dialog->deleteLater();
    return accepted ? dialog->selectedFiles().value(0) : QString();
}

}
