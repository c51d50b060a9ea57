#pragma once

#include "WinHtml/BrowserEngine.h"
#include "viewer/parts/PartViewer.h"

namespace mailer::winhtml {

// Returns the part viewer that shows HTML with the browser engine.
std::unique_ptr<viewer::TMsgPartViewer> CreateWinHtmlViewer(BrowserEngine& engine,
                                                            viewer::PartViewerHost& host);

}
