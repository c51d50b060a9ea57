#pragma once

#include "core/KeywordHash.h"
#include "core/Property.h"

namespace mailer {

// Whether tokens stay logged in after their PIN was entered. In the bag of Settings::Copy(), and stored with
// the settings of S/MIME.
inline constexpr Property<bool> kCacheTokenPins{KeywordHash("S/MIME/Cache Token PINs"),
                                                "S/MIME/Cache Token PINs"};

}
