// Seating and unseating characters.
#include "characters/character_actions.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>

#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/solid_ray.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/framework/definition/component_definition.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

static constexpr int32_t seat_impact_cooldown = 20; // ticks; sitting down and getting up change the velocity at once
static constexpr float max_parked_speed = 1;        // m/s
static constexpr double max_seat_drop = 2;          // m, from a seat to a floor

mm_mat4d get_seat_frame(const c_scene_vehicle_component_seat& seat)
{
    return make_rigid_transform(seat.body->physics_object->transform * seat.get_seat_frame());
}

static mm_vec3 get_seat_velocity(const mm_physics_scene_object& body, const mm_vec3d& position)
{
    return body.get_point_velocity(vec3_init_from_vec3d(position - body.transform.columns[3].xyz));
}

bool attach_character_to_seat(mm_physics_scene& physics, c_scene_object_character& character,
                              c_scene_vehicle_component_seat& seat)
{
    mm_physics_scene_object* const body = seat.body->physics_object;
    if (seat.has_occupant() || !body)
    {
        character.record->attach_state.vehicle_seat = character.seat_link;
        return false;
    }

    const uint32_t pose = seat.get_pose();
    if (pose != c_scene_vehicle_component_seat::pose_harness)
    {
        character.release_handle_1();
        character.release_handle_2();
    }
    detach_character_from_place(physics, character);
    character.end_ragdoll(physics);
    character.set_crouching(physics, false);

    const mm_mat4d frame = get_seat_frame(seat);
    const mm_mat4d in_body = mat4d_inverse(body->transform) * frame;
    character.action_state = e_character_action::seated;
    character.seat = &seat;
    character.seat_link = character.record->attach_state.vehicle_seat = make_vehicle_link(seat);
    character.seat_position = in_body.columns[3].xyz;
    character.is_lying_in_seat = pose == c_scene_vehicle_component_seat::pose_lying;
    character.in_bed = seat.definition->name == "seat_bed";
    character.impact_cooldown = seat_impact_cooldown;
    character.set_look({});
    character.update_collision_flags(physics);
    character.place(physics, frame);
    character.set_velocity(physics, get_seat_velocity(*body, frame.columns[3].xyz));
    seat.character = &character;
    seat.seat_constraint = physics.create_constraint_fixed(body, character.get_body(), in_body, {}, true);
    return true;
}

static bool is_ground(const mm_raycast_hit& hit)
{
    const c_physics_user_record* const owner = hit.object ? hit.object->get_owner() : nullptr;
    return !owner || owner->kind == e_physics_user::none;
}

// Returns the height of the knees relative to the seat. The legs need a way out as well, so that nobody leaves a
// wheelhouse through its window.
static mm_vec3d find_knee(mm_physics_scene& physics, const c_physics_user_record& rider, const mm_vec3d& seat)
{
    constexpr double knee_height = 0.3; // above the vehicle's floor
    mm_raycast_hit hit;
    const mm_vec3d below = seat - mm_vec3d{0, 2 * c_scene_object_character::half_height, 0};
    const bool has_floor = raycast_solid_past(physics, {seat, below}, &rider, hit);
    return {0, has_floor ? min(0.0, hit.point.y + knee_height - seat.y) : 0, 0};
}

