// The live phase of a record: creating its scene objects, copying their state back each tick, and destroying them.
#include "characters/character_actions.h"
#include "environment/hazards/flares_and_lights.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "render/base/immediate_drawing.h"
#include "scene/scene.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/machinery/plants/oil_rig.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/sea_animals/animal.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/detach.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

// The environment's drill rod record outlives the rod's unloading and is saved separately.
static mm_shared_ptr<c_env_drill_rod> find_or_add_drill_rod(c_scene_emitter_registry& registry, uint32_t object_id)
{
    for (const mm_shared_ptr<c_env_drill_rod>& rod : registry.drill_rods)
    {
        if (rod && rod->pseudo_id == object_id)
            return rod;
    }
    return registry.drill_rods.emplace_back(new c_env_drill_rod);
}

static void update_drill_rod(c_env_drill_rod& rod, uint32_t object_id, const c_scene_object_movable& movable)
{
    const double end = movable.size.z / 2;
    rod.pseudo_id = object_id;
    rod.body = movable.body;
    rod.segments = movable.segment_count;
    rod.p1 = movable.transform * mm_vec3d{0, 0, -end};
    rod.p2 = movable.transform * mm_vec3d{0, 0, end};
}

// Chooses the vehicle body that a held rod moves with on the clients.
static void update_rod_ground(const c_env_drill_rod& rod, c_scene_object_movable& movable)
{
    movable.motion.ground = {};
    uint32_t highest_rank = 0;
    for (const c_env_vehicle_constraint& link : rod.vehicle_constraints)
    {
        const c_scene_vehicle_component_oil_rig* const rig = link.component ? link.component->as_oil_rig() : nullptr;
        if (!rig || !rig->body->physics_object || rig->get_rod_rank() < highest_rank)
            continue;
        highest_rank = rig->get_rod_rank();
        movable.motion.ground = {link.vehicle_id, rig->body->get_index(),
                                 vec3_init_from_vec3d(mat4d_inverse_transform_point(
                                     rig->body->physics_object->transform, movable.get_position()))};
    }
}

void c_pseudo_object::spawn_scene_objects(c_scene& scene)
{
    if (live)
        destroy_scene_objects(scene);
    live = std::make_unique<c_pseudo_object_live>(scene, *this);
    copy_state_from_live();

    if (is_material() && g_is_server)
    {
        material_piece = scene.env_data->add_object_point(get_position(), this);
        material_piece->resource_type = is_known_material(item.uses) ? static_cast<uint32_t>(item.uses) : 0;
    }
    if (type == e_dynamic_object_type::drill_rod)
    {
        if (!drill_rod)
            drill_rod = find_or_add_drill_rod(*scene.env_data, id);
        drill_rod->destroy = false;
        update_drill_rod(*drill_rod, id, *live->movable);
    }
}

c_scene_object_character* c_pseudo_object::get_character() const
{
    return live ? live->character.get() : nullptr;
}

uint32_t c_pseudo_object::get_leader_to_save() const
{
    const c_scene_object_character* const character = get_character();
    const bool is_following = character && character->is_following();
    return is_following ? find_chain_head(*character)->record->id : awaited_leader_id;
}

uint32_t c_pseudo_object::get_left_vehicle_to_save() const
{
    const c_scene_object_character* const character = get_character();
    return character && character->is_player() ? character->get_support().vehicle_id : left_vehicle_id;
}

// The record keeps its links, so that the character is attached again when it returns.
static void remove_character_from_world(c_scene& scene, c_scene_object_character& character)
{
    const c_character_attach_state links = character.record->attach_state;
    dismiss_followers(*scene.physics, character);
    detach_character_from_all(scene, character);
    character.record->attach_state = links;
    character.destroy_physics(*scene.physics);
}

void c_pseudo_object::destroy_scene_objects(c_scene& scene)
{
    detach_all_from({c_detach_target::object, id},
                    is_marked_for_removal() ? e_removal::permanent : e_removal::temporary, *scene.dynamics,
                    *scene.physics);
    if (drill_rod)
        drill_rod->body = nullptr;
    if (material_piece) // the registry lists it until its next update
        std::exchange(material_piece, nullptr)->object = nullptr;
    if (live && live->character)
        remove_character_from_world(scene, *live->character);
    if (live && live->animal)
        live->animal->destroy_body(*scene.physics);
    if (live && live->creature)
        live->creature->destroy_physics(*scene.physics);
    if (live && live->movable)
        live->movable->release_physics(*scene.physics);
    live.reset();
}

void c_pseudo_object::set_drill_segments(c_scene& scene, uint32_t count)
{
    if (type != e_dynamic_object_type::drill_rod)
        return;
    drill_segments = clamped(count, 1u, max_drill_segments);
    if (drill_rod)
        drill_rod->segments = drill_segments;
    if (live) // a body's shape can't be changed, so it is rebuilt
        spawn_scene_objects(scene);
}

