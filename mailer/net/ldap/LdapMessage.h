#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// The messages of LDAP version 3 (RFC 4511). Strings are the octets on the wire; names are UTF-8.
namespace mailer::net {

struct TLdapFilter {
    // A message with filters nested more deeply is not read.
    static constexpr int kMaxDepth = 64;

    // The numbers are the context tags.
    enum class Kind {
        And,
        Or,
        Not,
        Equal,
        Substring,
        GreaterOrEqual,
        LessOrEqual,
        Present,
        Approximate,
        ExtensibleMatch
    };

    // The default filter matches every entry.
    Kind kind = Kind::Present;
    std::string attrType = "objectClass";
    std::string value;                                              // of the comparisons and ExtensibleMatch
    std::vector<TLdapFilter> filters;                               // of And and Or; exactly one for Not
    std::vector<std::string> initialValues, anyValues, finalValues; // of Substring
    std::string matchingRule;                                       // of ExtensibleMatch
    bool dnAttributes = false;                                      // of ExtensibleMatch
};

struct TLdapAttribute {
    std::string attrType;
    std::vector<std::string> values;
};

struct TLdapModification {
    enum class Operation { Add, Delete, Replace } operation = Operation::Add;
    TLdapAttribute attribute;
};

struct TLdapBindRequest {
    static constexpr int kTag = 0;
    std::int32_t version = 3;
    std::string name;
    std::string password; // not sent without a name
    bool useSasl = false;
    std::string mechanism, credentials;
};

struct TLdapUnbindRequest {
    static constexpr int kTag = 2;
};

enum class TLdapSearchScope { BaseObject, SingleLevel, WholeSubtree };
enum class TLdapDerefAliases { Never, InSearching, FindingBaseObject, Always };

struct TLdapSearchRequest {
    static constexpr int kTag = 3;
    std::string baseObject;
    TLdapSearchScope scope = TLdapSearchScope::BaseObject;
    TLdapDerefAliases derefAliases = TLdapDerefAliases::Never;
    std::int32_t sizeLimit = 0;
    std::int32_t timeLimit = 0; // in seconds
    bool typesOnly = false;
    TLdapFilter filter;
    std::vector<std::string> attributes;
};

struct TLdapSearchResultEntry {
    static constexpr int kTag = 4;
    std::string objectName;
    std::vector<TLdapAttribute> attributes;
};

struct TLdapModifyRequest {
    static constexpr int kTag = 6;
    std::string objectName;
    std::vector<TLdapModification> modifications;
};

struct TLdapAddRequest {
    static constexpr int kTag = 8;
    std::string entryName;
    std::vector<TLdapAttribute> attributes;
};

struct TLdapDelRequest {
    static constexpr int kTag = 10;
    std::string entryName;
};

struct TLdapModifyDNRequest {
    static constexpr int kTag = 12;
    std::string entryName, newRdn;
    bool deleteOldRdn = false;
    std::string newSuperior;
};

struct TLdapCompareRequest {
    static constexpr int kTag = 14;
    std::string entryName, attrType, assertionValue;
};

struct TLdapAbandonRequest {
    static constexpr int kTag = 16;
    std::int32_t abandonId = 0;
};

struct TLdapSearchResultReference {
    static constexpr int kTag = 19;
    std::vector<std::string> urls;
};

struct TLdapExtendedRequest {
    static constexpr int kTag = 23;
    std::string requestName, requestValue;
};

// The response that ends a request.
struct TLdapResult {
    // The numbers are the application tags.
    enum class Kind {
        Bind = 1,
        SearchDone = 5,
        Modify = 7,
        Add = 9,
        Del = 11,
        ModifyDN = 13,
        Compare = 15,
        Extended = 24
    };
    static constexpr std::int32_t kSuccess = 0, kTimeLimitExceeded = 3, kSizeLimitExceeded = 4,
                                  kAdminLimitExceeded = 11;

    Kind kind = Kind::Bind;
    std::int32_t resultCode = kSuccess;
    std::string matchedDn, errorMessage;
    std::vector<std::string> referrals;
    std::string serverSaslCreds;        // of Bind
    std::string responseName, response; // of Extended
};

using TLdapOperation =
    std::variant<TLdapUnbindRequest, TLdapBindRequest, TLdapSearchRequest, TLdapSearchResultEntry,
                 TLdapModifyRequest, TLdapAddRequest, TLdapDelRequest, TLdapModifyDNRequest,
                 TLdapCompareRequest, TLdapAbandonRequest, TLdapSearchResultReference, TLdapExtendedRequest,
                 TLdapResult>;

struct TLdapControl {
    std::string controlType;
    bool criticality = false;
    std::string controlValue;
};

struct TLdapMessage {
    std::int32_t messageId = 1;
    TLdapOperation protocolOp;
    std::vector<TLdapControl> controls;

    std::string Encode() const;
    // Returns nothing for a malformed message or an unknown operation. A malformed control ends the controls.
    static std::optional<TLdapMessage> Decode(std::string_view bytes);
};

}
