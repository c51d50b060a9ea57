/*
 * Parses an expression into a tree of tokens and evaluates it to a number, which is returned as
 * text. TExpBuilder reads operands and operators from left to right, TreeBuilder hangs them into
 * the tree by priority, and evaluation then walks down from the root. Callbacks run only during
 * evaluation and receive their arguments as unevaluated tokens. Errors inside are thrown as
 * Failure, and ParseAndEvaluate turns them into a CalculationError. The tree refers to the
 * caller's callbacks, so it must not outlive them.
 */
#include "editctl/calculator/Calculator.h"

#include <charconv>
#include <cmath>
#include <cstdint>
#include <optional>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Unicode.h"

namespace mailer::editctl {

namespace {

// Limits the depth of the token tree, and with it the recursion of parsing, evaluating and freeing.
constexpr int kMaxNesting = 64;
// Each operator can add a level to the tree even without parentheses, so their number is limited
// over the whole expression, groups and arguments included.
constexpr int kMaxOperators = 2000;

// Not derived from std::exception, which keeps it apart from exceptions that callbacks throw.
struct Failure {
    CalculationError error;
};

enum class Operation {
    Add,
    Subtract,
    Multiply,
    Divide,
    Remainder,
    Power,
    BitAnd,
    BitOr,
    BitXor,
    BitNot,
    ShiftLeft,
    ShiftRight,
    And,
    Or,
    Xor,
    Not,
    Equal,
    Unequal,
    Less,
    Greater,
    LessOrEqual,
    GreaterOrEqual,
    Condition,
    Alternatives,
    Sequence,
    // Step and Zero stand for symbols that are accepted but evaluate to 0 without looking at their
    // operands.
    Step,
    Zero
};

struct Operator {
    std::string_view symbol;
    Operation operation;
    int priority; // a lower number binds tighter
};

// Longer symbols come first. Stored templates rely on these priorities, unusual as some of them are.
constexpr Operator kOperators[] = {
    {"&&", Operation::And, 50},
    {"||", Operation::Or, 50},
    {"^^", Operation::Xor, 50},
    {"==", Operation::Equal, 40},
    {"<>", Operation::Unequal, 80},
    {"><", Operation::Unequal, 80},
    {"!=", Operation::Unequal, 80},
    {"<=", Operation::LessOrEqual, 40},
    {">=", Operation::GreaterOrEqual, 40},
    {"=>", Operation::GreaterOrEqual, 40},
    {">>", Operation::ShiftRight, 20},
    {"<<", Operation::ShiftLeft, 20},
    {"**", Operation::Power, 17},
    {"++", Operation::Step, 10},
    {"--", Operation::Step, 10},
    {"+=", Operation::Zero, 80},
    {"-=", Operation::Zero, 80},
    {"&=", Operation::Zero, 80},
    {"^=", Operation::Zero, 80},
    {"|=", Operation::Zero, 80},
    {"\\=", Operation::Zero, 80},
    {"+", Operation::Add, 30},
    {"-", Operation::Subtract, 30},
    {"*", Operation::Multiply, 20},
    {"/", Operation::Divide, 20},
    {"\\", Operation::Remainder, 20},
    {"%", Operation::Zero, 20},
    {"&", Operation::BitAnd, 30},
    {"|", Operation::BitOr, 30},
    {"^", Operation::BitXor, 30},
    {"~", Operation::BitNot, 10},
    {"!", Operation::Not, 10},
    {"=", Operation::Equal, 80},
    {">", Operation::Greater, 40},
    {"<", Operation::Less, 40},
    {"?", Operation::Condition, 16},
    {":", Operation::Alternatives, 15},
    {",", Operation::Sequence, 90},
    {";", Operation::Sequence, 100},
};
constexpr int kPrefixPriority = 10;
// A sign after another operator binds tighter than "*" but looser than "**", so 2*-3**2 is -18.
constexpr int kSignPriority = 18;
// The priority of "+" and "-" in the table; a sign after an operator looser than this keeps it.
constexpr int kSumPriority = 30;

using Token = std::unique_ptr<TExpToken>;

// Returns nothing for text that is not wholly a number. A number too large gives infinity instead,
// so it still counts as a number and fails with OutOfRange when evaluated.
std::optional<double> ParseNumber(std::string_view text) {
    const char* end = text.data() + text.size();
    if (const std::size_t prefix = text.starts_with('$') ? 1 : StartsWithNoCase(text, "0x") ? 2 : 0) {
        std::uint64_t bits = 0;
        const auto [stop, error] = std::from_chars(text.data() + prefix, end, bits, 16);
        if (error == std::errc::result_out_of_range) return HUGE_VAL;
        return error == std::errc() && stop == end ? std::optional(static_cast<double>(bits)) : std::nullopt;
    }
    double number = 0;
    const auto [stop, error] = std::from_chars(text.data(), end, number);
    // The library reports overflow and underflow alike, so a minus after the first character, as
    // in 1e-999, marks the tiny ones, which become 0. The search starts at 1 to pass over the
    // number's own sign.
    if (error == std::errc::result_out_of_range) return text.find('-', 1) == text.npos ? HUGE_VAL : 0;
    // The finite check turns away "inf" and "nan", which from_chars accepts.
    return error == std::errc() && stop == end && std::isfinite(number) ? std::optional(number)
                                                                        : std::nullopt;
}

double Finite(double value) {
    if (!std::isfinite(value)) throw Failure{CalculationError::OutOfRange};
    return value;
}

std::int64_t Truncate(double value) {
    // Casting a double outside the 64-bit range is undefined, so it is checked first. The negated
    // form also catches NaN, for which both comparisons are false.
    if (!(value >= -0x1p63 && value < 0x1p63)) throw Failure{CalculationError::OutOfRange};
    return static_cast<std::int64_t>(value);
}

// A literal. Without a number it is text and counts as 0 in calculations.
class TExpValue final : public TExpToken {
public:
    TExpValue(std::string text, std::optional<double> number) : text_(std::move(text)), number_(number) {}
    double Evaluate() const override { return Finite(number_.value_or(0)); }
    std::string GetText() const override { return text_; }
    bool IsText() const override { return !number_; }

private:
    std::string text_;
    std::optional<double> number_;
};

// A variable or a function call.
class TExpName final : public TExpToken {
public:
    using Callback = decltype(ExpCallbacks::variable);