void c_pseudo_object::tick(c_scene& scene, mm_network_api& network)
{
    ++time_alive;
    if (lifespan != 0 && time_alive > lifespan)
        mark_for_removal();
    update_fuse(network);

    live->update(scene, network);
    copy_state_from_live();

    if (material_piece)
        material_piece->position = get_position();
    if (drill_rod && live->movable)
    {
        update_drill_rod(*drill_rod, id, *live->movable);
        if (g_is_server)
            update_rod_ground(*drill_rod, *live->movable);
        if (drill_rod->destroy)
            mark_for_removal();
    }
}

// Fires the one-shot action of chaff, a grenade or a volcanic rock. Runs before the record takes its body's new
// velocity.
void c_pseudo_object::update_fuse(mm_network_api& network)
{
    constexpr uint32_t arming_ticks = 30, grenade_ticks = 180, max_rock_ticks = 1800;
    constexpr float chaff_cloud_ticks = 360, rock_impact_speed = 5;
    if (fuse_fired || time_alive <= arming_ticks)
        return;
    if (type == e_dynamic_object_type::chaff)
    {
        fuse_fired = marked_for_removal = true;
        if (g_is_server)
            network.send_to_all<c_server_to_client_event_spawn_chaff>(get_position(), chaff_cloud_ticks);
    }
    else if (type == e_dynamic_object_type::grenade && g_is_server && time_alive > grenade_ticks)
    {
        fuse_fired = true;
        network.send_to_all<c_server_to_client_event_detonate_grenade>(id);
    }
    else if (type == e_dynamic_object_type::volcanic_rock &&
             (time_alive > max_rock_ticks ||
              vec3_distance(live->get_body()->linear_velocity, movable_velocity) > rock_impact_speed))
    {
        fuse_fired = marked_for_removal = true;
        if (g_is_server)
            network.send_to_all<c_server_to_client_event_spawn_explosion>(get_position(), movable_scale * 10, 1.0f);
    }
}

void c_pseudo_object::copy_state_from_live()
{
    using e_flare_state = c_scene_flare::e_state;

    live->get_local_bounds(bounds);
    if (live->animal || live->creature)
        transform = live->get_scene_object()->transform;
    if (const c_scene_object_character* const character = live->character.get())
    {
        transform = character->transform;
        char_orientation = {character->look_yaw, character->look_pitch};
        char_tail_offset = character->tail_offset;
    }
    if (const c_scene_object_movable* const movable = live->movable.get())
    {
        transform = movable->transform;
        movable_velocity = movable->body->linear_velocity;
        if (!movable->body->is_asleep && movable_velocity == mm_vec3())
            movable_velocity.y = -movable->body->gravity / ticks_per_second; // only an object at rest has no velocity
    }
    if (const mm_shared_ptr<c_scene_fire_source>& fire = live->fire)
    {
        transform.columns[3].xyz = fire->position;
        is_fire_lit = fire->is_lit;
        fire_magnitude = fire->magnitude;
        is_explosion_detonated = fire->is_explosion_detonated;
    }
    if (const mm_shared_ptr<c_scene_flare>& flare = live->flare)
    {
        if (e_flare_state(flare_state) == e_flare_state::igniting && flare->state == e_flare_state::waiting)
            flare->state = e_flare_state::igniting;
        flare_state = static_cast<int32_t>(flare->state);
        if (flare->state == e_flare_state::spent)
            mark_for_removal();
    }
    if (live->light && lifespan > 0)
        live->light->intensity = max(1 - static_cast<float>(time_alive) / static_cast<float>(lifespan), 0.0f);
}

// ---- The debug view ----

static void draw_character_debug(const c_scene_object_character& character, mm_immediate_drawing& drawing,
                                 const mm_camera& camera)
{
    const mm_vec3d& position = character.get_position();
    drawing.draw_line(camera, position, position + vec3d_init_from_vec3(character.velocity), {0, 255, 255, 255});
    drawing.draw_line_transformed(camera, character.get_look_frame(), {}, {0, 0, 1}, {0, 0, 255, 255});
    for (const c_follow_waypoint& waypoint : character.follow.waypoints)
        drawing.draw_box_sized(camera, make_rigid_transform(waypoint.position, {}), {0.1, 0.1, 0.1}, {0, 255, 0, 255});
    for (const c_character_debug_line& line : character.debug_lines)
        drawing.draw_line(camera, line.from, line.to, std::bit_cast<mm_color8>(line.color));
}

void c_pseudo_object::debug_draw(mm_immediate_drawing& drawing, const mm_camera& camera, uint32_t flags) const
{
    constexpr uint32_t show_bounds = 0x1000, show_living_things = 0x200;
    constexpr mm_color8 red = {255, 0, 0, 255}, yellow = {255, 255, 0, 255}, green = {0, 255, 0, 255};
    if (flags & show_bounds)
        drawing.draw_box(camera, {},
                         state == e_pseudo_object_state::live      ? green
                         : state == e_pseudo_object_state::dormant ? red
                                                                   : yellow,
                         get_world_bounds());
    if (!(flags & show_living_things) || !live)
        return;
    if (live->character)
        draw_character_debug(*live->character, drawing, camera);
    if (live->animal)
        live->animal->draw_debug(camera, drawing);
    if (live->creature)
        live->creature->debug_draw(camera, drawing);
}
