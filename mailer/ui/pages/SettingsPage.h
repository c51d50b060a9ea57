#pragma once

#include <QWidget>
#include <optional>
#include <span>
#include <vector>

#include "core/DataContainer.h"
#include "core/DataFiles.h"
#include "crypto/MasterKey.h"
#include "ui/pages/PageField.h"
#include "ui/pages/PageRow.h"

class QFormLayout;
class QHBoxLayout;

namespace mailer {

// A dialog page built from a table of rows, which moves values between its controls and a property bag.
//
//     constexpr PageRow kRows[] = {
//         {.kind = Check, .name = "cbCheck", .caption = T::CheckMail, .property = PropertyInfo(AutoCheck)},
//         {.kind = Number, .name = "ePeriod", .caption = T::Every, .property = PropertyInfo(CheckPeriod),
//          .low = 1, .high = 999, .unit = T::Minutes, .dependsOn = "cbCheck"}};
//     SettingsPage page("OptionsPage", kRows, store.Context().secrets);
//     page.Fill(account.GetSettings());
//     if (page.Check()) page.Store(settings);
//
// The rows must outlive the page. A setting that the user did not touch stays as it is stored, even if its
// control cannot show the value.
class SettingsPage final : public QWidget {
    Q_OBJECT
public:
    SettingsPage(const char* name, std::span<const PageRow> rows, const crypto::SecretBox& secrets,
                 QWidget* parent = nullptr);
    ~SettingsPage() override;

    // With macros, File and Folder rows show real paths and store their compact form. Call before Fill().
    void SetPathMacros(PathMacros macros) { macros_ = std::move(macros); }

    void Fill(const TDataContainer& settings);
    // Writes only the properties whose values differ from the bag's.
    void Store(TDataContainer& settings) const;
    // Returns false if a required text is empty, after telling the user and focusing that control.
    bool Check();

    // Returns a control by its name, which must exist on the page.
    template <class T>
    T& Get(const char* name) const {
        return *findChild<T*>(QString::fromLatin1(name));
    }
    // Shows or hides the whole line of a control.
    void SetShown(const char* name, bool shown);
    // Greys out a control with its caption and the rows that depend on it.
    void SetEnabled(const char* name, bool enabled);

signals:
    // A control changed, other than by Fill().
    void Changed();

private:
    struct Control {
        const PageRow* row;
        PageField field;
        QHBoxLayout* line = nullptr;
        std::vector<QWidget*> labels = {};
        int indent = 0;
        bool allowed = true;
        // What Fill() found in the bag and what the control made of it. Not kept for secrets.
        PageField::Values filled = {}, shown = {};
    };

    Control* Find(const char* name);
    void Place(Control& control);
    void UpdateDependents();
    PageField::Values Load(const PageRow& row, const TDataContainer& settings) const;
    void Write(const PageRow& row, const PropertyInfo& property, const PageField::Value& value,
               TDataContainer& settings) const;

    const crypto::SecretBox& secrets_;
    std::optional<PathMacros> macros_;
    QFormLayout* layout_;
    std::vector<Control> controls_;
};

}
