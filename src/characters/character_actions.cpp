#include "characters/character_actions.h"

#include "foundation/math/values.h"
#include "physics/joints/physics_constraint.h"
#include "physics/overlap_groups.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/solid_ray.h"
#include "scene/scene.h"
#include "serialisation/characters/item_definition.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/propulsion/couplings/handle.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/wildlife_actions.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/ropes/ropes.h"

bool cast_character_ray(mm_physics_scene& physics, const c_scene_object_character& character, const mm_ray& ray,
                        mm_raycast_hit& hit)
{
    return raycast_solid_past(physics, ray, &character.user_record, hit);
}

bool raycast_past_people(mm_physics_scene& physics, const mm_ray& ray, mm_raycast_hit& hit)
{
    return raycast_body(
        physics, ray,
        [](const mm_physics_scene_object& body) { return body.owner && body.owner->kind == e_physics_user::character; },
        hit);
}

bool find_low_edge(mm_physics_scene& physics, const c_scene_object_character& character, const mm_vec3& offset,
                   float max_height, mm_raycast_hit& edge)
{
    constexpr double clearance = 0.3, headroom = 1.2, max_depth = 0.5; // meters
    constexpr float min_slope = 0.7f;                                  // the normal's y
    const mm_vec3d position = character.get_position();
    const mm_vec3d ahead = position + vec3d_init_from_vec3(offset);
    const double highest = character.water_level + max_height;
    const double lowest = max(position.y - c_scene_object_character::half_height, character.water_level - max_depth);
    if (lowest >= highest ||
        !cast_character_ray(physics, character, {{ahead.x, highest + clearance, ahead.z}, {ahead.x, lowest, ahead.z}},
                            edge) ||
        edge.normal.y < min_slope || edge.point.y > highest)
        return false;
    // The body needs space beside the edge, over it and on it.
    const double over = edge.point.y + clearance;
    const mm_vec3d way[] = {
        position, {position.x, over, position.z}, {ahead.x, over, ahead.z}, {ahead.x, over + headroom, ahead.z}};
    mm_raycast_hit obstacle;
    for (size_t i = 1; i < std::size(way); ++i)
        if (cast_character_ray(physics, character, {way[i - 1], way[i]}, obstacle))
            return false;
    return true;
}

c_attachment_vehicle make_vehicle_link(const c_scene_vehicle_component_base& component)
{
    const c_physics_user_record& body = component.body->physics_user;
    return {body.id, body.index, component.voxel_position, true};
}

// ---- Ladders ----

// Returns the ladder's end if the position is close to it, because the server sees a climbing player late. A follower
// who left the ladder there would be held back by the rungs above.
static mm_vec3d snap_to_ladder_end(const c_scene_ladder_segment& segment, const mm_vec3d& local)
{
    constexpr double max_lag = 1; // meters
    const mm_vec3d along = vec3d_normalized(segment.end - segment.start);
    const double offset = vec3d_dot(local - (segment.start + segment.end) / 2, along);
    const double end = std::copysign(segment.reach / 2, offset);
    return std::abs(end - offset) < max_lag ? local + along * (end - offset) : local;
}

static void record_ladder_waypoint(c_scene_object_character& character, c_follow_waypoint::e_type type,
                                   const mm_vec3& exit_velocity)
{
    if (!character.is_player() || !character.ladder.segment->object) // followers pass on their leader's waypoints
        return;
    const c_scene_ladder_segment& segment = *character.ladder.segment;
    mm_vec3d local = mat4d_inverse_transform_point(segment.object->transform, character.get_position());
    if (type == c_follow_waypoint::leave_ladder)
        local = snap_to_ladder_end(segment, local);
    pass_waypoint_to_follower(character, {.type = type,
                                          .local_position = local,
                                          .ladder = character.ladder,
                                          .exit_velocity = exit_velocity,
                                          .position = character.get_position()});
}

