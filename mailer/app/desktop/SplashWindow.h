#pragma once

#include <QImage>
#include <QRegion>
#include <QTime>
#include <QWidget>
#include <filesystem>
#include <optional>

namespace mailer {

struct SplashPicture {
    QImage image; // Null if the layout or its skin cannot be loaded.
    QRegion shape;
    std::optional<QPoint> position; // On a grid of 1024 by 768.
};

// Draws the layout of a "joxlogo.xml" that applies at this time of day. Pictures are looked up in `folders`.
SplashPicture DrawSplashLayout(const QByteArray& xml, const QStringList& folders, QTime now);

// The picture that is shown at the start. Nothing waits for it and it takes no input. It deletes itself after
// two seconds, at the first key or click, or when a dialog opens.
class TfrmSplash3 final : public QWidget {
public:
    TfrmSplash3(QWidget* owner, const std::filesystem::path& dataFolder, bool staysOnTop);

private:
    void paintEvent(QPaintEvent*) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

    QImage image_;
};

}
