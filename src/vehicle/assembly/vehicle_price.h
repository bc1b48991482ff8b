// What a vehicle costs: one rule for spawning, refunds and the editor's price label.
#pragma once

#include <cstdint>
#include <unordered_map>

class c_scene_vehicle;
struct c_vehicle_component_definition;

// Counts the components that players pay for. The others come with another component, or for free.
class c_vehicle_bill
{
public:
    c_vehicle_bill() = default;
    explicit c_vehicle_bill(const c_scene_vehicle& vehicle); // on any thread

    static bool is_for_sale(const c_vehicle_component_definition& definition);
    const auto& get_counts() const { return counts; }
    int64_t get_price() const;
    bool has_locked_component() const; // logic thread only, since research unlocks components

private:
    std::unordered_map<const c_vehicle_component_definition*, uint32_t> counts;
};
