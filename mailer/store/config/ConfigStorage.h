#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "core/DataFiles.h"
#include "core/IniFile.h"

namespace mailer {

// Typed values in the sections of a settings file.
//
// Texts and paths have keys beside their own one, which hold the same value as UTF-8 or with the place of the
// data folder left open. These are preferred when they are there, so that a data folder can be moved.
class TConfigStorageIni {
public:
    // "global.ini" is read before anybody has given a password: it goes through PlainFiles.
    TConfigStorageIni(StoredFiles& files, std::filesystem::path path, const PathMacros& macros);

    // See TBigIniFile: after an error nothing is written over the file.
    const Status& GetStatus() const { return ini_.GetStatus(); }
    // Makes the file's folder when that is missing.
    Status Store();

    // The section for everything below. With a variant, such as a screen, it is "SECTION__VARIANT".
    void OpenSection(std::string_view section = "General", std::string_view variant = {});
    void EraseSection() { ini_.EraseSection(section_); }

    bool Has(std::string_view key) const { return ini_.Has(section_, key); }
    void EraseKey(std::string_view key) { ini_.EraseKey(section_, key); }

    std::int64_t ReadInteger(std::string_view key, std::int64_t other = 0) const {
        return ini_.ReadInteger(section_, key, other);
    }
    bool ReadBool(std::string_view key, bool other = false) const {
        return ini_.ReadBool(section_, key, other);
    }
    std::string ReadString(std::string_view key, std::string_view other = {}) const {
        return ini_.ReadString(section_, key, other);
    }
    void WriteInteger(std::string_view key, std::int64_t value) { ini_.WriteInteger(section_, key, value); }
    void WriteBool(std::string_view key, bool value) { ini_.WriteBool(section_, key, value); }
    void WriteString(std::string_view key, std::string_view value) { ini_.WriteString(section_, key, value); }

    // A text with its UTF-8 key.
    std::optional<std::string> ReadText(std::string_view key) const;
    void WriteText(std::string_view key, std::string_view text);

    std::optional<std::filesystem::path> ReadPath(std::string_view key) const;
    void WritePath(std::string_view key, const std::filesystem::path& path);

    // Returns nothing unless exactly `size` bytes are stored.
    std::optional<std::string> ReadBytes(std::string_view key, std::size_t size) const;
    void WriteBytes(std::string_view key, std::string_view bytes);

private:
    const std::filesystem::path folder_;
    TBigIniFile ini_;
    const PathMacros& macros_;
    std::string section_ = "General";
};

}
