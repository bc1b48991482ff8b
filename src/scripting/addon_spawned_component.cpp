#include "scripting/addon_spawned_component.h"

#include "foundation/archive.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_object_table.h"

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
    if (parent && !parent->remove_requested)
        return parent->transform * mat4d_init_from_mat4(parent_relative_transform);
    return transform;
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
