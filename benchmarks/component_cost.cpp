// Measures what each component costs in a tick, alone and in masses, to find work that grows faster than their number.
//
// Prints the most expensive components, and fails if one of them breaks a limit.
#include "cpu_time.h"
#include "support/vehicle_rig.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace
{
constexpr int few = 250, many = 2000;
constexpr double max_growth = 2;        // of the cost per component
constexpr double max_microseconds = 20; // per component and tick

// Lays the components out in a cube, in this many bodies, which don't touch.
vehicle_design make_cube(const c_vehicle_component_definition& definition, int count, int bodies)
{
    constexpr int side = 16;
    const mm_vec3i extent = definition.voxel_max - definition.voxel_min + mm_vec3i{2, 2, 2};
    vehicle_design design;
    for (int i = 0; i < count; ++i)
    {
        if (i != 0 && i % (count / bodies) == 0)
            design.next_body();
        const mm_vec3i place = {i % side, i / (side * side), i / side % side};
        design.add(std::string(definition.name),
                   {place.x * extent.x - 120, place.y * extent.y - 120, place.z * extent.z - 120});
    }
    return design.make_static();
}

// Returns the microseconds per component and tick.
double measure(const c_vehicle_component_definition& definition, int count, int bodies)
{
    constexpr int ticks = 3;
    vehicle_rig rig;
    rig.spawn(make_cube(definition, count, bodies), {3000, 200, 2000});
    rig.tick(2);
    const double start = get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID);
    rig.tick(ticks);
    return (get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID) - start) * 1000 / ticks / count;
}
} // namespace

int main(int argc, char** argv)
{
    bool is_good = true;
    std::printf("%-36s %10s %10s %10s  (microseconds per component and tick)\n", "", "250", "2000", "in bodies");
    vehicle_rig library;
    for (const c_vehicle_component_definition* definition : library.scene.tech_tree->definitions)
    {
        constexpr uint32_t halves = component_flag_has_second_half | component_flag_is_second_half;
        const mm_vec3i extent = definition->voxel_max - definition->voxel_min + mm_vec3i{1, 1, 1};
        const bool has_behavior = definition->type != 0;
        if (!has_behavior || definition->flags & halves || std::max({extent.x, extent.y, extent.z}) > 14 ||
            (argc > 1 && std::string_view(definition->name).find(argv[1]) == std::string_view::npos))
            continue;
        const double alone = measure(*definition, few, 1), massed = measure(*definition, many, 1);
        const double divided = measure(*definition, many, 200);
        const bool is_excessive =
            (massed > max_growth * alone && massed > 1) || massed > max_microseconds || divided > 2 * max_microseconds;
        is_good &= !is_excessive;
        if (is_excessive || massed > 1 || argc > 1)
            std::printf("%-36s %10.2f %10.2f %10.2f%s\n", std::string(definition->name).c_str(), alone, massed, divided,
                        is_excessive ? "  TOO MUCH" : "");
        std::fflush(stdout);
    }
    return is_good ? 0 : 1;
}
