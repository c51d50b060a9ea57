#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "core/base/Streams.h"
#include "net/http/HttpUrl.h"
#include "net/options/NetworkAccess.h"

namespace mailer::net {

enum class HttpStage { Sending, Receiving };

struct THttpRequest {
    std::string url;
    std::string method = "GET";
    // Whole lines without their line ends. Neither they nor the body are sent to another host.
    std::vector<std::string> headers = {};
    std::string body = {};
    const TUser* account = nullptr; // supplies the time-out; may be null

    std::uint64_t maxBodySize = 256 * 1024 * 1024;
    std::chrono::seconds timeLimit = std::chrono::minutes(30); // for the whole request
    int maxRedirects = 10;
    // Called on the requesting thread. If unset, every redirect that keeps TLS is followed.
    std::function<bool(const HttpUrl&)> mayRedirect = {};
    // Called on the requesting thread when a stage begins. `size` is that of the body to be received, or 0 if
    // it is unknown.
    std::function<void(HttpStage stage, std::uint64_t size)> onStage = {};
};

// Runs one HTTP/1.1 request on the calling thread, through the user's HTTP proxy if there is one, and writes
// the body of a 200 response to `output`. After an error, `output` may hold an incomplete body.
Status RunHttpRequest(const THttpRequest& request, const NetworkAccess& access, OutputStream& output,
                      std::stop_token stop = {});

}
