// The context passed to every part of a vehicle when it is saved, loaded or sent.
#pragma once

#include <cstdint>

class c_component_printer;
class c_vehicle_component_definition_library;
class mm_physics_scene;

struct c_vehicle_serialize_context
{
    // Bit indices in `flags`. Reader and writer must use the same flags.
    static constexpr uint32_t design = 0;  // identity, transforms and components
    static constexpr uint32_t physics = 1; // poses and velocities of the bodies
    static constexpr uint32_t running = 2; // fire, water, fluids, node values and component state

    bool has_flag(uint32_t bit) const { return flags >> (bit % 32) & 1; }

    c_vehicle_component_definition_library* library = nullptr; // if null, no definition is found
    mm_physics_scene* physics_scene = nullptr;
    uint32_t flags = 0;
    bool marks_plain_runs = false;          // when writing XML; see vehicle_snapshot.h
    c_component_printer* printer = nullptr; // when writing XML; takes the components
    uint32_t owner_number = 0;              // when writing XML for clients; see c_scene_vehicle
    // When reading XML, unless it is null: how many more components with a tick may be read. The rest is left out.
    uint32_t* dynamic_components_left = nullptr;
};
