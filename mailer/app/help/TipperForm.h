#pragma once

#include <QDialog>
#include <filesystem>

class QLabel;

namespace mailer {

class Settings;

// The tip of the day. A tips file in the data folder or beside the program replaces the built-in tips.
class TTipperForm final : public QDialog {
public:
    TTipperForm(QWidget* owner, Settings& settings, const std::filesystem::path& dataFolder);

private:
    void ShowTip(qsizetype index);

    Settings& settings_;
    const QStringList tips_;
    QLabel* const hint_;
    qsizetype current_ = 0;
};

}
