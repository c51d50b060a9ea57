#pragma once

#include <QAction>
#include <QObject>
#include <QPointer>
#include <QWidget>

#include "ui/definitions/PropertyManager.h"

class QMenu;

namespace mailer {

enum class BarKind { Menu, ToolBar };

// Creates a menu in which dynamic entries can have a text colour of their own.
QMenu* MakeItemMenu(QWidget* parent);

// Deletes a replaced menu, or one that is part of `object`. Qt still uses a menu when the chosen command has
// returned, and QObject::deleteLater() would not wait for a command that has opened a dialog.
void DeleteAfterMenuCommand(QObject* object);

// Removes the "&" before an accelerator, and turns "&&" into "&".
QString WithoutAccelerator(QString caption);
// Returns an entry's caption as it reads on the screen.
QString PlainCaption(const DynamicItem& choice);

// Does what a click on the item means: fires a command, toggles a switch or chooses a value.
void Activate(TProperty& property, const BoundItem& item);

// Sets an action's texts, glyph and first shortcut for a menu or a toolbar. A toolbar shows the caption
// beside the glyph of default items only.
void DressAction(QAction& action, const ItemAttributes& attributes, BarKind kind, const TIdentCache& names);

// A part of a menu or toolbar that shows a property and changes it. It owns its actions.
class PropertyItem : public QObject {
public:
    // Appends an item that suits the property's kind to a QMenu or QToolBar, which owns it. Returns null if
    // the property cannot be shown there.
    static PropertyItem* Add(QWidget* bar, BarKind kind, TProperty& property, const BoundItem& item);

    TProperty* Property() const { return property_; }
    // Disables the item because its property is being destroyed.
    void Detach();

    virtual void ShowValue() = 0;
    virtual void ShowState();
    virtual void ShowList() {}

protected:
    PropertyItem(QWidget* bar, TProperty& property, const BoundItem& item)
        : QObject(bar), names_(property.Collection().Manager().Names()), property_(&property), item_(item) {}
    // Applies the user's action to the property, and then shows the resulting value unless a command has
    // closed the window.
    template <class Action>
    void Do(Action action) {
        if (!property_) return;
        const QPointer<PropertyItem> alive(this);
        action(*property_);
        if (alive && property_) ShowValue();
    }
    virtual std::vector<QAction*> Actions() const = 0;

    const TIdentCache& names_;
    TProperty* property_;
    const BoundItem item_;
};

}
