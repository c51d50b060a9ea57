#pragma once

#include <QDialog>

namespace mailer {

// The dialog that shows the program's name and version.
class AboutWindow final : public QDialog {
public:
    explicit AboutWindow(QWidget* parent);
};

}
