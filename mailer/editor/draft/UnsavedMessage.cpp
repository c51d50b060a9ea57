#include "editor/draft/UnsavedMessage.h"

#include <algorithm>

#include "core/Ascii.h"
#include "message/content/ContentLoader.h"
#include "message/content/SplitMessage.h"
#include "store/accounts/AccountFiles.h"

namespace mailer::editor {

namespace {

namespace fs = std::filesystem;

// The file is a draft with these fields before its own.
constexpr std::string_view kExtraField = "X-Jox-Unsaved", kSplitField = "X-Jox-Unsaved-Split",
                           kVersionField = "X-Jox-Unsaved-Version", kEventField = "X-Jox-Unsaved-Event";
constexpr std::string_view kUnfinished = ".new";

std::string Field(std::string_view name, std::string_view value) {
    return std::string(name).append(": ").append(value).append("\r\n");
}

Status Write(StoredFiles& files, const fs::path& path, const std::string& fields, InputStream& message) {
    auto file = files.Open(path, platform::OpenMode::CreateNew);
    if (!file) return file.error();
    FileOutput output(**file);
    if (Status written = output.Write(fields); !written) return written;
    if (const auto copied = CopyStream(message, output); !copied) return copied.error();
    if (Status finished = output.Finish(); !finished) return finished;
    return (*file)->Sync();
}

}

Result<fs::path> KeepUnsaved(StoredFiles& files, AssemblyRequest request, const MakerHelp& help,
                             const std::string& storedVersion, std::int32_t event, std::stop_token stop) {
    request.isDraft = true;
    request.protection = {};
    const Result<AssembledMessage> message = AssembleMessage(request, help, std::move(stop));
    if (!message) return message.error();

    const fs::path base = request.draft.account->GetFile(kUnsavedMessages);
    fs::path path;
    std::error_code ignored;
    for (int number = 1; path.empty() || fs::exists(path, ignored); ++number)
        path = base.string() + std::to_string(number);
    const std::string fields = Field(kExtraField, EncodeExtra(request.draft)) +
                               (request.draft.options.split ? Field(kSplitField, "1") : "") +
                               (storedVersion.empty() ? "" : Field(kVersionField, storedVersion)) +
                               (event ? Field(kEventField, std::to_string(event)) : "");
    const fs::path fresh = path.string().append(kUnfinished);
    fs::remove(fresh, ignored);
    FileInput text(message->file);
    Status done = Write(files, fresh, fields, text);
    if (done) done = platform::RenameReplacing(fresh, path);
    if (done) return path;
    fs::remove(fresh, ignored);
    return done.error();
}

std::vector<fs::path> FindUnsaved(const TUser& account) {
    const fs::path base = account.GetFile(kUnsavedMessages);
    std::vector<fs::path> found;
    std::error_code failure;
    for (fs::directory_iterator entry(base.parent_path(), failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const std::string name = entry->path().filename().string(), start = base.filename().string();
        if (name.starts_with(start) && ParseInteger<int>(name.substr(start.size())))
            found.push_back(entry->path());
    }
    std::ranges::sort(found);
    return found;
}

Result<UnsavedMessage> ReadUnsaved(StoredFiles& files, const fs::path& path) {
    auto file = files.Open(path, platform::OpenMode::Read);
    if (!file) return file.error();
    const Result<TRFCMessage> parsed = ParseRFCMessage(std::shared_ptr<ByteFile>(std::move(*file)));
    if (!parsed) return parsed.error();
    UnsavedMessage message{.content =
                               TMsgContentLoader({.both = BodyView::TextAndHtml}).LoadFromMessage(*parsed)};
    const HeaderFields fields = parsed->Headers();
    message.content->isOurs = true;
    if (fields.Has(kSplitField)) message.content->record.flags |= kSplitWanted;
    message.extra = fields.Value(kExtraField);
    message.storedVersion = fields.Value(kVersionField);
    message.event = ParseInteger<std::int32_t>(fields.Value(kEventField)).value_or(0);
    return message;
}

}