    // Keeps a reference to the callback in the caller's ExpCallbacks, not to the builder, which is
    // gone before evaluation starts.
    TExpName(std::string name, ExpTokens tokens, const Callback& callback, bool isVariable)
        : name_(std::move(name)), tokens_(std::move(tokens)), callback_(callback), isVariable_(isVariable) {}
    double Evaluate() const override { return Finite(Ask().number); }
    std::string GetText() const override { return Ask().text; }
    bool IsText() const override {
        // A function never counts as text, and this is decided without calling it. For a variable
        // the callback is asked, and asked again on each later evaluation.
        if (!isVariable_) return false;
        const std::string text = GetText();
        return !text.empty() && !ParseNumber(Trim(text));
    }
    bool IsVariable() const { return isVariable_; }

private:
    // Without a callback the name has the default value.
    ExpValue Ask() const { return callback_ ? callback_(name_, tokens_) : ExpValue{}; }

    std::string name_;
    ExpTokens tokens_;
    const Callback& callback_;
    bool isVariable_;
};

// A group in parentheses.
class TExpExpression final : public TExpToken {
public:
    explicit TExpExpression(Token inner) : inner_(std::move(inner)) {}
    // The inside is null for "()", which counts as 0.
    double Evaluate() const override { return inner_ ? inner_->Evaluate() : 0; }
    std::string GetText() const override { return inner_ ? inner_->GetText() : std::string(); }
    bool IsText() const override { return inner_ && inner_->IsText(); }

private:
    Token inner_;
};

struct TExpSign final : TExpToken {
    Operation operation = Operation::Zero;
    int priority = 0;
    Token left, right;

    std::string GetText() const override { return {}; }
    bool IsText() const override { return (left && left->IsText()) || (right && right->IsText()); }

