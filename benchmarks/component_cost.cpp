// Measures what each component costs in a tick while it runs, alone and in masses, to find work that grows faster than
// their number.
//
// Each component has power and fuel, and all its inputs are on. Some sensors search through what other components emit;
// these pairs are measured together. Prints the most expensive ones, and fails if one of them breaks a limit. Arguments
// select components by a part of their name.
#include "cpu_time.h"
#include "platform/role.h"
#include "serialisation/game_settings.h"
#include "support/vehicle_rig.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace
{
constexpr int few = 250, many = 2000;
constexpr double max_growth = 2;  // of the cost per component
constexpr double min_notable = 2; // microseconds per component and tick; growth below it doesn't count
// Milliseconds per tick. The server switches a vehicle off that needs 48 ms for a few seconds. Until then, nobody may
// wait longer than 250 ms for an update.
constexpr double max_vehicle_cost = 200;
constexpr int max_physics_objects = 1024; // of a vehicle that the server accepts
constexpr double height = 200, depth = -200;

struct measured_design
{
    std::string name;
    std::vector<const c_vehicle_component_definition*> parts; // used in turn
    double altitude = height;
};

// Lays the parts out side by side, in this many bodies. Only large parts need several layers.
vehicle_design make_layers(const measured_design& measured, int count, int bodies)
{
    constexpr int width = 480, longest_side = 45;
    mm_vec3i extent;
    for (const c_vehicle_component_definition* part : measured.parts)
    {
        const mm_vec3i size = part->voxel_max - part->voxel_min + mm_vec3i{2, 2, 2};
        extent = {std::max(extent.x, size.x), std::max(extent.y, size.y), std::max(extent.z, size.z)};
    }
    const int side = std::min(longest_side, width / std::max(extent.x, extent.z));
    vehicle_design design;
    for (int i = 0; i < count; ++i)
    {
        if (i != 0 && i % (count / bodies) == 0)
            design.next_body();
        const mm_vec3i place = {i % side, i / (side * side), i / side % side};
        design.add(std::string(measured.parts[static_cast<size_t>(i) % measured.parts.size()]->name),
                   {place.x * extent.x - width / 2, place.y * extent.y, place.z * extent.z - width / 2});
    }
    return design.make_static();
}

void switch_on(const c_scene_vehicle& vehicle)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            for (uint32_t i = 0; i < component->get_logic_slot_count(); ++i)
            {
                component->get_logic_slot(i)->set_value(true);
                component->get_logic_slot(i)->set_value(0.5f);
            }
}

struct measurement
{
    double cost = 0; // microseconds per component and tick
    int objects = 0; // physics objects of all components
};

measurement measure(const measured_design& measured, int count, int bodies)
{
    constexpr int ticks = 4;
    vehicle_rig rig;
    get_game_mode_settings().infinite_batteries = get_game_mode_settings().infinite_fuel = true;
    const c_scene_vehicle& vehicle = rig.spawn(make_layers(measured, count, bodies), {3000, measured.altitude, 2000});
    measurement result;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (const c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            result.objects += static_cast<int>(component->get_physics_object_count());
    switch_on(vehicle);
    rig.tick(2);
    const double start = get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID);
    rig.tick(ticks);
    result.cost = (get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID) - start) * 1000 / ticks / count;
    return result;
}

bool is_affordable(const measured_design& measured, bool is_selected)
{
    constexpr int most_bodies = 200;
    const measurement alone = measure(measured, few, 1);
    const int most = alone.objects > 0 ? (max_physics_objects - most_bodies) * few / alone.objects : many;
    const int count = std::min(many, most);
    const double massed = measure(measured, count, 1).cost,
                 divided = measure(measured, count, std::min(count, most_bodies)).cost;
    const double vehicle_cost = std::max(massed, divided) * count / 1000;
    const bool is_good =
        (massed <= max_growth * alone.cost || massed <= min_notable) && vehicle_cost <= max_vehicle_cost;
    if (!is_good || massed > min_notable || is_selected)
        std::printf("%-48s %10.2f %10.2f %10.2f %6d %7.1f ms%s\n", measured.name.c_str(), alone.cost, massed, divided,
                    count, vehicle_cost, is_good ? "" : "  TOO MUCH");
    std::fflush(stdout);
    return is_good;
}

std::vector<measured_design> collect_designs(const c_vehicle_component_definition_library& library)
{
    std::vector<measured_design> designs;
    for (const c_vehicle_component_definition* definition : library.definitions)
    {
        constexpr uint32_t halves = component_flag_has_second_half | component_flag_is_second_half;
        const mm_vec3i extent = definition->voxel_max - definition->voxel_min + mm_vec3i{1, 1, 1};
        const bool has_behavior = definition->type != 0;
        if (has_behavior && !(definition->flags & halves) && std::max({extent.x, extent.y, extent.z}) <= 14)
            designs.push_back({std::string(definition->name), {definition}});
    }

    const struct
    {
        const char *emitter, *sensor;
        double altitude = height;
    } pairs[] = {
        {"sensor_laser", "sensor_laser_point"},
        {"transponder", "transponder_locator"},
        {"propeller", "sonar", depth},
        {"sonar", "sensor_sonar", depth},
        {"wheel_medium", "radar"},
        {"wheel_medium", "sensor_radar"},
        {"wheel_medium", "sensor_radar_composite"},
        {"heater", "sensor_temperature"},
        {"reactor_fuel_rod", "sensor_radiation"},
        {"speaker", "microphone"},
        {"radio_large", "radio_small"},
    };
    for (const auto& [emitter, sensor, altitude] : pairs)
        designs.push_back({std::string(emitter) + " and " + sensor,
                           {library.find_definition(emitter), library.find_definition(sensor)},
                           altitude});
    return designs;
}
} // namespace

int main(int argc, char** argv)
{
    g_is_server = g_is_dedicated_server = true; // no particles, for example
    bool is_good = true;
    std::printf("%-48s %10s %10s %10s %6s %10s\n", "microseconds per component and tick:", "250", "many", "in bodies",
                "many", "together");
    const vehicle_rig library;
    for (const measured_design& measured : collect_designs(*library.scene.tech_tree))
        if (argc == 1 || std::any_of(argv + 1, argv + argc,
                                     [&](const char* part) { return std::strstr(measured.name.c_str(), part); }))
            is_good &= is_affordable(measured, argc > 1);
    return is_good ? 0 : 1;
}
