#include "cardfile/qr/QrCode.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cstdlib>

#include "cardfile/qr/Codewords.h"
#include "core/Texts.h"

namespace mailer::qr {

namespace {

constexpr bool (*kMasks[])(int row, int column) = {
    [](int i, int j) { return (i + j) % 2 == 0; },
    [](int i, int) { return i % 2 == 0; },
    [](int, int j) { return j % 3 == 0; },
    [](int i, int j) { return (i + j) % 3 == 0; },
    [](int i, int j) { return (i / 2 + j / 3) % 2 == 0; },
    [](int i, int j) { return i * j % 2 + i * j % 3 == 0; },
    [](int i, int j) { return (i * j % 2 + i * j % 3) % 2 == 0; },
    [](int i, int j) { return (i * j % 3 + (i + j) % 2) % 2 == 0; },
};
constexpr int kTimingLine = 6;
constexpr unsigned kFormatGenerator = 0x537, kFormatMask = 0x5412, kVersionGenerator = 0x1F25;

// Returns the value followed by its BCH check bits.
unsigned WithCheckBits(unsigned value, unsigned generator) {
    value <<= std::bit_width(generator) - 1;
    unsigned rest = value;
    while (std::bit_width(rest) >= std::bit_width(generator))
        rest ^= generator << (std::bit_width(rest) - std::bit_width(generator));
    return value | rest;
}

}

TQRCode::TQRCode(int version, ErrorCorrectLevel level, const std::vector<std::uint8_t>& codewords)
    : version_(version), count_(4 * version + 17), level_(level) {
    int best = 0, lowest = INT_MAX;
    for (int mask = 0; mask < std::ssize(kMasks); ++mask) {
        MakeImpl(true, mask, codewords);
        if (const int penalty = Penalty(); penalty < lowest) lowest = penalty, best = mask;
    }
    MakeImpl(false, best, codewords);
}

void TQRCode::Set(int row, int column, bool isDark) {
    if (row >= 0 && row < count_ && column >= 0 && column < count_)
        modules_[row * count_ + column] = isDark ? Module::Dark : Module::Light;
}

void TQRCode::MakeImpl(bool isTrial, int mask, const std::vector<std::uint8_t>& codewords) {
    modules_.assign(count_ * count_, Module::Unset);
    PlacePatterns();
    PlaceInformation(isTrial, mask);
    PlaceCodewords(mask, codewords);
}

void TQRCode::PlacePatterns() {
    // Each letter is one ring around the centre: dark or light.
    const auto placeRings = [this](int row, int column, std::string_view rings) {
        const int radius = static_cast<int>(rings.size()) - 1;
        for (int r = -radius; r <= radius; ++r)
            for (int c = -radius; c <= radius; ++c)
                Set(row + r, column + c, rings[std::max(std::abs(r), std::abs(c))] == 'd');
    };
    for (const auto& [row, column] : {std::pair(3, 3), {3, count_ - 4}, {count_ - 4, 3}})
        placeRings(row, column, "ddldl");
    const std::vector<int> centres = AlignmentCentres(version_);
    for (const int row : centres)
        for (const int column : centres)
            if (!IsSet(row, column)) placeRings(row, column, "dld");
    for (int i = 8; i < count_ - 8; ++i) {
        Set(kTimingLine, i, i % 2 == 0);
        Set(i, kTimingLine, i % 2 == 0);
    }
}

void TQRCode::PlaceInformation(bool isTrial, int mask) {
    const unsigned format =
        isTrial ? 0 : WithCheckBits(static_cast<unsigned>(level_) * 8 + mask, kFormatGenerator) ^ kFormatMask;
    for (int i = 0; i < 15; ++i) {
        const bool isDark = format >> i & 1;
        Set(i < 6 ? i : i < 8 ? i + 1 : count_ - 15 + i, 8, isDark);
        Set(8, i < 8 ? count_ - 1 - i : i == 8 ? 7 : 14 - i, isDark);
    }
    Set(count_ - 8, 8, !isTrial);
    if (version_ < 7) return;
    const unsigned version = isTrial ? 0 : WithCheckBits(version_, kVersionGenerator);
    for (int i = 0; i < 18; ++i) {
        Set(i / 3, count_ - 11 + i % 3, version >> i & 1);
        Set(count_ - 11 + i % 3, i / 3, version >> i & 1);
    }
}

void TQRCode::PlaceCodewords(int mask, const std::vector<std::uint8_t>& codewords) {
    std::size_t bit = 0;
    bool goesUp = true;
    for (int right = count_ - 1; right > 0; right -= 2, goesUp = !goesUp) {
        if (right == kTimingLine) --right;
        for (int step = 0; step < 2 * count_; ++step) {
            const int row = goesUp ? count_ - 1 - step / 2 : step / 2, column = right - step % 2;
            if (IsSet(row, column)) continue;
            const bool isOne = bit / 8 < codewords.size() && (codewords[bit / 8] >> (7 - bit % 8) & 1);
            Set(row, column, isOne != kMasks[mask](row, column));
            ++bit;
        }
    }
}

int TQRCode::Penalty() const {
    const auto isLikeFinder = [this](int row, int column, int down, int across) {
        if (row + 6 * down >= count_ || column + 6 * across >= count_) return false;
        for (int i = 0; i < 7; ++i)
            if (IsDark(row + i * down, column + i * across) != (i != 1 && i != 5)) return false;
        return true;
    };
    // Counts the modules of a rectangle, as far as it is inside the symbol, that have this colour.
    const auto countAlike = [this](int top, int left, int side, bool isDark) {
        int alike = 0;
        for (int r = std::max(top, 0); r < std::min(top + side, count_); ++r)
            for (int c = std::max(left, 0); c < std::min(left + side, count_); ++c)
                alike += IsDark(r, c) == isDark;
        return alike;
    };
    int penalty = 0, dark = 0;
    for (int row = 0; row < count_; ++row)
        for (int column = 0; column < count_; ++column) {
            const bool isDark = IsDark(row, column);
            dark += isDark;
            if (const int neighbours = countAlike(row - 1, column - 1, 3, isDark) - 1; neighbours >= 6)
                penalty += neighbours - 2;
            if (countAlike(row, column, 2, isDark) == 4) penalty += 3;
            penalty += 40 * (isLikeFinder(row, column, 0, 1) + isLikeFinder(row, column, 1, 0));
        }
    return penalty + std::abs(100 * dark / count_ / count_ - 50) / 5 * 10;
}

QrBitmap TQRCode::ToBitmap(int margin) const {
    const int side = count_ + 2 * margin;
    QrBitmap bitmap{side, std::vector<std::uint8_t>(side * side, 255)};
    for (int row = 0; row < count_; ++row)
        for (int column = 0; column < count_; ++column)
            if (IsDark(row, column)) bitmap.grey[(margin + row) * side + margin + column] = 0;
    return bitmap;
}

Result<TQRCode> CreateQRCode(std::string_view text, ErrorCorrectLevel level) {
    for (int version = 1; version <= TQRCode::kMaxVersion; ++version)
        if (const auto codewords = MakeCodewords(text, version, level))
            return TQRCode(version, level, *codewords);
    return Error(ErrorKind::Invalid, GetLng(Text::TextIsTooLongCannot));
}

}
