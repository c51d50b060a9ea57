#pragma once

namespace mailer::net {

// A deleter for objects of C libraries: `std::unique_ptr<X509, Freed<X509_free>>`.
template <auto Free>
struct Freed {
    template <class T>
    void operator()(T* object) const {
        Free(object);
    }
};

}
