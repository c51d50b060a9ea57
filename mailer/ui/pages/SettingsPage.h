#pragma once

#include <QWidget>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "core/DataContainer.h"
#include "core/Texts.h"
#include "crypto/MasterKey.h"

class QFormLayout;
class QHBoxLayout;

namespace mailer {

// One control of a page that edits stored settings, in the order of the page.
struct PageRow {
    enum Kind {
        Text,     // QLineEdit
        Sealed,   // the same for a text that is stored sealed
        Password, // the same, not shown
        Host,     // QComboBox that proposes texts and takes others
        Number,   // QSpinBox from 1 to 65535
        Check,    // QCheckBox
        CheckNot, // the same, checked while the setting is off
        Radio,    // QRadioButton; those of one setting belong together
        Combo,    // QComboBox; its choices count from 0
        Button,   // QPushButton
        Value,    // QLabel beside the captions; its text is set later
        Note,     // QLabel over the whole width
        Heading,  // the same for the rows that follow
    };

    Kind kind;
    const char* name; // of the control
    TextId caption = {};
    std::optional<PropertyInfo> property = {}; // without one, the control belongs to the page's owner
    std::int32_t value = 0;                    // of a Radio
    bool sameLine = false;                     // as the row before
    TextId missing = {};                       // what is said when it is left empty
    std::span<const TextId> choices = {};      // of a Combo
};

// A page made of such a table.
//
//     constexpr PageRow kRows[] = {{PageRow::Text, "eFrom", NamedText::FullName, Info(FromName)}, ...};
//     SettingsPage page("EmailPage", kRows, store.Context().secrets);
//     page.Fill(account.GetSettings());
//     if (page.Check()) page.Store(settings);
//
// What the user did not touch stays as it is stored, even a value that the control can't show.
class SettingsPage final : public QWidget {
    Q_OBJECT
public:
    SettingsPage(const char* name, std::span<const PageRow> rows, const crypto::SecretBox& secrets,
                 QWidget* parent = nullptr);

    void Fill(const TDataContainer& settings);
    void Store(TDataContainer& settings) const;
    // Tells the user what is missing, and puts the cursor there.
    bool Check();

    // A control by its name; the page has it.
    template <class T>
    T& Get(const char* name) const {
        return *findChild<T*>(QString::fromLatin1(name));
    }
    // Hides a control together with its caption.
    void SetShown(const char* name, bool shown);

private:
    struct Control {
        const PageRow* row;
        QWidget* widget;
        QHBoxLayout* line;
    };
    using Value = std::variant<bool, std::int32_t, std::string>;
    QWidget* Make(const PageRow& row);
    void Place(const PageRow& row, QWidget* widget);
    // What the control shows when the setting is as it is in the bag, and what it shows now.
    Value Shown(const PageRow& row, const TDataContainer& settings) const;
    static Value Current(const Control& control);
    void Write(const PageRow& row, const Value& value, TDataContainer& settings) const;

    const crypto::SecretBox& secrets_;
    QFormLayout* layout_;
    std::vector<Control> controls_;
};

}
