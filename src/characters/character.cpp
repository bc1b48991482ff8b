// A character's bodies, frames and appearance. Its tick is in character_movement.cpp.
#include "characters/character.h"

#include <algorithm>
#include <cfloat>

#include "characters/character_draw_state.h"
#include "characters/character_equipment.h"
#include "characters/skeleton_library.h"
#include "environment/hazards/emitter_records.h"
#include "foundation/io/archive.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_state.h"
#include "platform/role.h"
#include "serialisation/game_settings.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{

constexpr int32_t character_group = collision::moving | collision::loose | collision::living | collision::strikable;
constexpr int32_t character_mask = collision::ray_mask;
constexpr float head_center_height = 0.58f;
constexpr float eye_height = 0.712f;

mm_mat4d raise_frame(mm_mat4d frame, double height)
{
    frame.columns[3].xyz += frame.columns[1].xyz * height;
    return frame;
}

mm_mat4d turn_frame(const mm_mat4d& frame, float yaw)
{
    mm_mat4d turn;
    mat4d_set_rotation_y(turn, yaw);
    return frame * turn;
}

} // namespace

c_scene_object_character::c_scene_object_character(c_pseudo_object& owner, const mm_vec3d& position, e_char_type type)
    : c_scene_object(make_rigid_transform(limit_position(position), {})),
      record(&owner),
      char_type(type),
      peer_id(owner.char_network_peer_id),
      is_local(owner.is_local_character),
      user_record{.kind = e_physics_user::character, .id = owner.id, .object_id = owner.id, .owner = &owner},
      tail_offset(owner.char_tail_offset),
      previous_health(owner.pseudo_health),
      random_state(owner.id),
      equipment(std::make_unique<c_character_equipment>())
{
    // A character that was spawned with a turned matrix has no look angles yet, only the direction that it faces.
    const bool has_direction = tail_offset.x != 0 || tail_offset.z != 0;
    const bool uses_direction = owner.char_orientation == mm_vec2() && has_direction;
    set_look(uses_direction ? mm_vec2{std::atan2(-tail_offset.x, -tail_offset.z), 0} : owner.char_orientation);
    input.view = {look_yaw, look_pitch};
    reset_network_positions();
    parachute_sound.one_shot_file = "audio/fx4/parachute_deploy.ogg";
    parachute_sound.loop_file = "audio/fx4/parachute_loop.ogg";
    parachute_sound.is_enabled = !g_is_dedicated_server;
}

c_scene_object_character::~c_scene_object_character()
{
    if (equipment->transponder)
        equipment->transponder->is_transmitting = false;
}

// ---- Bodies ----

void c_scene_object_character::create_physics_body(mm_physics_scene& physics, bool driven)
{
    mm_assert(!seat && !ladder_constraint && !carrier);
    destroy_physics(physics);
    is_driven = driven;
    is_crouching = can_tilt = has_friction = false;
    velocity = previous_velocity = body_velocity = {};
    ground_ray = ceiling_ray = {}; // the physics world may be another one
    clear_damage_inputs();
    mat4d_set_rotation(transform, {});

    const auto create_capsule = [&](bool crouched)
    {
        const float height = 2 * (half_height - radius - (crouched ? crouch_depth : 0));
        return physics.create_capsule(get_capsule_transform(crouched).columns[3].xyz, radius, height, mass,
                                      character_group, crouched ? collision::nothing : character_mask,
                                      /*driven*/ false,
                                      /*keep_awake*/ true, /*axis*/ 2);
    };
    capsule = create_capsule(false);
    capsule_crouched = create_capsule(true);
    sphere = physics.create_sphere(raise_frame(transform, head_center_height).columns[3].xyz, 0.24f, mass,
                                   character_group, collision::ray_only, /*keep_awake*/ true);
    capsule->owner = capsule_crouched->owner = sphere->owner = &user_record;
    physics.set_friction(capsule, 0);
    update_collision_flags(physics);
}

