#pragma once

#include <algorithm>
#include <utility>
#include <vector>

namespace mailer::editctl {

// A sequence whose spare capacity stays at the place of the last change, so that a series of insertions and
// removals close to each other costs the same however long the sequence is.
template <class T>
class GapVector {
public:
    int Size() const { return static_cast<int>(items_.size()) - gapSize_; }
    T& operator[](int index) { return items_[index < gap_ ? index : index + gapSize_]; }
    const T& operator[](int index) const { return items_[index < gap_ ? index : index + gapSize_]; }

    // Replaces `removed` items at `index` by `inserted` default-constructed ones.
    void Splice(int index, int removed, int inserted) {
        const int reused = std::min(removed, inserted);
        for (int i = index; i < index + removed; ++i) (void)std::exchange((*this)[i], T());
        if (removed == inserted) return;
        MoveGap(index + reused);
        gapSize_ += removed - reused;
        const int added = inserted - reused;
        if (added > gapSize_) Grow(added);
        for (int i = 0; i < added; ++i) items_[gap_++] = T();
        gapSize_ -= added;
    }

private:
    static constexpr int kSmallestGap = 16;
    static constexpr std::size_t kLong = 10'000, kReserved = 1'000'000;

    void MoveGap(int index) {
        const auto begin = items_.begin();
        if (gapSize_ > 0 && index < gap_)
            std::move_backward(begin + index, begin + gap_, begin + gap_ + gapSize_);
        if (gapSize_ > 0 && index > gap_)
            std::move(begin + gap_ + gapSize_, begin + index + gapSize_, begin + gap_);
        gap_ = index;
    }

    // Makes space for at least `added` items.
    void Grow(int added) {
        if (gap_ == Size()) {
            // A long text is appended in pieces, and moving all of its lines takes long. Reserved memory
            // costs nothing until it is used.
            const auto size = static_cast<std::size_t>(Size() + added + kSmallestGap);
            if (const std::size_t capacity = items_.capacity(); size > capacity)
                items_.reserve(std::max({size, capacity * 2, capacity < kLong ? 0 : capacity + kReserved}));
            items_.resize(size);
            gapSize_ = added + kSmallestGap;
            return;
        }
        const int gapSize = added + (Size() + added) / 8 + kSmallestGap;
        std::vector<T> grown(Size() + gapSize);
        std::move(items_.begin(), items_.begin() + gap_, grown.begin());
        std::move(items_.begin() + gap_ + gapSize_, items_.end(), grown.begin() + gap_ + gapSize);
        items_ = std::move(grown);
        gapSize_ = gapSize;
    }

    std::vector<T> items_;
    int gap_ = 0;
    int gapSize_ = 0;
};

}
