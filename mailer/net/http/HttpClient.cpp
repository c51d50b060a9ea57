#include "net/http/HttpClient.h"

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/platform/TimeLimit.h"
#include "net/Connection.h"
#include "net/http/ProxyAuthentication.h"
#include "net/http/TextNames.h"
#include "store/config/Settings.h"

namespace mailer::net {
namespace {

constexpr std::size_t kMaxHeaderSize = 64 * 1024;
constexpr std::uint64_t kMaxSkippedBody = 1024 * 1024;
constexpr int kMaxProxyRounds = 4;

struct Proxy {
    std::string host;
    std::int32_t port = 0;
    bool keepsAlive = false;
    std::string user, password;
    ~Proxy() { Wipe(password); }
};

struct ResponseHeader {
    int status = 0;
    std::string statusLine, location, transferEncoding, contentLength;
    std::vector<std::string> challenges;
    bool keepsAlive = false;

    bool IsChunked() const { return EqualNoCase(transferEncoding, "chunked"); }
};

class Transfer {
public:
    Transfer(const THttpRequest& request, const NetworkAccess& access, HttpUrl url, std::stop_token stop)
        : request_(request), access_(access), stop_(std::move(stop)), url_(std::move(url)) {
        const Settings* settings = access.settings;
        if (!settings || !settings->Get<"Http Proxy Enabled">()) return;
        proxy_.host = settings->Get<"Http Proxy Host">();
        proxy_.port = settings->Get<"Http Proxy Port">();
        proxy_.keepsAlive = settings->Get<"Http Proxy Authentication">();
        proxy_.user = settings->Get<"Http Proxy Username">();
        proxy_.password = settings->GetSecret<"Http Proxy Password">(*access.secrets).ValueOr({});
    }

    Status Run(OutputStream& output) {
        for (int redirects = 0;; ++redirects) {
            connection_.reset();
            const Result<ResponseHeader> header = Exchange();
            if (!header) return header.error();
            if (header->status == 200) return ReadBody(*header, &output, request_.maxBodySize);
            if (header->status / 100 != 3 || header->location.empty()) return Refusal(*header);
            if (redirects == request_.maxRedirects) return Fail(NamedText::HttpTooManyRedirects);
            if (Status followed = Follow(*header); !followed) return followed;
        }
    }

private:
    Error Fail(TextId text, ErrorKind kind = ErrorKind::Invalid) const {
        return {kind, FormatText(text, url_.host)};
    }
    Error Refusal(const ResponseHeader& header) const {
        return {ErrorKind::Refused, FormatText(NamedText::HttpRefused, url_.host), header.statusLine};
    }
    void Report(HttpStage stage, std::uint64_t size = 0) const {
        if (request_.onStage) request_.onStage(stage, size);
    }
    std::string BareHost() const {
        return url_.host.starts_with('[') ? url_.host.substr(1, url_.host.size() - 2) : url_.host;
    }

    Status Follow(const ResponseHeader& header) {
        const std::optional<HttpUrl> next = url_.Resolve(header.location);
        if (!next) return Fail(NamedText::HttpMalformed);
        if ((url_.isSecure && !next->isSecure) || (request_.mayRedirect && !request_.mayRedirect(*next)))
            return Error(ErrorKind::Refused, FormatText(NamedText::HttpRedirectRefused, next->Origin()));
        const bool isUpgrade = next->host == url_.host && !next->port && !url_.port;
        if (next->Origin() != url_.Origin() && !isUpgrade) sendsHeaders_ = sendsBody_ = false;
        if (header.status == 303) sendsBody_ = false;
        url_ = *next;
        return {};
    }

    Status Connect() {
        const bool isDirect = proxy_.host.empty();
        ConnectionOptions options =
            MakeConnectionOptions(access_,
                                  {isDirect ? BareHost() : proxy_.host,
                                   isDirect ? url_.EffectivePort() : proxy_.port, request_.account},
                                  stop_);
        options.tls = isDirect && url_.isSecure;
        options.log = nullptr;
        connection_.emplace(std::move(options));
        return connection_->Open();
    }

    Result<ResponseHeader> Exchange() {
        const std::string method = sendsBody_ && !request_.method.empty() ? request_.method : "GET";
        if (proxy_.host.empty()) {
            if (Status opened = Connect(); !opened) return opened.error();
        } else if (!url_.isSecure) {
            return AskProxy(method, url_.ToText());
        } else {
            const auto tunnel = AskProxy("CONNECT", url_.host + ":" + std::to_string(url_.EffectivePort()));
            if (!tunnel) return tunnel;
            if (tunnel->status / 100 != 2) return Refusal(*tunnel);
            if (Status secured = connection_->StartTls(BareHost()); !secured) return secured.error();
        }
        return Ask(method, url_.path, false);
    }

    Result<ResponseHeader> AskProxy(const std::string& method, const std::string& target) {
        for (int round = 1;; ++round) {
            if (!connection_)
                if (Status opened = Connect(); !opened) return opened.error();
            Result<ResponseHeader> header = Ask(method, target, true);
            if (!header || header->status != 407 || round == kMaxProxyRounds ||
                !HandleProxyAuthenticate(header->challenges, authenticator_))
                return header;
            const bool hasEnd = header->IsChunked() || !header->contentLength.empty();
            if (!header->keepsAlive || !hasEnd || !ReadBody(*header, nullptr, kMaxSkippedBody))
                connection_.reset();
        }
    }

