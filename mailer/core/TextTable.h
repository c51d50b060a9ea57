#pragma once

#include <cstddef>
#include <cstdint>

// The built-in texts as the build writes them. For Texts.cpp alone; everybody else uses Texts.h.
namespace mailer::detail {

struct TextEntry {
    std::uint16_t number;
    const char* name;
    const char* text;
};

extern const TextEntry kNumberedTexts[];
extern const std::size_t kNumberedTextsCount;
extern const TextEntry kNamedTexts[];
extern const std::size_t kNamedTextsCount;

}
