#include "tools/ui/finder/ConditionRows.h"

#include <QAbstractItemView>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QScrollArea>
#include <QToolButton>
#include <algorithm>

#include "tools/SearchParams.h"
#include "tools/ui/finder/TextNames.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/widgets/HistoryCombo.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::tools {

namespace {

enum Column : std::size_t { kConnector, kPart, kComparison, kText, kRemove };

// In the order of the stored digits.
constexpr struct {
    TextId caption;
    const char* history;
} kParts[] = {{NamedText::FndText, "MsgFinderText"},
              {NamedText::FndSender, "MsgFinderSender"},
              {NamedText::FndRecipient, "MsgFinderRecipient"},
              {NamedText::FndSubject, "MsgFinderSubject"},
              {NamedText::FndHeader, "MsgFinderHeader"},
              {NamedText::FndMemo, "MsgFinderMemo"},
              {NamedText::FndAttachment, "MsgFinderAttachment"},
              {NamedText::FndTags, "MsgFinderAnyPart"},
              {NamedText::FndAnyPart, nullptr}};
constexpr TextId kComparisons[] = {NamedText::FndContains, NamedText::FndDoesntContain, NamedText::FndMatch,
                                   NamedText::FndDoesntMatch};

}

std::array<QWidget*, 5> ConditionRows::TFinderConditionBlock::Widgets() const {
    return {connector, part, comparison, text, remove};
}

ConditionRows::ConditionRows(std::shared_ptr<TInputHistory> history)
    : history_(std::move(history)),
      all_(new QRadioButton(Lng(NamedText::FinderAll))),
      any_(new QRadioButton(Lng(NamedText::FinderAny))),
      add_(new QPushButton(Lng(NamedText::FinderNewCondition))),
      box_(new QScrollArea),
      grid_(new QGridLayout) {
    setObjectName("pnOptions");
    all_->setObjectName("rbAll");
    any_->setObjectName("rbAny");
    add_->setObjectName("bAddCondition");
    box_->setObjectName("sBox");
    auto* inner = new QVBoxLayout(new QWidget);
    inner->setContentsMargins({});
    inner->addLayout(grid_);
    inner->addStretch();
    grid_->setColumnStretch(kText, 1);
    box_->setWidget(inner->parentWidget());
    box_->setWidgetResizable(true);
    box_->setFrameShape(QFrame::NoFrame);
    auto* bottom = new QHBoxLayout;
    bottom->addWidget(add_);
    bottom->addStretch();
    bottom->addWidget(all_);
    bottom->addWidget(any_);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(box_);
    column->addLayout(bottom);
    connect(all_, &QRadioButton::toggled, this, &ConditionRows::Arrange);
    connect(add_, &QPushButton::clicked, this, [this] {
        AddRow("00:");
        Arrange();
        rows_.back().part->setFocus();
        box_->widget()->adjustSize();
        box_->ensureVisible(0, box_->widget()->height());
    });
    SetSearchText("&");
}

void ConditionRows::SetSearchText(std::string_view searchText) {
    for (const TFinderConditionBlock& row : std::exchange(rows_, {}))
        for (QWidget* widget : row.Widgets()) delete widget;
    for (const QString& line : QString::fromUtf8(BodyOfSearchText(searchText)).split("\r\n"))
        if (line.size() > 2 && line[2] == u':') AddRow(line.toStdString());
    if (rows_.empty())
        for (const char* line : {"00:", "10:", "30:", "70:"}) AddRow(line);
    (searchText.starts_with('|') ? any_ : all_)->setChecked(true);
    Arrange();
}

std::string ConditionRows::GetSearchText() const {
    std::string text = all_->isChecked() ? "&" : "|";
    for (const TFinderConditionBlock& row : rows_)
        text += "\r\n" + std::to_string(row.part->currentIndex()) +
                std::to_string(row.comparison->currentIndex()) + ":" +
                row.text->currentText().replace(u'\r', u' ').replace(u'\n', u' ').toStdString();
    return text;
}

void ConditionRows::AddTextsToHistory() {
    for (const TFinderConditionBlock& row : rows_)
        if (!row.text->currentText().trimmed().isEmpty()) row.text->AddFromCombo();
}

