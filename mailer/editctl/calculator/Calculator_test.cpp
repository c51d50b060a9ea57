/*
 * Checks the calculator through its three entry points. A table of expressions pins down
 * precedence, grouping, signs and number formats with EvaluateExpression, and two lists show what
 * CalculateArithmetic accepts and refuses. Further tests cover the nesting limit of Calculate and
 * the names and tokens that callbacks receive.
 */
#include "editctl/calculator/Calculator.h"

#include <gtest/gtest.h>

namespace mailer::editctl {

TEST(Calculator, EvaluatesExpressions) {
    // Operators group from the left, so "2**3**2" is (2**3)**2 = 64 and not 512. "?" binds tighter
    // than ">", so "3 > 1 ? 2 : 5" is 3 > 2, which gives 1. A sign applies after a power: "-2**2"
    // is -(2**2). The branch that is not chosen may fail, as (1/0) does here, without spoiling the
    // result.
    const std::pair<const char*, const char*> cases[] = {
        {"2+3*4", "14"},
        {"(2+3)*4", "20"},
        {"2**3**2", "64"},
        {"10-3-2", "5"},
        {"7\\2", "1"},
        {"7/2", "3.5"},
        {"1/3", "0.333333"},
        {"100", "100"},
        {"1e3+.5", "1000.5"},
        {"1+1e-999", "1"},
        {"$FF+0x10", "271"},
        {"7%2", "0"},
        {"*5", "5"},
        {"1<<4|1", "17"},
        {"6&3", "2"},
        {"~0", "-1"},
        {"5 > 3", "1"},
        {"5 = 5", "1"},
        {"3 && 0", "0"},
        {"1^^1", "0"},
        {"!0", "1"},
        {"!!7", "1"},
        {"1,2", "2"},
        {"ab + 1", "1"},
        {"a++ + 2", "2"},
        {"(2>1)?10:(1/0)", "10"},
        {"3 > 1 ? 2 : 5", "1"},
        // A sign belongs to its operand.
        {"-5", "-5"},
        {"-2**2", "-4"},
        {"2*-3", "-6"},
        {"2/-4*2", "-1"},
        {"2*-3+1", "-5"},
        {"2**-1", "0.5"},
        {"2- -3", "5"},
        {"2--3", "5"},
        {"1?-1:-2", "-1"},
        {"0?-1:-2", "-2"},
        {"0.000001", "0.000001"},
        {"0.0000001", " 1.00000000000000E-0007"},
        {"", "Error in expression"},
        {"(1+2", "Error in expression"},
        {"1/0", "Calculation error"},
        {"1\\0", "Calculation error"},
        {"1e30&1", "Calculation error"},
        {"(-1)**.5", "Calculation error"},
    };
    for (const auto& [expression, result] : cases)
        EXPECT_EQ(EvaluateExpression(expression), result) << expression;
}

TEST(Calculator, CalculatesOnlyArithmeticInTheTextOfAUser) {
    for (const char* accepted : {"2+3*4", "-(2 + 1)", "2--3", "12 € + 2 €", "(2>1)?14:3", "$E"})
        EXPECT_TRUE(std::holds_alternative<std::string>(CalculateArithmetic(accepted))) << accepted;
    for (const char* refused :
         {"sqrt(16)", "Hello", "--", "'5'", "1,5*2", "1 000+5", "5×3", "50%", "10:30", "5--"})
        EXPECT_TRUE(std::holds_alternative<CalculationError>(CalculateArithmetic(refused))) << refused;
}

TEST(Calculator, RefusesDeepNestingInsteadOfOverflowingTheStack) {
    EXPECT_EQ(std::get<CalculationError>(Calculate(std::string(50'000, '(') + std::string(50'000, ')'))),
              CalculationError::TooComplex);
    // Prefix operators nest without parentheses, so they need the depth limit as well.
    EXPECT_EQ(std::get<CalculationError>(Calculate(std::string(500'000, '!'))), CalculationError::TooComplex);
}

TEST(Calculator, AsksCallbacksForNames) {
    std::string seen;
    // Writes a null token as "-", text as itself and a number as "n". Both names yield 3, so the
    // product below is 9.
    const auto record = [&](std::string_view name, const ExpTokens& tokens) {
        seen += std::string(name) + "[";
        for (const auto& token : tokens)
            seen += !token ? "-;" : token->IsText() ? token->GetText() + ";" : "n;";
        seen += "]";
        return ExpValue{.number = 3};
    };
    // A doubled quote stands for one quote, #33 adds "!", and (1,2) remains a single argument.
    EXPECT_EQ(EvaluateExpression("f('it''s,'#33'',,(1,2))*row.'a'.2", {record, record}), "9");
    EXPECT_EQ(seen, "f[it's,!;-;n;]row.'a'.2[a;n;]");
}

}
