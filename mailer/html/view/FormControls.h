#pragma once

#include <QRect>
#include <memory>

#include "html/layout/LayoutHost.h"
#include "html/view/FormEvents.h"

class QPainter;
class QWidget;

namespace mailer::html {

class TFormatInput;

// All form fields of one document. A field's id is its index.
class FormControls {
public:
    // The widgets become children of `parent`, which must outlive this object.
    FormControls(QWidget& parent, const FormEvents& itsEvents) : events(itsEvents), parent_(parent) {}
    ~FormControls() { Clear(); }

    std::optional<LayoutHost::Control> Create(const TCssTag& element, const TCssTag* form);
    void Clear();

    QWidget& Parent() const { return parent_; }
    const std::vector<std::shared_ptr<TFormatInput>>& Fields() const { return fields_; }
    // Returns the first field with that name, ignoring letter case, or null.
    std::shared_ptr<TFormatInput> FindField(std::string_view name) const;
    // Returns each name once, with the value of its last field.
    std::vector<FormValue> CollectFields() const;

    void NotifyChanged(const std::vector<FormValue>& changes) const;
    // Submits the form that the button belongs to.
    void SubmitForm(const TFormatInput& button) const;
    void ResetForm(const TCssTag& form) const;

    // Does what Enter does in the field that has the focus: it presses a button, and for any other field the
    // first submit button of its form, if there is one.
    void PressEnter(const QWidget& focused) const;
    // Returns the submit button of the document, unless the user has a choice between several.
    std::optional<FormValue> OnlySubmitButton() const;

    // Shows a widget at `rect` of the parent, with its font scaled.
    void Place(int id, const QRect& rect, double scale) const;
    void Print(int id, QPainter& painter, const QRect& rect) const;

    const FormEvents& events;
    // Reports a pressed button with its caption. Returns true if nothing more should happen.
    std::function<bool(const std::string& value)> onButton = [](const std::string&) { return false; };

private:
    // Widgets are costly, so a document gets only this many.
    static constexpr std::size_t kMaxFields = 1'000;

    QWidget& parent_;
    std::vector<std::shared_ptr<TFormatInput>> fields_;
};

}
