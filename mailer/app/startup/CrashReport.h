#pragma once

#include <filesystem>

#include "core/base/Result.h"

namespace mailer {

// Writes a short report when the program crashes: the signal, the version and the return addresses with the
// places of the loaded libraries, so that developers can find the line. It holds nothing of any mail. Only
// one may exist at a time.
class CrashReport {
public:
    // Tells the user where the report of an earlier crash is.
    explicit CrashReport(const std::filesystem::path& dataFolder);
    ~CrashReport();
    CrashReport(const CrashReport&) = delete;
};

}
