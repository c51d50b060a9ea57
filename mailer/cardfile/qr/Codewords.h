#pragma once

#include <optional>

#include "cardfile/qr/QrCode.h"

namespace mailer::qr {

// Returns the interleaved data and error-correction codewords, or nothing if the version is too small.
std::optional<std::vector<std::uint8_t>> MakeCodewords(std::string_view text, int version,
                                                       ErrorCorrectLevel level);

// Returns the rows, which are also the columns, of the centres of the alignment patterns.
std::vector<int> AlignmentCentres(int version);

}
