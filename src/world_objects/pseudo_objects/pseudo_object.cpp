#include "world_objects/pseudo_objects/pseudo_object.h"

#include <lauxlib.h>
#include <lua.h>

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/characters/item_definition.h"
#include "wildlife/creatures/creature_definition.h"
#include "wildlife/sea_animals/animal_type.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

c_pseudo_object::c_pseudo_object(uint32_t object_id, const mm_mat4d& world_transform, e_dynamic_object_type object_type)
    : type(object_type), transform(world_transform), id(object_id)
{
}

c_pseudo_object::~c_pseudo_object()
{
    if (item_beacon)
        item_beacon->is_transmitting = false;
    if (g_is_server && marked_for_removal && drill_rod)
        drill_rod->removed = true;
}

bool c_pseudo_object::is_living_thing() const
{
    return type == e_dynamic_object_type::character || type == e_dynamic_object_type::animal ||
           type == e_dynamic_object_type::creature;
}

bool c_pseudo_object::is_flare() const
{
    return type == e_dynamic_object_type::flare || type == e_dynamic_object_type::small_flare ||
           type == e_dynamic_object_type::big_flare;
}

bool c_pseudo_object::is_material() const
{
    return type == e_dynamic_object_type::coal ||
           (type == e_dynamic_object_type::item && item.item == c_item_data::inventory_equipment_coal);
}

// Checks the kind, because a save or a server may name one that no table has.
static bool is_known(const c_pseudo_object& object)
{
    switch (object.type)
    {
    case e_dynamic_object_type::animal:
        return is_animal_kind(object.animal_type);
    case e_dynamic_object_type::creature:
        return get_creature_definition(object.creature_type) != nullptr;
    default:
        return object.type >= e_dynamic_object_type::none && object.type <= e_dynamic_object_type::last;
    }
}

