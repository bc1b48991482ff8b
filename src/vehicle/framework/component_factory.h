// Makes the components of vehicles.
#pragma once

#include <cstdint>
#include <memory>

#include "foundation/math/vector.h"

class c_scene_vehicle_body;
class c_scene_vehicle_component_base;
struct c_vehicle_component_definition;

/// A bare component, for a reader to fill. Empty for an id that no class has.
std::unique_ptr<c_scene_vehicle_component_base> create_vehicle_component_by_type(uint32_t type_id);
/// Without one a component is only a part of the shape: it knows neither its settings nor its state.
bool has_component_class(uint32_t type_id);

struct c_component_placement
{
    mm_vec3i voxel;
    c_scene_vehicle_body* body = nullptr;
};

/// A new component, whole, white and unturned. Empty when the definition's type has no class.
std::unique_ptr<c_scene_vehicle_component_base>
create_vehicle_component(const c_vehicle_component_definition& definition, const c_component_placement& placement,
                         uint32_t body_id);
