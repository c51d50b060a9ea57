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

// What opening an attachment needs from the desktop and from plug-ins. The windows fill it in; as it stands
// here, nothing is started.
class AttachmentPrograms {
public:
    virtual ~AttachmentPrograms() = default;
    // Hands the file to the program that the desktop has for it, without a shell.
    virtual Status Start(const std::filesystem::path& file, OpenVerb verb);
    // Where the user wants to save it; nothing when he changed his mind.
    virtual std::optional<std::filesystem::path> ChooseFile(const std::string& suggestedName);
    // The virus check. An error says what was found; the file is removed then.
    virtual Status Check(const std::filesystem::path&) { return {}; }
};

// Opens and saves attachments on the user's command. Belongs to the main thread.
class AttachmentOpener {
public:
    AttachmentOpener(const Settings& settings, UserPrompts& prompts, AttachmentPrograms& programs)
        : settings_(settings), prompts_(prompts), programs_(programs) {}

    enum class Outcome { Started, Saved, NotWanted };
    // Asks the opening guard first, by the name that the copy will have and the type that the sender gives.
    Result<Outcome> Open(const TAttach& attachment, OpenVerb verb, bool withoutWarning = false);
    // Asks the user for the file.
    Result<Outcome> SaveAs(const TAttach& attachment);

private:
    const Settings& settings_;
    UserPrompts& prompts_;
    AttachmentPrograms& programs_;
    std::unique_ptr<TemporaryCopies> copies_; // made when first needed
};

}