void c_pseudo_object::serialize(mm_archive& archive)
{
    archive.serialize("type", type);
    archive.serialize("id", id);
    archive.serialize("char_network_peer_id", char_network_peer_id, no_peer);
    archive.serialize("bounds", bounds);
    archive.serialize("is_mission", is_mission);
    archive.serialize("char_steam_id", char_steam_id);
    archive.serialize("parent_mission_path", parent_mission_path);
    archive.serialize("parent_mission_component_id", parent_mission_component_id, no_id);
    archive.serialize("is_discard", is_discard);

    const bool is_character = type == e_dynamic_object_type::character;
    const bool is_animal = type == e_dynamic_object_type::animal;
    const bool is_creature = type == e_dynamic_object_type::creature;
    if (is_living_thing())
    {
        archive.serialize("pseudo_health", pseudo_health, 100);
        archive.serialize("pseudo_max_health", pseudo_max_health, 100);
        archive.serialize("pseudo_health_factor", pseudo_health_factor);
        archive.serialize("pseudo_oxygen", pseudo_oxygen, 100);
        archive.serialize("pseudo_dryness", pseudo_dryness, 100);
        archive.serialize("pseudo_radiation", pseudo_radiation);
        archive.serialize("pseudo_temp", pseudo_temp, 37);
        archive.serialize("pseudo_incapacitated_ticks", pseudo_incapacitated_ticks, unharmed_ticks);
        archive.serialize("pseudo_damaged", pseudo_damaged);
        archive.serialize("pseudo_debuffs", pseudo_debuffs);
        archive.serialize("attach_state", attach_state);
    }
    if (is_character)
    {
        archive.serialize("char_outfit", char_outfit);
        archive.serialize("char_color_seed", char_color_seed);
        archive.serialize("char_tail_offset", char_tail_offset);
        archive.serialize("visual_data", visual_data);
        archive.serialize("char_orientation", char_orientation);
        archive.serialize("char_type", char_type);
        archive.serialize("inventory_data", inventory);
        archive.serialize("char_render_mode", char_render_mode, shown_normally);
        archive.serialize("is_parachute_open", is_parachute_open);
        archive.serialize("is_parachute_active", is_parachute_active);
        archive.serialize("parachute_factor", parachute_factor);
        archive.serialize("is_flashlight", is_flashlight);
        archive.serialize("network_name", network_name);
        archive.serialize("is_ai", is_ai);
        archive.serialize("survivor_discovered", survivor_discovered);
    }
    if (is_character && !archive.is_binary()) // clients receive the chain as events
    {
        uint32_t leader_id = get_leader_to_save();
        archive.serialize("awaited_leader_id", leader_id);
        awaited_leader_id = archive.is_writing() ? awaited_leader_id : leader_id;
        mm_vec3d place =
            char_type == e_char_type::player ? get_position() : left_place; // players leave with the server
        archive.serialize("left_place", place);
        left_place = archive.is_writing() ? left_place : place;
        uint32_t vehicle_id = get_left_vehicle_to_save();
        archive.serialize("left_vehicle_id", vehicle_id);
        left_vehicle_id = archive.is_writing() ? left_vehicle_id : vehicle_id;
        archive.serialize("stored_vehicle_id", stored_vehicle_id);
        archive.serialize("stored_place", stored_place);
    }
    if (is_animal)
    {
        archive.serialize("animal_type", animal_type);
        archive.serialize("animal_scale", animal_scale);
        archive.serialize("is_animal_perch", is_animal_perch);
    }
    if (is_creature)
    {
        archive.serialize("creature_type", creature_type);
        archive.serialize("creature_scale", creature_scale);
    }
    if (type == e_dynamic_object_type::loot)
        archive.serialize("loot_type", loot_type);
    if (type == e_dynamic_object_type::item || type == e_dynamic_object_type::bomb)
        archive.serialize("item_data", item);
    if (type == e_dynamic_object_type::cartridge)
    {
        archive.serialize("weapon_cartridge_type", weapon_cartridge_type, 7);
        archive.serialize("weapon_cartridge_spent", weapon_cartridge_spent);
    }
    if (type == e_dynamic_object_type::bomb)
    {
        archive.serialize("bomb_vehicle_id", bomb_vehicle_id, no_id);
        archive.serialize("bomb_body_id", bomb_body_id, no_id);
        archive.serialize("bomb_unique_id", bomb_unique_id, no_id);
        archive.serialize("bomb_body_offset", bomb_body_offset);
        archive.serialize("bomb_component", bomb_component);
        archive.serialize("bomb_component_voxel", bomb_component_voxel);
    }
    if (type == e_dynamic_object_type::drill_rod)
    {
        archive.serialize("drill_segments", drill_segments, 1);
        clamp(drill_segments, 1u, max_drill_segments);
    }
    if (!archive.is_binary()) // clients don't need it
        archive.serialize("creator_account", creator_account);

    archive.serialize("transform", transform);
    archive.serialize("on_map", on_map);
    archive.serialize("fire_size", fire_size, 1);
    archive.serialize("fire_magnitude", fire_magnitude);
    archive.serialize("flare_color", flare_color, {255, 255, 255, 255});
    archive.serialize("flare_smoke", flare_smoke, true);
    archive.serialize("flare_parachute", flare_parachute);
    archive.serialize("flare_infrared", flare_infrared);
    archive.serialize("flare_state", flare_state, 2);
    archive.serialize("is_fire_lit", is_fire_lit, true);
    archive.serialize("is_explosion", is_explosion);
    archive.serialize("fire_vehicle_parent_id", fire_vehicle_parent_id);
    archive.serialize("parent_relative_transform", parent_relative_transform);
    archive.serialize("explosion_ignition_point", explosion_ignition_point, 1);
    archive.serialize("is_explosion_detonated", is_explosion_detonated);
    archive.serialize("explosion_magnitude", explosion_magnitude, 1);
    archive.serialize("time_alive", time_alive);
    archive.serialize("lifespan", lifespan);
    archive.serialize("movable_scale", movable_scale, 1);
    archive.serialize("movable_velocity", movable_velocity);
    if (!is_character)
        archive.serialize("network_name", network_name); // last, because records of older versions end before it

    if (!is_known(*this))
        marked_for_removal = true;
}

