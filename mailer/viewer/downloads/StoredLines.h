#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The format that the rules file and the cache's database share: UTF-16 lines of fields that end in ";".
namespace mailer::viewer {

std::vector<std::string> DecodeStoredLines(std::string_view bytes);
std::string EncodeStoredLines(const std::vector<std::string>& lines);

// A ";" inside a field is stored as the character 2.
std::string EncodeField(std::string_view text);
std::string DecodeField(std::string_view field);

// Writes ISO 8601 in UTC. Reading also accepts the local forms of older files.
std::string EncodeTime(std::chrono::sys_seconds time);
std::optional<std::chrono::sys_seconds> DecodeTime(std::string_view field);

}
