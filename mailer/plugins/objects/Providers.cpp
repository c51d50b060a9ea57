#include "plugins/objects/Providers.h"

#include "plugins/library/Streams.h"

namespace mailer::plugins {

std::optional<std::string> TKVXStringProviderAdaptor::ReadText(Int id, TextForm) {
    const std::string_view text = texts_.Get(std::uint32_t(id));
    return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

Code TKVXStringProviderAdaptor::WriteText(Int id, std::string text, TextForm) {
    if (id < 0) return kvx::kInvalidArgument;
    texts_.Set(std::uint32_t(id), text);
    return kvx::kOk;
}

Code TKVXStringProviderAdaptor::Assign(kvx::IUnknown* source) {
    return Guard([&] {
        const auto* other = HostObjectOf<TKVXStringProviderAdaptor>(source);
        if (other) texts_ = other->texts_;
        return other ? kvx::kOk : kvx::kInvalidArgument;
    });
}

Code TKVXStringProviderAdaptor::LoadFromStream(kvx::IStream* stream) {
    return Guard([&] {
        const std::string bytes = ReadRest(stream).ValueOr({});
        std::string_view rest = bytes;
        return texts_.FromBytes(rest) ? kvx::kOk : kvx::kFail;
    });
}

Code TKVXStringProviderAdaptor::SaveToStream(kvx::IStream* stream) {
    return Guard([&] { return WriteAll(stream, texts_.ToBytes()); });
}

Code TKVXDataProviderAdaptor::WriteValue(Int id, Value value) {
    values_.SetValue(std::uint32_t(id), std::move(value));
    return kvx::kOk;
}

Code TKVXDataProviderAdaptor::Assign(kvx::IUnknown* source) {
    if (isReadOnly) return kvx::kAccessDenied;
    return Guard([&] {
        const auto* other = HostObjectOf<TKVXDataProviderAdaptor>(source);
        if (!other) return kvx::kInvalidArgument;
        values_ = other->values_;
        SetAttachments(other->GetAttachments());
        return kvx::kOk;
    });
}

Code TKVXDataProviderAdaptor::LoadFromStream(kvx::IStream* stream) {
    if (isReadOnly) return kvx::kAccessDenied;
    return Guard([&] {
        const Result<std::string> bytes = ReadRest(stream);
        return bytes && values_.FromBytes(*bytes) ? kvx::kOk : kvx::kFail;
    });
}

Code TKVXDataProviderAdaptor::SaveToStream(kvx::IStream* stream) {
    return Guard([&] { return WriteAll(stream, values_.ToBytes()); });
}

}
