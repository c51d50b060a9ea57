#include "ui/controls/PropertyWidgets.h"

#include <QColorDialog>
#include <QComboBox>
#include <QFontComboBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QMenu>
#include <QPainter>
#include <QSignalBlocker>
#include <QSpinBox>
#include <QToolBar>
#include <QToolButton>
#include <QWidgetAction>

#include "ui/base/Lng.h"
#include "ui/controls/TextNames.h"

namespace mailer {
namespace {

constexpr int kFontSizes[] = {8, 9, 10, 11, 12, 14, 16, 18, 20, 22, 24, 26, 28, 36, 48, 72};

// 0xRRGGBB, four rows from dark to light.
constexpr QRgb kPalette[] = {0x000000, 0x7f0000, 0x7f3f00, 0x7f7f00, 0x007f00, 0x007f7f, 0x00007f, 0x7f007f,
                             0x555555, 0xc0392b, 0xd35400, 0xb7950b, 0x1e8449, 0x148f77, 0x1f618d, 0x76448a,
                             0x999999, 0xff0000, 0xff7f00, 0xffd700, 0x2ecc71, 0x1abc9c, 0x3498db, 0x9b59b6,
                             0xffffff, 0xf5b7b1, 0xf8c9a0, 0xf9e79f, 0xabebc6, 0xa3e4d7, 0xaed6f1, 0xd7bde2};

// A widget on the bar that shows the property.
template <class Widget>
class WidgetItem : public PropertyItem {
public:
    WidgetItem(QWidget* bar, TProperty& property, const BoundItem& item)
        : PropertyItem(bar, property, item), widget_(new Widget), action_(new QWidgetAction(this)) {
        DressAction(*action_, item.attributes, BarKind::ToolBar, names_);
        widget_->setObjectName(QString::fromStdString(names_.NameOf(item.name)));
        widget_->setToolTip(action_->toolTip());
        widget_->setAccessibleName(action_->text());
        action_->setDefaultWidget(widget_);
    }

protected:
    void Finish() {
        static_cast<QWidget*>(parent())->addAction(action_);
        ShowValue();
    }
    std::vector<QAction*> Actions() const override { return {action_}; }

