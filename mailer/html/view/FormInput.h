#pragma once

#include <QColor>
#include <QFont>
#include <QPointer>
#include <QWidget>
#include <memory>

#include "html/controls/Drawing.h"
#include "html/css/Values.h"
#include "html/view/FormEvents.h"

namespace mailer::html {

class FormControls;
struct TCssTag;

// One field of a form, with its widget.
//
// The owner's handlers may replace the document while a field is calling them. Therefore the connections of
// the widget keep the field alive, and `owner` becomes null when the document goes.
class TFormatInput : public std::enable_shared_from_this<TFormatInput> {
public:
    // Creates the field for an INPUT, BUTTON, TEXTAREA, SELECT or GRID, with its initial value.
    static std::shared_ptr<TFormatInput> Create(FormControls& owner, const TCssTag& element,
                                                const TCssTag* form);
    virtual ~TFormatInput() = default;

    virtual std::string_view TypeName() const = 0;
    virtual QString GetValue() const { return storedValue; }
    // Shows `storedValue`.
    virtual void ResetValue() {}
    // Shows another value until the form is reset.
    virtual void SetValue(const QString& value);
    // Appends the field's name and value, if it has a name.
    virtual void CollectFields(std::vector<FormValue>& values) const;
    virtual std::optional<PrintedControl> Printed() const { return std::nullopt; }
    // Does what a click on a button does.
    virtual void Press() {}
    virtual bool IsButton() const { return false; }
    virtual bool IsSubmitButton() const { return false; }
    // Returns what the field adds to a submission as the pressed button, if it has a name.
    std::optional<FormValue> Pressed() const;

    // An invalid colour restores the normal one.
    void SetHighlight(const QColor& color);

    FormControls* owner = nullptr;
    const TCssTag* form = nullptr;
    QPointer<QWidget> widget; // Null for an image button.
    QSize size;               // At a zoom of 100 percent, like `font`.
    QFont font;
    std::string name, specialType;
    QString storedValue;
    int tabIndex = 0;
    bool isSubmittable = true;

protected:
    // Creates the widget, sets `size` and completes `storedValue`, which is the host's value if `isFromHost`.
    virtual void Build(const TCssTag& element, bool isFromHost) = 0;

    template <class Widget>
    Widget* MakeWidget(Widget* made) {
        made->hide();
        widget = made;
        return made;
    }
    QWidget* Parent() const;
    // Runs `handler` for a signal of the widget, but only for changes by the user in a current document.
    template <class Widget, class Signal>
    void On(Widget* sender, Signal signal, std::function<void()> handler) {
        QObject::connect(sender, signal, sender, [self = shared_from_this(), handler] {
            if (self->owner && !self->isWriting_) handler();
        });
    }
    void NotifyChanged() const;

private:
    bool isWriting_ = false;
};

// Returns InputType::Submit for a BUTTON without a type.
InputType TypeOf(const TCssTag& element);
// Returns the text of a BUTTON or the value of an INPUT, or else a word for what the button does.
QString ButtonCaption(const TCssTag& element);

// The field of a GRID element and its name, for TFormatInput::Create.
std::shared_ptr<TFormatInput> MakeGridInput();
std::string GridInputName(const TCssTag& element);

}