void c_scene_object_character::destroy_physics(mm_physics_scene& physics)
{
    ragdoll.destroy(physics);
    is_ragdoll = false;
    if (ladder_constraint)
        physics.destroy_constraint_slider(std::exchange(ladder_constraint, nullptr));
    if (!capsule)
        return;
    physics.destroy_capsule(std::exchange(capsule, nullptr));
    physics.destroy_capsule(std::exchange(capsule_crouched, nullptr));
    physics.destroy_sphere(std::exchange(sphere, nullptr));
}

mm_physics_scene_object* c_scene_object_character::get_body() const
{
    return is_crouching ? capsule_crouched : capsule;
}

bool c_scene_object_character::is_kinematic() const
{
    return (get_body()->collision_flags & physics_flag_driven) != 0;
}

void c_scene_object_character::update_collision_flags(mm_physics_scene& physics)
{
    constexpr float attached_mass = 1; // so that it hardly loads what holds it
    struct body_mode
    {
        int32_t flags = 0;
        float mass = c_scene_object_character::mass;
        bool can_tilt = false; // an attached body that can't tilt would brake its vehicle's turning
        float gravity = 10;
    };

    body_mode mode;
    if (action_state == e_character_action::carried)
        mode = {physics_flag_no_contact_response, attached_mass, true, 0};
    else if (is_seated() || action_state == e_character_action::seized)
        mode = {physics_flag_no_contact_response, attached_mass, true};
    else if (is_on_ladder())
        mode = {.can_tilt = true, .gravity = 0}; // on board, too, players weigh nothing
    else if (is_driven)
        mode = {.flags = physics_flag_driven};
    else if (is_ragdoll)
        mode = ragdoll.empty() ? body_mode{.can_tilt = true}
                               : body_mode{.flags = physics_flag_no_contact_response, .gravity = 0};

    const auto apply = [&](mm_physics_scene_object* object, const body_mode& wanted)
    {
        physics.set_collision_flags(object, wanted.flags);
        physics.set_mass(wanted.mass, object);
        physics.set_angular_factor(wanted.can_tilt ? 1 : 0, object);
        physics.set_gravity(wanted.gravity, object);
    };
    const body_mode passive = {.flags = physics_flag_no_contact_response | physics_flag_passive, .gravity = 0};
    mm_physics_scene_object* const body = get_body();
    apply(body, mode);
    apply(is_crouching ? capsule : capsule_crouched, passive);
    apply(sphere, passive);

    if (std::exchange(can_tilt, mode.can_tilt) && !can_tilt)
    {
        // Stand upright, and keep facing the same way in the world.
        const mm_vec3d facing = turn_frame(transform, look_yaw).columns[2].xyz;
        set_look({static_cast<float>(std::atan2(facing.x, facing.z)), look_pitch});
        set_rotation(physics, {});
        physics.set_angular_velocity(body, {});
    }
    if (mode.flags == physics_flag_driven)
        physics.set_transform_kinematic(body, get_capsule_transform(is_crouching));
}

void c_scene_object_character::set_crouching(mm_physics_scene& physics, bool crouching)
{
    if (crouching == is_crouching)
        return;
    mm_physics_scene_object* const old_body = get_body();
    is_crouching = crouching;
    mm_physics_scene_object* const body = get_body();
    physics.set_collision_masks(old_body, character_group, collision::nothing);
    physics.set_collision_masks(body, character_group, character_mask);
    physics.set_transform(body, get_capsule_transform(crouching));
    physics.set_linear_velocity(body, old_body->linear_velocity);
    physics.set_friction(body, 0);
    has_friction = false;
    update_collision_flags(physics);
    update_stoop(physics);
}

