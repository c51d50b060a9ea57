#include "html/view/FormControls.h"

#include <unordered_map>

#include "core/Unicode.h"
#include "html/css/CssTag.h"
#include "html/view/FormInput.h"

namespace mailer::html {

std::optional<LayoutHost::Control> FormControls::Create(const TCssTag& element, const TCssTag* form) {
    if (fields_.size() >= kMaxFields) return std::nullopt;
    fields_.push_back(TFormatInput::Create(*this, element, form));
    const TFormatInput& field = *fields_.back();
    LayoutHost::Control control{static_cast<int>(fields_.size()) - 1,
                                {field.size.width(), field.size.height()}};
    // A field of one line shows its text in the middle. That text shares the baseline of the line around it.
    const QFontMetrics metrics(field.font);
    if (field.widget && field.size.height() < 2 * metrics.height())
        control.descent = (field.size.height() - metrics.height()) / 2 + metrics.descent();
    return control;
}

void FormControls::Clear() {
    // Hiding a widget can end an edit, so no field may still have its owner then.
    const auto fields = std::exchange(fields_, {});
    for (const auto& field : fields) field->owner = nullptr;
    for (const auto& field : fields) {
        if (!field->widget) continue;
        if (field->widget->hasFocus()) parent_.setFocus();
        field->widget->hide();
        field->widget->setObjectName(QString());
        field->widget->deleteLater();
    }
}

std::shared_ptr<TFormatInput> FormControls::FindField(std::string_view name) const {
    const std::string folded = FoldCase(name);
    const auto field =
        std::ranges::find_if(fields_, [&](auto& each) { return FoldCase(each->name) == folded; });
    return field == fields_.end() || name.empty() ? nullptr : *field;
}

std::vector<FormValue> FormControls::CollectFields() const {
    std::vector<FormValue> all, unique;
    for (const auto& field : fields_) field->CollectFields(all);
    std::unordered_map<std::string, std::size_t> positions;
    for (FormValue& value : all) {
        const auto [position, isNew] = positions.try_emplace(value.name, unique.size());
        if (isNew) {
            unique.push_back(std::move(value));
        } else {
            unique[position->second].value = std::move(value.value);
        }
    }
    return unique;
}

// Handlers are copied before they are called, because they may replace themselves.
void FormControls::NotifyChanged(const std::vector<FormValue>& changes) const {
    if (const auto notify = events.onInpValChange) notify(changes);
}

void FormControls::SubmitForm(const TFormatInput& button) const {
    const auto submit = events.onSubmit;
    if (!submit) return;
    const TCssTag& form = *button.form;
    const auto text = [&](Property property) { return std::string(form.PropertyText(property)); };
    FormSubmission submission{text(Property::Action),  text(Property::Method), text(Property::EncType),
                              text(Property::Charset), text(Property::Target), {},
                              button.Pressed()};
    for (const auto& field : fields_) {
        if (field->form == &form && field->isSubmittable) field->CollectFields(submission.values);
    }
    submit(submission);
}

void FormControls::PressEnter(const QWidget& focused) const {
    const auto field = std::ranges::find_if(fields_, [&](auto& each) {
        return each->widget && (each->widget == &focused || each->widget->isAncestorOf(&focused));
    });
    if (field == fields_.end()) return;
    const auto isPressed = [&](auto& each) {
        return (*field)->IsButton() ? each == *field
                                    : each->form && each->form == (*field)->form && each->IsSubmitButton();
    };
    const auto button = std::ranges::find_if(fields_, isPressed);
    if (button == fields_.end()) return;
    const std::shared_ptr<TFormatInput> pressed = *button; // Pressing it may clear the document.
    pressed->Press();
}

std::optional<FormValue> FormControls::OnlySubmitButton() const {
    const auto isSubmitButton = [](auto& field) { return field->form && field->IsSubmitButton(); };
    if (std::ranges::count_if(fields_, isSubmitButton) != 1) return std::nullopt;
    return (*std::ranges::find_if(fields_, isSubmitButton))->Pressed();
}

void FormControls::ResetForm(const TCssTag& form) const {
    std::vector<FormValue> changes;
    for (const auto& field : fields_) {
        if (field->form != &form || !field->isSubmittable) continue;
        field->SetValue(field->storedValue);
        field->CollectFields(changes);
    }
    for (FormValue& change : changes) {
        if (change.name.starts_with('&')) change.name.erase(0, 1);
    }
    NotifyChanged(changes);
}

void FormControls::Place(int id, const QRect& rect, double scale) const {
    const TFormatInput& field = *fields_[id];
    if (!field.widget) return;
    if (field.widget->size() != rect.size()) {
        QFont font = field.font;
        font.setPixelSize(std::max(1, qRound(QFontInfo(font).pixelSize() * scale)));
        field.widget->setFont(font);
    }
    field.widget->setGeometry(rect);
    field.widget->show();
}

void FormControls::Print(int id, QPainter& painter, const QRect& rect) const {
    const TFormatInput& field = *fields_[id];
    if (std::optional<PrintedControl> printed = field.Printed()) {
        printed->font = field.font;
        printed->size = field.size;
        DrawPrintedControl(painter, rect, *printed);
    }
}

}
