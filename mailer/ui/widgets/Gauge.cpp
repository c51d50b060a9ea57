#include "ui/widgets/Gauge.h"

#include <QLocale>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "ui/base/Colors.h"

namespace mailer {
namespace {

constexpr int kSteps = 1000;                                // the resolution of the underlying bar
constexpr qint64 kShortestGlide = 50, kLongestGlide = 5000; // ms

QString SizeText(std::int64_t bytes) {
    constexpr double kKilo = 1024;
    double amount = double(bytes) / kKilo;
    const char* unit = "KMG";
    for (; amount >= kKilo && unit[1]; ++unit) amount /= kKilo;
    return QLocale().toString(amount, 'f', 1) + QLatin1Char(*unit);
}

}

TJoxGauge::TJoxGauge(QWidget* parent) : QProgressBar(parent) {
    setRange(0, kSteps);
    setValue(0);
    connect(&animation_, &QVariantAnimation::valueChanged, this, [this](const QVariant& progress) {
        if (animation_.state() == QAbstractAnimation::Running) Show(progress.toDouble());
    });
}

void TJoxGauge::SetKind(TJoxGaugeKind kind) {
    kind_ = kind;
    setOrientation(kind == gkVerticalBar ? Qt::Vertical : Qt::Horizontal);
    updateGeometry();
    update();
}

bool TJoxGauge::SetLimits(std::int64_t minValue, std::int64_t maxValue) {
    if (minValue > maxValue) return false;
    minValue_ = minValue;
    maxValue_ = maxValue;
    Show(progress_);
    update();
    return true;
}

double TJoxGauge::Limited(double progress) const {
    return std::isnan(progress) ? double(minValue_)
                                : std::clamp(progress, double(minValue_), double(maxValue_));
}

void TJoxGauge::SetProgress(double progress) {
    animation_.stop();
    if (!animated_) return Show(progress);
    const double target = Limited(progress);
    const qint64 elapsed = sinceLastValue_.isValid() ? sinceLastValue_.elapsed() : kLongestGlide;
    sinceLastValue_.start();
    if (target < progress_) Show(double(minValue_));
    animation_.setDuration(int(std::clamp(elapsed, kShortestGlide, kLongestGlide)));
    animation_.setStartValue(progress_);
    animation_.setEndValue(target);
    animation_.start();
}

void TJoxGauge::Show(double progress) {
    progress_ = Limited(progress);
    const double range = double(maxValue_) - double(minValue_);
    setValue(range > 0 ? int((progress_ - double(minValue_)) / range * kSteps) : 0);
    if (kind_ == gkPie || kind_ == gkText) update();
}

int TJoxGauge::PercentDone() const {
    const double range = double(maxValue_) - double(minValue_);
    return range > 0 ? int(std::nearbyint(progress_ - double(minValue_)) * 100 / range) : 0;
}

void TJoxGauge::SetShowPercent(bool on) {
    showPercent_ = on;
    update();
}

void TJoxGauge::SetAnimated(bool on) {
    animated_ = on;
    if (!on) animation_.stop();
}

QString TJoxGauge::text() const {
    return showPercent_ ? QString::number(PercentDone()) + u'%' : SizeText(maxValue_);
}

QSize TJoxGauge::sizeHint() const {
    return kind_ == gkPie ? QSize(4, 4) * fontMetrics().height() : QProgressBar::sizeHint();
}

QSize TJoxGauge::minimumSizeHint() const {
    return kind_ == gkPie ? QSize(16, 16) : QProgressBar::minimumSizeHint();
}

void TJoxGauge::paintEvent(QPaintEvent* event) {
    if (kind_ == gkHorizontalBar || kind_ == gkVerticalBar) return QProgressBar::paintEvent(event);
    QPainter painter(this);
    if (kind_ == gkPie) {
        constexpr int kTwelveOClock = 90 * 16, kFullCircle = 360 * 16;
        const int size = std::min(width(), height());
        const double ring = std::max(2.0, size / 9.0);
        QRectF circle(0, 0, size - ring, size - ring);
        circle.moveCenter(QRectF(rect()).center());
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(QPen(GetThemeColour(ThemeColour::ItemBorder, palette()), ring));
        painter.drawEllipse(circle);
        painter.setPen(QPen(palette().highlight(), ring, Qt::SolidLine, Qt::FlatCap));
        painter.drawArc(circle, kTwelveOClock, -kFullCircle * value() / kSteps);
        QFont small = font();
        small.setPixelSize(std::max(1, size * 18 / 100));
        painter.setFont(small);
    }
    painter.setPen(palette().color(QPalette::WindowText));
    if (isTextVisible()) painter.drawText(rect(), Qt::AlignCenter, text());
}

}
