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

// Which versions of a text that is there in HTML become tabs, the first one in front. The numbers are stored.
enum class BodyView : std::int32_t { Html = 0, HtmlAndText = 1, TextAndHtml = 2, Text = 3 };

struct ContentOptions {
    BodyView both = BodyView::Html;     // of a message that brings both versions
    BodyView onlyHtml = BodyView::Html; // of one that brings HTML alone; its plain text is made here
    // Where only one version is asked for, the other stays too: the plain text in front, the HTML behind it
    // as a part like any other.
    bool keepBoth = false;
    bool decrypt = false; // encrypted parts are opened at once; otherwise when the user asks

    // What the user has set for the viewer.
    static ContentOptions ForViewer(const Settings& settings);
    static ContentOptions PlainText() { return {.both = BodyView::Text, .onlyHtml = BodyView::Text}; }
};

// Brings parts that still lie on a server.
class RemoteParts {
public:
    virtual ~RemoteParts() = default;
    // The body of a part ("2.1") as it stands in the message, still encoded. May wait for the server.
    virtual Result<std::unique_ptr<InputStream>> Fetch(FolderHandle& folder, const MessageRecord& message,
                                                       const std::string& partPath) const = 0;
};

// What loading asks of the rest of the program; all may stay empty.
struct ContentHelp {
    std::shared_ptr<const LocalFileFinder> files; // for messages of folders whose attachments lie in files
    std::shared_ptr<SecurePartDecoder> security;  // without it, encrypted parts can't be opened
    std::shared_ptr<const RemoteParts> remote;
};

// Makes the content of a message. Any bytes are a message; an error means that it can't be read or isn't
// there. Loading reads texts that are small and no attachment; a message of which only the header is stored
// is fetched, so that it may take long. Any thread.
class TMsgContentLoader {
public:
    explicit TMsgContentLoader(ContentOptions options = {}, ContentHelp help = {})
        : options_(options), help_(std::move(help)) {}

    Result<Ref<TMsgContent>> LoadFromFolder(FolderHandle& folder, MessageNumber number) const;
    // The same for a caller that has already looked the message up.
    Result<Ref<TMsgContent>> LoadFromBody(FolderHandle& folder, const TMailMessage& message,
                                          const StoredBody& body) const;
    // A file from outside (.eml).
    Result<Ref<TMsgContent>> LoadFromFile(const std::filesystem::path& path) const;
    // A message that is attached to another one.
    Result<Ref<TMsgContent>> LoadFromAttachment(const TAttach& attachment) const;
    Ref<TMsgContent> LoadFromMessage(const TRFCMessage& message) const;

private:
    void Build(TMsgContent& content) const;

    ContentOptions options_;
    ContentHelp help_;
};

}
