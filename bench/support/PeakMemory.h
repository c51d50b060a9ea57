#pragma once

#include <sys/resource.h>

namespace mailer {

// Returns the largest resident size that this process has had.
inline double PeakMegabytes() {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    return static_cast<double>(usage.ru_maxrss) / 1024;
}

}
