#include "logic/microprocessor/expression.h"

#include "foundation/math/remainder.h"
#include "foundation/math/values.h"

#include <algorithm>
#include <vector>

static constexpr std::string_view expression_alphabet = "0123456789+-*/^%,.abcdefghijklmnopqrstuvwxyz()&|!";

// The role of a token in conversion and evaluation. Each language has a table indexed by token kind.
enum class token_role : uint8_t
{
    operand,
    open,
    close,
    infix,
    prefix,
    function,
    comma,
    blanks,
    unknown
};

struct token_row
{
    std::string_view word; // spelling, for tokens that are words
    token_role role;
    uint8_t arity = 0;
    uint8_t precedence = 1;   // 1 for non-operators, which are never popped by an operator
    bool binds_right = false; // a^b^c is a^(b^c)
};

// clang-format off
static constexpr token_row number_rows[] = {
    {"x", token_role::operand}, {"y", token_role::operand}, {"z", token_role::operand}, {"w", token_role::operand},
    {"a", token_role::operand}, {"b", token_role::operand}, {"c", token_role::operand}, {"d", token_role::operand},
    {"", token_role::operand}, {"pi", token_role::operand}, {"pi2", token_role::operand},
    {"", token_role::open}, {"", token_role::close},
    {"", token_role::infix, 2, 3}, {"", token_role::infix, 2, 3},       // * /
    {"", token_role::infix, 2, 4, true}, {"", token_role::infix, 2, 3}, // ^ %
    {"", token_role::infix, 2, 2}, {"", token_role::infix, 2, 2},       // + -
    {"", token_role::prefix, 1, 5}, {"", token_role::prefix, 1, 5},     // - +
    {"sin", token_role::function, 1}, {"cos", token_role::function, 1}, {"tan", token_role::function, 1},
    {"asin", token_role::function, 1}, {"acos", token_role::function, 1}, {"atan", token_role::function, 1},
    {"atan2", token_role::function, 2}, {"max", token_role::function, 2}, {"min", token_role::function, 2},
    {"ceil", token_role::function, 1}, {"floor", token_role::function, 1}, {"round", token_role::function, 2},
    {"abs", token_role::function, 1}, {"sgn", token_role::function, 1}, {"sqrt", token_role::function, 1},
    {"len", token_role::function, 2}, {"len2", token_role::function, 2},
    {"lerp", token_role::function, 3}, {"clamp", token_role::function, 3},
    {"", token_role::comma}, {"", token_role::blanks}, {"", token_role::unknown}};
static_assert(std::size(number_rows) == static_cast<size_t>(e_expression_token::unknown) + 1);

static constexpr token_row bool_rows[] = {
    {"x", token_role::operand}, {"y", token_role::operand}, {"z", token_role::operand}, {"w", token_role::operand},
    {"a", token_role::operand}, {"b", token_role::operand}, {"c", token_role::operand}, {"d", token_role::operand},
    {"true", token_role::operand}, {"false", token_role::operand}, {"", token_role::operand},
    {"", token_role::open}, {"", token_role::close},
    {"", token_role::infix, 2, 3}, {"", token_role::infix, 2, 2}, {"", token_role::infix, 2, 4}, // & | ^
    {"", token_role::prefix, 1, 5},                                                              // !
    {"", token_role::comma}, {"", token_role::blanks}, {"", token_role::unknown}};
static_assert(std::size(bool_rows) == static_cast<size_t>(e_expression_token_bool::unknown) + 1);
// clang-format on

static const token_row& row_of(e_expression_token kind)
{
    return number_rows[static_cast<uint32_t>(kind)];
}

static const token_row& row_of(e_expression_token_bool kind)
{
    return bool_rows[static_cast<uint32_t>(kind)];
}

// ---- Text to tokens ----

enum class character_class
{
    letter,
    number,
    blank,
    bracket,
    comma,
    operation,
    other
};

static character_class class_of(char c, std::string_view operators)
{
    if (c >= 'a' && c <= 'z')
        return character_class::letter;
    if ((c >= '0' && c <= '9') || c == '.')
        return character_class::number;
    if (c == ' ')
        return character_class::blank;
    if (c == '(' || c == ')')
        return character_class::bracket;
    if (c == ',')
        return character_class::comma;
    return operators.find(c) != operators.npos ? character_class::operation : character_class::other;
}

