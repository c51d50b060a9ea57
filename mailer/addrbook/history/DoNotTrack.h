#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace mailer::addrbook {

// How a pattern is compared with an address. Case never counts.
enum class MaskType { Equals = 0, Contains = 1, StartsWith = 2, EndsWith = 3 };

// Both arguments are in the form of MatchKey. An empty pattern matches nothing.
bool MatchesMask(MaskType type, std::string_view pattern, std::string_view address);

// The addresses that stay out of the address history. Each line of its text is an address, or a pattern after
// a prefix: "*" contains, ">" starts with, "<" ends with; and as exceptions "=" equals, "+" contains.
class DoNotTrackList {
public:
    explicit DoNotTrackList(std::string_view text = {});

    // The first line that matches decides. An address that no line matches is tracked.
    bool ShouldTrack(std::string_view address) const;

    // Returns the line that excludes the matching addresses.
    static std::string LineFor(MaskType type, std::string_view pattern);

private:
    struct Rule {
        MaskType type;
        bool tracks;
        std::string pattern;
    };
    std::vector<Rule> rules_;
};

}
