#pragma once

#include <cstdint>
#include <optional>
#include <string>

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::cardfile {

// Shows a received card file in "New cardfile", and adds it and its lists if the user wants that. Returns the
// id of the stored link. Errors are shown.
std::optional<std::uint32_t> ImportCardFile(Services& services, QWidget* owner,
                                            const std::string& rawMessage);

}