// Returns the nearest free place on the ground to the right or left of a seat whose sides are open. Where a wing is in
// the way, the place is ahead of it or behind it, and outside the corner between the wing and the fuselage if possible.
static std::optional<mm_vec3d> find_ground_beside_seat(mm_physics_scene& physics, const c_physics_user_record& rider,
                                                       const mm_mat4d& seat_frame)
{
    constexpr double half_height = c_scene_object_character::half_height;
    constexpr double radius = c_scene_object_character::radius + 0.05;
    constexpr double max_reach = 2.2, max_drop = 2.1; // m, from the seat
    constexpr double wall_distance = 1.5;
    constexpr double max_depth = 0.1;       // of the sea there
    constexpr mm_vec3d chest = {0, 0.5, 0}; // above the seat
    constexpr mm_vec3d outline[] = {{}, {radius, 0, 0}, {-radius, 0, 0}, {0, 0, radius}, {0, 0, -radius}};

    const mm_vec3d& seat = seat_frame.columns[3].xyz;
    mm_raycast_hit hit;
    const mm_vec3d knee = find_knee(physics, rider, seat);
    const auto is_way_free = [&](const mm_vec3d& place)
    {
        return !raycast_solid_past(physics, {seat + knee, place + knee}, &rider, hit) &&
               !raycast_solid_past(physics, {seat + chest, place + chest}, &rider, hit);
    };
    const auto find_floor = [&](const mm_vec3d& place) -> std::optional<double>
    {
        const double lowest = seat.y - max_drop;
        double floor = lowest;
        const auto is_above_ground = [&](const mm_vec3d& offset)
        {
            const mm_vec3d top = place + offset + chest;
            if (!raycast_solid_past(physics, {top, {top.x, lowest, top.z}}, &rider, hit))
                return false;
            floor = max(floor, hit.point.y);
            return is_ground(hit) && hit.point.y > -max_depth;
        };
        return std::all_of(std::begin(outline), std::end(outline), is_above_ground) ? std::optional(floor)
                                                                                    : std::nullopt;
    };
    for (const double ahead : {0.0, 2.4, 2.0, 1.6, 1.2, -1.2, -1.6, -2.0})
    {
        for (double reach = 0.6; reach < max_reach; reach += 0.2)
        {
            for (const double side : {reach, -reach})
            {
                const mm_vec3d place = seat_frame * mm_vec3d{side, 0, ahead};
                // They go around a wing, but not around a wall.
                const bool is_open =
                    is_way_free(place) &&
                    (ahead == 0 || is_way_free(seat_frame * mm_vec3d{std::copysign(wall_distance, side), 0, 0}));
                if (const std::optional<double> floor = is_open ? find_floor(place) : std::nullopt)
                    return mm_vec3d{place.x, *floor + half_height, place.z};
            }
        }
    }
    return std::nullopt;
}

// Returns whether a standing or crouching character touches nothing at the position but the floor.
static bool has_elbow_room(mm_physics_scene& physics, const c_scene_object_character& character,
                           const mm_vec3d& position, bool is_crouching)
{
    constexpr double lift = 0.05;   // above the floor
    constexpr double overlap = 0.1; // that sweep_capsule allows
    constexpr double rounding = 0.01;
    const float lowering = is_crouching ? c_scene_object_character::crouch_depth : 0;
    const mm_vec3d center = position + mm_vec3d{0, lift - lowering, 0};
    const mm_vec3d head = {0, c_scene_object_character::half_height - lowering - overlap - lift, 0};
    mm_raycast_hit ceiling; // A ray is faster than the sweeps.
    if (cast_character_ray(physics, character, {center, center + head}, ceiling))
        return false;
    constexpr mm_vec3d sides[] = {{overlap, 0, 0}, {-overlap, 0, 0}, {0, 0, overlap}, {0, 0, -overlap}};
    return std::ranges::all_of(sides,
                               [&](const mm_vec3d& side)
                               {
                                   const mm_vec3d end = sweep_capsule(
                                       physics, c_scene_object_character::radius,
                                       2 * (c_scene_object_character::half_height - lowering), center, side,
                                       [&](const mm_physics_scene_object& object)
                                       { return object.owner == &character.user_record; });
                                   return vec3d_distance(center, end) > overlap - rounding;
                               });
}

namespace
{
// Finds a place to stand or crouch beside a seat, on a floor that moves along with it.
class c_place_aboard_search
{
public:
    // The frame and the velocity are the seat's when the rays are cast.
    c_place_aboard_search(mm_physics_scene& physics, const c_scene_object_character& character,
                          const c_scene_vehicle_component_seat& seat, const mm_mat4d& frame, const mm_vec3& velocity)
        : physics(physics),
          character(character),
          seat(seat),
          frame(frame),
          to_frame(mat4d_inverse(frame)),
          velocity(velocity)
    {
    }
    std::optional<mm_vec3d> find() const;

private:
    struct c_place
    {
        mm_vec3d position;                // of the standing character
        double x, z;                      // to the right of the seat and ahead of it
        double rise;                      // of the floor above the seat's foot
        std::optional<bool> fits[2] = {}; // standing and crouching, once that is known
    };

    std::vector<c_place> find_floors() const;
    std::optional<c_place> find_floor(double x, double z) const;
    bool is_floor(const mm_raycast_hit& hit) const;
    bool has_room(c_place& place, bool is_crouching) const;
    bool is_way_free(const c_place& place) const;
    bool is_seat(const mm_vec3d& point) const;
    bool has_floor_around(const c_place& place, double distance) const;

