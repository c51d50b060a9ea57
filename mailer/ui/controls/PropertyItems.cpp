#include "ui/controls/PropertyItems.h"

#include <QActionGroup>
#include <QMenu>
#include <QStyleOption>
#include <QTextDocument>
#include <QToolBar>
#include <QToolButton>

#include "ui/base/Glyphs.h"
#include "ui/base/LatinKey.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/PropertyWidgets.h"
#include "ui/controls/Shortcuts.h"
#include "ui/widgets/ChoiceButtons.h"

namespace mailer {
namespace {

constexpr char kTextColor[] = "textColor"; // a dynamic property of actions

// Both belong to the main thread.
int runningMenuEvents = 0;
std::vector<QPointer<QObject>> waitingForMenus;

class ItemMenu final : public QMenu {
public:
    using QMenu::QMenu;

protected:
    // Runs the chosen command, which may open a dialog and thus return much later.
    bool event(QEvent* event) override {
        ++runningMenuEvents;
        const bool isHandled = QMenu::event(event);
        if (--runningMenuEvents == 0)
            for (const QPointer<QObject>& object : std::exchange(waitingForMenus, {}))
                if (object) object->deleteLater();
        return isHandled;
    }

    void keyPressEvent(QKeyEvent* event) override {
        const Qt::Key latin = LatinKeyOf(*event);
        if (latin == event->key() || HasAccelerator(event->key())) return QMenu::keyPressEvent(event);
        QKeyEvent key(event->type(), latin, event->modifiers(), QString(QChar(latin)));
        QMenu::keyPressEvent(&key);
        event->setAccepted(key.isAccepted());
    }

    void initStyleOption(QStyleOptionMenuItem* option, const QAction* action) const override {
        QMenu::initStyleOption(option, action);
        const auto color = action->property(kTextColor).value<QColor>();
        if (!color.isValid() || !action->isEnabled()) return;
        // Styles differ in the role that they take for the text.
        for (const auto role : {QPalette::Text, QPalette::WindowText, QPalette::ButtonText})
            option->palette.setColor(role, color);
    }

private:
    bool HasAccelerator(int letter) const {
        const QKeySequence key(Qt::ALT | Qt::Key(letter));
        const auto actions = this->actions();
        return std::ranges::any_of(actions, [&](const QAction* action) {
            return action->isVisible() && QKeySequence::mnemonic(action->text()) == key;
        });
    }
};

// Returns the caption in menu syntax, where "&" marks the accelerator.
std::string MenuCaption(const DynamicItem& choice) {
    return choice.hasAccelerator ? choice.caption
                                 : LiteralCaption(QString::fromStdString(choice.caption)).toStdString();
}

QIcon IconOf(const DynamicItem& choice, const TIdentCache& names) {
    if (choice.image || !choice.color) return Glyph(choice.image, names);
    return ColorIcon(QColor::fromRgb(choice.color->rgb));
}

QFont FontOf(const FontValue& value) {
    QFont font;
    if (value.name) font.setFamilies({QString::fromStdString(*value.name)});
    if (value.size > 0) font.setPointSize(*value.size);
    if (value.bold) font.setBold(*value.bold);
    if (value.italic) font.setItalic(*value.italic);
    if (value.underline) font.setUnderline(*value.underline);
    if (value.strikeOut) font.setStrikeOut(*value.strikeOut);
    return font;
}

// Qt draws a radio mark for an action in an exclusive group. Each action gets a group of its own, because the
// property decides which one is checked.
void ShowRadioMark(QAction& action) {
    auto* group = new QActionGroup(&action);
    group->setExclusionPolicy(QActionGroup::ExclusionPolicy::ExclusiveOptional);
    group->addAction(&action);
}

bool IsFontStyle(NameId subValue) {
    return subValue == FontPart::Bold || subValue == FontPart::Italic || subValue == FontPart::Underline ||
           subValue == FontPart::StrikeOut;
}

std::optional<PropertyValue> ValueOf(const BoundItem& item) {
    return item.attributes.value ? item.attributes.value : item.with;
}

// A single clickable entry: a command, a switch, or one value of a selection.
class ClickItem final : public PropertyItem {
public:
    ClickItem(QWidget* bar, BarKind kind, TProperty& property, const BoundItem& item)
        : PropertyItem(bar, property, item), kind_(kind), action_(new QAction(this)) {
        action_->setObjectName(QString::fromStdString(names_.NameOf(item.name)));
        const bool showsValue = property.Mode() != ChangeMode::Never;
        action_->setCheckable(property.Kind() != ValueKind::Trigger && showsValue);
        // A switch that acts each time it is chosen is one of several choices.
        if (property.Kind() == ValueKind::Select || property.Mode() == ChangeMode::Always)
            ShowRadioMark(*action_);
        bar->addAction(action_);
        ShowList();
        connect(action_, &QAction::triggered, this,
                [this] { Do([this](TProperty& clicked) { Activate(clicked, item_); }); });
    }

