#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>

namespace mailer::net::testing {

// Relays plain TCP connections on loopback to a server, and breaks them on request.
class FaultyLink {
public:
    explicit FaultyLink(std::uint16_t serverPort);
    ~FaultyLink();

    std::uint16_t Port() const { return port_; }

    // Cuts a connection once, when the server sends this text. The client does not get it.
    void CutWhenServerSends(std::string text);
    // The same when the client sends the text.
    void CutWhenClientSends(std::string text);
    // From now on, a connection is cut when the server has sent this many bytes; 0 ends that.
    void CutAfter(std::size_t bytes);
    // Once the server sends this text, nothing is relayed until Release.
    void HoldWhenServerSends(std::string text);
    void Release();
    bool IsHolding() const;
    // From now on, the first letter of this word is spoilt in both directions. A server refuses such a
    // command.
    void Garble(std::string word);
    // From now on, what matches this regular expression in the server's text is replaced; "" ends it.
    void Forge(std::string pattern, std::string replacement);
    // The present connections stay open but carry nothing any more, as after a sleep of the machine.
    void Freeze();
    int Cuts() const;
    // Returns everything that clients have sent.
    std::string Sent() const;
    // Returns the last block of bytes that was relayed in either direction.
    std::string Last() const;

private:
    void Relay(std::stop_token stop);

    const std::uint16_t serverPort_;
    std::uint16_t port_ = 0;
    int listener_ = -1;
    mutable std::mutex mutex_; // Guards everything below but the thread.
    std::string serverTrigger_, clientTrigger_, holdTrigger_, garbled_, forged_, replacement_, sent_, last_;
    bool isHolding_ = false;
    std::condition_variable_any released_;
    int cuts_ = 0, freezes_ = 0;
    std::size_t longest_ = 0; // See CutAfter.
    std::jthread thread_;
};

}