// Calls token(class, text) for each run of characters of one class. Operators and brackets are always single tokens,
// and `words_with_digit` may end in a digit.
template <class token_function>
static void split_text(const mm_string& text, bool clean, std::string_view operators,
                       std::initializer_list<std::string_view> words_with_digit, token_function token)
{
    const mm_string cleaned = clean ? text.to_lower().keep_chars(expression_alphabet) : text;
    const std::string_view all = cleaned;
    for (size_t start = 0, end; start < all.size(); start = end)
    {
        const character_class type = class_of(all[start], operators);
        const auto belongs = [&](size_t i)
        {
            const character_class next = class_of(all[i], operators);
            if (next == type)
                return type != character_class::operation && type != character_class::bracket;
            return type == character_class::letter && next == character_class::number &&
                   std::find(words_with_digit.begin(), words_with_digit.end(), all.substr(start, i + 1 - start)) !=
                       words_with_digit.end();
        };
        for (end = start + 1; end < all.size() && belongs(end);)
            ++end;
        token(type, all.substr(start, end - start));
    }
}

template <class kind, size_t count> static kind find_word(const token_row (&rows)[count], std::string_view word)
{
    uint32_t i = 0;
    while (i < count - 1 && rows[i].word != word)
        ++i;
    return static_cast<kind>(i); // the last row is `unknown`
}

static e_expression_token classify(character_class type, std::string_view text, const c_expression& before)
{
    using enum e_expression_token;
    switch (type)
    {
    case character_class::letter:
        return find_word<e_expression_token>(number_rows, text);
    case character_class::number:
        return std::count(text.begin(), text.end(), '.') < 2 ? number : unknown;
    case character_class::blank:
        return blanks;
    case character_class::bracket:
        return text == "(" ? open : close;
    case character_class::comma:
        return text == "," ? comma : unknown;
    case character_class::other:
        return unknown;
    case character_class::operation:
        break;
    }
    if (text == "+" || text == "-")
    {
        uint32_t i = before.size();
        while (i > 0 && before[i - 1].kind == blanks)
            --i;
        const bool has_left_side =
            i > 0 && (row_of(before[i - 1].kind).role == token_role::operand || before[i - 1].kind == close);
        return text == "+" ? has_left_side ? add : identity : has_left_side ? subtract : negate;
    }
    return text == "*" ? multiply : text == "/" ? divide : text == "^" ? power : text == "%" ? remainder : unknown;
}

void tokenise_expression(const mm_string& text, c_expression& tokens, bool clean)
{
    tokens.clear();
    split_text(text, clean, "+-*/^%!", {"atan2", "pi2", "len2"},
               [&](character_class type, std::string_view part)
               {
                   const e_expression_token kind = classify(type, part, tokens);
                   c_expression_token& token = tokens.emplace_back(kind, part);
                   if (kind == e_expression_token::number)
                       token.value = static_cast<float>(std::strtod(token.text.c_str(), nullptr));
               });
}

static e_expression_token_bool classify_bool(character_class type, std::string_view text)
{
    using enum e_expression_token_bool;
    switch (type)
    {
    case character_class::letter:
        return find_word<e_expression_token_bool>(bool_rows, text);
    case character_class::blank:
        return blanks;
    case character_class::bracket:
        return text == "(" ? open : close;
    case character_class::comma:
        return text == "," ? comma : unknown;
    case character_class::operation:
        return text == "!" ? negate : text == "&" ? conjunction : text == "|" ? disjunction : exclusive;
    default:
        return unknown;
    }
}

void tokenise_expression_bool(const mm_string& text, c_expression_bool& tokens, bool clean)
{
    tokens.clear();
    split_text(text, clean, "!&^|", {},
               [&](character_class type, std::string_view part)
               { tokens.emplace_back(classify_bool(type, part), part); });
}

// ---- Tokens to postfix ----

