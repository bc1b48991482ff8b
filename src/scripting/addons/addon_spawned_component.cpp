#include "scripting/addons/addon_spawned_component.h"

#include "foundation/io/archive.h"
#include "logic/lua/lua_script.h"
#include "scripting/addons/addon_component.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <lua.h>

c_addon_spawned_component make_spawned_component(const c_addon_component& component, const mm_mat4d& transform)
{
    c_addon_spawned_component spawned = {.unique_id = component.id,
                                         .component_type = component.component_type,
                                         .parent_relative_transform = component.vehicle_parent_transform,
                                         .display_name = component.display_name,
                                         .tags_full = component.tags,
                                         .spawn_position_world = mat4d_get_translation(transform),
                                         .transform = transform,
                                         .show_zone_on_map = component.show_zone_on_map};
    component.tags.split(",", spawned.tags);
    if (is_addon_zone(component.component_type))
    {
        spawned.zone_type = component.zone_type;
        spawned.zone_box = component.spawn_bounds;
        spawned.zone_radius = component.zone_radius;
    }
    else if (component.component_type == e_addon_component_type::button)
        spawned.vehicle_button_name = component.vehicle_button_name;
    else if (component.component_type == e_addon_component_type::character)
        mat4d_set_rotation(spawned.transform, {}); // upright
    return spawned;
}

void c_addon_spawned_component::serialize(mm_archive& archive)
{
    archive.serialize("unique_id", unique_id);
    archive.serialize("component_type", component_type);
    archive.serialize("vehicle_parent_id", vehicle_parent_id);
    archive.serialize("parent_relative_transform", parent_relative_transform);
    archive.serialize("display_name", display_name);
    archive.serialize("tags", tags_full);
    archive.serialize("spawn_position_world", spawn_position_world);
    archive.serialize("transform", transform);
    archive.serialize("zone_type", zone_type);
    archive.serialize("zone_box", zone_box);
    archive.serialize("zone_radius", zone_radius);
    archive.serialize("dynamic_object_id", dynamic_object_id);
    archive.serialize("global_vehicle_id", global_vehicle_id);
    archive.serialize("vehicle_button_name", vehicle_button_name);
    archive.serialize("vehicle_button_position", vehicle_button_position);
    archive.serialize_list("cargo_zone_import_cargo_type_string", "s", tags);
    archive.serialize("show_zone_on_map", show_zone_on_map);
}

mm_mat4d c_addon_spawned_component::get_world_transform(const c_pseudo_object_table& objects,
                                                        const c_vehicle_record_list& vehicles) const
{
    if (const c_pseudo_object* object = objects.find_object(dynamic_object_id))
        return object->transform;
    if (const c_vehicle_record* vehicle = vehicles.find_record(global_vehicle_id))
        return vehicle->transform;
    const c_vehicle_record* parent = vehicle_parent_id ? vehicles.find_record(vehicle_parent_id) : nullptr;
    if (!parent || parent->remove_requested)
        return transform;
    // While the vehicle is there, what rides on it is placed from the middle of its bounds.
    mm_mat4d frame = parent->transform;
    const c_vehicle_local_container_entry* const entry = parent->entry;
    if (entry && entry->state == e_vehicle_entry_state::ready && !entry->vehicle->bodies.empty())
        mat4d_get_translation(frame) = frame * ((parent->bounds.min + parent->bounds.max) * 0.5);
    return frame * mat4d_init_from_mat4(parent_relative_transform);
}

uint32_t c_addon_spawned_component::get_spawned_id() const
{
    return component_type == e_addon_component_type::vehicle ? global_vehicle_id : dynamic_object_id;
}

bool c_addon_spawned_component::has_tag(std::string_view tag) const
{
    for (const mm_string& own_tag : tags)
    {
        if (own_tag == tag)
            return true;
    }
    return false;
}

// ---- For scripts ----

static void set_table_tags(lua_State* lua, const c_addon_spawned_component& spawned)
{
    set_lua_field(lua, "tags_full", spawned.tags_full);
    lua_createtable(lua, static_cast<int>(spawned.tags.size()), 0);
    for (uint32_t i = 0; i < spawned.tags.size(); ++i)
    {
        lua_pushstring(lua, spawned.tags[i].c_str());
        lua_rawseti(lua, -2, i + 1);
    }
    lua_setfield(lua, -2, "tags");
}

void c_addon_spawned_component::push_zone_table(lua_State* lua, const c_pseudo_object_table& objects,
                                                const c_vehicle_record_list& vehicles) const
{
    set_lua_field(lua, "name", display_name);
    set_lua_field(lua, "transform", get_world_transform(objects, vehicles));
    if (is_addon_zone(component_type))
    {
        const mm_vec3d size = zone_box.max - zone_box.min;
        lua_newtable(lua);
        set_lua_field(lua, "x", size.x);
        set_lua_field(lua, "y", size.y);
        set_lua_field(lua, "z", size.z);
        lua_setfield(lua, -2, "size");
        set_lua_field(lua, "radius", zone_radius);
        set_lua_field(lua, "type", zone_type);
    }
    set_lua_field(lua, "parent_vehicle_id", vehicle_parent_id);
    set_lua_field(lua, "parent_relative_transform", mat4d_init_from_mat4(parent_relative_transform));
    set_table_tags(lua, *this);
}

void c_addon_spawned_component::push_component_table(lua_State* lua, const mm_mat4d& spawn_transform) const
{
    lua_newtable(lua);
    set_table_tags(lua, *this);
    set_lua_field(lua, "display_name", display_name);
    set_lua_field(lua, "type", get_addon_component_type_name(component_type));
    set_lua_field(lua, "transform", spawn_transform);
    set_lua_field(lua, "id", get_spawned_id());
}
