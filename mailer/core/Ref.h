/*
 * Implements a smart pointer whose count lives in the object itself, so a new Ref can be made from
 * a plain pointer without starting a second count. An object begins with no uses, and the first
 * Ref makes that one. The count is atomic but a Ref is not: threads may hold their own Refs to one
 * object, but must not change the same Ref at once.
 */
#pragma once

#include <atomic>
#include <compare>
#include <cstdint>
#include <utility>

namespace mailer {

// The base of reference-counted objects. Create them with MakeRef; the last Ref deletes the object, on
// whichever thread releases it.
class Counted {
public:
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;

    // Relaxed order is enough, as nothing is read or deleted depending on this count.
    void AddUse() const { uses_.fetch_add(1, std::memory_order_relaxed); }
    void DropUse() const {
        // fetch_sub returns the count before the call, so 1 means that this was the last use. The
        // acquire and release order lets the deleting thread see what others wrote before dropping
        // theirs.
        if (uses_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }

protected:
    Counted() = default;
    virtual ~Counted() = default;

private:
    mutable std::atomic<std::int32_t> uses_{0};
};

template <class T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    explicit Ref(T* object) : object_(object) {
        if (object_) object_->AddUse();
    }
    Ref(const Ref& other) : Ref(other.object_) {}
    Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class U>
        requires std::is_convertible_v<U*, T*>
    Ref(const Ref<U>& other) : Ref(other.get()) {}
    ~Ref() {
        if (object_) object_->DropUse();
    }
    // Taking the argument by value makes assignment to itself harmless. The old object is released
    // when `other` goes, after this Ref has its new value.
    Ref& operator=(Ref other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    T* get() const { return object_; }
    T& operator*() const { return *object_; }
    T* operator->() const { return object_; }
    explicit operator bool() const { return object_ != nullptr; }
    friend bool operator==(const Ref& a, const Ref& b) { return a.object_ == b.object_; }
    friend auto operator<=>(const Ref& a, const Ref& b) { return a.object_ <=> b.object_; }

private:
    T* object_ = nullptr;
};

template <class T, class... Args>
Ref<T> MakeRef(Args&&... args) {
    return Ref<T>(new T(std::forward<Args>(args)...));
}

}
