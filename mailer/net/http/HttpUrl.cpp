/*
 * Takes an address apart into fields that can go into a request, and combines it with relative
 * references. Parse cuts off the fragment, reads scheme, port and host, and lets CleanPath
 * normalise the rest. Resolve builds an absolute text from a relative reference and hands it to
 * Parse, so redirect targets pass the same checks.
 */
#include "net/http/HttpUrl.h"

#include <algorithm>
#include <vector>

#include "core/Ascii.h"

namespace mailer::net {
namespace {

constexpr std::size_t kNone = std::string_view::npos;
constexpr std::size_t kMaxLength = 8192;

bool IsValidHost(std::string_view host) {
    if (host.starts_with('['))
        return host.size() > 2 && host.find_first_not_of("0123456789abcdef:.", 1) == host.size() - 1 &&
               host.back() == ']';
    return !host.empty() && std::ranges::all_of(host, [](char c) {
        return IsAsciiLetter(c) || IsDigit(c) || c == '.' || c == '-' || c == '_';
    });
}

// Removes "." and ".." segments, so that the path is the one that the server will use.
std::string CleanPath(std::string_view target) {
    const std::size_t query = std::min(target.find('?'), target.size());
    std::vector<std::string_view> kept;
    bool endsInFolder = false;
    for (const std::string_view segment :
         Split(target.substr(0, query).substr(target.starts_with('/')), '/')) {
        // A dot may also be written %2e, so the longest form of ".." has 6 characters. For
        // "/x/../a b", x is dropped again, which gives "/a%20b".
        const std::string plain = segment.size() <= 6 ? ReplaceAll(ToLowerAscii(segment), "%2e", ".") : "";
        endsInFolder = plain == "." || plain == "..";
        if (plain == ".." && !kept.empty()) kept.pop_back();
        if (!endsInFolder) kept.push_back(segment);
    }
    // The empty last piece keeps the closing slash: "/a/b/.." becomes "/a/".
    if (endsInFolder) kept.emplace_back();
    std::string encoded;
    for (const char c : "/" + Join(kept, "/") + std::string(target.substr(query))) {
        // A percent sign passes unchanged, so existing escapes are not encoded twice.
        if (c > ' ' && c < 0x7F && c != '"')
            encoded += c;
        else
            encoded += "%" + HexOfBytes({&c, 1});
    }
    return encoded;
}

}

std::optional<HttpUrl> HttpUrl::Parse(std::string_view text) {
    text = Trim(text.substr(0, text.find('#')));
    HttpUrl url;
    url.isSecure = StartsWithNoCase(text, "https://");
    if (text.size() > kMaxLength || (!url.isSecure && !StartsWithNoCase(text, "http://")))
        return std::nullopt;
    text.remove_prefix(url.isSecure ? 8 : 7);
    const std::size_t end = std::min(text.find_first_of("/?"), text.size());
    std::string_view host = text.substr(0, end);
    // A colon with a bracket after it belongs to an IPv6 address: "[::1]" has no port,
    // "[::1]:8080" has one.
    if (const std::size_t colon = host.rfind(':'); colon != kNone && host.find(']', colon) == kNone) {
        const std::string_view digits = host.substr(colon + 1);
        if (!std::ranges::all_of(digits, IsDigit)) return std::nullopt;
        url.port = ParseInteger<std::uint16_t>(digits).value_or(0);
        host = host.substr(0, colon);
    }
    // With http, port 80 and no port give equal fields.
    if (url.port == (url.isSecure ? 443 : 80)) url.port = 0;
    url.host = ToLowerAscii(host);
    if (!IsValidHost(url.host)) return std::nullopt;
    url.path = CleanPath(text.substr(end));
    return url;
}

std::optional<HttpUrl> HttpUrl::Resolve(std::string_view reference) const {
    reference = Trim(reference);
    const std::string text(reference);
    if (const std::size_t first = reference.find_first_of(":/?#"); first != kNone && reference[first] == ':')
        return Parse(reference);
    if (reference.starts_with("//")) return Parse((isSecure ? "https:" : "http:") + text);
    if (reference.starts_with('/')) return Parse(Origin() + text);
    if (reference.empty() || reference.starts_with('#')) return *this;
    // The query goes first, as a slash in it starts no folder. With the path "/dir/a?x=1", "b"
    // gives "/dir/b" and "?y" gives "/dir/a?y".
    const std::string file = path.substr(0, path.find('?'));
    return Parse(Origin() + (reference.starts_with('?') ? file : file.substr(0, file.rfind('/') + 1)) + text);
}

std::string HttpUrl::Authority() const { return port ? host + ":" + std::to_string(port) : host; }

}