int c_pseudo_object::push_object_data(lua_State* lua) const
{
    luaL_checkstack(lua, 3, nullptr);
    lua_createtable(lua, 0, 10);
    const auto set_number = [&](const char* name, double value)
    { lua_pushnumber(lua, value), lua_setfield(lua, -2, name); };
    const auto set_bool = [&](const char* name, bool value)
    { lua_pushboolean(lua, value), lua_setfield(lua, -2, name); };

    set_number("object_type", static_cast<int32_t>(type));
    set_number("hp", pseudo_health);
    set_bool("incapacitated", is_incapacitated());
    set_bool("dead", pseudo_incapacitated_ticks == 0 || (type == e_dynamic_object_type::animal && pseudo_health <= 0));
    set_bool("interactable", char_type != e_char_type::inactive_npc);
    set_bool("interactible", char_type != e_char_type::inactive_npc);
    set_bool("ai", is_ai);
    lua_pushlstring(lua, network_name.c_str(), network_name.length());
    lua_setfield(lua, -2, "name");
    lua_pushinteger(lua, creature_type);
    lua_setfield(lua, -2, "creature_type");
    set_number("scale", creature_scale);
    return 1;
}

void c_pseudo_object::set_inventory_item(uint32_t slot, const c_item_data& new_item)
{
    constexpr uint32_t outfit_slot = c_character_inventory::slot_count - 1;
    if (type != e_dynamic_object_type::character || slot > outfit_slot)
        return;
    inventory.slots[slot] = new_item;
    if (slot != outfit_slot || (new_item.item != c_item_data::inventory_none &&
                                get_item_definition(new_item.item).category != e_item_category::outfit))
        return;

    struct outfit
    {
        c_item_data::e_item item;
        int32_t male_mesh, female_mesh;
    };
    static constexpr outfit outfits[] = {
        {c_item_data::inventory_outfit_diving, 1, 4},
        {c_item_data::inventory_outfit_firefighting, 2, 5},
        {c_item_data::inventory_outfit_scuba, 3, 6},
        {c_item_data::inventory_outfit_parachute, 7, 8},
        {c_item_data::inventory_outfit_arctic, 9, 10},
        {c_item_data::inventory_outfit_hazmat, 11, 12},
        {c_item_data::inventory_outfit_wep_plate_vest, 13, 14},
        {c_item_data::inventory_outfit_wep_chest_rig, 15, 16},
        {c_item_data::inventory_outfit_wep_bomb_disposal, 17, 18},
        {c_item_data::inventory_outfit_wep_black_hawk_vest, 19, 22},
        {c_item_data::inventory_outfit_wep_armor_vest, 21, 20},
    };
    for (const outfit& known : outfits)
    {
        if (known.item == new_item.item)
        {
            visual_data.special_outfit_mesh =
                e_special_outfit_mesh(visual_data.is_male ? known.male_mesh : known.female_mesh);
            return;
        }
    }
    visual_data.special_outfit_mesh = {};
    is_parachute_open = false;
    is_parachute_active = false;
}

mm_string get_dynamic_object_type_name(e_dynamic_object_type type)
{
    // Text ids of types 2 to 12. Types 13 to 56 have consecutive text ids.
    static constexpr e_text first_texts[] = {e_text::crate,           e_text::collectable, e_text::basketball,
                                             e_text::television,      e_text::barrel,      e_text::schematic,
                                             e_text::debris,          e_text::chair,       e_text::food_trolley,
                                             e_text::medical_trolley, e_text::clothing};
    const int32_t number = static_cast<int32_t>(type);
    if (number >= 2 && number <= 12)
        return get_localized_text(first_texts[number - 2]);
    if (number >= 13 && number <= 56)
        return get_localized_text(e_text::office_chair + (number - 13));
    if (type == e_dynamic_object_type::coal)
        return get_localized_text(e_text::coal);
    if (type == e_dynamic_object_type::drill_rod)
        return get_localized_text(e_text::drill_rod);
    if (type == e_dynamic_object_type::volcanic_rock)
        return {};
    return get_localized_text(e_text::unknown);
}

mm_buffer pseudo_object_to_buffer(c_pseudo_object& object)
{
    return write_binary([&](mm_archive& archive) { object.serialize(archive); });
}
