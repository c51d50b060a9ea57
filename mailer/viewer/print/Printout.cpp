/*
 * Turns one job into pages and paints them with their numbers. Create builds the HTML of the
 * message and loads it into the document; Paginate must come next, because it stores the geometry
 * and page count that the page numbers need; PaintPage can then draw the pages in whatever order
 * the caller wants. Errors and exceptions from building and loading both come back as a Result.
 */
#include "viewer/print/Printout.h"

#include <QPainter>

#include "core/Log.h"
#include "core/Texts.h"
#include "html/css/Values.h"
#include "message/content/Secrecy.h"
#include "templates/MessagePages.h"
#include "ui/base/Colors.h"
#include "ui/widgets/ChoiceButtons.h"
#include "viewer/downloads/PictureResolver.h"

namespace mailer::viewer {
namespace {

namespace P = PrintProperty;

constexpr double kCentimetresPerInch = 2.54, kPointsPerInch = 72;
// Printers cannot reach the edge of the sheet.
constexpr double kNumberInsetInches = 0.2;

html::PrintOptions PrintOptionsOf(const TMsgPrintControl& settings) {
    const std::int32_t normal = settings.Get(P::DefColor);
    // If the page number, quote and link colours all equal the default colour, text is printed
    // without its own colours. One that differs turns text colours on.
    const bool isOneColour = settings.Get(P::PgNumColor) == normal && settings.Get(P::QuoteColor) == normal &&
                             settings.Get(P::LinkColor) == normal;
    return {.printsTextColors = !isOneColour, .printsBackgrounds = false};
}

html::ViewStyle StyleOf(const TPrintMsgData& job, std::uint32_t profile) {
    // A profile without an entry gets the default style instead of failing.
    const auto style = job.styles.find(profile);
    return style == job.styles.end() ? html::ViewStyle() : style->second;
}

}

// The settings hold inches and the result is in centimetres, so 0.5 becomes 1.27. QMarginsF takes
// left, top, right, bottom.
QMarginsF MarginsOf(const TMsgPrintControl& settings) {
    return QMarginsF(settings.Get(P::MarginLeft), settings.Get(P::MarginTop), settings.Get(P::MarginRight),
                     settings.Get(P::MarginBottom)) *
           kCentimetresPerInch;
}

// The picture callback captures this object and the context by reference, so the object must stay
// at its address and the context must outlive it.
Printout::Printout(const TPrintMsgData& job, const PrintableMessage& message, const PrintContext& context,
                   std::stop_token stop)
    : settings_(job.settings),
      content_(message.content),
      numbers_(context.help, stop),
      document_(StyleOf(job, message.profile), PrintOptionsOf(settings_),
                [this, &context, stop,
                 usesCache = !job.isDecrypted && !SecrecyOf(*content_).isSecret](std::string_view address) {
                    // With this origin, only the message itself is searched.
                    std::optional<std::string> own =
                        ResolvePicture(address, {PictureOrigin::Decrypted, content_.get()}, {});
                    // A picture inside the message wins. For a decrypted or secret message the
                    // cache is not consulted, so a picture found nowhere in the message stays out.
                    return own || !usesCache || !context.readCachedPicture
                               ? own
                               : context.readCachedPicture(std::string(address), stop);
                }) {
    // The message is bound to the number template only if PageNumberText will use one.
    if (!settings_.Get(P::Numbers) || !settings_.Get(P::PgNumUseTemplate)) return;
    numbers_.SetContent(*content_);
    BindMessage(numbers_, content_);
}

Result<std::unique_ptr<Printout>> Printout::Create(const TPrintMsgData& job, const PrintContext& context,
                                                   std::stop_token stop) {
    try {
        const Result<PrintableMessage> message = BuildHtml(job, context.help, stop);
        if (!message) return message.error();
        std::unique_ptr<Printout> printout(new Printout(job, *message, context, stop));
        // Load returns false when it was stopped, so the error carries no text.
        if (!printout->document_.Load(message->html, stop)) return Error(ErrorKind::Cancelled, {});
        return printout;
    } catch (const std::exception& exception) {
        LogError("Msg2Prn", "4", &exception);
        return Error(exception.what());
    }
}

int Printout::Paginate(const html::PageGeometry& geometry) {
    geometry_ = geometry;
    return pageCount_ = document_.Paginate(geometry);
}

void Printout::PaintPage(QPainter& painter, int page) {
    document_.PaintPage(painter, page);
    if (settings_.Get(P::Numbers)) DrawPageNumber(painter, page);
}

// Without a template, page 2 of 7 gives "- 2 / 7 -". With one, the state must be updated before
// Process, which fills in the numbers for this page.
std::string Printout::PageNumberText(int page) {
    if (!settings_.Get(P::PgNumUseTemplate)) return FormatPattern("- %d / %d -", {page, pageCount_});
    numbers_.state.pageNumber = std::to_string(page);
    numbers_.state.totalPages = std::to_string(pageCount_);
    return numbers_.Process(templates::ParseTemplate(settings_.Get(P::PgNumTemplate), false));
}

// The number is drawn in document pixels, so that the resolution of the device does not matter.
void Printout::DrawPageNumber(QPainter& painter, int page) {
    // Blank lines at the ends of a template would add to the measured height and shift the number.
    const QString text = QString::fromStdString(PageNumberText(page)).remove(u'\r').trimmed();
    const FontChoice choice{QString::fromStdString(settings_.Get(P::PgNumFont)), settings_.Get(P::PgNumSize),
                            static_cast<std::uint8_t>(settings_.Get(P::PgNumStyle))};
    QFont font = choice.AppliedTo({});
    // A size of 72 points becomes exactly kPixelsPerInch pixels. The lower bound is there because
    // QFont does not accept a pixel size of 0.
    font.setPixelSize(std::max(1, qRound(font.pointSizeF() * html::kPixelsPerInch / kPointsPerInch)));
    const std::int32_t alignment = settings_.Get(P::PgNumAlign);
    const int flags = Qt::TextExpandTabs | Qt::TextWordWrap | Qt::TextDontClip |
                      int(alignment == P::kAlignLeft    ? Qt::AlignLeft
                          : alignment == P::kAlignRight ? Qt::AlignRight
                                                        : Qt::AlignHCenter);

    // The geometry is in device pixels, so it is divided by the scale: at scale 4, a width of 2000
    // becomes 500.
    const QRectF content =
        QTransform::fromScale(1 / geometry_.scale, 1 / geometry_.scale).mapRect(QRectF(geometry_.Content()));
    // Measured with the same flags and width as the drawing below, so that wrapped lines fit the
    // rectangle.
    const double height = QFontMetricsF(font).boundingRect(content, flags, text).height();
    const double inset = kNumberInsetInches * html::kPixelsPerInch, gap = font.pixelSize();
    const double lowest = geometry_.size.height() / geometry_.scale - inset - height;
    // The number stands one font size away from the content but stays within the inset. With the
    // content at 30, a gap of 12, a height of 15 and an inset of 19, 30 - 12 - 15 gives 3, so 19
    // is used and the number may overlap the content.
    const double top = settings_.Get(P::PgNumOnTop) ? std::max(content.top() - gap - height, inset)
                                                    : std::min(content.bottom() + gap, lowest);
    const QColor colour = ColorOfStored(settings_.Get(P::PgNumColor));
    // Keeps the scale, font and pen from carrying over to the next page, which uses the same
    // painter.
    painter.save();
    painter.scale(geometry_.scale, geometry_.scale);
    painter.setFont(font);
    painter.setPen(colour.isValid() ? colour : Qt::black);
    painter.drawText(QRectF(content.left(), top, content.width(), height), flags, text);
    painter.restore();
}

}
