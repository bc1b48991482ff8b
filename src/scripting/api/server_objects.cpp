// The "server" functions for objects, characters, animals and fires. The first argument is a matrix or an object id.
#include "scripting/api/server_functions.h"

#include "foundation/math/random.h"
#include "network/events/character_events.h"
#include "network/network_api.h"
#include "scene/streaming/world_sync.h"
#include "scripting/operators/lua_tables.h"
#include "wildlife/creatures/creature_definition.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

// ---- Objects ----

int server_spawn_object(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    return call.created(place ? call.operators().spawn_object(*place, call.code(2)) : nullptr);
}

int server_spawn_character(const c_script_call& call)
{
    constexpr uint32_t random_outfit_count = 11; // the last outfit is never chosen at random
    const std::optional<mm_mat4d> place = call.placement(1);
    const uint32_t outfit = call.count == 2 ? call.code(2) : static_cast<uint32_t>(mm_rand()) % random_outfit_count;
    return call.created(place ? call.operators().spawn_character(*place, outfit) : nullptr);
}

int server_spawn_animal(const c_script_call& call)
{
    constexpr uint32_t shark = 0, whale = 1, kraken = 4;
    const std::optional<mm_mat4d> place = call.placement(1);
    const uint32_t kind = call.code(2);
    if (kind != shark && kind != whale && kind != kraken)
        raise_script_error(call.lua, "Invalid animal type");
    return call.created(place ? call.operators().spawn_animal(*place, kind, call.number(3)) : nullptr);
}

int server_spawn_creature(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    if (call.code(2) >= static_cast<uint32_t>(creature_type_count))
        raise_script_error(call.lua, "Invalid creature type");
    return call.created(place ? call.operators().spawn_creature(*place, call.code(2), call.number(3)) : nullptr);
}

// Reads an equipment type and, from `first_value` on, its integer and its float. Empty for an unknown type.
static std::optional<c_item_data> read_script_item(const c_script_call& call, int type_index, int first_value)
{
    const uint32_t type = call.code(type_index);
    if (type >= static_cast<uint32_t>(c_item_data::item_count))
        return std::nullopt;
    return c_item_data{.item = static_cast<c_item_data::e_item>(type),
                       .oxygen = call.number(first_value + 1),
                       .uses = call.amount(first_value)};
}

int server_spawn_equipment(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    const std::optional<c_item_data> item = read_script_item(call, 2, 3);
    if (!item)
        raise_script_error(call.lua, "Invalid equipment type");
    return call.created(place ? call.operators().spawn_equipment(*place, *item) : nullptr);
}

// Returns false for an object that is being removed, such as an item that a player has just picked up.
static bool is_object_present(const c_script_call& call)
{
    const c_pseudo_object* const object = call.operators().find_object(call.id(1));
    return object && !object->is_marked_for_removal();
}

int server_despawn_object(const c_script_call& call)
{
    const bool is_present = is_object_present(call);
    call.operators().despawn_object(call.id(1), call.flag(2));
    return call.results(is_present);
}

int server_get_object_pos(const c_script_call& call)
{
    const c_pseudo_object* const object = call.operators().find_object(call.id(1));
    return object ? call.results(object->transform, true) : call.results(mm_mat4d(), false);
}

int server_set_object_pos(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(2);
    if (!place || !is_object_present(call))
        return call.results(false);
    call.operators().set_object_pos(call.network(), call.id(1), mat4d_get_translation(*place));
    return call.results(true);
}

int server_get_object_simulating(const c_script_call& call)
{
    const c_pseudo_object* const object = call.operators().find_object(call.id(1));
    return call.results(object && object->state == e_pseudo_object_state::live, object != nullptr);
}

int server_get_object_data(const c_script_call& call)
{
    const c_pseudo_object* const object = call.operators().find_object(call.id(1));
    return object ? object->push_object_data(call.lua) : call.results(nullptr);
}

// ---- Characters and creatures ----

int server_set_character_tooltip(const c_script_call& call)
{
    c_pseudo_object* const object = call.operators().find_object(call.id(1));
    if (!object || (object->type == e_dynamic_object_type::character && object->char_type == e_char_type::player))
        return call.results(false);
    const mm_string name = call.text(2);
    if (object->network_name != name)
    {
        object->network_name = name;
        if (object->live) // the players have its record already
            resend_object(call.network(), *object);
    }
    return call.results(true);
}

