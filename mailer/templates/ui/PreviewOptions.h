#pragma once

#include <QWidget>
#include <string>
#include <vector>

class QButtonGroup;
class QCheckBox;
class QComboBox;

namespace mailer {
struct Services;
}

namespace mailer::templates {

class TPreviewTemplate;

// The preview's page "Options". It shows the message options that a template sets, and turns the user's
// choices into macros.
class PreviewOptions final : public QWidget {
public:
    explicit PreviewOptions(Services& services);

    void Show(const TPreviewTemplate& processor);
    std::string GetMacros() const;

private:
    QComboBox *account_, *charset_, *priority_;
    std::vector<QCheckBox*> switches_;
    QButtonGroup* pgpMime_;
};

}
