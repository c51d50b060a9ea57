/*
 * Keeps an INI file in memory as sections of lines, so that remarks and lines it does not
 * understand survive a rewrite. The constructor reads and parses the file, the Read and Write
 * methods work on the parsed lines, and Store writes them back only if something changed. Names
 * are compared without case. A line with an empty key is one kept as it stood. A failed read stays
 * in status_ and blocks Store, so the file is not overwritten.
 */
#include "core/IniFile.h"

#include <algorithm>
#include <charconv>

#include "core/Ascii.h"
#include "core/Unicode.h"

namespace mailer {

namespace {

// A value that a plain line would change is written in quotes, with its line ends, quotes and
// backslashes escaped.
std::string Quote(const std::string& value) {
    // Backslashes in a plain value stay single, because Unquote resolves escapes only between
    // quotes: C:\Mail is written as it is.
    const bool plain =
        Trim(value) == value && value.find('\n') == std::string::npos && !value.starts_with('"');
    if (plain) return value;
    // Backslashes are doubled first, or the ones added for quotes and line ends would be doubled
    // as well. The value "a", quotes included, becomes "\"a\"".
    return "\"" + ReplaceAll(ReplaceAll(ReplaceAll(value, "\\", "\\\\"), "\"", "\\\""), "\n", "\\n") + "\"";
}

// "#1=..." is an entry of a list.
bool IsRemark(std::string_view line) {
    // The line must not be empty; Parse ensures this by looking for "=" first.
    return line[0] == ';' || (line[0] == '#' && !(line.size() > 1 && IsDigit(line[1])));
}

std::string Unquote(std::string_view value) {
    if (value.size() < 2 || value.front() != '"' || value.back() != '"') return std::string(value);
    value = value.substr(1, value.size() - 2);
    std::string plain;
    for (std::size_t i = 0; i < value.size(); ++i) {
        const bool escape = value[i] == '\\' && i + 1 < value.size();
        if (escape) ++i;
        // An escaped character other than n stands for itself, which covers quotes and
        // backslashes.
        plain += escape && value[i] == 'n' ? '\n' : value[i];
    }
    return plain;
}

}

TBigIniFile::TBigIniFile(StoredFiles& files, std::filesystem::path path)
    : files_(files), path_(std::move(path)) {
    // What a power cut left unwritten is missing or filled with NUL.
    const auto text = files_.ReadOrRecover(
        path_, [](std::string_view bytes) { return !bytes.empty() && bytes.find('\0') == bytes.npos; });
    // The UTF-8 byte order mark is cut off, or a header on the first line would not begin with "["
    // and would be missed.
    if (text)
        Parse(TextOfBytes(text->starts_with("\xEF\xBB\xBF") ? std::string_view(*text).substr(3) : *text));
    else
        status_ = text.error();
}

void TBigIniFile::Parse(std::string_view text) {
    // The first section has no name and takes the lines before any header, so back() below is
    // valid from the start.
    sections_.assign(1, {});
    for (const std::string_view line : SplitLines(text)) {
        const std::string_view trimmed = Trim(line);
        if (trimmed.starts_with('[') && trimmed.ends_with(']')) {
            sections_.push_back({std::string(Trim(trimmed.substr(1, trimmed.size() - 2))), {}});
            continue;
        }
        // Only the first "=" splits, so "a = b=c" gives the key "a" and the value "b=c". ToText
        // then writes "a=b=c", without the spaces.
        const std::size_t equals = trimmed.find('=');
        Line entry;
        if (equals == std::string_view::npos || equals == 0 || IsRemark(trimmed)) {
            entry.text = line;
        } else {
            entry.key = Trim(trimmed.substr(0, equals));
            entry.value = Unquote(Trim(trimmed.substr(equals + 1)));
        }
        sections_.back().lines.push_back(std::move(entry));
    }
}

std::string TBigIniFile::ToText() const {
    std::string text;
    for (const Section& section : sections_) {
        if (!section.name.empty()) text += "[" + section.name + "]\n";
        for (const Line& line : section.lines)
            text += (line.key.empty() ? line.text : line.key + "=" + Quote(line.value)) + "\n";
    }
    return text;
}

const TBigIniFile::Line* TBigIniFile::Find(std::string_view section, std::string_view key) const {
    // A section may occur more than once. The search goes on through all of them, and the first
    // match wins.
    for (const Section& candidate : sections_) {
        if (!EqualNoCase(candidate.name, section)) continue;
        for (const Line& line : candidate.lines)
            if (!line.key.empty() && EqualNoCase(line.key, key)) return &line;
    }
    return nullptr;
}

std::string TBigIniFile::ReadString(std::string_view section, std::string_view key,
                                    std::string_view other) const {
    const Line* line = Find(section, key);
    return line ? line->value : std::string(other);
}

std::int64_t TBigIniFile::ReadInteger(std::string_view section, std::string_view key,
                                      std::int64_t other) const {
    const Line* line = Find(section, key);
    if (!line) return other;
    std::string_view digits = line->value;
    // The whole value must be a number: "0x1F" gives 31, while "12 kg", an empty value or one that
    // overflows gives the default.
    const bool hexadecimal = StartsWithNoCase(digits, "0x");
    if (hexadecimal) digits.remove_prefix(2);
    std::int64_t value = 0;
    const auto [end, failure] =
        std::from_chars(digits.data(), digits.data() + digits.size(), value, hexadecimal ? 16 : 10);
    return failure == std::errc() && end == digits.data() + digits.size() ? value : other;
}

bool TBigIniFile::ReadBool(std::string_view section, std::string_view key, bool other) const {
    // Only numbers count: "2" is true, while "yes" gives the default.
    return ReadInteger(section, key, other) != 0;
}

bool TBigIniFile::Has(std::string_view section, std::string_view key) const {
    return Find(section, key) != nullptr;
}

void TBigIniFile::WriteString(std::string_view section, std::string_view key, std::string_view value) {
    // Pairs are replaced first, or each would become two line ends. Quote escapes only "\n", so no
    // "\r" may remain.
    std::string clean = ReplaceAll(ReplaceAll(std::string(value), "\r\n", "\n"), "\r", "\n");
    std::erase(clean, '\0'); // A file that contains a NUL counts as damaged.
    if (Line* line = const_cast<Line*>(Find(section, key))) {
        // An equal value leaves changed_ alone, which saves Store a needless write.
        if (line->value == clean) return;
        line->value = clean;
    } else {
        auto place = std::find_if(sections_.begin(), sections_.end(),
                                  [&](const Section& s) { return EqualNoCase(s.name, section); });
        if (place == sections_.end()) place = sections_.insert(place, {std::string(section), {}});
        place->lines.push_back({{}, std::string(key), clean});
    }
    changed_ = true;
}

void TBigIniFile::WriteInteger(std::string_view section, std::string_view key, std::int64_t value) {
    WriteString(section, key, std::to_string(value));
}

void TBigIniFile::WriteBool(std::string_view section, std::string_view key, bool value) {
    WriteString(section, key, value ? "1" : "0");
}

void TBigIniFile::EraseKey(std::string_view section, std::string_view key) {
    // Duplicates go too, in every section of this name, because Find would otherwise turn up the
    // next one.
    for (Section& candidate : sections_)
        if (EqualNoCase(candidate.name, section))
            changed_ |= std::erase_if(candidate.lines, [&](const Line& line) {
                            return !line.key.empty() && EqualNoCase(line.key, key);
                        }) > 0;
}

void TBigIniFile::EraseSection(std::string_view section) {
    changed_ |= std::erase_if(sections_, [&](const Section& candidate) {
                    return !candidate.name.empty() && EqualNoCase(candidate.name, section);
                }) > 0;
}

std::vector<std::string> TBigIniFile::Sections() const {
    std::vector<std::string> names;
    for (const Section& section : sections_)
        if (!section.name.empty()) names.push_back(section.name);
    return names;
}

std::vector<std::string> TBigIniFile::Keys(std::string_view section) const {
    std::vector<std::string> keys;
    for (const Section& candidate : sections_) {
        if (!EqualNoCase(candidate.name, section)) continue;
        for (const Line& line : candidate.lines)
            if (!line.key.empty()) keys.push_back(line.key);
    }
    return keys;
}

Status TBigIniFile::Store() {
    if (!status_) return status_;
    if (!changed_) return {};
    Status stored = files_.Replace(path_, ToText());
    // After a failure the flag stays set, so the next Store tries again.
    if (stored) changed_ = false;
    return stored;
}

// Writes bytes up to the space, quotes, "=" and backslashes as a backslash and their hexadecimal
// form, so "a b" becomes "a\20b". UnescapeBytes reverses this.
std::string EscapeIniBytes(std::string_view bytes) {
    std::string escaped;
    for (const char c : bytes) {
        if (static_cast<unsigned char>(c) <= ' ' || c == '"' || c == '\'' || c == '=' || c == '\\')
            escaped += "\\" + HexOfBytes({&c, 1});
        else
            escaped += c;
    }
    return escaped;
}

std::string UnescapeBytes(std::string_view text) {
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Two characters must follow the backslash, so in "a\2" it is copied as it stands. An
        // empty result from BytesOfHex keeps it too.
        const std::string byte =
            text[i] == '\\' && i + 2 < text.size() ? BytesOfHex(text.substr(i + 1, 2)) : std::string();
        if (byte.empty()) {
            bytes += text[i];
        } else {
            bytes += byte;
            i += 2;
        }
    }
    return bytes;
}

}
