#include "game/characters/character_system.h"

#include "characters/character_actions.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "game/ai/seat_pilot.h"
#include "game/characters/attachments.h"
#include "game/characters/carrying.h"
#include "game/characters/equipment.h"
#include "game/characters/following.h"
#include "game/characters/harm_report.h"
#include "game/characters/held_line.h"
#include "game/characters/local_player.h"
#include "game/characters/survival.h"
#include "game/characters/walking.h"
#include "game/game_logic.h"
#include "game/interaction/interaction.h"
#include "network/events/character_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "physics/joints/physics_constraint.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/solid_ray.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// Scripts may add objects while it runs.
template <class function> void for_each_live_character(const c_scene& scene, function visit)
{
    for (uint32_t i = 0; i < scene.dynamics->live_objects.size(); ++i)
    {
        if (c_scene_object_character* const character = scene.dynamics->live_objects[i]->get_character())
            visit(*character);
    }
}

// Returns the vehicle body that a reported position is relative to, or null if there is none here.
mm_physics_scene_object* find_carrier(const c_scene& scene, const c_network_position& reported)
{
    const c_scene_vehicle* const vehicle =
        reported.vehicle_id != 0 ? scene.local_vehicles->find_vehicle(reported.vehicle_id) : nullptr;
    return vehicle && reported.body_index < vehicle->bodies.size()
               ? vehicle->bodies[reported.body_index]->physics_object
               : nullptr;
}

// Returns where a reported position will be after `seconds`, or nothing if its vehicle isn't loaded here.
std::optional<mm_vec3d> resolve_network_position(const c_scene& scene, const c_network_position& reported,
                                                 float seconds)
{
    if (reported.vehicle_id == 0)
        return reported.position;
    const mm_physics_scene_object* const body = find_carrier(scene, reported);
    if (!body)
        return std::nullopt;
    const mm_vec3d offset = mat4d_transform_vector(body->transform, reported.position);
    return body->transform.columns[3].xyz + offset +
           vec3d_init_from_vec3(body->get_point_velocity(vec3_init_from_vec3d(offset)) * seconds);
}

// Returns the present place on the path, as its vehicles carry it within this time.
std::optional<mm_vec3d> resolve_network_path(const c_scene& scene, const c_network_path& path, float seconds)
{
    const std::optional<mm_vec3d> to = resolve_network_position(scene, path.get_next(), seconds);
    if (!to)
        return to;
    return lerp(resolve_network_position(scene, path.get_previous(), seconds).value_or(*to), *to, path.get_share());
}

// A character that moves with a vehicle would keep pushing it with the vehicle's own last movement, and a parked car
// would shake. So the two don't collide: the character's own process has kept them apart.
void pass_through_carrier(mm_physics_scene& physics, const c_scene_object_character& character,
                          mm_physics_scene_object* carrier)
{
    mm_physics_scene_object* const body = character.get_body();
    if (!body->ignored.empty() && body->ignored.back() != carrier)
        physics.clear_ignore_collision_checks(body);
    if (carrier && (body->ignored.empty() || body->ignored.back() != carrier))
        physics.set_ignore_collision_check(body, carrier, true);
}

// Moves another player's character along its reported positions. It stops at the newest one if no further report
// arrives. After a teleport or a gap in the reports it jumps there, since a fast capsule would fling what it
// hits.
void follow_network_positions(const c_character_context& context, c_scene_object_character& character)
{
    constexpr double max_step_change = 0.05; // meters per tick; 3 m/s

    character.network_path.advance();
    if (character.is_seated() || character.is_held())
        return;
    if (g_is_server)
        pass_through_carrier(context.physics, character,
                             find_carrier(context.scene, character.network_path.get_next()));
    // A driven body arrives at the end of the coming step, when its vehicle has moved on.
    const float seconds = character.is_on_ladder() ? 0 : 1 / ticks_per_second;
    const std::optional<mm_vec3d> start = resolve_network_path(context.scene, character.network_path, 0);
    if (!start)
        return;
    mm_vec3d position = *resolve_network_path(context.scene, character.network_path, seconds);
    const mm_vec3d carrier_step = position - *start;
    // Reports from before it took the ladder still arrive. Held beside the ladder, it would strain the joint, which
    // flings it and heels the boat.
    if (character.is_on_ladder() && character.ladder.segment->object)
        position = find_place_on_ladder(*character.ladder.segment, position);
    const mm_vec3d step_change = position - character.get_position() - character.network_step;
    const double excess = vec3d_length(step_change) / max_step_change;
    character.network_step += step_change / max(excess, 1.0);
    character.glide_to(context.physics, position, carrier_step, /*is_jump*/ excess > 1);
}

