// The tick of a character: it senses water, ground and fire, and steers its capsule with forces.
#include "characters/character.h"

#include "characters/carriers.h"
#include "characters/character_actions.h"
#include "characters/vehicle_enclosure.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/ocean/water_query.h"
#include "foundation/math/values.h"
#include "physics/joints/physics_constraint.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "scene/scene.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// One tick of one character.
class c_character_movement
{
public:
    c_character_movement(c_scene_object_character& moved, c_scene& world)
        : character(moved),
          scene(world),
          physics(*world.physics),
          position(moved.get_position()),
          middle(moved.get_middle()),
          velocity(moved.body_velocity)
    {
    }

    void sense_vehicles();
    void sense_water();
    void sense_ground();
    void read_input();
    void move();
    void carry();

private:
    static constexpr float half_height = c_scene_object_character::half_height;
    static constexpr float max_walkable_slope = 0.7f; // the normal's y
    static constexpr float mass = c_scene_object_character::mass;

    bool is_pressed(e_character_button button) const { return (buttons >> button & 1) != 0; }
    bool cast(const mm_vec3d& from, const mm_vec3& offset, mm_raycast_hit& hit) const;
    bool find_deck_beside_crack(const mm_vec3d& below, mm_raycast_hit& hit) const;
    void enter_compartment(const c_water_at_point& water);
    void aim_at_move_target();
    void steer(const mm_vec3& velocity_change, float share);
    void walk();
    void swim();
    mm_vec3 get_velocity_out_of_others() const;
    mm_vec3 get_velocity_to_foothold() const;
    mm_vec3 get_flow_past_hull() const;
    void tread_water();
    void haul_out();
    void climb() const;
    void climb_step();
    void jump();
    void slow_fall_near_ground();
    void crouch() const;
    bool is_under_low_ceiling() const;

    c_scene_object_character& character;
    c_scene& scene;
    mm_physics_scene& physics;
    const mm_vec3d position, middle; // in the air, a crouching character's position may be inside a ceiling
    mm_vec3 velocity;                // of its body, with the changes that this tick's steering makes

    mm_physics_scene_object* deck = nullptr; // the vehicle part below it
    mm_vec3 deck_point;                      // relative to the part's center
    float water_level = 0;
    float water_rise = 0; // the speed at which a wave lifts the surface here, m/s
    mm_vec3 water_velocity;
    uint64_t buttons = 0;
    mm_vec3 ground_normal = {0, 1, 0};
    mm_vec2 direction;       // x right, y forward; at most 1 long
    mm_vec3 level_direction; // the same in the world
    mm_vec3 parting;         // see get_velocity_out_of_others
};

bool c_character_movement::cast(const mm_vec3d& from, const mm_vec3& offset, mm_raycast_hit& hit) const
{
    return cast_character_ray(physics, character, {from, from + vec3d_init_from_vec3(offset)}, hit);
}

void c_character_movement::enter_compartment(const c_water_at_point& water)
{
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
    {
        if (!entry->is_ready())
            continue;
        for (const std::unique_ptr<c_scene_vehicle_body>& body : entry->vehicle->bodies)
        {
            if (!body->physics_object || &body->simulation != water.hull)
                continue;
            character.compartment = {entry->vehicle_id, body->unique_id, water.compartment, water.level};
            water_level = water.level;
            water_velocity = water.velocity;
            return;
        }
    }
}

// Finds the compartment that the character is in, and the vehicle fires next to it.
void c_character_movement::sense_vehicles()
{
    character.compartment = {};
    character.is_near_fire = false;
    character.damage_rates[damage_rate_vehicle_fire] = 0;
    c_water_at_point water;
    if (find_compartment_water(middle, scene.local_vehicles->hulls, water))
        enter_compartment(water);
    for (const c_scene_vehicle_body* const body : scene.local_vehicles->burning_bodies)
        body->fire.check_fire_near(body->world_to_voxel(middle), character.damage_rates[damage_rate_vehicle_fire],
                                   character.is_near_fire);
}