    Result<ResponseHeader> Ask(const std::string& method, const std::string& target, bool toProxy) {
        const bool isTunnel = method == "CONNECT";
        const std::string_view body = sendsBody_ && !isTunnel ? std::string_view(request_.body) : "";
        const std::string persistence = toProxy && (proxy_.keepsAlive || isTunnel) ? "keep-alive" : "close";
        std::vector<std::string> lines{method + " " + target + " HTTP/1.1",
                                       "Host: " + (isTunnel ? target : url_.Authority()),
                                       "Connection: " + persistence};
        if (toProxy && authenticator_)
            lines.push_back("Proxy-Authorization: " +
                            authenticator_->Authorize({proxy_.user, proxy_.password, method, target, body}));
        if (sendsHeaders_ && !isTunnel)
            lines.insert(lines.end(), request_.headers.begin(), request_.headers.end());
        if (toProxy) lines.push_back("Proxy-Connection: " + persistence);
        if (!body.empty()) lines.push_back("Content-Length: " + std::to_string(body.size()));
        lines.emplace_back();
        Report(HttpStage::Sending);
        for (const std::string& line : lines)
            if (Status written = connection_->WriteLine(line); !written) return written.error();
        if (Status written = connection_->Write(body); !written) return written.error();

        std::size_t budget = kMaxHeaderSize;
        Result<ResponseHeader> header = ReadHeader(budget);
        while (header && header->status / 100 == 1) header = ReadHeader(budget);
        return header;
    }

    Result<ResponseHeader> ReadHeader(std::size_t& budget) {
        ResponseHeader header;
        for (;;) {
            const Result<std::string_view> read = connection_->ReadLine();
            if (!read) return read.error();
            std::string_view line = *read;
            if (line.size() + 2 > budget) return Fail(NamedText::HttpMalformed);
            budget -= line.size() + 2;
            if (header.status == 0) {
                header.statusLine = line.substr(0, 200);
                const bool isHttp = CutToken(line, ' ').starts_with("HTTP/");
                header.status = ParseInteger<int>(CutToken(line, ' ')).value_or(0);
                if (!isHttp || header.status < 100 || header.status > 999)
                    return Fail(NamedText::HttpMalformed);
                continue;
            }
            if (line.empty()) return header;
            const std::string name = ToLowerAscii(CutToken(line, ':'));
            const std::string_view value = Trim(line);
            if (name == "location") header.location = value;
            if (name == "transfer-encoding") header.transferEncoding = value;
            if (name == "content-length") header.contentLength = value;
            if (name == "proxy-authenticate") header.challenges.emplace_back(value);
            if (name == "connection" || name == "proxy-connection")
                header.keepsAlive |= EqualNoCase(value, "keep-alive");
        }
    }

    // A null `output` skips the body.
    Status ReadBody(const ResponseHeader& header, OutputStream* output, std::uint64_t limit) {
        std::uint64_t received = 0;
        // Without a size, it copies until the connection ends.
        const auto copy = [&](std::optional<std::uint64_t> size) -> Status {
            if (size && *size > limit - received) return Fail(NamedText::HttpTooLarge);
            while (!size || *size > 0) {
                const Result<std::string_view> input = connection_->Peek();
                if (!input) return input.error();
                if (input->empty())
                    return size ? Status(Fail(NamedText::HttpIncomplete, ErrorKind::Closed)) : Status();
                const std::string_view piece = input->substr(0, size.value_or(input->size()));
                if (piece.size() > limit - received) return Fail(NamedText::HttpTooLarge);
                if (output)
                    if (Status written = output->Write(piece); !written) return written;
                received += piece.size();
                if (size) *size -= piece.size();
                connection_->Take(piece.size());
            }
            return {};
        };
        if (!header.IsChunked()) {
            const auto expected = ParseInteger<std::uint64_t>(header.contentLength);
            if ((!header.contentLength.empty() && !expected) ||
                (!header.transferEncoding.empty() && !EqualNoCase(header.transferEncoding, "identity")))
                return Fail(NamedText::HttpMalformed);
            if (output) Report(HttpStage::Receiving, expected.value_or(0));
            return copy(expected);
        }
        if (output) Report(HttpStage::Receiving);
        for (;;) {
            Result<std::string_view> line = connection_->ReadLine();
            if (!line) return line.error();
            const auto size = ParseInteger<std::uint32_t>(Trim(line->substr(0, line->find(';'))), 16);
            if (!size) return Fail(NamedText::HttpMalformed);
            if (*size == 0 && output) return {};
            if (Status copied = copy(*size); !copied) return copied;
            line = connection_->ReadLine();
            if (!line) return line.error();
            if (!line->empty()) return Fail(NamedText::HttpMalformed);
            if (*size == 0) return {};
        }
    }

    const THttpRequest& request_;
    const NetworkAccess& access_;
    const std::stop_token stop_;
    HttpUrl url_;
    Proxy proxy_;
    std::unique_ptr<TProxyAuthenticateAbstract> authenticator_;
    std::optional<Connection> connection_;
    bool sendsHeaders_ = true, sendsBody_ = true;
};

}

Status RunHttpRequest(const THttpRequest& request, const NetworkAccess& access, OutputStream& output,
                      std::stop_token stop) {
    const bool hasScheme = request.url.find("://") != std::string::npos;
    const std::optional<HttpUrl> url = HttpUrl::Parse(hasScheme ? request.url : "http://" + request.url);
    if (!url) return Error(ErrorKind::Invalid, FormatText(NamedText::HttpBadAddress, request.url));

    // A connection only limits silence, which a server that trickles bytes never reaches.
    const platform::TimeLimit limit(request.timeLimit, stop);
    const Status status = Transfer(request, access, *url, limit.Token()).Run(output);
    if (!status && limit.Token().stop_requested() && !stop.stop_requested())
        return Error(ErrorKind::TimedOut, FormatText(NamedText::HttpTooSlow, url->host));
    return status;
}

}
