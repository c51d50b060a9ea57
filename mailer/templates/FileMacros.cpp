// The macros that read files and attach them. File names come from TemplateText::ToPath.

#include <fnmatch.h>

#include <algorithm>

#include "addrbook/Export.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/text/Wrapping.h"
#include "templates/Macros.h"
#include "templates/TextNames.h"

namespace mailer::templates {
namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t kMaxTextFile = 64 << 20;

bool HasWildcard(std::string_view name) { return name.find_first_of("*?") != name.npos; }

// Stored templates may separate folders with "\".
fs::path PathOf(std::string_view name) { return ReplaceAll(std::string(name), "\\", "/"); }

// Returns the regular files that match the last component, sorted by name. Hidden ones match only a mask that
// starts with a full stop.
std::vector<fs::path> FindFiles(const fs::path& mask) {
    std::error_code error;
    if (!HasWildcard(mask.filename().native()))
        return fs::is_regular_file(mask, error) ? std::vector{mask} : std::vector<fs::path>();
    const std::string pattern = mask.filename() == "*.*" ? "*" : ReplaceAll(mask.filename(), "[", "[[]");
    std::vector<fs::path> files;
    for (fs::directory_iterator entry(mask.has_parent_path() ? mask.parent_path() : ".", error), end;
         !error && entry != end; entry.increment(error)) {
        std::error_code ignored;
        if (fnmatch(pattern.c_str(), entry->path().filename().c_str(), FNM_PERIOD | FNM_CASEFOLD) == 0 &&
            entry->is_regular_file(ignored))
            files.push_back(entry->path());
    }
    std::ranges::sort(files);
    return files;
}

Result<std::string> ReadTextFile(const Processor& p, const fs::path& path, std::string_view charsetName) {
    // Devices and pipes might never end.
    if (std::error_code error; !fs::is_regular_file(path, error))
        return Error(ErrorKind::NotFound,
                     (error ? error : std::make_error_code(std::errc::invalid_argument)).message());
    const Result<std::unique_ptr<InputStream>> input = BodyOfPath(path)->Open();
    if (!input) return input.error();
    const Result<std::string> bytes = ReadAll(**input, kMaxTextFile);
    if (!bytes) return bytes;
    if (bytes->starts_with("\xFF\xFE") || bytes->starts_with("\xFE\xFF"))
        return Utf8OfUtf16Bytes(std::string_view(*bytes).substr(2), bytes->starts_with('\xFE'));
    if (bytes->starts_with("\xEF\xBB\xBF")) return Utf8Charset().Decode(*bytes);
    if (const Charset* named = charsetName.empty() ? nullptr : FindCharset(charsetName))
        return named->Decode(*bytes);
    return (p.GetFileCharset() && !IsValidUtf8(*bytes) ? *p.GetFileCharset() : DefaultCharset())
        .Decode(*bytes);
}

struct FileText {
    std::string text;
    std::string errors; // for the reader of the message; never template text
};

FileText ReadFiles(Processor& p, Params& params) {
    const std::string name = params.GetPieces(0).ToPath();
    const std::string_view charsetName = Trim(params.Get(1));
    if (EqualNoCase(charsetName, "HINT")) {
        const auto page = p.Help().readHintPage ? p.Help().readHintPage(name) : std::nullopt;
        return page ? FileText{NormalizeFileText(*page), {}}
                    : FileText{{}, Problem(p, FormatText(Text::ErrorReadingFile, name))};
    }

    std::vector<fs::path> files{PathOf(name)};
    if (HasWildcard(name)) {
        const bool onlyNewest = name.starts_with('>');
        files = FindFiles(PathOf(Trim(std::string_view(name).substr(onlyNewest))));
        if (files.empty()) return {{}, Problem(p, FormatText(Text::ErrorReadingFile, name))};
        const auto writeTime = [](const fs::path& file) {
            std::error_code error;
            return fs::last_write_time(file, error);
        };
        if (onlyNewest) files = {std::ranges::max(files, {}, writeTime)};
    }
    FileText result;
    for (const fs::path& file : files) {
        if (result.text.size() > kMaxTextFile) return {{}, Problem(p, GetLng(NamedText::TemplateTooLarge))};
        const Result<std::string> text = ReadTextFile(p, file, charsetName);
        if (text)
            result.text += NormalizeFileText(*text);
        else if (text.error().kind == ErrorKind::NotFound)
            result.errors += Problem(p, " < " + file.string() + " (" + text.error().text + ") >");
        else
            result.errors += Problem(p, FormatText(Text::ErrorReadingFile, file.string()));
    }
    return result;
}

// Replaces a backslash and one of `letters` by the text at the same place in `meanings`.
std::string Unescape(std::string_view text, std::string_view letters,
                     std::initializer_list<std::string_view> meanings) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::size_t found =
            text[i] == '\\' && i + 1 < text.size() ? letters.find(text[i + 1]) : letters.npos;
        result += found == letters.npos ? text.substr(i, 1) : meanings.begin()[found];
        i += found != letters.npos;
    }
    return result;
}

std::string Attach(Processor& p, Params& params) {
    std::string errors;
    for (std::size_t i = 0; i < params.Count(); ++i) {
        const fs::path name = PathOf(params.GetPieces(i).ToPath());
        const std::vector<fs::path> files = FindFiles(name.has_parent_path() ? name : p.GetFileDir() / name);
        if (files.empty()) errors += Problem(p, FormatText(Text::CannotFindFile, params.Get(i)));
        for (const fs::path& found : files) {
            std::error_code error;
            const fs::path file = fs::absolute(found, error).lexically_normal();
            if (std::ranges::count(p.state.attachments, file, &TemplateAttachment::file) > 0) continue;
            const std::uint64_t size = fs::file_size(file, error);
            p.state.attachments.push_back({file.filename(), error ? 0 : size, file});
        }
    }
    return errors;
}

