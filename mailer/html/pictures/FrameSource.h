#pragma once

#include <QBuffer>
#include <QImage>
#include <QImageReader>
#include <chrono>
#include <optional>

namespace mailer::html {

// Decodes the frames of one picture in turn. One thread at a time may use it.
class FrameSource {
public:
    struct Frame {
        QImage pixels;                                  // Null if the picture is broken.
        std::optional<std::chrono::milliseconds> delay; // The time until the next frame, if there is one.
    };

    FrameSource(QByteArray bytes, bool isAnimation) : bytes_(std::move(bytes)), isAnimation_(isAnimation) {}

    // Returns the next frame, reduced to fit into `limit`. The last frame repeats.
    Frame Next(QSize limit);

private:
    void Rewind();

    const QByteArray bytes_;
    const bool isAnimation_;
    int framesLeft_ = 0, rounds_ = 0;
    bool hasEnded_ = false;
    QImage frame_;
    // The reader is created by the first call, on the decoding thread.
    std::optional<QBuffer> buffer_;
    std::optional<QImageReader> reader_;
};

}
