/*
 * Answers two questions from the lists in a set of MIME folders: which type a file name has, and
 * which extension suits a type. The constructor reads the lists of all folders and then sorts
 * them; the lookups need that order, as they use binary search and take the first fitting hit.
 * After construction the lists no longer change. The free functions at the end share one table,
 * built from the folders that the environment names. Only the search for an extension goes back to
 * disk, to the type's XML file.
 */
#include "message/text/ContentTypes.h"

#include <fnmatch.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <fstream>

#include "core/Ascii.h"

namespace mailer {

namespace {

// The user's own folder comes first and the shared ones follow in the order of XDG_DATA_DIRS,
// since the table lets the earlier folder win between equal entries.
std::vector<std::filesystem::path> MimeFolders() {
    std::vector<std::filesystem::path> folders;
    const auto add = [&](std::string_view base) {
        // An empty entry, as in "/a::/b", would otherwise become the relative path "mime" in the
        // current folder.
        if (!base.empty()) folders.push_back(std::filesystem::path(base) / "mime");
    };
    const auto variable = [](const char* name) {
        const char* value = std::getenv(name);
        return std::string_view(value ? value : "");
    };
    if (const std::string_view own = variable("XDG_DATA_HOME"); !own.empty())
        add(own);
    else if (const std::string_view home = variable("HOME"); !home.empty())
        add(std::string(home) + "/.local/share");
    const std::string_view shared = variable("XDG_DATA_DIRS");
    for (std::string_view folder : Split(shared.empty() ? "/usr/local/share:/usr/share" : shared, ':'))
        add(folder);
    return folders;
}

// Where the database puts a name in front that few programs look for.
constexpr std::pair<std::string_view, std::string_view> kPreferred[] = {{"text/calendar", "ics"},
                                                                        {"text/vcard", "vcf"}};

const ContentTypeTable& SharedTable() {
    // Built by the first caller while others wait, as the language promises for a static local.
    // Later changes to the glob and alias lists show only after a restart.
    static const ContentTypeTable table(MimeFolders());
    return table;
}

}

ContentTypeTable::ContentTypeTable(std::vector<std::filesystem::path> mimeFolders)
    : folders_(std::move(mimeFolders)) {
    for (const std::filesystem::path& folder : folders_) {
        ReadGlobs(folder / "globs2");
        ReadAliases(folder / "aliases");
    }
    // Stable: of equal ones the first folder's counts.
    std::stable_sort(suffixes_.begin(), suffixes_.end(), [](const Glob& a, const Glob& b) {
        // Sorted by pattern for the search in FindExtension; within one pattern the heaviest comes
        // first.
        return a.pattern != b.pattern ? a.pattern < b.pattern : a.weight > b.weight;
    });
    std::stable_sort(others_.begin(), others_.end(),
                     [](const Glob& a, const Glob& b) { return a.weight > b.weight; });
    std::stable_sort(aliases_.begin(), aliases_.end(),
                     [](const Alias& a, const Alias& b) { return a.other < b.other; });
}

// Lines "50:image/jpeg:*.jpg" or, where case counts, "50:text/x-c++src:*.C:cs".
void ContentTypeTable::ReadGlobs(const std::filesystem::path& path) {
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
        std::string_view rest = line;
        const std::string_view weight = CutToken(rest, ':');
        const std::string_view type = CutToken(rest, ':');
        const std::string_view pattern = CutToken(rest, ':');
        int value = 0;
        // Skips lines with fewer than three fields and those whose first field is no number, such
        // as a heading that begins with "#".
        if (pattern.empty() ||
            std::from_chars(weight.data(), weight.data() + weight.size(), value).ec != std::errc())
            continue;
        const bool isCaseSensitive = rest.find("cs") != std::string_view::npos;
        // The search starts at 1 to pass over the leading star: "*.tar.gz" is kept as the suffix
        // ".tar.gz", while "*.[1-9]" needs fnmatch and goes to the others.
        const bool isSuffix =
            pattern.starts_with("*.") && pattern.find_first_of("*?[", 1) == std::string_view::npos;
        const std::string_view kept = isSuffix ? pattern.substr(1) : pattern;
        (isSuffix ? suffixes_ : others_)
            .push_back({isCaseSensitive ? std::string(kept) : ToLowerAscii(kept), std::string(type), value,
                        isCaseSensitive});
    }
}