void c_character_movement::sense_water()
{
    constexpr float current_depth = 10; // meters; the sea's current fades out down to here
    constexpr float shoulder_height = 0.4f;

    const bool is_at_sea = character.compartment.vehicle_id == 0;
    if (is_at_sea)
        water_level = scene.ocean->get_surface_height_and_velocity(position, water_velocity);
    constexpr float max_rise = 15; // a faster one is another water
    water_rise = (water_level - std::exchange(character.water_level, water_level)) * ticks_per_second;
    if (std::abs(water_rise) > max_rise)
        water_rise = 0;
    const float depth = static_cast<float>(water_level - position.y);
    character.submersion = clamped((depth + half_height) / (2 * half_height), 0.0f, 1.0f);
    character.swim_depth = max(depth - shoulder_height, 0.0f);
    // The sea moves less the deeper it is, and moves a character only by the part of them that is under water. A
    // ragdoll can't swim up, so it needs all of the current to stay on a tsunami.
    if (is_at_sea && character.ragdoll.empty())
        water_velocity *= clamped(1 - depth / current_depth, 0.0f, 1.0f) * character.submersion;
}

// Finds the deck below somebody whose ray has slipped between two of its blocks.
bool c_character_movement::find_deck_beside_crack(const mm_vec3d& below, mm_raycast_hit& hit) const
{
    // The cracks are narrower than a centimeter and at right angles. One of the two is beside them in any direction.
    for (const mm_vec3d& aside : {mm_vec3d{0.02, 0, 0.01}, mm_vec3d{-0.01, 0, 0.02}})
    {
        mm_raycast_hit beside;
        if (!cast_character_ray(physics, character, {middle + aside, below + aside}, beside) || !beside.object ||
            !is_vehicle_part(*beside.object))
            continue;
        hit = beside;
        return true;
    }
    return false;
}

void c_character_movement::sense_ground()
{
    constexpr float reach = 1.05f;
    constexpr float deck_reach = 4;
    constexpr float level_speed = 0.05f; // m/s

    const bool was_grounded = character.is_grounded;
    const bool was_on_somebody = character.is_on_somebody;
    const c_body_link old_ground = std::exchange(character.ground, {});
    // A driven character's body has no speed while it jumps along its reported positions.
    const float rise = character.is_driven ? character.network_step.y * ticks_per_second : character.body_velocity.y;
    character.level_ticks = std::abs(rise) < level_speed ? character.level_ticks + 1 : 0;

    mm_raycast_hit hit;
    // In the air above its deck it stays in the vehicle's frame, or the other players would see it fall behind.
    const mm_vec3d below = position - mm_vec3d{0, old_ground.vehicle_id != 0 ? deck_reach : reach, 0};
    bool is_hit = raycast_solid_past(physics, {middle, below}, &character.user_record, hit, character.ground_ray);
    if (old_ground.vehicle_id != 0 && (!hit.object || (!is_vehicle_part(*hit.object) && !is_loose(*hit.object))))
        is_hit |= find_deck_beside_crack(below, hit);
    const c_physics_user_record* const owner = is_hit && hit.object ? hit.object->owner : nullptr;
    // People and cargo move with the vehicle below them.
    mm_raycast_hit carrier = hit;
    if (hit.object && is_loose(*hit.object))
        raycast_body(physics, {middle, position - mm_vec3d{0, deck_reach, 0}}, is_loose, carrier);
    const bool is_vehicle = carrier.object && is_vehicle_part(*carrier.object);
    if (is_vehicle)
        character.ground = {carrier.object->owner->id, carrier.object->owner->index};
    character.is_grounded = is_hit && position.y - hit.point.y <= reach;
    character.is_on_somebody = character.is_grounded && owner && owner->kind == e_physics_user::character;
    if (character.is_grounded && hit.normal.y > max_walkable_slope)
        ground_normal = hit.normal;
    if (character.is_grounded && is_vehicle)
    {
        deck = carrier.object;
        deck_point = vec3_init_from_vec3d(carrier.point - deck->transform.columns[3].xyz);
        character.ground_velocity = deck->get_point_velocity(deck_point);
    }
    else if (character.is_grounded)
        character.ground_velocity = {};
    else if (character.submersion > 0.5f)
        character.ground_velocity = {};
    else // the ray misses when the capsule rests on an edge
    {
        character.is_grounded = character.level_ticks >= 2 && !character.is_on_ladder() && !character.is_held();
        if (character.is_grounded)
            character.ground_velocity.y = rise;
    }

    // A driven character jumps in its own process. Its followers only need to know where.
    if (character.is_driven && was_grounded && !was_on_somebody && !character.is_grounded &&
        (character.get_movement_input().buttons >> character_button_jump & 1 ||
         character.animation.primary == character_animation_jump))
        character.pending_jump = {true, old_ground};
}