    double Evaluate() const override {
        switch (operation) {
            case Operation::And:
                // The right side is evaluated only when the left one leaves the result open, so
                // its callbacks may not run.
                return Left() != 0 && Right() != 0;
            case Operation::Or:
                return Left() != 0 || Right() != 0;
            case Operation::Not:
                return Right() == 0;
            case Operation::BitNot:
                return static_cast<double>(~Truncate(Right()));
            case Operation::Sequence:
                // Only the last part is evaluated: "1,2" is 2, and the callbacks in the first part
                // do not run. With nothing after the separator the left part counts.
                return right ? Right() : Left();
            case Operation::Condition: {
                // The ":" binds tighter than "?" and so sits in its right operand; only the chosen
                // branch is evaluated. Most other operators bind looser than both, so compound
                // parts need parentheses: 1?2+3:4 is read as (1?2)+(3:4), which is 2.
                const auto* choice = dynamic_cast<const TExpSign*>(right.get());
                if (choice && choice->operation == Operation::Alternatives)
                    return Left() != 0 ? choice->Left() : choice->Right();
                return Left() != 0 ? Right() : 0;
            }
            case Operation::Alternatives:
            case Operation::Step:
            case Operation::Zero:
                return 0;
            case Operation::Multiply:
            case Operation::Divide:
            case Operation::Power:
                // A missing factor, divisor or exponent is 1, so "5/" is 5 and not a division by
                // zero.
                return Combine(1, 1);
            case Operation::Remainder:
            case Operation::ShiftLeft:
            case Operation::ShiftRight:
                // A missing divisor or shift count is 1: "8<<" is 16.
                return Combine(0, 1);
            default:
                return Combine(0, 0);
        }
    }

private:
    double Left(double missing = 0) const { return left ? left->Evaluate() : missing; }
    double Right(double missing = 0) const { return right ? right->Evaluate() : missing; }

    double Combine(double missingLeft, double missingRight) const {
        const double a = Left(missingLeft);
        const double b = Right(missingRight);
        switch (operation) {
            case Operation::Add:
                return Finite(a + b);
            case Operation::Subtract:
                return Finite(a - b);
            case Operation::Multiply:
                return Finite(a * b);
            case Operation::Power:
                // A root of a negative number gives NaN, which Finite reports as OutOfRange.
                return Finite(std::pow(a, b));
            case Operation::Divide:
                if (b == 0) throw Failure{CalculationError::DivisionByZero};
                return Finite(a / b);
            case Operation::Remainder:
                // The divisor is tested after truncation, because 5\0.5 would divide by 0.
                if (Truncate(b) == 0) throw Failure{CalculationError::DivisionByZero};
                // The remainder by -1 is 0 for every whole number, and computing it for the
                // smallest 64-bit value would overflow.
                return Truncate(b) == -1 ? 0 : static_cast<double>(Truncate(a) % Truncate(b));
            case Operation::BitAnd:
                return static_cast<double>(Truncate(a) & Truncate(b));
            case Operation::BitOr:
                return static_cast<double>(Truncate(a) | Truncate(b));
            case Operation::BitXor:
                return static_cast<double>(Truncate(a) ^ Truncate(b));
            case Operation::ShiftLeft:
            case Operation::ShiftRight: {
                // Shifting unsigned bits keeps negative values well defined and fills with zeros
                // from the left on ">>".
                const auto bits = static_cast<std::uint64_t>(Truncate(a));
                const auto count = static_cast<std::uint64_t>(Truncate(b));
                // Shifting by 64 or more is undefined. A negative count becomes huge when unsigned
                // and also ends here.
                if (count >= 64) return 0;
                return static_cast<double>(static_cast<std::int64_t>(
                    operation == Operation::ShiftLeft ? bits << count : bits >> count));
            }
            case Operation::Xor:
                return (a != 0) != (b != 0);
            case Operation::Equal:
                return a == b;
            case Operation::Unequal:
                return a != b;
            case Operation::Less:
                return a < b;
            case Operation::Greater:
                return a > b;
            case Operation::LessOrEqual:
                return a <= b;
            case Operation::GreaterOrEqual:
                return a >= b;
            default:
                return 0;
        }
    }
};

// Grows a token tree from operands and operators in the order in which they are written.
class TreeBuilder {
public:
    // Replaces an operand that no operator has followed.
    void AddOperand(Token operand) { Slot() = std::move(operand); }
    bool AwaitsOperator() { return Slot() != nullptr; }

