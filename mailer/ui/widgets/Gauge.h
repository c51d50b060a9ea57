#pragma once

#include <QElapsedTimer>
#include <QProgressBar>
#include <QVariantAnimation>
#include <cstdint>

namespace mailer {

enum TJoxGaugeKind { gkText, gkHorizontalBar, gkVerticalBar, gkPie };

// A progress bar or pie for 64-bit amounts such as byte counts. Its text is the size of the whole ("5.0M") or
// the percentage; setTextVisible() hides it. Colours follow the palette.
class TJoxGauge final : public QProgressBar {
    Q_OBJECT
public:
    explicit TJoxGauge(QWidget* parent = nullptr);

    void SetKind(TJoxGaugeKind kind);
    // The range is 0 to 100 at first. Returns false and changes nothing if `minValue` exceeds `maxValue`.
    bool SetLimits(std::int64_t minValue, std::int64_t maxValue);
    // The value is limited to the range.
    void SetProgress(double progress);
    double Progress() const { return progress_; }
    int PercentDone() const;

    void SetShowPercent(bool on);
    // An animated gauge glides to a new value in the time that has passed since the previous one.
    void SetAnimated(bool on);

    QString text() const override;
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    double Limited(double progress) const;
    void Show(double progress);

    TJoxGaugeKind kind_ = gkHorizontalBar;
    std::int64_t minValue_ = 0, maxValue_ = 100;
    double progress_ = 0;
    bool showPercent_ = false;
    bool animated_ = false;
    QVariantAnimation animation_;
    QElapsedTimer sinceLastValue_;
};

}
