#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/platform/Process.h"
#include "message/charsets/Charset.h"

// What the engines over outside libraries have in common.
namespace mailer::editctl {

// An entry point with its signature.
template <class Function>
struct EntryPoint {
    const char* name;
};

// Calls an entry point. Returns `missing` if the library is absent or lacks it.
template <class R, class... Parameters>
R CallLibrary(const std::optional<platform::DynamicLibrary>& library, int missing,
              EntryPoint<R(Parameters...)> entry, std::type_identity_t<Parameters>... arguments) {
    auto* function = library ? library->Find<R(Parameters...)>(entry.name) : nullptr;
    return function ? function(arguments...) : static_cast<R>(missing);
}

inline std::optional<platform::DynamicLibrary> LoadIfPossible(const std::filesystem::path& file) {
    Result<platform::DynamicLibrary> loaded = platform::DynamicLibrary::Load(file);
    return loaded ? std::optional(std::move(*loaded)) : std::nullopt;
}

inline constexpr std::size_t kMaxWordBytes = 512;

// Converts words to and from the code page of a dictionary.
class CodePage {
public:
    explicit CodePage(std::uint32_t number) : charset_(number ? FindCharsetByCodePage(number) : nullptr) {
        if (!charset_) charset_ = &DefaultCharset();
    }

    // Returns nothing if the code page lacks a character or the word does not fit the library's buffer.
    std::optional<std::string> Encode(std::string_view word, std::size_t limit = kMaxWordBytes) const {
        std::optional<std::string> raw = charset_->Encode(word);
        return raw && raw->size() < limit && raw->find('\0') == raw->npos ? raw : std::nullopt;
    }

    // Decodes words that each end with a NUL, up to the first empty one.
    std::vector<std::string> DecodeList(std::string_view raw) const {
        std::vector<std::string> words;
        for (std::size_t end; (end = raw.find('\0')) != raw.npos && end > 0; raw.remove_prefix(end + 1))
            words.push_back(charset_->Decode(raw.substr(0, end)));
        return words;
    }

private:
    const Charset* charset_;
};

// The bit of a SpellOption, and the library's bit or option for it.
struct OptionBit {
    std::uint32_t ours, theirs;
};

}
