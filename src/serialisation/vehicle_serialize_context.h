// What every part of a vehicle gets to know when it's saved, loaded or sent.
#pragma once

#include <cstdint>

class c_vehicle_component_definition_library;
class mm_physics_scene;

struct c_vehicle_serialize_context
{
    // Bits of flags. Reader and writer are given the same ones.
    static constexpr uint32_t design = 0;  // identity, transforms, what was built
    static constexpr uint32_t physics = 1; // where the bodies are and how they move
    static constexpr uint32_t running = 2; // fire, water, fluids, values of nodes, histories of components

    bool has_flag(uint32_t bit) const { return flags >> (bit % 32) & 1; }

    c_vehicle_component_definition_library* library = nullptr; // null: no definition is found
    mm_physics_scene* physics_scene = nullptr;
    uint32_t flags = 0;
};