// Returns the climber_shift with which the vehicle's own walls don't touch the climbers. A capsule that is pressed
// against a wall gets stuck there.
static mm_vec3d find_shift_past_walls(mm_physics_scene& physics, const c_scene_ladder_segment& segment)
{
    constexpr double needed = c_scene_object_character::radius + 0.01;
    constexpr double step = 0.2; // less than a voxel
    const mm_vec3d along = vec3d_normalized(segment.end - segment.start);
    const mm_vec3d outward = vec3d_init_from_vec3(segment.orientation.columns[1]);
    const mm_vec3d middle = (segment.start + segment.end) / 2;
    mm_ring_queue<mm_raycast_hit> hits;
    const auto measure_gap = [&](const mm_vec3d& from, const mm_vec3d& way, double longest)
    {
        hits.clear();
        const mm_mat4d& frame = segment.object->transform;
        physics.raycast_all({frame * from, frame * (from + way * longest)}, hits);
        for (const mm_raycast_hit& hit : hits)
            if (hit.object == segment.object)
                longest = min(longest, std::sqrt(static_cast<double>(hit.distance_squared)));
        return longest;
    };

    double gap_behind = 2 * needed, gap_ahead = 2 * needed;
    for (const mm_vec3d& way : {along, -along})
    {
        const double length = measure_gap(middle, way, segment.reach / 2 + c_scene_object_character::half_height);
        for (double distance = 0; distance < length; distance += step)
        {
            gap_behind = measure_gap(middle + way * distance, outward, gap_behind);
            gap_ahead = measure_gap(middle + way * distance, -outward, gap_ahead);
        }
    }
    return outward * clamped((gap_behind - gap_ahead) / 2, min(gap_behind - needed, 0.0), max(needed - gap_ahead, 0.0));
}

mm_vec3d find_place_on_ladder(const c_scene_ladder_segment& segment, const mm_vec3d& position)
{
    constexpr double end_margin = 0.2; // meters; any closer to an end, the character would leave again at once

    const mm_vec3d along = vec3d_normalized(segment.end - segment.start);
    const mm_vec3d middle = (segment.start + segment.end) / 2 + segment.climber_shift;
    const double limit = max(segment.reach / 2 - end_margin, 0.0);
    const mm_vec3d local = mat4d_inverse_transform_point(segment.object->transform, position);
    return segment.object->transform * (middle + along * clamped(vec3d_dot(local - middle, along), -limit, limit));
}

// Returns where the character takes the ladder. On the way down from a deck it hangs below the edge, unless a floor is
// in the way.
static mm_vec3d find_first_hold(mm_physics_scene& physics, const c_scene_object_character& character,
                                const c_scene_ladder_segment& segment)
{
    constexpr double arm_height = 0.4; // meters
    constexpr mm_vec3d soles = {0, -c_scene_object_character::half_height, 0};
    const mm_mat4d& frame = segment.object->transform;
    const mm_vec3d place = find_place_on_ladder(segment, character.get_position());
    const double top = max((frame * segment.start).y, (frame * segment.end).y);
    if (place.y <= top)
        return place;
    const mm_vec3d hold = find_place_on_ladder(segment, {place.x, top - arm_height, place.z});
    mm_raycast_hit hit;
    return raycast_past_people(physics, {place, hold + soles}, hit) ? place : hold;
}

// Returns the way that a body with this velocity moves in a step in flight. Characters' positions are from before it.
static mm_vec3d get_pending_way(const mm_physics_scene& physics, const mm_vec3& velocity)
{
    return physics.is_step_pending() ? vec3d_init_from_vec3(velocity / ticks_per_second) : mm_vec3d();
}

