#pragma once

#include <QDialog>
#include <functional>
#include <vector>

#include "cardfile/qr/Payloads.h"

class QCheckBox;
class QFormLayout;
class QProgressBar;
class QTabWidget;

namespace mailer::qr {

class QrPicture;

// Shows a QR code, with a page for each kind of payload. It deletes itself when it closes.
class TQRDisplayForm final : public QDialog {
public:
    explicit TQRDisplayForm(const PayloadFields& remembered);

    // After an error, which is shown, the previous picture stays.
    void ShowPayload(PayloadKind kind, const std::string& payload);
    void done(int result) override;

    // Called with the values of a page when the user applies it.
    std::function<void(PayloadKind, const PayloadFields&)> onApplied;

private:
    struct Field {
        PayloadKind page;
        std::string PayloadFields::* value;
        QWidget* control;
    };

    void AddPages(const PayloadFields& remembered);
    void AddPictureControls(QFormLayout& form);
    void Apply();
    void SaveAs();
    void ShowVersion(int version);

    QTabWidget* const pages_;
    QrPicture* const picture_;
    QProgressBar* const versionBar_;
    QCheckBox* const showsCursor_;
    std::vector<Field> fields_;
};

}
