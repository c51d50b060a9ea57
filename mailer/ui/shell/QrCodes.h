#pragma once

#include <string>
#include <string_view>

#include "ui/definitions/Identifiers.h"

namespace mailer {

// Shows texts and contacts as QR codes. Get it from Services::interfaces. Main thread only.
class QrCodes {
public:
    // The commands that work on a window's selected text.
    static constexpr NameId kCommands[] = {"ShowQRPhone"_id, "ShowQRFreeText"_id, "ShowQRURL"_id,
                                           "ShowQREmail"_id};

    // Returns whether the text suits one of those commands. It is fast enough for every change of a
    // selection.
    virtual bool Accepts(NameId command, std::string_view text) const = 0;
    virtual void Show(NameId command, const std::string& text) = 0;

    struct Contact {
        std::string vCard; // The payload. The other texts fill the pages on which it can be edited.
        std::string firstName, lastName, phone, email, organisation, url;
    };
    virtual void ShowContact(const Contact& contact) = 0;

protected:
    ~QrCodes() = default;
};

}