void update_shelter(const c_character_context& context, c_scene_object_character& character)
{
    constexpr uint32_t interval = 15; // ticks; the ray is long, and wetness changes slowly
    constexpr float rain_speed = 10;  // m/s
    constexpr double reach = 10000;

    const mm_vec3d position = character.get_position();
    if (!character.is_simulated_here() || (character.record->time_alive + character.record->id) % interval != 0)
        return;
    character.is_sheltered = false;
    if (get_rain_at(context.scene, position) <= 0.1f)
        return;
    const mm_vec3 upwind =
        vec3_normalized(mm_vec3{0, rain_speed, 0} - context.scene.weather->sample(position).wind_velocity);
    mm_raycast_hit hit;
    character.is_sheltered = cast_character_ray(context.physics, character,
                                                {position, position + vec3d_init_from_vec3(upwind) * reach}, hit);
}

void move_to(const c_character_context& context, c_scene_object_character& character, const mm_vec3d& position)
{
    character.set_position(context.physics, position);
    character.clear_velocity(context.physics);
    character.reset_network_positions();
    character.record->transform = character.transform;
    if (character.is_local)
        send_record<c_client_to_server_request_set_authoritative_transform>(context.network.requests, position,
                                                                            position, 0u, 0u);
}

// Returns a character that a heavy vehicle has pushed through the ground to the surface, or onto that vehicle.
void return_from_underground(const c_character_context& context, c_scene_object_character& character)
{
    constexpr uint32_t interval = 30;      // ticks
    constexpr double highest_vehicle = 30; // meters
    if (!character.is_simulated_here() || character.is_grounded || character.is_seated() || character.is_held() ||
        character.is_on_ladder() || character.is_ragdoll ||
        (character.record->time_alive + character.record->id) % interval != 0)
        return;
    mm_vec3d position = character.get_position();
    const std::optional<double> ground =
        find_ground_above(context.physics, position, context.scene.tiles->compute_sea_floor_height(position));
    if (!ground)
        return;
    position.y = *ground;
    mm_ring_queue<mm_raycast_hit> hits;
    context.physics.raycast_all_solid({position + mm_vec3d{0, highest_vehicle, 0}, position}, hits);
    for (const mm_raycast_hit& hit : hits)
    {
        const c_physics_user_record* const owner = hit.object ? hit.object->owner : nullptr;
        if (owner && (owner->kind == e_physics_user::vehicle_body || owner->kind == e_physics_user::component))
            position.y = max(position.y, hit.point.y);
    }
    position.y += c_scene_object_character::half_height;
    move_to(context, character, position);
}

// Puts a character that has just arrived on the ground or on the sea, once the tile below it has its collision.
void snap_to_ground(const c_character_context& context, c_scene_object_character& character)
{
    mm_vec3d position = character.get_position();
    const c_pseudo_data_tile* const tile = context.scene.tiles->find_tile_at(position);
    if (tile && !tile->is_simulating())
        return;
    --character.ground_snap_ticks;

    mm_ring_queue<mm_raycast_hit> hits;
    context.physics.raycast_all_solid({position + mm_vec3d{0, 800, 0}, position - mm_vec3d{0, 100, 0}}, hits);
    const auto ground = std::find_if(hits.begin(), hits.end(),
                                     [](const mm_raycast_hit& hit) {
                                         return !hit.object || !hit.object->owner ||
                                                hit.object->owner->kind != e_physics_user::character;
                                     });
    if (ground != hits.end())
        position.y = ground->point.y + c_scene_object_character::half_height;
    position.y = max<double>(position.y, context.scene.ocean->get_surface_height(position));

    move_to(context, character, position);
}

// The ground stops a player who climbs down to it, and the ceiling one who climbs into a low loft. If they go on, they
// let go.
void leave_ladder_at_stop(const c_character_context& context, c_scene_object_character& character)
{
    constexpr uint32_t min_ticks = 15; // of which half are the last step down
    if (!character.is_local || !character.is_on_ladder() || character.is_leaving_ladder ||
        character.ladder_stop_ticks < min_ticks)
        return;
    constexpr float speed = 10;
    mm_vec3 letting_go = {0, speed, 0};
    if (character.ladder_speed * get_ladder_axis(character).y > 0)
    {
        character.ladder_stop_ticks = 0;
        if (find_landings_below_ceiling(context.physics, character).empty())
            return;
        letting_go = -character.tail_offset * speed;
    }
    character.is_leaving_ladder = true;
    send_record<c_client_to_server_request_detach_from_ladder>(context.network.requests, character.record->id,
                                                               letting_go);
}