void c_scene_object_character::update_stoop(mm_physics_scene& physics)
{
    constexpr double reach = half_height; // a standing character's eyes are as far below the top of its capsule
    constexpr double aside = 0.1;         // the view would show the inside of a ceiling whose edge is nearer
    stoop = 0;
    if (!is_crouching)
        return;
    const mm_vec3d middle = get_middle();
    for (const mm_vec3d& offset :
         {mm_vec3d{}, mm_vec3d{aside, 0, 0}, mm_vec3d{-aside, 0, 0}, mm_vec3d{0, 0, aside}, mm_vec3d{0, 0, -aside}})
    {
        const mm_vec3d from = middle + offset;
        mm_raycast_hit ceiling;
        if (raycast_solid_past(physics, {from, from + mm_vec3d{0, reach, 0}}, &user_record, ceiling))
            stoop = clamped(static_cast<float>(from.y + reach - ceiling.point.y), stoop, crouch_depth);
    }
}

bool c_scene_object_character::has_headroom(mm_physics_scene& physics) const
{
    constexpr double aside = 0.15;          // a wall may touch the full radius
    constexpr double shoulder_height = 0.7; // of the capsule's round top there, above the position
    constexpr struct
    {
        mm_vec3d offset;
        double height;
    } columns[] = {{{}, half_height},
                   {{aside, 0, 0}, shoulder_height},
                   {{-aside, 0, 0}, shoulder_height},
                   {{0, 0, aside}, shoulder_height},
                   {{0, 0, -aside}, shoulder_height}};

    const mm_vec3d back = get_position() - mm_vec3d{0, crouch_depth, 0};
    const auto is_obstacle = [&](const mm_raycast_hit& hit)
    {
        const c_physics_user_record* const owner = hit.object ? hit.object->owner : nullptr;
        if (!owner || owner->kind != e_physics_user::character)
            return !owner || !carried_object ||
                   owner->object_id != record->attach_state.carrying_object.scene_object_id;
        // People beside the character give way, but not those who stand on its back.
        return owner != &user_record && hit.object->transform.columns[3].xyz.y > get_position().y + crouch_depth;
    };
    mm_ring_queue<mm_raycast_hit> hits;
    for (const auto& [offset, height] : columns)
    {
        hits.clear();
        physics.raycast_all_solid({back + offset, back + offset + mm_vec3d{0, crouch_depth + height, 0}}, hits);
        if (std::ranges::any_of(hits, is_obstacle))
            return false;
    }
    return true;
}

void c_scene_object_character::stand_or_crouch(mm_physics_scene& physics)
{
    set_crouching(physics, can_crouch() && !has_headroom(physics));
}

void c_scene_object_character::start_ragdoll(mm_physics_scene& physics)
{
    if (is_ragdoll)
        return;
    set_crouching(physics, false);
    is_ragdoll = true;
    if (!is_driven) // a driven character lies where its own process reports it
    {
        c_bone_matrices model;
        compute_pose(model);
        if (ragdoll.build(physics, get_skeleton(), model, get_transform(), user_record))
            ragdoll.set_velocity(physics, capsule->linear_velocity);
    }
    update_collision_flags(physics);
}

void c_scene_object_character::end_ragdoll(mm_physics_scene& physics)
{
    if (!std::exchange(is_ragdoll, false))
        return;
    ragdoll.destroy(physics);
    update_collision_flags(physics);
    if (!is_driven) // otherwise its own process reports when it stands
        set_position(physics, get_position() + mm_vec3d{0, half_height, 0});
}

void c_scene_object_character::compute_pose(c_bone_matrices& model) const
{
    c_bone_matrices local;
    get_skeleton().evaluate_pose(animation.previous_clip, animation.clip, animation.previous_phase, animation.phase,
                                 animation.blend, local);
    get_skeleton().compute_bone_matrices(local, nullptr, model);
}

bool c_scene_object_character::is_lying_in_pose() const
{
    return ragdoll.empty() && (is_ragdoll || is_lying_in_seat || is_held()) && !get_skeleton().bones.empty();
}

