#include "cardfile/qr/Codewords.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"

namespace mailer::qr {

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr std::string_view kAlphanumerics = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ $%*+-./:";

// The standard's error-correction characteristics, by version. The data codewords are spread evenly over the
// blocks, with the longer blocks last.
struct BlockTable {
    ErrorCorrectLevel level;
    std::array<std::uint8_t, TQRCode::kMaxVersion> checkWords, blocks;
};
constexpr BlockTable kBlocks[] = {
    {.level = ErrorCorrectLevel::L,
     .checkWords = {7,  10, 15, 20, 26, 18, 20, 24, 30, 18, 20, 24, 26, 30, 22, 24, 28, 30, 28, 28,
                    28, 28, 30, 30, 26, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
     .blocks = {1, 1, 1, 1,  1,  2,  2,  2,  2,  4,  4,  4,  4,  4,  6,  6,  6,  6,  7,  8,
                8, 9, 9, 10, 12, 12, 12, 13, 14, 15, 16, 17, 18, 19, 19, 20, 21, 22, 24, 25}},
    {.level = ErrorCorrectLevel::M,
     .checkWords = {10, 16, 26, 18, 24, 16, 18, 22, 22, 26, 30, 22, 22, 24, 24, 28, 28, 26, 26, 26,
                    26, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28, 28},
     .blocks = {1,  1,  1,  2,  2,  4,  4,  4,  5,  5,  5,  8,  9,  9,  10, 10, 11, 13, 14, 16,
                17, 17, 18, 20, 21, 23, 25, 26, 28, 29, 31, 33, 35, 37, 38, 40, 43, 45, 47, 49}},
    {.level = ErrorCorrectLevel::Q,
     .checkWords = {13, 22, 18, 26, 18, 24, 18, 22, 20, 24, 28, 26, 24, 20, 30, 24, 28, 28, 26, 30,
                    28, 30, 30, 30, 30, 28, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
     .blocks = {1,  1,  2,  2,  4,  4,  6,  6,  8,  8,  8,  10, 12, 16, 12, 17, 16, 18, 21, 20,
                23, 23, 25, 27, 29, 34, 34, 35, 38, 40, 43, 45, 48, 51, 53, 56, 59, 62, 65, 68}},
    {.level = ErrorCorrectLevel::H,
     .checkWords = {17, 28, 22, 16, 22, 28, 26, 26, 24, 28, 24, 28, 22, 24, 24, 30, 28, 28, 26, 28,
                    30, 24, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
     .blocks = {1,  1,  2,  4,  4,  4,  5,  6,  8,  8,  11, 11, 16, 16, 18, 16, 19, 21, 25, 25,
                25, 34, 30, 32, 35, 37, 40, 42, 45, 48, 51, 54, 57, 60, 63, 66, 70, 74, 77, 81}},
};

// Counts the codewords that fit between the function patterns.
std::size_t TotalCodewords(int version) {
    const int side = 4 * version + 17, centres = static_cast<int>(AlignmentCentres(version).size());
    constexpr int kFinders = 3 * 8 * 8, kFormat = 31, kVersion = 36;
    int modules = side * side - kFinders - kFormat - 2 * (side - 16) - (version >= 7 ? kVersion : 0);
    // The patterns on a timing line share five modules with it.
    if (centres > 0) modules -= 25 * (centres * centres - 3) - 2 * 5 * (centres - 2);
    return modules / 8;
}

struct TBitBuffer {
    void Put(std::size_t value, int bits) {
        for (int bit = bits - 1; bit >= 0; --bit, ++count) {
            if (count % 8 == 0) bytes.push_back(0);
            bytes.back() |= ((value >> bit) & 1) << (7 - count % 8);
        }
    }
    Bytes bytes;
    std::size_t count = 0;
};

struct ModeLayout {
    Mode mode;
    std::array<int, 3> countBits; // For versions 1 to 9, 10 to 26 and 27 to 40.
    std::size_t groupSize, radix;
    std::array<int, 3> groupBits; // For a group of one, two and three characters.
};
constexpr ModeLayout kModes[] = {
    {.mode = Mode::Numeric, .countBits = {10, 12, 14}, .groupSize = 3, .radix = 10, .groupBits = {4, 7, 10}},
    {.mode = Mode::Alphanumeric, .countBits = {9, 11, 13}, .groupSize = 2, .radix = 45, .groupBits = {6, 11}},
    {.mode = Mode::Bytes, .countBits = {8, 16, 16}, .groupSize = 1, .radix = 256, .groupBits = {8}},
};

std::optional<Bytes> DataCodewords(std::string_view text, int version, std::size_t capacity) {
    if (text.size() > 3 * capacity) return std::nullopt;
    const ModeLayout& layout = *std::ranges::find(kModes, ChooseMode(text), &ModeLayout::mode);
    TBitBuffer buffer;
    buffer.Put(static_cast<std::size_t>(layout.mode), 4);
    buffer.Put(text.size(), layout.countBits[(version >= 10) + (version >= 27)]);
    for (std::size_t at = 0; at < text.size(); at += layout.groupSize) {
        const std::string_view group = text.substr(at, layout.groupSize);
        std::size_t value = 0;
        for (const char c : group)
            value = value * layout.radix +
                    (layout.mode == Mode::Bytes ? static_cast<std::uint8_t>(c) : kAlphanumerics.find(c));
        buffer.Put(value, layout.groupBits[group.size() - 1]);
    }
    if (buffer.count > 8 * capacity) return std::nullopt;
    if (buffer.count + 4 <= 8 * capacity) buffer.Put(0, 4);
    for (bool isFirst = true; buffer.bytes.size() < capacity; isFirst = !isFirst)
        buffer.bytes.push_back(isFirst ? 236 : 17);
    return buffer.bytes;
}

// Multiplies in GF(256) with the primitive polynomial x^8 + x^4 + x^3 + x^2 + 1.
std::uint8_t Multiply(unsigned a, unsigned b) {
    unsigned product = 0;
    for (; b != 0; b >>= 1, a = (a << 1) ^ (a & 0x80 ? 0x11D : 0))
        if (b & 1) product ^= a;
    return static_cast<std::uint8_t>(product);
}

// Returns the Reed-Solomon check words of one block.
Bytes CheckWords(Bytes block, std::size_t count) {
    Bytes generator{1};
    for (std::uint8_t root = 1; generator.size() <= count; root = Multiply(root, 2)) {
        generator.push_back(0);
        for (std::size_t i = generator.size() - 1; i > 0; --i)
            generator[i] ^= Multiply(generator[i - 1], root);
    }
    const std::size_t size = block.size();
    block.resize(size + count);
    for (std::size_t i = 0; i < size; ++i)
        for (std::size_t j = 1; j <= count; ++j) block[i + j] ^= Multiply(generator[j], block[i]);
    return {block.begin() + size, block.end()};
}

void Interleave(const std::vector<Bytes>& blocks, Bytes& target) {
    for (std::size_t i = 0; i < blocks.back().size(); ++i)
        for (const Bytes& block : blocks)
            if (i < block.size()) target.push_back(block[i]);
}

}

Mode ChooseMode(std::string_view text) {
    if (!text.empty() && std::ranges::all_of(text, IsDigit)) return Mode::Numeric;
    return text.find_first_not_of(kAlphanumerics) == text.npos ? Mode::Alphanumeric : Mode::Bytes;
}

std::vector<int> AlignmentCentres(int version) {
    if (version == 1) return {};
    const int count = version / 7 + 2, last = 4 * version + 10;
    // The standard rounds the spacing up to an even number, except in version 32.
    const int step = version == 32 ? 26 : (last - 6 + 2 * count - 3) / (2 * count - 2) * 2;
    std::vector<int> centres{6};
    for (int i = count - 2; i >= 0; --i) centres.push_back(last - i * step);
    return centres;
}

std::optional<Bytes> MakeCodewords(std::string_view text, int version, ErrorCorrectLevel level) {
    const BlockTable& table = *std::ranges::find(kBlocks, level, &BlockTable::level);
    const std::size_t blockCount = table.blocks[version - 1], checkCount = table.checkWords[version - 1];
    const std::optional<Bytes> data =
        DataCodewords(text, version, TotalCodewords(version) - blockCount * checkCount);
    if (!data) return std::nullopt;

    std::vector<Bytes> blocks, checks;
    for (auto next = data->begin(); blocks.size() < blockCount; next += blocks.back().size()) {
        blocks.emplace_back(next, next + (data->end() - next) / (blockCount - blocks.size()));
        checks.push_back(CheckWords(blocks.back(), checkCount));
    }
    Bytes codewords;
    Interleave(blocks, codewords);
    Interleave(checks, codewords);
    return codewords;
}

}
