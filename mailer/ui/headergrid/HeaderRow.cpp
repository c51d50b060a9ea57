#include "ui/headergrid/HeaderRow.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QLocale>
#include <QMouseEvent>
#include <QPainter>
#include <QStyle>
#include <QToolButton>
#include <algorithm>

#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/headergrid/TextNames.h"

namespace mailer {
namespace {

constexpr int kMargin = 8;
constexpr int kMaxLines = 5;          // A longer value scrolls, so that it cannot push the message away.
constexpr int kMaxShownText = 20'000; // characters of a read-only value
constexpr int kMaxCaptionLength = 28; // average characters
constexpr double kSubjectScale = 1.25;

// Keeps an address that begins with digits after its name if that is in a right-to-left script.
QString KeepInOrder(QString list) {
    const auto isRightToLeft = [](QChar c) {
        return c.direction() == QChar::DirR || c.direction() == QChar::DirAL;
    };
    if (std::ranges::any_of(list, isRightToLeft)) list.replace(" <", QStringLiteral(u"\u200E <"));
    return list;
}

// Returns where the address itself ends. A comment may follow it.
int EndOfFirstAddress(const QString& list, const std::vector<TextSpan>& entries) {
    if (entries.empty()) return 0;
    const QStringView entry = QStringView(list).sliced(entries[0].start, entries[0].end - entries[0].start);
    const qsizetype bracket = entry.lastIndexOf(u'>'), comment = entry.indexOf(u" (");
    return entries[0].start + int(bracket >= 0 ? bracket + 1 : comment >= 0 ? comment : entry.size());
}

}

HeaderRow::HeaderRow(TXHeaderField field, const TXTHeaderEditorColumns& columns, bool editable,
                     QWidget* parent)
    : QWidget(parent),
      field_(std::move(field)),
      columns_(columns),
      editable_(editable),
      expanded_(editable),
      line_(new QHBoxLayout(this)),
      caption_(MakeLiteralLabel({})),
      editor_(new TXTRichTextEditor(field_.isAddrList, this)) {
    line_->setContentsMargins(kMargin, editable ? 2 : 0, kMargin, editable ? 2 : 0);
    line_->setSpacing(0);
    line_->addWidget(caption_, 0, Qt::AlignTop);
    line_->addSpacing(kMargin);
    line_->addWidget(editor_, 1, Qt::AlignTop);
    caption_->setAlignment(Qt::AlignTrailing | Qt::AlignTop);
    editor_->setObjectName(field_.name);
    if (!editable) {
        editor_->setReadOnly(true);
        editor_->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
        editor_->Layout().SetShownLines(CollapsedLines());
        more_ = AddButton({}, {});
        more_->setObjectName("more");
        more_->hide();
        connect(more_, &QToolButton::clicked, this, &HeaderRow::ToggleExpanded);
    } else {
        connect(editor_, &QTextEdit::textChanged, this, [this] { field_.text = editor_->Text(); });
    }
    connect(&editor_->Layout(), &ValueLayout::documentSizeChanged, this, &HeaderRow::FitHeight);
    SetCaption(field_.caption);
    ApplyLook();
    SetText(QString(field_.text));
}

void HeaderRow::SetCaption(const QString& caption) {
    field_.caption = caption;
    const QFontMetrics metrics = fontMetrics();
    caption_->setText(
        metrics.elidedText(caption, Qt::ElideMiddle, metrics.averageCharWidth() * kMaxCaptionLength));
    editor_->setAccessibleName(caption);
}

void HeaderRow::SetFieldVisible(bool visible) {
    field_.visible = visible;
    setVisible(visible);
}

void HeaderRow::SetText(const QString& text) {
    stored_ = editor_->OnOneLine(text);
    if (!editable_) {
        const QString shown = field_.isAddrList ? KeepInOrder(stored_) : stored_;
        if (field_.isAddrList) addresses_ = FindAddresses(shown);
        firstAddressEnd_ = EndOfFirstAddress(shown, addresses_);
        editor_->setPlainText((shown.size() > kMaxShownText ? shown.left(kMaxShownText) + u'…' : shown) +
                              editor_->OnOneLine(field_.note));
    } else if (editor_->Text() != stored_) {
        editor_->ReplaceText(stored_);
        if (!editor_->hasFocus()) editor_->document()->clearUndoRedoStacks();
    }
    field_.text = stored_;
}

int HeaderRow::CaptionWidth() const {
    return caption_->fontMetrics().horizontalAdvance(caption_->text()) + 1;
}

void HeaderRow::SetCaptionWidth(int width) { caption_->setFixedWidth(width); }

void HeaderRow::SetCaptionIsLink(bool isLink) {
    caption_->setCursor(isLink ? Qt::PointingHandCursor : Qt::ArrowCursor);
}

QToolButton* HeaderRow::AddButton(const QIcon& glyph, const QString& hint) {
    auto* button = new QToolButton(this);
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::NoFocus);
    button->setIcon(glyph);
    button->setToolTip(hint);
    button->setAccessibleName(hint);
    button->setFixedHeight(fontMetrics().height() + 2 * ValueLayout::kPadding);
    line_->addWidget(button, 0, Qt::AlignTop);
    return button;
}

