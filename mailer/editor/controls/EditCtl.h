#pragma once

#include <QObject>
#include <QPoint>
#include <QStringList>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "editctl/spelling/SpellTarget.h"
#include "editor/draft/Draft.h"
#include "templates/EditorTemplate.h"
#include "ui/definitions/Identifiers.h"

class QMenu;
class QWidget;

namespace mailer {
class IPropertyClient;
class TDropTarget;
class TInputHistory;
class TProperty;
class TPropertyCollection;
}

// The message editor reaches its text only through TEditCtl. Main thread only.
namespace mailer::editor {

// The numbers are stored in the setting "Editor/Format" and used by templates.
enum class EditorKind { PlainText = 0, PlainRichText = 1, HtmlAndPlain = 2, HtmlOnly = 3 };

enum class EditFeature {
    Fonts,
    HtmlAlign,
    HtmlObjects,
    Redo,
    PasteFormatted,
    AutoFormat,
    Wrapping,
    BlockTypes,
    Pictures
};

// A kind ignores the commands that it does not have.
enum class EditCommand {
    InsertDate,
    InsertTime,
    Evaluate,
    AlignLeft,
    AlignRight,
    AlignCenter,
    AlignJustify,
    Undo,
    Redo,
    Copy,
    Cut,
    Paste,
    PasteNoFormat,
    PasteFormatted,
    PasteQuoted,
    Delete,
    SelectAll,
    WriteSelection,
    InsertFile,
    InsertFileQuoted,
    Find,
    Replace,
    FindPrevious,
    FindNext,
    Uppercase,
    Lowercase,
    InvertCase,
    Capitalize,
    // Only rich kinds have the rest.
    Bold,
    Italic,
    Underline,
    FontName,
    FontSize,
    TextStyle,
    StandardFont,
    TextColor,
    BackgroundColor,
    Picture,
    Link,
    DocumentBackground,
    HorizontalLine,
    Bullets,
    Numbers,
    InsertTable,
    TableProperties,
    DeleteColumn,
    DeleteRow,
    InsertColumnLeft,
    InsertColumnRight,
    InsertRowBelow,
    InsertRowAbove,
    MergeCells,
    SplitCell,
};

// The id of a command of the windows' definitions, and what it does to the text.
struct EditCommandRow {
    NameId id;
    EditCommand command;
    std::optional<EditFeature> needs = {};
};
std::span<const EditCommandRow> EditCommandTable();
// Returns nothing if the id is none of a text command's.
std::optional<EditCommand> FindEditCommand(NameId id);

// The last four can only be read.
enum class EditState {
    InsertMode,
    AutoWrap,
    AutoFormat,
    Justify,
    AutoSpell,
    CanUndo,
    CanRedo,
    CanPaste,
    InTable
};

// The values are those of the command "BlockType".
enum class BlockType { Stream = 0, Lines = 1, Column = 2 };

// The formatting at the caret of a rich text.
struct TextFormatting {
    QString fontName;
    int fontSize = 0; // in points
    bool isBold = false, isItalic = false, isUnderlined = false;
    NameId alignment = 0; // a value of the command "HtmlAlign"
};
// Sets the values of the formatting commands.
void ShowFormatting(const TextFormatting& formatting, TPropertyCollection& commands,
                    const IPropertyClient* except = nullptr);

// The commands that apply only while the caret is in a table.
inline constexpr NameId kTableCommands[] = {"DelCol"_id,     "DelRow"_id,     "InsertColL"_id,
                                            "InsertColR"_id, "InsertRowD"_id, "InsertRowU"_id,
                                            "MergeCell"_id,  "SplitCell"_id,  "meHtmlTableProp"_id};

// What an edit control asks of its window.
class EditHost {
public:
    // Returns the initials that go before the ">" of quoted lines.
    virtual QString GetQuotePrefix() const = 0;
    virtual std::shared_ptr<TInputHistory> GetHistory() const = 0;
    virtual QString GetSubject() const { return {}; }

protected:
    ~EditHost() = default;
};

class TEditCtl : public QObject {
    Q_OBJECT
public:
    virtual EditorKind Kind() const = 0;
    bool IsHtml() const { return Kind() >= EditorKind::HtmlAndPlain; }
    virtual bool HasFeature(EditFeature feature) const = 0;

    // The window puts the widget into its layout; this object deletes it.
    virtual QWidget& GetControl() = 0;
    virtual TDropTarget& GetDropTarget() = 0;
    virtual editctl::SpellTarget& Spelling() = 0;
    virtual void SetPopupMenu(QMenu* menu) = 0;
    // `profile` is the storage id of a viewer profile, or 0 for the generic one.
    virtual void SetViewProfile(std::uint32_t profile) = 0;

