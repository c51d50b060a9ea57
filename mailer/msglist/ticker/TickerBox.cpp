/*
 * Turns a message into display strings and paints them as one box of the ticker. TTickMsg::From
 * does all the reading and formatting, so TickerLook needs only strings, a font and a colour.
 * BoxSize and DrawBox share the same line heights and margins, so a change to the spacing in one
 * has to be matched in the other.
 */
#include "msglist/ticker/TickerBox.h"

#include <QPainter>

#include "core/LocalTime.h"
#include "store/config/MessageDate.h"
#include "store/msgbase/MailMessage.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"

namespace mailer::msglist {
namespace {

constexpr qsizetype kMaxText = 800;
constexpr int kGlyphSide = 16, kGap = 4;
constexpr QRgb kLowText = 0xB0B040, kNormalText = 0x00FF00, kHighText = 0xFFFF00;
constexpr QRgb kSilver = 0xC0C0C0, kGrey = 0x909090;

// The text is cut before it is simplified, which limits the work on very long headers. Line breaks
// and runs of blanks become single spaces.
QString OneLine(const std::string& text) { return QString::fromStdString(text).left(kMaxText).simplified(); }

void DrawFrame(QPainter& painter, const QRect& box, const QColor& background) {
    painter.fillRect(box, background);
    painter.fillRect(box.left(), box.top(), 1, box.height(), Qt::white);
    // QRect::right() is the last column inside the box, so both edges lie within its width.
    painter.fillRect(box.right(), box.top(), 1, box.height(), QColor(kGrey));
}

// The glyphs are drawn for the theme's background, and not for the ticker's.
QPixmap TintedGlyph(const char* name, const QColor& colour, qreal pixelRatio) {
    QPixmap pixels = Glyph(name).pixmap(QSize(kGlyphSide, kGlyphSide), pixelRatio);
    if (pixels.isNull()) return pixels;
    QPainter painter(&pixels);
    // SourceIn keeps the transparency of the glyph and replaces only its colour.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(pixels.rect(), colour);
    return pixels;
}

}

TTickMsg TTickMsg::From(const TMailMessage& message, std::chrono::sys_seconds now, MessageDateFormat& days) {
    using std::chrono::sys_days;
    const std::chrono::sys_seconds received{std::chrono::seconds(message.record.received)};
    TTickMsg entry{.sender = OneLine(message.SenderName()),
                   .recipient = OneLine(message.RecipientNames()),
                   .subject = OneLine(message.Subject()),
                   .size = OneLine(FormatByteSize(message.record.size)),
                   .date = OneLine(days.Format(received, now)),
                   .time = OneLine(FormatLocalTime(received, DateStyle::None, DateStyle::Short)),
                   .priority = message.record.priority};
    // Whole local calendar days are compared, not hours. On Wednesday at 00:10, a message from
    // Tuesday 00:05 is one day old and shows its time, while one from Monday 23:50 is two days old
    // and shows its date.
    entry.when = sys_days(ToLocal(now).date) - sys_days(ToLocal(received).date) > std::chrono::days(1)
                     ? entry.date
                     : entry.time;
    return entry;
}

QSize TickerLook::BoxSize() const {
    const QFontMetrics metrics(font);
    const int alphabet =
        metrics.horizontalAdvance(QStringLiteral("ABCDEFGHIJKLMNOPQRSTUVWZYXabcdefghijklmnopqrstuvwxyz"));
    // An alphabet 400 pixels wide gives a box of 310. With a line height of 15, the normal box is
    // 65 high and the thin one 36; the minimum of 18 leaves room for the glyph.
    return {alphabet * 3 / 4 + 10,
            isThin ? std::max(18, 2 * metrics.height() + 6) : 3 * metrics.height() + 20};
}

void TickerLook::DrawHeader(QPainter& painter, const QRect& box, const QString& text) const {
    DrawFrame(painter, box, background);
    painter.setFont(font);
    painter.setPen(kSilver);
    painter.drawText(box, Qt::AlignCenter, text);
}

// A default TTickMsg is allowed and gives a box with labels but no texts.
QPixmap TickerLook::DrawBox(const TTickMsg& message, qreal pixelRatio) const {
    const QRect box({}, BoxSize());
    // The pixmap has device pixels, while all drawing below uses logical ones: at a ratio of 2, a
    // box of 310 by 65 takes 620 by 130.
    QPixmap pixels(box.size() * pixelRatio);
    pixels.setDevicePixelRatio(pixelRatio);
    pixels.fill(Qt::black);
    QPainter painter(&pixels);
    DrawFrame(painter, box, background);
    painter.setFont(font);

    const QColor colour(message.priority < 0 ? kLowText : message.priority > 0 ? kHighText : kNormalText);
    const QPixmap glyph = TintedGlyph(message.priority < 0   ? "LowPriority"
                                      : message.priority > 0 ? "mail_mark_important"
                                                             : "mail_unread",
                                      colour, pixelRatio);
    // A thin box has the glyph at the left, centred in height; a normal one has it in the top
    // right corner.
    painter.drawPixmap(
        isThin ? QPoint(kGap, (box.height() - kGlyphSide) / 2) : QPoint(box.width() - kGlyphSide - kGap, 6),
        glyph);

    const QFontMetrics metrics(font);
    int labelWidth = 0;
    // The widest label sets the column for all lines, so the texts start at the same x.
    for (const TextId label : {Text::From, Text::To, Text::Subj})
        labelWidth = std::max(labelWidth, metrics.horizontalAdvance(u' ' + Lng(label)));
    QRect line(isThin ? kGap + kGlyphSide : kGap, isThin ? 3 : 7, 0, metrics.height());
    // Draws one line and moves on to the next. The extra text keeps its full width at the right,
    // and the main text is shortened to what remains. reserve keeps the line clear of the glyph in
    // the corner.
    const auto drawLine = [&](TextId label, const QString& text, const QString& extra, QRgb extraColour,
                              int reserve) {
        line.setRight(box.right() - kGap - reserve);
        painter.setPen(Qt::white);
        painter.drawText(QRect(line.topLeft(), QSize(labelWidth, line.height())), Qt::AlignRight, Lng(label));
        painter.setPen(extraColour);
        painter.drawText(line, Qt::AlignRight, extra);
        const QRect main = line.adjusted(labelWidth + kGap, 0, -metrics.horizontalAdvance(extra) - kGap, 0);
        painter.setPen(colour);
        // AlignAbsolute keeps the text next to its label in right-to-left layouts, too.
        painter.drawText(main, Qt::AlignLeft | Qt::AlignAbsolute,
                         metrics.elidedText(text, Qt::ElideRight, main.width()));
        line.translate(0, metrics.height() + (isThin ? 0 : 3));
    };
    drawLine(Text::From, message.sender, message.size, kSilver, isThin ? 0 : kGlyphSide + kGap);
    // The thin box has no line for the recipient and the time, so its subject line carries the
    // shorter `when` instead of the date.
    if (!isThin) drawLine(Text::To, message.recipient, message.time, kSilver, 0);
    drawLine(Text::Subj, message.subject, isThin ? message.when : message.date, isThin ? kSilver : kGrey, 0);
    return pixels;
}

}
