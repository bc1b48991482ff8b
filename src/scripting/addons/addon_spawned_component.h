// A component of an addon's location that was spawned into the world: a zone, or what stands for an object or vehicle.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "foundation/string.h"
#include "scripting/addons/addon_component_type.h"

class c_pseudo_object_table;
class c_vehicle_record_list;
class mm_archive;
struct c_addon_component;
struct lua_State;

struct c_addon_spawned_component
{
    void serialize(mm_archive& archive);

    // Objects and vehicles move, and zones with the vehicle that they are fixed to. When that is gone, they stay where
    // they were made.
    mm_mat4d get_world_transform(const c_pseudo_object_table& objects, const c_vehicle_record_list& vehicles) const;

    uint32_t get_spawned_id() const; // of the vehicle or the object; 0 for neither
    bool has_tag(std::string_view tag) const;

    // For scripts. The first fills the table on top of the stack, the second pushes one.
    void push_zone_table(lua_State* lua, const c_pseudo_object_table& objects,
                         const c_vehicle_record_list& vehicles) const;
    void push_component_table(lua_State* lua, const mm_mat4d& spawn_transform) const;

    uint32_t unique_id = 0;
    e_addon_component_type component_type = e_addon_component_type::zone;
    uint32_t vehicle_parent_id = 0; // 0 none
    mm_mat4 parent_relative_transform;
    mm_string display_name;
    mm_string tags_full;
    mm_vec3d spawn_position_world;
    mm_mat4d transform;
    int32_t zone_type = 0; // e_addon_zone_type
    mm_aabb zone_box;
    float zone_radius = 10;
    uint32_t dynamic_object_id = 0;
    uint32_t global_vehicle_id = 0;
    mm_string vehicle_button_name;
    mm_vec3i vehicle_button_position;
    mm_ring_queue<mm_string> tags;
    bool show_zone_on_map = false;
};

// Without the object or vehicle that it will stand for.
c_addon_spawned_component make_spawned_component(const c_addon_component& component, const mm_mat4d& transform);
