#pragma once

#include <functional>

#include "message/content/AttachmentFiles.h"
#include "message/rfc822/SendableMessage.h"

namespace mailer {

// Finds the files that a stored message names in attachment folders, and its address lists through a
// function.
class AccountSendingHelp : public SendingHelp {
public:
    using ListExpander = std::function<std::vector<std::string>(std::string_view name)>;

    AccountSendingHelp(std::vector<std::filesystem::path> folders, const std::filesystem::path& dataFolder,
                       ListExpander expandList)
        : files_(std::move(folders), dataFolder), expandList_(std::move(expandList)) {}

    std::optional<std::filesystem::path> Find(std::string_view name, bool isOurs) const override {
        return files_.Find(name, isOurs);
    }
    std::string ContentTypeOf(const std::filesystem::path& file) const override {
        return files_.ContentTypeOf(file);
    }
    std::vector<std::string> EntriesOfList(std::string_view name) const override { return expandList_(name); }

private:
    const AttachmentFolders files_;
    const ListExpander expandList_;
};

}
