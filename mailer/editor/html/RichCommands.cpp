#include "editor/html/RichCommands.h"

#include <QGuiApplication>
#include <QTextList>
#include <QTextTable>

#include "editctl/buffer/CalculationErrors.h"
#include "editor/controls/TextFiles.h"
#include "editor/html/Dialogs.h"
#include "editor/html/Links.h"
#include "editor/html/RichEdit.h"
#include "editor/html/TextNames.h"
#include "ui/base/Clipboard.h"
#include "ui/base/Lng.h"
#include "ui/definitions/Properties.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/widgets/DragAndDrop.h"

namespace mailer::editor {

namespace {

constexpr int kLargestFontSize = 500;
constexpr int kHeadingSizes[] = {16, 14, 13};

// A piece of a selection with one format.
struct Run {
    QTextCursor text;
    QTextCharFormat format;
};

std::vector<Run> RunsOf(const QTextCursor& selection) {
    std::vector<Run> runs;
    const int start = selection.selectionStart(), end = selection.selectionEnd();
    for (QTextBlock block = selection.document()->findBlock(start); block.isValid() && block.position() < end;
         block = block.next())
        for (auto item = block.begin(); !item.atEnd(); ++item) {
            const QTextFragment fragment = item.fragment();
            const int from = std::max(fragment.position(), start),
                      to = std::min(fragment.position() + fragment.length(), end);
            if (from >= to || fragment.charFormat().isImageFormat()) continue;
            Run& run = runs.emplace_back(Run{QTextCursor(block), fragment.charFormat()});
            run.text.setKeepPositionOnInsert(true);
            run.text.setPosition(from);
            run.text.setPosition(to, QTextCursor::KeepAnchor);
        }
    return runs;
}

// Applies `change` to the format of the selected text, or else of what is typed next.
void ChangeFormats(RichEdit& editor, const std::function<QTextCharFormat(QTextCharFormat)>& change) {
    editor.Edit([&](QTextCursor& cursor) {
        if (!cursor.hasSelection()) return cursor.setCharFormat(change(cursor.charFormat()));
        cursor.beginEditBlock();
        for (Run& run : RunsOf(cursor)) run.text.setCharFormat(change(run.format));
        cursor.endEditBlock();
    });
}

// Links stay links.
void ResetStyle(RichEdit& editor) {
    ChangeFormats(editor, [&](const QTextCharFormat& format) {
        return format.anchorHref().isEmpty() ? QTextCharFormat()
                                             : LinkFormat(format.anchorHref(), editor.Look().link);
    });
}

void SetColor(RichEdit& editor, QTextFormat::Property property, const std::optional<ColorValue>& color) {
    ChangeFormats(editor, [&](QTextCharFormat format) {
        color ? format.setProperty(property, QBrush(QColor::fromRgb(color->rgb)))
              : format.clearProperty(property);
        return format;
    });
}

void SetFont(RichEdit& editor, EditCommand command, const TProperty* source) {
    const TextFormatting now = editor.GetFormatting();
    const auto isOn = [&](bool isOnNow) { return source ? source->GetBool() : !isOnNow; };
    QTextCharFormat format;
    if (command == EditCommand::Bold) format.setFontWeight(isOn(now.isBold) ? QFont::Bold : QFont::Normal);
    if (command == EditCommand::Italic) format.setFontItalic(isOn(now.isItalic));
    if (command == EditCommand::Underline) format.setFontUnderline(isOn(now.isUnderlined));
    if (source && command == EditCommand::FontName && !source->GetText(FontPart::Name).empty())
        format.setFontFamilies({QString::fromStdString(source->GetText(FontPart::Name))});
    if (source && command == EditCommand::FontSize && source->GetInt(FontPart::Size) > 0)
        format.setFontPointSize(std::min<int>(source->GetInt(FontPart::Size), kLargestFontSize));
    if (source && command == EditCommand::TextStyle) {
        const auto heading = static_cast<std::size_t>(source->GetInt() - 1);
        if (heading >= std::size(kHeadingSizes)) return ResetStyle(editor);
        format.setFontFamilies({"Arial"});
        format.setFontPointSize(kHeadingSizes[heading]);
    }
    editor.Edit([&](QTextCursor& cursor) { cursor.mergeCharFormat(format); });
}

void ChangeCase(RichEdit& editor, EditCommand command) {
    const QTextCursor caret = editor.textCursor();
    const int anchor = caret.anchor(), position = caret.position(),
              length = editor.Document().characterCount();
    std::vector<Run> runs = RunsOf(editor.WordAtCaret(false));
    if (runs.empty()) return;
    const QString first = runs.front().text.selectedText();
    const bool raises = command == EditCommand::Uppercase ||
                        (command == EditCommand::InvertCase && first.left(1) != first.left(1).toUpper());
    editor.Edit([&](QTextCursor& cursor) {
        cursor.beginEditBlock();
        // Going backwards keeps the earlier runs in place.
        for (auto run = runs.rbegin(); run != runs.rend(); ++run) {
            QString text = raises ? run->text.selectedText().toUpper() : run->text.selectedText().toLower();
            if (command == EditCommand::Capitalize && run + 1 == runs.rend()) {
                const int size = text.front().isHighSurrogate() ? 2 : 1;
                text.replace(0, size, text.left(size).toUpper());
            }
            run->text.insertText(text, run->format);
        }
        cursor.endEditBlock();
        const int growth = anchor == position ? 0 : editor.Document().characterCount() - length;
        cursor.setPosition(
            std::min(anchor + (anchor > position ? growth : 0), editor.Document().characterCount() - 1));
        if (anchor != position)
            cursor.setPosition(position + (anchor > position ? 0 : growth), QTextCursor::KeepAnchor);
    });
}

void Evaluate(RichEdit& editor) {
    const QTextCursor cursor = editor.textCursor();
    QTextCursor source = cursor;
    if (!source.hasSelection()) {
        const QString before = cursor.block().text().left(cursor.positionInBlock());
        qsizetype start = before.size();
        while (start > 0 && !before[start - 1].isSpace()) --start;
        source.setPosition(cursor.block().position() + static_cast<int>(start), QTextCursor::KeepAnchor);
    }
    QString expression = WithoutReservedCharacters(source.selectedText()).simplified();
    if (expression.isEmpty()) return;
    if (expression.size() < 2 || expression.endsWith(u'=')) source.setPosition(source.selectionEnd());
    if (expression.endsWith(u'=')) expression.chop(1);
    const auto result = editctl::CalculateArithmetic(expression.toStdString());
    if (const auto* error = std::get_if<editctl::CalculationError>(&result))
        return ShowError(&editor, Error(editctl::Explain(*error)));
    editor.Edit([&](QTextCursor& caret) {
        source.insertText(QString::fromStdString(std::get<std::string>(result)));
        caret = source;
    });
}

// Paragraphs that already are such a list become ordinary ones again.
void ToggleList(QTextCursor& cursor, bool isNumbered) {
    const QTextList* list = cursor.currentList();
    const bool removes = list && (list->format().style() < QTextListFormat::ListSquare) == isNumbered;
    if (!removes) {
        QTextListFormat format;
        format.setStyle(isNumbered ? QTextListFormat::ListDecimal : QTextListFormat::ListDisc);
        format.setIndent(list ? list->format().indent() : 1);
        cursor.createList(format);
        return;
    }
    cursor.beginEditBlock();
    for (QTextBlock block = cursor.document()->findBlock(cursor.selectionStart());
         block.isValid() && block.position() <= cursor.selectionEnd(); block = block.next()) {
        QTextBlockFormat format = block.blockFormat();
        format.setObjectIndex(-1);
        QTextCursor(block).setBlockFormat(format);
    }
    cursor.endEditBlock();
}

void InsertRule(QTextCursor& cursor) {
    const QTextBlockFormat paragraph = cursor.blockFormat();
    QTextBlockFormat rule;
    SetQuoteLevel(rule, QuoteLevelOf(paragraph));
    rule.setProperty(QTextFormat::BlockTrailingHorizontalRulerWidth,
                     QTextLength(QTextLength::PercentageLength, 100));
    cursor.beginEditBlock();
    cursor.removeSelectedText();
    cursor.atBlockStart() ? cursor.setBlockFormat(rule) : cursor.insertBlock(rule);
    cursor.insertBlock(paragraph);
    cursor.endEditBlock();
}

// An empty address removes the link from the text.
void EditLink(RichEdit& editor) {
    QTextCursor link = editor.textCursor();
    if (!link.hasSelection())
        if (const QTextCursor around = SelectLink(editor.Document(), link.position()); around.hasSelection())
            link = around;
    const QString text = link.selectedText().replace(QChar::ObjectReplacementCharacter, u'□');
    const QString target =
        link.hasSelection() ? LinkTargetOf(editor.Document(), link.selectionStart()) : QString();
    const bool isInternal = target.startsWith(u'#');
    const std::optional<LinkChoice> choice =
        AskForLink(&editor,
                   {text, isInternal ? QString() : target,
                    isInternal ? target : link.charFormat().anchorNames().value(0)},
                   AnchorNames(editor.Document()));
    if (!choice || choice->text.isEmpty()) return;

    link.beginEditBlock();
    const QTextCharFormat plain = WithoutLink(link.charFormat());
    if (!link.hasSelection()) {
        const int start = link.position();
        link.insertText(WithoutReservedCharacters(choice->text));
        link.setPosition(start, QTextCursor::KeepAnchor);
    }
    for (Run& run : RunsOf(link)) run.text.setCharFormat(WithoutLink(run.format));
    QTextCharFormat format =
        choice->url.isEmpty() ? QTextCharFormat() : LinkFormat(WithScheme(choice->url), editor.Look().link);
    if (choice->url.isEmpty()) format.setAnchorHref({});
    if (!choice->name.isEmpty()) {
        format.setAnchor(true);
        format.setAnchorNames({choice->name});
    }
    link.mergeCharFormat(format);
    link.endEditBlock();
    link.setPosition(link.selectionEnd());
    if (!plain.isImageFormat()) link.setCharFormat(plain);
    editor.setTextCursor(link);
}

void EditBackground(RichEdit& editor) {
    RichDocument& document = editor.Document();
    const Picture* picture = document.FindPicture(document.background.picture);
    const std::optional<BackgroundChoice> choice = AskForBackground(
        &editor, {document.background.color, picture ? std::optional(*picture) : std::nullopt,
                  document.background.isTiled});
    if (choice)
        editor.SetBackground({choice->color,
                              choice->picture ? document.AddPicture(*choice->picture) : QString(),
                              choice->isTiled});
}

void EditTable(RichEdit& editor) {
    const QPointer<QTextTable> table = editor.textCursor().currentTable();
    if (!table) return;
    if (const std::optional<TableLook> look = AskForTableLook(&editor, ReadTable(*table)); look && table)
        editor.Edit([&](QTextCursor&) { WriteTable(*table, *look); });
}

}

bool GetRichState(const RichEdit& editor, EditState state) {
    switch (state) {
        case EditState::InsertMode:
        case EditState::AutoWrap:
        case EditState::AutoFormat:
            return true;
        case EditState::AutoSpell:
            return editor.Spelling().IsActive();
        case EditState::CanPaste:
            return true; // The clipboard is not read for this.
        case EditState::CanUndo:
            return editor.Document().isUndoAvailable();
        case EditState::CanRedo:
            return editor.Document().isRedoAvailable();
        case EditState::InTable:
            return editor.textCursor().currentTable() != nullptr;
        default:
            return false;
    }
}

void RunRichCommand(RichEdit& editor, EditCommand command, const TProperty* source) {
    switch (command) {
        case EditCommand::InsertDate:
            return editor.InsertText(CurrentDateText());
        case EditCommand::InsertTime:
            return editor.InsertText(CurrentTimeText());
        case EditCommand::Evaluate:
            return Evaluate(editor);
        case EditCommand::AlignLeft:
            return editor.setAlignment(Qt::AlignLeft);
        case EditCommand::AlignRight:
            return editor.setAlignment(Qt::AlignRight);
        case EditCommand::AlignCenter:
            return editor.setAlignment(Qt::AlignHCenter);
        case EditCommand::AlignJustify:
            return editor.setAlignment(Qt::AlignJustify);
        case EditCommand::Undo:
        case EditCommand::Redo:
            return editor.UndoOrRedo(command == EditCommand::Redo);
        case EditCommand::Copy:
            return editor.copy();
        case EditCommand::Cut:
            return editor.CutSelection();
        case EditCommand::Paste:
            if (ReadClipboard()) editor.paste();
            return;
        case EditCommand::PasteNoFormat:
            if (const QMimeData* data = ReadClipboard(); data && !DroppedFiles(*data).isEmpty())
                return editor.paste(); // The text of copied files is only their paths.
            return editor.InsertText(ReadClipboardText());
        case EditCommand::Delete:
            return editor.Edit(&QTextCursor::removeSelectedText);
        case EditCommand::SelectAll:
            return editor.selectAll();
        case EditCommand::WriteSelection:
            return SaveTextToFile(&editor, editor.GetSelText());
        case EditCommand::InsertFile:
            if (const std::optional<QString> text = AskForTextFile(&editor, false)) editor.InsertText(*text);
            return;
        case EditCommand::Find:
            return editor.Search().ShowFindDialog();
        case EditCommand::Replace:
            return editor.Search().ShowReplaceDialog();
        case EditCommand::FindPrevious:
        case EditCommand::FindNext:
            return editor.Search().FindNext(command == EditCommand::FindPrevious);
        case EditCommand::Uppercase:
        case EditCommand::Lowercase:
        case EditCommand::InvertCase:
        case EditCommand::Capitalize:
            return ChangeCase(editor, command);
        case EditCommand::Bold:
        case EditCommand::Italic:
        case EditCommand::Underline:
        case EditCommand::FontName:
        case EditCommand::FontSize:
        case EditCommand::TextStyle:
            return SetFont(editor, command, source);
        case EditCommand::StandardFont:
            return ResetStyle(editor);
        case EditCommand::TextColor:
            return SetColor(editor, QTextFormat::ForegroundBrush, source ? source->GetColor() : std::nullopt);
        case EditCommand::BackgroundColor:
            return SetColor(editor, QTextFormat::BackgroundBrush, source ? source->GetColor() : std::nullopt);
        case EditCommand::Picture:
            editor.InsertPicture(AskForPicture(&editor, Lng(NamedText::HeInsertPicture)));
            return;
        case EditCommand::Link:
            return EditLink(editor);
        case EditCommand::DocumentBackground:
            return EditBackground(editor);
        case EditCommand::HorizontalLine:
            return editor.Edit(InsertRule);
        case EditCommand::Bullets:
        case EditCommand::Numbers:
            return editor.Edit(
                [&](QTextCursor& cursor) { ToggleList(cursor, command == EditCommand::Numbers); });
        case EditCommand::InsertTable:
            if (const std::optional<QSize> size = AskForTableSize(&editor))
                editor.Edit([&](QTextCursor& cursor) { InsertTable(cursor, size->height(), size->width()); });
            return;
        case EditCommand::TableProperties:
            return EditTable(editor);
        default:
            return editor.Edit([&](QTextCursor& cursor) { RunTableCommand(cursor, command); });
    }
}

}
