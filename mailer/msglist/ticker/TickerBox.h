#pragma once

#include <QColor>
#include <QFont>
#include <QPixmap>
#include <chrono>

namespace mailer {
class MessageDateFormat;
class TMailMessage;
}

namespace mailer::msglist {

// What the ticker shows of one message.
struct TTickMsg {
    // `days` formats dates without a time.
    static TTickMsg From(const TMailMessage& message, std::chrono::sys_seconds now, MessageDateFormat& days);

    QString sender, recipient, subject, size, date, time;
    QString when; // the time for today and yesterday, otherwise the date
    int priority = 0;
};

// The look of the ticker's boxes.
struct TickerLook {
    QSize BoxSize() const;
    QPixmap DrawBox(const TTickMsg& message, qreal pixelRatio) const;
    // The header is as wide as the ticker.
    void DrawHeader(QPainter& painter, const QRect& box, const QString& text) const;

    QFont font;
    QColor background;
    bool isThin = false;

    bool operator==(const TickerLook&) const = default;
};

}