    void AddOperator(const Operator& added) {
        auto sign = std::make_unique<TExpSign>();
        sign->operation = added.operation;
        sign->priority = added.priority;
        const bool isSign = added.operation == Operation::Add || added.operation == Operation::Subtract;
        const bool isPrefix =
            isSign || added.operation == Operation::Not || added.operation == Operation::BitNot;
        // A prefix operator right after another operator becomes its right operand, so nothing is
        // closed. At the start of the text or after an operand it goes the normal way; a leading
        // minus keeps priority 30, and -3**2 is -9.
        if (isPrefix && !open_.empty() && !Slot()) {
            const int outer = open_.back()->priority;
            // After an operator that binds tighter than a sign, such as "**", the sign takes the
            // prefix priority, so 2**-3*4 is (2**-3)*4.
            if (isSign && outer <= kSumPriority)
                sign->priority = outer < kSignPriority ? kPrefixPriority : kSignPriority;
        } else {
            while (!open_.empty() && added.priority >= open_.back()->priority) open_.pop_back();
        }
        // What stood in the slot becomes the left operand of the new operator. In 1+2*3 the "*"
        // leaves "+" open and takes the 2 from its right side. In 10-4-3 the equal priority closes
        // the first "-", so the whole 10-4 moves to the left and the result is 3.
        Token& slot = Slot();
        sign->left = std::move(slot);
        open_.push_back(sign.get());
        slot = std::move(sign);
    }

    bool EndsWithVariable() {
        const auto* name = dynamic_cast<const TExpName*>(Slot().get());
        return name && name->IsVariable();
    }

    Token Take() { return std::move(root_); }

private:
    // The place for the next operand: the right side of the innermost open operator, or the root
    // when none is open.
    Token& Slot() { return open_.empty() ? root_ : open_.back()->right; }

    Token root_;
    // Does not own them. Priority numbers never rise from the first to the last, so closing
    // operators from the back is enough.
    std::vector<TExpSign*> open_; // the operators along the right edge of the tree
};

bool IsQuote(char c) { return c == '"' || c == '\''; }
bool StartsName(char c) { return IsAsciiLetter(c) || c == '_'; }
bool StartsLiteral(char c) { return IsQuote(c) || c == '#'; }
bool StartsNumber(char c) { return IsDigit(c) || c == '$' || c == '.'; }
bool StartsOperand(char c) { return StartsName(c) || StartsLiteral(c) || StartsNumber(c) || c == '('; }
char At(std::string_view text, std::size_t index) { return index < text.size() ? text[index] : '\0'; }

// A count past the end, npos included, takes all that is left, which callers use when a search
// finds nothing.
std::string_view Take(std::string_view& text, std::size_t count) {
    const std::string_view front = text.substr(0, count);
    text.remove_prefix(front.size());
    return front;
}

// Returns the position of the first `wanted` outside quotes and parentheses.
std::size_t FindAtTopLevel(std::string_view text, char wanted) {
    char quote = 0;
    int depth = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        // Inside quotes only the same quote character matters. A doubled one closes and reopens at
        // once, so it needs no case of its own.
        if (quote)
            quote = c == quote ? '\0' : quote;
        else if (c == wanted && depth == 0)
            return i;
        else if (IsQuote(c))
            quote = c;
        else
            depth += c == '(' ? 1 : c == ')' ? -1 : 0;
    }
    return std::string_view::npos;
}

// Takes "(...)" off the text and returns the inside. An unbalanced group uses up the whole text.
std::optional<std::string_view> TakeGroup(std::string_view& text) {
    text.remove_prefix(1);
    const std::size_t end = FindAtTopLevel(text, ')');
    const std::string_view inside = Take(text, end);
    Take(text, 1);
    return end == std::string_view::npos ? std::nullopt : std::optional(inside);
}

// Reads quoted parts and character codes written next to each other: 'a'#13"b".
Token TakeLiteral(std::string_view& text) {
    std::string value;
    while (StartsLiteral(At(text, 0))) {
        const char opener = Take(text, 1)[0];
        if (opener == '#') {
            std::uint32_t code = 0;
            while (IsDigit(At(text, 0))) code = std::min(code * 10 + (Take(text, 1)[0] - '0'), 0x110000u);
            // Code 0, also the result of "#" without digits, becomes a space.
            AppendUtf8(value, code == 0 ? U' ' : code);
            // Plain characters after a code belong to the text up to the next quote or "#", so
            // #65+1 is the text A+1.
            value += Take(text, text.find_first_of("\"'#"));
            continue;
        }
        for (;;) {
            value += Take(text, text.find(opener));
            Take(text, 1);
            // A doubled quote stands for one quote character: 'it''s' gives it's. If the closing
            // quote is missing, the rest of the text is taken and the loop ends here.
            if (At(text, 0) != opener) break;
            value += Take(text, 1);
        }
    }
    return std::make_unique<TExpValue>(std::move(value), std::nullopt);
}

Token TakeNumber(std::string_view& text) {
    std::size_t end = text.starts_with('$') ? 1 : StartsWithNoCase(text, "0x") ? 2 : 0;
    const auto skipDigits = [&] {
        while (IsDigit(At(text, end))) ++end;
    };
    if (end > 0) {
        end = text.find_first_not_of("0123456789abcdefABCDEF", end);
    } else {
        skipDigits();
        if (At(text, end) == '.') ++end;
        skipDigits();
        // Finds where the exponent's digits would start, past an optional sign. Without a digit
        // there, the "e" is left for a name: "3em" is read as 3 and then em.
        const std::size_t digit = end + (At(text, end + 1) == '+' || At(text, end + 1) == '-' ? 2 : 1);
        if (ToLowerAscii(At(text, end)) == 'e' && IsDigit(At(text, digit))) {
            end = digit;
            skipDigits();
        }
    }
    const std::string_view number = Take(text, end);
    return std::make_unique<TExpValue>(std::string(number), ParseNumber(number));
}

// Serves one expression: the condition flag and the operator count carry over into nested groups
// and arguments and are not reset.
class TExpBuilder {
public:
    TExpBuilder(const ExpCallbacks& callbacks, bool onlyArithmetic)
        : callbacks_(callbacks), onlyArithmetic_(onlyArithmetic) {}