template <class token>
static bool to_postfix(const mm_ring_queue<token>& tokens, mm_ring_queue<token>& postfix, mm_string& error)
{
    postfix.clear();
    std::vector<const token*> operators;
    const auto top_role = [&] { return row_of(operators.back()->kind).role; };
    const auto pop = [&]
    {
        postfix.push_back(*operators.back());
        operators.pop_back();
    };
    const auto fail = [&](const mm_string& reason)
    {
        error = reason;
        return false;
    };
    for (const token& next : tokens)
    {
        const token_row& row = row_of(next.kind);
        switch (row.role)
        {
        case token_role::operand:
            postfix.push_back(next);
            break;
        case token_role::infix:
            while (!operators.empty() && row_of(operators.back()->kind).precedence >= row.precedence + row.binds_right)
                pop();
            operators.push_back(&next);
            break;
        case token_role::open:
        case token_role::prefix:
        case token_role::function:
            operators.push_back(&next);
            break;
        case token_role::comma:
        case token_role::close:
            while (!operators.empty() && top_role() != token_role::open)
                pop();
            if (row.role == token_role::comma)
                break;
            if (operators.empty())
                return fail("unexpected ')'");
            operators.pop_back();
            if (!operators.empty() && top_role() == token_role::function)
                pop();
            break;
        case token_role::blanks:
            break;
        case token_role::unknown:
            return fail("unknown symbol '" + next.text + "'");
        }
    }
    // An unmatched bracket deeper in the stack ends up in the output and makes the evaluation fail.
    if (!operators.empty() && top_role() == token_role::open)
        return fail("missing ')'");
    while (!operators.empty())
        pop();
    return true;
}

bool expression_to_postfix(const c_expression& tokens, c_expression& postfix)
{
    return to_postfix(tokens, postfix, get_expression_evaluator().last_error);
}

bool expression_to_postfix_bool(const c_expression_bool& tokens, c_expression_bool& postfix)
{
    return to_postfix(tokens, postfix, get_expression_evaluator_bool().last_error);
}

// ---- Evaluation ----

// operand(token) gives the value of an operand, operate(kind, arguments) the result of an operator.
template <class token, class value, class operand_function, class operate_function>
static bool evaluate_postfix(const mm_ring_queue<token>& postfix, value& result, mm_string& error,
                             operand_function operand, operate_function operate)
{
    result = 0;
    value stack[max_expression_values + 2] = {}; // two spare entries, because every operator reads three arguments
    uint32_t count = 0;
    for (const token& next : postfix)
    {
        const token_row& row = row_of(next.kind);
        if (row.role == token_role::operand)
        {
            if (count == max_expression_values)
            {
                error = "stack size exceeded (" + mm_string::from_int(max_expression_values, "%u") + ")";
                return false;
            }
            stack[count++] = operand(next);
        }
        else if (row.arity == 0)
        {
            error = "unhandled operation '" + next.text + "'";
            return false;
        }
        else if (count < row.arity)
        {
            error = "too few args for '" + next.text + "'";
            return false;
        }
        else
        {
            count -= row.arity;
            stack[count] = operate(next.kind, stack + count);
            ++count;
        }
    }
    if (count != 1)
    {
        error = "invalid end reached";
        return false;
    }
    result = stack[0];
    return true;
}

// Applies an operator in double precision and rounds to float. A function returns 0 outside its domain.
static float operate_on_numbers(e_expression_token kind, const float* arguments)
{
    constexpr float epsilon = std::numeric_limits<float>::epsilon();
    const float a = arguments[0], b = arguments[1], c = arguments[2]; // those beyond the operator's arity are unused
    const double wide = a;
    switch (kind)
    {
        using enum e_expression_token;
    case multiply:
        return a * b;
    case divide:
        return std::fabs(b) < epsilon ? 0 : a / b;
    case remainder:
        return std::fabs(b) < epsilon ? 0 : get_remainder(a, b);
    case power:
        return a < epsilon && b < 1 ? 0 : static_cast<float>(std::pow(wide, static_cast<double>(b)));
    case add:
        return a + b;
    case subtract:
        return a - b;
    case negate:
        return -a;
    case identity:
        return a;
    case sin:
        return static_cast<float>(std::sin(wide));
    case cos:
        return static_cast<float>(std::cos(wide));
    case tan:
        return static_cast<float>(std::tan(wide));
    case asin:
        return std::fabs(a) > 1 ? 0 : static_cast<float>(std::asin(wide));
    case acos:
        return std::fabs(a) > 1 ? 0 : static_cast<float>(std::acos(wide));
    case atan:
        return static_cast<float>(std::atan(wide));
    case atan2:
        return static_cast<float>(std::atan2(wide, static_cast<double>(b)));
    case max:
        return ::max(a, b);
    case min:
        return ::min(a, b);
    case ceil:
        return std::ceil(a);
    case floor:
        return std::floor(a);
    case round:
        return std::fabs(b) < epsilon ? 0 : std::floor(a * (1 / b) + 0.5f) * b;
    case abs:
        return std::fabs(a);
    case sgn:
        return a >= 0 ? 1 : -1;
    case sqrt:
        return a <= 0 ? 0 : std::sqrt(a);
    case len:
        return std::sqrt(a * a + b * b);
    case len2:
        return a * a + b * b;
    case lerp:
        return a + (b - a) * c;
    case clamp:
        return clamped(a, b, c);
    default:
        return 0;
    }
}

