#include "ui/base/EmptyPane.h"

#include <QAbstractItemView>
#include <QLabel>
#include <QPainter>
#include <QStackedLayout>
#include <QVBoxLayout>

#include "ui/base/Glyphs.h"

namespace mailer {
namespace {

// A large, pale glyph that follows the colours of the window.
class Emblem final : public QWidget {
public:
    Emblem(const char* glyph, const QLabel& text) : glyph_(glyph), text_(text) { setFixedSize(56, 56); }

protected:
    void paintEvent(QPaintEvent*) override {
        if (geometry().intersects(text_.geometry())) return; // A very low pane has space only for the text.
        QPainter painter(this);
        painter.setOpacity(0.35);
        Glyph(glyph_).paint(&painter, rect());
    }

private:
    const char* const glyph_;
    const QLabel& text_;
};

}

EmptyPane::EmptyPane(const char* name, const char* glyph, const QString& text)
    : layout_(new QStackedLayout(this)), label_(new QLabel(text)) {
    setObjectName(QString::fromLatin1(name));
    setAccessibleName(text);
    setBackgroundRole(QPalette::Base);
    setAutoFillBackground(true);

    label_->setObjectName(QStringLiteral("lEmpty"));
    label_->setTextFormat(Qt::PlainText);
    label_->setAlignment(Qt::AlignCenter);
    label_->setWordWrap(true);
    label_->setForegroundRole(QPalette::PlaceholderText);
    auto* page = new QWidget;
    auto* lines = new QVBoxLayout(page);
    lines->addStretch(2);
    lines->addWidget(new Emblem(glyph, *label_), 0, Qt::AlignHCenter);
    lines->addWidget(label_);
    lines->addStretch(3);
    layout_->addWidget(page);
}

void EmptyPane::SetText(const QString& text) {
    label_->setText(text);
    label_->updateGeometry();
    label_->parentWidget()->layout()->activate(); // another number of lines needs another height
    if (!content_) setAccessibleName(text);
}

void EmptyPane::SetContent(QWidget* content) {
    delete content_;
    content_ = content;
    setAccessibleName(content ? QString() : label_->text());
    if (!content) return;
    layout_->setCurrentIndex(layout_->addWidget(content));
    setFocusProxy(content);
}

void CoverWhenEmpty(QAbstractItemView& list, const char* glyph, const QString& text) {
    auto* pane = new EmptyPane("pnEmpty", glyph, text);
    (new QVBoxLayout(list.viewport()))->addWidget(pane);
    const auto update = [&list, pane] { pane->setVisible(list.model()->rowCount() == 0); };
    using Model = QAbstractItemModel;
    QObject::connect(list.model(), &Model::rowsInserted, pane, update);
    QObject::connect(list.model(), &Model::rowsRemoved, pane, update);
    QObject::connect(list.model(), &Model::modelReset, pane, update);
    update();
}

}
