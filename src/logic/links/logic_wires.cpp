#include "logic/links/logic_wires.h"

#include "foundation/math/values.h"

void c_logic_wires::add(c_vehicle_logic_slot& output, c_vehicle_logic_slot& input)
{
    const auto add_if_typed = [&]<class T>(std::vector<wire<T>>& list)
    {
        const c_vehicle_logic_slot_output<T>* const from = output.as_output<T>();
        c_vehicle_logic_slot_input<T>* const to = input.as_input<T>();
        if (from && to)
            list.push_back({from, to});
    };
    std::apply([&](auto&... list) { (add_if_typed(list), ...); }, wires);
}

template <class T> static const T& get_sendable(const T& value)
{
    return value;
}

static float get_sendable(const float& value)
{
    return finite_or_zero(value);
}

void c_logic_wires::copy_values() const
{
    // Slots are spread over the memory, so the processor loads the next ones into its cache meanwhile.
    constexpr size_t distance = 8;
    const auto copy = [](const auto& list)
    {
        for (size_t i = 0; i < list.size(); ++i)
        {
            if (i + distance < list.size())
            {
                __builtin_prefetch(&list[i + distance].from->value);
                __builtin_prefetch(&list[i + distance].to->value, 1);
            }
            list[i].to->value = get_sendable(list[i].from->value);
        }
    };
    std::apply([&](const auto&... list) { (copy(list), ...); }, wires);
}
