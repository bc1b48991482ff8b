// Compiles arbitrary text as a numeric and as a boolean expression, and evaluates it if it compiles.
#include "logic/microprocessor/expression.h"
#include "require.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const bool clean = size && data[0] & 1;
    const mm_string text = std::string_view(reinterpret_cast<const char*>(data), size);

    c_expression tokens, postfix;
    tokenise_expression(text, tokens, clean);
    mm_string joined;
    for (const c_expression_token& token : tokens)
        joined += token.text;
    require(clean || joined == text);
    float number = 1;
    if (expression_to_postfix(tokens, postfix) && !get_expression_evaluator().evaluate(postfix, number, 1, -2, 1e30f))
        require(number == 0 && !get_expression_evaluator().last_error.empty());

    c_expression_bool signal_tokens, signal_postfix;
    tokenise_expression_bool(text, signal_tokens, clean);
    bool signal = true;
    if (expression_to_postfix_bool(signal_tokens, signal_postfix) &&
        !get_expression_evaluator_bool().evaluate(signal_postfix, signal, true, false))
        require(!signal && !get_expression_evaluator_bool().last_error.empty());
    return 0;
}
