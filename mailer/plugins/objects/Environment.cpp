/*
 * Finds the account behind a plug-in's object, and converts times to ticks of local time since
 * 1601.
 */
#include "plugins/objects/Environment.h"

#include "core/LocalTime.h"

namespace mailer::plugins {

Ref<TUser> AccountOf(kvx::IUnknown* context) {
    const auto* bound = HostObjectOf<AccountBound>(context);
    return bound ? bound->Account() : nullptr;
}

kvx::FileTime FileTimeOf(std::chrono::sys_seconds time) {
    constexpr std::chrono::sys_days kEpoch = std::chrono::year(1601) / 1 / 1;
    constexpr kvx::FileTime kTicksPerSecond = 10'000'000;
    // One second past the epoch, with no offset, gives 10,000,000.
    return kvx::FileTime((time + ToLocal(time).offset - kEpoch).count()) * kTicksPerSecond;
}

}
