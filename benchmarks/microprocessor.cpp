// Compares a microcontroller of 1,000 two-input arithmetic components against the same arithmetic on arrays.
#include <vector>

#include "../tests/support/update_context.h"
#include "logic/microprocessor/microprocessor_component_group.h"
#include "logic/microprocessor/microprocessor_factory.h"
#include "ratio.h"

int main()
{
    constexpr uint32_t count = 1000;
    c_microprocessor_component_group program;
    std::vector<uint32_t> sources;
    for (uint32_t i = 0; i < count; ++i)
    {
        auto component = create_microprocessor_component(6 + i % 3); // add, subtract, multiply
        component->id = i + 1;
        component->outputs[0]->as<float>()->value = 1;
        for (c_microprocessor_logic_node_input* input : component->inputs)
        {
            sources.push_back((i * 7919 + input->index * 104729) % count);
            input->link_component_id = sources.back() + 1;
        }
        program.components.push_back(std::move(component));
    }
    program.link();

    std::vector<float> values(count, 1), next(count);
    const auto compute_plainly = [&]
    {
        for (uint32_t i = 0; i < count; ++i)
        {
            const float a = values[sources[2 * i]], b = values[sources[2 * i + 1]];
            next[i] = i % 3 == 0 ? a + b : i % 3 == 1 ? a - b : a * b;
        }
        values.swap(next);
        keep(values);
    };
    const auto evaluate = [&]
    {
        evaluate_microprocessor_group(program, unread_update_context());
        keep(program);
    };

    ratio_report report;
    report.compare("microcontroller: a tick of 1,000 arithmetic components", 20, evaluate, compute_plainly);
    report.limit_time("microcontroller: a component and tick", 20, count, evaluate);
    return report.exit_code();
}