void ConditionRows::FocusFirstText() {
    rows_.front().text->setFocus();
    rows_.front().text->lineEdit()->selectAll(); // The next search replaces the last one.
}

void ConditionRows::AddRow(std::string_view line) {
    const TFinderConditionBlock row{new QLabel, new QComboBox, new QComboBox, new HistoryCombo,
                                    new QToolButton};
    for (const auto& part : kParts) row.part->addItem(Lng(part.caption));
    for (const TextId comparison : kComparisons) row.comparison->addItem(Lng(comparison));
    row.part->setCurrentIndex(std::clamp(line[0] - '0', 0, row.part->count() - 1));
    row.comparison->setCurrentIndex(std::clamp(line[1] - '0', 0, row.comparison->count() - 1));
    row.text->setObjectName("eText");
    row.text->setEditText(QString::fromUtf8(line.substr(3)));
    row.part->setAccessibleName(Lng(NamedText::FinderPartName));
    row.comparison->setAccessibleName(Lng(NamedText::FinderComparisonName));
    const auto offerHistory = [this, row] {
        const char* name = kParts[row.part->currentIndex()].history;
        row.text->FillCombo(name ? history_ : nullptr, name ? name : "");
        row.text->setAccessibleName(row.part->currentText());
    };
    offerHistory();
    connect(row.part, &QComboBox::currentIndexChanged, this, offerHistory);
    row.remove->setIcon(Glyph("list_remove"));
    row.remove->setText(QStringLiteral("-"));
    row.remove->setToolTip(Lng(Text::DeleteThisCondition));
    connect(row.remove, &QToolButton::clicked, this, [this, row] {
        RemoveRow(static_cast<std::size_t>(
                      std::ranges::find(rows_, row.remove, &TFinderConditionBlock::remove) - rows_.begin()),
                  kText);
    });
    for (QComboBox* box : {row.part, row.comparison}) KeepWheelFromControls(*box);
    for (const Column column : {kPart, kComparison, kText}) row.Widgets()[column]->installEventFilter(this);
    rows_.push_back(row);
}

void ConditionRows::RemoveRow(std::size_t row, std::size_t focusedColumn) {
    if (rows_.size() < 2 || row >= rows_.size()) return;
    for (QWidget* widget : rows_[row].Widgets()) {
        widget->hide();
        grid_->removeWidget(widget);
        widget->deleteLater();
    }
    rows_.erase(rows_.begin() + static_cast<std::ptrdiff_t>(row));
    Arrange();
    rows_[std::min(row, rows_.size() - 1)].Widgets()[focusedColumn]->setFocus();
}

void ConditionRows::Arrange() {
    QWidget* previous = box_;
    for (int i = 0; const TFinderConditionBlock& row : rows_) {
        row.connector->setText(i == 0 ? QString()
                                      : Lng(all_->isChecked() ? NamedText::FinderAND : NamedText::FinderOR));
        row.remove->setEnabled(rows_.size() > 1);
        for (int column = 0; QWidget * widget : row.Widgets()) {
            grid_->removeWidget(widget);
            grid_->addWidget(widget, i, column++);
            if (widget != row.connector) setTabOrder(std::exchange(previous, widget), widget);
        }
        ++i;
    }
    for (QWidget* widget : std::initializer_list<QWidget*>{add_, all_, any_})
        setTabOrder(std::exchange(previous, widget), widget);
}

bool ConditionRows::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::KeyPress) return false;
    const auto& key = static_cast<const QKeyEvent&>(*event);
    if (key.modifiers() & ~Qt::KeypadModifier) return false;
    for (std::size_t row = 0; row < rows_.size(); ++row)
        for (const Column column : {kPart, kComparison, kText}) {
            if (rows_[row].Widgets()[column] != watched) continue;
            if (key.key() == Qt::Key_Up)
                rows_[row > 0 ? row - 1 : 0].Widgets()[column]->setFocus();
            else if (key.key() == Qt::Key_Down)
                (row + 1 < rows_.size() ? rows_[row + 1].Widgets()[column] : add_)->setFocus();
            else if (key.key() == Qt::Key_Delete && column != kText)
                RemoveRow(row, column);
            else
                return false;
            box_->ensureWidgetVisible(box_->focusWidget());
            return true;
        }
    return false;
}

}