// Finds a contact by its handle, address or name.
addrbook::Contact FindContact(const Processor& p, const std::string& name) {
    addrbook::AddressBooks* books = p.Help().books;
    if (!books) return {};
    if (addrbook::Contact contact = books->FindNickname(p.GetUser(), name)) return contact;
    if (addrbook::Contact contact = books->FindItemByAddress(name, p.GetUser())) return contact;
    for (addrbook::Contact& contact : books->ResolveName(name))
        if (EqualNoCase(contact->DisplayName(), name)) return contact;
    return {};
}

// Without a parameter, the account's own card is meant.
std::string AttachCards(Processor& p, Params& params) {
    std::string errors;
    if (params.Count() == 0) p.state.options.attachVCard = true;
    for (std::size_t i = 0; i < params.Count(); ++i) {
        const std::string name(Trim(params.Get(i)));
        if (name.empty() || p.state.options.cards.contains(name)) continue;
        const addrbook::Contact contact = FindContact(p, name);
        std::string text;
        StringOutput output(text);
        const Status written = contact ? addrbook::ExportVCards(output, {contact})
                                       : Error(FormatText(NamedText::TemplateContactMissing, name));
        if (!written) {
            errors += Problem(p, written.error().text);
            continue;
        }
        const auto card = MakeRef<TAttach>(BodyOfBytes(std::move(text)), Origin::Template);
        card->fileName = CleanFileName(contact->DisplayName() + ".vcf");
        card->contentType = "text/vcard";
        p.state.options.cards.emplace(name, card);
    }
    return errors;
}

std::string DetachCards(Processor& p, Params& params) {
    if (params.Count() == 0) p.state.options.attachVCard = false;
    for (std::size_t i = 0; i < params.Count(); ++i)
        p.state.options.cards.erase(std::string(Trim(params.Get(i))));
    return {};
}

std::string AttachmentNames(Processor& p, Params& a) {
    p.state.usesAttachmentList = true;
    const std::string separator =
        a.Get(1).empty() ? ", "
                         : Unescape(a.Get(1), "nNmMlL\\", {"\r\n", "\r\n", "\r", "\r", "\n", "\n", "\\"});
    std::vector<std::string_view> names;
    for (const TemplateAttachment& attachment : p.state.attachments) names.push_back(attachment.name);
    return names.empty() ? GetLng(NamedText::NoAttachmentsInTemplate) : Join(names, separator);
}

const TemplateAttachment* FindAttachment(const Processor& p, Params& a) {
    const auto index = static_cast<std::size_t>(a.GetNumber(0).value_or(0));
    return index < p.state.attachments.size() ? &p.state.attachments[index] : nullptr;
}

constexpr auto kFiles = MakeNameTable<Macro>({
    {"ATTACH", Attach},
    {"ATTACHVCARD", AttachCards},
    {"DETACHVCARD", DetachCards},
    {"PUT",
     [](Processor& p, Params& a) {
         const FileText read = ReadFiles(p, a);
         return read.text + read.errors;
     }},
    {"COOKIE",
     [](Processor& p, Params& a) {
         return Unescape(p.ReadCookie(a.GetPieces(0).ToPath(), a.Get(1)), "n\\", {"\r\n", "\\"});
     }},
});

constexpr auto kAttachments = MakeNameTable<Macro>({
    {"ATTACHMENTS", AttachmentNames},
    {"ATTACHCOUNT", [](Processor& p, Params&) { return std::to_string(p.state.attachments.size()); }},
    {"ATTACHNAME",
     [](Processor& p, Params& a) {
         const TemplateAttachment* attachment = FindAttachment(p, a);
         return attachment ? attachment->name : "";
     }},
    {"ATTACHSIZE",
     [](Processor& p, Params& a) {
         const TemplateAttachment* attachment = FindAttachment(p, a);
         return attachment ? std::to_string(attachment->size) : "";
     }},
});

}

std::string PickRandomLine(std::string_view text) {
    std::vector<std::string_view> lines = SplitLines(text);
    std::erase_if(lines, [](std::string_view line) { return Trim(line).empty(); });
    return lines.empty() ? "" : std::string(Trim(lines[RandomBelow(lines.size())]));
}

std::string ReadCookieFile(Processor& processor, std::string_view fileName, std::string_view charsetName) {
    std::string name(fileName);
    for (std::size_t depth = 0; depth < Processor::kMaxIncludeDepth; ++depth) {
        const Result<std::string> text = ReadTextFile(processor, PathOf(name), charsetName);
        if (!text) return Problem(processor, FormatText(Text::CannotOpenFile, name));
        const std::string line = PickRandomLine(*text);
        if (line.size() < 2 || line[0] != '#') return line;
        name = line.substr(1);
        if (name[0] == '#') return name;
    }
    return Problem(processor, GetLng(NamedText::TemplateNestedTooDeeply));
}

std::optional<TemplateText> ExpandFileMacro(Processor& processor, std::string_view name, Params& params) {
    if (name == "INCLUDE") {
        FileText read = ReadFiles(processor, params);
        TemplateText result = processor.Include(read.text, processor.IsHtml());
        result.Append(OwnText(std::move(read.errors), params));
        return result;
    }
    if (const auto macro = kFiles.Find(name)) return OwnText((*macro)(processor, params), params);
    if (const auto macro = kAttachments.Find(name)) return OutsideText((*macro)(processor, params));
    return std::nullopt;
}

}