void attach_character_to_ladder(mm_physics_scene& physics, c_scene_object_character& character,
                                const c_ladder_link& ladder)
{
    c_scene_ladder_segment& segment = *ladder.segment;
    detach_character_from_ladder(physics, character, {});
    detach_character_from_seat(physics, character);
    release_from_carrier(physics, character);
    character.set_crouching(physics, false);
    segment.climber_shift = find_shift_past_walls(physics, segment);

    // The slider's frame is in the middle of the segment, with x pointing from its start to its end.
    const mm_vec3d along = vec3d_normalized(segment.end - segment.start);
    const mm_vec3d side =
        vec3d_normalized(vec3d_cross(along, std::abs(along.y) > 0.9 ? mm_vec3d{1, 0, 0} : mm_vec3d{0, 1, 0}));
    const mm_mat4d frame = {{{along, 0},
                             {side, 0},
                             {vec3d_cross(along, side), 0},
                             {(segment.start + segment.end) / 2 + segment.climber_shift, 1}}};
    const mm_mat4d world_frame = segment.object->transform * frame;

    mm_mat4d placement = character.transform;
    const mm_vec3d hold = find_first_hold(physics, character, segment);
    const mm_vec3 velocity =
        segment.object->get_point_velocity(vec3_init_from_vec3d(hold - segment.object->transform.columns[3].xyz));
    placement.columns[3].xyz = hold + get_pending_way(physics, velocity);
    character.place(physics, placement);
    character.set_velocity(physics, velocity);

    mm_mat4d on_character = mat4d_inverse(placement) * world_frame; // keeps the character's present orientation
    on_character.columns[3].xyz = {};
    // Collisions stay on: only the ground stops a character that climbs down to it.
    character.ladder_constraint =
        physics.create_constraint_slider(segment.object, character.get_body(), frame, on_character, false);
    physics.set_constraint_slider_power(character.ladder_constraint, true, 0, c_scene_object_character::ladder_force);
    // Climbers in each other's way would push themselves along the ladder and off its end, and one who stops above
    // somebody would lift them.
    physics.set_overlap_group(character.get_body(), climber_overlap_group);
    physics.set_friction(character.get_body(), 0);
    character.ladder_speed = 0;
    character.ladder_stop_ticks = 0;
    character.is_leaving_ladder = character.has_friction = false;
    character.ladder = ladder;
    segment.climbers.push_back(&character);
    character.record->attach_state.scene_ladder = ladder.on_tile;
    character.record->attach_state.vehicle_ladder = ladder.on_vehicle;
    character.update_collision_flags(physics);
    record_ladder_waypoint(character, c_follow_waypoint::mount_ladder, {});
}

uint32_t get_ladder_vehicle_id(const c_scene_object_character& character)
{
    const c_attachment_vehicle& link = character.ladder.on_vehicle;
    return link.is_attached ? link.vehicle_id : UINT32_MAX;
}

// Returns the floors beside a climber, at most `max_drop` below their position.
static std::vector<mm_vec3d> find_landings(mm_physics_scene& physics, const c_scene_object_character& character,
                                           double max_drop, bool is_crouching)
{
    for (const double step : {1.0, 1.5}) // a wave may have tilted the ladder away from the deck
        if (auto places =
                find_floors_around(physics, character, character.get_position(), step, max_drop, is_crouching);
            !places.empty())
            return places;
    return {};
}

std::vector<mm_vec3d> find_landings_below_ceiling(mm_physics_scene& physics, const c_scene_object_character& character)
{
    constexpr double half_height = c_scene_object_character::half_height;
    constexpr double clearance = 0.15, max_drop = half_height + 0.05; // not below the soles
    const mm_vec3d position = character.get_position();
    mm_raycast_hit ceiling;
    const mm_ray upwards = {position, position + mm_vec3d{0, half_height + clearance, 0}};
    return cast_character_ray(physics, character, upwards, ceiling)
               ? find_landings(physics, character, max_drop, /*is_crouching*/ true)
               : std::vector<mm_vec3d>();
}

// Sets a climber who leaves the upper end of a ladder on the deck beside it, unless the exit direction leads there. In
// a low loft, they crouch.
static void step_off_ladder(mm_physics_scene& physics, c_scene_object_character& character,
                            const mm_vec3& exit_velocity)
{
    constexpr double max_drop = 3;
    constexpr double end_margin = 0.3;
    constexpr double min_slope = 0.7;
    constexpr double max_angle = 0.7; // the cosine

    const mm_vec3d way = vec3d_init_from_vec3({exit_velocity.x, 0, exit_velocity.z});
    const double axis_y = get_ladder_axis(character).y;
    const double height = character.ladder_constraint->get_value() * (axis_y < 0 ? -1 : 1);
    if (character.is_driven || way == mm_vec3d() || std::abs(axis_y) < min_slope)
        return;
    const mm_vec3d top = character.get_position();
    std::vector<mm_vec3d> places;
    const bool is_at_end = height > character.ladder.segment->reach / 2 - end_margin;
    if (is_at_end)
        places = find_landings(physics, character, max_drop, /*is_crouching*/ false);
    const bool is_low = places.empty();
    if (is_low)
        places = is_at_end ? find_landings(physics, character, max_drop, /*is_crouching*/ true)
                           : find_landings_below_ceiling(physics, character);
    // At a dock, the boat behind the climber is within reach, too. The ladder leads to the floor that it hangs on.
    const c_scene_ladder_segment& segment = *character.ladder.segment;
    const mm_vec3d outward =
        mat4d_transform_vector(segment.object->transform, vec3d_init_from_vec3(segment.orientation.columns[1]));
    const auto is_ahead = [&](const mm_vec3d& place) { return vec3d_dot(place - top, outward) < -0.5; };
    if (std::ranges::any_of(places, is_ahead))
        std::erase_if(places, std::not_fn(is_ahead));
    mm_vec3d inward;
    for (const mm_vec3d& place : places)
        inward += place - top;
    inward.y = 0;
    if (inward == mm_vec3d())
        return;
    inward = vec3d_normalized(inward);
    if (!is_low && vec3d_dot(vec3d_normalized(way), inward) > max_angle)
        return;
    mm_mat4d placement = character.transform;
    placement.columns[3].xyz =
        *std::ranges::max_element(places, {}, [&](const mm_vec3d& place) { return vec3d_dot(place - top, inward); });
    character.place(physics, placement);
    character.is_climbing_key_held = true;
}

