#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <variant>

#include "core/DataContainer.h"
#include "core/StringContainer.h"
#include "plugins/library/Library.h"

// The two interfaces for values by number, which most objects for plug-ins extend.
namespace mailer::plugins {

// Which of the two kinds of methods a plug-in called. Both see UTF-8 here, but some objects keep undecoded
// bytes for the narrow one.
enum class TextForm { Narrow, Wide };

// Implements IKVXStringProvider through ReadText and WriteText.
template <class I>
class StringProvider : public Implements<I> {
public:
    Code GetString(Int id, char* buffer, Int size, Int* length) override {
        return GiveText(buffer, size, length, [&] { return ReadText(id, TextForm::Narrow); });
    }
    Code SetString(Int id, const char* text) override {
        return Guard([&] { return WriteText(id, TextOf(text), TextForm::Narrow); });
    }
    Code GetWideString(Int id, Wide* buffer, Int size, Int* length) override {
        return GiveText(buffer, size, length, [&] { return ReadText(id, TextForm::Wide); });
    }
    Code SetWideString(Int id, const Wide* text) override {
        return Guard([&] { return WriteText(id, TextOf(text), TextForm::Wide); });
    }
    Code Assign(kvx::IUnknown*) override { return kvx::kNotImplemented; }
    Code LoadFromStream(kvx::IStream*) override { return kvx::kNotImplemented; }
    Code SaveToStream(kvx::IStream*) override { return kvx::kNotImplemented; }

    virtual std::optional<std::string> ReadText(Int id, TextForm form) = 0;
    virtual Code WriteText(Int id, std::string text, TextForm form) = 0;
};

using Value = TDataContainer::Value;

// Converts a value between kinds, as a property bag does.
template <class T>
std::optional<T> Converted(const std::optional<Value>& value) {
    if (!value) return std::nullopt;
    TDataContainer bag;
    bag.SetValue(0, *value);
    return bag.Get(Property<T>{});
}

inline std::optional<Value> ValueIn(const TDataContainer& bag, Int id) {
    const Value* value = bag.Find(std::uint32_t(id));
    return value ? std::optional(*value) : std::nullopt;
}

// Implements IKVXDataProvider through ReadValue and WriteValue. It keeps objects and interfaces itself.
template <class I>
class DataProvider : public StringProvider<I> {
public:
    Code GetInteger(Int id, Int* value) override { return Get<Int>(id, value); }
    Code SetInteger(Int id, Int value) override { return Set(id, value); }
    Code GetInt64(Int id, std::int64_t* value) override { return Get<std::int64_t>(id, value); }
    Code SetInt64(Int id, std::int64_t value) override { return Set(id, value); }
    Code GetBoolean(Int id, Int* value) override {
        const Code code = Get<bool>(id, value);
        if (value) *value = -*value;
        return code;
    }
    Code SetBoolean(Int id, Int value) override { return Set(id, value != 0); }
    Code GetDouble(Int id, double* value) override { return Get<double>(id, value); }
    Code SetDouble(Int id, double value) override { return Set(id, value); }

    Code GetObject(Int id, std::intptr_t* value) override {
        const Code code =
            GiveValue(value, [&] { return Attached<std::intptr_t>(id); }, kvx::kInvalidArgument);
        return KeepsObjects() ? code : kvx::kNotImplemented;
    }
    Code SetObject(Int id, std::intptr_t value) override {
        return Guard([&] { return Attach(id, value); });
    }
    Code GetInterface(Int id, kvx::IUnknown** object) override {
        const auto find = [&] {
            const Interface kept = Attached<Interface>(id).value_or(nullptr);
            return kept ? kept->template Get<kvx::IUnknown>() : nullptr;
        };
        return Give(object, find, KeepsObjects() ? kvx::kInvalidArgument : kvx::kNotImplemented);
    }
    Code SetInterface(Int id, kvx::IUnknown* object) override {
        return Guard([&] { return Attach(id, ForeignObject::Keep(object)); });
    }

    std::optional<std::string> ReadText(Int id, TextForm) override {
        return Converted<std::string>(ReadValue(id));
    }
    Code WriteText(Int id, std::string text, TextForm) override { return Set(id, std::move(text)); }

    virtual std::optional<Value> ReadValue(Int id) = 0;
    virtual Code WriteValue(Int id, Value value) = 0;

    bool isReadOnly = false;

protected:
    virtual bool KeepsObjects() const { return true; }

    using Interface = std::shared_ptr<ForeignObject>;
    using Attachments = std::map<Int, std::variant<std::intptr_t, Interface>>;
    Attachments GetAttachments() const {
        const std::lock_guard lock(mutex_);
        return attachments_;
    }
    void SetAttachments(Attachments attachments) {
        const std::lock_guard lock(mutex_);
        attachments_.swap(attachments);
    }

private:
    template <class T, class Out>
    Code Get(Int id, Out* value) {
        return GiveValue(value, [&] { return Converted<T>(ReadValue(id)); }, kvx::kInvalidArgument);
    }
    template <class T>
    Code Set(Int id, T value) {
        return isReadOnly ? kvx::kAccessDenied : Guard([&] { return WriteValue(id, std::move(value)); });
    }
    template <class T>
    std::optional<T> Attached(Int id) const {
        const std::lock_guard lock(mutex_);
        const auto found = attachments_.find(id);
        const T* value = found == attachments_.end() ? nullptr : std::get_if<T>(&found->second);
        return value ? std::optional(*value) : std::nullopt;
    }
    Code Attach(Int id, Attachments::mapped_type value) {
        if (!KeepsObjects()) return kvx::kNotImplemented;
        if (isReadOnly) return kvx::kAccessDenied;
        const std::lock_guard lock(mutex_);
        attachments_[id].swap(value); // The old interface is released after the lock.
        return kvx::kOk;
    }

    mutable std::mutex mutex_; // Guards attachments_.
    Attachments attachments_;
};

// A container of texts. Used by one thread at a time.
class TKVXStringProviderAdaptor final : public StringProvider<kvx::IKVXStringProvider> {
public:
    std::optional<std::string> ReadText(Int id, TextForm) override;
    Code WriteText(Int id, std::string text, TextForm) override;
    Code Assign(kvx::IUnknown* source) override;
    Code LoadFromStream(kvx::IStream* stream) override;
    Code SaveToStream(kvx::IStream* stream) override;

private:
    TStringContainer texts_;
};

// A property bag. Used by one thread at a time.
class TKVXDataProviderAdaptor final : public DataProvider<kvx::IKVXDataProvider> {
public:
    std::optional<Value> ReadValue(Int id) override { return ValueIn(values_, id); }
    Code WriteValue(Int id, Value value) override;
    Code Assign(kvx::IUnknown* source) override;
    Code LoadFromStream(kvx::IStream* stream) override;
    Code SaveToStream(kvx::IStream* stream) override;

private:
    TDataContainer values_;
};

}
