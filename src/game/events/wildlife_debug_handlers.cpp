// The debug menu's commands that spawn wildlife in front of the local player.
#include "characters/character.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "game/events/game_to_logic_handlers.h"
#include "network/network_api.h"
#include "network/requests/world_requests.h"
#include "scene/scene.h"
#include "wildlife/fish/fish_species.h"

// Returns the point 5 m ahead of the local player's eyes, moved by `offset`, or nothing without a local player.
static std::optional<mm_vec3d> get_debug_spawn_point(const c_scene& scene, const mm_vec3& offset)
{
    const c_scene_object_character* const character = scene.get_local_character();
    if (!character)
        return std::nullopt;
    return character->get_head_position() + character->get_look_frame().columns[2].xyz * 5 +
           vec3d_init_from_vec3(offset);
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_spawn_animal& event)
{
    if (const std::optional<mm_vec3d> point = get_debug_spawn_point(session.scene, {0, 10, 0}))
        record_sender<c_client_to_server_request_debug_spawn_animal>()(
            session.network.requests, make_rigid_transform(*point, {}), event.kind, event.size);
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_spawn_creature& event)
{
    if (const std::optional<mm_vec3d> point = get_debug_spawn_point(session.scene, event.offset + mm_vec3{0, 5, 0}))
        record_sender<c_client_to_server_request_spawn_creature>()(
            session.network.requests, make_rigid_transform(*point, {}), event.kind, event.scale);
}

void apply_event(const c_session& session, const c_event_game_to_logic_debug_spawn_fish&)
{
    const auto species = static_cast<int32_t>(mm_rand() % std::ssize(fish_species_table));
    if (const std::optional<mm_vec3d> point = get_debug_spawn_point(session.scene, {0, 10, 0}))
        record_sender<c_client_to_server_request_spawn_fish>()(session.network.requests, species, *point,
                                                               mm_vec3{0, 0, 1}, 1.0f);
}