void c_character_movement::read_input()
{
    if (character.is_driven || character.is_ragdoll || character.record->pseudo_health <= 0 || character.is_seated() ||
        character.is_held())
    {
        character.is_jump_requested = false;
        return;
    }
    if (character.has_move_target)
    {
        aim_at_move_target();
        return;
    }

    const c_character_input input = character.get_movement_input();
    buttons = input.buttons;
    const auto axis = [&](float analog, e_character_button positive, e_character_button negative)
    { return clamped(analog, -1.0f, 1.0f) + static_cast<float>(is_pressed(positive) - is_pressed(negative)); };
    direction = {axis(input.move.x, character_button_right, character_button_left),
                 axis(input.move.y, character_button_up, character_button_down)};
    character.rest_ticks = direction == mm_vec2() ? character.rest_ticks + 1 : 0;
    character.is_climbing_key_held &= direction.y > 0 && !character.is_on_ladder();
    if (character.is_climbing_key_held)
        direction.y = 0;
    if (vec2_length_squared(direction) > 1)
        vec2_normalize(direction);
    level_direction = vec3_rotate_y({direction.x, 0, direction.y}, character.look_yaw);
}

void c_character_movement::aim_at_move_target()
{
    constexpr float arrival = 0.05f; // meters

    const mm_vec3 offset = vec3_init_from_vec3d(character.move_target - position);
    buttons = character.is_sprinting ? uint64_t{1} << character_button_sprint : 0;
    if (character.is_on_ladder())
        direction.y = offset.y > arrival ? 1 : offset.y < -arrival ? -1 : 0;
    else if (vec2_length_squared(vec3_get_xz(offset)) > arrival * arrival)
    {
        direction.y = 1;
        level_direction = vec3_normalized({offset.x, 0, offset.z});
        character.target_look_yaw =
            character.look_yaw + std::remainder(std::atan2(offset.x, offset.z) - character.look_yaw, 2 * pi);
    }
}

// Applies the force that makes the given share of a velocity change in one tick. Later steering starts from the result,
// or a step and a jump in the same tick would both stop the fall before them.
void c_character_movement::steer(const mm_vec3& velocity_change, float share)
{
    mm_physics_scene_object* const body = character.get_body();
    velocity += velocity_change * share;
    physics.set_impulse(body, velocity_change * (body->mass * ticks_per_second * share), {}, true);
}

void c_character_movement::move()
{
    constexpr float floating_submersion = 0.9f; // at rest in deep water; shallow enough to breathe
    constexpr float gravity = 10;

    character.wanted_speed = 0;
    if (character.jump_cooldown > 0)
        --character.jump_cooldown;
    if (character.is_seated() || character.is_held())
        return;
    if (!character.ragdoll.empty())
    {
        character.ragdoll.float_in_water(physics, water_level, water_velocity + get_flow_past_hull(),
                                         c_scene_object_character::radius, mass);
        return;
    }
    if (character.is_on_ladder())
    {
        climb();
        return;
    }
    if (character.is_driven)
        return;
    if (const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(position);
        tile && !tile->is_simulating() && character.ground.vehicle_id == 0)
    {
        // It would fall until the ground is loaded. On a deck it moves on with the vehicle.
        steer(-velocity, 1);
        physics.set_impulse(character.get_body(), {0, mass * gravity, 0}, {}, true);
        return;
    }

    crouch();
    // Friction keeps a standing character from creeping down slopes, but would make a moving one stick to walls, and a
    // swimmer to the hull of a boat.
    constexpr float standing_friction = 2; // Bullet multiplies it with the ground's, which is 0.5 by default
    const bool has_input = direction != mm_vec2();
    parting = get_velocity_out_of_others();
    const bool is_standing = !has_input && parting == mm_vec3() && !character.is_swimming();
    if (std::exchange(character.has_friction, is_standing) != is_standing)
        physics.set_friction(character.get_body(), is_standing ? standing_friction : 0);

    haul_out();
    if (character.is_swimming())
        swim();
    else
        walk();
    if (has_input && (character.is_grounded || character.is_swimming()))
        climb_step();
    jump();
    slow_fall_near_ground();
    physics.set_impulse(character.get_body(), {0, mass * gravity * character.submersion / floating_submersion, 0}, {},
                        true);
}

