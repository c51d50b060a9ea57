#pragma once

#include <QDateTime>
#include <QDialog>
#include <optional>
#include <string>

#include "core/platform/Clock.h"

class QCheckBox;
class QDateTimeEdit;
class QLabel;
class QLineEdit;
class QPushButton;
class QSpinBox;

namespace mailer {
struct Services;
}

namespace mailer::editor {

// Builds a value of postponed sending; see draft/Delay.h.
class TFmMessageDelay final : public QDialog {
public:
    TFmMessageDelay(QWidget* owner, const platform::Clock& clock);

    // Adds a first row for the name under which the value is kept. Its time may have passed today.
    QLineEdit& AddDescription(const QString& caption);
    // An invalid value changes nothing.
    void SetValue(std::string_view value);
    std::string GetValue() const;
    // The template macro and the test moment, which the button "More" shows.
    void ShowDetails(bool areShown);
    bool ShowsDetails() const;

    void accept() override;

private:
    struct Count {
        QCheckBox* isOn = nullptr;
        QSpinBox* amount = nullptr;
    };

    QDateTime Now() const;
    void Refresh();
    void TakeMacro();
    QString Describe(QString pattern, const QDateTime& finished) const;

    const platform::Clock& clock_;
    QLabel *additions_, *moment_, *fullInfo_, *testInfo_;
    Count days_, hours_, minutes_;
    QCheckBox *hasDate_, *hasTime_;
    QDateTimeEdit *date_, *time_, *testDate_, *testTime_;
    QLineEdit* macro_;
    QWidget* details_;
    QPushButton* more_;
    bool isKept_ = false;
};

// Returns nothing if the user cancels.
std::optional<std::string> ShowDelayDialog(QWidget* owner, Services& services, std::string_view value);

}
