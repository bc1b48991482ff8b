// What a creature notices: things to look at, survivors, threats, prey, noises and objects to fetch.
#include "characters/character.h"
#include "environment/hazards/flares_and_lights.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "game/ai/creature_ai.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/wildlife_math.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

constexpr uint32_t hunter_flags = creature_is_predator | creature_is_zombie;

// The nearest object offered so far, within a range.
struct c_nearest_object
{
    explicit c_nearest_object(float range) : distance_squared(range * range) {}
    void offer(const c_pseudo_object& candidate, float candidate_distance_squared)
    {
        if (candidate_distance_squared >= distance_squared)
            return;
        object = &candidate;
        distance_squared = candidate_distance_squared;
    }

    const c_pseudo_object* object = nullptr;
    float distance_squared;
};

bool is_worth_fetching(const c_pseudo_object& object)
{
    constexpr uint32_t fresh_ticks = 120;
    using e_flare_state = c_scene_flare::e_state;
    if (!object.live->movable || object.live->movable->carrier)
        return false;
    if (object.is_flare())
        return e_flare_state(object.flare_state) == e_flare_state::waiting ||
               e_flare_state(object.flare_state) == e_flare_state::smouldering;
    if (object.type == e_dynamic_object_type::item)
        return object.time_alive < fresh_ticks &&
               get_item_definition(object.item.item).category == e_item_category::small;
    return object.type == e_dynamic_object_type::grenade || object.type == e_dynamic_object_type::glow_stick;
}

bool is_prey_of(const c_pseudo_object& object, const c_scene_object_creature& hunter)
{
    const c_scene_object_creature* const other = object.live->creature.get();
    return object.pseudo_health > 0 &&
           (object.live->character || (other && !other->has_flag(hunter.definition.flags & hunter_flags)));
}

bool can_see_prey(mm_physics_scene& physics, c_scene_object_creature& hunter, const c_pseudo_object& prey)
{
    // Every other ray goes to the head, which may show above a cover.
    const bool aims_at_head = std::exchange(hunter.aims_at_head, !hunter.aims_at_head) && prey.live->character;
    const mm_vec3d eye = mat4d_get_translation(hunter.get_transform() * mat4d_init_from_mat4(hunter.head_matrix));
    mm_ring_queue<mm_raycast_hit> hits;
    physics.raycast_all({eye, aims_at_head ? prey.live->character->get_head_position() : prey.get_position()}, hits);
    for (const mm_raycast_hit& hit : hits)
    {
        const uint32_t id = hit.object && hit.object->owner ? hit.object->owner->object_id : 0;
        if (id != hunter.id)
            return id == prey.id;
    }
    return true;
}

// Returns the nearest noise that is audible at the position, or null.
const c_scene_influence_sphere* find_audible_noise(const c_scene& scene, const mm_vec3d& position)
{
    const c_scene_influence_sphere* nearest = nullptr;
    for (const c_scene_influence_sphere& noise : scene.env_data->influence_spheres)
    {
        const double distance_squared = vec3d_distance_squared(noise.position, position);
        if (distance_squared < noise.radius_squared &&
            (!nearest || distance_squared < vec3d_distance_squared(nearest->position, position)))
            nearest = &noise;
    }
    return nearest;
}

void update_hunt(const c_scene& scene, c_scene_object_creature& hunter, const c_pseudo_object* prey)
{
    const c_scene_influence_sphere* const noise = !prey && hunter.alert_level < 1 && get_difficulty_settings().sharks
                                                      ? find_audible_noise(scene, hunter.get_position())
                                                      : nullptr;
    hunter.alert_level += prey || noise ? 1 : -1;
    hunter.set_target_id(prey ? prey->id : hunter.no_id);
    // One that a script leads notices its prey on the way, but leaves that way only when it begins to hunt.
    const bool is_led =
        hunter.behaviour_mode == e_creature_mode::go_to_point && hunter.alert_level < hunter.distracting_alert_level;
    if ((prey || noise) && !is_led)
        hunter.move_target = prey ? prey->get_position() : noise->position;
}

} // namespace

void update_creature_perception(c_scene& scene, mm_network_api& network, c_scene_object_creature& creature)
{
    using e_mode = e_creature_mode;
    const mm_vec3d position = creature.get_position();
    const mm_vec3 forward = -get_axis(creature.transform, 2);
    const bool is_hunter = g_is_server && creature.has_flag(hunter_flags);
    const bool hunts = is_hunter && get_difficulty_settings().sharks;
    const bool seeks_survivors = creature.has_flag(creature_finds_survivors) &&
                                 (creature.id + creature.owner.time_alive) % 1024 == 0 &&
                                 (creature.behaviour_mode == e_mode::idle || creature.behaviour_mode == e_mode::wander);
    const bool fetches =
        creature.has_flag(creature_fetches) && creature.behaviour_mode != e_mode::fetch && !creature.held_object;

    c_nearest_object sight(20), survivor(seeks_survivors ? 200 : 0), toy(fetches ? 10 : 0), prey(hunts ? 50 : 0);
    c_nearest_object threat(creature.has_flag(creature_is_very_shy) ? 100
                            : creature.has_flag(creature_is_shy)    ? 10
                                                                    : 0);
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        if (object == &creature.owner || (creature.held_object && object->id == creature.fetch_id))
            continue;
        const mm_vec3 offset = get_offset(position, object->get_position());
        const float distance_squared = vec3_length_squared(offset), ahead = vec3_dot(forward, offset);
        if (ahead > -5)
            sight.offer(*object, distance_squared);
        if (object->type == e_dynamic_object_type::character)
        {
            threat.offer(*object, distance_squared);
            if (object->char_type == e_char_type{1} && !object->survivor_discovered && distance_squared > 10 * 10)
                survivor.offer(*object, distance_squared);
        }
        if (distance_squared < toy.distance_squared && is_worth_fetching(*object))
            toy.offer(*object, distance_squared);
        if (distance_squared < prey.distance_squared && ahead > 0 && is_prey_of(*object, creature) &&
            can_see_prey(*scene.physics, creature, *object))
            prey.offer(*object, distance_squared);
    }

    creature.look_id = sight.object ? sight.object->id : creature.no_id;
    if (!g_is_server)
        return;
    if (survivor.object && survivor.object->id != creature.target_id)
    {
        creature.set_behaviour_mode(e_mode::bark);
        creature.set_target_id(survivor.object->id);
    }
    if (threat.object)
    {
        creature.set_behaviour_mode(e_mode::flee);
        creature.move_target = position + (position - threat.object->get_position()) * 100;
    }
    if (toy.object)
    {
        creature.set_behaviour_mode(e_mode::fetch);
        creature.fetch_id = toy.object->id;
    }
    if (!is_hunter || creature.held_object) // one that drags its prey keeps it as its target
        return;
    update_hunt(scene, creature, prey.object);
    if (creature.alert_level > 0)
        creature.send_state(network);
}
