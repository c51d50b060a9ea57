#include "editor/controls/EditCtl.h"

#include <map>

#include "editor/controls/PlainTextEditCtl.h"
#include "editor/controls/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/definitions/Properties.h"

namespace mailer::editor {

namespace {

std::map<EditorKind, EditCtlFactory>& Factories() {
    static std::map<EditorKind, EditCtlFactory> factories{
        {EditorKind::PlainText, [](EditHost& host) { return std::make_unique<TPlainTextEditCtl>(host); }}};
    return factories;
}

}

void ShowFormatting(const TextFormatting& formatting, TPropertyCollection& commands,
                    const IPropertyClient* except) {
    commands.SetBool("Bold"_id, formatting.isBold, except);
    commands.SetBool("Italic"_id, formatting.isItalic, except);
    commands.SetBool("Underline"_id, formatting.isUnderlined, except);
    commands.SetInt("HtmlAlign"_id, formatting.alignment, except);
    if (TProperty* name = commands.FindProperty("FontNameN"_id))
        name->SetText(formatting.fontName.toStdString(), FontPart::Name, except);
    if (TProperty* size = commands.FindProperty("FontSizeS"_id))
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
