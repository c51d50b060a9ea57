#include "html/view/ImageManager.h"

#include "core/Log.h"

namespace mailer::html {
namespace {

// Stored documents use this name for the mark of a missing picture.
constexpr std::string_view kPlaceholderName = "htm_noimage.bmp";

std::optional<std::string> Request(std::string_view address, const ImageRequestHandler& handler) {
    try {
        return handler(address);
    } catch (const std::exception& exception) {
        LogError("HtmlView", "picture request", &exception);
        return std::nullopt;
    }
}

}

TImageAbstract* TDtdImageManager::GetPicture(std::string_view address, const ImageRequestHandler& handler) {
    if (!handler || address.empty() || address == kPlaceholderName) return nullptr;
    if (sources_.contains(address) || sources_.size() >= kMaxSources) return FindPicture(address);

    const std::optional<std::string> bytes = Request(address, handler);
    Source& source = sources_[std::string(address)];
    source.hasArrived = bytes.has_value();
    if (!bytes) return nullptr;
    if (totalBytes_ + bytes->size() > kMaxTotalBytes) {
        hasOversized_ = true;
        return nullptr;
    }
    auto picture = decoder_.DecodeStream(QByteArray::fromStdString(*bytes));
    if (!picture) {
        if (picture.error().kind == ErrorKind::Invalid) hasOversized_ = true;
        return nullptr;
    }
    totalBytes_ += bytes->size();
    source.picture = std::move(*picture);
    return source.picture.get();
}

TImageAbstract* TDtdImageManager::FindPicture(std::string_view address) const {
    const auto source = sources_.find(address);
    TImageAbstract* picture = source == sources_.end() ? nullptr : source->second.picture.get();
    return picture && !picture->IsBroken() ? picture : nullptr;
}

void TDtdImageManager::ForgetMissing() {
    std::erase_if(sources_, [](const auto& entry) { return !entry.second.hasArrived; });
}

void TDtdImageManager::ResetSources() {
    sources_.clear();
    totalBytes_ = 0;
    hasOversized_ = false;
}

}
