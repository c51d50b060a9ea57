#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "core/UserPrompts.h"
#include "core/base/Result.h"
#include "message/content/AttachmentFiles.h"
#include "store/config/Settings.h"

namespace mailer {

enum class OpenVerb { Open, Print };

// The desktop and plug-in services for opening attachments. The user interface overrides them; the defaults
// start nothing.
class AttachmentPrograms {
public:
    virtual ~AttachmentPrograms() = default;
    // Opens the file in its associated program, without a shell.
    virtual Status Start(const std::filesystem::path& file, OpenVerb verb);
    // Asks where to save the file. Returns nothing if the user cancels.
    virtual std::optional<std::filesystem::path> ChooseFile(const std::string& suggestedName);
    // Checks the file for viruses. On an error, which describes the finding, the file is removed.
    virtual Status Check(const std::filesystem::path&) { return {}; }
};

// Opens and saves attachments on the user's command. Use it from one thread, which also calls `programs`.
class AttachmentOpener {
public:
    // Without `copies` it makes a folder of its own, which is removed with this object.
    AttachmentOpener(const Settings& settings, UserPrompts& prompts, AttachmentPrograms& programs,
                     TemporaryCopies* copies = nullptr)
        : settings_(settings), prompts_(prompts), programs_(programs), copies_(copies) {}

    enum class Outcome { Started, Saved, NotWanted };
    // First checks the final name of the copy and the declared type with CheckOpenAttachment.
    Result<Outcome> Open(const TAttach& attachment, OpenVerb verb, bool withoutWarning = false);
    // Asks the user for the path.
    Result<Outcome> SaveAs(const TAttach& attachment);

private:
    const Settings& settings_;
    UserPrompts& prompts_;
    AttachmentPrograms& programs_;
    TemporaryCopies* copies_;
    std::unique_ptr<TemporaryCopies> ownCopies_; // made when first needed
};

}
