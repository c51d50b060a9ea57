#pragma once

#include <QAction>
#include <QObject>
#include <QPointer>
#include <QWidget>

#include "ui/definitions/PropertyManager.h"

class QMenu;

namespace mailer {

enum class BarKind { Menu, ToolBar };

// Removes the "&" before an accelerator, and turns "&&" into "&".
QString WithoutAccelerator(QString caption);
// Returns an entry's caption as it reads on the screen.
QString PlainCaption(const DynamicItem& choice);

// Carries out what a click on the item means: fires a command, turns a switch, chooses a value.
void Activate(TProperty& property, const BoundItem& item);

// The texts, the glyph and the first shortcut of an item, as they suit a menu or a toolbar. A toolbar shows
// the caption beside the glyph of its default items.
void DressAction(QAction& action, const ItemAttributes& attributes, BarKind kind, const TIdentCache& names);

// Something on a menu or toolbar that shows a property and changes it. Its actions go with it.
class PropertyItem : public QObject {
public:
    // A suitable one for the kind of the property; nothing when the property can't be shown there. The parent
    // is the QMenu or QToolBar, to whose end it is added.
    static PropertyItem* Add(QWidget* bar, BarKind kind, TProperty& property, const BoundItem& item);

    TProperty* Property() const { return property_; }
    // The property is gone; the item stays until its bar goes, and does nothing any more.
    void Detach();

    virtual void ShowValue() = 0;
    virtual void ShowState();
    virtual void ShowList() {}
    virtual void ShowTextSelection() {}

protected:
    PropertyItem(QWidget* bar, TProperty& property, const BoundItem& item)
        : QObject(bar), names_(property.Collection().Manager().Names()), property_(&property), item_(item) {}
    // What a click or an entry means for the property. Commands may close windows, and whatever became of the
    // value is shown afterwards.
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
