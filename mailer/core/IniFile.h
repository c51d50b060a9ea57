#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "core/StoredFiles.h"

namespace mailer {

// Settings as text: sections of "key=value" lines, UTF-8. Names are compared without regard to letter case;
// remarks and the order of lines survive.
class TBigIniFile {
public:
    // Reads the file. One that can't be read is put aside and its previous version taken (see ReadOrRecover);
    // a missing one is empty. When the file may be whole but could not be read, GetStatus() says so and
    // Store() refuses to write over it.
    TBigIniFile(StoredFiles& files, std::filesystem::path path);

    const Status& GetStatus() const { return status_; }

    std::string ReadString(std::string_view section, std::string_view key, std::string_view other = {}) const;
    // Decimal, or hexadecimal after "0x".
    std::int64_t ReadInteger(std::string_view section, std::string_view key, std::int64_t other = 0) const;
    bool ReadBool(std::string_view section, std::string_view key, bool other = false) const;
    bool Has(std::string_view section, std::string_view key) const;

    // Any text comes back as it was, but for CR LF and CR, which become LF.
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
        std::string text; // a remark or anything else that is no value
        std::string key;  // empty for those
        std::string value;
    };
    struct Section {
        std::string name; // empty for what stands before the first one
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

// Bytes 00h to 20h, quotes, apostrophes, equals signs and backslashes as a backslash and two hexadecimal
// digits; and back, where a backslash without two digits stays as it is.
std::string EscapeIniBytes(std::string_view bytes);
std::string UnescapeBytes(std::string_view text);

}
