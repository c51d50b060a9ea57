#include "core/tasks/MailAction.h"

#include <cxxabi.h>

#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <typeinfo>

#include "core/Log.h"

namespace mailer {

namespace {

struct LiveActions {
    std::mutex mutex; // guards the set
    std::set<const TAbstractMailAction*> all;
};

LiveActions& Live() {
    static LiveActions* live = new LiveActions; // actions may end after the last static object
    return *live;
}

std::string ClassName(const TAbstractMailAction& action) {
    int status = 0;
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(typeid(action).name(), nullptr, nullptr, &status), &std::free);
    return status == 0 ? name.get() : typeid(action).name();
}

}

TAbstractMailAction::TAbstractMailAction() {
    const std::lock_guard lock(Live().mutex);
    Live().all.insert(this);
}

TAbstractMailAction::~TAbstractMailAction() {
    const std::lock_guard lock(Live().mutex);
    Live().all.erase(this);
}

std::size_t ReportLeftActions() {
    std::map<std::string, int> classes;
    std::size_t total = 0;
    {
        const std::lock_guard lock(Live().mutex);
        total = Live().all.size();
        for (const TAbstractMailAction* action : Live().all) ++classes[ClassName(*action)];
    }
    if (total == 0) return 0;
    std::string text =
        "Resource leak: " + std::to_string(total) + " instance(s) of TAbstractMailAction left:";
    for (const auto& [name, count] : classes) text += " " + name + ": " + std::to_string(count);
    LogError("MailTask", text);
    return total;
}

}
