#pragma once

#include <map>
#include <memory>

#include "core/Ascii.h"
#include "html/pictures/ImageDecoder.h"
#include "html/view/PictureRequests.h"

namespace mailer::html {

// The pictures of one document, shared by address. Letter case in addresses is ignored.
class TDtdImageManager {
public:
    explicit TDtdImageManager(bool isSynchronous) : decoder_(isSynchronous), isSynchronous_(isSynchronous) {}

    TImageDecoder& Decoder() { return decoder_; }

    // Asks the handler the first time an address is used. Returns null if there is no usable picture.
    TImageAbstract* GetPicture(std::string_view address, const ImageRequestHandler& handler);
    // The same without asking.
    TImageAbstract* FindPicture(std::string_view address) const;

    // Makes GetPicture ask again for the pictures that the handler did not have.
    void ForgetMissing();
    void ResetSources();
    // Returns true if a picture was refused because of its size.
    bool HasOversizedPicture() const { return hasOversized_; }

private:
    static constexpr std::size_t kMaxSources = 10'000;
    static constexpr std::size_t kMaxTotalBytes = 200'000'000;

    struct Source {
        bool hasArrived = false;
        std::shared_ptr<TImageAbstract> picture;
    };

    TImageDecoder decoder_;
    const bool isSynchronous_;
    std::map<std::string, Source, LessNoCase> sources_;
    std::size_t totalBytes_ = 0;
    bool hasOversized_ = false;
};

}
