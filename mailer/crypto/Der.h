#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>

// Converts OpenSSL objects from and to DER with their d2i and i2d functions. A failure returns null or
// nothing.
namespace mailer::crypto {

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

template <class T>
Owned<T> Decode(std::string_view der, T* (*read)(T**, const unsigned char**, long), void (*free)(T*)) {
    const auto* data = reinterpret_cast<const unsigned char*>(der.data());
    return {read(nullptr, &data, static_cast<long>(der.size())), free};
}

template <class T>
std::string Encode(const T* object, int (*write)(const T*, unsigned char**)) {
    std::string der(object ? std::max(write(object, nullptr), 0) : 0, '\0');
    auto* data = reinterpret_cast<unsigned char*>(der.data());
    if (!der.empty()) write(object, &data);
    return der;
}

}