void HeaderRow::ToggleExpanded() {
    expanded_ = !expanded_;
    editor_->Layout().SetShownLines(expanded_ ? 0 : CollapsedLines());
}

// A long name must not push the first address, which is the sender's, out of sight.
int HeaderRow::CollapsedLines() const {
    if (!field_.isAddrList) return 2;
    const ValueLayout& layout = editor_->Layout();
    int lines = 1;
    while (lines < std::min(kMaxLines, layout.LineCount()) && layout.LengthOf(lines) < firstAddressEnd_)
        ++lines;
    return lines;
}

void HeaderRow::FitHeight() {
    ValueLayout& layout = editor_->Layout();
    if (!expanded_) layout.SetShownLines(CollapsedLines());
    editor_->setFixedHeight(layout.HeightOf(expanded_ ? kMaxLines : CollapsedLines()));
    // Changing the width from within the layout would re-enter it.
    QMetaObject::invokeMethod(this, &HeaderRow::UpdateMoreButton, Qt::QueuedConnection);
}

void HeaderRow::UpdateMoreButton() {
    const ValueLayout& layout = editor_->Layout();
    editor_->setVerticalScrollBarPolicy(expanded_ && layout.LineCount() > kMaxLines ? Qt::ScrollBarAlwaysOn
                                                                                    : Qt::ScrollBarAlwaysOff);
    if (!more_) return;
    const auto textFor = [](qint64 hidden) {
        return hidden > 0 ? Lng(NamedText::HeaderMoreAddresses, QLocale().toString(hidden))
                          : Lng(NamedText::HeaderMore);
    };
    const auto firstHidden = std::ranges::lower_bound(addresses_, layout.LengthOf(1), {}, &TextSpan::start);
    more_->setText(expanded_ ? Lng(NamedText::HeaderLess) : textFor(addresses_.end() - firstHidden));
    more_->setAccessibleName(more_->text());
    // The width must not depend on the count, because the count depends on the width.
    const QFontMetrics metrics = more_->fontMetrics();
    more_->setFixedWidth(2 * kMargin + std::max({metrics.horizontalAdvance(textFor(std::ssize(addresses_))),
                                                 metrics.horizontalAdvance(textFor(0)),
                                                 metrics.horizontalAdvance(Lng(NamedText::HeaderLess))}));
    // Nor must the width depend on whether an address needs a second line, because that depends on the width.
    QSizePolicy policy = more_->sizePolicy();
    policy.setRetainSizeWhenHidden(field_.isAddrList && layout.LineCount() > 1);
    more_->setSizePolicy(policy);
    more_->setVisible(layout.LineCount() > CollapsedLines());
}

void HeaderRow::ApplyLook() {
    const auto color = [this](HeaderColor item) { return columns_.GetColor(item); };
    QPalette colors;
    colors.setColor(QPalette::WindowText, color(HeaderColor::NameText));
    colors.setColor(QPalette::ButtonText, color(HeaderColor::HotLinkText));
    colors.setColor(QPalette::Text, color(HeaderColor::ValueText));
    colors.setColor(QPalette::Disabled, QPalette::Text, color(HeaderColor::NameText));
    colors.setColor(QPalette::HighlightedText, color(HeaderColor::SelectedText));
    colors.setColor(QPalette::Highlight, color(HeaderColor::SelectedBackground));
    colors.setColor(QPalette::Link, color(HeaderColor::HotLinkText));
    setPalette(colors);
    caption_->setForegroundRole(QPalette::WindowText); // Otherwise it follows the background of its window.

    QFont valueFont = font();
    if (!editable_ && field_.name.compare("Subject", Qt::CaseInsensitive) == 0) {
        valueFont.setPointSizeF(QFontInfo(valueFont).pointSizeF() * kSubjectScale);
        valueFont.setBold(true);
    }
    editor_->setFont(valueFont);
    const int baselineOffset = QFontMetrics(valueFont).ascent() - fontMetrics().ascent();
    caption_->setContentsMargins(0, ValueLayout::kPadding + baselineOffset, 0, 0);
    FitHeight();
    update();
}

void HeaderRow::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    const int split = kMargin + caption_->width() + kMargin / 2;
    const auto fill = [&](const QRect& part, HeaderColor from, HeaderColor to) {
        const QRect area = QStyle::visualRect(layoutDirection(), rect(), part);
        QLinearGradient gradient(area.topLeft(), area.topRight());
        gradient.setStops({{0, columns_.GetColor(from)}, {1, columns_.GetColor(to)}});
        painter.fillRect(area, gradient);
    };
    fill({0, 0, split, height()}, HeaderColor::NameBackground, HeaderColor::NameGradient);
    fill({split, 0, width() - split, height()}, HeaderColor::ValueBackground, HeaderColor::ValueGradient);
    const QRect underline(split, height() - 1, width() - split - kMargin, 1);
    painter.fillRect(QStyle::visualRect(layoutDirection(), rect(), underline),
                     columns_.GetColor(editable_ && editor_->hasFocus() ? HeaderColor::SelectedBackground
                                                                        : HeaderColor::Separator));
}

void HeaderRow::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton && caption_->geometry().contains(event->position().toPoint()))
        emit CaptionClicked();
}

}