int server_kill_character(const c_script_call& call)
{
    const c_pseudo_object* const object = call.operators().find_object(call.id(1));
    // Bombs, and the characters of players of an earlier session, can name a peer whose character they are not.
    const mm_network_peer* const peer = object ? call.network().find_peer(object->char_network_peer_id) : nullptr;
    const bool is_dying = peer && peer->character == object && object->pseudo_health > 0; // the dead don't die again
    call.operators().kill_character(call.network(), call.id(1), is_dying ? peer : nullptr);
    return 0;
}

int server_revive_character(const c_script_call& call)
{
    call.network().send_to_all<c_server_to_client_event_recover_character>(call.id(1), 10.0f, /*revive*/ true);
    return 0;
}

int server_set_character_data(const c_script_call& call)
{
    call.network().send_to_all<c_server_to_client_event_set_character_data>(call.id(1), call.number(2), call.flag(3),
                                                                            call.flag(4));
    return 0;
}

int server_set_character_item(const c_script_call& call)
{
    std::optional<c_item_data> item = read_script_item(call, 3, 5);
    if (item)
        item->is_active = call.flag(4);
    const uint32_t slot = call.code(2);
    const bool is_set = item && call.operators().set_character_item(call.network(), call.id(1), slot, *item);
    if (!is_set && call.operators().find_object(call.id(1)))
        call.note_no_effect("slot " + std::to_string(slot) + " doesn't take items of type " +
                            std::to_string(call.code(3)) + ".");
    return call.results(is_set);
}

int server_get_character_item(const c_script_call& call)
{
    const c_item_data* const item = call.operators().get_character_item(call.id(1), call.code(2));
    return item ? call.results(static_cast<int32_t>(item->item), true) : call.results(-1, false);
}

int server_set_creature_move_target(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(2);
    if (!place || !call.operators().find_object(call.id(1)))
        return call.results(false);
    return call.results(call.operators().set_move_target(call.network(), call.id(1), mat4d_get_translation(*place)));
}

// ---- AI pilots. The setters return no value for an unknown object ----

int server_set_ai_target(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(2);
    c_pseudo_object* const object = call.operators().find_object(call.id(1));
    if (!place || !object)
        return 0;
    object->ai.target_position = mat4d_get_translation(*place);
    return call.results(true);
}

static int set_ai_target_ids(const c_script_call& call, int32_t vehicle_id, int32_t character_id)
{
    c_pseudo_object* const object = call.operators().find_object(call.id(1));
    if (!object)
        return 0;
    object->ai.target_vehicle_id = vehicle_id;
    object->ai.target_character_id = character_id;
    return call.results(true);
}

int server_set_ai_target_vehicle(const c_script_call& call)
{
    return set_ai_target_ids(call, call.integer(2), -1);
}

int server_set_ai_target_character(const c_script_call& call)
{
    return set_ai_target_ids(call, -1, call.integer(2));
}

int server_get_ai_target(const c_script_call& call)
{
    const c_pseudo_object* const object = call.operators().find_object(call.id(1));
    if (!object)
        return call.results(nullptr);
    lua_newtable(call.lua);
    set_lua_field(call.lua, "character", static_cast<uint32_t>(object->ai.target_character_id));
    set_lua_field(call.lua, "vehicle", static_cast<uint32_t>(object->ai.target_vehicle_id));
    set_position_fields(call.lua, object->ai.target_position);
    return 1;
}

int server_set_ai_state(const c_script_call& call)
{
    if (c_pseudo_object* const object = call.operators().find_object(call.id(1)))
        object->ai.state = call.integer(2);
    return 0;
}

// ---- Fires ----

int server_spawn_fire(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    const bool is_explosive = call.flag(5);
    const c_script_operators::fire_settings settings = {.size = call.number(2),
                                                        .magnitude = is_explosive ? 0 : call.number(3),
                                                        .is_lit = call.flag(4),
                                                        .is_explosive = is_explosive,
                                                        .parent_vehicle_id = call.code(6),
                                                        .ignition_point =
                                                            is_explosive ? random_range_f32(0.4f, 0.8f) : 0.5f,
                                                        .explosion_magnitude = call.number(7)};
    return call.created(place ? call.operators().spawn_fire(*place, settings) : nullptr);
}

int server_set_fire_data(const c_script_call& call)
{
    call.operators().set_fire_data(call.network(), call.id(1), call.flag(2), call.flag(3));
    return 0;
}

int server_get_fire_data(const c_script_call& call)
{
    return call.result_or(call.operators().get_fire_data(call.id(1)), false);
}