// Players can walk, swim and climb into each other. Returns the level velocity at which one who has just done so moves
// out again. Somebody who stands still stays there, or others could push them off a quay.
mm_vec3 c_character_movement::get_velocity_out_of_others() const
{
    const float max_rest = character.is_swimming() ? 3 : 1;                 // seconds since they last wanted to move
    constexpr double nearest = 1.8 * c_scene_object_character::radius;      // players who touch sink in a little
    constexpr double step = 2 * c_scene_object_character::radius, drop = 1; // meters
    constexpr double speed = 0.8;

    if (!character.is_local || character.rest_ticks > max_rest * ticks_per_second ||
        (!character.is_grounded && !character.is_swimming()))
        return {};
    const auto is_free = [&](const mm_vec3d& way)
    {
        const mm_vec3d end = position + way * step;
        mm_raycast_hit hit;
        return !raycast_past_people(physics, {position, end}, hit) &&
               (character.is_swimming() || raycast_past_people(physics, {end, end - mm_vec3d{0, drop, 0}}, hit));
    };
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        const c_scene_object_character* const other = object->get_character();
        if (!other || other == &character || !other->is_player() || other->is_seated() || other->is_held() ||
            other->is_on_ladder() || other->is_ragdoll)
            continue;
        mm_vec3d away = position - other->get_position();
        if (std::abs(away.y) > half_height)
            continue;
        away.y = 0;
        if (vec3d_length(away) > nearest)
            continue;
        away = vec3d_length(away) > 0.01 ? vec3d_normalized(away)
                                         : mm_vec3d{character.record->id < other->record->id ? 1.0 : -1.0, 0, 0};
        for (const mm_vec3d& way : {away, mm_vec3d{away.z, 0, -away.x}, mm_vec3d{-away.z, 0, away.x}})
            if (is_free(way))
                return vec3_init_from_vec3d(way * speed);
    }
    return {};
}

// Returns the level velocity at which somebody who stands still on a vehicle returns to their place. Steering lags
// behind a deck that speeds up or rocks, which would add up until they slide overboard.
mm_vec3 c_character_movement::get_velocity_to_foothold() const
{
    constexpr double max_slip = 0.25;   // meters; whoever is pushed further stays there
    constexpr float return_rate = 4;    // per second
    constexpr float min_deck_speed = 1; // m/s

    const bool is_moving = direction != mm_vec2() || parting != mm_vec3();
    const bool is_deck_moving = vec3_length(character.ground_velocity) > min_deck_speed;
    if (is_moving || !is_deck_moving)
        character.foothold = {};
    if (is_moving || !is_deck_moving || !deck || deck->owner->kind != e_physics_user::vehicle_body)
        return {};
    const c_body_link below = {deck->owner->id, deck->owner->index};
    const mm_vec3d place = mat4d_inverse_transform_point(deck->transform, position);
    if (std::exchange(character.foothold, below) != below)
        character.foothold_place = place;
    if (vec3d_length(place - character.foothold_place) > max_slip)
        character.foothold_place = place;
    const mm_vec3d back = deck->transform * character.foothold_place - position;
    return mm_vec3{static_cast<float>(back.x), 0, static_cast<float>(back.z)} * return_rate;
}

