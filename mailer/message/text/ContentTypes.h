#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// Which kind of file has which name: the shared MIME database, as the desktop and all its programs see it.
// Read once, when first asked. Safe from any thread. File dialogs take their filters from QMimeDatabase,
// which reads the same files.
namespace mailer {

inline constexpr std::string_view kUnknownContentType = "application/octet-stream";

// "image/jpeg" for "jpg", ".JPG" or "Jpg"; empty when none is registered.
std::string ContentTypeOfExtension(std::string_view extension);
// By the whole name ("x.tar.gz", "Makefile"); kUnknownContentType when nothing fits.
std::string ContentTypeOfFileName(std::string_view fileName);
// "jpg" for "image/jpeg", whatever the case of its letters; also for other names of the type. Empty when none
// is registered.
std::string ExtensionOfContentType(std::string_view contentType);

// The same for folders of one's own, the most important first.
class ContentTypeTable {
public:
    explicit ContentTypeTable(std::vector<std::filesystem::path> mimeFolders);

    std::string TypeOfName(std::string_view fileName) const; // empty when nothing fits
    std::string ExtensionOf(std::string_view contentType) const;

private:
    struct Glob {
        std::string pattern; // lower case, unless case counts
        std::string type;
        int weight;
        bool caseCounts;
    };
    struct Alias {
        std::string other, type;
    };
    void ReadGlobs(const std::filesystem::path& file);
    void ReadAliases(const std::filesystem::path& file);
    const Glob* FindExtension(std::string_view suffix, std::string_view original) const;

    std::vector<std::filesystem::path> folders_;
    std::vector<Glob> suffixes_; // "*.jpg" without its "*", sorted by pattern, the better one first
    std::vector<Glob> others_;   // whole names and other patterns
    std::vector<Alias> aliases_; // sorted by the other name
};

}
