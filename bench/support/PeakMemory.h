#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

namespace mailer {

// Returns the largest resident size that this process has had.
inline double PeakMegabytes() {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    return static_cast<double>(usage.ru_maxrss) / 1024;
}

// Returns its present resident size.
inline double ResidentMegabytes() {
    long size = 0, pages = 0;
    std::ifstream("/proc/self/statm") >> size >> pages;
    return static_cast<double>(pages) * static_cast<double>(::sysconf(_SC_PAGESIZE)) / 1e6;
}

}
