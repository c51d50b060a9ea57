#include "filters/run/OutputFiles.h"

#include <algorithm>
#include <ctime>
#include <mutex>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "core/platform/File.h"
#include "filters/run/MailboxLine.h"
#include "filters/run/TextNames.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/TextPieces.h"
#include "message/text/Url.h"

namespace mailer::filters {

namespace {

namespace fs = std::filesystem;
using X = ExportSettings;

// "report.txt" becomes "report0001.txt".
fs::path NumberedFileName(const fs::path& file, int number) {
    const std::string extension = file.has_extension() ? file.extension().string() : ".";
    return file.parent_path() / FormatPattern("%s%.4d%s", {file.stem().string(), number, extension});
}

// Mailboxes have local times, and an import reads them so.
std::string MailboxDate(std::chrono::sys_seconds time) {
    const std::time_t seconds = time.time_since_epoch().count();
    std::tm parts{};
    char text[32] = "";
    if (::localtime_r(&seconds, &parts)) ::asctime_r(&parts, text);
    return std::string(Trim(text));
}

std::string CsvValue(std::string value) {
    // A spreadsheet would run such a value as a formula.
    const std::string_view trimmed = Trim(value);
    const bool isNumber = trimmed.size() > 1 && trimmed[0] == '-' &&
                          trimmed.find_first_not_of("0123456789.", 1) == trimmed.npos;
    if (!trimmed.empty() && !isNumber && std::string_view("=+-@").find(trimmed[0]) != std::string_view::npos)
        value.insert(0, "'");
    if (value.find_first_of(",;\"\t\r\n") == value.npos) return value;
    return '"' + ReplaceAll(std::move(value), "\"", "\"\"") + '"';
}

// Returns the columns of a file's first line as they are written.
std::vector<std::string> ReadCsvColumns(const ByteFile& file) {
    std::string head(64 * 1024, '\0');
    head.resize(file.ReadAt(0, head.data(), head.size()).ValueOr(0));
    std::vector<std::string> columns(head.empty() ? 0 : 1);
    bool isQuoted = false;
    for (const char c : head) {
        isQuoted ^= c == '"';
        if (!isQuoted && (c == '\r' || c == '\n')) break;
        if (!isQuoted && c == ',')
            columns.emplace_back();
        else
            columns.back() += c;
    }
    return columns;
}

// The text is form data: "name=value" pairs, either one per line or URL-encoded and joined by "&".
std::vector<std::pair<std::string, std::string>> ParseFormData(std::string_view text) {
    constexpr std::size_t kMaxFields = 1000;
    const std::vector<std::string_view> lines = SplitLines(Trim(text));
    const bool isEncoded = lines.size() == 1 && lines[0].find(' ') == text.npos;
    const auto decode = [&](std::string_view field) {
        const std::string plain(Trim(field));
        return CsvValue(isEncoded ? TextOfBytes(PercentDecode(ReplaceAll(plain, "+", " "))) : plain);
    };
    std::vector<std::pair<std::string, std::string>> fields;
    for (std::string_view pair : isEncoded ? Split(lines[0], '&') : lines) {
        if (pair.find('=') == pair.npos || fields.size() == kMaxFields) continue;
        std::string name = decode(CutToken(pair, '='));
        fields.emplace_back(std::move(name), decode(pair));
    }
    return fields;
}

// Values go into the columns that the file already has; those with other names follow them.
Status WriteCsvLine(const TMsgContent& message, const ByteFile& file, OutputStream& output) {
    const Result<std::string> text = message.GetText();
    if (!text) return text.error();
    auto fields = ParseFormData(*text);
    if (fields.empty()) return Error(GetLng(NamedText::RuleNoFormData));
    std::vector<std::string> columns = ReadCsvColumns(file), values(columns.size()), newColumns;
    const bool isNew = columns.empty();
    for (auto& [name, value] : fields) {
        if (const auto column = std::ranges::find(columns, name); column != columns.end()) {
            values[static_cast<std::size_t>(column - columns.begin())] = std::move(value);
            *column = ","; // No name equals this, so a repeated name takes its next column.
        } else {
            newColumns.push_back(std::move(name));
            values.push_back(std::move(value));
        }
    }
    return output.Write((isNew ? Join(newColumns, ",") + "\r\n" : "") + Join(values, ",") + "\r\n");
}

Status CopyRaw(const TRFCMessage& message, OutputStream& output) {
    const auto copied = CopyStream(*message.Raw(), output);
    return copied ? Status() : copied.error();
}

// A failure leaves the file as it was.
Status AppendMessage(const TMsgContent& message, const fs::path& path, unsigned options,
                     const std::string& text) {
    const auto opened = platform::File::Open(path, platform::OpenMode::Create);
    if (!opened) return opened.error();
    platform::File& file = **opened;
    const Result<std::uint64_t> size = file.Size();
    if (!size) return size.error();
    FileOutput output(file, *size);
    Status written = options & X::FormatRfc822 ? CopyRaw(message.message, output)
                     : options & X::FormatUnix ? WriteMailboxEntry(message, *size == 0, output)
                     : options & X::FormatCsv  ? WriteCsvLine(message, file, output)
                                               : output.Write(text + "\r\n");
    if (written) written = output.Finish();
    if (written) written = file.Sync();
    if (written && *size == 0) written = platform::SyncFolder(path.parent_path());
    if (!written) (void)file.Resize(*size);
    return written;
}

}

Result<fs::path> ExpandOutputPath(std::string_view stored, const PathMacros& macros,
                                  const fs::path& defaultFolder,
                                  const std::function<std::string(std::string_view)>& expand) {
    stored = Trim(stored);
    if (stored.size() > 1 && stored.starts_with('"') && stored.ends_with('"'))
        stored = stored.substr(1, stored.size() - 2);
    // A path macro such as %WDIR% belongs to the fixed part.
    const std::size_t firstSeparator = stored.find_first_of("/\\");
    const bool hasPathMacro =
        stored.starts_with('%') &&
        macros.Expand(std::string(stored.substr(0, firstSeparator)) + "/").is_absolute();
    const std::size_t firstMacro = stored.find('%', hasPathMacro ? firstSeparator : 0);
    const auto absolute = [&](std::string_view path) { return macros.Expand(".") / macros.Expand(path); };
    if (firstMacro == stored.npos) return absolute(stored).lexically_normal();

    const std::size_t fixedSize = stored.find_last_of("/\\", firstMacro) + 1;
    const fs::path fixed = fixedSize == 0 ? defaultFolder : absolute(stored.substr(0, fixedSize));
    constexpr std::size_t kMaxName = 200;
    const std::string rest = ReplaceAll(expand(stored.substr(fixedSize)), "\\", "/");
    fs::path path = fixed;
    for (const std::string_view part : Split(rest, '/')) {
        if (Trim(part).empty()) continue;
        std::string name = part.size() > kMaxName ? CleanFileName(part) : std::string(Trim(part));
        // A sender could choose a name that "tar czf mail.tgz *" takes for an option.
        if (name.starts_with('-')) name[0] = '_';
        path /= name;
    }
    if (!LiesIn((fixed / "x").lexically_normal().parent_path(), path))
        return Error(ErrorKind::Refused, FormatText(NamedText::RulePathLeavesFolder, path.string()));
    return path.lexically_normal();
}

Status SaveMessageToFile(const TMsgContent& message, fs::path file, unsigned options,
                         const std::function<Result<std::string>()>& formatText) {
    const Result<std::string> text =
        options & (X::FormatRfc822 | X::FormatUnix | X::FormatCsv) ? std::string() : formatText();
    if (!text) return text.error();
    if (Status made = platform::MakeFolders(file.parent_path()); !made) return made;

    static std::mutex mutex; // Keeps two threads from writing to one file or choosing one name.
    const std::lock_guard lock(mutex);
    std::error_code ignored;
    const fs::path wanted = file;
    for (int number = 1; (options & X::Increment) && fs::exists(file, ignored); ++number)
        file = NumberedFileName(wanted, number);
    if (!(options & (X::Overwrite | X::FormatRfc822)) || !fs::exists(file, ignored))
        return AppendMessage(message, file, options, *text);

    const fs::path fresh = FreshPathIn(file.parent_path(), file.filename().string() + ".new");
    Status written = AppendMessage(message, fresh, options, *text);
    if (written) written = platform::RenameReplacing(fresh, file);
    if (!written) fs::remove(fresh, ignored);
    return written;
}

bool IsMailboxSeparator(std::string_view line) {
    const std::size_t marks = std::min(line.find_first_not_of('>'), line.size());
    return marks == 0 ? line.starts_with("From ") : StartsWithNoCase(line.substr(marks), "From ");
}

Status WriteMailboxEntry(const TMsgContent& message, bool isFirst, OutputStream& output) {
    std::string sender = "???@???";
    for (const AddressField field : {AddressField::ReplyTo, AddressField::From})
        if (const TRFCAddressList list = message.Headers().Addresses(field); !list.empty())
            sender = list[0].GetAddress();
    std::ranges::replace_if(sender, IsSpace, '_');
    const std::uint32_t date = message.record.date != 0 ? message.record.date : message.record.received;
    Status written =
        output.Write((isFirst ? "From " : "\nFrom ") + sender + "  " + MailboxDate(TimeOf(date)) + "\n");

    const std::unique_ptr<InputStream> input = message.message.Raw();
    TTextReader reader(*input);
    for (std::string line; written && reader.ReadLine(line);)
        written = output.Write((IsMailboxSeparator(line) ? ">" : "") + line + "\n");
    return written ? reader.GetStatus() : written;
}

Status WriteRawMessage(const TRFCMessage& message, const fs::path& path) {
    const auto file = platform::File::Open(path, platform::OpenMode::CreateNew);
    if (!file) return file.error();
    FileOutput output(**file);
    const Status copied = CopyRaw(message, output);
    return copied ? output.Finish() : copied;
}

Status SaveAttachments(const TMsgContent& message, const fs::path& folder, ExtractSettings::IfExists mode) {
    const IfExists ifExists = mode == ExtractSettings::IfExists::Overwrite ? IfExists::Replace
                              : mode == ExtractSettings::IfExists::Ignore  ? IfExists::Refuse
                                                                           : IfExists::Number;
    Status first = platform::MakeFolders(folder);
    if (!first) return first;
    for (const Ref<TAttach>& part : message.Parts()) {
        if (!IsAttachedFile(*part)) continue;
        const auto saved = SaveAttachment(*part, folder, ifExists);
        if (!saved && first && saved.error().kind != ErrorKind::Exists) first = saved.error();
    }
    return first;
}

}
