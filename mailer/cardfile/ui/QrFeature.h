#pragma once

#include <memory>

#include <QPointer>

#include "cardfile/qr/Payloads.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/QrCodes.h"
#include "ui/shell/Services.h"

namespace mailer::qr {

class TQRDisplayForm;

// Provides QrCodes, the main window's QR commands and the one window that shows codes.
class QrFeature final : public Feature, private QrCodes {
public:
    explicit QrFeature(Services& services);
    ~QrFeature() override;

private:
    static const Command<QrFeature> kCommands[];

    bool Accepts(NameId command, std::string_view text) const override;
    void Show(NameId command, const std::string& text) override;
    void ShowContact(const Contact& contact) override;
    void ShowQRForm(TProperty&);
    void ShowQRClipboardText(TProperty&);
    // Keeps the values for the pages of the next new window. An open one keeps what the user typed.
    void Remember(PayloadKind kind, const PayloadFields& fields);
    void ShowQR(PayloadKind kind, const std::string& payload, const PayloadFields& fields);

    PayloadFields remembered_;
    QPointer<TQRDisplayForm> window_;
    CommandRunner<QrFeature> runner_;
    const Interfaces::Offer offer_;
};

}
