#pragma once

#include "html/view/ViewerCss.h"

namespace mailer {
struct Services;
class TMailFolder;
}

namespace mailer::msglist {

// The page about an account or a folder that is shown in place of the list. It is made from the template
// "AccountInfo.html", "FolderInfo.html" or "ImapFolderInfo.html", or else lists the folders and their counts.
class InfoPage final : public html::TViewerCss {
public:
    explicit InfoPage(Services& services);

    void Show(const TMailFolder* folder);

private:
    Services& services_;
};

}
