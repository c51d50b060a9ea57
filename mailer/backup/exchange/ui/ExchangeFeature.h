#pragma once

#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::exchange {

// Checks and sends for Exchange accounts with the mapi::TMapiInterface in Services::interfaces. The program
// itself brings none; without one, the user is told that such accounts are unavailable.
class ExchangeFeature final : public Feature {
public:
    explicit ExchangeFeature(Services& services);
};

}
