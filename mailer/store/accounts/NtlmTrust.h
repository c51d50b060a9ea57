#pragma once

#include "core/Property.h"

namespace mailer::AccountProperty {

// The login NTLM needs no consent on a connection that is not protected. New accounts do not have this,
// because its answers are too weak, but those of earlier versions keep working.
inline constexpr Property<bool> NtlmTrusted{33330, "NtlmTrusted", true};

}
