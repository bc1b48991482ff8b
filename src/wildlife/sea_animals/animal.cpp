#include "wildlife/sea_animals/animal.h"

#include "characters/character.h"
#include "characters/skeleton_library.h"
#include "environment/particles/particle_emitter.h"
#include "foundation/io/archive.h"
#include "foundation/math/rigid_transform.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "render/base/immediate_drawing.h"
#include "serialisation/game_settings.h"
#include "wildlife/sea_animals/animal_wake.h"
#include "wildlife/wildlife_math.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

using e_animal_kind = e_animal_descriptor_type;

static const char* get_animal_model(e_animal_kind kind, bool is_megalodon)
{
    if (kind == e_animal_kind::whale)
        return "meshes/animal_blue_whale.anim";
    if (kind == e_animal_kind::kraken)
        return "meshes/animal_kraken.anim";
    if (get_seasonal_flags() & seasonal_flag_halloween)
        return "meshes/animal_fish_shark_halloween.anim";
    return is_megalodon ? "meshes/animal_fish_shark_megalodon.anim" : "meshes/animal_fish_shark.anim";
}

void load_animal_skeletons(c_skeleton_library& library)
{
    for (const e_animal_kind kind : {e_animal_kind::shark, e_animal_kind::whale, e_animal_kind::kraken})
        library.get(get_animal_model(kind, false));
    library.get(get_animal_model(e_animal_kind::shark, true));
}

c_scene_object_animal::c_scene_object_animal(c_pseudo_object& record, const mm_mat4d& placement,
                                             e_animal_kind animal_kind, float animal_scale)
    : c_scene_object(placement),
      owner(record),
      kind(animal_kind),
      scale(clamped(animal_scale, min_scale, max_scale)),
      size_factor(kind == e_animal_kind::whale ? 5
                  : is_kraken()                ? 10
                                               : 1),
      target_location(get_position()),
      user_record{.kind = e_physics_user::animal, .object_id = record.id, .owner = &record}
{
}

c_scene_object_animal::~c_scene_object_animal() = default;

bool c_scene_object_animal::initialise(mm_physics_scene& physics, c_skeleton_library& skeletons)
{
    static constexpr const char* shark_clips[] = {
        "swimming", "attack_underwater", "swimming_aggressive", "beached", "swimming", "swimming", "deceased"};
    static constexpr const char* whale_clips[] = {"swimming",   "swimming",  "swimming", "beached",
                                                  "turn_right", "turn_left", "deceased"};
    animation = &skeletons.get(get_animal_model(kind, is_megalodon()));
    for (size_t i = 0; i < slots.size() && !is_kraken(); ++i)
        slots[i].clip = max(animation->find_clip((kind == e_animal_kind::whale ? whale_clips : shark_clips)[i]), 0);
    if (!g_is_dedicated_server)
        wake = std::make_unique<c_animal_wake>(scale);
    if (is_kraken())
        body = ragdoll.build(physics, *animation, user_record, get_mesh_frame(), scale);
    else
        create_body(physics);
    return body != nullptr;
}

// ---- The body ----

void c_scene_object_animal::create_body(mm_physics_scene& physics)
{
    const bool is_driven = !g_is_server;
    body = physics.create_capsule(get_position(), get_body_radius(), get_size() * 2.74f, get_mass(),
                                  is_driven ? collision::driven : 0, is_driven ? collision::loose : 0, is_driven,
                                  /*keep_awake*/ false, /*axis*/ 2);
    body->owner = &user_record;
    place_body(physics, transform);
    if (is_perched)
    {
        physics.set_angular_factor(0, body);
        physics.set_linear_factor(body, {0, 1, 0});
    }
}

void c_scene_object_animal::destroy_body(mm_physics_scene& physics)
{
    mm_assert(!grab_constraint);
    if (is_kraken())
        ragdoll.destroy(physics);
    else if (body)
        physics.destroy_capsule(body);
    body = nullptr;
}

// Moves the body, and with it the kraken's other capsules.
void c_scene_object_animal::place_body(mm_physics_scene& physics, const mm_mat4d& placement)
{
    transform = placement;
    if (!body)
        return;
    const mm_mat4d change = placement * mat4d_inverse(body->transform);
    for (const c_ragdoll::link& link : ragdoll.parts.links)
        physics.set_transform(link.body, make_rigid_transform(change * link.body->transform));
    physics.set_transform(body, placement);
    if (!g_is_server)
        physics.set_transform_kinematic(body, placement);
    mesh_state.reset();
}

void c_scene_object_animal::set_position(mm_physics_scene& physics, const mm_vec3d& position)
{
    mm_mat4d placement = transform;
    mat4d_get_translation(placement) = position;
    place_body(physics, placement);
    if (!body)
        return;
    physics.set_linear_velocity(body, {});
    physics.set_angular_velocity(body, {});
    ragdoll.parts.set_velocity(physics, {});
}

void c_scene_object_animal::set_rotation(mm_physics_scene& physics, const mm_mat3& rotation)
{
    mm_mat4d placement = transform;
    mat4d_set_rotation(placement, rotation);
    place_body(physics, placement);
}

void c_scene_object_animal::launch_from_perch(mm_physics_scene& physics)
{
    is_perched = false;
    physics.set_angular_factor(1, body);
    physics.set_linear_factor(body, {1, 1, 1});
    const mm_vec3 leap = get_axis(body->transform, 1) * 250 - get_axis(body->transform, 0) * 300;
    physics.set_impulse_clamped(body, leap * get_mass(), {0, 0.025f, 0}, true, 5000, get_mass());
}

