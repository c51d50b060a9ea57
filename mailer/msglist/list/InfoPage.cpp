#include "msglist/list/InfoPage.h"

#include <QEvent>

#include "core/Texts.h"
#include "html/hints/HtmlHints.h"
#include "html/parser/Entities.h"
#include "msglist/list/TextNames.h"
#include "msglist/model/TextNames.h"
#include "store/accounts/AccountAccess.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {
namespace {

constexpr std::chrono::milliseconds kRefreshDelay{500};

std::string_view TemplateNameOf(const TMailFolder& folder) {
    if (folder.IsRoot()) return "AccountInfo.html";
    if (folder.IsVirtual()) return "VFolderInfo.html";
    return folder.IsImap() ? "ImapFolderInfo.html" : "FolderInfo.html";
}

std::string NoticePage(const TMailFolder* folder) {
    const Status access = folder ? CheckAccess(folder->Account()) : Status();
    return "<body style=\"margin:16px\">" +
           html::EscapeMarkup(access ? GetLng(NamedText::ListNoInfoTemplate) : access.error().text);
}

}

InfoPage::InfoPage(Services& services) : services_(services) {
    setObjectName(QStringLiteral("InfoViewer"));
    setFrameShape(QFrame::NoFrame);
    setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    SetCaretEnabled(false);
    onHotSpotClick = [this](const html::HotSpot& spot) {
        auto* hints = services_.interfaces.Find<html::HtmlHints>();
        if (const auto link = html::ParseHintLink(spot.href); link && hints) hints->ExecuteLink(*link, *this);
        return true;
    };
    refreshTimer_.setSingleShot(true);
    refreshTimer_.callOnTimeout(this, &InfoPage::Refresh);
    watcher_ = services.store.Changes().Watch([this](const FolderChange&) {
        // The window may be in the tray, and must be up to date when it returns.
        if (!isHidden() && !refreshTimer_.isActive()) refreshTimer_.start(kRefreshDelay);
    });
}

void InfoPage::Show(const TMailFolder* folder) {
    folder_ = folder ? folder->Number() : 0;
    shown_.clear();
    Refresh();
}

void InfoPage::Refresh() {
    auto* hints = services_.interfaces.Find<html::HtmlHints>();
    if (!hints) return;
    html::HintPages& pages = hints->Pages();
    const TMailFolder* folder = services_.store.FindFolderByNumber(folder_);
    std::optional<html::HintContent> page;
    if (folder)
        page = folder->IsRoot() ? pages.AccountHint(folder->Account(), TemplateNameOf(*folder))
                                : pages.FolderHint(*folder, TemplateNameOf(*folder));
    if (!page) page = {NoticePage(folder)};
    if (page->html == shown_) return;
    const int top = shown_.empty() ? 0 : GetTextUpPos();
    shown_ = page->html;
    pages.Load(*this, *page, palette());
    SetTextUpPos(top);
}

void InfoPage::changeEvent(QEvent* event) {
    TViewerCss::changeEvent(event);
    if (event->type() != QEvent::PaletteChange && event->type() != QEvent::FontChange) return;
    shown_.clear();
    refreshTimer_.start(0);
}

}
