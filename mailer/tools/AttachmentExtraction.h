#pragma once

#include <filesystem>
#include <span>
#include <stop_token>

#include "message/content/ContentLoader.h"
#include "store/folders/FolderHandle.h"

namespace mailer::tools {

// What happens when a file with the attachment's name exists.
enum class NameClash { AlwaysAsk, Ask, Number, Overwrite, Skip };

// The window's side of an extraction. Its functions are called on the extracting thread.
class TEAInformer {
public:
    struct Decision {
        enum { Save, Skip, Abort } kind = Abort;
        std::filesystem::path file = {}; // for Save
    };
    virtual void BeginMessage(std::size_t index, const TMailMessage& message) = 0;
    virtual void BeginFile(const std::filesystem::path& file) = 0;
    // `failure` is null unless writing the file has failed.
    virtual Decision AskForName(const std::filesystem::path& file, const Error* failure) = 0;
    // Checks a saved file for viruses. After an error it is removed, and counts as not written.
    virtual Status CheckFile(const std::filesystem::path&, const TUser&) { return {}; }

protected:
    ~TEAInformer() = default;
};

struct ExtractionSource {
    Ref<FolderHandle> folder;
    MessageNumber number;
    ContentHelp help = {};
};

struct ExtractionResult {
    std::size_t attachments = 0; // found, whether or not they were saved
    std::size_t unreadable = 0;  // messages
    bool isAborted = false;
};

// Saves the named attachments of the messages. Files are written only inside `directory`, or where the user
// has chosen; a chosen directory also takes the following files.
ExtractionResult ExtractAttachments(std::span<const ExtractionSource> messages,
                                    std::filesystem::path directory, NameClash clash, TEAInformer& informer,
                                    std::stop_token stop);

}