std::optional<double> c_scene_object_character::raycast_pose(const mm_ray& segment) const
{
    c_bone_matrices model;
    compute_pose(model);
    std::optional<double> nearest;
    for (size_t i = 0; i < get_skeleton().bones.size(); ++i)
    {
        const c_skeleton_bone& bone = get_skeleton().bones[i];
        if (!bone.is_physical)
            continue;
        const double width = max(bone.radius, c_ragdoll::min_radius), reach = bone.length / 2 + width;
        const mm_mat4d placement = get_transform() * mat4d_init_from_mat4(model[i]) * bone.capsule_frame;
        mm_ray_hit hit;
        if (!ray_hit_oriented_box({placement, {{-width, -reach, -width}, {width, reach, width}}}, segment, hit))
            continue;
        const double distance = vec3d_distance(segment.from, hit.point);
        nearest = min(nearest.value_or(distance), distance);
    }
    return nearest;
}

mm_mat4d c_scene_object_character::get_capsule_transform(bool crouched) const
{
    return raise_frame(transform, crouched ? -crouch_depth : 0);
}

mm_mat4d c_scene_object_character::get_lowered_frame() const
{
    return raise_frame(transform, is_crouching ? -crouch_depth - stoop : 0);
}

// Gives the bodies that don't collide the velocity too, so that they keep up during the step.
void c_scene_object_character::place_passive_bodies(mm_physics_scene& physics)
{
    const auto follow_body = [&](mm_physics_scene_object* object, const mm_mat4d& placement)
    {
        if (object->transform != placement)
            physics.set_transform(object, placement);
        if (object->linear_velocity != body_velocity)
            physics.set_linear_velocity(object, body_velocity);
    };
    follow_body(is_crouching ? capsule : capsule_crouched, get_capsule_transform(!is_crouching));
    follow_body(sphere, raise_frame(get_lowered_frame(), head_center_height));
}

void c_scene_object_character::place(mm_physics_scene& physics, const mm_mat4d& placement)
{
    if (!ragdoll.empty())
        ragdoll.move_by(physics, placement.columns[3].xyz - ragdoll.get_position());
    transform = placement;
    enclosure = {};
    foothold = {};
    physics.set_transform(get_body(), get_capsule_transform(is_crouching));
    if (is_kinematic())
        physics.set_transform_kinematic(get_body(), get_capsule_transform(is_crouching));
    place_passive_bodies(physics);
}

static constexpr double max_glide = 2; // meters; moving further in one step would fling whatever it hits

void c_scene_object_character::glide_to(mm_physics_scene& physics, const mm_vec3d& position,
                                        const mm_vec3d& carrier_step, bool is_jump)
{
    if (!is_kinematic())
        return set_position(physics, position);
    mm_mat4d placement = transform;
    placement.columns[3].xyz = limit_position(position - carrier_step);
    if (is_jump || vec3d_distance(placement.columns[3].xyz, get_position()) > max_glide)
        place(physics, placement);
    placement.columns[3].xyz = limit_position(position);
    physics.set_transform_kinematic(get_body(), raise_frame(placement, is_crouching ? -crouch_depth : 0));
}

void c_scene_object_character::set_position(mm_physics_scene& physics, const mm_vec3d& position)
{
    const double distance = vec3d_distance(position, get_position());
    transform.columns[3].xyz = limit_position(position);
    if (is_kinematic() && distance <= max_glide)
        physics.set_transform_kinematic(get_body(), get_capsule_transform(is_crouching));
    else
        place(physics, transform);
}

void c_scene_object_character::set_rotation(mm_physics_scene& physics, const mm_mat3& rotation)
{
    mat4d_set_rotation(transform, rotation);
    place(physics, transform);
}

void c_scene_object_character::transform_by(mm_physics_scene& physics, const mm_mat4d& matrix)
{
    place(physics, make_rigid_transform(matrix * transform));
    if (!can_tilt)
        set_rotation(physics, {});
}

void c_scene_object_character::set_velocity(mm_physics_scene& physics, const mm_vec3& new_velocity)
{
    velocity = previous_velocity = body_velocity = ground_velocity = new_velocity;
    for (mm_physics_scene_object* const object :
         std::initializer_list<mm_physics_scene_object*>{capsule, capsule_crouched, sphere})
    {
        physics.set_linear_velocity(object, new_velocity);
        physics.set_angular_velocity(object, {});
    }
    ragdoll.set_velocity(physics, new_velocity);
}

