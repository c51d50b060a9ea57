#include "support/net/FaultyLink.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <regex>
#include <stdexcept>
#include <utility>
#include <vector>

namespace mailer::net::testing {

namespace {

sockaddr_in Loopback(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    return address;
}

struct Pair {
    int ends[2]; // The client, then the server.
    int freezesAtStart;
    std::size_t received = 0; // From the server.
};

}

FaultyLink::FaultyLink(std::uint16_t serverPort)
    : serverPort_(serverPort), listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address = Loopback(0);
    socklen_t size = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    if (::bind(listener_, generic, size) != 0 || ::listen(listener_, 16) != 0 ||
        ::getsockname(listener_, generic, &size) != 0)
        throw std::runtime_error("no port for the relay");
    port_ = ntohs(address.sin_port);
    thread_ = std::jthread([this](std::stop_token stop) { Relay(stop); });
}

FaultyLink::~FaultyLink() {
    thread_ = {};
    ::close(listener_);
}

void FaultyLink::CutWhenServerSends(std::string text) {
    const std::lock_guard lock(mutex_);
    serverTrigger_ = std::move(text);
}

void FaultyLink::CutWhenClientSends(std::string text) {
    const std::lock_guard lock(mutex_);
    clientTrigger_ = std::move(text);
}

void FaultyLink::CutAfter(std::size_t bytes) {
    const std::lock_guard lock(mutex_);
    longest_ = bytes;
}

void FaultyLink::HoldWhenServerSends(std::string text) {
    const std::lock_guard lock(mutex_);
    holdTrigger_ = std::move(text);
}

void FaultyLink::Release() {
    const std::lock_guard lock(mutex_);
    holdTrigger_.clear();
    isHolding_ = false;
    released_.notify_all();
}

bool FaultyLink::IsHolding() const {
    const std::lock_guard lock(mutex_);
    return isHolding_;
}

void FaultyLink::Garble(std::string word) {
    const std::lock_guard lock(mutex_);
    garbled_ = std::move(word);
}

void FaultyLink::Forge(std::string pattern, std::string replacement) {
    const std::lock_guard lock(mutex_);
    forged_ = std::move(pattern);
    replacement_ = std::move(replacement);
}

void FaultyLink::Freeze() {
    const std::lock_guard lock(mutex_);
    ++freezes_;
}

int FaultyLink::Cuts() const {
    const std::lock_guard lock(mutex_);
    return cuts_;
}

std::string FaultyLink::Sent() const {
    const std::lock_guard lock(mutex_);
    return sent_;
}

std::string FaultyLink::Last() const {
    const std::lock_guard lock(mutex_);
    return last_;
}

void FaultyLink::Relay(std::stop_token stop) {
    std::vector<Pair> pairs;
    const auto close = [](const Pair& pair) {
        for (const int end : pair.ends) ::close(end);
    };
    // Returns false if the connection is over.
    const auto carry = [this, &stop](Pair& pair, bool fromServer) {
        std::string bytes(65536, '\0');
        const ssize_t got = ::read(pair.ends[fromServer], bytes.data(), bytes.size());
        if (got <= 0) return false;
        bytes.resize(static_cast<std::size_t>(got));
        std::unique_lock lock(mutex_);
        if (pair.freezesAtStart != freezes_) return true;
        if (std::string& trigger = fromServer ? serverTrigger_ : clientTrigger_;
            !trigger.empty() && bytes.find(trigger) != bytes.npos) {
            trigger.clear();
            ++cuts_;
            return false;
        }
        if (fromServer) pair.received += bytes.size();
        if (fromServer && longest_ != 0 && pair.received > longest_) {
            ++cuts_;
            return false;
        }
        if (fromServer && !holdTrigger_.empty() && bytes.find(holdTrigger_) != bytes.npos) {
            holdTrigger_.clear();
            isHolding_ = true;
        }
        released_.wait(lock, stop, [this] { return !isHolding_; });
        if (!fromServer) sent_ += bytes;
        for (std::size_t at = 0; !garbled_.empty() && (at = bytes.find(garbled_, at)) != bytes.npos;)
            bytes[at] = 'X';
        if (fromServer && !forged_.empty())
            bytes = std::regex_replace(bytes, std::regex(forged_), replacement_);
        last_ = bytes;
        lock.unlock();
        return ::send(pair.ends[!fromServer], bytes.data(), bytes.size(), MSG_NOSIGNAL) == std::ssize(bytes);
    };
    while (!stop.stop_requested()) {
        std::vector<pollfd> watched;
        for (const Pair& pair : pairs)
            for (const int end : pair.ends) watched.push_back({end, POLLIN, 0});
        watched.push_back({listener_, POLLIN, 0});
        if (::poll(watched.data(), watched.size(), 20) <= 0) continue;
        for (std::size_t i = pairs.size(); i-- > 0;) {
            if ((!watched[2 * i].revents || carry(pairs[i], false)) &&
                (!watched[2 * i + 1].revents || carry(pairs[i], true)))
                continue;
            close(pairs[i]);
            pairs.erase(pairs.begin() + static_cast<std::ptrdiff_t>(i));
        }
        if (!watched.back().revents) continue;
        const std::lock_guard lock(mutex_);
        const Pair& pair = pairs.emplace_back(Pair{{::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC),
                                                    ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)},
                                                   freezes_});
        const sockaddr_in server = Loopback(serverPort_);
        (void)::connect(pair.ends[1], reinterpret_cast<const sockaddr*>(&server), sizeof server);
        const int on = 1;
        for (const int end : pair.ends) ::setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    for (const Pair& pair : pairs) close(pair);
}

}