    // Changes with every change of the content. The window compares it with its value at the last save, so
    // saving never touches the control or its undo history.
    virtual std::uint64_t GetRevision() const = 0;

    // These replace the whole content and clear the undo history. The text of SetText is literal.
    virtual void SetText(const QString& text) = 0;
    virtual void LoadFromTemplate(const templates::TEditorTemplate::Applied& applied) = 0;
    // Only for HTML kinds. Pictures are taken from the parts of `message`, never from files.
    virtual void LoadHtml(std::string_view /*html*/, const TMsgContent& /*message*/) {}
    virtual void TakeContentFrom(const TEditCtl& other) = 0;

    // Returns the content as plain text with CR LF between lines.
    virtual QString GetText() const = 0;
    // Returns the content for the assembly. It must not refer to the control, because a worker reads it.
    virtual TEditContent GetContent() const = 0;
    // Returns true if the text shows this part of the loaded or quoted message as a picture.
    virtual bool IsInlinePicture(const TAttach&) const { return false; }
    // Returns the size of all pictures in the text.
    virtual std::uint64_t GetPictureBytes() const { return 0; }
    // Returns the files that the template names as pictures and that could not be read.
    virtual QStringList GetMissingPictures() const { return {}; }

    // Inserts literal text in place of the selection.
    virtual void InsertText(const QString& text) = 0;
    virtual void InsertQuotedText(const QString& text) = 0;
    enum class Placement { AtCaret, AsSignature, ReplaceAll };
    virtual void InsertTemplateText(const templates::TEditorTemplate::Applied& applied,
                                    Placement placement) = 0;
    // Returns the text's signature with its separator, or an empty text if there is none.
    virtual QString GetSignature() const = 0;
    // Ends the signature after so many characters. What follows is another text.
    virtual void LimitSignature(int length) = 0;
    // Replaces the signature by that of a control of the same kind, which may have none. The caret stays.
    virtual void TakeSignatureFrom(const TEditCtl& other) = 0;
    // `dropPoint` is where the file was dropped on the control, or null to replace the selection. Returns
    // false if the kind cannot show the file as a picture; the window then attaches it.
    virtual bool InsertPictureFile(const std::filesystem::path&, QPoint /*dropPoint*/) { return false; }
    virtual bool InsertPictureData(const std::string& /*bytes*/) { return false; }

    virtual bool HasSelection() const = 0;
    virtual QString GetSelText() const = 0;
    virtual QString GetLinkAtCaret() = 0;
    // Returns the selected text, or else the word at the caret. `upToSpaces` includes punctuation.
    virtual QString GetWordAtCaret(bool upToSpaces) const = 0;
    virtual void DeleteWordAtCaret(bool upToSpaces) = 0;

    // Counts the UTF-16 units of GetText before the caret.
    virtual qsizetype GetCaretOffset() const = 0;
    struct CaretPosition {
        int line, column; // from 0
    };
    // Returns nothing if the kind has no position to show.
    virtual std::optional<CaretPosition> GetCaretPosition() const = 0;
    virtual std::optional<TextFormatting> GetFormatting() const { return std::nullopt; }

    // `source` holds the chosen value of a command such as FontName.
    virtual void ExecCommand(EditCommand command, const TProperty* source = nullptr) = 0;
    virtual bool GetState(EditState state) const = 0;
    virtual void SetState(EditState state, bool on) = 0;
    // Return captions such as "Undo text typing", or an empty text if the kind has none.
    virtual std::string GetUndoCaption() const { return {}; }
    virtual std::string GetRedoCaption() const { return {}; }
    virtual BlockType GetBlockType() const { return BlockType::Stream; }
    virtual void SetBlockType(BlockType) {}

signals:
    void Changed();
    // The caret, the selection, the block type or an EditState has changed.
    void StateChanged();
    void BeforePopup();
    void BackTabPressed();
    // The link is outside text.
    void LinkClicked(const QString& link);
};

// Makes a kind available; the plain-text kind always is. Call it at start-up. An empty factory
// withdraws the kind.
using EditCtlFactory = std::function<std::unique_ptr<TEditCtl>(EditHost& host)>;
void RegisterEditorKind(EditorKind kind, EditCtlFactory factory);
std::vector<EditorKind> AvailableEditorKinds();
QString EditorKindName(EditorKind kind);

// Returns the plain-text kind for one that is not available. The host must outlive the result.
std::unique_ptr<TEditCtl> CreateEditControl(EditorKind kind, EditHost& host);

}
