#include "editor/controls/EditCtl.h"

#include <map>

#include "editor/controls/PlainTextEditCtl.h"
#include "editor/controls/TextNames.h"
#include "ui/base/Lng.h"

namespace mailer::editor {

namespace {

std::map<EditorKind, EditCtlFactory>& Factories() {
    static std::map<EditorKind, EditCtlFactory> factories{
        {EditorKind::PlainText, [](EditHost& host) { return std::make_unique<TPlainTextEditCtl>(host); }}};
    return factories;
}

}

void RegisterEditorKind(EditorKind kind, EditCtlFactory factory) { Factories()[kind] = std::move(factory); }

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