    mm_physics_scene& physics;
    const c_scene_object_character& character;
    const c_scene_vehicle_component_seat& seat;
    const mm_mat4d frame, to_frame;
    const mm_vec3 velocity;
    const double foot =
        (seat.definition->voxel_min.y - 0.5) * voxel_size - seat.definition->seat_offset.y; // in the frame
    static constexpr double knee_height = 0.3;                                              // above the floor
};

std::optional<mm_vec3d> c_place_aboard_search::find() const
{
    // Floors at the height of the seat's foot come before steps down, and those before furniture.
    constexpr double step = 0.15;
    constexpr struct
    {
        double min_rise, max_rise;
        bool is_crouching;
    } kinds[] = {{-step, step, false},
                 {-step, step, true},
                 {-max_seat_drop, -step, false},
                 {step, DBL_MAX, false},
                 {-max_seat_drop, -step, true}};
    constexpr double distances[] = {0.45, c_scene_object_character::radius, 0.1}; // to the floor's edge or a wall

    std::vector<c_place> places = find_floors();
    for (const auto& [min_rise, max_rise, is_crouching] : kinds)
        for (const double distance : distances)
            for (c_place& place : places)
                if (place.rise >= min_rise && place.rise <= max_rise && has_room(place, is_crouching) &&
                    has_floor_around(place, distance))
                    return place.position;
    return std::nullopt;
}

// Returns the floors within reach, the nearest first, and among those the ones ahead.
std::vector<c_place_aboard_search::c_place> c_place_aboard_search::find_floors() const
{
    constexpr double min_reach = 0.5, max_reach = 1.35, reach_step = 0.1;
    constexpr int direction_count = 24;
    std::vector<c_place> places;
    for (double reach = min_reach; reach < max_reach; reach += reach_step)
        for (int i = 0; i < direction_count; ++i)
        {
            const double angle = (i % 2 == 0 ? i : -i - 1) * pi / direction_count;
            const std::optional<c_place> place = find_floor(std::sin(angle) * reach, std::cos(angle) * reach);
            if (place)
                places.push_back(*place);
        }
    return places;
}

std::optional<c_place_aboard_search::c_place> c_place_aboard_search::find_floor(double x, double z) const
{
    const mm_vec3d beside = frame * mm_vec3d{x, 0, z};
    mm_raycast_hit hit;
    if (!cast_character_ray(physics, character, {beside, beside - mm_vec3d{0, max_seat_drop, 0}}, hit) ||
        !is_floor(hit))
        return std::nullopt;
    return c_place{hit.point + mm_vec3d{0, c_scene_object_character::half_height, 0}, x, z,
                   (to_frame * hit.point).y - foot};
}

bool c_place_aboard_search::is_floor(const mm_raycast_hit& hit) const
{
    constexpr double max_depth = 0.1; // of the sea above the ground
    const bool is_person = hit.object && hit.object->owner && hit.object->owner->kind == e_physics_user::character;
    if (is_person || (is_ground(hit) && hit.point.y < -max_depth))
        return false;
    const mm_vec3 floor_velocity =
        hit.object
            ? hit.object->get_point_velocity(vec3_init_from_vec3d(hit.point - hit.object->transform.columns[3].xyz))
            : mm_vec3();
    return vec3_length(floor_velocity - velocity) < max_parked_speed;
}

bool c_place_aboard_search::has_room(c_place& place, bool is_crouching) const
{
    std::optional<bool>& known = place.fits[is_crouching];
    if (!known)
        known = is_way_free(place) && has_elbow_room(physics, character, place.position, is_crouching);
    return *known;
}

// Returns whether nothing but the seat itself, such as its back, is in the way of the legs and the body.
bool c_place_aboard_search::is_way_free(const c_place& place) const
{
    constexpr double depth = 0.02; // into what the ray hits
    for (const double height : {foot + max(place.rise, 0.0) + knee_height, 0.0})
    {
        const mm_vec3d from = frame * mm_vec3d{place.x, height, place.z}, to = frame * mm_vec3d{0, height, 0};
        mm_raycast_hit hit;
        if (cast_character_ray(physics, character, {from, to}, hit) &&
            !(hit.object == seat.body->physics_object && is_seat(hit.point + vec3d_normalized(to - from) * depth)))
            return false;
    }
    return true;
}

bool c_place_aboard_search::is_seat(const mm_vec3d& point) const
{
    const mm_vec3d in_body = seat.get_seat_frame() * (to_frame * point);
    return seat.body->find_component_at_voxel(
               position_to_voxel(in_body + vec3d_init_from_vec3(seat.body->centre_of_mass))) == &seat;
}

bool c_place_aboard_search::has_floor_around(const c_place& place, double distance) const
{
    constexpr double max_step = 0.1;
    const double height = foot + place.rise + knee_height;
    mm_raycast_hit hit;
    for (const auto& [x, z] : {std::pair{distance, 0.0}, {-distance, 0.0}, {0.0, distance}, {0.0, -distance}})
    {
        const std::optional<c_place> floor = find_floor(place.x + x, place.z + z);
        if (!floor || std::abs(floor->rise - place.rise) > max_step ||
            cast_character_ray(
                physics, character,
                {frame * mm_vec3d{place.x, height, place.z}, frame * mm_vec3d{floor->x, height, floor->z}}, hit))
            return false;
    }
    return true;
}
} // namespace