void c_character_movement::walk()
{
    constexpr float slow_speed = 1.5f, sprint_speed = 6;
    constexpr float ground_control = 0.2f;
    constexpr float wading_drag = 0.05f;

    const bool is_slow = is_pressed(character_button_walk) || character.is_crouching ||
                         character.action_state == e_character_action::carrying_character ||
                         character.action_state == e_character_action::carrying_creature;
    const float speed = is_slow                               ? slow_speed
                        : is_pressed(character_button_sprint) ? sprint_speed
                                                              : c_scene_object_character::normal_speed;
    character.wanted_speed = speed * std::sqrt(vec2_length_squared(direction));

    mm_vec3 wanted = level_direction * speed + parting + get_velocity_to_foothold();
    wanted += character.leash * max(-vec3_dot(wanted, character.leash), 0.0f);
    const mm_vec3 error = character.ground_velocity + wanted - velocity;
    const float control = character.is_grounded ? ground_control : direction != mm_vec2() ? character.air_control : 0;
    const float vertical_drag = (water_velocity.y - velocity.y) * wading_drag * character.submersion;
    const mm_vec3 step = {error.x * control, 0, error.z * control};
    steer(step + mm_vec3{0, vertical_drag, 0}, 1);
    // The feet push the deck back, or somebody who leans against a wall on board would drive the vehicle.
    if (deck)
        physics.set_impulse(deck, step * -(min(mass, deck->mass) * ticks_per_second), deck_point,
                            /*wake*/ direction != mm_vec2());
}

// Returns the level velocity at which the water before a moving hull flows off to its side. Without it, a wide bow
// would push people ahead until the vehicle stops. Those who press a key swim aside by themselves.
mm_vec3 c_character_movement::get_flow_past_hull() const
{
    constexpr float reach = 0.5f;
    constexpr float min_speed = 1;     // m/s
    constexpr float flow_share = 0.5f; // of the hull's speed

    const mm_vec3 drift = {velocity.x - water_velocity.x, 0, velocity.z - water_velocity.z};
    if (character.submersion == 0 || direction != mm_vec2() || vec3_length(drift) < min_speed)
        return {};
    const mm_vec3 astern = vec3_normalized(drift) * -reach;
    for (const double height : {0.0, 0.5}) // a light hull is only as deep as the shoulders
    {
        mm_raycast_hit hit;
        if (!cast(position + mm_vec3d{0, height, 0}, astern, hit) || !hit.object || !is_vehicle_part(*hit.object))
            continue;
        const mm_vec3 hull_velocity = hit.object->linear_velocity - water_velocity;
        const mm_vec3 aside = mm_vec3{hull_velocity.z, 0, -hull_velocity.x} * flow_share;
        const mm_vec3 from_middle = vec3_init_from_vec3d(position - hit.object->transform.columns[3].xyz);
        return vec3_dot(from_middle, aside) < 0 ? -aside : aside;
    }
    return {};
}

void c_character_movement::swim()
{
    constexpr float speed = 2;
    constexpr float control = 0.05f;

    const float pitch = character.has_move_target ? 0 : character.look_pitch;
    mm_vec3 stroke = character.has_move_target
                         ? level_direction
                         : vec3_rotate_y(vec3_rotate_x({direction.x, 0, direction.y}, pitch), character.look_yaw);
    stroke.y += static_cast<float>(is_pressed(character_button_jump) - is_pressed(character_button_crouch));
    // Survivors and players who have left come up to breathe by themselves, unless they follow somebody.
    if (!character.is_player() && character.action_state == e_character_action::free && character.submersion == 1)
        stroke.y = 1;
    character.wanted_speed = speed * vec3_length(stroke);
    steer(water_velocity + get_flow_past_hull() + stroke * speed + parting - velocity, control * character.submersion);
    constexpr float diving_stroke = -0.3f;
    if (stroke.y > diving_stroke)
        tread_water();
}

// A swimmer at the surface follows the waves, with the head out, unless they dive.
void c_character_movement::tread_water()
{
    constexpr float floating_depth = 0.5f, max_depth = 2; // of the character's position
    constexpr float catch_up_rate = 4;                    // per second
    constexpr float control = 0.3f;
    constexpr float clearance = 0.1f;

    const float depth = water_level - static_cast<float>(position.y);
    if (depth < floating_depth || depth > max_depth)
        return;
    const float missing = water_rise + (depth - floating_depth) * catch_up_rate - velocity.y;
    mm_raycast_hit hull; // Pressed against the bottom of a boat, they would slide along with it.
    if (missing > 0 && !cast(position, {0, half_height + clearance, 0}, hull))
        steer({0, missing, 0}, control);
}

