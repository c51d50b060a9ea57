#include "organizer/pads/Pads.h"

#include <algorithm>
#include <set>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "message/charsets/Charset.h"
#include "message/charsets/TextFile.h"
#include "organizer/pads/TextNames.h"

namespace mailer::organizer {

namespace fs = std::filesystem;

namespace {

constexpr DataFile kMainPad{"SmartJox.TXT", "SmartJox.EXT"}, kSettings{"SmartJox.INI", "SmartJox.ENI"};
constexpr std::int64_t kMaxPads = 1000;

constexpr std::pair<std::int64_t, std::string_view> kUnicodePages[] = {
    {1200, kUtf16Little}, {1201, kUtf16Big}, {65000, kUtf7}, {65001, kUtf8}};

std::string CharsetOfCodePage(std::int64_t codePage) {
    for (const auto& [page, name] : kUnicodePages)
        if (page == codePage) return std::string(name);
    const Charset* charset = codePage > 0 ? FindCharsetByCodePage(std::uint32_t(codePage)) : nullptr;
    return charset ? charset->Name() : "";
}

std::int64_t CodePageOfCharset(std::string_view charset) {
    for (const auto& [page, name] : kUnicodePages)
        if (name == charset) return page;
    return CharsetOf(charset).CodePage();
}

// Where the settings file keeps a value of the pad with this index.
struct PadKey {
    PadKey(std::size_t index, const std::string& name)
        : section(index == 0 ? "Options" : "Pads"),
          key(index == 0 ? "MainTab" + name : name + "#" + std::to_string(index)) {}
    std::string section, key;
};

}

TJoxPad::TJoxPad(StoredFiles& enciphered, fs::path file, std::string itsCharset)
    : charset(std::move(itsCharset)), enciphered_(&enciphered), file_(std::move(file)) {}

StoredFiles& TJoxPad::Files() const {
    static PlainFiles plain;
    return EqualNoCase(file_.extension().string(), ".EXT") ? *enciphered_ : plain;
}

Result<std::optional<std::string>> TJoxPad::ReadBytes() const {
    // Opening a pipe or a device could block.
    if (std::error_code ignored; fs::exists(file_, ignored) && !fs::is_regular_file(file_, ignored))
        return Error(ErrorKind::Invalid, FormatText(Text::ErrorReadingFile, file_.string()));
    Result<std::string> bytes = Files().Read(file_);
    if (bytes) return std::optional(std::move(*bytes));
    if (bytes.error().kind == ErrorKind::NotFound) return std::optional<std::string>();
    return bytes.error();
}

std::string TJoxPad::Load() {
    Result<std::optional<std::string>> read = ReadBytes();
    loadStatus_ = read ? Status() : read.error();
    needsConversion_ = false;
    if (!read) return {};
    bytes_ = std::move(*read);
    const std::string bytes = bytes_.value_or("");
    DecodedText decoded = DecodeTextFile(bytes, charset);
    if (!decoded.isComplete && !previousCharset_.empty())
        if (DecodedText other = DecodeTextFile(bytes, previousCharset_); other.isComplete)
            decoded = std::move(other);
    if (!decoded.isComplete)
        loadStatus_ = Error(ErrorKind::Damaged,
                            FormatText(NamedText::PadNotInCharset, file_.string(), decoded.charset));

    needsConversion_ = isCharsetForced_ && decoded.isComplete && !EqualNoCase(decoded.charset, charset);
    if (!isCharsetForced_) charset = decoded.charset;
    hasMark_ = bytes.empty() || decoded.hasMark || needsConversion_;
    usesLineFeeds_ =
        decoded.text.find('\n') != std::string::npos && decoded.text.find('\r') == std::string::npos;
    return std::move(decoded.text);
}

void TJoxPad::ChooseCharset(std::string chosen) {
    isCharsetForced_ = !chosen.empty();
    previousCharset_ = std::exchange(charset, std::move(chosen));
}

Status TJoxPad::Save(std::string_view text, bool overwrite) {
    if (!loadStatus_) return loadStatus_;
    if (!overwrite) {
        const Result<std::optional<std::string>> present = ReadBytes();
        if (!present) return present.error();
        if (*present && *present != bytes_)
            return Error(ErrorKind::Exists, FormatText(NamedText::PadChanged, file_.string()));
    }
    const std::string lines =
        usesLineFeeds_ ? ReplaceAll(std::string(text), "\r\n", "\n") : std::string(text);
    std::optional<std::string> bytes = EncodeTextFile(lines, charset, hasMark_);
    const bool fits = bytes.has_value();
    if (!fits) bytes = EncodeTextFile(lines, kUtf16Little, true);
    if (const Status made = platform::MakeFolders(file_.parent_path()); !made) return made;
    if (const Status written = ReplaceTextFile(Files(), file_, *bytes); !written) return written;
    if (!fits) {
        charset = kUtf16Little;
        hasMark_ = true;
    }
    bytes_ = std::move(bytes);
    needsConversion_ = false;
    return {};
}

Status TJoxPad::SaveAs(const fs::path& file, std::string_view text, std::string newCharset) {
    TJoxPad saved = *this;
    saved.file_ = file;
    if (!newCharset.empty() && newCharset != charset) {
        saved.charset = std::move(newCharset);
        saved.hasMark_ = true;
    }
    const Status written = saved.Save(text, true);
    if (written) *this = std::move(saved);
    return written;
}

PadSettings::PadSettings(StoredFiles& files, fs::path dataFolder)
    : files_(files),
      dataFolder_(std::move(dataFolder)),
      macros_(dataFolder_),
      ini_(files, dataFolder_ / kSettings.Name(files.Enciphered())) {
    const auto count = std::size_t(std::clamp<std::int64_t>(ini_.ReadInteger("Pads", "Count"), 0, kMaxPads));
    for (std::size_t i = 0; i <= count; ++i) {
        const auto text = [&](const char* name) {
            const PadKey place(i, name);
            return std::string(Trim(ini_.ReadString(place.section, place.key)));
        };
        const auto number = [&](const char* name) { return ParseInteger<int>(text(name)).value_or(0); };
        if (i > 0 && text("Pad").empty()) continue;
        TJoxPad& pad =
            pads.emplace_back(i == 0 ? MakeMainPad() : TJoxPad(files, macros_.Expand(text("Pad"))));
        pad.charset = text("Charset").empty() ? CharsetOfCodePage(number("Codepage")) : text("Charset");
        pad.caretColumn = std::max(0, number("CursorX"));
        pad.caretLine = std::max(0, number("CursorY"));
    }
    active = std::size_t(ini_.ReadInteger("Pads", "Active"));
    if (active >= pads.size()) active = 0;
    showsInTaskbar = ini_.ReadBool("Options", "TaskBar");
    staysOnTop = ini_.ReadBool("Options", "StayOnTop");
}

TJoxPad PadSettings::MakeMainPad() const {
    return {files_, dataFolder_ / kMainPad.Name(files_.Enciphered())};
}

Status PadSettings::Store() {
    for (std::size_t i = 0; i < pads.size(); ++i) {
        const auto write = [&](const char* name, const std::string& value) {
            const PadKey place(i, name);
            ini_.WriteString(place.section, place.key, value);
        };
        if (i > 0) write("Pad", macros_.Compact(pads[i].File()));
        write("Codepage", std::to_string(CodePageOfCharset(pads[i].charset)));
        write("Charset", pads[i].charset);
        write("CursorX", std::to_string(pads[i].caretColumn));
        write("CursorY", std::to_string(pads[i].caretLine));
    }
    ini_.WriteInteger("Pads", "Count", std::ssize(pads) - 1);
    ini_.WriteInteger("Pads", "Active", std::int64_t(active));
    ini_.WriteBool("Options", "TaskBar", showsInTaskbar);
    ini_.WriteBool("Options", "StayOnTop", staysOnTop);
    return ini_.Store();
}

std::vector<fs::path> PadSettings::TakeLeftOverCopies() {
    std::set<fs::path> folders;
    for (const TJoxPad& pad : pads) folders.insert(pad.File().parent_path());
    std::vector<fs::path> copies;
    std::error_code ignored;
    for (const fs::path& folder : folders)
        for (fs::directory_iterator each(folder, ignored), end; each != end; each.increment(ignored)) {
            const std::string name = each->path().filename().string(), key = HexOfBytes(name);
            if (!StartsWithNoCase(name, "jox") || !EndsWithNoCase(name, ".tmp") || ini_.Has("Offered", key))
                continue;
            ini_.WriteBool("Offered", key, true);
            copies.push_back(each->path());
        }
    return copies;
}

Status PadSettings::AddCopy(fs::path copy) {
    if (files_.Enciphered() && files_.Read(copy)) {
        const fs::path renamed = copy.string() + ".EXT";
        if (const Status moved = platform::RenameReplacing(copy, renamed); !moved) return moved;
        copy = renamed;
    }
    pads.emplace_back(files_, std::move(copy));
    return {};
}

}
