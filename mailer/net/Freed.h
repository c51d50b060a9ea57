#pragma once

namespace mailer::net {

// For std::unique_ptr over a library's objects: `std::unique_ptr<X509, Freed<X509_free>>`.
template <auto Free>
struct Freed {
    template <class T>
    void operator()(T* object) const {
        Free(object);
    }
};

}