// Asks for the character to be pushed off its ladder, in the look direction, when it has reached either end.
void leave_ladder_at_ends(const c_character_context& context, c_scene_object_character& character)
{
    constexpr float end_margin = 0.1f;
    constexpr float exit_velocity = 400;

    if (!character.is_on_ladder() || character.is_leaving_ladder ||
        std::abs(character.ladder_constraint->get_value()) <= character.ladder.segment->reach / 2 - end_margin)
        return;
    const mm_vec3 axis = vec3_init_from_vec3d(get_ladder_axis(character));
    mm_vec3 direction = vec3_init_from_vec3d(character.get_look_frame().columns[2].xyz);
    direction.y = max(direction.y, 0.0f);
    direction -= axis * vec3_dot(direction, axis);
    if (vec3_length_squared(direction) < 0.01f) // it looks along the ladder
        direction = -character.tail_offset;

    character.is_leaving_ladder = true;
    const mm_vec3 exit = vec3_normalized(direction) * exit_velocity;
    if (character.is_local)
        send_record<c_client_to_server_request_detach_from_ladder>(context.network.requests, character.record->id,
                                                                   exit);
    else
        context.network.send_to_all<c_server_to_client_event_detach_character_from_ladder>(c_pseudo_object::no_peer,
                                                                                           character.record->id, exit);
}

void count_in_player_sensors(const c_scene& scene, const c_scene_object_character& character)
{
    const auto& compartment = character.compartment;
    scene.env_data->count_character(static_cast<uint32_t>(character.char_type), character.get_position(),
                                    compartment.vehicle_id, compartment.body_id, compartment.index);
}

void update_incapacitation_timer(const c_character_context& context, c_scene_object_character& character)
{
    c_pseudo_object& record = *character.record;
    const bool is_counting_down = record.pseudo_health <= 0;
    if (is_counting_down && context.scene.logic_step_count % get_revival_tick_interval(context.scene, character) != 0)
        return;
    const int32_t before = clamped(record.pseudo_incapacitated_ticks, 0, c_pseudo_object::unharmed_ticks);
    // A player's own process decides when their time is up: the others see the helpers' places with a delay.
    const int32_t least = character.is_player() && !character.is_simulated_here() ? min(before, 1) : 0;
    record.pseudo_incapacitated_ticks =
        clamped(before + (is_counting_down ? -1 : 1), least, c_pseudo_object::unharmed_ticks);
    if (is_counting_down && character.is_local && before > 0 && record.pseudo_incapacitated_ticks % 60 == 0)
        send_character_health(context, character);
    if (before == 0 || record.pseudo_incapacitated_ticks != 0 || !character.is_simulated_here() ||
        context.local_player.respawn_requested)
        return;
    for (uint32_t slot = 0; slot < c_character_inventory::outfit_slot; ++slot)
        drop_item(context, record, slot);
}

void update_parachute(const c_character_context& context, c_scene_object_character& character)
{
    constexpr float opening_per_tick = 0.025f;

    c_pseudo_object& record = *character.record;
    const bool wears_parachute = record.inventory.get_outfit_item().item == c_item_data::inventory_outfit_parachute;
    character.air_control = 0.1f - (wears_parachute ? record.parachute_factor * 0.09f : 0);
    character.is_parachute_deployed = record.is_parachute_open && record.is_parachute_active;
    if (character.is_local && character.is_parachute_deployed)
    {
        mm_physics_scene_object* const body = character.get_body();
        const mm_vec3 drag = body->linear_velocity.y < 0 ? -body->linear_velocity : mm_vec3();
        const mm_vec3 wind = context.scene.weather->sample(character.get_head_position()).wind_velocity;
        context.physics.set_impulse(body, (drag + wind * 0.1f) * (record.parachute_factor * ticks_per_second), {},
                                    true);
    }
    else if (character.is_local && record.is_parachute_open)
        set_parachute_open(context, record, false);

    record.parachute_factor = clamped(
        record.parachute_factor + (record.is_parachute_open ? opening_per_tick : -opening_per_tick), 0.0f, 1.0f);
    character.parachute_sound.update(record.is_parachute_open, character.get_position(), record.parachute_factor);
}

// Lets the character of a player who has left sleep while it stays where it is. Returns whether it sleeps in this tick.
bool update_rest(const c_character_context& context, const c_scene_object_character& character)
{
    constexpr uint32_t update_interval = 64; // ticks, to notice rising water or a door that opens below it
    constexpr float max_speed = 0.1f;

    mm_physics_scene_object& body = *character.get_body();
    const bool is_update_due = (context.network.network_tick + character.record->id) % update_interval == 0;
    const bool is_free = character.action_state == e_character_action::free && !character.is_on_ladder() &&
                         !character.carried_object && !character.has_move_target;
    const bool is_still = character.is_grounded && character.ground.vehicle_id == 0 && character.submersion == 0 &&
                          vec3_length(body.linear_velocity) < max_speed &&
                          (character.ragdoll.empty() || character.ragdoll.links[0].body->is_asleep);
    const bool is_harmed = character.direct_damage != 0 ||
                           std::ranges::any_of(character.damage_rates, [](float rate) { return rate != 0; });
    const bool rests = g_is_dedicated_server && has_player_left(*character.record) && !is_update_due && is_free &&
                       is_still && !is_harmed;
    if (rests && !body.is_asleep)
    {
        body.stays_awake = false;
        context.physics.put_to_sleep(&body);
    }
    else if (!rests && !std::exchange(body.stays_awake, true))
        context.physics.set_activate(&body);
    return rests;
}

} // namespace