    void ShowValue() override {
        if (!action_->isCheckable()) return;
        action_->setChecked(item_.subValue ? property_->GetBool(item_.subValue)
                            : property_->Kind() == ValueKind::Boolean
                                ? property_->GetBool()
                                : property_->IsSelected(*ValueOf(item_)));
    }
    void ShowList() override {
        ItemAttributes attributes = item_.attributes;
        if (const auto value = ValueOf(item_)) {
            for (const DynamicItem& choice : property_->Choices()) {
                if (choice.isSeparator || choice.value != *value) continue;
                if (!attributes.tag.caption.IsSet())
                    attributes.tag.caption = {GuiText::Kind::Literal, MenuCaption(choice)};
                if (!attributes.tag.image) attributes.tag.image = choice.image;
            }
        }
        if (property_->Kind() == ValueKind::Trigger) ShowPresentTexts(attributes.tag);
        DressAction(*action_, attributes, kind_, names_);
    }

private:
    // A client may say what the command would do at the moment: a caption, and a hint on a second line.
    void ShowPresentTexts(TGuiTag& tag) const {
        const std::string text = property_->GetDisplayText();
        const std::size_t end = std::min(text.find('\n'), text.size());
        const std::string caption = text.substr(0, end), hint = text.substr(std::min(end + 1, text.size()));
        if (kind_ == BarKind::Menu && !caption.empty()) tag.menuCaption = {GuiText::Kind::Literal, caption};
        if (const std::string& shown = hint.empty() && kind_ == BarKind::ToolBar ? caption : hint;
            !shown.empty())
            tag.hint = {GuiText::Kind::Literal, shown};
    }
    std::vector<QAction*> Actions() const override { return {action_}; }

    const BarKind kind_;
    QAction* action_;
};

// All values of a selection, one after the other in the menu; the deeper ones in submenus.
class ChoicesItem final : public PropertyItem {
public:
    ChoicesItem(QMenu* menu, TProperty& property, const BoundItem& item)
        : PropertyItem(menu, property, item), menu_(menu), end_(new QAction(this)) {
        end_->setVisible(false);
        menu->addAction(end_);
        ShowList();
    }
    void ShowValue() override {
        for (const auto& [action, value] : values_)
            if (action->isCheckable()) action->setChecked(property_->IsSelected(value));
    }

    void ShowList() override {
        Clear();
        std::vector<QMenu*> parents;
        const std::vector<DynamicItem> choices = property_->Choices();
        for (std::size_t i = 0; i < choices.size(); ++i) {
            const DynamicItem& choice = choices[i];
            while (!parents.empty() && static_cast<int>(parents.size()) > choice.level) parents.pop_back();
            QMenu* parent = parents.empty() ? nullptr : parents.back();
            if (i + 1 < choices.size() && choices[i + 1].level > choice.level) {
                auto* submenu = MakeItemMenu(menu_);
                submenus_.push_back(submenu);
                Insert(parent, submenu->menuAction(), choice);
                parents.push_back(submenu);
                continue;
            }
            auto* action = new QAction(this);
            actions_.push_back(action);
            action->setSeparator(choice.isSeparator);
            Insert(parent, action, choice);
            if (choice.isSeparator) continue;
            action->setCheckable(property_->Mode() != ChangeMode::Never);
            if (property_->Kind() == ValueKind::Select) ShowRadioMark(*action);
            values_.emplace_back(action, choice.value);
            connect(action, &QAction::triggered, this, [this, value = choice.value] { Choose(value); });
        }
        ShowValue();
        ShowState();
    }

private:
    void Insert(QMenu* submenu, QAction* action, const DynamicItem& choice) {
        ItemAttributes attributes;
        attributes.tag.caption = {GuiText::Kind::Literal, MenuCaption(choice)};
        attributes.tag.hint = {GuiText::Kind::Literal, choice.hint};
        if (!choice.shortcut.empty()) attributes.shortcuts = {choice.shortcut};
        DressAction(*action, attributes, BarKind::Menu, names_);
        action->setIcon(IconOf(choice, names_));
        if (!choice.hasAccelerator) action->setStatusTip(QString::fromStdString(choice.hint));
        if (choice.textColor) action->setProperty(kTextColor, QColor::fromRgb(choice.textColor->rgb));
        if (choice.font != FontValue()) action->setFont(FontOf(choice.font));
        if (submenu)
            submenu->addAction(action);
        else
            menu_->insertAction(end_, action);
    }
    // Deletes later, because a click on one of the entries may have caused the rebuild.
    void Clear() {
        for (QAction* action : Actions()) action->setVisible(false);
        for (QAction* action : actions_) DeleteAfterMenuCommand(action);
        for (QMenu* submenu : submenus_) DeleteAfterMenuCommand(submenu);
        actions_.clear();
        submenus_.clear();
        values_.clear();
    }
    void Choose(PropertyValue value) {
        Do([value](TProperty& property) {
            property.SetSelected(value, property.Kind() == ValueKind::Select || !property.IsSelected(value));
        });
    }
    std::vector<QAction*> Actions() const override {
        std::vector<QAction*> actions = actions_;
        for (const QMenu* submenu : submenus_) actions.push_back(submenu->menuAction());
        return actions;
    }

