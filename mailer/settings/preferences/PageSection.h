#pragma once

#include <QObject>
#include <functional>
#include <span>

#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Services.h"

class QSlider;
class QTreeWidget;

namespace mailer {
class OkCancelDialog;
}

namespace mailer::preferences {

// A section made of a table of rows that are bound to settings. Subclasses add what no row can do.
class PageSection : public QObject, public PreferenceSection {
public:
    PageSection(Services& services, const char* name, std::span<const PageRow> rows);

    QWidget* Widget() override { return page_; }
    Status Commit(TDataContainer& settings) override;

protected:
    // A check box or radio button that stands for one bit of a word.
    struct BitBox {
        const char* name;
        std::uint32_t mask;
        bool isInverted = false;
    };

    template <class T>
    T& Get(const char* name) const {
        return page_->Get<T>(name);
    }
    bool IsChecked(const char* name) const;
    void SetChecked(const char* name, bool checked);
    void OnClick(const char* name, std::function<void()> run);
    // Runs `run` now, and after each change of a row's control.
    void Follow(const std::function<void()>& run);
    // Selects this item if the stored value is none of the combo box's.
    void SetFallback(const char* name, int index);
    void ShowBits(std::span<const BitBox> boxes, std::uint32_t word);
    // Bits without a box are kept.
    std::uint32_t ReadBits(std::span<const BitBox> boxes, std::uint32_t word) const;

    // Puts a widget into a Custom row.
    template <class T>
    T* Put(const char* area, T* widget) {
        AddToArea(area, widget);
        return widget;
    }
    // Replaces the control of a Value row by a slider, with optional texts at its ends.
    QSlider* MakeSlider(const char* name, rows::Range range, int value, TextId low = {}, TextId high = {});

    Services& services_;
    SettingsPage* const page_;
    bool changedSettings_ = false; // Set by Commit().

private:
    void AddToArea(const char* area, QWidget* widget);
};

// Sets a value only if it reads differently, so that a default does not count as a change.
template <class T>
bool SetIfChanged(TDataContainer& bag, const Property<T>& property, const std::type_identity_t<T>& value) {
    if (bag.Get(property) == value) return false;
    bag.Set(property, value);
    return true;
}

// Returns the property of a setting that has "%d" in its name.
template <class T>
constexpr Property<T> Numbered(Property<T> property, int number) {
    property.number += number;
    return property;
}

// Returns a tree or list without a header, with the program's row spacing.
QTreeWidget* MakeTree(const char* name, TextId accessibleName);
QColor UnfocusedSelectionColor(const QPalette& palette);
// Gives controls whose caption is elsewhere a name for screen readers.
void NameControls(SettingsPage& page, std::span<const PageRow> rows);
// Makes Tab follow the layout, whatever the order in which the controls were created.
void SetTabOrderByLayout(QWidget& window);

// Opens the user guide over the current dialog.
void ShowHelp(Services& services);
void AddHelpButton(OkCancelDialog& dialog, Services& services);

}