void detach_character_from_ladder(mm_physics_scene& physics, c_scene_object_character& character,
                                  const mm_vec3& exit_velocity)
{
    constexpr float max_exit_velocity = 400; // it comes from the network
    if (!character.is_on_ladder())
        return;
    record_ladder_waypoint(character, c_follow_waypoint::leave_ladder, exit_velocity);
    character.transform.columns[3].xyz += get_pending_way(physics, character.get_body()->linear_velocity);
    step_off_ladder(physics, character, exit_velocity);
    physics.destroy_constraint_slider(std::exchange(character.ladder_constraint, nullptr));
    physics.set_overlap_group(character.get_body(), 0);
    character.ladder.segment->climbers.remove_value(&character);
    character.ladder = {};
    character.record->attach_state.scene_ladder = {};
    character.record->attach_state.vehicle_ladder = {};
    character.update_collision_flags(physics);
    character.stand_or_crouch(physics);
    physics.set_impulse_clamped(character.get_body(), exit_velocity * ticks_per_second, {}, true, max_exit_velocity,
                                ticks_per_second);
}

mm_vec3d get_ladder_axis(const c_scene_object_character& character)
{
    const c_scene_ladder_segment& segment = *character.ladder.segment;
    const mm_vec3d along = vec3d_normalized(segment.end - segment.start);
    return segment.object ? mat4d_transform_vector(segment.object->transform, along) : along;
}

// ---- Handles ----

// Remembers how a body is turned relative to the character, so that carrying keeps it that way.
static void set_carry_axes(c_scene_object_character& character, const mm_mat4d& held)
{
    const mm_mat4d relative = mat4d_inverse(character.get_heading_frame()) * held;
    character.carry_axis_1 = vec3_init_from_vec3d(relative.columns[2].xyz);
    character.carry_axis_2 = vec3_init_from_vec3d(relative.columns[1].xyz);
}

static void grab_handle(mm_physics_scene& physics, c_scene_object_character& character,
                        c_scene_vehicle_component_handle& handle, c_scene_vehicle_component_handle*& hand,
                        c_attachment_vehicle& link)
{
    character.stand_or_crouch(physics);
    hand = &handle;
    link = make_vehicle_link(handle);
    handle.attached_characters.push_back(&character);
    if (character.action_state != e_character_action::carrying_object && handle.body->physics_object)
        set_carry_axes(character, handle.body->physics_object->transform);
}

void attach_character_to_handle_1(mm_physics_scene& physics, c_scene_object_character& character,
                                  c_scene_vehicle_component_handle& handle)
{
    character.release_handle_1();
    grab_handle(physics, character, handle, character.handle_1, character.record->attach_state.vehicle_handle_right);
}

void attach_character_to_handle_2(mm_physics_scene& physics, c_scene_object_character& character,
                                  c_scene_vehicle_component_handle& handle)
{
    character.release_handle_2();
    grab_handle(physics, character, handle, character.handle_2, character.record->attach_state.vehicle_handle_left);
}

void c_scene_object_character::release_handle_1()
{
    if (handle_1)
        std::exchange(handle_1, nullptr)->remove_attached(this);
    record->attach_state.vehicle_handle_right = {};
}

void c_scene_object_character::release_handle_2()
{
    if (handle_2)
        std::exchange(handle_2, nullptr)->remove_attached(this);
    record->attach_state.vehicle_handle_left = {};
}

