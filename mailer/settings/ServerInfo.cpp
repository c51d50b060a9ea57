#include "settings/ServerInfo.h"

#include <QXmlStreamReader>
#include <algorithm>
#include <vector>

#include "crypto/MasterKey.h"
#include "net/http/HttpClient.h"
#include "store/accounts/AccountProperty.h"

namespace mailer {

namespace {

constexpr std::string_view kTypedAddress = "&FromAddr", kTypedPassword = "&Pass", kTrue = "TRUE";
constexpr int kImapPort = 143, kImapTlsPort = 993, kPop3Port = 110, kSmtpTlsPort = 465, kSubmissionPort = 587;

std::vector<std::string> SplitList(std::string_view text) {
    std::vector<std::string> parts;
    for (std::size_t start = 0; start <= text.size();) {
        const std::size_t end = std::min(text.find(',', start), text.size());
        parts.emplace_back(Trim(text.substr(start, end - start)));
        start = end + 1;
    }
    return parts;
}

void SetSecurity(const Property<std::int32_t>& property, std::string_view value, TDataContainer& settings) {
    if (EqualNoCase(value, "TLS")) settings.Set(property, std::int32_t(ConnectionSecurity::Tls));
    if (EqualNoCase(value, "STARTTLS")) settings.Set(property, std::int32_t(ConnectionSecurity::StartTls));
}

void SetPort(const Property<std::int32_t>& property, std::string_view value, TDataContainer& settings) {
    if (const auto port = ParseInteger<int>(value); port && *port > 0 && *port <= 65535)
        settings.Set(property, *port);
}

struct PublishedServer {
    std::string type, host, security, user;
    int port = 0;

    // The text format has no place for every unusual port.
    bool IsUsable() const {
        const bool isTls = security == "SSL";
        if ((!isTls && security != "STARTTLS") || host.empty() || port <= 0 || port > 65535) return false;
        const auto isHostCharacter = [](char c) {
            return IsAsciiLetter(c) || IsDigit(c) || c == '.' || c == '-';
        };
        if (!std::ranges::all_of(host, isHostCharacter)) return false;
        if (type == "imap") return port == (isTls ? kImapTlsPort : kImapPort);
        if (type == "pop3") return isTls || port == kPop3Port;
        return type == "smtp" && (!isTls || port == kSmtpTlsPort);
    }
};

std::vector<PublishedServer> ReadPublished(const std::string& xml) {
    std::vector<PublishedServer> servers;
    QXmlStreamReader reader(QByteArray::fromStdString(xml));
    bool isInServer = false;
    while (!reader.atEnd()) {
        reader.readNext();
        const std::string name = reader.name().toString().toStdString();
        const bool isServer = name == "incomingServer" || name == "outgoingServer";
        if (reader.isEndElement() && isServer) isInServer = false;
        if (!reader.isStartElement()) continue;
        if (isServer) {
            servers.push_back(
                {.type = reader.attributes().value(QLatin1String("type")).toString().toStdString()});
            isInServer = true;
            continue;
        }
        if (!isInServer ||
            (name != "hostname" && name != "port" && name != "socketType" && name != "username"))
            continue;
        const std::string text =
            reader.readElementText(QXmlStreamReader::SkipChildElements).trimmed().toStdString();
        PublishedServer& server = servers.back();
        if (name == "hostname") server.host = text;
        if (name == "port") server.port = ParseInteger<int>(text).value_or(0);
        if (name == "socketType") server.security = text;
        if (name == "username") server.user = text;
    }
    if (reader.hasError()) servers.clear();
    return servers;
}

// Returns the first server of a type, but prefers TLS from the start.
PublishedServer Choose(const std::vector<PublishedServer>& servers, std::string_view type) {
    const PublishedServer* chosen = nullptr;
    for (const PublishedServer& server : servers)
        if (server.type == type && server.IsUsable() &&
            (!chosen || (server.security == "SSL" && chosen->security != "SSL")))
            chosen = &server;
    return chosen ? *chosen : PublishedServer();
}

}

std::optional<ServerInfo> ServerInfo::Parse(std::string_view text, std::string_view domain) {
    ServerInfo info;
    std::string group;
    for (const std::string_view line : SplitLines(text)) {
        std::string_view value = Trim(line);
        if (value.starts_with(':')) {
            group = Trim(value.substr(1));
            continue;
        }
        const std::string key(Trim(CutToken(value, '=')));
        if (!key.empty()) info.groups_[group][key] = Trim(value);
    }
    if (!EqualNoCase(info.Get({}, "ServerInfo"), domain)) return std::nullopt;
    const std::string initial = info.DefaultGroup();
    return !initial.empty() && info.groups_.contains(initial) ? std::optional(std::move(info)) : std::nullopt;
}

std::string ServerInfo::Get(std::string_view group, std::string_view key) const {
    const auto entries = groups_.find(std::string(group));
    if (entries == groups_.end()) return {};
    const auto found = entries->second.find(std::string(key));
    return found == entries->second.end() ? std::string() : found->second;
}

void ApplyServerValues(std::string_view values, const AccountLogin& login, const crypto::SecretBox& secrets,
                       TDataContainer& settings) {
    // ('first','second','keys','values')
    if (!values.starts_with("('") || !values.ends_with("')")) return;
    values = values.substr(2, values.size() - 4);
    std::vector<std::string_view> fields;
    for (std::size_t end; (end = values.find("','")) != values.npos; values.remove_prefix(end + 3))
        fields.push_back(values.substr(0, end));
    fields.push_back(values);
    if (fields.size() != 4) return;
    const std::vector<std::string> keys = SplitList(fields[2]), texts = SplitList(fields[3]);
    if (keys.size() != texts.size()) return;
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const std::string& text = texts[i];
        const std::string value = !text.starts_with('&')              ? text
                                  : EqualNoCase(text, kTypedAddress)  ? login.address
                                  : EqualNoCase(text, kTypedPassword) ? login.password
                                                                      : std::string();
        const auto is = [&](std::string_view key) { return EqualNoCase(keys[i], key); };
        if (is("SendConnection")) SetSecurity(AccountProperty::SendConnection, value, settings);
        if (is("ReciveConnection")) SetSecurity(AccountProperty::ReceiveConnection, value, settings);
        if (is("PortSmtpTLS")) SetPort(AccountProperty::SmtpPort, value, settings);
        if (is("PortPopTLS")) SetPort(AccountProperty::Pop3TlsPort, value, settings);
        if (is("SMTPAuth")) settings.Set(AccountProperty::SmtpAuth, EqualNoCase(value, kTrue));
        if (is("SMTPType") && EqualNoCase(value, "Specific"))
            settings.Set(AccountProperty::SmtpOwnLogin, true);
        if (is("SMTPType") && EqualNoCase(value, "Store"))
            settings.Set(AccountProperty::SmtpKeyTokenAuth, true);
        if (is("SMTPUser")) settings.Set(AccountProperty::SmtpUser, value);
        if (is("SMTPPass")) settings.Set(AccountProperty::SmtpPassword, secrets.Seal(value));
    }
}

