#pragma once

#include <QObject>
#include <QString>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "editor/controls/EditCtl.h"
#include "ui/definitions/Identifiers.h"

class QMenu;
class QWidget;

namespace mailer {
class TInputHistory;
class TProperty;
class TPropertyCollection;
}

// Editors for windows other than the message editor, such as the template editor and the quick reply. A host
// asks for one by name, and switches the format by asking for another. Main thread only.
//
//     driver_ = CreateEditDriver("txt", commands);
//     layout->addWidget(&driver_->GetControl());
//     OfferDriverCommands(*driver_, *commands);
//     driver_->ExecuteCommand(property); // for every command that the host does not handle itself
namespace mailer::editor {

class TEditDriver : public QObject {
    Q_OBJECT
public:
    // Supplies the history of the search dialogs. May stay unset.
    std::function<std::shared_ptr<TInputHistory>()> getHistory;

    virtual bool IsHtml() const = 0;
    // Returns the commands that only some drivers have and this one does.
    virtual std::vector<NameId> GetCommands() const = 0;

    // The host puts the widget into its layout; the driver deletes it.
    virtual QWidget& GetControl() = 0;
    virtual editctl::SpellTarget& Spelling() = 0;
    // The menu is not owned. A slot of BeforePopup may set it.
    virtual void SetPopupMenu(QMenu* menu) = 0;
    // `profile` is the storage id of a viewer profile, or 0 for the generic one.
    virtual void SetProfile(std::uint32_t profile) = 0;

    // Replaces the document by literal text, and clears the undo history and the modified state.
    virtual void SetText(const QString& text) = 0;
    // Returns the document as plain text with CR LF between lines.
    virtual QString GetText() const = 0;
    // Returns the document as text or HTML, with its pictures.
    virtual TEditContent GetContent() const = 0;
    // Replaces the document by the richest version that the driver can show, converting it if necessary.
    virtual void SetContent(const TEditContent& content) = 0;

    // Inserts literal text in place of the selection.
    virtual void InsertText(const QString& text) = 0;
    // Returns false if the driver has no pictures or cannot read the file.
    virtual bool InsertPictureFile(const std::filesystem::path&) { return false; }
    virtual bool InsertPictureData(const std::string& /*bytes*/) { return false; }
    // Lets the user paste and drop only text, for a host that uses nothing but GetText.
    virtual void TakeOnlyText() {}
    virtual QString GetSelText() const = 0;
    virtual QString GetWordAtCaret() const = 0;
    // Replaces the selection, or else the word at the caret.
    virtual void ReplaceWord(const QString& text) = 0;
    // An offset counts the UTF-16 units of GetText.
    virtual qsizetype GetCaretOffset() const = 0;
    virtual void SetCaretOffset(qsizetype offset) = 0;

    // `source` holds the chosen value of a command such as FontName. A driver ignores the commands that it
    // does not have.
    virtual void ExecCommand(EditCommand command, const TProperty* source = nullptr) = 0;
    // Runs a command of the host. Returns false if it is none of a text's.
    bool ExecuteCommand(const TProperty& command);

    virtual bool GetState(EditState state) const = 0;
    virtual void SetState(EditState state, bool on) = 0;
    virtual bool HasSelection() const = 0;
    virtual bool IsModified() const = 0;
    // Marks the document as saved, and discards the undo history.
    virtual void SetUnmodified() = 0;

signals:
    void Changed();
    // The selection or the caret has moved.
    void SelectionChanged();
    // The word is the misspelled one at the caret, or empty.
    void BeforePopup(const QString& misspelledWord);
    // The link is outside text.
    void LinkClicked(const QString& link);
};

// `commands` belongs to the host and may be null; a driver shows the formatting at the caret in it.
using EditDriverFactory = std::function<std::unique_ptr<TEditDriver>(TPropertyCollection* commands)>;

// Call it at start-up with what the driver's GetCommands returns. It replaces a driver of the same key. "txt"
// is always registered.
void RegisterEditDriver(std::string key, std::vector<NameId> commands, EditDriverFactory factory);

bool HasEditDriver(std::string_view key);

// Keys are compared without regard to case. Returns null for an unknown one.
std::unique_ptr<TEditDriver> CreateEditDriver(std::string_view key, TPropertyCollection* commands = nullptr);

// Shows and enables the driver's own commands, and hides and disables those of the other drivers.
void OfferDriverCommands(const TEditDriver& driver, TPropertyCollection& commands);

}