void c_character_system::prepare_characters(const c_character_context& context)
{
    update_local_player(context);
    for_each_live_character(
        context.scene,
        [&](c_scene_object_character& character)
        {
            if (update_rest(context, character))
                return;
            prepare_held_equipment(context, character);
            if (!character.is_wardrobe &&
                character.visual_data.special_outfit_mesh != character.record->visual_data.special_outfit_mesh)
                character.load_outfit_models(*context.scene.skeletons);
            if (character.is_driven)
                follow_network_positions(context, character);
            if (g_is_server && character.record->is_ai && character.seat && character.record->pseudo_health > 0)
                update_ai_seat_pilot(context.scene, context.network, character,
                                     context.local_player.vehicle_render_mode ? context.local_player.debug_flags : 0);
            update_shelter(context, character);
            return_from_underground(context, character);
            if (character.ground_snap_ticks > 0)
                snap_to_ground(context, character);
        });
    if (context.logic.is_map_minimised)
        update_interaction_prompt(context);
    update_local_view(context);
}

void c_character_system::apply_vehicle_contacts(const c_scene& scene)
{
    for (const c_vehicle_contact_effect& contact : scene.local_vehicles->contact_effects)
    {
        const c_physics_user_record* const owner = contact.object->owner;
        c_scene_object_character* const character = owner && owner->kind == e_physics_user::character
                                                        ? scene.dynamics->find_character(owner->object_id)
                                                        : nullptr;
        if (!character || !character->is_hit(contact.object))
            continue;
        float& impact = character->damage_rates[damage_rate_impact];
        if (contact.kind == e_contact_effect::blade)
        {
            const float strength = inverse_lerp_clamped(std::abs(contact.value), contact.harmless_blade_speed, 10.0f);
            impact = min(impact, -10000 * strength * strength);
        }
        else if (contact.kind == e_contact_effect::injury)
            impact = -contact.value;
        else
            character->damage_rates[damage_rate_burning] = -contact.value;
    }
}

void c_character_system::update_characters(const c_character_context& context)
{
    health_sync_counter = health_sync_counter == 0 ? 60 : health_sync_counter - 1;
    context.scene.env_data->reset_sensor_counts();
    for_each_live_character(context.scene,
                            [&](c_scene_object_character& character)
                            {
                                if (character.get_body()->is_asleep)
                                    return count_in_player_sensors(context.scene, character);
                                update_character(context, character);
                                update_carry_and_handles(context, character);
                                update_held_line(context, character);
                                update_held_equipment(context, character);
                            });
    context.local_player.update_fade(context.logic_to_game);
}

void c_character_system::update_character(const c_character_context& context, c_scene_object_character& character) const
{
    if (character.is_simulated_here())
    {
        leave_ladder_at_ends(context, character);
        leave_ladder_at_stop(context, character);
    }
    apply_character_attachment_state(context, character);
    if (character.is_player())
        record_path(context.scene, character);
    rejoin_leader(context, character);
    follow_waypoints(context, character);
    update_walk(context, character);
    count_in_player_sensors(context.scene, character);

    if (character.has_survival_step())
        update_character_survival(context, character, health_sync_counter == 0);
    else if (character.is_simulated_here())
        heal_unharmed(context, character);
    else if (g_is_server && character.is_driven)
        update_unreported_survival(context, character);
    if (g_is_server && character.is_player())
        report_harm(context, character);
    if (character.has_survival_step() || character.is_local) // scripts can kill players even with damage off
        report_death(context, character);
    if (character.record->pseudo_health > 0)
        character.end_ragdoll(context.physics);
    else if (character.action_state != e_character_action::seized)
        collapse_character(context, character);
    update_incapacitation_timer(context, character);
    if (character.is_player())
        update_parachute(context, character);
}

c_pseudo_object* find_player_record(mm_network_api& network, uint16_t peer_id)
{
    const mm_network_peer_info* const player = network.find_player(peer_id);
    return player ? player->character : nullptr;
}

c_scene_object_character* find_player_character(mm_network_api& network, uint16_t peer_id)
{
    const c_pseudo_object* const record = find_player_record(network, peer_id);
    return record ? record->get_character() : nullptr;
}
