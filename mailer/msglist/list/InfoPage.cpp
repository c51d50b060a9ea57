#include "msglist/list/InfoPage.h"

#include <QBuffer>

#include "core/Texts.h"
#include "html/parser/Entities.h"
#include "html/text/HtmlToText.h"
#include "msglist/list/TextNames.h"
#include "msglist/model/TextNames.h"
#include "templates/AccountTemplate.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {
namespace {

void AppendCounts(const TMailFolder& folder, std::string& rows) {
    const auto cell = [](int count) { return "<td align=right>" + CountText(count).toStdString() + "</td>"; };
    if (!folder.IsRoot())
        rows += "<tr><td>" + html::EscapeMarkup(folder.GetDisplayName()) + "</td>" +
                cell(folder.GetCounts().unread) + cell(folder.GetCounts().total) + "</tr>";
    for (const TMailFolder* below : folder.Subfolders()) AppendCounts(*below, rows);
}

std::string_view TemplateNameOf(const TMailFolder& folder) {
    if (folder.IsRoot()) return "AccountInfo.html";
    const bool isImap = folder.Account().GetProtocol() == MailProtocol::Imap && !folder.IsVirtual();
    return isImap ? "ImapFolderInfo.html" : "FolderInfo.html";
}

// Returns a glyph as a PNG file, or else a picture that is stored beside the templates.
std::optional<std::string> FindPicture(const templates::TemplateHelp* help, std::string_view name) {
    constexpr int kGlyphSize = 16;
    if (const QIcon glyph = Glyph(name); !glyph.isNull()) {
        QBuffer png;
        if (glyph.pixmap(QSize(kGlyphSize, kGlyphSize), 1).save(&png, "PNG")) return png.data().toStdString();
    }
    const bool isPlainName = name.find_first_of("/\\:") == name.npos && !name.starts_with('.');
    return isPlainName && help && help->readHintPage ? help->readHintPage(name) : std::nullopt;
}

// Returns the page that is shown without a template.
std::string Summary(const TMailFolder& folder) {
    const TUser& account = folder.Account();
    const auto title = [](TextId text, const char* side) {
        return "<th align=" + std::string(side) + ">" + html::EscapeMarkup(GetLng(text)) + "</th>";
    };
    std::string page = "<html><body style=\"margin:16px\"><h2>" +
                       html::EscapeMarkup(folder.IsRoot() ? account.GetName() : folder.GetDisplayName()) +
                       "</h2><p>";
    if (!account.IsAccessible())
        return page + html::EscapeMarkup(FormatText(NamedText::ListAccountLocked, account.GetName()));
    page += html::EscapeMarkup(account.Get(AccountProperty::FromAddress)) + "</p><table cellpadding=4><tr>" +
            title(Text::Folder, "left") + title(Text::UnreadMessages, "right") +
            title(Text::TotalMessages, "right") + "</tr>";
    AppendCounts(folder, page);
    return page + "</table></body></html>";
}

}

InfoPage::InfoPage(Services& services) : services_(services) {
    setObjectName(QStringLiteral("InfoViewer"));
    setFrameShape(QFrame::NoFrame);
    SetUserCharSetStr("utf-8");
    SetImageRequestHandler([&services](std::string_view name) {
        return FindPicture(services.interfaces.Find<templates::TemplateHelp>(), name);
    });
}

void InfoPage::Show(const TMailFolder* folder) {
    const auto* help = services_.interfaces.Find<templates::TemplateHelp>();
    const auto source = help && help->readHintPage && folder && folder->Account().IsAccessible()
                            ? help->readHintPage(TemplateNameOf(*folder))
                            : std::nullopt;
    std::string page = folder ? Summary(*folder) : GetLng(NamedText::ListNoInfoTemplate);
    if (source) {
        templates::TAccountTemplate processor(*help);
        processor.SetContext(Ref(&folder->Account()), folder->IsRoot() ? nullptr : folder->Handle());
        page = processor.Process(*source);
    }
    const bool isHtml = source ? html::IsHtmlDocumentText(*source) : folder != nullptr;
    viewStyle = {};
    viewStyle.font = viewStyle.preFont = font();
    if (!isHtml) page = "<html><body><table><tr><td><pre>" + html::EscapeMarkup(page) + "</html>";
    if (!isHtml || !source) {
        viewStyle.textColor = palette().color(QPalette::Text);
        viewStyle.backgroundColor = palette().color(QPalette::Base);
    }
    LoadFromText(std::move(page));
}

}
