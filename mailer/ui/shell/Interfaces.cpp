#include "ui/shell/Interfaces.h"

#include <cxxabi.h>

#include <QtGlobal>
#include <cstdlib>

namespace mailer {

void Interfaces::EndWithout(const std::type_info& interface) {
    int status = 0;
    char* const name = abi::__cxa_demangle(interface.name(), nullptr, nullptr, &status);
    qFatal("No feature provides %s", name ? name : interface.name());
}

}