void ContentTypeTable::ReadAliases(const std::filesystem::path& path) {
    std::ifstream file(path);
    for (std::string other, type; file >> other >> type;) aliases_.push_back({ToLowerAscii(other), type});
}

const ContentTypeTable::Glob* ContentTypeTable::FindExtension(std::string_view suffix,
                                                              std::string_view original) const {
    // The spelling as given is tried first, so ".C" finds a case-sensitive ".C" before the
    // lower-case ".c". The second pass skips case-sensitive entries unless the name was in lower
    // case already.
    for (std::string_view wanted : {original, suffix}) {
        auto found =
            std::lower_bound(suffixes_.begin(), suffixes_.end(), wanted,
                             [](const Glob& glob, std::string_view text) { return glob.pattern < text; });
        for (; found != suffixes_.end() && found->pattern == wanted; ++found)
            if (!found->isCaseSensitive || wanted == original) return &*found;
    }
    return nullptr;
}

std::string ContentTypeTable::TypeOfName(std::string_view fileName) const {
    const std::string lower = ToLowerAscii(fileName);
    const std::string original(fileName);
    // The highest weight wins, then the longest pattern: "README.pdf" is a PDF, "x.tar.gz" no plain gzip
    // file.
    const Glob* best = nullptr;
    const auto consider = [&](const Glob& glob) {
        if (!best ||
            std::pair(glob.weight, glob.pattern.size()) > std::pair(best->weight, best->pattern.size()))
            best = &glob;
    };
    // Tries the suffix from each dot on: "x.tar.gz" gives ".tar.gz" and then ".gz", and at equal
    // weights 7 characters beat 3. One offset serves both spellings, as lowering ASCII letters
    // keeps the length.
    for (std::size_t dot = lower.find('.'); dot != std::string::npos; dot = lower.find('.', dot + 1))
        if (const Glob* glob = FindExtension(std::string_view(lower).substr(dot), fileName.substr(dot)))
            consider(*glob);
    for (const Glob& glob : others_)
        if (fnmatch(glob.pattern.c_str(), (glob.isCaseSensitive ? original : lower).c_str(), 0) == 0)
            consider(glob);
    return best ? best->type : std::string();
}

std::string ContentTypeTable::ExtensionOf(std::string_view contentType) const {
    std::string type = ToLowerAscii(Trim(contentType));
    const auto alias =
        std::lower_bound(aliases_.begin(), aliases_.end(), type,
                         [](const Alias& a, const std::string& text) { return a.other < text; });
    if (alias != aliases_.end() && alias->other == type) type = alias->type;
    for (const auto& [preferred, extension] : kPreferred)
        if (type == preferred) return std::string(extension);

    // A type comes from outside: only one that the database has may name a file of it.
    const auto known =
        std::find_if(suffixes_.begin(), suffixes_.end(), [&](const Glob& glob) { return glob.type == type; });
    // A type that has only whole-name patterns ends here too.
    if (known == suffixes_.end()) return {};
    for (const std::filesystem::path& folder : folders_) {
        // The slash in the type makes the subfolder, as in "image/jpeg.xml". The first folder
        // whose file has a simple glob decides.
        std::ifstream file(folder / (type + ".xml"));
        const std::string xml{std::istreambuf_iterator<char>(file), {}};
        constexpr std::string_view kFirst = "<glob pattern=\"*.";
        if (const std::size_t at = xml.find(kFirst); at != std::string::npos) {
            const std::size_t begin = at + kFirst.size();
            return xml.substr(begin, xml.find('"', begin) - begin);
        }
    }
    // The alphabetically first pattern is the last resort: of ".jpe" and ".jpg" it gives "jpe",
    // whereas the XML file has an order of its own.
    return known->pattern.substr(1);
}

std::string ContentTypeOfFileName(std::string_view fileName) {
    std::string type = SharedTable().TypeOfName(fileName.substr(fileName.find_last_of("/\\") + 1));
    return type.empty() ? std::string(kUnknownContentType) : type;
}

std::string ExtensionOfContentType(std::string_view contentType) {
    return SharedTable().ExtensionOf(contentType);
}

}
