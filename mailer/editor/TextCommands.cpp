#include "editor/TextCommands.h"

#include <QClipboard>
#include <QGuiApplication>
#include <algorithm>
#include <array>

#include "core/Ascii.h"
#include "editor/AttachmentPane.h"
#include "editor/MsgEditor.h"
#include "editor/controls/PlainTextEditCtl.h"
#include "message/text/Url.h"
#include "ui/base/Clipboard.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/headergrid/RichTextEditor.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/QrCodes.h"
#include "ui/shell/TemplateWindows.h"
#include "viewer/ViewerEnvironment.h"
#include "viewer/pictures/SmileyPicker.h"

namespace mailer::editor {

namespace {

using Pane = TMsgEditor::Pane;
using enum EditCommand;

constexpr struct StateRow {
    NameId id;
    EditState state;
    EditFeature needs;
} kStates[] = {{"AutoWrap"_id, EditState::AutoWrap, EditFeature::Wrapping},
               {"AutoFormat"_id, EditState::AutoFormat, EditFeature::AutoFormat},
               {"WrapJustify"_id, EditState::Justify, EditFeature::Wrapping}};

// Returns false if the command is none of a header field's.
bool EditField(TXTRichTextEditor& field, EditCommand command) {
    switch (command) {
        case Undo:
            field.undo();
            break;
        case Redo:
            field.redo();
            break;
        case Cut:
            field.cut();
            break;
        case Copy:
            field.copy();
            break;
        case Paste:
        case PasteNoFormat:
            if (ReadClipboard()) field.paste();
            break;
        case Delete:
            field.textCursor().removeSelectedText();
            break;
        case SelectAll:
            field.selectAll();
            break;
        default:
            return false;
    }
    return true;
}

bool OnlyReads(EditCommand command) {
    return std::ranges::count(std::array{Copy, SelectAll, WriteSelection, Find, FindNext, FindPrevious},
                              command) > 0;
}

}

const std::vector<Command<TextCommands>>& TextCommands::Table() {
    static const auto table = [] {
        std::vector<Command<TextCommands>> rows{{"BlockType"_id, &TextCommands::SetBlockType},
                                                {"HtmlAlign"_id, &TextCommands::Align},
                                                {"TextAlign"_id, &TextCommands::Align},
                                                {"meAddAddress"_id, &TextCommands::AddAddress},
                                                {"meCopyLink"_id, &TextCommands::CopyLink},
                                                {"meQuote"_id, &TextCommands::TakeFromOriginal},
                                                {"meQuoteWO"_id, &TextCommands::TakeFromOriginal},
                                                {"InsSmile"_id, &TextCommands::InsertSmiley},
                                                {"MakeQT"_id, &TextCommands::MakeQuickTemplate}};
        for (const EditCommandRow& row : EditCommandTable())
            // The alignments are values of "HtmlAlign" and "TextAlign", not properties of their own.
            if (row.command < AlignLeft || row.command > AlignJustify)
                rows.push_back({row.id, &TextCommands::Edit});
        for (const StateRow& row : kStates) rows.push_back({row.id, &TextCommands::SetState});
        for (const NameId id : QrCodes::kCommands) rows.push_back({id, &TextCommands::ShowQrCode});
        return rows;
    }();
    return table;
}

TextCommands::TextCommands(TMsgEditor& editor)
    : editor_(editor), runner_(*this, editor.Commands(), Table()), captions_(editor.Commands()) {
    connect(&editor, &TMsgEditor::BodyReplaced, this, &TextCommands::OfferFeatures);
    connect(&editor, &TMsgEditor::StateChanged, this, &TextCommands::ShowState);
}

void TextCommands::OfferFeatures() {
    TPropertyCollection& commands = editor_.Commands();
    const auto offer = [&](NameId id, EditFeature feature) {
        commands.SetVisible({id}, editor_.Body().HasFeature(feature));
    };
    for (const EditCommandRow& row : EditCommandTable())
        if (row.needs) offer(row.id, *row.needs);
    for (const StateRow& row : kStates) offer(row.id, row.needs);
    offer("BlockType"_id, EditFeature::BlockTypes);
    offer("TextAlign"_id, EditFeature::Wrapping);
    offer("HtmlAlign"_id, EditFeature::HtmlAlign);
}

void TextCommands::ShowState() {
    TPropertyCollection& commands = editor_.Commands();
    TEditCtl& body = editor_.Body();
    const Pane pane = editor_.FocusedPane();
    const TXTRichTextEditor* field = pane == Pane::Header ? editor_.Header().Editor() : nullptr;
    const editctl::TPlainEdW* original = pane == Pane::Original ? editor_.OriginalPane() : nullptr;
    const bool hasSelection = field      ? !field->Selection().IsEmpty()
                              : original ? original->HasSelection()
                                         : body.HasSelection();

    const auto* codes = editor_.GetServices().interfaces.Find<QrCodes>();
    const std::string selected = hasSelection ? SelectedText() : "";
    for (const NameId id : QrCodes::kCommands)
        commands.SetEnabled({id}, codes && codes->Accepts(id, selected));
    commands.SetEnabled({"Copy"_id}, hasSelection);
    commands.SetEnabled({"CopyTo"_id}, hasSelection && !field);
    commands.SetEnabled({"MakeQT"_id}, pane == Pane::Body && hasSelection);
    commands.SetEnabled({"Cut"_id, "Delete"_id}, hasSelection && !original);
    commands.SetEnabled({"Paste"_id, "QPaste"_id, "PasteFormat"_id, "PasteNoFormat"_id, "Replace"_id,
                         "Quick"_id, "InsCookie"_id},
                        !original);
    commands.SetEnabled({"Undo"_id},
                        field ? field->document()->isUndoAvailable() : body.GetState(EditState::CanUndo));
    commands.SetEnabled({"Redo"_id},
                        field ? field->document()->isRedoAvailable() : body.GetState(EditState::CanRedo));
    captions_.Set("Undo"_id, field ? "" : body.GetUndoCaption());
    captions_.Set("Redo"_id, field ? "" : body.GetRedoCaption());
    commands.SetVisible({"meQuote"_id, "meQuoteWO"_id}, original != nullptr);
    const LinkTarget::Kind link =
        pane == Pane::Body ? ClassifyLink(body.GetLinkAtCaret().toStdString()).kind : LinkTarget::Kind::None;
    commands.SetVisible({"meCopyLink"_id}, link != LinkTarget::Kind::None);
    commands.SetVisible({"meAddAddress"_id}, link == LinkTarget::Kind::Mail);

    for (const NameId id : kTableCommands) commands.SetEnabled({id}, body.GetState(EditState::InTable));
    if (const std::optional<TextFormatting> formatting = body.GetFormatting())
        ShowFormatting(*formatting, commands, &runner_);
    for (const StateRow& row : kStates) commands.SetBool(row.id, body.GetState(row.state), &runner_);
    commands.SetInt("BlockType"_id, static_cast<int>(original ? BlockTypeOf(*original) : body.GetBlockType()),
                    &runner_);
}

void TextCommands::Edit(TProperty& property) {
    const EditCommand command = *FindEditCommand(property.Id());
    const Pane pane = editor_.FocusedPane();
    if (TXTRichTextEditor* field = editor_.Header().Editor();
        pane == Pane::Header && field && EditField(*field, command))
        return;
    if (pane == Pane::Original && OnlyReads(command))
        return RunPlainTextCommand(*editor_.OriginalPane(), command);
    if (pane == Pane::Attachments && command == SelectAll) return editor_.Attachments().SelectAll();
    // Focusing the text shows its formatting in the commands, which would replace a chosen font or size.
    const bool takesValue = command >= Bold;
    if (!takesValue) editor_.Focus({});
    editor_.SharedBody()->ExecCommand(command, &property);
    if (takesValue) editor_.Focus({});
}

void TextCommands::Align(TProperty& choice) {
    // The value is the id of the command for the alignment.
    if (const std::optional<EditCommand> command = FindEditCommand(static_cast<NameId>(choice.GetInt())))
        editor_.Body().ExecCommand(*command);
}

void TextCommands::SetState(TProperty& state) {
    editor_.Body().SetState(std::ranges::find(kStates, state.Id(), &StateRow::id)->state, state.GetBool());
}

void TextCommands::SetBlockType(TProperty& choice) {
    const auto type = static_cast<BlockType>(choice.GetInt());
    if (editor_.FocusedPane() == Pane::Original)
        SetBlockTypeOf(*editor_.OriginalPane(), type);
    else
        editor_.Body().SetBlockType(type);
}

void TextCommands::TakeFromOriginal(TProperty& command) {
    const editctl::TPlainEdW* original = editor_.OriginalPane();
    if (!original) return;
    const QString text = original->HasSelection() ? original->GetSelText() : original->GetText();
    if (command.Id() == "meQuote"_id)
        editor_.Body().InsertQuotedText(text);
    else
        editor_.Body().InsertText(text);
    editor_.Focus({});
}

void TextCommands::CopyLink(TProperty&) {
    QGuiApplication::clipboard()->setText(editor_.Body().GetLinkAtCaret());
}

void TextCommands::AddAddress(TProperty&) {
    const auto link = ParseURL(ClassifyLink(editor_.Body().GetLinkAtCaret().toStdString()).url);
    const auto* mail = dynamic_cast<const TURLMailTo*>(link.get());
    auto* contacts = editor_.GetServices().interfaces.Find<ContactWindows>();
    if (mail && contacts) contacts->AddAddresses(&editor_, &editor_.Account(), mail->to);
}

void TextCommands::InsertSmiley(TProperty&) {
    auto* viewers = editor_.GetServices().interfaces.Find<viewer::ViewerEnvironment>();
    if (!viewers) return;
    viewer::ShowSmileyPicker(*viewers->Smileys(), editor_.GetServices().settings,
                             editor_.Body().HasFeature(EditFeature::Pictures), &editor_,
                             [this](const viewer::TRogInfo& smiley, bool asText) {
                                 if (asText || !editor_.Body().InsertPictureData(smiley.picture))
                                     editor_.Body().InsertText(smiley.text);
                                 editor_.Focus({});
                             });
}

std::string TextCommands::SelectedText() const {
    const Pane pane = editor_.FocusedPane();
    if (const TXTRichTextEditor* field = editor_.Header().Editor(); field && pane == Pane::Header)
        return field->SelectedText().toStdString();
    return (pane == Pane::Original ? editor_.OriginalPane()->GetSelText() : editor_.Body().GetSelText())
        .toStdString();
}

void TextCommands::ShowQrCode(TProperty& command) {
    if (auto* codes = editor_.GetServices().interfaces.Find<QrCodes>())
        codes->Show(command.Id(), SelectedText());
}

void TextCommands::MakeQuickTemplate(TProperty&) {
    // The text may quote a message, whose sender must not be able to write template code.
    const std::string text = ReplaceAll(editor_.Body().GetSelText().toStdString(), "%", "%%");
    if (auto* windows = editor_.GetServices().interfaces.Find<QuickTemplateWindows>())
        windows->NewTemplate(editor_.Account(), text);
}

}
