#pragma once

#include <QPageRanges>
#include <functional>
#include <map>
#include <stop_token>
#include <string>

#include "html/view/ViewerCss.h"
#include "store/config/PrintControl.h"
#include "templates/AccountTemplate.h"
#include "viewer/parts/PartViewerTable.h"

namespace mailer::viewer {

// One thing to print, with copies of all that it needs. Any thread may use it.
struct TPrintMsgData {
    // Returns a content that the caller alone uses. It may wait for a server.
    std::function<Result<Ref<TMsgContent>>()> load;
    // Returns what an error message calls the job.
    std::function<std::string()> getName;
    std::uint32_t folder = 0; // whose print settings apply; 0 for the program's

    std::size_t partNumber = 0; // counted from 1; 0 for the message's text
    bool includeHeaders = false;
    bool hasHeaderBlock = true; // Without it, the template is not used.
    bool isDecrypted = false;
    std::string selection;
    QPageRanges pages; // empty for all

    // The caller's profile, which applies if the settings say "current". Unset goes by the character set.
    std::optional<std::uint32_t> profile;

    TMsgPrintControl settings;
    ViewOptions options;
    std::map<std::uint32_t, html::ViewStyle> styles; // for each profile of `options`
};

// Returns a loader of copies of a content. The original may change afterwards.
std::function<Result<Ref<TMsgContent>>()> LoaderOfCopies(const TMsgContent& content);

// Returns a content of one part, without a header.
Ref<TMsgContent> ContentOfBytes(std::string bytes, std::string contentType);

struct PrintableMessage {
    Ref<TMsgContent> content; // has the pictures
    std::string html;         // UTF-8
    std::uint32_t profile = 0;
};

// Loads the message, and turns it into one document with the header block of the print template.
Result<PrintableMessage> BuildHtml(const TPrintMsgData& job, const templates::TemplateHelp& help,
                                   std::stop_token stop = {});

}
