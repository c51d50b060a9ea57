#pragma once

#include <atomic>
#include <cstdint>
#include <cstring>
#include <exception>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <typeindex>
#include <utility>

#include "core/Log.h"
#include "core/Unicode.h"
#include "core/base/Result.h"
#include "plugins/sdk/VeloraPlugin.h"

// The base of the objects that are handed to plug-ins, and helpers for writing their methods.
namespace mailer::plugins {

using kvx::Code;
using kvx::Int;
using kvx::Wide;

// Holds one reference to an interface or a host object.
template <class T>
class Held {
public:
    Held() = default;
    Held(std::nullptr_t) {}
    explicit Held(T* object) : object_(object) {
        if (object_) object_->AddRef();
    }
    Held(const Held& other) : Held(other.object_) {}
    template <class U>
        requires std::is_convertible_v<U*, T*>
    Held(const Held<U>& other) : Held(other.get()) {}
    ~Held() {
        if (object_) object_->Release();
    }
    Held& operator=(Held other) {
        std::swap(object_, other.object_);
        return *this;
    }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    explicit operator bool() const { return object_ != nullptr; }
    // Gives the reference to the caller.
    T* Detach() { return std::exchange(object_, nullptr); }
    // Returns the address for an out argument. The object must be empty.
    T** Put() { return &object_; }

private:
    T* object_ = nullptr;
};

// The reference count and identity of a host object. Any thread may release the last reference.
class TKVXObject : public kvx::IKVXObject {
public:
    TKVXObject(const TKVXObject&) = delete;

    std::uint32_t AddRef() override { return ++count_; }
    std::uint32_t Release() override;
    std::intptr_t GetHostMarker() final;
    std::intptr_t GetHostObject() final { return reinterpret_cast<std::intptr_t>(this); }

    // Returns null for null and for an object that the host did not make.
    static TKVXObject* Of(kvx::IUnknown* object);

    // Returns the living object with this key, or else the new one that `make` returns.
    using Key = std::tuple<std::type_index, const void*, std::int64_t>;
    static Held<TKVXObject> FindOrMake(const Key& key, const std::function<TKVXObject*()>& make);

protected:
    TKVXObject() = default;
    virtual ~TKVXObject() = default;

private:
    std::atomic<std::uint32_t> count_ = 0;
    std::optional<Key> key_;
};

// A host object with the interface I and its ancestors.
template <class I>
class Implements : public I, public TKVXObject {
public:
    Code QueryInterface(const kvx::Guid& id, void** object) override {
        if (!object) return kvx::kInvalidArgument;
        *object = nullptr;
        if (Descends<I>(id))
            *object = static_cast<I*>(this);
        else if (Descends<kvx::IKVXObject>(id))
            *object = static_cast<kvx::IKVXObject*>(this);
        else
            return kvx::kNoInterface;
        AddRef();
        return kvx::kOk;
    }
    std::uint32_t AddRef() override { return TKVXObject::AddRef(); }
    std::uint32_t Release() override { return TKVXObject::Release(); }

protected:
    template <class Interface>
    static bool Descends(const kvx::Guid& id) {
        if constexpr (std::is_void_v<Interface>)
            return false;
        else
            return std::memcmp(&id, &Interface::kId, sizeof id) == 0 ||
                   Descends<typename Interface::Parent>(id);
    }
};

template <class T, class... Args>
Held<T> MakeObject(Args&&... args) {
    return Held<T>(new T(std::forward<Args>(args)...));
}

// Returns the one object of type T for a thing, which `owner` and `number` identify, so that plug-ins can
// compare interfaces. The object must keep `owner` alive, and its constructor must not call this function.
template <class T, class... Args>
Held<T> WrapperOf(const void* owner, std::int64_t number, Args&&... args) {
    const auto make = [&]() -> TKVXObject* { return new T(std::forward<Args>(args)...); };
    return Held<T>(static_cast<T*>(TKVXObject::FindOrMake({typeid(T), owner, number}, make).get()));
}

template <class T>
T* HostObjectOf(kvx::IUnknown* object) {
    return dynamic_cast<T*>(TKVXObject::Of(object));
}

// Runs code on either side of the border to a library, which no exception may cross.
template <class Body>
Int Guard(Body body, Int failed = kvx::kFail) noexcept {
    try {
        return body();
    } catch (const std::exception& exception) {
        LogError("Plugins", "Call", &exception);
    } catch (...) {
        LogError("Plugins", "Call");
    }
    return failed;
}

// Fills an out argument with the object that `make` returns. Answers `missing` if there is none.
template <class I, class Make>
Code Give(I** out, Make make, Code missing = kvx::kFail) {
    if (!out) return kvx::kInvalidArgument;
    *out = nullptr;
    return Guard([&] {
        Held<I> made = make();
        *out = made.Detach();
        return *out ? kvx::kOk : missing;
    });
}

// Fills an out argument with the optional value that `read` returns, or else with zero.
template <class T, class Read>
Code GiveValue(T* out, Read read, Code missing = kvx::kFail) {
    if (!out) return kvx::kInvalidArgument;
    *out = {};
    return Guard([&] {
        const std::optional<T> value = read();
        *out = value.value_or(T());
        return value ? kvx::kOk : missing;
    });
}

// Copies the optional UTF-8 text that `read` returns into the caller's buffer.
template <class Char, class Read>
Code GiveText(Char* buffer, Int size, Int* length, Read read) {
    if (length) *length = 0;
    return Guard([&] {
        const std::optional<std::string> value = read();
        if (!value) return kvx::kInvalidArgument;
        std::basic_string<Char> text;
        if constexpr (std::is_same_v<Char, Wide>)
            text = Utf16Of(*value);
        else
            text = *value;
        if (length) *length = Int(text.size());
        if (text.empty()) return kvx::kOk;
        if (!buffer || size < Int(text.size())) return kvx::kBufferTooSmall;
        text.copy(buffer, text.size());
        return kvx::kOk;
    });
}

// Null is the empty text.
inline std::string TextOf(const char* text) { return text ? text : ""; }
inline std::string TextOf(const Wide* text) { return text ? Utf8Of(text) : ""; }

template <class T>
Code CodeOf(const Result<T>& result) {
    return result ? kvx::kOk : kvx::kFail;
}

template <class List>
bool IsIndexOf(Int index, const List& list) {
    return index >= 0 && std::size_t(index) < list.size();
}

}
