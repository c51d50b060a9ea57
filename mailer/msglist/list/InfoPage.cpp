#include "msglist/list/InfoPage.h"

#include "core/Texts.h"
#include "html/parser/Entities.h"
#include "html/text/HtmlToText.h"
#include "msglist/list/TextNames.h"
#include "templates/AccountTemplate.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {

InfoPage::InfoPage(Services& services) : services_(services) {
    setObjectName(QStringLiteral("InfoViewer"));
    setFrameShape(QFrame::NoFrame);
    SetUserCharSetStr("utf-8");
}

void InfoPage::Show(const TMailFolder* folder) {
    const auto* help = services_.interfaces.Find<templates::TemplateHelp>();
    const auto source = help && help->readHintPage && folder && folder->Account().IsAccessible()
                            ? help->readHintPage("AccountInfo.html")
                            : std::nullopt;
    std::string page = GetLng(NamedText::ListNoInfoTemplate);
    if (source) {
        templates::TAccountTemplate processor(*help);
        processor.SetContext(Ref(&folder->Account()), folder->IsRoot() ? nullptr : folder->Handle());
        page = processor.Process(*source);
    }
    const bool isHtml = source && html::IsHtmlDocumentText(*source);
    viewStyle = {};
    viewStyle.font = viewStyle.preFont = font();
    if (!isHtml) {
        page = "<html><body><table><tr><td><pre>" + html::EscapeMarkup(page) + "</html>";
        viewStyle.textColor = palette().color(QPalette::Text);
        viewStyle.backgroundColor = palette().color(QPalette::Base);
    }
    LoadFromText(std::move(page));
}

}