    QMenu* menu_;
    QAction* end_;
    std::vector<QAction*> actions_;
    std::vector<QMenu*> submenus_;
    std::vector<std::pair<QAction*, PropertyValue>> values_;
};

}

QMenu* MakeItemMenu(QWidget* parent) { return new ItemMenu(parent); }

void DeleteAfterMenuCommand(QObject* object) {
    if (runningMenuEvents > 0)
        waitingForMenus.emplace_back(object);
    else
        object->deleteLater();
}

QString WithoutAccelerator(QString caption) {
    for (qsizetype at = 0; (at = caption.indexOf(u'&', at)) >= 0; ++at) caption.remove(at, 1);
    return caption;
}

QString PlainCaption(const DynamicItem& choice) {
    return WithoutAccelerator(QString::fromStdString(MenuCaption(choice)));
}

void Activate(TProperty& property, const BoundItem& item) {
    if (IsFontStyle(item.subValue)) return property.SetBool(!property.GetBool(item.subValue), item.subValue);
    const auto value = ValueOf(item);
    switch (property.Kind()) {
        case ValueKind::Trigger:
            return property.Fire(value.value_or(0));
        case ValueKind::Boolean:
            return property.SetBool(!property.GetBool());
        case ValueKind::Select:
        case ValueKind::Integer:
            if (value) property.SetInt(*value);
            return;
        case ValueKind::MultiSelect:
            if (value) property.SetSelected(*value, !property.IsSelected(*value));
            return;
        default:
            return;
    }
}

void DressAction(QAction& action, const ItemAttributes& attributes, BarKind kind, const TIdentCache& names) {
    const QKeySequence key =
        attributes.shortcuts.empty() ? QKeySequence() : KeyOf(attributes.shortcuts.front());
    const QString keyText = key.toString(QKeySequence::NativeText);
    const QString hint = WithoutAccelerator(QString::fromStdString(attributes.tag.Hint()));
    action.setIcon(Glyph(attributes.tag.image, names));
    if (kind == BarKind::Menu) {
        const QString caption = QString::fromStdString(attributes.tag.MenuCaption());
        // The keys themselves belong to the ShortcutMap, so the action only shows them.
        action.setText(keyText.isEmpty() ? caption : caption + u'\t' + keyText);
        action.setStatusTip(hint);
        if (attributes.isDefault) {
            QFont font = action.font();
            font.setBold(true);
            action.setFont(font);
        }
        return;
    }
    const QString caption = WithoutAccelerator(QString::fromStdString(attributes.tag.Caption()));
    action.setText(LiteralCaption(caption));
    action.setIconText(LiteralCaption(caption).remove(QStringLiteral("...")));
    action.setPriority(attributes.isDefault ? QAction::NormalPriority : QAction::LowPriority);
    const QString tip = hint.isEmpty() ? QString(caption).remove(QStringLiteral("...")) : hint;
    const QString fullTip = keyText.isEmpty() ? tip : QStringLiteral("%1 (%2)").arg(tip, keyText);
    action.setToolTip(Qt::mightBeRichText(fullTip) ? LiteralToolTip(fullTip) : fullTip);
}

PropertyItem* PropertyItem::Add(QWidget* bar, BarKind kind, TProperty& property, const BoundItem& item) {
    const bool isSelect = property.Kind() == ValueKind::Select || property.Kind() == ValueKind::MultiSelect;
    const bool isClicked = property.Kind() == ValueKind::Trigger || property.Kind() == ValueKind::Boolean ||
                           IsFontStyle(item.subValue) || (isSelect && ValueOf(item));
    if (isClicked) return new ClickItem(bar, kind, property, item);
    if (!isSelect || (property.Kind() == ValueKind::Select && item.attributes.combo))
        return AddPropertyWidget(bar, property, item);
    if (kind == BarKind::Menu) return new ChoicesItem(static_cast<QMenu*>(bar), property, item);

    auto* menu = MakeItemMenu(bar);
    DressAction(*menu->menuAction(), item.attributes, kind, property.Collection().Manager().Names());
    bar->addAction(menu->menuAction());
    if (auto* button =
            qobject_cast<QToolButton*>(static_cast<QToolBar*>(bar)->widgetForAction(menu->menuAction())))
        button->setPopupMode(QToolButton::InstantPopup);
    return new ChoicesItem(menu, property, item);
}

void PropertyItem::Detach() {
    property_ = nullptr;
    for (QAction* action : Actions()) action->setEnabled(false);
}

void PropertyItem::ShowState() {
    const bool visible = property_->IsVisible() && !item_.attributes.hidden;
    for (QAction* action : Actions()) {
        action->setEnabled(property_->IsEnabled());
        action->setVisible(visible);
    }
}

}
