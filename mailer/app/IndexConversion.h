#pragma once

namespace mailer {

struct Services;

// Offers to convert the indexes that an older version has left, all at once and with progress. Otherwise each
// is converted when its folder is first opened.
void OfferIndexConversion(Services& services);

}