// ---- Carrying ----

// Releases everything but the rope, and drops the links in the record that haven't been resolved yet.
static void release_attachments(mm_physics_scene& physics, c_scene_object_character& character)
{
    character.release_handle_1();
    character.release_handle_2();
    detach_character_from_place(physics, character);
    character.record->attach_state = {};
}

bool can_carry_someone(const c_scene_object_character& character)
{
    const bool is_in_harness =
        character.seat && character.seat->get_pose() == c_scene_vehicle_component_seat::pose_harness;
    return character.action_state == e_character_action::free || (is_in_harness && !character.carried_object);
}

bool can_pickup_character(const c_scene_object_character& carrier, const c_scene_object_character& carried)
{
    return &carrier != &carried && can_carry_someone(carrier) && !carrier.is_ragdoll && !carried.carrier;
}

bool pickup_character(mm_physics_scene& physics, c_scene_object_character& carrier, c_scene_object_character& carried)
{
    if (!can_pickup_character(carrier, carried))
        return false;
    release_attachments(physics, carried);
    carried.end_ragdoll(physics);
    carried.set_crouching(physics, false);
    carried.action_state = e_character_action::carried;
    carried.carrier = &carrier;
    carried.update_collision_flags(physics);
    if (!carried.is_player())
        carried.set_look({});

    carrier.stand_or_crouch(physics);
    if (!carrier.is_seated())
        carrier.action_state = e_character_action::carrying_character;
    carrier.carried_object = &carried;
    carrier.record->attach_state.carrying_object = {carried.record->id, true};
    place_carried_object(physics, carrier);
    return true;
}

// On a client, loose objects are kinematic. One that swings around its carrier would throw them meters away.
static void set_passes_carrier(mm_physics_scene& physics, const c_scene_object_character& carrier,
                               const c_scene_object_movable& movable, bool passes)
{
    for (mm_physics_scene_object* const body : {carrier.capsule, carrier.capsule_crouched})
        physics.set_ignore_collision_check(movable.body, body, passes);
}

bool pickup_movable(mm_physics_scene& physics, c_scene_object_character& character, c_scene_object_movable& movable,
                    const mm_vec3& grab_point)
{
    if (character.action_state != e_character_action::free || character.is_ragdoll || movable.carrier ||
        movable.is_attached())
        return false;
    character.action_state = e_character_action::carrying_object;
    character.carried_object = &movable;
    character.record->attach_state.carrying_object = {movable.body->owner->object_id, true};
    character.stand_or_crouch(physics);
    set_carry_axes(character, movable.transform);
    movable.carrier = &character;
    movable.grab_offset = drill_rod_grab_offset(movable, grab_point.z);
    set_passes_carrier(physics, character, movable, true);
    return true;
}

// Returns where a carried character or creature is released. It is a place that the carrier could step to, because what
// they hold touches nothing and may be inside a wall. With `place` it is on the ground in front of them.
static mm_vec3d find_release_position(mm_physics_scene& physics, const c_scene_object_character& carrier, bool place)
{
    constexpr double distance = 0.7, max_step = c_scene_object_character::half_height; // such as the side of a boat

    // Queries see the world after a step in flight, while the characters' positions are from before it.
    const mm_vec3d from = carrier.get_position() + get_pending_way(physics, carrier.get_carrying_velocity());
    const auto sweep = [&](const mm_vec3d& start, const mm_vec3d& offset)
    {
        const mm_vec3d to_body = {0, carrier.is_crouching ? -c_scene_object_character::crouch_depth : 0, 0};
        return sweep_body(physics, *carrier.get_body(), start + to_body, offset) - to_body;
    };
    if (!place)
        return sweep(from, carrier.carried_object->get_position() - carrier.get_position());
    const mm_vec3d ahead = vec3d_init_from_vec3(-carrier.tail_offset) * distance;
    const mm_vec3d on_level = sweep(from, ahead), over_step = sweep(sweep(from, {0, max_step, 0}), ahead);
    const auto get_way = [&](const mm_vec3d& position) { return vec3d_dot(position - from, ahead); };
    const mm_vec3d position = get_way(over_step) > get_way(on_level) ? over_step : on_level;
    return sweep(position, {0, from.y - max_step - position.y, 0});
}

