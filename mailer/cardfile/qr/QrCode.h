#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "core/base/Result.h"

// An encoder for QR Code model 2 (ISO/IEC 18004).
namespace mailer::qr {

// The values are the standard's indicators.
enum class ErrorCorrectLevel { M = 0, L = 1, H = 2, Q = 3 };
enum class Mode { Numeric = 1, Alphanumeric = 2, Bytes = 4 };

// A square picture with one pixel for each module, row by row.
struct QrBitmap {
    int side = 0;
    std::vector<std::uint8_t> grey; // 0 is black and 255 white.
};

// A finished symbol.
class TQRCode {
public:
    static constexpr int kMaxVersion = 40;
    // The light border that scanners need, in modules.
    static constexpr int kQuietZone = 4;

    // Lays the codewords out with the mask that has the lowest penalty.
    TQRCode(int version, ErrorCorrectLevel level, const std::vector<std::uint8_t>& codewords);

    // Returns the version, from 1 to kMaxVersion.
    int GetTypeNumber() const { return version_; }
    bool IsDark(int row, int column) const { return modules_[row * count_ + column] == Module::Dark; }
    QrBitmap ToBitmap(int margin) const;

private:
    enum class Module : std::uint8_t { Unset, Dark, Light };

    bool IsSet(int row, int column) const { return modules_[row * count_ + column] != Module::Unset; }
    void Set(int row, int column, bool isDark);
    // A trial leaves the format and version information light.
    void MakeImpl(bool isTrial, int mask, const std::vector<std::uint8_t>& codewords);
    void PlacePatterns();
    void PlaceInformation(bool isTrial, int mask);
    void PlaceCodewords(int mask, const std::vector<std::uint8_t>& codewords);
    int Penalty() const;

    int version_, count_;
    ErrorCorrectLevel level_;
    std::vector<Module> modules_;
};

// Returns the most compact mode that can hold the whole text.
Mode ChooseMode(std::string_view text);

// Encodes UTF-8 text as one segment of the smallest version that holds it. Fails if the text is too long.
Result<TQRCode> CreateQRCode(std::string_view text, ErrorCorrectLevel level = ErrorCorrectLevel::L);

}
