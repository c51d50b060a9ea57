#include "net/ui/monitor/TaskColumns.h"

#include <QLocale>
#include <QPainter>
#include <QStyle>

#include "core/ByteReader.h"
#include "core/LocalTime.h"
#include "net/jobs/Resting.h"
#include "net/ui/monitor/TextNames.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/tree/XTreeView.h"

namespace mailer {

namespace {

constexpr int kGlyphSize = 16, kStoredColumns = 21;

QString DurationText(std::chrono::seconds time) {
    const long long seconds = std::max<long long>(0, time.count());
    return QString::asprintf("%lld:%02lld:%02lld", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

QString ProgressText(const TMailConnectionCentreTask::JobStatus& status) {
    if (status.state == JobState::Queued)
        return status.text.empty() ? Lng(NamedText::MonitorWaiting) : QString::fromStdString(status.text);
    if (status.state == JobState::EndedEarly)
        return status.error.empty() ? Lng(NamedText::MonitorFailed)
                                    : QString::fromStdString(status.error).section(u'\n', 0, 0);
    if (status.state == JobState::Finished) return QStringLiteral("100%");
    if (status.total == 0) return QString::fromStdString(status.text);
    return QStringLiteral("%1%").arg(
        int(100.0 * double(std::min(status.done, status.total)) / double(status.total)));
}

}

ConnectionCentre::Job TXTTaskColumns::FindJob(NodeData data) const {
    for (const auto& job : centre_.Jobs())
        if (job->Number() == data.Key()) return job;
    return nullptr;
}

QString TXTTaskColumns::GetColumnText(const TMailConnectionCentreTask& job, int column) const {
    const auto status = job.GetStatus();
    const auto started = job.StartTime();
    if (column == kTask) return QString::fromStdString(status.name);
    if (column == kProgress) return ProgressText(status);
    if (column == kEntry) return QString::fromStdString(status.entry);
    if (const auto* counter = dynamic_cast<const ByteCounter*>(&job); counter && column == kTransfer) {
        const std::uint64_t bytes = counter->GetTotalBytes();
        return bytes > 0 ? QString::fromStdString(FormatByteSize(bytes)) : QString();
    }
    if (column == kTransfer && status.total > 0)
        return QString::fromStdString(FormatByteSize(std::min(status.done, status.total)) + " / " +
                                      FormatByteSize(status.total));
    if (!job.IsBusy()) return {};
    if (column == kMessage && status.count > 0)
        return CountText(status.messages) + " / " + CountText(status.count);
    if (column == kEstimated && status.timeLeft) return DurationText(*status.timeLeft);
    if (column == kElapsed && started) return DurationText(clock_.NowSeconds() - *started);
    if (column == kRate && status.bytesPerSecond)
        return QLocale().toString(double(*status.bytesPerSecond) / 1024, 'f', 1);
    return {};
}

QString TXTTaskColumns::GetText(TreeNode, NodeData data, int column) const {
    const auto job = FindJob(data);
    return job ? GetColumnText(*job, column) : QString();
}

QString TXTTaskColumns::GetCaption(int column) const {
    constexpr TextId kCaptions[] = {NamedText::MonitorTask,    NamedText::MonitorProgress,
                                    NamedText::MonitorMessage, NamedText::MonitorEstimated,
                                    NamedText::MonitorElapsed, NamedText::MonitorTransfer,
                                    NamedText::MonitorRate,    NamedText::MonitorEntry};
    return column >= kTask && column <= kEntry ? Lng(kCaptions[column - kTask]) : QString();
}

int TXTTaskColumns::DefaultWidth(int column) const {
    constexpr int kNameWidth = 200, kProgressWidth = 130, kEntryWidth = 100;
    return column == kTask       ? kNameWidth
           : column == kProgress ? kProgressWidth
           : column == kEntry    ? kEntryWidth
                                 : WidthForText(column == kMessage    ? "999 / 9,999"
                                                : column == kTransfer ? "999.9 KB / 999.9 KB"
                                                                      : "9,999.9");
}

int TXTTaskColumns::GlyphsWidth() const { return kCellMargin + 2 * kGlyphSize; }

void TXTTaskColumns::DrawCell(QPainter& painter, const TreeCell& cell) const {
    TreeCell text = cell;
    // An error ends with what to do, so it continues over the empty cells beside it.
    if (const auto job = cell.columnId == kProgress ? FindJob(cell.data) : nullptr)
        for (int next = FindColumn(kProgress) + 1;
             next < Count() && GetColumnText(*job, GetColumnKey(next)).isEmpty(); ++next) {
            const int width = View()->DisplayWidth(next);
            cell.states& xdsRTL ? text.rect.setLeft(text.rect.left() - width)
                                : text.rect.setRight(text.rect.right() + width);
            painter.setClipRect(text.rect);
        }
    if (const auto job = cell.columnId == kTask ? FindJob(cell.data) : nullptr) {
        const auto direction = cell.states & xdsRTL ? Qt::RightToLeft : Qt::LeftToRight;
        const auto place = [&](int offset, int width) {
            return QStyle::visualRect(
                direction, cell.rect,
                {cell.rect.left() + offset, cell.rect.top(), width, cell.rect.height()});
        };
        const auto mode =
            cell.states & xdsSelected && cell.states & xdsFocusOn ? QIcon::Selected : QIcon::Normal;
        Glyph(job->Kind() == "smtp" ? "RasLogSend" : "RasLogReceive")
            .paint(&painter, place(kCellMargin, kGlyphSize), Qt::AlignCenter, mode);
        Glyph(job->IsKept() ? "ParkLst" : "NoPark", job->IsKept() ? GlyphTone::Plain : GlyphTone::Grey)
            .paint(&painter, place(kCellMargin + kGlyphSize, kGlyphSize), Qt::AlignCenter, mode);
        text.rect = place(GlyphsWidth(), cell.rect.width() - GlyphsWidth());
    }
    TXTVColumns::DrawCell(painter, text);
}

void TXTTaskColumns::AddColumns(std::string_view stored, bool usesDialUp) {
    ByteReader reader(stored);
    const std::int32_t count = reader.I32();
    for (int column = kTask; column <= (usesDialUp ? kEntry : kRate); ++column) {
        const std::int32_t width = reader.I32();
        AddColumn(column, column <= count && width > 0 ? width : -1);
    }
    SetStretchedColumn(kTask, kProgress);
}

std::string TXTTaskColumns::StoredWidths() const {
    std::string stored;
    ByteWriter writer(stored);
    writer.I32(kEntry);
    for (int column = kTask; column <= kStoredColumns; ++column) writer.I32(GetWidth(FindColumn(column)));
    return stored;
}

}
