#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>

#include "core/ByteReader.h"
#include "store/msgbase/IndexFile.h"
#include "store/msgbase/StoredFields.h"

namespace mailer {

// Reads texts in large pieces while they follow each other in the index, which they mostly do, and in small
// ones otherwise. What it has read stays valid, because the index only appends texts.
class TextWindow {
public:
    TextWindow(const IndexFile& index, std::size_t readAhead) : index_(index), readAhead_(readAhead) {}

    // Returns nothing if the texts are damaged. The result is valid until the next call.
    std::optional<StoredFields> Read(const MessageRecord& record) {
        const std::uint32_t used = ByteReader(Bytes(record.fieldsOffset, StoredFields::kHeadSize)).U32();
        if (used > IndexFile::kMaxFields) return std::nullopt;
        const auto fields = UnsealFields(Bytes(record.fieldsOffset, StoredFields::kHeadSize + used));
        return fields && fields->BelongsTo(record) ? fields : std::nullopt;
    }

private:
    static constexpr std::size_t kSmall = 4096;

    std::string_view Bytes(std::uint64_t offset, std::size_t size) {
        if (offset < start_ || offset - start_ > bytes_.size() || bytes_.size() - (offset - start_) < size) {
            const bool goesOn =
                !bytes_.empty() && offset >= start_ && offset - start_ < bytes_.size() + readAhead_;
            const std::size_t wanted = std::max(size, goesOn ? readAhead_ : kSmall);
            bytes_.resize(wanted);
            bytes_.resize(index_.ReadAt(offset, bytes_.data(), wanted).ValueOr(0));
            start_ = offset;
            if (bytes_.size() < size) return {};
        }
        return std::string_view(bytes_).substr(static_cast<std::size_t>(offset - start_), size);
    }

    const IndexFile& index_;
    const std::size_t readAhead_;
    std::string bytes_;
    std::uint64_t start_ = 0;
};

}
