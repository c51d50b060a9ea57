#pragma once

#include <map>
#include <memory>
#include <typeindex>

namespace mailer {

// Lets features find each other by type. Main thread only.
//
//     offer_ = services.interfaces.Provide<MessageEditors>(*this);             // in the provider
//     if (auto* editors = services.interfaces.Find<MessageEditors>()) ...      // in a caller
//
// A pointer from Find may be kept only by a feature that is listed after the provider in app/Features.cpp.
class Interfaces {
public:
    // Keeps an implementation registered until it is destroyed.
    using Offer = std::shared_ptr<void>;

    template <class Interface>
    [[nodiscard]] Offer Provide(Interface& implementation) {
        Offer offer(std::make_shared<char>(), &implementation);
        offers_[typeid(Interface)] = offer;
        return offer;
    }

    // Returns null if no feature provides the interface.
    template <class Interface>
    Interface* Find() const {
        const auto found = offers_.find(typeid(Interface));
        return found == offers_.end() ? nullptr : static_cast<Interface*>(found->second.lock().get());
    }

private:
    std::map<std::type_index, std::weak_ptr<void>> offers_;
};

}
