// Applies the server's events about fish, sea animals and creatures.
#include "game/events/wildlife_event_handlers.h"
#include "audio/sound_bank.h"
#include "characters/character.h"
#include "environment/particles/particle_manager.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "game/characters/attachments.h"
#include "game/characters/survival.h"
#include "game/events/event_handlers.h"
#include "network/events/character_events.h"
#include "network/events/vehicle_events.h"
#include "network/events/wildlife_events.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/fish/fish.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/wildlife_actions.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

void apply_event(const c_session& session, c_server_to_client_event_set_wildlife_enabled& event)
{
    c_scene& scene = session.scene;
    if (event.enabled && !scene.wildlife->active)
        scene.wildlife->load_models(scene);
    else if (!event.enabled && scene.wildlife->active)
        scene.wildlife->unload_models(*scene.physics);
}

// ---- Fish ----

void apply_event(const c_session& session, c_server_to_client_event_spawn_fish& event)
{
    session.scene.wildlife->add_fish(event.fish_kind, event.position, event.target_heading, event.scale);
}

void apply_event(const c_session& session, c_server_to_client_event_despawn_fish& event)
{
    session.scene.wildlife->remove_fish(*session.scene.physics, event.fish_uid);
}

void apply_event(const c_session& session, c_server_to_client_event_sync_fish& event)
{
    c_fish* const fish = session.scene.wildlife->find_fish(event.fish_uid);
    if (!fish)
        return;
    fish->set_state(e_fish_state(event.behaviour_state));
    fish->turn_factor = event.turn_factor;
    fish->door_stuck = event.door_stuck;
    fish->target_heading = event.target_heading;
    fish->scare_timer = event.scare_timer;
    fish->jump_timer = event.jump_timer;
    fish->out_of_water_timer = event.out_of_water_timer;
}

void apply_event(const c_session& session, c_server_to_client_event_set_wildlife_motion_state& event)
{
    if (c_fish* const fish = session.scene.wildlife->find_fish(event.fish_id))
        fish->mesh_state.snapshots.add(event.tick, make_rigid_transform(event.position, event.rotation));
}

void apply_event(const c_session& session, c_server_to_client_event_damage_fish& event)
{
    c_fish* const fish = session.scene.wildlife->find_fish(event.fish_uid);
    if (!fish)
        return;
    emit_blood_effect(session, fish->transform * vec3d_init_from_vec3(event.impact_point), event.impact_direction,
                      event.damage, event.kill ? 5 * fish->get_length() : 1, fish->submersion >= 1);
    fish->set_state(e_fish_state::dead);
    if (event.kill)
        session.scene.wildlife->remove_fish(*session.scene.physics, event.fish_uid);
}

// ---- Sea animals and creatures ----

void damage_wildlife(const c_session& session, const c_server_to_client_event_damage_character& event)
{
    const mm_vec3d point = vec3d_init_from_vec3(event.impact_point);
    if (c_scene_object_creature* const creature = session.scene.dynamics->find_creature(event.character_id))
    {
        emit_blood_effect(session, creature->transform * point, event.impact_direction, event.damage, 1,
                          creature->submersion >= 1);
        creature->direct_damage -= event.damage;
    }
    c_scene_object_animal* const animal = session.scene.dynamics->find_animal(event.character_id);
    if (!animal)
        return;
    emit_blood_effect(session, animal->transform * point, event.impact_direction, event.damage,
                      max(std::log10(animal->get_size()), 1.0f), animal->submersion >= 1);
    animal->take_damage(event.damage);
}

void apply_event(const c_session& session, c_server_to_client_event_set_shark_state& event)
{
    c_scene_object_animal* const animal = session.scene.dynamics->find_animal(event.object_id);
    if (!animal)
        return;
    animal->target_forward = event.target_forward;
    animal->target_location = event.target_location;
    animal->state = e_animal_state(event.state);
}

