#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace mailer {

// What is known of a correspondent's S/MIME program: the address, a flag and two opaque blocks.
struct TSCEmailCrAPI {
    std::string address;
    std::uint8_t mark = 0;
    std::string first, second;
    bool operator==(const TSCEmailCrAPI&) const = default;
};

// An account's list of them as its file holds it. Reading ends where the bytes make no sense any more.
std::string PackSmimeCapabilities(const std::vector<TSCEmailCrAPI>& list);
std::vector<TSCEmailCrAPI> UnpackSmimeCapabilities(std::string_view bytes);

}
