// The expression languages of function components: numeric, as in clamp(x*2, a, b) + sin(y), and boolean, as in
// (x|y)&!z.
//
// A component compiles its text once by tokenizing it and converting it to postfix. Evaluation does not allocate.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

// In both token enumerations, the variables x, y, z, w, a, b, c, d come first.
enum class e_expression_token : uint32_t
{
    x = 0,
    d = 7,
    number = 8,
    pi = 9,
    pi2 = 10,
    open = 11,
    close = 12,
    multiply = 13,
    divide = 14,
    power = 15,
    remainder = 16,
    add = 17,
    subtract = 18,
    negate = 19,
    identity = 20,
    sin = 21,
    cos = 22,
    tan = 23,
    asin = 24,
    acos = 25,
    atan = 26,
    atan2 = 27,
    max = 28,
    min = 29,
    ceil = 30,
    floor = 31,
    round = 32,
    abs = 33,
    sgn = 34,
    sqrt = 35,
    len = 36,
    len2 = 37,
    lerp = 38,
    clamp = 39,
    comma = 40,
    blanks = 41,
    unknown = 42
};

enum class e_expression_token_bool : uint32_t
{
    x = 0,
    d = 7,
    constant_true = 8,
    constant_false = 9,
    computed = 10,
    open = 11,
    close = 12,
    conjunction = 13,
    disjunction = 14,
    exclusive = 15,
    negate = 16,
    comma = 17,
    blanks = 18,
    unknown = 19
};

struct c_expression_token
{
    e_expression_token kind = e_expression_token::unknown;
    mm_string text;
    float value = 0; // only for number tokens
};

struct c_expression_token_bool
{
    e_expression_token_bool kind = e_expression_token_bool::unknown;
    mm_string text;
};

using c_expression = mm_ring_queue<c_expression_token>; // a list of tokens as written, or in postfix order
using c_expression_bool = mm_ring_queue<c_expression_token_bool>;

constexpr uint32_t max_expression_values = 32; // depth of the evaluation stack

class c_expression_evaluator
{
public:
    // On failure, returns false, sets the result to 0 and stores the reason in last_error.
    bool evaluate(const c_expression& postfix, float& result, float x, float y = 0, float z = 0, float w = 0,
                  float a = 0, float b = 0, float c = 0, float d = 0);

    mm_string last_error; // not cleared by a later success
};

class c_expression_evaluator_bool
{
public:
    bool evaluate(const c_expression_bool& postfix, bool& result, bool x, bool y = false, bool z = false,
                  bool w = false, bool a = false, bool b = false, bool c = false, bool d = false);

    mm_string last_error;
};

// Return the calling thread's evaluator.
c_expression_evaluator& get_expression_evaluator();
c_expression_evaluator_bool& get_expression_evaluator_bool();

// With `clean`, the text is first converted to lower case and stripped of spaces and unsupported characters.
void tokenise_expression(const mm_string& text, c_expression& tokens, bool clean);
void tokenise_expression_bool(const mm_string& text, c_expression_bool& tokens, bool clean);

// On failure, return false and store the reason in the evaluator's last_error.
[[nodiscard]] bool expression_to_postfix(const c_expression& tokens, c_expression& postfix);
[[nodiscard]] bool expression_to_postfix_bool(const c_expression_bool& tokens, c_expression_bool& postfix);

// Compiles a formula and evaluates it once. Returns the error and an example, or an empty string.
mm_string find_formula_error(const mm_string& formula, bool is_bool);
// Returns whether a numeric formula reads a variable: 0 is x, 1 is y, and so on.
bool uses_variable(const mm_string& formula, uint32_t variable);
// Returns the vehicle editor's warning of a formula that never runs, or an empty string.
mm_string get_formula_warning(const mm_string& formula, bool is_bool);