mm_physics_scene_object_capsule& c_scene_object_animal::get_steering_capsule() const
{
    return is_kraken() && state != e_animal_state::bite ? *ragdoll.head_capsule : *body;
}

void c_scene_object_animal::read_back_from_physics(mm_physics_scene& physics)
{
    transform = body->transform;
    if (!seized_character)
        return;
    // The character lies across the jaws.
    mm_mat4d jaws;
    mat4d_set_rotation_x(jaws, pi_f64 / 2);
    mat4d_get_translation(jaws) = mm_vec3d{0, 1.75, 0} * scale;
    seized_character->place(physics, transform * jaws);
    seized_character->set_velocity(physics, body->linear_velocity);
}

// ---- State ----

void c_scene_object_animal::serialize_state(mm_archive& archive)
{
    archive.serialize("target_forward", target_forward);
    archive.serialize("target_location", target_location);
    archive.serialize("state", state);
}

void c_scene_object_animal::follow_health()
{
    const bool was_alive = std::exchange(is_alive, owner.pseudo_health > 0);
    just_died |= was_alive && !is_alive;
}

void c_scene_object_animal::take_damage(float amount)
{
    if (!(owner.pseudo_health > 0))
        return;
    if (kind == e_animal_kind::shark && !is_megalodon())
    {
        state = e_animal_state::retreat;
        state_timer = 180;
    }
    if (is_kraken())
        agitation += amount * amount / 200;
    owner.pseudo_health = max(owner.pseudo_health - amount, 0.0f);
    follow_health();
}

// ---- Drawing ----

void c_scene_object_animal::set_animation_slot(e_animal_slot slot)
{
    const int32_t clip = get_slot(slot).clip;
    if (clip == get_slot(current_slot).clip)
        return;
    if (clip == get_slot(previous_slot).clip)
    {
        std::swap(current_slot, previous_slot);
        slot_blend = 1 - slot_blend;
    }
    else if (slot_blend >= 1)
    {
        previous_slot = std::exchange(current_slot, slot);
        slot_blend = 0;
        get_slot(slot).phase = 0;
    }
}

void c_scene_object_animal::advance_animation()
{
    const float slowness = clamped(get_size(), 1.0f, 5.0f);
    slot_blend = min(slot_blend + 1.0f / 30 / slowness, 1.0f);
    get_slot(current_slot).phase += static_cast<uint16_t>(1500 / slowness);
}

mm_mat4d c_scene_object_animal::get_mesh_frame() const
{
    // Models have y up. The whale's points along -x, the others along +x.
    const bool is_whale = kind == e_animal_kind::whale;
    mm_mat4d quarter_turn, flip;
    mat4d_set_rotation_z(quarter_turn, is_whale ? -pi_f64 / 2 : pi_f64 / 2);
    mat4d_set_rotation_x(flip, is_whale ? 0 : pi_f64);
    return transform * quarter_turn * flip;
}

mm_mat4d c_scene_object_animal::get_render_transform() const
{
    mm_mat4d scaling;
    mat4d_set_scale_uniform(scaling, scale);
    return body ? get_mesh_frame() * scaling : transform;
}

void c_scene_object_animal::evaluate_pose(c_bone_matrices& local) const
{
    if (is_kraken())
        return ragdoll.parts.get_pose(*animation, get_render_transform(), local);
    const animation_slot& previous = slots[static_cast<size_t>(previous_slot)];
    const animation_slot& current = slots[static_cast<size_t>(current_slot)];
    animation->evaluate_pose(previous.clip, current.clip, previous.phase, current.phase, slot_blend, local);
}

void c_scene_object_animal::draw_debug(const mm_camera& camera, mm_immediate_drawing& drawing) const
{
    static constexpr mm_color8 state_colors[] = {{0, 255, 0, 255}, {255, 128, 0, 255}, {128, 255, 0, 255},
                                                 {255, 0, 0, 255}, {128, 0, 0, 255},   {0, 255, 255, 255}};
    const mm_vec3d& position = get_position();
    drawing.draw_line_transformed(camera, transform, {}, {0, 2, 0}, {255, 0, 0, 255});
    drawing.draw_line_transformed(camera, transform, {}, {0, 0, -2}, {0, 255, 0, 255});
    drawing.draw_line_transformed(camera, transform, {}, {2, 0, 0}, {0, 0, 255, 255});
    drawing.draw_line(camera, position, position + vec3d_init_from_vec3(steer_direction * 2), {0, 255, 255, 255});
    for (const probe& sample : probes)
        drawing.draw_line(camera, sample.ray.from, sample.ray.to,
                          sample.is_hit ? mm_color8{255, 0, 255, 64} : mm_color8{255, 255, 0, 64});
    const size_t state_index = static_cast<size_t>(state);
    drawing.draw_box_solid_sized(camera, make_rigid_transform(position + mm_vec3d{0, 2, 0}, {}), {0.5, 0.5, 0.5},
                                 state_colors[state_index < std::size(state_colors) ? state_index : 0]);
    drawing.draw_line(camera, position, target_location, {255, 255, 255, 128});
    for (const mm_ray& segment : ragdoll.segments)
        drawing.draw_line(camera, segment.from, segment.to, {255, 0, 255, 255});
}