// Returns a free place next to a seat that has none aboard, or one on the seat if there is none.
static mm_vec3d find_place_off_board(mm_physics_scene& physics, const c_scene_object_character& character,
                                     const mm_mat4d& seat_frame)
{
    constexpr mm_vec3d up = {0, c_scene_object_character::half_height, 0};
    constexpr mm_vec3d directions[] = {{0, 0, 1}, {1, 0, 0}, {-1, 0, 0}, {0, 0, -1}, {0, 1, 0}};

    struct c_search
    {
        bool needs_floor, is_over_walls;
    };
    // At sea and in flight, they would rather stand on the seat. They leave over a wall only if there is no other way.
    constexpr c_search searches[] = {{true, false}, {false, false}, {false, true}};

    const mm_vec3d& seat = seat_frame.columns[3].xyz;
    const mm_vec3d knee = find_knee(physics, character.user_record, seat);
    mm_raycast_hit hit;
    // A seat is lower than a standing character, so the exit is lifted to stand on the floor.
    const auto lift_onto_floor = [&](const mm_vec3d& place) {
        return cast_character_ray(physics, character, {place, place - up}, hit) ? hit.point + up : place;
    };
    for (const c_search& search : searches)
    {
        for (const mm_vec3d& direction : directions)
        {
            const mm_vec3d beside = seat_frame * direction;
            const bool needs_leg_room = !search.is_over_walls && direction.y == 0;
            if (cast_character_ray(physics, character, {seat, beside}, hit) ||
                (needs_leg_room && cast_character_ray(physics, character, {seat + knee, beside + knee}, hit)) ||
                (search.needs_floor &&
                 !cast_character_ray(physics, character, {beside, beside - mm_vec3d{0, max_seat_drop, 0}}, hit)))
                continue;
            const mm_vec3d exit = lift_onto_floor(beside);
            if (!cast_character_ray(physics, character, {beside, exit + up}, hit))
                return exit;
        }
    }
    return lift_onto_floor(seat);
}

// Rays see the world after a step in flight, while the cached transforms are from before it.
static mm_mat4d predict_seat_frame(const mm_physics_scene& physics, const c_scene_vehicle_component_seat& seat,
                                   mm_vec3& velocity)
{
    mm_mat4d frame = get_seat_frame(seat);
    velocity = get_seat_velocity(*seat.body->physics_object, frame.columns[3].xyz);
    if (physics.is_step_pending())
        frame.columns[3].xyz += vec3d_init_from_vec3(velocity / ticks_per_second);
    return frame;
}

std::optional<mm_vec3d> find_ground_exit(mm_physics_scene& physics, const c_scene_vehicle_component_seat& seat,
                                         const c_physics_user_record& rider)
{
    mm_vec3 velocity;
    const mm_mat4d frame = predict_seat_frame(physics, seat, velocity);
    return vec3_length(velocity) < max_parked_speed ? find_ground_beside_seat(physics, rider, frame) : std::nullopt;
}

