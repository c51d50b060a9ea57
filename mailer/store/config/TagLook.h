#pragma once

#include "store/config/Tags.h"

namespace mailer {

// Returns the colours in which a tag's label is drawn. A text that would vanish on its background, such as
// the light text of a dark theme on a light label, becomes black or white.
TagColors WithReadableText(TagColors colors);

}
