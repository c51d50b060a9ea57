#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// Evaluates short arithmetic and logical expressions such as "(2+3)*4" for the editors, template macros and
// card files. Keeps no state, so any thread may call it.
namespace mailer::editctl {

// A parsed part of an expression, as the callbacks receive it. A token is valid only during the callback.
// Its functions may throw; a callback lets that exception pass.
class TExpToken {
public:
    virtual ~TExpToken() = default;
    virtual double Evaluate() const = 0;
    // Returns the text of a literal, variable or function call; empty for an operator.
    virtual std::string GetText() const = 0;
    // Returns true when the token is text rather than a number.
    virtual bool IsText() const = 0;
};

// An empty argument, as in "f(1,,3)", is a null entry.
using ExpTokens = std::vector<std::unique_ptr<TExpToken>>;

struct ExpValue {
    std::string text;
    double number = 0;
};

// Gives names their values. Without a callback a name is 0 and has no text.
struct ExpCallbacks {
    // For "a.b.'c'" the name is the whole dotted text and `parts` holds b and 'c'.
    std::function<ExpValue(std::string_view name, const ExpTokens& parts)> variable;
    std::function<ExpValue(std::string_view name, const ExpTokens& arguments)> function;
};

enum class CalculationError {
    NoExpression,   // the text holds nothing to evaluate
    DivisionByZero, // also a remainder by zero
    OutOfRange,     // the result is too large or is not a real number
    TooComplex,     // the expression is nested too deeply
    CallbackFailed, // a callback threw
    NotArithmetic,  // only from CalculateArithmetic
};

// Returns the value with at most six decimals, or in scientific form when it is smaller than that.
std::variant<std::string, CalculationError> Calculate(std::string_view expression,
                                                      const ExpCallbacks& callbacks = {});

// Like Calculate, for text that a user has selected in a message. Refuses whatever would be ignored or
// counted as 0: names, quoted text, "%", a decimal comma, and numbers without an operator between them.
std::variant<std::string, CalculationError> CalculateArithmetic(std::string_view expression);

// Like Calculate, for callers that put the result into a text: a failure is returned as
// "Error in expression" (nothing to evaluate) or "Calculation error" (which is also logged).
std::string EvaluateExpression(std::string_view expression, const ExpCallbacks& callbacks = {});

}
