/*
 * Expands hint templates into HTML and loads the result into a viewer. The account and folder
 * hints first fill a processor with their values and then hand it to Expand, which reads the page,
 * processes it and adds markup if the result is plain text. Pages are read through a copy of the
 * program's template help that marks links at once, before any value is inserted. Load then adds
 * the theme's colours and the lookup of pictures.
 */
#include "html/hints/HintPages.h"

#include <QBuffer>
#include <algorithm>

#include "html/hints/HintLink.h"
#include "html/parser/Entities.h"
#include "html/view/ViewerCss.h"
#include "templates/AccountTemplate.h"
#include "ui/base/Colors.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"

namespace mailer::html {
namespace {

constexpr int kGlyphSize = 16;

std::optional<std::string> GlyphAsPng(std::string_view name) {
    const QIcon glyph = Glyph(name);
    QBuffer png;
    // The ratio of 1 asks for a picture of 16 pixels on dense screens too.
    if (glyph.isNull() || !glyph.pixmap(QSize(kGlyphSize, kGlyphSize), 1).save(&png, "PNG"))
        return std::nullopt;
    return png.data().toStdString();
}

// Walks the tree depth first, so the rows below a folder directly follow its own. The folder
// passed in gets no row.
void AppendCounts(const TMailFolder& folder, std::string& rows) {
    const auto cell = [](int count) { return "<td align=right>" + CountText(count).toStdString() + "</td>"; };
    for (const TMailFolder* below : folder.Subfolders()) {
        rows += "<tr><td>" + EscapeMarkup(below->GetDisplayName()) + "</td>" +
                cell(below->GetCounts().unread) + cell(below->GetCounts().total) + "</tr>";
        AppendCounts(*below, rows);
    }
}

// Templates have no loops, so the subfolders are offered as finished table rows in the variable "FolderRows".
void SetFolderValues(templates::TTemplateProcessor& processor, const TMailFolder& folder) {
    std::string rows;
    AppendCounts(folder, rows);
    // The rows are passed as markup, which is why AppendCounts has to escape the folder names
    // itself.
    processor.state.variables["FolderRows"] = {std::move(rows), templates::TextOrigin::Markup};
    const FolderCounts counts = folder.IsRoot() ? folder.GetSubfolderCounts() : folder.GetCounts();
    processor.SetVariable("Unread", CountText(counts.unread).toStdString());
    processor.SetVariable("Total", CountText(counts.total).toStdString());
}

}

// The copy is made once, on the first call from any thread, and the returned reference stays valid
// as long as this object. The new reader captures `this`, and included pages that are read through
// it get their links marked as well.
const templates::TemplateHelp& HintPages::Help() {
    std::call_once(helpCopied_, [this] {
        help_.emplace(programHelp_).readHintPage = [this](std::string_view name) {
            const std::optional<std::string> page = files_.ReadHintTemplateText(name);
            return page ? std::optional(MarkHintLinks(*page)) : std::nullopt;
        };
    });
    return *help_;
}

std::optional<HintContent> HintPages::Expand(std::string_view name,
                                             templates::TTemplateProcessor& processor) {
    std::optional<std::string> page = Help().readHintPage(name);
    if (!page || Trim(*page).empty()) return std::nullopt;
    std::ranges::replace(*page, '\0', ' ');
    // A page is HTML however it starts, so that values are always escaped.
    std::string html = processor.Process(templates::ParseTemplate(*page, true));
    // Checked again because a template with text can still expand to nothing.
    if (Trim(html).empty()) return std::nullopt;
    // Plain text is put into a "pre" element, which keeps its line breaks.
    if (!Trim(html).starts_with('<')) html.insert(0, "<html><body><table><tr><td><pre>");
    // The options are read after Process, which works on the same state.
    return HintContent{std::move(html), processor.state.hint};
}

std::optional<HintContent> HintPages::AccountHint(TUser& account, std::string_view name) {
    if (!account.IsAccessible()) return std::nullopt;
    templates::TAccountTemplate processor(Help());
    processor.SetUser(Ref(&account));
    // Without a store the page is still expanded, but the folder rows and counts are not set.
    if (Help().store) SetFolderValues(processor, Help().store->Folders(account).Root());
    return Expand(name, processor);
}

std::optional<HintContent> HintPages::FolderHint(const TMailFolder& folder, std::string_view name) {
    if (!folder.Account().IsAccessible()) return std::nullopt;
    templates::TAccountTemplate processor(Help());
    processor.SetContext(Ref(&folder.Account()), folder.Handle());
    SetFolderValues(processor, folder);
    return Expand(name, processor);
}

void HintPages::Load(TViewerCss& view, const HintContent& content, const QPalette& palette) {
    view.viewStyle = {.font = view.font(),
                      .preFont = view.font(),
                      .textColor = palette.color(QPalette::Active, QPalette::Text),
                      .backgroundColor = palette.color(QPalette::Active, QPalette::Base),
                      .linkColor = palette.color(QPalette::Active, QPalette::Link)};
    view.SetUserCharSetStr("utf-8");
    // A glyph wins over a file of the same name, and the content's own pictures come last. The
    // handler holds `this`, so the pages must outlive the view, while `others` is a copy and does
    // not depend on `content`.
    view.SetImageRequestHandler([this, others = content.pictures](std::string_view name) {
        std::optional<std::string> bytes = GlyphAsPng(name);
        if (!bytes) bytes = files_.ReadFile(name);
        return bytes || !others ? bytes : others(name);
    });
    const QString theme =
        QStringLiteral(
            "<style>.muted {color: %1} .band {background-color: %2} .hidden {display: none}</style>")
            .arg(GetThemeColour(ThemeColour::MutedText, palette).name(),
                 GetThemeColour(ThemeColour::CaptionFill, palette).name());
    // The theme comes first, so by the order of the CSS cascade a page's own rules of equal weight
    // override it.
    view.LoadFromText(theme.toStdString() + content.html);
}

}
