#include "message/text/MailLinkFiles.h"

#include "core/Ascii.h"
#include "message/text/Url.h"

namespace mailer {

std::vector<std::string> FilesOfMailLink(std::string_view url) {
    std::vector<std::string> files;
    const std::size_t fields = url.find('?');
    if (fields == url.npos) return files;
    for (const std::string_view field : Split(url.substr(fields + 1), '&')) {
        const std::size_t end = std::min(field.find('='), field.size());
        const std::string_view name = field.substr(0, end),
                               value = field.substr(std::min(end + 1, field.size()));
        if (!value.empty() && (EqualNoCase(name, "attach") || EqualNoCase(name, "attachment")))
            files.push_back(PercentDecode(value));
    }
    return files;
}

}
