/*
 * Translates LDAP messages to bytes and back, on top of the element functions in Ber. Encode()
 * picks the Write() overload for the operation, and the overloads build nested elements from the
 * inside out, because a length precedes its content. Decode() opens the envelope, and
 * ReadOperation() chooses by tag how to read the fields, in the order in which Write() puts them.
 * Read errors are not returned step by step: a failed reader stays failed, the nested reads pass
 * the failure outward, and Decode() checks for it at the end.
 */
#include "net/ldap/LdapMessage.h"

#include "net/ldap/Ber.h"

namespace mailer::net {

using namespace ber;

namespace {

using Strings = std::vector<std::string>;
using FilterKind = TLdapFilter::Kind;

// The context tags within requests and results.
constexpr int kSimpleLogin = 0, kSaslLogin = 3, kNewSuperior = 0, kRequestName = 0, kRequestValue = 1,
              kControls = 0;
// A context tag has a meaning only within its parent, so numbers repeat: 3 marks referrals in a
// result but the SASL login in a bind.
constexpr int kReferrals = 3, kServerSaslCreds = 7, kResponseName = 10, kResponse = 11;
constexpr int kInitial = 0, kAny = 1, kFinal = 2;
constexpr int kMatchingRule = 1, kMatchType = 2, kMatchValue = 3, kDnAttributes = 4;

// ---- Writing

std::string Each(const Strings& texts, int identifier = kOctetString) {
    // The elements stand side by side without a frame, so that the caller can choose the one
    // around them.
    std::string bytes;
    for (const std::string& text : texts) bytes += Wrap(identifier, text);
    return bytes;
}

std::string IfAny(int identifier, std::string_view content) {
    // Leaves out an optional element altogether, so an empty value and a missing one look the same
    // to the receiver.
    return content.empty() ? "" : Wrap(identifier, content);
}

std::string Write(const TLdapAttribute& attribute) {
    return Wrap(kSequence, String(attribute.attrType) + Wrap(kSet, Each(attribute.values)));
}

std::string Write(const TLdapModification& change) {
    return Wrap(kSequence, Integer(int(change.operation), kEnumerated) + Write(change.attribute));
}

std::string Write(const TLdapControl& control) {
    return Wrap(kSequence, String(control.controlType) + Boolean(control.criticality) +
                               IfAny(kOctetString, control.controlValue));
}

// WriteAll() calls this for nested filters. It must be declared before the template, because
// lookup by argument type does not search an unnamed namespace.
std::string Write(const TLdapFilter& filter);

template <class T>
std::string WriteAll(const std::vector<T>& items) {
    std::string bytes;
    for (const T& item : items) bytes += Write(item);
    return bytes;
}

std::string Write(const TLdapFilter& filter) {
    // The value of the filter's kind is also its context tag, so the enumerators must keep their
    // numbers. ReadFilter() relies on the same match.
    const int identifier = kContext | kConstructed | int(filter.kind);
    switch (filter.kind) {
        case FilterKind::And:
        case FilterKind::Or:
        case FilterKind::Not:
            // The three combine other filters, so this recurses through WriteAll() once per level
            // of nesting.
            return Wrap(identifier, WriteAll(filter.filters));
        case FilterKind::Present:
            // A presence test consists of the bare attribute name with no elements inside, so the
            // constructed bit is cleared.
            return Wrap(identifier & ~kConstructed, filter.attrType);
        case FilterKind::Substring:
            // The tag of each part tells its position. For a*b*c the inner list is 80 01 61, 81 01
            // 62, 82 01 63.
            return Wrap(identifier, String(filter.attrType) +
                                        Wrap(kSequence, Each(filter.initialValues, kContext | kInitial) +
                                                            Each(filter.anyValues, kContext | kAny) +
                                                            Each(filter.finalValues, kContext | kFinal)));
        case FilterKind::ExtensibleMatch:
            // The rule and the attribute may be missing, but the value is written even if it is
            // empty. The flag is written only when true, as its absence means false.
            return Wrap(identifier, IfAny(kContext | kMatchingRule, filter.matchingRule) +
                                        IfAny(kContext | kMatchType, filter.attrType) +
                                        Wrap(kContext | kMatchValue, filter.value) +
                                        (filter.dnAttributes ? Boolean(true, kContext | kDnAttributes) : ""));
        default:
            // The remaining kinds compare an attribute with a value and differ only in the
            // identifier.
            return Wrap(identifier, String(filter.attrType) + String(filter.value));
    }
}

std::string Operation(int tag, std::string_view content) {
    // The identifier is 0x60 plus the tag, for operations whose content is made of elements.
    // Unbind, delete and abandon have plain content and do not use this.
    return Wrap(kApplication | kConstructed | tag, content);
}

std::string Write(const TLdapBindRequest& op) {
    // A simple login without a name is anonymous, so its password is left out instead of being
    // sent for nothing.
    const std::string login = op.useSasl ? Wrap(kContext | kConstructed | kSaslLogin,
                                                String(op.mechanism) + IfAny(kOctetString, op.credentials))
                                         : Wrap(kContext | kSimpleLogin, op.name.empty() ? "" : op.password);
    return Operation(op.kTag, Integer(op.version) + String(op.name) + login);
}
std::string Write(const TLdapUnbindRequest& op) { return Wrap(kApplication | op.kTag, {}); }
std::string Write(const TLdapSearchRequest& op) {
    return Operation(op.kTag, String(op.baseObject) + Integer(int(op.scope), kEnumerated) +
                                  Integer(int(op.derefAliases), kEnumerated) + Integer(op.sizeLimit) +
                                  Integer(op.timeLimit) + Boolean(op.typesOnly) + Write(op.filter) +
                                  Wrap(kSequence, Each(op.attributes)));
}
std::string Write(const TLdapSearchResultEntry& op) {
    return Operation(op.kTag, String(op.objectName) + Wrap(kSequence, WriteAll(op.attributes)));
}
std::string Write(const TLdapModifyRequest& op) {
    return Operation(op.kTag, String(op.objectName) + Wrap(kSequence, WriteAll(op.modifications)));
}
std::string Write(const TLdapAddRequest& op) {
    return Operation(op.kTag, String(op.entryName) + Wrap(kSequence, WriteAll(op.attributes)));
}
// The name itself is the content, without a string element around it.
std::string Write(const TLdapDelRequest& op) { return Wrap(kApplication | op.kTag, op.entryName); }
std::string Write(const TLdapModifyDNRequest& op) {
    return Operation(op.kTag, String(op.entryName) + String(op.newRdn) + Boolean(op.deleteOldRdn) +
                                  IfAny(kContext | kNewSuperior, op.newSuperior));
}
std::string Write(const TLdapCompareRequest& op) {
    return Operation(op.kTag,
                     String(op.entryName) + Wrap(kSequence, String(op.attrType) + String(op.assertionValue)));
}
// The operation's own identifier replaces that of an integer, so the number is not wrapped a
// second time.
std::string Write(const TLdapAbandonRequest& op) { return Integer(op.abandonId, kApplication | op.kTag); }
std::string Write(const TLdapSearchResultReference& op) { return Operation(op.kTag, Each(op.urls)); }
std::string Write(const TLdapExtendedRequest& op) {
    return Operation(op.kTag, Wrap(kContext | kRequestName, op.requestName) +
                                  IfAny(kContext | kRequestValue, op.requestValue));
}
std::string Write(const TLdapResult& op) {
    // The kind of a result doubles as its operation tag, which ReadOperation() uses to find the
    // kind again.
    return Operation(int(op.kind), Integer(op.resultCode, kEnumerated) + String(op.matchedDn) +
                                       String(op.errorMessage) +
                                       IfAny(kContext | kConstructed | kReferrals, Each(op.referrals)) +
                                       IfAny(kContext | kServerSaslCreds, op.serverSaslCreds) +
                                       IfAny(kContext | kResponseName, op.responseName) +
                                       IfAny(kContext | kResponse, op.response));
}

// ---- Reading. A failure inside an element fails the reader around it.

// Calls `read` with a reader for the content of the next element.
template <class Read>
auto Inside(Reader& outer, Read read) {
    // If the outer reader has already failed, Next() yields empty content, so `read` still runs
    // and returns a value. Callers therefore need no check between fields.
    Reader inner(outer.Next().content);
    auto value = read(inner);
    if (!inner.Ok()) outer.Fail();
    return value;
}

template <class Read>
auto ReadAll(Reader& reader, Read read) {
    // A failed read empties the reader, so the loop ends on malformed input too. The last item may
    // then be an empty value, which is harmless once the failure is noticed.
    std::vector<decltype(read(reader))> items;
    while (!reader.AtEnd()) items.push_back(read(reader));
    return items;
}

Strings ReadStrings(Reader& reader) {
    return ReadAll(reader, [](Reader& r) { return r.String(); });
}

TLdapAttribute ReadAttribute(Reader& reader) {
    return Inside(reader, [](Reader& r) { return TLdapAttribute{r.String(), Inside(r, ReadStrings)}; });
}

std::vector<TLdapAttribute> ReadAttributes(Reader& reader) { return ReadAll(reader, ReadAttribute); }

std::vector<TLdapModification> ReadModifications(Reader& reader) {
    return ReadAll(reader, [](Reader& list) {
        return Inside(list, [](Reader& r) {
            return TLdapModification{TLdapModification::Operation{r.Integer()}, ReadAttribute(r)};
        });
    });
}

void ReadSubstrings(Reader& reader, TLdapFilter& filter) {
    filter.attrType = reader.String();
    for (const Element& part :
         Inside(reader, [](Reader& list) { return ReadAll(list, [](Reader& r) { return r.Next(); }); })) {
        // The loop runs over parts already taken from the reader, so this must return explicitly.
        // Failing the reader alone would not end it.
        if (part.Class() != kContext) return reader.Fail();
        if (part.Tag() == kInitial) filter.initialValues.emplace_back(part.content);
        if (part.Tag() == kAny) filter.anyValues.emplace_back(part.content);
        if (part.Tag() == kFinal) filter.finalValues.emplace_back(part.content);
    }
}

TLdapFilter ReadFilter(Reader& outer, int depth) {
    // The element is taken by hand rather than through Inside(), because its tag decides how the
    // content is read.
    const Element element = outer.Next();
    TLdapFilter filter{.kind = FilterKind{element.Tag()}, .attrType = {}};
    Reader reader(element.content);
    // A tag has five bits and can exceed the last known kind. The depth starts at 1 and is checked
    // before descending, so deeply nested input cannot exhaust the stack.
    if (element.Class() != kContext || filter.kind > FilterKind::ExtensibleMatch ||
        depth > TLdapFilter::kMaxDepth) {
        reader.Fail();
    } else if (filter.kind <= FilterKind::Not) {
        filter.filters = ReadAll(reader, [&](Reader& r) { return ReadFilter(r, depth + 1); });
        // "And" and "or" need at least one operand, and "not" needs exactly one.
        if (filter.filters.empty() || (filter.kind == FilterKind::Not && filter.filters.size() > 1))
            reader.Fail();
    } else if (filter.kind == FilterKind::Present) {
        filter.attrType = element.content;
    } else if (filter.kind == FilterKind::Substring) {
        ReadSubstrings(reader, filter);
    } else if (filter.kind == FilterKind::ExtensibleMatch) {
        // The parts are told apart by tag, not by position. Unknown ones are skipped, and the last
        // of several equal ones wins.
        while (!reader.AtEnd()) {
            const Element part = reader.Next();
            if (part.Tag() == kMatchingRule) filter.matchingRule = part.content;
            if (part.Tag() == kMatchType) filter.attrType = part.content;
            if (part.Tag() == kMatchValue) filter.value = part.content;
            // The usual true byte FF reads as -1, so the test is for nonzero rather than for 1.
            if (part.Tag() == kDnAttributes) filter.dnAttributes = part.AsInteger().value_or(0) != 0;
        }
    } else {
        filter.attrType = reader.String();
        filter.value = reader.String();
    }
    // Hands the failure to the enclosing filter, which fails in turn, up to the whole request.
    if (!reader.Ok()) outer.Fail();
    return filter;
}

// Takes whatever element comes next without looking at its identifier, so it suits only the last
// field of a sequence.
std::string OptionalString(Reader& reader) { return reader.AtEnd() ? "" : reader.String(); }

TLdapBindRequest ReadBind(Reader& reader) {
    TLdapBindRequest op{.version = reader.Integer(), .name = reader.String()};
    const Element login = reader.Next();
    // Any tag other than SASL is read as a simple login, with the content as the password.
    op.useSasl = login.Tag() == kSaslLogin;
    if (Reader sasl(login.content); op.useSasl) {
        op.mechanism = sasl.String();
        op.credentials = OptionalString(sasl);
    } else {
        op.password = login.content;
    }
    return op;
}

// Only the result code is required.
TLdapResult ReadResult(Reader& outer, TLdapResult::Kind kind) {
    TLdapResult op{.kind = kind, .resultCode = outer.Integer()};
    // The rest is read from a copy, so a failure there does not reach `outer`, and a result that
    // is cut short after its code is still accepted.
    Reader reader = outer;
    op.matchedDn = reader.String();
    op.errorMessage = reader.String();
    while (!reader.AtEnd()) {
        const Element part = reader.Next();
        if (Reader list(part.content); part.Tag() == kReferrals && part.IsConstructed())
            op.referrals = ReadStrings(list);
        // These fields are tied to the kind of result, so the same tag in another kind is ignored.
        if (kind == TLdapResult::Kind::Bind && part.Tag() == kServerSaslCreds)
            op.serverSaslCreds = part.content;
        if (kind == TLdapResult::Kind::Extended && part.Tag() == kResponseName)
            op.responseName = part.content;
        if (kind == TLdapResult::Kind::Extended && part.Tag() == kResponse) op.response = part.content;
    }
    return op;
}

// The fields in braces are read from left to right.
TLdapOperation ReadOperation(const Element& element, Reader& r) {
    using Kind = TLdapResult::Kind;
    switch (element.Tag()) {
        case TLdapBindRequest::kTag:
            return ReadBind(r);
        case TLdapUnbindRequest::kTag:
            return TLdapUnbindRequest{};
        case TLdapSearchRequest::kTag:
            return TLdapSearchRequest{r.String(),
                                      TLdapSearchScope{r.Integer()},
                                      TLdapDerefAliases{r.Integer()},
                                      r.Integer(),
                                      r.Integer(),
                                      r.Boolean(),
                                      ReadFilter(r, 1),
                                      Inside(r, ReadStrings)};
        case TLdapSearchResultEntry::kTag:
            // Leaving the switch leads to the failure at the end, so the message is rejected.
            if (!element.IsConstructed()) break;
            return TLdapSearchResultEntry{r.String(), Inside(r, ReadAttributes)};
        case TLdapModifyRequest::kTag:
            return TLdapModifyRequest{r.String(), Inside(r, ReadModifications)};
        case TLdapAddRequest::kTag:
            return TLdapAddRequest{r.String(), Inside(r, ReadAttributes)};
        case TLdapDelRequest::kTag:
            // The content is the name itself, so the reader `r` stays unused here and cannot fail.
            return TLdapDelRequest{std::string(element.content)};
        case TLdapModifyDNRequest::kTag:
            return TLdapModifyDNRequest{r.String(), r.String(), r.Boolean(), OptionalString(r)};
        case TLdapCompareRequest::kTag: {
            // The name comes before the nested pair, so it must be read before Inside() moves the
            // reader on.
            const std::string name = r.String();
            return Inside(
                r, [&](Reader& pair) { return TLdapCompareRequest{name, pair.String(), pair.String()}; });
        }
        case TLdapAbandonRequest::kTag:
            // The content is the bare number of the request to give up. Anything but one to four
            // bytes is rejected.
            if (!element.AsInteger()) break;
            return TLdapAbandonRequest{*element.AsInteger()};
        case TLdapSearchResultReference::kTag: {
            TLdapSearchResultReference op{ReadStrings(r)};
            // One empty address rejects the whole reference. This also covers a failed read, which
            // yields an empty string.
            if (!element.IsConstructed() || std::erase(op.urls, "") > 0) break;
            return op;
        }
        case TLdapExtendedRequest::kTag:
            return TLdapExtendedRequest{r.String(), OptionalString(r)};
        default:
            // The value of each kind is its tag, so comparing the two finds the kind. A tag that
            // matches none falls through to the failure.
            for (Kind kind : {Kind::Bind, Kind::SearchDone, Kind::Modify, Kind::Add, Kind::Del,
                              Kind::ModifyDN, Kind::Compare, Kind::Extended})
                if (element.Tag() == int(kind)) return ReadResult(r, kind);
    }
    // The empty operation returned here never reaches a caller of Decode(), which checks the
    // reader first.
    r.Fail();
    return {};
}

TLdapControl ReadControl(Reader& reader) {
    TLdapControl control{reader.String()};
    // Both parts are optional and recognised by identifier, so a control with a value but no
    // criticality is read correctly.
    while (!reader.AtEnd()) {
        const Element part = reader.Next();
        if (part.identifier == kBoolean) control.criticality = part.AsInteger().value_or(0) != 0;
        if (part.identifier == kOctetString) control.controlValue = part.content;
    }
    return control;
}

}

std::string TLdapMessage::Encode() const {
    // The variant's current type selects the overload, so a new operation type will not compile
    // until it has a Write().
    const std::string operation = std::visit([](const auto& op) { return Write(op); }, protocolOp);
    // Without controls the last element is left out entirely, not written as an empty list.
    return Wrap(kSequence, Integer(messageId) + operation +
                               IfAny(kContext | kConstructed | kControls, WriteAll(controls)));
}

std::optional<TLdapMessage> TLdapMessage::Decode(std::string_view bytes) {
    // Only the first element counts, and bytes after it are ignored.
    const Element whole = Reader(bytes).Next();
    Reader reader(whole.content);
    TLdapMessage message{reader.Integer()};
    const Element operation = reader.Next();
    // One check covers both reads above, because a failed number also makes the read after it
    // fail.
    if (whole.identifier != kSequence || !reader.Ok() || operation.Class() != kApplication)
        return std::nullopt;
    Reader content(operation.content);
    message.protocolOp = ReadOperation(operation, content);
    // A failure at any depth of the operation has reached `content` by now, except for those that
    // ReadResult() tolerates.
    if (!content.Ok()) return std::nullopt;

    // At the end of the message this read fails and returns identifier 0, whose class is not the
    // context class. The message then counts as having no controls.
    const Element controls = reader.Next();
    if (controls.Class() != kContext || controls.Tag() != kControls) return message;
    // A malformed control empties the list and so ends the loop. The controls before it are kept,
    // and the message remains valid.
    for (Reader list(controls.content); !list.AtEnd();)
        if (TLdapControl control = Inside(list, ReadControl); list.Ok())
            message.controls.push_back(std::move(control));
    return message;
}

}