bool c_expression_evaluator::evaluate(const c_expression& postfix, float& result, float x, float y, float z, float w,
                                      float a, float b, float c, float d)
{
    const float operands[] = {x, y, z, w, a, b, c, d, 0, pi, 2 * pi};
    return evaluate_postfix(
        postfix, result, last_error,
        [&](const c_expression_token& token) {
            return token.kind == e_expression_token::number ? token.value : operands[static_cast<uint32_t>(token.kind)];
        },
        operate_on_numbers);
}

bool c_expression_evaluator_bool::evaluate(const c_expression_bool& postfix, bool& result, bool x, bool y, bool z,
                                           bool w, bool a, bool b, bool c, bool d)
{
    const bool operands[] = {x, y, z, w, a, b, c, d, true, false, false};
    return evaluate_postfix(
        postfix, result, last_error,
        [&](const c_expression_token_bool& token) { return operands[static_cast<uint32_t>(token.kind)]; },
        [](e_expression_token_bool kind, const bool* arguments)
        {
            using enum e_expression_token_bool;
            return kind == conjunction   ? arguments[0] && arguments[1]
                   : kind == disjunction ? arguments[0] || arguments[1]
                   : kind == exclusive   ? arguments[0] != arguments[1]
                                         : !arguments[0];
        });
}

c_expression_evaluator& get_expression_evaluator()
{
    static thread_local c_expression_evaluator evaluator;
    return evaluator;
}

c_expression_evaluator_bool& get_expression_evaluator_bool()
{
    static thread_local c_expression_evaluator_bool evaluator;
    return evaluator;
}

// ---- Checks ----

static mm_string add_formula_example(const mm_string& error, bool is_bool)
{
    return error + (is_bool ? ". Example: x&y" : ". Example: x*0.3");
}

mm_string find_formula_error(const mm_string& formula, bool is_bool)
{
    if (is_bool)
    {
        c_expression_bool tokens, postfix;
        c_expression_evaluator_bool& evaluator = get_expression_evaluator_bool();
        bool result = false;
        tokenise_expression_bool(formula, tokens, true);
        const bool is_valid =
            expression_to_postfix_bool(tokens, postfix) && evaluator.evaluate(postfix, result, true, true, true);
        return is_valid ? mm_string() : add_formula_example(evaluator.last_error, is_bool);
    }
    c_expression tokens, postfix;
    c_expression_evaluator& evaluator = get_expression_evaluator();
    float result = 0;
    tokenise_expression(formula, tokens, true);
    const bool is_valid = expression_to_postfix(tokens, postfix) && evaluator.evaluate(postfix, result, 1, 1, 1);
    return is_valid ? mm_string() : add_formula_example(evaluator.last_error, is_bool);
}

bool uses_variable(const mm_string& formula, uint32_t variable)
{
    c_expression tokens;
    tokenise_expression(formula, tokens, true);
    return std::ranges::count(tokens, static_cast<e_expression_token>(variable), &c_expression_token::kind) != 0;
}

mm_string get_formula_warning(const mm_string& formula, bool is_bool)
{
    if (formula.empty())
        return "No formula";
    if (find_formula_error(formula, is_bool).empty())
        return {};
    return add_formula_example("Invalid formula", is_bool);
}