void drop_carried_object(mm_physics_scene& physics, c_scene_object_character& character, bool place)
{
    c_scene_object* const object = character.carried_object;
    if (!object)
        return;
    const mm_vec3d position =
        object->as_movable() ? object->get_position() : find_release_position(physics, character, place);
    character.carried_object = nullptr;
    if (!character.is_seated())
        character.action_state = e_character_action::free;
    character.record->attach_state.carrying_object = {};

    if (c_scene_object_movable* const movable = object->as_movable())
    {
        movable->carrier = nullptr;
        set_passes_carrier(physics, character, *movable, false);
    }
    else if (c_scene_object_creature* const creature = object->as_creature())
        put_down_creature(physics, *creature, position);
    else if (c_scene_object_character* const carried = object->as_character())
    {
        carried->carrier = nullptr;
        carried->action_state = e_character_action::free;
        carried->update_collision_flags(physics);
        carried->set_position(physics, position);
        carried->set_velocity(physics, character.get_carrying_velocity());
        carried->reset_network_positions();
        carried->stand_or_crouch(physics);
    }
}

void place_carried_object(mm_physics_scene& physics, c_scene_object_character& character)
{
    const mm_mat4d frame = character.get_carry_frame();
    if (c_scene_object_character* const carried = character.carried_object->as_character())
    {
        carried->place(physics, frame);
        // Keeps up with a moving deck during the step.
        carried->set_velocity(physics, character.get_carrying_velocity());
    }
    else
        character.carried_object->set_position(physics, frame.columns[3].xyz);
}

void throw_carried_object(mm_physics_scene& physics, c_scene_object_character& character, float speed)
{
    c_scene_object_movable* const movable = character.carried_object ? character.carried_object->as_movable() : nullptr;
    if (!movable)
        return;
    drop_carried_object(physics, character, false);
    physics.set_linear_velocity(movable->body,
                                character.get_carrying_velocity() +
                                    vec3_init_from_vec3d(character.get_look_frame().columns[2].xyz) * speed);
    physics.set_activate(movable->body);
}

void release_from_carrier(mm_physics_scene& physics, c_scene_object_character& character)
{
    c_scene_object* const carrier = character.carrier;
    if (carrier && carrier->as_character())
        drop_carried_object(physics, *carrier->as_character(), false);
    else if (carrier && carrier->as_animal())
        release_from_carrying_animal(physics, *carrier->as_animal());
    else if (carrier)
        release_from_carrying_creature(physics, *carrier->as_creature());
}

// ---- Following ----

void start_following(mm_physics_scene& physics, c_scene_object_character& follower, c_scene_object_character& leader)
{
    if (&follower == &leader || follower.action_state != e_character_action::free)
        return;
    dismiss_followers(physics, follower); // so that no chain can become a cycle
    c_scene_object_character* const next = std::exchange(leader.follow.follower, &follower);
    follower.action_state = e_character_action::following;
    follower.follow = {.leader = &leader, .follower = next, .approach = true};
    if (next)
    {
        next->follow.leader = &follower;
        next->follow.approach = true;
    }
}

void stop_following(mm_physics_scene& physics, c_scene_object_character& character)
{
    if (!character.is_following())
        return;
    detach_character_from_ladder(physics, character, {});
    for (const c_follow_waypoint& waypoint : character.follow.waypoints)
        pass_waypoint_to_follower(character, waypoint);

    const c_follow_state old = std::exchange(character.follow, {});
    character.action_state = e_character_action::free;
    old.leader->follow.follower = old.follower;
    if (old.follower)
        old.follower->follow.leader = old.leader;
}

void dismiss_followers(mm_physics_scene& physics, c_scene_object_character& leader)
{
    while (leader.follow.follower)
        stop_following(physics, *leader.follow.follower);
}

const c_scene_object_character* find_chain_head(const c_scene_object_character& follower)
{
    const c_scene_object_character* leader = follower.follow.leader;
    while (leader && leader->is_following())
        leader = leader->follow.leader;
    return leader;
}

void pass_waypoint_to_follower(c_scene_object_character& character, const c_follow_waypoint& waypoint)
{
    constexpr uint32_t max_waypoints = 1024; // 256 m of path; a follower gives up long before
    c_scene_object_character* const follower = character.follow.follower;
    if (follower && follower->follow.waypoints.size() < max_waypoints)
        follower->follow.waypoints.push_back(waypoint);
}