// Stands a character that lay on the ground, and so may be partly in it, on what is just above or below its middle.
static void stand_on_ground(mm_physics_scene& physics, c_scene_object_character& character)
{
    const mm_vec3d position = character.get_position(), reach = {0, c_scene_object_character::half_height, 0};
    mm_ring_queue<mm_raycast_hit> hits;
    physics.raycast_all_solid({position + reach, position - reach}, hits);
    for (const mm_raycast_hit& hit : hits)
    {
        const e_physics_user kind = hit.object && hit.object->owner ? hit.object->owner->kind : e_physics_user::none;
        if (kind == e_physics_user::character || kind == e_physics_user::animal || kind == e_physics_user::creature)
            continue;
        character.set_position(physics, hit.point + reach);
        return character.reset_network_positions();
    }
}

void apply_event(const c_session& session, c_server_to_client_event_set_animal_dragging& event)
{
    constexpr float bite_rate = -1200; // health per second, for one tick
    c_scene& scene = session.scene;
    c_scene_object* const prey = scene.dynamics->find_live_object(event.dragged_id);
    c_scene_object_character* const character = prey ? prey->as_character() : nullptr;
    if (c_scene_object_creature* const creature = session.scene.dynamics->find_creature(event.dragger_id))
    {
        if (!event.dragging)
        {
            c_scene_object_character* const released =
                creature->held_object ? creature->held_object->as_character() : nullptr;
            release_from_carrying_creature(*scene.physics, *creature);
            if (released)
                stand_on_ground(*scene.physics, *released);
        }
        else if (character)
        {
            get_up(session, *character);
            creature_carry_character(scene, *creature, *character);
        }
    }
    c_scene_object_animal* const animal = session.scene.dynamics->find_animal(event.dragger_id);
    if (!animal)
        return;
    if (!event.dragging)
        release_from_carrying_animal(*scene.physics, *animal);
    else if (animal->hunts_vehicles())
    {
        if (c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(event.dragged_id))
            animal_drag_vehicle(*scene.physics, *animal, event.dragged_id, *vehicle);
    }
    else if (character)
    {
        character->damage_rates[damage_rate_dragged] = bite_rate;
        get_up(session, *character);
        animal_carry_character(scene, *animal, *character);
    }
}

void apply_event(const c_session& session, c_server_to_client_event_launch_animal_from_perch& event)
{
    if (c_pseudo_object* const record = session.scene.dynamics->find_object(event.object_id))
        record->is_animal_perch = false;
    if (c_scene_object_animal* const animal = session.scene.dynamics->find_animal(event.object_id))
        animal->launch_from_perch(*session.scene.physics);
}

void apply_event(const c_session& session, c_server_to_client_event_sync_creature_state& event)
{
    if (c_scene_object_creature* const creature = session.scene.dynamics->find_creature(event.object_id))
        creature->apply_state(event);
}

void apply_event(const c_session& session, c_server_to_client_event_play_creature_sfx& event)
{
    static constexpr struct
    {
        float range, gain, priority;
    } playback_by_kind[] = {{60, 0.8f, 0.6f}, {40, 0.4f, 0.4f}, {40, 0.6f, 0.5f}};

    c_scene_object_creature* const creature = session.scene.dynamics->find_creature(event.object_id);
    if (!creature)
        return;
    const std::vector<int32_t>& sounds = creature->definition.get_sounds(e_creature_sound(event.sound_kind));
    if (event.sound_index >= sounds.size())
        return;
    const auto& playback = playback_by_kind[event.sound_kind];
    const float pitch =
        lerp(1.2f, 0.8f, inverse_lerp_clamped(creature->scale, 0.5f, 2.0f)) + random_range_f32(-0.1f, 0.1f);
    creature->sound = session.scene.positional_audio->play(
        session.scene.sound_bank->get_slot(static_cast<uint32_t>(sounds[event.sound_index])), creature->get_position(),
        2, playback.range, playback.gain, pitch, playback.priority);
}
