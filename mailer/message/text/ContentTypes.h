#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// Maps file names to content types and back, using the desktop's shared MIME database. It is read on first
// use and is thread-safe. File dialogs use QMimeDatabase, which reads the same files.
namespace mailer {

inline constexpr std::string_view kUnknownContentType = "application/octet-stream";

// Returns the type for a whole name ("x.tar.gz", "Makefile"), or kUnknownContentType.
std::string ContentTypeOfFileName(std::string_view fileName);
// Returns "jpg" for "image/jpeg" or one of its aliases, ignoring case, or an empty string.
std::string ExtensionOfContentType(std::string_view contentType);

// A MIME database read from the given folders, the most important first.
class ContentTypeTable {
public:
    explicit ContentTypeTable(std::vector<std::filesystem::path> mimeFolders);

    std::string TypeOfName(std::string_view fileName) const; // Empty if no pattern matches.
    std::string ExtensionOf(std::string_view contentType) const;

private:
    struct Glob {
        std::string pattern; // In lower case, unless it is case-sensitive.
        std::string type;
        int weight;
        bool isCaseSensitive;
    };
    struct Alias {
        std::string other, type;
    };
    void ReadGlobs(const std::filesystem::path& file);
    void ReadAliases(const std::filesystem::path& file);
    const Glob* FindExtension(std::string_view suffix, std::string_view original) const;

    std::vector<std::filesystem::path> folders_;
    std::vector<Glob> suffixes_; // "*.jpg" as ".jpg", sorted by pattern and then by weight.
    std::vector<Glob> others_;   // whole names and other patterns
    std::vector<Alias> aliases_; // sorted by the other name
};

}
