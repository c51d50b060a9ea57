#include "addrbook/Directory.h"

#include <algorithm>

#include "addrbook/TextNames.h"
#include "addrbook/formats/CertificateStore.h"
#include "addrbook/formats/Ldif.h"
#include "core/Texts.h"
#include "net/ldap/LdapClient.h"

namespace mailer::addrbook {

namespace {

constexpr const char* kRequestedAttributes[] = {"display-name",
                                                "cn",
                                                "commonName",
                                                "mail",
                                                "otherMailbox",
                                                "givenName",
                                                "sn",
                                                "surname",
                                                "st",
                                                "c",
                                                "l",
                                                "co",
                                                "organizationName",
                                                "o",
                                                "ou",
                                                "organizationalUnitName",
                                                "URL",
                                                "homePhone",
                                                "facsimileTelephoneNumber",
                                                "otherFacsimileTelephoneNumber",
                                                "OfficeFax",
                                                "mobile",
                                                "otherPager",
                                                "OfficePager",
                                                "pager",
                                                "info",
                                                "title",
                                                "telephoneNumber",
                                                "homePostalAddress",
                                                "postalAddress",
                                                "streetAddress",
                                                "street",
                                                "department",
                                                "comment",
                                                "postalCode",
                                                "physicalDeliveryOfficeName",
                                                "initials",
                                                "objectClass",
                                                "uid",
                                                "uniqueIdentifier",
                                                "userCertificate",
                                                "userSMIMECertificate"};

net::LdapOptions OptionsOf(const DirectorySettings& directory, const NetworkAccess& access,
                           std::stop_token stop) {
    net::LdapOptions options;
    const bool usesTlsPort = directory.security == DirectorySecurity::Tls && directory.port == options.kPort;
    options.connection = MakeConnectionOptions(
        access, {directory.host, usesTlsPort ? options.kTlsPort : directory.port}, std::move(stop));
    options.connection.silence =
        directory.timeoutSeconds > 0 ? std::chrono::seconds(directory.timeoutSeconds) : options.kTimeout;
    options.security = directory.security == DirectorySecurity::Plain ? net::Security::Plain
                       : directory.security == DirectorySecurity::Tls ? net::Security::Tls
                                                                      : net::Security::StartTls;
    options.login = directory.login;
    options.user = directory.user;
    options.password = directory.password;
    options.allowPlainPassword = directory.allowPlainPassword;
    return options;
}

std::optional<TAddressItem> HitOf(net::TLdapSearchResultEntry entry) {
    TLDAPItem item;
    for (net::TLdapAttribute& attribute : entry.attributes)
        for (std::string& value : attribute.values) item.Add(attribute.attrType, std::move(value));
    auto read = GroupOf(item) ? std::nullopt : ContactOf(item);
    if (!read) return std::nullopt;
    read->contact.SetDefaultIndex(0); // The first address is usually the one that people are to write to.
    for (const std::string& bytes : read->certificates)
        AttachCertificate(read->contact, read->contact.certificate.pending.value_or(""), bytes);
    return std::move(read->contact);
}

}

Result<DirectoryHits> SearchDirectory(const DirectorySettings& directory, const ContactSearch& search,
                                      const NetworkAccess& access, std::stop_token stop) {
    if (directory.host.empty() || directory.port < 1 || directory.port > UINT16_MAX)
        return Error(ErrorKind::Invalid, GetLng(NamedText::AddrbookNoDirectoryServer));
    net::TLDAPClient client(OptionsOf(directory, access, std::move(stop)));
    if (auto connected = client.Connect(); !connected) return connected.error();

    net::TLdapSearchRequest request{
        .baseObject = directory.base,
        .scope = net::TLdapSearchScope::WholeSubtree,
        .sizeLimit = std::max(directory.resultLimit, 0),
        .timeLimit = std::max(directory.timeoutSeconds, 0),
        .filter = search.ToLdapFilter(),
    };
    request.attributes.assign(std::begin(kRequestedAttributes), std::end(kRequestedAttributes));
    DirectoryHits hits;
    const std::size_t limit = request.sizeLimit > 0
                                  ? std::min<std::size_t>(request.sizeLimit, hits.kMaxContacts)
                                  : hits.kMaxContacts;
    const auto outcome = client.Search(std::move(request), [&](net::TLdapSearchResultEntry&& entry) {
        if (hits.contacts.size() == limit) return false;
        if (auto contact = HitOf(std::move(entry))) hits.contacts.push_back(std::move(*contact));
        return true;
    });
    client.Disconnect();
    if (!outcome) return outcome.error();
    hits.hasMore = outcome->hasMore;
    return hits;
}

}