void c_scene_object_character::receive_network_position(const c_network_position& reported, uint32_t period)
{
    if (is_driven)
        network_path.add(reported, period);
    else
        network_path.reset(reported);
}

void c_scene_object_character::reset_network_positions()
{
    network_path.reset({.position = get_position()});
}

void c_scene_object_character::read_back_from_physics(mm_physics_scene& physics)
{
    constexpr float impact_change = 1.5f; // m/s per tick
    constexpr uint32_t max_impact_ticks = 3;

    mm_physics_scene_object* const body = get_body();
    if (body->is_asleep) // its player has left
        return;
    const mm_vec3 new_velocity = ragdoll.empty() ? body->linear_velocity : ragdoll.links[0].body->linear_velocity;
    if (ragdoll.empty())
        transform = raise_frame(body->transform, is_crouching ? crouch_depth : 0);
    else
    {
        transform.columns[3].xyz = ragdoll.get_position();
        physics.set_transform(body, transform);
        physics.set_linear_velocity(body, new_velocity);
    }

    // An impact can spread over several ticks, and a car's bumper hits before its hood. Reporting it as one change
    // makes the damage independent of where in the physics step the contact began.
    const bool is_in_impact =
        impact_ticks > 0 ? impact_ticks < max_impact_ticks : vec3_distance(new_velocity, body_velocity) > impact_change;
    impact_ticks = is_in_impact ? impact_ticks + 1 : 0;
    body_velocity = new_velocity;
    previous_velocity = velocity;
    if (!is_in_impact)
        velocity = new_velocity;
    place_passive_bodies(physics);
}

void c_scene_object_character::serialize_state(mm_archive& archive, mm_physics_scene& physics)
{
    archive.serialize("character_health", record->pseudo_health);
    archive.serialize("attach_state", record->attach_state);
    serialize_rigid_body_state(archive, "capsule", physics, *capsule);
    serialize_rigid_body_state(archive, "capsule_crouched", physics, *capsule_crouched);
    serialize_rigid_body_state(archive, "sphere", physics, *sphere);
}

void c_scene_object_character::move_received_state(mm_physics_scene& physics, const mm_vec3d& way)
{
    constexpr double tolerated_ragdoll_error = 0.5; // meters

    for (mm_physics_scene_object* const body :
         std::initializer_list<mm_physics_scene_object*>{capsule, capsule_crouched, sphere})
        physics.move_by(body, way);
    if (ragdoll.empty())
        return;
    const mm_vec3d error = capsule->transform.columns[3].xyz - ragdoll.get_position();
    if (vec3d_length(error) > tolerated_ragdoll_error)
        ragdoll.move_by(physics, error);
}

void c_scene_object_character::clear_damage_inputs()
{
    std::fill(std::begin(damage_rates), std::end(damage_rates), 0.0f);
    direct_damage = 0;
}

void c_scene_object_character::set_move_target(bool sprint, const mm_vec3d& target)
{
    move_target = target;
    has_move_target = true;
    is_sprinting = sprint;
}

// ---- Queries ----

bool c_scene_object_character::is_simulated_here() const
{
    return is_local || (g_is_server && !is_player());
}

bool c_scene_object_character::has_survival_step() const
{
    const c_difficulty_settings& settings = get_difficulty_settings();
    return is_simulated_here() &&
           (is_player() ? settings.player_damage : char_type == e_char_type::npc && settings.npc_damage);
}

c_body_link c_scene_object_character::get_support() const
{
    const c_attachment_vehicle& link = is_seated() ? seat_link : ladder.on_vehicle;
    return is_seated() || is_on_ladder() ? c_body_link{link.vehicle_id, link.body_index} : ground;
}

