#include "ui/widgets/ChoiceButtons.h"

#include <QColorDialog>
#include <QGridLayout>
#include <QLocale>
#include <QPainter>
#include <QPointer>
#include <QToolButton>
#include <QWidgetAction>

#include "store/config/ColorGroups.h"
#include "ui/base/Lng.h"
#include "ui/widgets/FontDialog.h"
#include "ui/widgets/TextNames.h"

namespace mailer {
namespace {

// 0xRRGGBB, four rows from dark to light.
constexpr int kPaletteColumns = 8;
constexpr QRgb kPalette[] = {0x000000, 0x7f0000, 0x7f3f00, 0x7f7f00, 0x007f00, 0x007f7f, 0x00007f, 0x7f007f,
                             0x555555, 0xc0392b, 0xd35400, 0xb7950b, 0x1e8449, 0x148f77, 0x1f618d, 0x76448a,
                             0x999999, 0xff0000, 0xff7f00, 0xffd700, 0x2ecc71, 0x1abc9c, 0x3498db, 0x9b59b6,
                             0xffffff, 0xf5b7b1, 0xf8c9a0, 0xf9e79f, 0xabebc6, 0xa3e4d7, 0xaed6f1, 0xd7bde2};

}

QIcon ColorIcon(const QColor& color) {
    QIcon icon;
    for (const int size : {16, 32, 64}) {
        QPixmap picture(size, size);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        const int edge = size / 8;
        const QRect square(edge, edge, size - 2 * edge - 1, size - 2 * edge - 1);
        painter.setPen(QPen(Qt::gray, size / 16));
        painter.setBrush(color.isValid() ? QBrush(color) : QBrush(Qt::NoBrush));
        painter.drawRect(square);
        if (!color.isValid()) painter.drawLine(square.bottomLeft(), square.topRight());
        painter.end();
        icon.addPixmap(picture);
    }
    return icon;
}

ColorMenu::ColorMenu(QWidget* parent) : QMenu(parent) {
    default_ = addAction(Lng(NamedText::MDefaultColor), this, [this] { Choose({}); });
    default_->setCheckable(true);
    default_->setChecked(true);
    addSeparator();
    auto* palette = new QWidgetAction(this);
    palette->setDefaultWidget(MakePalette());
    addAction(palette);
    addSeparator();
    addAction(Lng(NamedText::MMoreColors), this, [this] {
        const QPointer<ColorMenu> alive(this);
        const QColor chosen =
            QColorDialog::getColor(color_.isValid() ? color_ : QColor(Qt::black), parentWidget()->window());
        if (alive && chosen.isValid()) Choose(chosen);
    });
}

QWidget* ColorMenu::MakePalette() {
    auto* palette = new QWidget;
    auto* grid = new QGridLayout(palette);
    grid->setSpacing(0);
    for (int i = 0; i < std::ssize(kPalette); ++i) {
        const QColor color = QColor::fromRgb(kPalette[i]);
        auto* button = new QToolButton;
        button->setObjectName(color.name());
        button->setAutoRaise(true);
        // Each editor has several of these menus, and most of them are never opened.
        connect(this, &QMenu::aboutToShow, button, [button, color] {
            if (button->icon().isNull()) button->setIcon(ColorIcon(color));
        });
        button->setAccessibleName(color.name());
        button->setToolTip(color.name());
        connect(button, &QToolButton::clicked, this, [this, color] {
            close();
            Choose(color);
        });
        grid->addWidget(button, i / kPaletteColumns, i % kPaletteColumns);
    }
    return palette;
}

void ColorMenu::SetColor(const QColor& color) {
    color_ = color;
    default_->setChecked(!color.isValid());
}

void ColorMenu::Choose(const QColor& color) {
    SetColor(color);
    emit Chosen(color);
}

ColorButton::ColorButton(QWidget* parent) : QPushButton(parent), menu_(new ColorMenu(this)) {
    setMenu(menu_);
    setAutoDefault(false);
    SetColor({});
    connect(menu_, &ColorMenu::Chosen, this, [this](const QColor& color) {
        SetColor(color);
        emit Chosen(color);
    });
}

void ColorButton::SetColor(const QColor& color) {
    menu_->SetColor(color);
    setIcon(ColorIcon(color.isValid() ? color : defaultColor_));
    setText(color.isValid() ? color.name() : Lng(NamedText::ChoiceDefault));
}

void ColorButton::SetDefaultColor(const QColor& color) {
    defaultColor_ = color;
    SetColor(Color());
}

FontChoice FontChoice::Of(const QFont& font) {
    const int style = (font.bold() ? FontStyle::Bold : 0) | (font.italic() ? FontStyle::Italic : 0) |
                      (font.underline() ? FontStyle::Underline : 0) |
                      (font.strikeOut() ? FontStyle::StrikeOut : 0);
    return {font.family(), font.pointSize(), std::uint8_t(style)};
}

QFont FontChoice::AppliedTo(QFont base) const {
    if (!name.isEmpty()) base.setFamilies({name});
    if (size > 0) base.setPointSize(size);
    base.setBold(style & FontStyle::Bold);
    base.setItalic(style & FontStyle::Italic);
    base.setUnderline(style & FontStyle::Underline);
    base.setStrikeOut(style & FontStyle::StrikeOut);
    return base;
}

FontButton::FontButton(QWidget* parent) : QPushButton(parent) {
    auto* menu = new QMenu(this);
    menu->addAction(Lng(NamedText::ChooseButton), this, &FontButton::OpenDialog);
    menu->addAction(Lng(NamedText::ChoiceDefault), this, [this] {
        SetChoice({});
        emit Chosen();
    });
    setMenu(menu);
    setAutoDefault(false);
    SetChoice({});
}

void FontButton::SetChoice(const FontChoice& choice) {
    choice_ = choice;
    QString text = choice.name.isEmpty() ? Lng(NamedText::ChoiceDefault) : choice.name;
    if (choice.size > 0) text += u' ' + QLocale().toString(choice.size);
    setText(text.replace(u'&', "&&"));
    setFont(FontChoice{.name = {}, .style = choice.style}.AppliedTo(font()));
}

void FontButton::OpenDialog() {
    const QPointer<FontButton> alive(this);
    QFont font = choice_.AppliedTo(window()->font());
    if (!ChooseFont(window(), font) || !alive) return;
    SetChoice(FontChoice::Of(font));
    emit Chosen();
}

}
