// What the addon editor shows of a location's components: their settings, and which of them lie under the pointer.
#pragma once

#include "foundation/math/geometry.h"
#include "scripting/addons/addon_component_type.h"

class c_property_rows;
struct c_addon_component;
struct c_addon_location;

struct c_addon_component_hit
{
    uint32_t component_id = 0;
    e_addon_component_type component_type = e_addon_component_type::zone;
    mm_ray_hit hit;
};

mm_mat4d get_addon_component_transform(const c_addon_component& component); // with the local offset
void build_addon_component_rows(c_addon_component& component, c_property_rows& rows);
// Returns the components that the segment hits, nearest first. A zone only has a handle at its center.
std::vector<c_addon_component_hit> pick_addon_components(const c_addon_location& location, const mm_ray& segment);
