#pragma once

#include <memory>
#include <type_traits>
#include <utility>

namespace mailer::platform {

// A request that one thread hands to another: called at most once, owns what it carries, and need not be
// copyable.
class Task {
public:
    Task() = default;
    template <class F>
        requires(!std::is_same_v<std::remove_cvref_t<F>, Task> &&
                 std::is_invocable_v<std::remove_cvref_t<F>&>)
    Task(F&& function) : body_(std::make_unique<Holder<std::remove_cvref_t<F>>>(std::forward<F>(function))) {}

    explicit operator bool() const { return body_ != nullptr; }
    void operator()() { std::exchange(body_, nullptr)->Run(); }

private:
    struct Body {
        virtual ~Body() = default;
        virtual void Run() = 0;
    };
    template <class F>
    struct Holder final : Body {
        template <class G>
        explicit Holder(G&& function) : function(std::forward<G>(function)) {}
        void Run() override { function(); }
        F function;
    };

    std::unique_ptr<Body> body_;
};

}