std::vector<mm_vec3d> find_floors_around(mm_physics_scene& physics, const c_scene_object_character& character,
                                         const mm_vec3d& position, double distance, double max_drop, bool is_crouching)
{
    constexpr mm_vec3d up = {0, c_scene_object_character::half_height, 0};
    constexpr double radius = c_scene_object_character::radius;
    const mm_vec3d duck = {0, is_crouching ? c_scene_object_character::crouch_depth : 0, 0};
    constexpr int direction_count = 24; // a door is 0.75 m wide
    mm_raycast_hit hit;
    const auto is_free = [&](const mm_vec3d& from, const mm_vec3d& way) {
        return !cast_character_ray(physics, character, {from, from + way}, hit);
    };
    const auto has_room = [&](const mm_vec3d& place)
    {
        constexpr mm_vec3d sides[] = {{radius, 0, 0}, {-radius, 0, 0}, {0, 0, radius}, {0, 0, -radius}};
        return is_free(place - duck, up) &&
               std::ranges::all_of(sides, [&](const mm_vec3d& side)
                                   { return is_free(place - duck, side) && !is_free(place + side, up * -1.3); });
    };
    std::vector<mm_vec3d> places;
    for (int i = 0; i < direction_count; ++i)
    {
        const double angle = i * 2 * pi / direction_count;
        const mm_vec3d way = mm_vec3d{std::sin(angle), 0, std::cos(angle)} * distance;
        if (!is_free(position, way) || is_free(position + way, {0, -max_drop, 0}))
            continue;
        if (const mm_vec3d place = hit.point + up; has_room(place))
            places.push_back(place);
    }
    return places;
}

// Returns the nearest place on a floor within reach of a rescuer who hangs in a harness, such as behind a helicopter's
// door.
static std::optional<mm_vec3d>
find_floor_beside_harness(mm_physics_scene& physics, const c_scene_object_character& character, const mm_vec3d& harness)
{
    constexpr double max_drop = 2; // m
    for (const double reach : {1.0, 1.5, 2.0, 2.5})
        if (const auto places = find_floors_around(physics, character, harness, reach, max_drop); !places.empty())
            return places.front();
    return std::nullopt;
}

bool detach_character_from_seat(mm_physics_scene& physics, c_scene_object_character& character)
{
    if (!character.seat)
        return false;
    c_scene_vehicle_component_seat& seat = *character.seat;
    const mm_physics_scene_object& body = *seat.body->physics_object;

    mm_vec3 velocity;
    const mm_mat4d frame = predict_seat_frame(physics, seat, velocity);
    // Players who park get off the vehicle. At speed and at sea they stay aboard, as does whoever is picked up.
    std::optional<mm_vec3d> floor =
        character.is_player() ? find_ground_exit(physics, seat, character.user_record) : std::nullopt;
    if (!floor && seat.get_pose() == c_scene_vehicle_component_seat::pose_harness)
        floor = find_floor_beside_harness(physics, character, frame.columns[3].xyz);
    if (!floor)
        floor = c_place_aboard_search(physics, character, seat, frame, velocity).find();
    const mm_vec3d exit = floor ? *floor : find_place_off_board(physics, character, frame);

    physics.destroy_constraint_fixed(seat.seat_constraint);
    seat.vacate();
    character.seat = nullptr;
    character.seat_link = character.record->attach_state.vehicle_seat = {};
    character.is_lying_in_seat = character.in_bed = false;
    // Someone who leaves a harness may hold a survivor.
    character.action_state =
        character.carried_object ? e_character_action::carrying_character : e_character_action::free;
    character.impact_cooldown = seat_impact_cooldown;
    character.update_collision_flags(physics);
    for (c_scene_object_character* next = character.follow.follower; next; next = next->follow.follower)
        next->follow.stuck_ticks = 0; // they have waited beside the seat
    mm_mat4d placement;
    placement.columns[3].xyz = exit;
    character.place(physics, placement);
    character.set_velocity(physics, velocity);
    character.stand_or_crouch(physics);

    // Until its player reports a new position, a driven character stays next to the seat, on the vehicle.
    const c_physics_user_record& vehicle = seat.body->physics_user;
    const mm_vec3d moved = physics.is_step_pending() ? vec3d_init_from_vec3(velocity / ticks_per_second) : mm_vec3d();
    character.network_path.reset(
        {mat4d_inverse_transform_point(body.transform, exit - moved), vehicle.id, vehicle.index});
    return true;
}
