// Factory for vehicle components.
#pragma once

#include <cstdint>
#include <memory>

#include "foundation/math/vector.h"

class c_scene_vehicle_body;
class c_scene_vehicle_component_base;
class c_vehicle_component_definition_library;
struct c_vehicle_component_definition;

// Creates an uninitialized component for a reader to fill in. Returns null for an unknown type id.
std::unique_ptr<c_scene_vehicle_component_base> create_vehicle_component_by_type(uint32_t type_id);

struct c_component_placement
{
    mm_vec3i voxel;
    c_scene_vehicle_body* body = nullptr;
};

// Creates an undamaged, white, unrotated component. Returns null for an unknown type id.
std::unique_ptr<c_scene_vehicle_component_base>
create_vehicle_component(const c_vehicle_component_definition& definition, const c_component_placement& placement,
                         uint32_t body_id);

// Returns what a new component weighs in play: with its moving parts, and with the second half of a joint.
float get_mass_in_play(const c_vehicle_component_definition_library& library,
                       const c_vehicle_component_definition& definition);
