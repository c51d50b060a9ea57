#include "store/msgbase/SharedBase.h"

namespace mailer {

Result<bool> ConvertOldIndex(SharedBase&, OpenFiles&) { return false; }

}
