#pragma once

#include <string>

namespace mailer {

// The locale name of the interface's language, such as "de"; empty for that of the system. Main thread only.
inline std::string& InterfaceLanguage() {
    static std::string name;
    return name;
}

}
