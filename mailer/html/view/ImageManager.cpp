/*
 * Fetches, decodes and caches the pictures of a document by address. GetPicture records the
 * outcome of each request, failures included, so that layout and painting can ask repeatedly
 * without calling the handler again. ForgetMissing reopens only the requests that brought no
 * bytes, while ResetSources starts afresh.
 */
#include "html/view/ImageManager.h"

#include <QImage>
#include <QPainter>

#include "core/Log.h"

namespace mailer::html {
namespace {

// Stored documents use this name for the mark of a missing picture.
constexpr std::string_view kPlaceholderName = "htm_noimage.bmp";

// An exception counts as a missing picture, so ForgetMissing allows another attempt.
std::optional<std::string> Request(std::string_view address, const ImageRequestHandler& handler) {
    try {
        return handler(address);
    } catch (const std::exception& exception) {
        LogError("HtmlView", "picture request", &exception);
        return std::nullopt;
    }
}

// Makes a synchronous decoder read the whole picture.
void DrawOnePixel(TImageAbstract& picture) {
    QImage canvas(1, 1, QImage::Format_RGB32);
    QPainter painter(&canvas);
    picture.Draw(painter, {0, 0, 1, 1});
}

}

TImageAbstract* TDtdImageManager::GetPicture(std::string_view address, const ImageRequestHandler& handler) {
    if (!handler || address.empty() || address == kPlaceholderName) return nullptr;
    // Once the table is full, new addresses find nothing and the handler is not called.
    if (sources_.contains(address) || sources_.size() >= kMaxSources) return FindPicture(address);

    const std::optional<std::string> bytes = Request(address, handler);
    Source& source = sources_[std::string(address)];
    source.hasArrived = bytes.has_value();
    if (!bytes) return nullptr;
    // The entry stays with `hasArrived` set, so a refused picture is not requested again. Only
    // decoded pictures add to the total.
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
    // On paper nothing can move up once a picture turns out to be broken.
    if (isSynchronous_) DrawOnePixel(*source.picture);
    return FindPicture(address);
}

// Tests for damage at each lookup, because a picture may prove broken only after decoding has
// begun.
TImageAbstract* TDtdImageManager::FindPicture(std::string_view address) const {
    const auto source = sources_.find(address);
    TImageAbstract* picture = source == sources_.end() ? nullptr : source->second.picture.get();
    return picture && !picture->IsBroken() ? picture : nullptr;
}

void TDtdImageManager::ForgetMissing() {
    std::erase_if(sources_, [](const auto& entry) { return !entry.second.hasArrived; });
}

// Pointers from GetPicture do not own their pictures, so drop them before calling this.
void TDtdImageManager::ResetSources() {
    sources_.clear();
    totalBytes_ = 0;
    hasOversized_ = false;
}

}
