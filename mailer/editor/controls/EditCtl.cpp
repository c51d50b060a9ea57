#include "editor/controls/EditCtl.h"

#include <algorithm>
#include <map>

#include "editor/controls/PlainTextEditCtl.h"
#include "editor/controls/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/definitions/Properties.h"

namespace mailer::editor {

namespace {

using enum EditCommand;

constexpr EditCommandRow kCommands[] = {
    {"Undo"_id, Undo},
    {"Redo"_id, Redo, EditFeature::Redo},
    {"Cut"_id, Cut},
    {"Copy"_id, Copy},
    {"Paste"_id, Paste},
    {"QPaste"_id, PasteQuoted},
    {"PasteFormat"_id, PasteFormatted, EditFeature::PasteFormatted},
    {"PasteNoFormat"_id, PasteNoFormat, EditFeature::HtmlObjects},
    {"Delete"_id, Delete},
    {"SelectAll"_id, SelectAll},
    {"CopyTo"_id, WriteSelection},
    {"PasteFrom"_id, InsertFile},
    {"QPasteFrom"_id, InsertFileQuoted},
    {"Search"_id, Find},
    {"Replace"_id, Replace},
    {"Searchagain"_id, FindNext},
    {"ReverseSearch"_id, FindPrevious},
    {"InsertDate"_id, InsertDate},
    {"InsertTime"_id, InsertTime},
    {"Evaluate"_id, Evaluate},
    {"Uppercase"_id, Uppercase},
    {"Lowercase"_id, Lowercase},
    {"Changecase"_id, InvertCase},
    {"Capitalise"_id, Capitalize},
    {"alignleft"_id, AlignLeft},
    {"alignright"_id, AlignRight},
    {"aligncenter"_id, AlignCenter},
    {"alignjustify"_id, AlignJustify},
    {"TextStyle"_id, TextStyle, EditFeature::Fonts},
    {"FontNameN"_id, FontName, EditFeature::Fonts},
    {"FontSizeS"_id, FontSize, EditFeature::Fonts},
    {"Bold"_id, Bold, EditFeature::Fonts},
    {"Italic"_id, Italic, EditFeature::Fonts},
    {"Underline"_id, Underline, EditFeature::Fonts},
    {"TextColor"_id, TextColor, EditFeature::Fonts},
    {"BkColor"_id, BackgroundColor, EditFeature::Fonts},
    {"TextImage"_id, Picture, EditFeature::HtmlObjects},
    {"AddLink"_id, Link, EditFeature::HtmlObjects},
    {"AddHrLine"_id, HorizontalLine, EditFeature::HtmlObjects},
    {"DocBkg"_id, DocumentBackground, EditFeature::HtmlObjects},
    {"ListBullets"_id, Bullets, EditFeature::HtmlObjects},
    {"ListNumbers"_id, Numbers, EditFeature::HtmlObjects},
    {"InsertTable"_id, InsertTable, EditFeature::HtmlObjects},
    {"meHtmlTableProp"_id, TableProperties, EditFeature::HtmlObjects},
    {"DelCol"_id, DeleteColumn, EditFeature::HtmlObjects},
    {"DelRow"_id, DeleteRow, EditFeature::HtmlObjects},
    {"InsertColL"_id, InsertColumnLeft, EditFeature::HtmlObjects},
    {"InsertColR"_id, InsertColumnRight, EditFeature::HtmlObjects},
    {"InsertRowD"_id, InsertRowBelow, EditFeature::HtmlObjects},
    {"InsertRowU"_id, InsertRowAbove, EditFeature::HtmlObjects},
    {"MergeCell"_id, MergeCells, EditFeature::HtmlObjects},
    {"SplitCell"_id, SplitCell, EditFeature::HtmlObjects},
};

std::map<EditorKind, EditCtlFactory>& Factories() {
    static std::map<EditorKind, EditCtlFactory> factories{
        {EditorKind::PlainText, [](EditHost& host) { return std::make_unique<TPlainTextEditCtl>(host); }}};
    return factories;
}

}

std::span<const EditCommandRow> EditCommandTable() { return kCommands; }

std::optional<EditCommand> FindEditCommand(NameId id) {
    const auto* found = std::ranges::find(kCommands, id, &EditCommandRow::id);
    return found == std::end(kCommands) ? std::nullopt : std::optional(found->command);
}

void ShowFormatting(const TextFormatting& formatting, TPropertyCollection& commands,
                    const IPropertyClient* except) {
    commands.SetBool("Bold"_id, formatting.isBold, except);
    commands.SetBool("Italic"_id, formatting.isItalic, except);
    commands.SetBool("Underline"_id, formatting.isUnderlined, except);
    // These report every choice, because choosing the value at the caret again changes the whole selection.
    if (commands.GetInt("HtmlAlign"_id) != static_cast<PropertyValue>(formatting.alignment))
        commands.SetInt("HtmlAlign"_id, formatting.alignment, except);
    const std::string fontName = formatting.fontName.toStdString();
    if (TProperty* name = commands.FindProperty("FontNameN"_id);
        name && name->GetText(FontPart::Name) != fontName)
        name->SetText(fontName, FontPart::Name, except);
    if (TProperty* size = commands.FindProperty("FontSizeS"_id);
        size && size->GetInt(FontPart::Size) != formatting.fontSize)
        size->SetInt(formatting.fontSize, FontPart::Size, except);
}

void RegisterEditorKind(EditorKind kind, EditCtlFactory factory) {
    Factories().erase(kind);
    if (factory) Factories()[kind] = std::move(factory);
}

std::vector<EditorKind> AvailableEditorKinds() {
    std::vector<EditorKind> kinds;
    for (const auto& [kind, factory] : Factories()) kinds.push_back(kind);
    return kinds;
}

QString EditorKindName(EditorKind kind) {
    const TextId names[] = {NamedText::EdKindPlain, NamedText::EdKindPlainRich, NamedText::EdKindHtmlPlain,
                            NamedText::EdKindHtml};
    return Lng(names[static_cast<int>(kind)]);
}

std::unique_ptr<TEditCtl> CreateEditControl(EditorKind kind, EditHost& host) {
    return Factories()[Factories().contains(kind) ? kind : EditorKind::PlainText](host);
}

}