// Lifts a player who swims against a low deck or quay over its edge. Where it is higher, they need a ladder.
void c_character_movement::haul_out()
{
    constexpr float reach = 0.45f;
    constexpr float sway = 0.3f; // meters; once begun, waves don't end it
    constexpr float rise_speed = 2;

    const bool has_begun = std::exchange(character.is_hauling_out, false);
    if (!character.is_player() || character.has_move_target || direction == mm_vec2() ||
        is_pressed(character_button_crouch) ||
        (has_begun ? character.is_grounded : !character.is_swimming() || character.submersion == 1))
        return;
    mm_raycast_hit edge;
    if (!find_low_edge(physics, character, vec3_normalized(level_direction) * reach,
                       has_begun ? max_haul_height + sway : max_haul_height, edge))
        return;
    character.is_hauling_out = true;
    if (edge.object)
        character.ground_velocity =
            edge.object->get_point_velocity(vec3_init_from_vec3d(edge.point - edge.object->transform.columns[3].xyz));
    steer({0, max(character.ground_velocity.y + rise_speed - velocity.y, 0.0f), 0}, 1);
}

void c_character_movement::climb() const
{
    constexpr float speed = 2;
    constexpr double min_slope = 0.1;

    // Forward climbs up. On a level ladder it moves in the look direction instead.
    const mm_vec3d axis = get_ladder_axis(character);
    const double forward =
        std::abs(axis.y) > min_slope ? axis.y : vec3d_dot(axis, character.get_look_frame().columns[2].xyz);
    const float wanted = direction.y * (forward < 0 ? -speed : speed);
    character.wanted_speed = std::abs(wanted);
    constexpr double clearance = 0.1;
    const double rise = std::abs(axis.y) > min_slope ? wanted * axis.y : 0;
    mm_raycast_hit ceiling;
    const bool is_stopped = rise < 0   ? character.is_grounded
                            : rise > 0 ? cast(position, {0, half_height + clearance, 0}, ceiling)
                                       : false;
    character.ladder_stop_ticks = is_stopped ? character.ladder_stop_ticks + 1 : 0;
    if (std::exchange(character.ladder_speed, wanted) != wanted)
        physics.set_constraint_slider_power(character.ladder_constraint, true, wanted,
                                            c_scene_object_character::ladder_force);
}

// A single voxel would stop the capsule, so it is lifted over low obstacles.
void c_character_movement::climb_step()
{
    constexpr float reach = 0.45f;
    constexpr float low = 0.1f, high = 0.45f; // above the soles
    constexpr float rise_speed = 2;

    mm_vec3 ahead = vec3_normalized(level_direction) * reach;
    ahead.y = -(ahead.x * ground_normal.x + ahead.z * ground_normal.z) / ground_normal.y; // along a tilted deck
    mm_raycast_hit hit;
    if (!cast(position + mm_vec3d{0, low - half_height, 0}, ahead, hit) || hit.normal.y > max_walkable_slope ||
        cast(position + mm_vec3d{0, high - half_height, 0}, ahead, hit))
        return;
    const float missing = character.ground_velocity.y + rise_speed - velocity.y;
    steer({0, max(missing, 0.0f), 0}, 1);
}

// A fast fall would carry the capsule through the ground within one step. The lost speed still counts as impact.
void c_character_movement::slow_fall_near_ground()
{
    constexpr float safe_speed = 10;

    const float speed = -velocity.y;
    mm_raycast_hit hit;
    if (speed <= safe_speed || !cast(position, {0, -half_height - 2 * speed / ticks_per_second, 0}, hit))
        return;
    const float ground_speed = hit.object ? -hit.object->linear_velocity.y : 0;
    const float gap = static_cast<float>(position.y - hit.point.y) - half_height;
    const float excess = speed - ground_speed - max(gap * ticks_per_second, safe_speed);
    steer({0, max(excess, 0.0f), 0}, 1);
}

