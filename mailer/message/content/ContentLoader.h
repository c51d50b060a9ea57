#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

#include "core/base/Result.h"
#include "message/content/MsgContent.h"
#include "message/rfc822/LocalFiles.h"
#include "store/config/Settings.h"

namespace mailer {

// Which versions of an HTML message are shown as tabs, in order. The numbers are stored.
enum class BodyView : std::int32_t { Html = 0, HtmlAndText = 1, TextAndHtml = 2, Text = 3 };

struct ContentOptions {
    BodyView both = BodyView::Html;     // For a message with both versions.
    BodyView onlyHtml = BodyView::Html; // For HTML alone; the plain text is generated.
    // Keeps both versions even if one is selected: the plain text first, then the HTML as an ordinary part.
    bool keepBoth = false;
    bool decrypt = false; // encrypted parts are opened at once; otherwise when the user asks

    // Returns the user's settings for the viewer.
    static ContentOptions ForViewer(const Settings& settings);
    static ContentOptions PlainText() { return {.both = BodyView::Text, .onlyHtml = BodyView::Text}; }
};

// Fetches parts that are still on a server.
class RemoteParts {
public:
    virtual ~RemoteParts() = default;
    // Stores at least the header and the texts of a message in its folder. May wait for the server.
    virtual Status FetchText(FolderHandle& folder, MessageNumber number) const;
    // Returns the body of a part ("2.1"), still encoded. It may wait for the server.
    virtual Result<std::shared_ptr<const ByteFile>> Fetch(FolderHandle& folder, const MessageRecord& message,
                                                          const std::string& partPath) const = 0;
};

// Services that loading uses. Each may be null.
struct ContentHelp {
    std::shared_ptr<const LocalFileFinder> files; // Finds attachments that are stored as files.
    std::shared_ptr<SecurePartDecoder> security;  // without it, encrypted parts can't be opened
    std::shared_ptr<const RemoteParts> remote;
};

// Loads the content of a message on any thread. Any bytes are accepted; an error means that the message is
// missing or unreadable. Attachments are not read. If only the header is stored, the message is fetched,
// which may take long.
class TMsgContentLoader {
public:
    explicit TMsgContentLoader(ContentOptions options = {}, ContentHelp help = {})
        : options_(options), help_(std::move(help)) {}

    Result<Ref<TMsgContent>> LoadFromFolder(FolderHandle& folder, MessageNumber number) const;
    // The same for a caller that has already looked the message up.
    Result<Ref<TMsgContent>> LoadFromBody(FolderHandle& folder, const TMailMessage& message,
                                          const StoredBody& body) const;
    // Loads an untrusted .eml file.
    Result<Ref<TMsgContent>> LoadFromFile(const std::filesystem::path& path) const;
    // Loads a message that is attached to another one.
    Result<Ref<TMsgContent>> LoadFromAttachment(const TAttach& attachment) const;
    Ref<TMsgContent> LoadFromMessage(const TRFCMessage& message) const;

private:
    void Build(TMsgContent& content) const;

    ContentOptions options_;
    ContentHelp help_;
};

// Returns whether a part of the message, and perhaps its text, can be read only after it has been decrypted
// or taken out of an opaque signature.
bool HasSealedPart(const TRFCMessage& message);

}
