#pragma once

#include <QBoxLayout>
#include <QLineEdit>
#include <functional>
#include <unordered_map>

#include "ui/tree/XTreeView.h"

class QAbstractButton;
class QLabel;
class QPushButton;

namespace mailer {
class Settings;
}

// What the dialogs of this module are built from.
namespace mailer::backup {

template <class Control, class... Arguments>
Control* Add(QBoxLayout* layout, const char* name, Arguments&&... arguments) {
    auto* control = new Control(std::forward<Arguments>(arguments)...);
    control->setObjectName(QLatin1String(name));
    layout->addWidget(control);
    return control;
}

// Returns the layout of a new, parentless page.
QVBoxLayout* NewPage(const char* name);
QHBoxLayout* AddRow(QBoxLayout* layout, bool indented = false);
// The text is wrapped and shown literally.
QLabel* AddText(QBoxLayout* layout, const char* name, const QString& text = {});
QLabel* AddHeading(QBoxLayout* layout, const char* name, const QString& text = {});
QPushButton* AddButton(QBoxLayout* layout, const char* name, const QString& caption,
                       std::function<void()> action);
// Adds a caption and a text field to a row.
QLineEdit* AddField(QBoxLayout* row, const char* name, const QString& caption);
void EnableWith(QAbstractButton* master, const std::vector<QWidget*>& dependents);

// Asks for an archive and puts its path into the field. Returns false if the user cancels.
enum class ArchiveUse { Write, Update };
bool BrowseForArchive(QLineEdit& field, ArchiveUse use, Settings& settings);
// Returns the path in a field. A relative one is taken from the folder where BrowseForArchive starts, because
// the user can't know the program's working directory.
QString ArchivePathIn(const QLineEdit& field, const Settings& settings);

// The check box and the two fields for an archive's password, with a note on what it protects.
class PasswordBox final : public QWidget {
public:
    PasswordBox();
    void Set(bool on, const std::string& password);
    bool IsOn() const;
    std::string Password() const;
    // Returns false, after telling the user, if the password is empty or not confirmed.
    bool Check(const QString& notConfirmed);

private:
    QAbstractButton* on_;
    QLineEdit *password_, *confirmation_;
};

// A tree of folder names with check boxes.
class TMLVGrid final : public TXTreeView {
public:
    TMLVGrid();
    // A checkable node starts checked.
    TreeNode AddNode(TreeNode parent, const std::string& name, bool checkable);
    void Clear();

private:
    class Names;
    std::unordered_map<TreeNode, QString> names_;
};

}
