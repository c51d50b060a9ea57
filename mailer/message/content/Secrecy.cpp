#include "message/content/Secrecy.h"

#include <algorithm>

#include "core/Ascii.h"

namespace mailer {

namespace {

using Method = Secrecy::Method;

constexpr struct Marker {
    std::string_view text;
    Method method;
} kMarkers[] = {{kDecryptedMarker, Method::Unknown},
                {"(Decrypted)", Method::OpenPgp},
                {"(PGP Decrypted)", Method::OpenPgp},
                {"(S/MIME Decrypted)", Method::Smime}};

const Marker* FindMarker(std::string_view subject) {
    const auto found =
        std::ranges::find_if(kMarkers, [&](const Marker& each) { return subject.ends_with(each.text); });
    return found == std::end(kMarkers) ? nullptr : found;
}

bool Has(const TAttach& part, const Ref<TMailSecurityObject>& object) {
    return std::ranges::count(part.security, object) > 0;
}

class UncheckedCopy final : public TMailSecurityObject, public IntegrityReport {
public:
    std::string GetTitle() const override { return {}; }
    Integrity GetIntegrity() const override { return Integrity::Missing; }
};

}

Secrecy SecrecyOf(const TMsgContent& content) {
    for (const Ref<TMailSecurityObject>& object : SecurityObjectsOf(content))
        if (object->IsEncrypted()) return {true, object->IsSMime() ? Method::Smime : Method::OpenPgp};
    if (const std::string_view field = content.Headers().Raw(kDecryptedField); !field.empty())
        return {true, field.starts_with(kSmimeName) ? Method::Smime : Method::OpenPgp};
    if (content.record.extendedFlags & ExtendedFlag::PlainSecret) return {true, Method::Unknown};
    const Marker* marker = FindMarker(Trim(content.GetHeaderText("Subject")));
    return marker ? Secrecy{true, marker->method} : Secrecy{};
}

std::string_view WithoutDecryptedMarkers(std::string_view subject) {
    subject = Trim(subject);
    while (const Marker* marker = FindMarker(subject))
        subject = Trim(subject.substr(0, subject.size() - marker->text.size()));
    return subject;
}

std::vector<Ref<TMailSecurityObject>> SecurityObjectsOf(const TMsgContent& content) {
    std::vector<Ref<TMailSecurityObject>> objects;
    const auto add = [&](const std::vector<Ref<TMailSecurityObject>>& list) {
        for (const Ref<TMailSecurityObject>& object : list)
            if (!std::ranges::count(objects, object)) objects.push_back(object);
    };
    for (const Ref<TAttach>& part : content.Parts()) add(part->security);
    add(content.security);
    return objects;
}

Ref<TMailSecurityObject> FindUndecrypted(const TMsgContent& content) {
    for (const Ref<TMailSecurityObject>& object : SecurityObjectsOf(content))
        if (object->IsEncrypted() && !object->IsDecrypted()) return object;
    return {};
}

std::vector<std::string> SendersOf(const TMsgContent& content) {
    std::vector<std::string> senders;
    for (const TRFCAddressItem& item : content.Headers().Addresses(AddressField::From))
        senders.push_back(item.GetAddress());
    return senders;
}

void JudgeSignatures(const TMsgContent& content) {
    const std::vector<Ref<TMailSecurityObject>> objects = SecurityObjectsOf(content);
    if (objects.empty()) return;
    const std::vector<std::string> senders = SendersOf(content);
    for (const Ref<TMailSecurityObject>& object : objects)
        object->Judge(senders, std::ranges::all_of(content.Parts(), [&](const Ref<TAttach>& part) {
                          return Has(*part, object);
                      }));
}

void InsertDecrypted(TMsgContent& content, const Ref<TMailSecurityObject>& object,
                     const TMsgContent& decrypted) {
    std::vector<Ref<TMailSecurityObject>> around{object};
    std::size_t place = content.Parts().size();
    for (std::size_t i = content.Parts().size(); i-- > 0;) {
        if (!Has(*content.Parts()[i], object)) continue;
        around = content.Remove(content.Parts()[i].get())->security;
        place = i;
    }
    const bool isText = place == 0;
    for (const Ref<TAttach>& part : decrypted.Parts()) {
        part->security.insert(part->security.begin(), around.begin(), around.end());
        if (!isText && part->isBodyText) part->description = object->GetTitle();
        content.Insert(place++, part);
    }
    content.security.insert(content.security.end(), decrypted.security.begin(), decrypted.security.end());
    JudgeSignatures(content);
}

Integrity IntegrityOf(const TAttach& part) {
    Integrity worst = Integrity::Checked;
    for (const Ref<TMailSecurityObject>& object : part.security) {
        if (const auto* report = dynamic_cast<const IntegrityReport*>(object.get()))
            worst = std::max(worst, report->GetIntegrity());
        else if (object->IsEncrypted())
            worst = std::max(worst, Integrity::Missing);
        if (worst == Integrity::Missing && object->ProvesIntegrity()) worst = Integrity::Checked;
    }
    return worst;
}

void RestoreIntegrity(const TMsgContent& content) {
    if (!content.Headers().Raw(kDecryptedField).ends_with(kUncheckedSuffix)) return;
    const Ref<TMailSecurityObject> report = MakeRef<UncheckedCopy>();
    for (const Ref<TAttach>& part : content.Parts()) part->security.insert(part->security.begin(), report);
}

}
