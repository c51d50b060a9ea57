#pragma once

#include <vector>

#include "message/content/Attachment.h"

namespace mailer {

// The files in a "winmail.dat" (TNEF), in which some programs pack everything that they attach. They are
// read out of the packed body when somebody reads them; this looks only at where they are.
//
// Never fails: a damaged one gives the files up to the damage. Messages embedded in it are left out.
std::vector<Ref<TAttach>> FilesInTnef(const BodyRef& tnef);

// Whether a part is one, by its type or its usual name.
bool IsTnef(const TAttach& part);

}
