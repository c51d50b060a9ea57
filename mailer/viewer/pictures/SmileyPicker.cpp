#include "viewer/pictures/SmileyPicker.h"

#include <QCheckBox>
#include <QCursor>
#include <QGuiApplication>
#include <QListWidget>
#include <QPainter>
#include <QScreen>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QVBoxLayout>
#include <algorithm>
#include <cmath>
#include <set>
#include <vector>

#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "viewer/pictures/MailPicture.h"
#include "viewer/pictures/SmileySets.h"
#include "viewer/pictures/TextNames.h"

namespace mailer::viewer {
namespace {

constexpr std::size_t kMaxSmileys = 300;
constexpr int kCell = 33, kMaxRows = 10, kScreenMargin = 30;

// Without a text, the default delegate marks the chosen cell only by a stripe below the picture.
class CellDelegate final : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
        if (option.state & QStyle::State_Selected) painter->fillRect(option.rect, option.palette.highlight());
        index.data(Qt::DecorationRole).value<QIcon>().paint(painter, option.rect.adjusted(4, 4, -4, -4));
    }
};

// Adds a cell for each picture, with the first of its texts.
std::vector<TRogInfo> FillGrid(QListWidget& grid, const SmileySets& sets) {
    std::vector<TRogInfo> smileys;
    std::set<std::string> files;
    for (const TTextToImageDescr& entry : sets.List().Entries()) {
        if (smileys.size() == kMaxSmileys) break;
        if (entry.isSenderPicture || !files.insert(entry.file).second) continue;
        const TRogInfo smiley{QString::fromStdString(entry.text), sets.ReadPicture(entry).value_or("")};
        const Result<MailPicture> picture = DecodeMailPicture(QByteArray::fromStdString(smiley.picture));
        if (!picture) continue;
        auto* cell = new QListWidgetItem(QPixmap::fromImage(picture->pixels), {}, &grid);
        cell->setSizeHint({kCell, kCell});
        cell->setToolTip(LiteralToolTip(smiley.text));
        cell->setData(Qt::AccessibleTextRole, smiley.text);
        smileys.push_back(smiley);
    }
    return smileys;
}

void PlaceAtMouse(QWidget& popup) {
    const QScreen* screen = QGuiApplication::screenAt(QCursor::pos());
    const QRect area = (screen ? screen : popup.screen())->availableGeometry();
    const QPoint centred = QCursor::pos() - popup.rect().center();
    popup.move(std::max(area.left(), std::min(centred.x(), area.right() - kScreenMargin - popup.width())),
               std::max(area.top(), std::min(centred.y(), area.bottom() - kScreenMargin - popup.height())));
}

}

QSize SmileyGridOf(int count) {
    const int columns = count <= 36 ? 6 : count > 144 ? 12 : std::lround(std::sqrt(count + std::sqrt(count)));
    return {columns, (count + columns - 1) / columns};
}

QWidget* ShowSmileyPicker(const SmileySets& sets, Settings& settings, bool offersText, QWidget* owner,
                          std::function<void(const TRogInfo&, bool)> picked) {
    auto* popup = new QFrame(owner, Qt::Popup);
    popup->setObjectName("FM_RogPanel");
    popup->setAttribute(Qt::WA_DeleteOnClose);
    popup->setFrameShape(QFrame::StyledPanel);

    auto* grid = new QListWidget;
    grid->setObjectName("dg_rogues");
    grid->setAccessibleName(Lng(NamedText::ViewerSmileys));
    grid->setViewMode(QListView::IconMode);
    grid->setMovement(QListView::Static);
    grid->setResizeMode(QListView::Adjust);
    grid->setGridSize({kCell, kCell});
    grid->setMouseTracking(true);
    grid->setItemDelegate(new CellDelegate(grid));
    const std::vector<TRogInfo> smileys = FillGrid(*grid, sets);
    const QSize cells = SmileyGridOf(static_cast<int>(smileys.size()));
    const bool scrolls = cells.height() > kMaxRows;
    grid->setVerticalScrollBarPolicy(scrolls ? Qt::ScrollBarAlwaysOn : Qt::ScrollBarAlwaysOff);
    grid->setFixedWidth(cells.width() * kCell + 4 +
                        (scrolls ? grid->verticalScrollBar()->sizeHint().width() : 0));
    grid->setFixedHeight(std::min(cells.height(), kMaxRows) * kCell + 4);
    grid->setCurrentRow(0);

    auto* asText = new QCheckBox(Lng(NamedText::ViewerSmileyAsText));
    asText->setObjectName("cb_liketxt");
    asText->setChecked(settings.Get<"Editor/Insert textual smiles to html messages">());
    auto* lines = new QVBoxLayout(popup);
    lines->setContentsMargins(4, 4, 4, 4);
    lines->setSizeConstraint(QLayout::SetFixedSize);
    lines->addWidget(grid);
    lines->addWidget(asText);
    asText->setVisible(offersText);

    const auto pick = [=](const QListWidgetItem* cell) {
        if (popup->isVisible() && popup->close()) picked(smileys[grid->row(cell)], asText->isChecked());
    };
    QObject::connect(asText, &QCheckBox::toggled, [&settings](bool isOn) {
        settings.Set<"Editor/Insert textual smiles to html messages">(isOn);
    });
    QObject::connect(grid, &QListWidget::itemEntered,
                     [=](QListWidgetItem* cell) { grid->setCurrentItem(cell); });
    QObject::connect(grid, &QListWidget::itemClicked, pick);
    QObject::connect(grid, &QListWidget::itemActivated, pick);
    lines->activate();
    popup->adjustSize();
    PlaceAtMouse(*popup);
    popup->show();
    grid->setFocus();
    return popup;
}

}
