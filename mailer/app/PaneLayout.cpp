/*
 * Places three panes in an outer and an inner splitter according to a table row, and converts the
 * splitter positions to and from a record of fixed size. Arrange, FromRecord and showing the
 * viewer end in Apply, which turns wanted_, or the defaults if it is unset, into sizes that fill
 * the window. While the widget is invisible, Apply only marks itself as due, and showEvent runs it
 * later. A record does not name its layout, so Arrange must come before FromRecord.
 */
#include "app/PaneLayout.h"

#include <QHBoxLayout>
#include <QPainter>
#include <QSplitter>

#include "core/ByteReader.h"

namespace mailer {
namespace {

constexpr std::uint32_t kMark = 0x19099091; // begins the record

// The folder pane starts wide enough for names and two counts. Where all panes are side by side, the subjects
// need the space more than long folder names.
constexpr int kFirstFolderChars = 54, kFewFolderChars = 49;

// Where the window is too narrow for that, the list keeps this width for its subjects, as long as the
// folders' names fit.
constexpr int kListChars = 68, kFolderNameChars = 27;
constexpr double kLargestShareOfTwo = 0.7; // of the window, for folders and list together

// The values index panes_ and the pane places of a record, so their order must match the
// constructor's list.
enum Pane { Folders, List, Viewer };

// One layout: `single` stands alone in the outer splitter, and the inner splitter holds `pair` in
// that order. With innerIsFirst, the inner splitter is on the left or on top.
struct Way {
    Qt::Orientation outer;
    bool innerIsFirst;
    Pane single;
    Qt::Orientation inner;
    Pane pair[2];
    double outerShare, innerShare; // of the first one in each
};

// The row index is the arrangement number, so rows must keep their places. Row 2, for example,
// puts the folders on the left with a share of 22 % of the width, and the list above the viewer on
// the right with 40 % of the height.
constexpr Way kWays[] = {
    {Qt::Vertical, true, Viewer, Qt::Horizontal, {Folders, List}, 0.5, 0.25},
    {Qt::Horizontal, true, Viewer, Qt::Horizontal, {Folders, List}, 0.65, 0.25},
    {Qt::Horizontal, false, Folders, Qt::Vertical, {List, Viewer}, 0.22, 0.4},
    {Qt::Horizontal, true, Viewer, Qt::Vertical, {Folders, List}, 0.5, 0.4},
    {Qt::Vertical, true, Viewer, Qt::Vertical, {Folders, List}, 0.57, 0.4},
    {Qt::Horizontal, false, Viewer, Qt::Vertical, {List, Folders}, 0.57, 0.6},
    {Qt::Vertical, false, List, Qt::Horizontal, {Folders, Viewer}, 0.33, 0.4},
};

// The line between two panes, on any colours. The mouse finds it some pixels beside it.
class Line final : public QSplitterHandle {
public:
    using QSplitterHandle::QSplitterHandle;

protected:
    // The opaque fill comes first so that the tint mixes with a known colour: black at 20 % over
    // white gives a grey of 204.
    void paintEvent(QPaintEvent*) override {
        QColor color = palette().color(QPalette::WindowText);
        color.setAlphaF(0.2f);
        QPainter painter(this);
        painter.fillRect(rect(), palette().window());
        painter.fillRect(rect(), color);
    }
};

class LineSplitter final : public QSplitter {
public:
    explicit LineSplitter(QWidget* parent, const char* name) : QSplitter(parent) {
        setObjectName(QString::fromLatin1(name));
        setChildrenCollapsible(false);
        setHandleWidth(1);
    }

protected:
    QSplitterHandle* createHandle() override { return new Line(orientation(), this); }
};

int Extent(const QSize& size, Qt::Orientation along) {
    return along == Qt::Horizontal ? size.width() : size.height();
}

// Two sizes that fill `total`: `kept` keeps its own if that leaves space for the other one, otherwise both
// are scaled.
std::array<int, 2> Fit(std::array<int, 2> sizes, int total, std::optional<int> kept) {
    // With a total of 800, {300, 700} becomes {300, 500} if the first is kept, and {240, 560} if
    // both are scaled. A size above three quarters of the total is not kept.
    if (kept && sizes[*kept] > total * 3 / 4) kept.reset();
    // At least 1, because both sizes can be 0.
    const int sum = std::max(1, sizes[0] + sizes[1]);
    // Sizes from a record can be as large as QWIDGETSIZE_MAX, and their product with the total
    // would overflow an int.
    const int first = !kept        ? static_cast<int>(std::int64_t{sizes[0]} * total / sum)
                      : *kept == 0 ? sizes[0]
                                   : total - sizes[1];
    return {first, total - first};
}

}

// The panes become children of the splitters in Arrange, so Qt deletes them together with this
// widget.
PaneLayout::PaneLayout(QWidget* folders, QWidget* list, QWidget* viewer)
    : panes_{folders, list, viewer},
      outer_(new LineSplitter(this, "Split2")),
      inner_(new LineSplitter(outer_, "Split1")) {
    setObjectName(QStringLiteral("pnWindow"));
    auto* layout = new QHBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(outer_);
    Arrange(0);
}

void PaneLayout::Arrange(int arrangement) {
    arrangement_ = arrangement >= 0 && arrangement < int(std::size(kWays)) ? arrangement : 0;
    const Way& way = kWays[arrangement_];
    outer_->setOrientation(way.outer);
    inner_->setOrientation(way.inner);
    // Inserting a widget that already has a place moves it. The new single pane leaves the inner
    // splitter first; appending the pair then sets its order and takes a former single pane out of
    // the outer splitter.
    outer_->insertWidget(0, panes_[way.single]);
    outer_->insertWidget(way.innerIsFirst ? 0 : 1, inner_);
    for (const Pane pane : way.pair) inner_->addWidget(panes_[pane]);

    for (QSplitter* splitter : {outer_, inner_})
        for (int i = 0; i < 2; ++i) {
            const bool besideFolders =
                splitter->orientation() == Qt::Horizontal && splitter->widget(1 - i) == panes_[Folders];
            splitter->setStretchFactor(i, besideFolders ? 1 : 0);
        }
    // The old sizes belonged to other panes, so the new layout starts from its defaults.
    wanted_.reset();
    Apply();
}

void PaneLayout::ShowViewer(bool show) {
    QWidget* viewer = panes_[Viewer];
    if (viewer->isHidden() != show) return;
    // Must come before the visibility changes, because a splitter reports 0 for a hidden pane.
    // While Apply is still due, the splitters have no useful sizes and wanted_ stays as it is.
    if (!isDue_) wanted_ = Present();
    viewer->setVisible(show);
    if (show) Apply();
}

PaneLayout::Sizes PaneLayout::Present() const {
    const QList<int> outer = outer_->sizes(), inner = inner_->sizes();
    Sizes sizes{{outer[0], outer[1]}, {inner[0], inner[1]}};
    // Only the splitter that holds the viewer needs the remembered sizes. The other one can still
    // be dragged and reports its own.
    if (panes_[Viewer]->isHidden() && wanted_)
        (kWays[arrangement_].single == Viewer ? sizes.outer = wanted_->outer : sizes.inner = wanted_->inner);
    return sizes;
}

void PaneLayout::showEvent(QShowEvent*) {
    if (isDue_) Apply();
}

void PaneLayout::Apply() {
    isDue_ = !isVisible();
    if (isDue_) return;
    const Way& way = kWays[arrangement_];
    const auto apply = [&](QSplitter& splitter, int extent, double share, const Extents* wanted) {
        const int total = extent - splitter.handleWidth();
        int first = static_cast<int>(total * share);
        const bool isSideBySide = way.inner == way.outer;
        const int letter = fontMetrics().averageCharWidth();
        if (splitter.orientation() == Qt::Horizontal && splitter.widget(0) == panes_[Folders]) {
            const int folderChars = isSideBySide ? kFewFolderChars : kFirstFolderChars;
            // Widens the folders for their names, though not beyond half for that reason, and then
            // limits them in favour of the list. With 7-pixel letters, a total of 699 and a share
            // of 0.22 in layout 2, this gives 153, then 349, then 699 - 476 = 223.
            first = std::max(first, std::min(total / 2, folderChars * letter));
            first = std::min(first, std::max(total - kListChars * letter, kFolderNameChars * letter));
        } else if (splitter.orientation() == Qt::Horizontal && way.single == Viewer && &splitter == outer_) {
            // The part beside the viewer must fit the list, and in a row of three the folder names
            // as well. With 7-pixel letters, a total of 999 and a share of 0.65, 649 is raised to
            // 95 * 7 = 665, which is below the limit of 699.
            const int chars = kListChars + (isSideBySide ? kFolderNameChars : 0);
            const int needed = std::min(static_cast<int>(total * kLargestShareOfTwo), chars * letter);
            first = way.innerIsFirst ? std::max(first, needed) : std::min(first, total - needed);
        }
        std::optional<int> kept;
        for (int i = 0; i < 2 && splitter.orientation() == Qt::Horizontal; ++i)
            if (splitter.widget(i) == panes_[Folders]) kept = i;
        const Extents sizes = Fit(wanted ? *wanted : Extents{first, total - first}, total, kept);
        splitter.setSizes({sizes[0], sizes[1]});
        return sizes;
    };
    const Extents outer =
        apply(*outer_, Extent(size(), way.outer), way.outerShare, wanted_ ? &wanted_->outer : nullptr);
    // Along the same axis, the inner splitter gets just its part of the outer one, so the outer
    // sizes must be known first.
    const int space = way.inner == way.outer ? outer[way.innerIsFirst ? 0 : 1] : Extent(size(), way.inner);
    const Extents inner = apply(*inner_, space, way.innerShare, wanted_ ? &wanted_->inner : nullptr);
    // Present falls back on these while the viewer is hidden.
    wanted_ = Sizes{outer, inner};
}

// The mark, then a place (left, top, width, height) each for the two parts of the window and the three panes
// in them, and 32 bytes without a meaning.
std::string PaneLayout::ToRecord() const {
    const Way& way = kWays[arrangement_];
    const Sizes sizes = Present();
    // Places are relative to the given area. With extents 300 and 699 and a handle of 1, the
    // second part starts at 301.
    const auto split = [](const QRect& area, const QSplitter& splitter, const Extents& extents) {
        const bool across = splitter.orientation() == Qt::Horizontal;
        const int start = extents[0] + splitter.handleWidth();
        return std::array{
            across ? QRect(0, 0, extents[0], area.height()) : QRect(0, 0, area.width(), extents[0]),
            across ? QRect(start, 0, extents[1], area.height()) : QRect(0, start, area.width(), extents[1])};
    };
    const auto parts = split(rect(), *outer_, sizes.outer);
    const QRect& inner = parts[way.innerIsFirst ? 0 : 1];
    const QRect& alone = parts[way.innerIsFirst ? 1 : 0];
    const auto pair = split(inner, *inner_, sizes.inner);
    std::array<QRect, 3> panes;
    panes[way.single] = QRect(QPoint(), alone.size());
    for (int i = 0; i < 2; ++i) panes[way.pair[i]] = pair[i];

    std::string record;
    ByteWriter out(record);
    out.U32(kMark);
    const bool viewerAlone = way.single == Viewer;
    // Of the two parts, the one that contains the viewer comes second. FromRecord relies on this.
    for (const QRect& place : {viewerAlone ? inner : alone, viewerAlone ? alone : inner, panes[Folders],
                               panes[List], panes[Viewer]})
        for (const int value : {place.x(), place.y(), place.width(), place.height()}) out.I32(value);
    // The mark takes 4 bytes and the twenty numbers 80; resize fills the remaining 32 with zeros.
    record.resize(kRecordSize);
    return record;
}

void PaneLayout::FromRecord(std::string_view record) {
    ByteReader in(record);
    if (in.U32() != kMark) return;
    std::array<QSize, 5> sizes;
    for (QSize& size : sizes) {
        in.Skip(8);
        // Two declarations keep the reading order, which would be unspecified between the
        // arguments of one call.
        const int width = in.I32(), height = in.I32();
        size = QSize(width, height);
        if (width <= 0 || height <= 0 || width > QWIDGETSIZE_MAX || height > QWIDGETSIZE_MAX) return;
    }
    if (!in.Ok()) return;
    const Way& way = kWays[arrangement_];
    const bool viewerAlone = way.single == Viewer;
    const int inner = Extent(sizes[viewerAlone ? 0 : 1], way.outer);
    const int alone = Extent(sizes[viewerAlone ? 1 : 0], way.outer);
    // These sizes may come from a window of another size. Apply fits them to the present one.
    wanted_ = Sizes{way.innerIsFirst ? Extents{inner, alone} : Extents{alone, inner},
                    {Extent(sizes[2 + way.pair[0]], way.inner), Extent(sizes[2 + way.pair[1]], way.inner)}};
    Apply();
}

}
