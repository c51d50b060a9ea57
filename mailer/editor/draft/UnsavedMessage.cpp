#include "editor/draft/UnsavedMessage.h"

#include <algorithm>

#include "core/Ascii.h"
#include "message/content/ContentLoader.h"
#include "message/content/SplitMessage.h"
#include "store/accounts/AccountFiles.h"
#include "templates/makers/UnsavedFile.h"

namespace mailer::editor {

namespace {

namespace fs = std::filesystem;

// The file is a draft with these fields before its own.
constexpr std::string_view kExtraField = "X-Jox-Unsaved", kSplitField = "X-Jox-Unsaved-Split",
                           kVersionField = "X-Jox-Unsaved-Version", kEventField = "X-Jox-Unsaved-Event";

std::string Field(std::string_view name, std::string_view value) {
    return std::string(name).append(": ").append(value).append("\r\n");
}

}

Result<fs::path> KeepUnsaved(StoredFiles& files, AssemblyRequest request, const MakerHelp& help,
                             const std::string& storedVersion, std::int32_t event, std::stop_token stop) {
    request.isDraft = true;
    request.protection = {};
    const Result<AssembledMessage> message = AssembleMessage(request, help, std::move(stop));
    if (!message) return message.error();

    const std::string fields = Field(kExtraField, EncodeExtra(request.draft)) +
                               (request.draft.options.split ? Field(kSplitField, "1") : "") +
                               (storedVersion.empty() ? "" : Field(kVersionField, storedVersion)) +
                               (event ? Field(kEventField, std::to_string(event)) : "");
    FileInput text(message->file);
    return templates::WriteUnsavedFile(files, *request.draft.account, fields, text);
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
