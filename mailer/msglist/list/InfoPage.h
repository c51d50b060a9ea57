#pragma once

#include "core/AccountEvents.h"
#include "html/view/ViewerCss.h"

namespace mailer {
struct Services;
class TMailFolder;
}

namespace mailer::msglist {

// The page about an account or a folder that is shown in place of the list. It is made from the template
// "AccountInfo.html", "FolderInfo.html", "ImapFolderInfo.html" or "VFolderInfo.html", and follows the counts.
class InfoPage final : public html::TViewerCss {
public:
    explicit InfoPage(Services& services);

    void Show(const TMailFolder* folder);

protected:
    void changeEvent(QEvent* event) override;

private:
    void Refresh();

    Services& services_;
    std::uint32_t folder_ = 0;
    std::string shown_;
    QTimer refreshTimer_;
    EventWatcher watcher_;
};

}