std::string WriteServerInfo(std::string_view domain, const ProviderServers& servers) {
    const auto& [imap, pop3, smtp, loginIsAddress, needsAppPassword] = servers;
    std::string text =
        "ServerInfo=" + std::string(domain) + "\nDefGroup=" + (imap.host.empty() ? "pop3" : "imap4") + "\n";
    const auto add = [&](std::string_view key, std::string_view value) {
        if (!value.empty()) text.append(key).append("=").append(value).append("\n");
    };
    for (const ProviderServers::Server* incoming : {&imap, &pop3}) {
        // Without a host of its own, a protocol still has the server for sending.
        const bool isImap = incoming == &imap;
        text += isImap ? ":imap4\n" : ":pop3\n";
        add("Protocol", isImap ? "Imap4" : "Pop3");
        add("MailServer", incoming->host);
        add("SMTP", smtp.host);
        add("SMTPAuth", kTrue);
        if (loginIsAddress) add("UserName", kTypedAddress);
        if (needsAppPassword) add("infotxt", "app-password");
        std::string keys = "ReciveConnection,SendConnection",
                    values = std::string(incoming->startTls ? "STARTTLS," : "TLS,") +
                             (smtp.startTls ? "STARTTLS" : "TLS");
        if (smtp.startTls) {
            keys += ",PortSmtpTLS";
            values += "," + std::to_string(smtp.port ? smtp.port : kSubmissionPort);
        }
        if (!isImap && !pop3.startTls && pop3.port) {
            keys += ",PortPopTLS";
            values += "," + std::to_string(pop3.port);
        }
        add("values", "('','','" + keys + "','" + values + "')");
    }
    return text;
}

Result<std::string> FetchPublishedServers(std::string_view addressPattern, std::string_view domain,
                                          const NetworkAccess& network, std::stop_token stop) {
    constexpr std::uint64_t kMaxSize = 256 * 1024;
    constexpr std::chrono::seconds kTimeLimit(15);
    NetworkAccess access = network;
    access.trust = nullptr; // The user is not asked about certificates.
    std::string url(addressPattern);
    if (const std::size_t place = url.find("%s"); place != url.npos) url.replace(place, 2, domain);
    std::string xml;
    StringOutput output(xml);
    const net::THttpRequest request{.url = url, .maxBodySize = kMaxSize, .timeLimit = kTimeLimit};
    if (const Status fetched = net::RunHttpRequest(request, access, output, std::move(stop)); !fetched)
        return fetched.error();

    const std::vector<PublishedServer> published = ReadPublished(xml);
    const auto choose = [&](std::string_view type) {
        const PublishedServer server = Choose(published, type);
        return ProviderServers::Server{server.host, server.security == "STARTTLS", server.port};
    };
    ProviderServers servers{.imap = choose("imap"), .pop3 = choose("pop3"), .smtp = choose("smtp")};
    if (servers.imap.host.empty() && servers.pop3.host.empty()) return Error(ErrorKind::NotFound, url);
    servers.loginIsAddress =
        Choose(published, servers.imap.host.empty() ? "pop3" : "imap").user != "%EMAILLOCALPART%";
    return WriteServerInfo(domain, servers);
}

}
