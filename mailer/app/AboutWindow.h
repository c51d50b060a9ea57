#pragma once

#include <QDialog>

namespace mailer {

// What this program is, and of which version.
class AboutWindow final : public QDialog {
public:
    explicit AboutWindow(QWidget* parent);
};

}
