// The logic links of a vehicle, as the tick uses them: pairs of slots, without the way through components and links.
#pragma once

#include "logic/links/vehicle_logic_slot.h"

#include <tuple>
#include <vector>

class c_logic_wires
{
public:
    // Does nothing if one of the slots is no output or no input, or if their types differ.
    void add(c_vehicle_logic_slot& output, c_vehicle_logic_slot& input);
    void clear() { *this = {}; }
    // Copies the outputs' values to the inputs, in the order in which the wires were added: of several outputs at one
    // input, the last one wins. Sends a non-finite number as 0.
    void copy_values() const;

private:
    template <mm_logic_value T> struct wire
    {
        const c_vehicle_logic_slot_output<T>* from;
        c_vehicle_logic_slot_input<T>* to;
    };
    template <mm_logic_value... T> using lists = std::tuple<std::vector<wire<T>>...>;

    lists<bool, float, c_vehicle_logic_data_composite, c_vehicle_logic_data_video, c_vehicle_logic_data_audio> wires;
};
