#include "viewer/Security.h"

#include <algorithm>
#include <set>
#include <span>

#include "core/Ascii.h"
#include "ui/base/Glyphs.h"

namespace mailer::viewer {
namespace {

constexpr std::size_t kExamined = 4096;

// Text that merely begins with "Note: ..." is no entity, so one of these fields must be present.
bool IsEntity(std::string_view start) {
    HeaderBlock header;
    header.Read(start);
    return std::ranges::any_of(std::initializer_list<const char*>{"Content-Type", "Content-Transfer-Encoding",
                                                                  "MIME-Version", "From"},
                               [&](const char* name) { return header.Fields().Has(name); });
}

bool IsPlainText(std::string_view start) {
    return std::ranges::none_of(start, [](unsigned char c) { return c < ' ' && !IsSpace(c) && c != '\x1B'; });
}

}

std::vector<std::string_view> SecurityGlyphsOf(const std::vector<Ref<TMailSecurityObject>>& objects) {
    using enum SignatureState;
    std::set<SignatureState> states;
    bool isEncrypted = false, hasKey = false;
    for (const Ref<TMailSecurityObject>& object : objects) {
        if (object->IsSigned()) states.insert(object->GetSignatureState());
        isEncrypted |= object->IsEncrypted();
        hasKey |= object->IsKeyCarrier();
    }
    if (hasKey && states.empty() && !isEncrypted) return {"bKeyManager"};
    std::vector<std::string_view> glyphs{"bkgMessage"};
    if (!states.empty())
        glyphs.push_back(states.contains(Invalid)      ? "ovrInvalid"
                         : states.contains(CantVerify) ? "ovrCantVerify"
                         : states.contains(Expired)    ? "ovrExpired"
                         : states == std::set{Valid}   ? "ovrValid"
                                                       : "ovrUnknown");
    if (isEncrypted) glyphs.push_back("ovrEncrypted");
    if (hasKey && states.empty()) glyphs.push_back("ovrKey");
    return glyphs;
}

QIcon SecurityIconOf(const std::vector<Ref<TMailSecurityObject>>& objects) {
    const std::vector<std::string_view> glyphs = SecurityGlyphsOf(objects);
    std::vector<GlyphOverlay> overlays;
    for (const std::string_view name : std::span(glyphs).subspan(1))
        overlays.push_back(
            {Glyph(name), name == "ovrEncrypted" ? Qt::BottomLeftCorner : Qt::BottomRightCorner});
    return GlyphWithOverlays(Glyph(glyphs.front()), std::move(overlays));
}

Result<Ref<TMsgContent>> ContentOfDecrypted(const DecryptedData& data, const Charset* charset,
                                            const TMsgContentLoader& loader) {
    FileInput input(data.bytes, 0, kExamined);
    const Result<std::string> start = ReadAll(input);
    if (!start) return start.error();
    if (IsEntity(*start)) {
        const Result<TRFCMessage> entity = ParseRFCMessage(data.bytes);
        if (!entity) return entity.error();
        return loader.LoadFromMessage(*entity);
    }
    const Ref<TMsgContent> content = MakeRef<TMsgContent>();
    if (IsPlainText(*start))
        content->Add(MakeRef<TAttach>(AttachFields{.body = BodyOfFile(data.bytes),
                                                   .description = data.name,
                                                   .contentType = "text/plain",
                                                   .charset = charset}));
    return content;
}

}