    Token Parse(std::string_view text) {
        // Groups and arguments come back here through TakeOperand and TakeName, so this bounds the
        // recursion.
        if (++nesting_ > kMaxNesting) throw Failure{CalculationError::TooComplex};
        TreeBuilder tree;
        while (!text.empty()) {
            if (!StartsOperand(text[0])) {
                TakeOperator(text, tree);
                continue;
            }
            // Pure arithmetic has no texts or names, nor two operands in a row such as "2 3".
            if (StartsLiteral(text[0]) || StartsName(text[0]) || tree.AwaitsOperator())
                RequireAnyExpression();
            if (Token operand = TakeOperand(text, true)) tree.AddOperand(std::move(operand));
        }
        --nesting_;
        return tree.Take();
    }

private:
    void RequireAnyExpression() const {
        if (onlyArithmetic_) throw Failure{CalculationError::NotArithmetic};
    }

    void TakeOperator(std::string_view& text, TreeBuilder& tree) {
        // The first match wins, which is why the table's order matters.
        for (const Operator& candidate : kOperators) {
            if (!text.starts_with(candidate.symbol)) continue;
            const bool isStep = candidate.operation == Operation::Step;
            // In "2--3" the second character is the sign of the operand.
            if (isStep && StartsOperand(At(text, 2))) continue;
            text.remove_prefix(candidate.symbol.size());
            // Set before the check below, so a ":" is arithmetic only after some "?"; 10:30 is
            // refused.
            hasCondition_ |= candidate.operation == Operation::Condition;
            if (isStep || candidate.operation == Operation::Zero ||
                candidate.operation == Operation::Sequence ||
                (candidate.operation == Operation::Alternatives && !hasCondition_))
                RequireAnyExpression();
            if (++operators_ > kMaxOperators) throw Failure{CalculationError::TooComplex};
            // A step after a variable is dropped, so x++ is simply x. After anything else it
            // becomes an operator and gives 0.
            if (!isStep || !tree.EndsWithVariable()) tree.AddOperator(candidate);
            return;
        }
        // Characters that start neither an operand nor an operator, such as spaces, are skipped.
        text.remove_prefix(1);
    }

    Token TakeOperand(std::string_view& text, bool allowDots) {
        if (StartsLiteral(text[0])) return TakeLiteral(text);
        if (StartsName(text[0])) return TakeName(text, allowDots);
        if (text[0] != '(') return TakeNumber(text);
        const auto inside = TakeGroup(text);
        return inside ? std::make_unique<TExpExpression>(Parse(*inside)) : nullptr;
    }

