#include "scripting/addons/addon_component.h"

#include "foundation/io/archive.h"

void c_addon_component::serialize(mm_archive& archive)
{
    archive.serialize("component_type", component_type);
    archive.serialize("spawn_transform", spawn_transform);
    archive.serialize("spawn_bounds", spawn_bounds);
    archive.serialize("id", id);
    archive.serialize("vehicle_parent_id", vehicle_parent_id);
    archive.serialize("vehicle_parent_transform", vehicle_parent_transform);
    archive.serialize(component_type == e_addon_component_type::cargo_zone ? "cargo_zone_import_cargo_type" : "name",
                      tags);
    archive.serialize("display_name", display_name);
    archive.serialize("is_sea_floor_object", is_sea_floor_object);
    archive.serialize("show_zone_on_map", show_zone_on_map);
    archive.serialize("zone_type", zone_type);
    archive.serialize("zone_radius", zone_radius, 2.5f);
    archive.serialize("dynamic_object_type", dynamic_object_type);
    archive.serialize("loot_type", loot_type);
    archive.serialize("character_outfit_category", character_outfit_category);
    archive.serialize("character_type", character_type);
    archive.serialize("character_special_outfit", character_special_outfit);
    archive.serialize("spawn_local_offset", spawn_local_offset);
    archive.serialize("vehicle_file_name", vehicle_file_name);
    archive.serialize("vehicle_file_store", vehicle_file_store);
    archive.serialize("vehicle_is_static", vehicle_is_static);
    archive.serialize("vehicle_is_no_sleep", vehicle_is_no_sleep);
    archive.serialize("vehicle_is_editable", vehicle_is_editable);
    archive.serialize("vehicle_is_invulnerable", vehicle_is_invulnerable);
    archive.serialize("vehicle_is_show_on_map", vehicle_is_show_on_map);
    archive.serialize("vehicle_is_transponder_active", vehicle_is_transponder_active);
    archive.serialize("is_fire_lit", is_fire_lit, true);
    archive.serialize("is_explosion", is_explosion);
    archive.serialize("explosion_magnitude", explosion_magnitude, 1);
    archive.serialize("flare_hue", flare_hue);
    archive.serialize("is_flare_lit", is_flare_lit, true);
    archive.serialize("vehicle_button_name", vehicle_button_name);
    archive.serialize("ice_type", ice_type);
    archive.serialize("ice_scale", ice_scale, 1);
    archive.serialize("animal_type", animal_type);
    archive.serialize("creature_type", creature_type);
    archive.serialize_list("graph_links", "l", graph_links);
}
