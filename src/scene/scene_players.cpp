#include "characters/character_actions.h"
#include "network/events/component_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "scene/arrival.h"
#include "scene/scene.h"
#include "serialisation/world/environment_records.h"
#include "tiles/map_data.h"
#include "vehicle/components/machinery/plants/oil_rig.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static c_pseudo_object* find_character_of(const c_pseudo_object_table& objects, uint64_t steam_id)
{
    for (const std::unique_ptr<c_pseudo_object>& object : objects.objects)
    {
        if (object->type == e_dynamic_object_type::character && object->char_type == e_char_type::npc &&
            object->char_steam_id == steam_id && !object->is_marked_for_removal())
            return object.get();
    }
    return nullptr;
}

static void link(mm_network_peer_info& player, c_pseudo_object& character)
{
    character.char_type = e_char_type::player;
    character.char_network_peer_id = player.peer_id;
    character.network_name = player.name;
    player.character = &character;
}

c_scene_object_character* c_scene::get_local_character() const
{
    return local_player ? local_player->get_character() : nullptr;
}

c_pseudo_object& c_scene::assign_player_character(mm_network_peer_info& player, uint64_t steam_id,
                                                  const mm_vec3d& spawn_position)
{
    c_pseudo_object* character = find_character_of(*dynamics, steam_id);
    if (!character)
    {
        mm_mat4d transform;
        transform.columns[3].xyz = find_standing_place(*this, spawn_position, nullptr);
        const float yaw = find_arrival_yaw(*this, transform.columns[3].xyz).value_or(0);
        character = &dynamics->spawn_character(transform, e_char_type::player, 0, 0, {yaw, 0});
        character->char_steam_id = steam_id;
        character->arrival_place = transform.columns[3].xyz;
    }
    link(player, *character);
    update_character_controller(*this, *character);
    return *character;
}

c_pseudo_object* c_scene::attach_player_object(mm_network_api& network, uint16_t peer_id, uint32_t object_id,
                                               const mm_buffer& object_data)
{
    mm_network_peer_info* const player = network.find_player(peer_id);
    if (!player)
        return nullptr;
    c_pseudo_object& character = dynamics->apply_object_data(object_id, object_data);
    if (character.type != e_dynamic_object_type::character)
        return nullptr;
    link(*player, character);
    if (peer_id == network.own_peer_id)
    {
        local_player = &character;
        character.is_local_character = true;
    }
    update_character_controller(*this, character);
    dynamics->make_live_on_client(*this, character);
    return &character;
}

void c_scene::add_live_object(mm_network_api& network, c_pseudo_object& object)
{
    dynamics->make_live(*this, object);
    const mm_buffer data = pseudo_object_to_buffer(object);
    network.send_to_remote_peers<c_server_to_client_event_add_object>(object.id, data);
    if (!object.drill_rod)
        return;
    for (const c_env_vehicle_constraint& link : object.drill_rod->vehicle_constraints)
        network.send_to_remote_peers<c_server_to_client_event_component_drill_rod_constraint>(
            link.storage_constraint ? rod_link_new_rod : rod_link_add, object.id, link.vehicle_id, link.body_id,
            link.voxel_position, link.invert_alignment);
}

void c_scene::remove_pseudo_object(mm_network_api& network, const c_pseudo_object& object)
{
    for (const auto& peer : network.peers)
    {
        if (peer->character == &object)
            peer->character = nullptr;
    }
    for (const auto& player : network.players)
    {
        if (player->character == &object)
            player->character = nullptr;
    }
    network.departed_characters.remove_value(&object);
    if (local_player == &object)
        local_player = nullptr;
    map_data->leave_marks_of_object(object.id, object.get_position());
    dynamics->remove_object(*this, object.id);
}