mm_vec3 c_scene_object_character::limit_velocity(const mm_vec3& wanted, float speed) const
{
    mm_vec3 base = is_kinematic() ? ground_velocity : velocity;
    if (!std::isfinite(vec3_length(wanted)))
        return base;
    if (is_kinematic() && !is_grounded)
    {
        // Whoever has jumped off is slowed by the air, and falls.
        const float share = vec3_dot(wanted, base) / max(vec3_length_squared(base), FLT_MIN);
        base *= clamped(share, 0.0f, 1.0f);
        base.y = min(base.y, max(wanted.y, velocity.y));
    }
    const mm_vec3 own = wanted - base;
    return base + vec3_normalized(own) * min(vec3_length(own), speed);
}

mm_vec3d c_scene_object_character::get_head_position() const
{
    if (const std::optional<mm_vec3d> camera = seat ? seat->get_camera_position() : std::nullopt)
        return *camera;
    return raise_frame(get_lowered_frame(), eye_height).columns[3].xyz;
}

mm_vec3d c_scene_object_character::get_middle() const
{
    return get_capsule_transform(is_crouching).columns[3].xyz;
}

mm_mat4d c_scene_object_character::get_transform(bool first_person_offset) const
{
    mm_mat4d frame = turn_frame(get_lowered_frame(), is_seated() ? 0 : look_yaw);
    if (first_person_offset && is_local && draw_state)
        frame.columns[3].xyz += vec3d_init_from_vec3(draw_state->first_person_offset);
    return frame;
}

mm_mat4d c_scene_object_character::get_look_frame() const
{
    mm_mat4d pitch;
    mat4d_set_rotation_x(pitch, look_pitch);
    return get_heading_frame() * pitch;
}

mm_mat4d c_scene_object_character::get_heading_frame() const
{
    return turn_frame(get_lowered_frame(), look_yaw);
}

mm_mat4d c_scene_object_character::get_carry_frame() const
{
    mm_mat4d frame = get_transform();
    frame.columns[3].xyz = frame * mm_vec3d{0, 0.2, 0.45};
    return frame;
}

void c_scene_object_character::set_look(const mm_vec2& yaw_and_pitch)
{
    look_yaw = target_look_yaw = finite_or_zero(yaw_and_pitch.x);
    look_pitch = target_look_pitch = finite_or_zero(yaw_and_pitch.y);
}

c_character_input c_scene_object_character::get_movement_input() const
{
    c_character_input moving = input;
    if (equipment->remote_control)
    {
        moving.move = {};
        moving.buttons &= uint64_t{1} << character_button_crouch;
    }
    return moving;
}

// ---- Appearance ----

void c_scene_object_character::load_body_model(c_skeleton_library& library, const c_character_visual_data& appearance)
{
    visual_data.copy_from(appearance);
    for (size_t i = 0; i < parts.size(); ++i)
        load_part(library, static_cast<e_character_part>(i));
    animation.bind(get_skeleton());
    if (library.has_graphics() && !draw_state)
        draw_state = std::make_unique<c_character_draw_state>();
}

void c_scene_object_character::load_outfit_models(c_skeleton_library& library)
{
    visual_data.special_outfit_mesh = record->visual_data.special_outfit_mesh;
    load_part(library, e_character_part::special_outfit);
}

void c_scene_object_character::load_part(c_skeleton_library& library, e_character_part part)
{
    const int32_t number = get_character_part_number(visual_data, part);
    const bool is_needed = part == e_character_part::body || (number != 0 && library.has_graphics());
    const c_skeletal_animation* const mesh =
        is_needed ? &library.get(get_character_part_path(visual_data.is_male, part, number)) : nullptr;
    parts[static_cast<size_t>(part)] = mesh && mesh->is_loaded ? mesh : nullptr;
}

const c_skeletal_animation& c_scene_object_character::get_skeleton() const
{
    static const c_skeletal_animation empty;
    const c_skeletal_animation* const body = get_part(e_character_part::body);
    return body ? *body : empty;
}