void c_character_movement::jump()
{
    constexpr float speed = 5;
    constexpr float max_rise = 2.5f;        // m/s; a step lifts the character more slowly, a jump past an edge faster
    constexpr uint32_t cooldown_ticks = 10; // the ground ray still hits for a few ticks after take-off

    const bool is_wanted = std::exchange(character.is_jump_requested, false) || is_pressed(character_button_jump);
    const bool is_rising = velocity.y - character.ground_velocity.y > max_rise;
    if (!is_wanted || !character.is_grounded || is_rising || character.jump_cooldown > 0)
        return;
    character.jump_cooldown = cooldown_ticks;
    character.pending_jump = {!character.is_on_somebody, character.ground};
    const float take_off_speed = character.ground_velocity.y + speed;
    steer({0, take_off_speed - velocity.y, 0}, 1);
    for (mm_vec3* const compared : {&character.velocity, &character.previous_velocity})
        compared->y = min(compared->y + speed, take_off_speed); // only the landing before it counts as an impact
}

void c_character_movement::crouch() const
{
    const bool is_wanted = is_pressed(character_button_crouch);
    if (character.is_crouching)
    {
        if (!is_wanted && character.has_headroom(physics))
            character.set_crouching(physics, false);
    }
    else if (character.is_grounded &&
             ((is_wanted && character.action_state == e_character_action::free) || is_under_low_ceiling()))
        character.set_crouching(physics, true);
}

// Returns whether the head is in a ceiling, for example because the character appeared below it or it came down.
bool c_character_movement::is_under_low_ceiling() const
{
    constexpr double tolerance = 0.1; // bodies sink a little into each other
    mm_raycast_hit hit;
    if (!raycast_solid_past(physics, {position, position + mm_vec3d{0, half_height - tolerance, 0}},
                            &character.user_record, hit, character.ceiling_ray))
        return false;
    return !hit.object || !is_loose(*hit.object);
}

void c_character_movement::carry()
{
    constexpr uint32_t min_throw_ticks = 10, full_throw_ticks = 125;
    constexpr float full_throw_speed = 10;

    const uint32_t charge = character.throw_charge_ticks;
    character.throw_charge_ticks = character.throwing ? charge + 1 : 0;
    if (!character.carried_object)
        return;

    if (character.action_state != e_character_action::carrying_object)
        place_carried_object(physics, character);
    else if (!character.throwing && charge > min_throw_ticks)
        throw_carried_object(physics, character,
                             full_throw_speed * static_cast<float>(min(charge, full_throw_ticks)) / full_throw_ticks);
}

void c_scene_object_character::update(c_scene& scene)
{
    for (uint32_t* const timer : {&attach_countdown, &emp_ticks})
        *timer -= *timer > 0;
    if (!has_survival_step()) // otherwise the damage would pile up, and strike at once when a player leaves
        clear_damage_inputs();

    update_stoop(*scene.physics);
    c_character_movement movement(*this, scene);
    movement.sense_vehicles();
    movement.sense_water();
    movement.sense_ground();
    movement.read_input();
    movement.move();
    movement.carry();
    if (is_local && !is_seated() && !is_held() && !is_on_ladder() && !is_ragdoll)
        release_from_vehicle_parts(scene, *this);
    else
        enclosure = {};

    const mm_mat4d look = get_look_frame();
    mm_vec2 facing = vec3_get_xz(
        vec3_init_from_vec3d(mat4d_transform_vector(transform, {std::sin(look_yaw), 0, std::cos(look_yaw)})));
    vec2_normalize(facing);
    tail_offset = {-facing.x, 0, -facing.y};
    held_item_transform = look;
    held_item_transform.columns[3].xyz = look * mm_vec3d{0.2, 0.3, 0.45};
    const c_item_data& outfit = record->inventory.get_outfit_item();
    record->is_parachute_active = outfit.item == c_item_data::inventory_outfit_parachute && outfit.is_active;

    animation.update(*this);
    has_move_target = false;
}
