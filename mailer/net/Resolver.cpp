/*
 * Turns host names into addresses and back without letting a slow lookup hold up its caller. The
 * system's lookups block and cannot be cancelled, so RunLookup leaves them to another thread and
 * waits for an eventfd, which the caller's Waiter can give up on. Resolve first tries the host as
 * a literal address, which needs no thread. The two switches are atomic because they apply to the
 * whole process and may be set while lookups run.
 */
#include "net/Resolver.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <thread>

#include "core/Log.h"
#include "core/Texts.h"
#include "net/TextNames.h"

namespace mailer::net {

namespace {

using std::chrono::milliseconds;

std::atomic<bool> onlyIPv4 = false;
std::atomic<bool> logLookups = false;

void LogLookup(const std::string& text) {
    if (logLookups) LogError("ip_resolver", text);
}

// Runs the lookup on a detached thread; what it shares with the waiting one is freed by the last of
// the two.
template <class Answer>
Result<Answer> RunLookup(std::function<Answer()> lookup, Waiter& waiter, milliseconds limit) {
    struct State {
        State() : done(::eventfd(0, EFD_CLOEXEC)) {}
        ~State() { ::close(done); }
        const int done; // readable once the answer is complete
        Answer answer;
    };
    const auto state = std::make_shared<State>();
    if (state->done < 0) return Error(std::strerror(errno));
    // The thread may outlive this call, so it owns a share of the state and its own copy of the
    // lookup. A lookup must therefore capture by value and not refer to the caller's variables.
    std::thread([state, lookup = std::move(lookup)] {
        state->answer = lookup();
        const std::uint64_t one = 1;
        [[maybe_unused]] const auto written = ::write(state->done, &one, sizeof one);
    }).detach();
    const Status waited = waiter.WaitFor(state->done, POLLIN, limit);
    // After a timeout or an abort the thread goes on, and its late answer is dropped together with
    // the state.
    if (!waited) return waited.error();
    std::uint64_t one;
    // This also makes the answer visible to this thread.
    [[maybe_unused]] const auto read = ::read(state->done, &one, sizeof one);
    // The thread does not touch the answer after its write, so it can be moved out without a lock.
    return std::move(state->answer);
}

struct Addresses {
    int error = 0;
    std::vector<Address> list;
};

Addresses AskForAddresses(const std::string& host, const std::string& service, int family, int flags) {
    addrinfo hints{};
    hints.ai_family = family;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    hints.ai_flags = flags;
    addrinfo* found = nullptr;
    Addresses addresses;
    addresses.error = ::getaddrinfo(host.c_str(), service.c_str(), &hints, &found);
    if (addresses.error) return addresses;
    for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
        // An entry that is too large would overrun the address in the copy below.
        if (entry->ai_addrlen > sizeof(sockaddr_storage)) continue;
        Address& address = addresses.list.emplace_back();
        std::memcpy(&address.bytes, entry->ai_addr, entry->ai_addrlen);
        address.length = entry->ai_addrlen;
    }
    ::freeaddrinfo(found);
    return addresses;
}

}

std::string Address::ToText() const {
    char text[NI_MAXHOST];
    return ::getnameinfo(Get(), length, text, sizeof text, nullptr, 0, NI_NUMERICHOST) == 0 ? text : "";
}

bool IsAddress(const std::string& host) {
    unsigned char bytes[16];
    return ::inet_pton(AF_INET, host.c_str(), bytes) == 1 || ::inet_pton(AF_INET6, host.c_str(), bytes) == 1;
}

void SetResolverSwitches(ResolverSwitches switches) {
    onlyIPv4 = switches.onlyIPv4;
    logLookups = switches.log;
}

Result<std::vector<Address>> Resolve(const std::string& host, std::uint16_t port, Waiter& waiter,
                                     milliseconds limit, int family) {
    // The system functions take C strings, so `a\0b` would silently look up `a`.
    if (host.empty() || host.find('\0') != host.npos)
        return Error(ErrorKind::Invalid, GetLng(NamedText::NetNoHost));
    // The switch only fills in for an unspecified family. A caller that asks for AF_INET6 still
    // gets it.
    if (family == AF_UNSPEC && onlyIPv4) family = AF_INET;
    const std::string service = std::to_string(port);
    // AI_NUMERICHOST rules out any query to a name server, so this call can run on the caller's
    // thread. For a real name it fails, and the lookup below follows.
    Addresses addresses = AskForAddresses(host, service, family, AI_NUMERICHOST | AI_NUMERICSERV);
    if (addresses.list.empty()) {
        LogLookup("Resolving " + host);
        auto answer = RunLookup<Addresses>(
            [=] { return AskForAddresses(host, service, family, AI_NUMERICSERV); }, waiter, limit);
        if (!answer) return answer.error();
        addresses = std::move(*answer);
    }
    if (addresses.list.empty()) {
        // The list can be empty without an error if each entry was skipped; the reason is then
        // empty.
        const char* reason = addresses.error ? ::gai_strerror(addresses.error) : "";
        LogLookup("Resolving " + host + " failed: " + reason);
        return Error(ErrorKind::NotFound, FormatText(NamedText::NetUnknownHost, host, reason));
    }
    return std::move(addresses.list);
}

std::string NameOfAddress(const Address& address, Waiter& waiter, milliseconds limit) {
    LogLookup("Resolving " + address.ToText());
    return RunLookup<std::string>(
               [address] {
                   char name[NI_MAXHOST];
                   // NI_NAMEREQD makes an address without a name an error. Otherwise its digits
                   // would come back as if they were a name.
                   const int error = ::getnameinfo(address.Get(), address.length, name, sizeof name, nullptr,
                                                   0, NI_NAMEREQD);
                   return std::string(error ? "" : name);
               },
               waiter, limit)
        .ValueOr({});
}

}