    Widget* widget_;
    QWidgetAction* action_;
};

class NumberItem final : public WidgetItem<QSpinBox> {
public:
    NumberItem(QWidget* bar, TProperty& property, const BoundItem& item) : WidgetItem(bar, property, item) {
        widget_->setRange(-1'000'000, 1'000'000);
        connect(widget_, &QSpinBox::valueChanged, this,
                [this](int value) { Do([&](TProperty& p) { p.SetInt(value, item_.subValue); }); });
        Finish();
    }
    void ShowValue() override {
        const QSignalBlocker quiet(widget_);
        widget_->setValue(static_cast<int>(property_->GetInt(item_.subValue)));
        if (property_->IsUnset(item_.subValue)) widget_->clear();
    }
};

class TextItem final : public WidgetItem<QLineEdit> {
public:
    TextItem(QWidget* bar, TProperty& property, const BoundItem& item) : WidgetItem(bar, property, item) {
        widget_->setPlaceholderText(action_->text());
        widget_->setClearButtonEnabled(true);
        widget_->setMinimumWidth(widget_->fontMetrics().averageCharWidth() * 24);
        widget_->setMaximumWidth(widget_->fontMetrics().averageCharWidth() * 48);
        connect(widget_, &QLineEdit::textEdited, this,
                [this](const QString& text) { Do([&](TProperty& p) { p.SetText(text.toStdString()); }); });
        Finish();
    }
    void ShowValue() override {
        const QString text = QString::fromStdString(property_->GetText());
        if (widget_->text() != text) widget_->setText(text);
    }
    void ShowTextSelection() override {
        widget_->setSelection(property_->TextSelection().first, property_->TextSelection().second);
    }
};

// A drop-down list of the values, in which more can be typed when a client knows what it means.
class ListItem final : public WidgetItem<QComboBox> {
public:
    ListItem(QWidget* bar, TProperty& property, const BoundItem& item) : WidgetItem(bar, property, item) {
        widget_->setEditable(true);
        widget_->setInsertPolicy(QComboBox::NoInsert);
        widget_->setMaxVisibleItems(9);
        connect(widget_, &QComboBox::activated, this, [this](int index) {
            Do([&](TProperty& p) { p.SetInt(widget_->itemData(index).toLongLong()); });
        });
        connect(widget_->lineEdit(), &QLineEdit::returnPressed, this, &ListItem::TakeTyped);
        ShowList();
        Finish();
    }
    void ShowList() override {
        const QSignalBlocker quiet(widget_);
        widget_->clear();
        for (const DynamicItem& choice : property_->Choices())
            if (!choice.isSeparator)
                widget_->addItem(QString::fromStdString(choice.caption).remove(u'&'),
                                 QVariant::fromValue<qlonglong>(choice.value));
        ShowValue();
    }
    void ShowValue() override {
        const QSignalBlocker quiet(widget_);
        widget_->setCurrentIndex(widget_->findData(QVariant::fromValue<qlonglong>(property_->GetInt())));
        if (widget_->currentIndex() < 0)
            widget_->setEditText(QString::fromStdString(property_->GetDisplayText(item_.subValue)));
    }

private:
    void TakeTyped() {
        const QString text = widget_->currentText();
        const int index = widget_->findText(text, Qt::MatchFixedString);
        Do([&](TProperty& p) {
            if (index >= 0)
                p.SetInt(widget_->itemData(index).toLongLong());
            else if (const auto value = p.ValueOfText(text.toStdString()))
                p.SetInt(*value);
        });
    }
};

class FontNameItem final : public WidgetItem<QFontComboBox> {
public:
    FontNameItem(QWidget* bar, TProperty& property, const BoundItem& item) : WidgetItem(bar, property, item) {
        widget_->setMaxVisibleItems(14);
        connect(widget_, &QFontComboBox::currentFontChanged, this, [this](const QFont& font) {
            Do([&](TProperty& p) { p.SetText(font.family().toStdString(), FontPart::Name); });
        });
        Finish();
    }
    void ShowValue() override {
        const QSignalBlocker quiet(widget_);
        const QString name = QString::fromStdString(property_->GetText(FontPart::Name));
        if (name.isEmpty())
            widget_->setCurrentIndex(-1);
        else
            widget_->setCurrentFont(QFont(name));
    }
};

class FontSizeItem final : public WidgetItem<QComboBox> {
public:
    FontSizeItem(QWidget* bar, TProperty& property, const BoundItem& item) : WidgetItem(bar, property, item) {
        widget_->setEditable(true);
        widget_->setInsertPolicy(QComboBox::NoInsert);
        for (const int size : kFontSizes) widget_->addItem(QString::number(size));
        const auto take = [this] {
            Do([this](TProperty& p) { p.SetText(widget_->currentText().toStdString(), FontPart::Size); });
        };
        connect(widget_, &QComboBox::activated, this, take);
        connect(widget_->lineEdit(), &QLineEdit::returnPressed, this, take);
        Finish();
    }
    void ShowValue() override {
        const QSignalBlocker quiet(widget_);
        widget_->setEditText(QString::fromStdString(property_->GetText(FontPart::Size)));
    }
};

class ColorItem final : public PropertyItem {
public:
    ColorItem(QWidget* bar, TProperty& property, const BoundItem& item)
        : PropertyItem(bar, property, item), menu_(new QMenu(bar)) {
        DressAction(*menu_->menuAction(), item.attributes, BarKind::ToolBar, names_);
        menu_->addAction(Lng(NamedText::MDefaultColor), this,
                         [this] { Do([](TProperty& p) { p.SetColor(std::nullopt); }); });
        menu_->addSeparator();
        auto* palette = new QWidgetAction(menu_);
        palette->setDefaultWidget(MakePalette());
        menu_->addAction(palette);
        menu_->addSeparator();
        menu_->addAction(Lng(NamedText::MMoreColors), this, [this] { Ask(); });
        bar->addAction(menu_->menuAction());
        if (auto* toolBar = qobject_cast<QToolBar*>(bar))
            if (auto* button = qobject_cast<QToolButton*>(toolBar->widgetForAction(menu_->menuAction())))
                button->setPopupMode(QToolButton::InstantPopup);
        ShowValue();
    }
    void ShowValue() override {
        const auto color = property_->GetColor();
        menu_->menuAction()->setIcon(ColorIcon(color ? QColor::fromRgb(color->rgb) : QColor()));
    }

private:
    void Set(const QColor& color) {
        Do([&](TProperty& p) { p.SetColor(ColorValue{color.rgb() & 0xFFFFFF}); });
    }
    void Ask() {
        if (!property_) return;
        const auto color = property_->GetColor();
        const QColor chosen = QColorDialog::getColor(color ? QColor::fromRgb(color->rgb) : QColor(Qt::black),
                                                     static_cast<QWidget*>(parent())->window());
        if (chosen.isValid()) Set(chosen);
    }
    QWidget* MakePalette() {
        auto* palette = new QWidget;
        auto* grid = new QGridLayout(palette);
        grid->setSpacing(0);
        for (int i = 0; i < static_cast<int>(std::size(kPalette)); ++i) {
            const QColor color = QColor::fromRgb(kPalette[i]);
            auto* button = new QToolButton;
            button->setAutoRaise(true);
            button->setIcon(ColorIcon(color));
            button->setAccessibleName(color.name());
            button->setToolTip(color.name());
            connect(button, &QToolButton::clicked, this, [this, color] {
                menu_->close();
                Set(color);
            });
            grid->addWidget(button, i / 8, i % 8);
        }
        return palette;
    }
    std::vector<QAction*> Actions() const override { return {menu_->menuAction()}; }

    QMenu* menu_;
};

}

PropertyItem* AddPropertyWidget(QWidget* bar, TProperty& property, const BoundItem& item) {
    switch (property.Kind()) {
        case ValueKind::Integer:
            return new NumberItem(bar, property, item);
        case ValueKind::String:
            return new TextItem(bar, property, item);
        case ValueKind::Select:
            return new ListItem(bar, property, item);
        case ValueKind::Color:
            return new ColorItem(bar, property, item);
        case ValueKind::Font:
            if (item.subValue == FontPart::Size) return new FontSizeItem(bar, property, item);
            return new FontNameItem(bar, property, item);
        default:
            return nullptr;
    }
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

}
