#pragma once

#include <map>
#include <memory>
#include <typeindex>
#include <typeinfo>

namespace mailer {

// Lets features find each other by type. Main thread only.
//
//     offer_ = services.interfaces.Provide<MessageEditors>(*this);             // in the provider
//     services.interfaces.Get<MailService>().Send(...)                         // in a caller
//     if (auto* checkers = services.interfaces.Find<VirusChecks>()) ...        // if it may be missing
//
// A reference or pointer may be kept only by a feature that is listed after the provider in app/Features.cpp.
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

    // The same for an interface that cannot be missing. If it is, the program ends and names it.
    template <class Interface>
    Interface& Get() const {
        if (Interface* found = Find<Interface>()) return *found;
        EndWithout(typeid(Interface));
    }

private:
    [[noreturn]] static void EndWithout(const std::type_info& interface);

    std::map<std::type_index, std::weak_ptr<void>> offers_;
};

}