    Token TakeName(std::string_view& text, bool allowDots) {
        const std::string_view whole = text;
        while (StartsName(At(text, 0)) || IsDigit(At(text, 0))) text.remove_prefix(1);
        // Covers everything read so far, so the name of a variable includes its dotted parts,
        // while a function's name must be copied before its arguments are taken.
        const auto taken = [&] { return std::string(whole.substr(0, whole.size() - text.size())); };
        ExpTokens tokens;
        if (text.starts_with('(')) {
            std::string name = taken();
            auto inside = TakeGroup(text);
            if (!inside) return nullptr;
            // Blank parentheses give no arguments. Otherwise each comma adds one, even an empty
            // one: f(1,) passes two tokens, the second null.
            for (bool more = !Trim(*inside).empty(); more; more = !Take(*inside, 1).empty())
                tokens.push_back(Parse(Take(*inside, FindAtTopLevel(*inside, ','))));
            return std::make_unique<TExpName>(std::move(name), std::move(tokens), callbacks_.function, false);
        }
        while (allowDots && text.starts_with('.') && StartsOperand(At(text, 1)) && text[1] != '.') {
            text.remove_prefix(1);
            if (IsDigit(text[0])) { // in "a.1.2" the dot separates parts and is no decimal point
                std::string_view digits = Take(text, text.find_first_not_of("0123456789"));
                tokens.push_back(TakeNumber(digits));
            } else {
                // Dots are not allowed inside a part, so a.b.c becomes one name with the tokens b
                // and c, not b holding c.
                tokens.push_back(TakeOperand(text, false));
            }
        }
        return std::make_unique<TExpName>(taken(), std::move(tokens), callbacks_.variable, true);
    }

    const ExpCallbacks& callbacks_;
    const bool onlyArithmetic_;
    bool hasCondition_ = false;
    int nesting_ = 0;
    int operators_ = 0;
};

std::string FormatResult(double value) {
    // Also catches negative zero, which would otherwise keep its sign.
    if (value == 0) return "0";
    // Large enough for the longest fixed form: a sign, 309 digits, the point and 6 decimals.
    char buffer[400];
    // Six decimals would lose such small values, so they get an exponent.
    if (std::abs(value) <= 9e-7) {
        const auto end =
            std::to_chars(buffer, std::end(buffer), std::abs(value), std::chars_format::scientific, 14);
        const std::string_view text(buffer, end.ptr);
        const std::size_t e = text.find('e');
        const std::string exponent(text.substr(e + 2));
        // A positive value starts with a space, and the exponent is padded to four digits: 2.5e-7
        // gives " 2.50000000000000E-0007".
        return std::string(value < 0 ? "-" : " ").append(text.substr(0, e)) + "E-" +
               std::string(4 - exponent.size(), '0') + exponent;
    }
    std::string text(buffer, std::to_chars(buffer, std::end(buffer), value, std::chars_format::fixed, 6).ptr);
    // The fixed form has a point, so the zeros of a whole number stay: 100.000000 becomes "100."
    // and then "100".
    text.erase(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
    return text;
}

std::variant<std::string, CalculationError> ParseAndEvaluate(std::string_view expression,
                                                             const ExpCallbacks& callbacks,
                                                             bool onlyArithmetic) {
    try {
        const Token root = TExpBuilder(callbacks, onlyArithmetic).Parse(expression);
        // The tree is empty when the text holds no operand or operator, for example only spaces.
        if (!root) return CalculationError::NoExpression;
        return FormatResult(root->Evaluate());
    } catch (const Failure& failure) {
        return failure.error;
    } catch (const std::exception&) {
        // Anything else derived from std::exception is put down to a callback.
        return CalculationError::CallbackFailed;
    }
}

}

std::variant<std::string, CalculationError> Calculate(std::string_view expression,
                                                      const ExpCallbacks& callbacks) {
    return ParseAndEvaluate(expression, callbacks, false);
}

std::variant<std::string, CalculationError> CalculateArithmetic(std::string_view expression) {
    // Plain words and lone signs are refused here before parsing; a "+" alone would otherwise
    // evaluate to 0.
    if (expression.find_first_of("0123456789$") == expression.npos) return CalculationError::NoExpression;
    return ParseAndEvaluate(expression, {}, true);
}

std::string EvaluateExpression(std::string_view expression, const ExpCallbacks& callbacks) {
    auto result = Calculate(expression, callbacks);
    if (auto* text = std::get_if<std::string>(&result)) return std::move(*text);
    // Errors become result texts, so the caller cannot tell them from a value by type. Only
    // failures other than an empty expression are logged.
    if (std::get<CalculationError>(result) == CalculationError::NoExpression) return "Error in expression";
    LogError("ExprCalc", "1");
    return "Calculation error";
}

}
