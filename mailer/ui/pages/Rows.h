/*
 * Builds PageRow values in constant expressions, so that a table entry reads as nested calls.
 * Plain and Bound fill in the shared fields, and the functions named after kinds add their own.
 * The modifiers take a row by value and return it changed, so they can wrap one another, as in
 * SameLine(Under("cbCheck", Number(...))).
 */
#pragma once

#include "ui/pages/PageRow.h"

// Shorthands for the common rows of long tables.
namespace mailer::rows {

// A control that the page's owner handles.
constexpr PageRow Plain(PageRow::Kind kind, const char* name, TextId caption = {}) {
    return {.kind = kind, .name = name, .caption = caption};
}
constexpr PageRow Heading(const char* name, TextId caption) { return Plain(PageRow::Heading, name, caption); }
constexpr PageRow Button(const char* name, TextId caption) { return Plain(PageRow::Button, name, caption); }

template <class T>
constexpr PageRow Bound(PageRow::Kind kind, const char* name, TextId caption, const Property<T>& property) {
    return {.kind = kind, .name = name, .caption = caption, .property = PropertyInfo(property)};
}
constexpr PageRow Edit(const char* name, TextId caption, const Property<std::string>& property) {
    return Bound(PageRow::Text, name, caption, property);
}
constexpr PageRow Check(const char* name, TextId caption, const Property<bool>& property) {
    return Bound(PageRow::Check, name, caption, property);
}
constexpr PageRow CheckNot(const char* name, TextId caption, const Property<bool>& property) {
    return Bound(PageRow::CheckNot, name, caption, property);
}
template <class T>
constexpr PageRow Radio(const char* name, TextId caption, const Property<T>& property, std::int32_t value) {
    PageRow row = Bound(PageRow::Radio, name, caption, property);
    row.value = value;
    return row;
}
// The row holds spans, not copies, so the arrays behind `choices` and `values` must outlive it.
template <class T>
constexpr PageRow Combo(const char* name, TextId caption, const Property<T>& property,
                        std::span<const TextId> choices, std::span<const std::int32_t> values = {}) {
    PageRow row = Bound(PageRow::Combo, name, caption, property);
    row.choices = choices;
    row.values = values;
    return row;
}

struct Range {
    std::int32_t low, high;
};
// Without a property, Fill() and Store() pass the row by.
constexpr PageRow Number(const char* name, TextId caption, Range range, TextId unit = {}) {
    return {.kind = PageRow::Number,
            .name = name,
            .caption = caption,
            .low = range.low,
            .high = range.high,
            .unit = unit};
}
constexpr PageRow Number(const char* name, TextId caption, const Property<std::int32_t>& property,
                         Range range, TextId unit = {}) {
    PageRow row = Number(name, caption, range, unit);
    row.property = std::optional(PropertyInfo(property));
    return row;
}

// Continues the previous row's line.
constexpr PageRow SameLine(PageRow row) {
    row.sameLine = true;
    return row;
}
// Enabled only while `master` is checked.
constexpr PageRow Under(const char* master, PageRow row) {
    // `when` keeps its default of 1, so under a Combo the row is enabled while the current entry's
    // data is 1.
    row.dependsOn = master;
    return row;
}
// The inversion covers the checked state alone: while `master` itself is disabled, the row stays
// disabled too.
constexpr PageRow Unless(const char* master, PageRow row) {
    row.unless = true;
    return Under(master, row);
}
// Suits a field that follows its check box on one line.
constexpr PageRow Beside(const char* master, PageRow row) { return SameLine(Under(master, row)); }
constexpr PageRow UnderField(PageRow row) {
    row.underField = true;
    return row;
}

}