// ---- Everything ----

void detach_character_from_place(mm_physics_scene& physics, c_scene_object_character& character)
{
    stop_following(physics, character);
    detach_character_from_ladder(physics, character, {});
    detach_character_from_seat(physics, character);
    release_from_carrier(physics, character);
    drop_carried_object(physics, character, false);
}

void detach_character_from_all(c_scene& scene, c_scene_object_character& character)
{
    release_attachments(*scene.physics, character);
    scene.ropes->drop_held_rope(*scene.physics, character.record->id);
}

void detach_character_from_vehicle(mm_physics_scene& physics, c_scene_object_character& character, uint32_t vehicle_id)
{
    // The live links are tested, because the record may already name another vehicle.
    if (character.is_seated() && character.seat_link.vehicle_id == vehicle_id)
        detach_character_from_seat(physics, character);
    if (character.ladder.on_vehicle.is_attached && character.ladder.on_vehicle.vehicle_id == vehicle_id)
        detach_character_from_ladder(physics, character, {0, 10, 0});
    if (character.handle_1 && make_vehicle_link(*character.handle_1).vehicle_id == vehicle_id)
        character.release_handle_1();
    if (character.handle_2 && make_vehicle_link(*character.handle_2).vehicle_id == vehicle_id)
        character.release_handle_2();
}

void update_character_controller(c_scene& scene, c_pseudo_object& record)
{
    c_scene_object_character* const character = record.get_character();
    if (!character)
        return;
    mm_physics_scene& physics = *scene.physics;
    const bool is_driven = record.char_type == e_char_type::player && !record.is_local_character;
    if (record.char_type != e_char_type::npc)
        stop_following(physics, *character);
    if (record.char_type == e_char_type::player && !character->is_player())
        character->load_body_model(*scene.skeletons, record.visual_data); // without a costume for the season
    character->char_type = record.char_type;
    character->peer_id = record.char_network_peer_id;
    character->is_local = record.is_local_character;
    if (is_driven == character->is_driven)
        return;

    character->is_driven = is_driven;
    character->end_ragdoll(physics); // the next tick starts it again, with or without links
    character->stand_or_crouch(physics);
    character->input.clear();
    character->throwing = false;
    character->clear_damage_inputs();
    character->reset_network_positions();
    character->update_collision_flags(physics);
    for (mm_physics_scene_object* const body : {character->capsule, character->capsule_crouched})
        physics.clear_ignore_collision_checks(body); // with the vehicle that it was reported on
}

bool has_player_left(const c_pseudo_object& record)
{
    return record.type == e_dynamic_object_type::character && record.char_type == e_char_type::npc &&
           record.char_steam_id != UINT64_MAX && record.char_network_peer_id == c_pseudo_object::no_peer;
}

// The player may have left while holding the trigger or spraying.
static void switch_off_held_item(c_pseudo_object& record)
{
    c_item_data& held = record.inventory.get_active_item(/*ignore_override*/ true);
    if (!(get_item_definition(held.item).flags & item_works_when_put_away))
        held.is_active = false;
}

static void fold_parachute(c_pseudo_object& record)
{
    if (c_item_data& outfit = record.inventory.get_outfit_item();
        outfit.item == c_item_data::inventory_outfit_parachute)
        outfit.is_active = false;
    record.is_parachute_open = record.is_parachute_active = false;
    record.parachute_factor = 0;
    if (c_scene_object_character* const character = record.get_character())
        character->is_parachute_deployed = false;
}

void release_player_character(c_scene& scene, c_pseudo_object& record)
{
    scene.ropes->drop_waiting_held_rope(record.char_network_peer_id);
    record.visual_data.hat_mesh_override = {}; // of the seat, which the character leaves
    record.char_type = e_char_type::npc;
    record.char_network_peer_id = c_pseudo_object::no_peer;
    switch_off_held_item(record);
    scene.ropes->drop_held_rope(*scene.physics, record.id);
    fold_parachute(record);
    if (c_scene_object_character* const character = record.get_character())
    {
        detach_character_from_all(scene, *character);
        for (c_scene_object_character* next = character->follow.follower; next; next = next->follow.follower)
            next->record->awaited_leader_id = record.id;
        dismiss_followers(*scene.physics, *character);
        character->visual_data.hat_mesh_override = {};
    }
    update_character_controller(scene, record);
}
