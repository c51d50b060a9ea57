#include "editor/draft/UnsavedMessage.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/SpareFolders.h"
#include "crypto/Hash.h"
#include "editor/draft/Preparation.h"
#include "message/content/ContentLoader.h"
#include "message/text/Url.h"
#include "store/accounts/AccountFiles.h"
#include "templates/makers/UnsavedFile.h"

namespace mailer::editor {

namespace {

namespace fs = std::filesystem;

// The file is a draft with these fields before its own.
constexpr std::string_view kExtraField = "X-Jox-Unsaved", kSplitField = "X-Jox-Unsaved-Split",
                           kVersionField = "X-Jox-Unsaved-Version", kEventField = "X-Jox-Unsaved-Event",
                           kDataFolderField = "X-Jox-Unsaved-Data-Folder";

std::string Field(std::string_view name, std::string_view value) {
    return std::string(name).append(": ").append(value).append("\r\n");
}

// Names the account by its id, because the user may move its directory to a disk with more space. A number
// follows.
std::string SpareName(const TUser& account) {
    const std::string id = std::to_string(account.Get(AccountProperty::AccountId));
    return crypto::LowerHex(crypto::Hash(crypto::HashKind::Sha256, id)).substr(0, 16) + "." +
           account.GetFile(kUnsavedMessages).filename().string();
}

}

Result<fs::path> KeepUnsaved(StoredFiles& files, AssemblyRequest request, const MakerHelp& help,
                             const std::string& storedVersion, std::int32_t event, UnsavedPlace place,
                             std::stop_token stop) {
    request.isDraft = true;
    request.protection = {};
    const Result<AssembledMessage> message = AssembleMessage(request, help, std::move(stop));
    if (!message) return message.error();

    const TUser& account = *request.draft.account;
    const std::string fields = Field(kExtraField, EncodeExtra(request.draft)) +
                               (request.draft.options.split ? Field(kSplitField, "1") : "") +
                               (storedVersion.empty() ? "" : Field(kVersionField, storedVersion)) +
                               (event ? Field(kEventField, std::to_string(event)) : "") +
                               Field(kDataFolderField, PercentEncode(account.Context().dataFolder.string()));
    const auto write = [&](const fs::path& base) {
        FileInput text(message->file);
        return templates::WriteUnsavedFile(files, base, fields, text);
    };
    Result<fs::path> kept = write(account.GetFile(kUnsavedMessages));
    if (kept || place == UnsavedPlace::Account) return kept;
    for (const fs::path& folder : SpareFolders(MissingFolder::Make))
        if (Result<fs::path> spare = write(folder / SpareName(account))) return spare;
    return kept;
}

std::vector<fs::path> FindUnsaved(const TUser& account) {
    std::vector<fs::path> bases{account.GetFile(kUnsavedMessages)}, found;
    for (const fs::path& folder : SpareFolders(MissingFolder::Skip))
        bases.push_back(folder / SpareName(account));
    for (const fs::path& base : bases) {
        const std::string start = base.filename().string();
        for (const fs::directory_entry& entry : ListDirectory(base.parent_path()))
            if (const std::string name = entry.path().filename().string();
                name.starts_with(start) && ParseInteger<int>(name.substr(start.size())))
                found.push_back(entry.path());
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
    message.content->isOurs = !IsRedirected(fields);
    if (fields.Has(kSplitField)) message.content->record.flags |= MessageFlag::SplitWanted;
    message.extra = fields.Value(kExtraField);
    message.storedVersion = fields.Value(kVersionField);
    message.event = ParseInteger<std::int32_t>(fields.Value(kEventField)).value_or(0);
    message.dataFolder = PercentDecode(fields.Value(kDataFolderField));
    return message;
}

bool BelongsToOtherFolder(const UnsavedMessage& message, const fs::path& dataFolder) {
    std::error_code failure;
    // The user may have moved the folder to a disk with more space.
    if (fs::is_empty(message.dataFolder, failure) || failure) return false;
    return !fs::equivalent(message.dataFolder, dataFolder, failure) && !failure;
}

}
