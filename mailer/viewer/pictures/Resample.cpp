#include "viewer/pictures/Resample.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <vector>

namespace mailer::viewer {
namespace {

double Cubic(double x, double b, double c) {
    if (x < 1) return ((12 - 9 * b - 6 * c) * x * x * x + (12 * b + 6 * c - 18) * x * x + 6 - 2 * b) / 6;
    return ((-b - 6 * c) * x * x * x + (6 * b + 30 * c) * x * x - (12 * b + 48 * c) * x + 8 * b + 24 * c) / 6;
}

double Sinc(double x) { return x == 0 ? 1 : std::sin(std::numbers::pi * x) / (std::numbers::pi * x); }

// In the order of StretchFilter.
constexpr struct Kernel {
    double radius;
    double (*weight)(double distance);
} kKernels[] = {
    {0.5, [](double) { return 1.0; }},
    {1, [](double x) { return 1 - x; }},
    {2, [](double x) { return Cubic(x, 1, 0); }},
    {3, [](double x) { return Sinc(x) * Sinc(x / 3); }},
    {2, [](double x) { return Cubic(x, 1.0 / 3, 1.0 / 3); }},
};

// The source pixels that make up one target pixel along one axis.
struct Taps {
    int first;
    std::vector<float> weights;
};

Taps TapsOf(int target, double scale, int size, StretchFilter filter) {
    const Kernel& kernel = kKernels[static_cast<int>(filter)];
    const double centre = std::clamp((target + 0.5) / scale - 0.5, 0.0, size - 1.0);
    if (filter == StretchFilter::Nearest) return {static_cast<int>(std::lround(centre)), {1}};
    const double width = std::max(1.0, 1 / scale);
    Taps taps{std::max(0, static_cast<int>(std::ceil(centre - kernel.radius * width))), {}};
    float sum = 0;
    for (int at = taps.first; at < size && at <= centre + kernel.radius * width; ++at)
        sum += taps.weights.emplace_back(kernel.weight(std::abs(at - centre) / width));
    for (float& weight : taps.weights) weight /= sum;
    return taps;
}

}

QImage Resample(const QImage& picture, double scale, QRect part, StretchFilter filter, std::stop_token stop) {
    QImage result(part.size(), picture.format());
    if (result.isNull()) return {};
    std::vector<Taps> columns;
    for (int x = part.left(); x <= part.right(); ++x)
        columns.push_back(TapsOf(x, scale, picture.width(), filter));
    const int left = columns.front().first;
    std::vector<std::array<float, 4>> row(columns.back().first + columns.back().weights.size() - left);

    for (int y = 0; y < part.height(); ++y) {
        if (stop.stop_requested()) return {};
        std::ranges::fill(row, std::array<float, 4>{});
        const Taps rows = TapsOf(part.top() + y, scale, picture.height(), filter);
        for (int tap = 0; tap < std::ssize(rows.weights); ++tap) {
            const QRgb* line = reinterpret_cast<const QRgb*>(picture.constScanLine(rows.first + tap)) + left;
            const float weight = rows.weights[tap];
            for (std::size_t x = 0; x < row.size(); ++x) {
                const int channels[] = {qRed(line[x]), qGreen(line[x]), qBlue(line[x]), qAlpha(line[x])};
                for (int c = 0; c < 4; ++c) row[x][c] += weight * channels[c];
            }
        }
        auto* target = reinterpret_cast<QRgb*>(result.scanLine(y));
        for (const Taps& column : columns) {
            std::array<float, 4> sum{0.5, 0.5, 0.5, 0.5};
            for (int tap = 0; tap < std::ssize(column.weights); ++tap)
                for (int c = 0; c < 4; ++c) sum[c] += column.weights[tap] * row[column.first - left + tap][c];
            const int alpha = std::clamp(static_cast<int>(sum[3]), 0, 255);
            const auto channel = [&](int c) { return std::clamp(static_cast<int>(sum[c]), 0, alpha); };
            *target++ = qRgba(channel(0), channel(1), channel(2), alpha);
        }
    }
    return result;
}

}
