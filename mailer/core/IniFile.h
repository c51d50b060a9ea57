#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "core/StoredFiles.h"

namespace mailer {

// A UTF-8 INI file. Names are case-insensitive; comments and line order are preserved.
class TBigIniFile {
public:
    // Reads the file; a missing file is empty. A damaged file is moved aside and its previous version is used
    // (see ReadOrRecover). If the file may be intact but could not be read, GetStatus() reports that and
    // Store() refuses to overwrite it.
    TBigIniFile(StoredFiles& files, std::filesystem::path path);

    const Status& GetStatus() const { return status_; }

    std::string ReadString(std::string_view section, std::string_view key, std::string_view other = {}) const;
    // Decimal, or hexadecimal after "0x".
    std::int64_t ReadInteger(std::string_view section, std::string_view key, std::int64_t other = 0) const;
    bool ReadBool(std::string_view section, std::string_view key, bool other = false) const;
    bool Has(std::string_view section, std::string_view key) const;

    // Any text is preserved, except that CR LF and CR become LF.
    void WriteString(std::string_view section, std::string_view key, std::string_view value);
    void WriteInteger(std::string_view section, std::string_view key, std::int64_t value);
    void WriteBool(std::string_view section, std::string_view key, bool value);
    void EraseKey(std::string_view section, std::string_view key);
    void EraseSection(std::string_view section);

    std::vector<std::string> Sections() const;
    std::vector<std::string> Keys(std::string_view section) const;

    // Writes the file when something changed.
    Status Store();

private:
    struct Line {
        std::string text; // a comment or another line that is not a key and value
        std::string key;  // empty for such a line
        std::string value;
    };
    struct Section {
        std::string name; // empty for the lines before the first section
        std::vector<Line> lines;
    };

    void Parse(std::string_view text);
    std::string ToText() const;
    const Line* Find(std::string_view section, std::string_view key) const;

    StoredFiles& files_;
    std::filesystem::path path_;
    std::vector<Section> sections_;
    Status status_;
    bool changed_ = false;
};

// Escapes bytes 00h to 20h, quotes, apostrophes, equals signs and backslashes as a backslash and two
// hexadecimal digits. Unescaping keeps a backslash that is not followed by two digits.
std::string EscapeIniBytes(std::string_view bytes);
std::string UnescapeBytes(std::string_view text);

}
