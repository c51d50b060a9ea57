#pragma once

namespace mailer {

struct Services;

// Creates every feature and adds it to `services.features`.
void StartFeatures(Services& services);

}
