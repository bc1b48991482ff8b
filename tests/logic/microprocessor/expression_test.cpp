#include "logic/microprocessor/expression.h"

#include <gtest/gtest.h>

// Returns the result as a string, or the error message.
static std::string evaluate(const char* text, float x = 0, float y = 0, bool clean = true)
{
    c_expression tokens, postfix;
    float result = 9;
    tokenise_expression(text, tokens, clean);
    if (!expression_to_postfix(tokens, postfix))
        return get_expression_evaluator().last_error.c_str();
    if (!get_expression_evaluator().evaluate(postfix, result, x, y))
    {
        EXPECT_EQ(result, 0);
        return get_expression_evaluator().last_error.c_str();
    }
    return mm_string::from_float(result, "%.6g").c_str();
}

TEST(expression, formulas_with_numbers)
{
    const struct
    {
        const char* text;
        float x, y;
        const char* result;
    } cases[] = {
        {"-x^2+2^-1*clamp(y,0,10)", 3, 20, "14"},
        {"x/(y-y)+1", 5, 2, "1"},
        {"7%-3+round(x,0.25)*2", 1.3f, 0, "3.5"},
        {"abs-3", 0, 0, "3"},
        {"3 4", 0, 0, "34"},
        {"1e3", 0, 0, "unknown symbol 'e'"},
        {"sin x", 0, 0, "unknown symbol 'sinx'"},
        {"max(1,2,3)", 0, 0, "invalid end reached"},
        {"-2^2", 0, 0, "4"},
        {"2^3^2", 0, 0, "512"},
        {"2-3-4", 0, 0, "-5"},
        {"x/0", 1, 0, "0"},
        {"(-8)^(1/3)", 0, 0, "0"},
        {"0^0", 0, 0, "0"},
        {"sqrt(-1)", 0, 0, "0"},
        {"asin(2)", 0, 0, "0"},
        {"sgn(0)", 0, 0, "1"},
        {"round(7.3, 2)", 0, 0, "8"},
        {"round(5, 0)", 0, 0, "0"},
        {"atan2(1,1)", 0, 0, "0.785398"},
        {"len(x, y) + len2(x, y)", 3, 4, "30"},
        {"lerp(x, y, .25)", 4, 8, "5"},
        {"min(x, y) - max(x, y) + ceil(.5) + floor(1.5)", 1, 3, "0"},
        {"COS(pi2) * Pi", 0, 0, "3.14159"},
        {"x2", 3, 0, "invalid end reached"},
        {"", 0, 0, "invalid end reached"},
        {"sin()", 0, 0, "too few args for 'sin'"},
        {"(1+2", 0, 0, "unhandled operation '('"},
        {"1+(", 0, 0, "missing ')'"},
        {")", 0, 0, "unexpected ')'"},
        {"1.2.3", 0, 0, "unknown symbol '1.2.3'"},
        {"1,,2", 0, 0, "unknown symbol ',,'"},
    };
    for (const auto& row : cases)
        EXPECT_EQ(evaluate(row.text, row.x, row.y), row.result) << row.text;

    EXPECT_EQ(evaluate("SIN(X)", 0, 0, false), "unknown symbol 'SIN'");
    std::string many = "1";
    for (int i = 0; i < 31; ++i)
        many += ",1";
    EXPECT_EQ(evaluate(many.c_str()), "invalid end reached");
    EXPECT_EQ(evaluate((many + ",1").c_str()), "stack size exceeded (32)");
}

TEST(expression, formulas_with_signals)
{
    const auto evaluate_bool = [](const char* text, bool x, bool y, bool z)
    {
        c_expression_bool tokens, postfix;
        bool result = true;
        tokenise_expression_bool(text, tokens, true);
        if (!expression_to_postfix_bool(tokens, postfix) ||
            !get_expression_evaluator_bool().evaluate(postfix, result, x, y, z))
            return std::string(get_expression_evaluator_bool().last_error.c_str());
        return std::string(result ? "on" : "off");
    };
    for (int inputs = 0; inputs < 8; ++inputs)
    {
        const bool x = inputs & 1, y = inputs & 2, z = inputs & 4;
        EXPECT_EQ(evaluate_bool("x^y&z", x, y, z), (x != y) && z ? "on" : "off") << inputs;
        EXPECT_EQ(evaluate_bool("!x | y", x, y, z), !x || y ? "on" : "off") << inputs;
        EXPECT_EQ(evaluate_bool("!(x|y&z)&TRUE", x, y, z), !(x || (y && z)) ? "on" : "off") << inputs;
    }
    EXPECT_EQ(evaluate_bool("1", false, false, false), "unknown symbol '1'");
    EXPECT_EQ(evaluate_bool("x+y", false, false, false), "unknown symbol '+'");
    EXPECT_EQ(evaluate_bool("x&", false, false, false), "too few args for '&'");
}

// The editor highlights the text by token, so tokens must preserve it exactly.
TEST(expression, tokens_keep_the_text_as_it_was_typed)
{
    c_expression tokens;
    const mm_string text = "2 - atan22(x) ?";
    tokenise_expression(text, tokens, false);
    mm_string joined;
    std::vector<e_expression_token> kinds;
    for (const c_expression_token& token : tokens)
    {
        joined += token.text;
        kinds.push_back(token.kind);
    }
    EXPECT_EQ(joined, text);
    using enum e_expression_token;
    EXPECT_EQ(kinds, (std::vector{number, blanks, subtract, blanks, atan2, number, open, x, close, blanks, unknown}));
}
