// What one part does in a small design, as a player would measure it.
//
// docs/component_effects.md lists the measured values, and the test compares them with it.
#pragma once

#include "vehicle/framework/definition/definition_library.h"
#include "vehicle/propulsion/propulsion_rig.h"

#include <span>

struct component_effect
{
    const char* part;   // the definition
    const char* effect; // with the measured quantity
    const char* unit;   // "" for a count or a share
    double least, most; // that fit the part's name and description, and physics
    double (*measure)(propulsion_rig& rig, const std::string& part);
};

inline void PrintTo(const component_effect& row, std::ostream* out)
{
    *out << row.part << ", " << row.effect;
}

std::span<const component_effect> get_movement_effects();
std::span<const component_effect> get_machinery_effects();
std::span<const component_effect> get_crew_effects();

namespace effects
{
inline constexpr mm_vec3d in_the_air = {0, 40, 0};
inline constexpr double gravity = 10;

inline c_scene_vehicle& spawn_fixed(vehicle_rig& rig, vehicle_design design, const mm_vec3d& position = in_the_air)
{
    return rig.spawn(design.make_static(), position);
}

// Returns the first of these loads, in ascending order, for which `holds` fails, or the last one.
template <class function> double find_most(std::initializer_list<double> loads, function holds)
{
    double most = 0;
    for (const double load : loads)
    {
        if (!holds(load))
            break;
        most = load;
    }
    return most;
}
} // namespace effects
