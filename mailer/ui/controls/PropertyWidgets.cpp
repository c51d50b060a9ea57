#include "ui/controls/PropertyWidgets.h"

#include <QComboBox>
#include <QFontComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QSignalBlocker>
#include <QSpinBox>
#include <QToolBar>
#include <QToolButton>
#include <QWidgetAction>

#include "ui/base/Glyphs.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer {
namespace {

constexpr int kFontSizes[] = {8, 9, 10, 11, 12, 14, 16, 18, 20, 22, 24, 26, 28, 36, 48, 72};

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

// Arrow keys open a closed list. Qt would choose the next entry at once, and a choice may give the keys back
// to a text, where Enter would replace what is selected.
class ListOpener final : public QObject {
public:
    explicit ListOpener(QComboBox& box) : QObject(&box) { box.installEventFilter(this); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::KeyPress) return false;
        const int key = static_cast<const QKeyEvent*>(event)->key();
        if (key != Qt::Key_Up && key != Qt::Key_Down && key != Qt::Key_PageUp && key != Qt::Key_PageDown)
            return false;
        static_cast<QComboBox*>(watched)->showPopup();
        return true;
    }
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
        const auto accept = [this] {
            Do([this](TProperty& p) { p.SetText(widget_->text().toStdString()); });
        };
        connect(widget_, &QLineEdit::returnPressed, this, accept);
        // Emptying the field, as its clear button does, needs no Enter.
        connect(widget_, &QLineEdit::textEdited, this, [accept](const QString& text) {
            if (text.isEmpty()) accept();
        });
        Finish();
    }
    void ShowValue() override {
        const QString text = QString::fromStdString(property_->GetText());
        if (widget_->text() != text) widget_->setText(text);
    }
};

// A drop-down list of the values. Other text can be typed if a client can convert it to a value.
class ListItem final : public WidgetItem<QComboBox> {
public:
    ListItem(QWidget* bar, TProperty& property, const BoundItem& item) : WidgetItem(bar, property, item) {
        widget_->setEditable(true);
        widget_->setInsertPolicy(QComboBox::NoInsert);
        widget_->setMaxVisibleItems(9);
        new ListOpener(*widget_);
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
                widget_->addItem(PlainCaption(choice), QVariant::fromValue<qlonglong>(choice.value));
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
        new ListOpener(*widget_);
        KeepWheelFromControls(*widget_); // The pointer is still here when the user reads on.
        // currentFontChanged is emitted for every letter that is typed.
        const auto take = [this] {
            const int listed = widget_->findText(widget_->currentText(), Qt::MatchFixedString);
            const QString name = listed < 0 ? widget_->currentText().trimmed() : widget_->itemText(listed);
            // Qt appends the foundry, which other programs do not understand.
            Do([&](TProperty& p) {
                if (!name.isEmpty()) p.SetText(name.section(" [", 0, 0).toStdString(), FontPart::Name);
            });
        };
        connect(widget_, &QComboBox::activated, this, take);
        connect(widget_->lineEdit(), &QLineEdit::returnPressed, this, take);
        connect(widget_->lineEdit(), &QLineEdit::editingFinished, this, &FontNameItem::ShowValue);
        Finish();
    }
    void ShowValue() override {
        if (!property_) return;
        const QSignalBlocker quiet(widget_);
        const QString name = QString::fromStdString(property_->GetText(FontPart::Name));
        // When editing ends, Qt reports a text that differs from the current item as chosen.
        widget_->setCurrentIndex(widget_->findText(name, Qt::MatchFixedString));
        widget_->setEditText(name);
    }
};

class FontSizeItem final : public WidgetItem<QComboBox> {
public:
    FontSizeItem(QWidget* bar, TProperty& property, const BoundItem& item) : WidgetItem(bar, property, item) {
        widget_->setEditable(true);
        widget_->setInsertPolicy(QComboBox::NoInsert);
        for (const int size : kFontSizes) widget_->addItem(QString::number(size));
        new ListOpener(*widget_);
        KeepWheelFromControls(*widget_); // The pointer is still here when the user reads on.
        const auto take = [this] {
            Do([this](TProperty& p) { p.SetText(widget_->currentText().toStdString(), FontPart::Size); });
        };
        connect(widget_, &QComboBox::activated, this, take);
        connect(widget_->lineEdit(), &QLineEdit::returnPressed, this, take);
        connect(widget_->lineEdit(), &QLineEdit::editingFinished, this, &FontSizeItem::ShowValue);
        Finish();
    }
    void ShowValue() override {
        if (!property_) return;
        const QSignalBlocker quiet(widget_);
        const QString size = QString::fromStdString(property_->GetText(FontPart::Size));
        widget_->setCurrentIndex(widget_->findText(size));
        widget_->setEditText(size);
    }
};

// A split button: the arrow opens the palette, and the button applies the colour that it shows again. Without
// one, it opens the palette, too.
class ColorItem final : public PropertyItem {
public:
    ColorItem(QWidget* bar, TProperty& property, const BoundItem& item)
        : PropertyItem(bar, property, item), menu_(new ColorMenu(bar)) {
        QAction* action = menu_->menuAction();
        auto* toolBar = qobject_cast<QToolBar*>(bar);
        DressAction(*action, item.attributes, toolBar ? BarKind::ToolBar : BarKind::Menu, names_);
        action->setObjectName(QString::fromStdString(names_.NameOf(item.name)));
        glyph_ = action->icon();
        bar->addAction(action);
        if (auto* button = toolBar ? qobject_cast<QToolButton*>(toolBar->widgetForAction(action)) : nullptr)
            button->setPopupMode(QToolButton::MenuButtonPopup);
        connect(menu_, &ColorMenu::Chosen, this, &ColorItem::Apply);
        connect(action, &QAction::triggered, this, [this, action, toolBar] {
            QWidget* button = toolBar ? toolBar->widgetForAction(action) : nullptr;
            if (button && !menu_->Color().isValid())
                menu_->popup(button->mapToGlobal(button->rect().bottomLeft()));
            else
                Apply(menu_->Color());
        });
        ShowValue();
    }
    void ShowValue() override {
        const auto value = property_->GetColor();
        const QColor color = value ? QColor::fromRgb(value->rgb) : QColor();
        menu_->SetColor(color);
        menu_->menuAction()->setIcon(glyph_.isNull() ? ColorIcon(color) : GlyphWithColorBar(glyph_, color));
    }

private:
    void Apply(const QColor& color) {
        const auto value = color.isValid() ? std::optional(ColorValue{color.rgb() & 0xFFFFFF}) : std::nullopt;
        Do([&](TProperty& p) { p.GetColor() == value ? p.Changed() : p.SetColor(value); });
    }
    std::vector<QAction*> Actions() const override { return {menu_->menuAction()}; }

    ColorMenu* menu_;
    QIcon glyph_;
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

}
