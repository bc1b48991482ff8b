// Requests to spawn animals, creatures and fish, and to pet a creature.
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "game/requests/request_handlers.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "scene/scene.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static mm_mat4d make_level_swimming_pose(const mm_vec3d& position)
{
    mm_mat4d pose;
    mat4d_set_rotation_z(pose, pi_f64 / 2);
    mat4d_get_translation(pose) = position;
    return pose;
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_debug_spawn_animal& request)
{
    c_pseudo_object_table& objects = *session.scene.dynamics;
    const auto kind = e_animal_descriptor_type(request.animal_kind);
    const bool is_kraken = kind == e_animal_descriptor_type::kraken;
    const bool is_megalodon =
        kind == e_animal_descriptor_type::shark && request.scale > c_scene_object_animal::megalodon_scale;
    // There is only one of each monster.
    for (const c_pseudo_object* const object : objects.live_objects)
    {
        const c_scene_object_animal* const animal = object->live->animal.get();
        if (animal && ((is_kraken && animal->is_kraken()) || (is_megalodon && animal->is_megalodon())))
            return;
    }

    const mm_mat4d placement = request.transform;
    const mm_vec3d position = limit_position(mat4d_get_translation(placement));
    for (const float escort_scale : {0.5f, 1.0f, 1.5f})
    {
        const mm_vec3d offset = {random_range_f32(-100, 100), 0, random_range_f32(-100, 100)};
        if (is_megalodon)
            objects.spawn_animal(escort_scale, make_level_swimming_pose(position + offset), request.animal_kind);
    }
    objects.spawn_animal(request.scale, is_kraken ? placement : make_level_swimming_pose(position),
                         request.animal_kind);
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_spawn_creature& request)
{
    session.scene.dynamics->spawn_creature(request.scale, request.transform, request.creature_type);
}

void handle_request(const c_session& session, mm_network_peer&, c_client_to_server_request_spawn_fish& request)
{
    session.scene.wildlife->spawn_fish(session.network, request.fish_kind, limit_position(request.position),
                                       request.target_heading, request.scale);
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_pet_creature& request)
{
    c_scene_object* const object = session.scene.dynamics->find_live_object(request.creature_id);
    c_scene_object_creature* const creature = object ? object->as_creature() : nullptr;
    if (!creature || !creature->has_flag(creature_can_be_petted) || !(creature->owner.pseudo_health > 0) ||
        !sender.character)
        return;
    const e_creature_mode mode = creature->behaviour_mode;
    if (mode != e_creature_mode::idle && mode != e_creature_mode::wander && mode != e_creature_mode::follow)
        return;
    creature->set_behaviour_mode(e_creature_mode::petted);
    creature->set_target_id(sender.character->id);
    creature->send_state(session.network);
}
