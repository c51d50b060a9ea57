#pragma once

#include <QPalette>
#include <mutex>

#include "html/hints/HintFiles.h"
#include "html/view/PictureRequests.h"
#include "templates/TemplateProcessor.h"

namespace mailer::html {

class TViewerCss;

// A page that is ready to be shown.
struct HintContent {
    std::string html; // UTF-8, with marked links
    templates::HintOptions options = {};
    // Answers for pictures that are neither glyphs nor files of the hints folder. May be unset.
    ImageRequestHandler pictures = {};
};

// Fills hint templates. Every value is escaped.
class HintPages {
public:
    HintPages(const std::filesystem::path& dataFolder, const Settings& settings,
              const templates::TemplateHelp& help)
        : files_(dataFolder, settings), programHelp_(help) {}

    HintFiles& Files() { return files_; }

    // Returns the help with which the processor of a page must be created, so that the links of included
    // pages work. Do not call it before all features have started. Any thread.
    const templates::TemplateHelp& Help();

    // Returns nothing if the page is missing, switched off or empty. Any thread.
    std::optional<HintContent> Expand(std::string_view name, templates::TTemplateProcessor& processor);
    // These two run on the main thread.
    std::optional<HintContent> AccountHint(TUser& account, std::string_view name = "AccountHint.html");
    std::optional<HintContent> FolderHint(const TMailFolder& folder,
                                          std::string_view name = "FolderHint.html");

    // Loads a page into a view, in the colours of the palette. Pages may use the classes "muted", "band" and
    // "hidden".
    void Load(TViewerCss& view, const HintContent& content, const QPalette& palette);

private:
    HintFiles files_;
    const templates::TemplateHelp& programHelp_;
    std::once_flag helpCopied_;
    std::optional<templates::TemplateHelp> help_;
};

}
