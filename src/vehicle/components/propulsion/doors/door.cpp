#include "vehicle/components/propulsion/doors/door.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "foundation/math/values.h"
#include "physics/collision_groups.h"
#include "physics/solid_ray.h"
#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

static constexpr float leaf_slider_force = 10000;
static constexpr float leaf_hinge_impulse = 100;
static constexpr float leaf_hinge_distance = 0.5f; // from the center of the leaf, meters

void c_scene_vehicle_component_door::bind_definition_nodes()
{
    bind_slot(*this, open_input);
    bind_slot(*this, electric_slot);
    opening = nullptr;
}

void c_scene_vehicle_component_door::register_slots()
{
    clear_slot_lists();
    register_logic_slot(open_input);
    register_electric_slot(electric_slot, false);
}

void c_scene_vehicle_component_door::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.running))
    {
        archive.serialize("input_bool", open_input);
        archive.serialize("input_electric", electric_slot);
        archive.serialize("is_on", is_on);
    }
    serialize_leaf(archive, context);
}

void c_scene_vehicle_component_door::serialize_leaf(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    if (context.has_flag(context.physics) && leaf)
        serialize_rigid_body_state(archive, "door_physics", *context.physics_scene, *leaf);
}

void c_scene_vehicle_component_door::bind_sfx_definitions(uint32_t vehicle_id)
{
    bind_sound(*this, sound, vehicle_id, "door");
}

void c_scene_vehicle_component_door::release_sfx_definitions()
{
    sound.clear();
}

void c_scene_vehicle_component_door::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
}

// ---- The leaf ----

// A sliding leaf moves along -z. A hinged leaf's own z axis points away from its hinge, which lies along x.
mm_mat4d c_scene_vehicle_component_door::get_closed_pose() const
{
    if (!is_hinged())
    {
        const float closed = definition->door_flipped ? definition->door_upper_limit : definition->door_lower_limit;
        return make_frame({}, {0, 0, -closed * voxel_size});
    }
    const float up = mirror_signs(*this).y;
    return make_frame(rotation_x(-up * quarter_turn),
                      definition->constraint_pos_parent + mm_vec3{0, up * leaf_hinge_distance, 0});
}

void c_scene_vehicle_component_door::create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                                                    const mm_vec3&)
{
    const mm_mat4d local = make_frame(rigid_rotation(*this), get_body_position());
    const mm_mat4d closed = get_closed_pose();
    rendered_leaf_transform = body_object.transform * local * closed;
    leaf = physics.create_box(
        mat4d_get_translation(rendered_leaf_transform), definition->settings->door_size * (voxel_size / 2),
        get_moving_mass(), g_is_server ? 0 : collision::driven,
        g_is_server ? 0 : collision::driven | collision::living | collision::loose, false, !g_is_server);
    leaf_record = make_part_record(*this, body_object);
    leaf->owner = &leaf_record;
    physics.set_transform(leaf, rendered_leaf_transform);

    if (is_hinged())
    {
        const mm_vec3 signs = mirror_signs(*this);
        const mm_mat4d pivot =
            make_frame(rotation_y(signs.y * signs.z * quarter_turn), definition->constraint_pos_parent);
        joint = physics.create_constraint_hinge(&body_object, leaf, local * pivot, mat4d_inverse(closed) * pivot, true);
        physics.set_constraint_hinge_angular_limits(0, quarter_turn, joint);
    }
    else
    {
        const mm_mat4d x_to_travel = make_frame(rotation_y(quarter_turn));
        joint = physics.create_constraint_slider(&body_object, leaf, local * x_to_travel, x_to_travel, true);
        physics.set_constraint_slider_linear_limits(definition->door_lower_limit * voxel_size,
                                                    definition->door_upper_limit * voxel_size, joint);
        physics.set_constraint_slider_angular_limits(0, 0, joint);
        joint->value = -static_cast<float>(mat4d_get_translation(closed).z);
    }
    drive_leaf(physics, false, 1);
}

void c_scene_vehicle_component_door::destroy_physics(mm_physics_scene& physics)
{
    leaf_record.link = nullptr;
    if (joint && is_hinged())
        physics.destroy_constraint_hinge(joint);
    else if (joint)
        physics.destroy_constraint_slider(joint);
    if (leaf)
        physics.destroy_box(leaf);
    joint = nullptr;
    leaf = nullptr;
}

mm_physics_scene_object* c_scene_vehicle_component_door::get_own_physics_object() const
{
    return leaf;
}

void c_scene_vehicle_component_door::move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta)
{
    if (!leaf)
        return;
    rendered_leaf_transform = delta * leaf->transform;
    physics.set_transform(leaf, rendered_leaf_transform);
}

void c_scene_vehicle_component_door::latch_input(mm_physics_scene& physics, bool value)
{
    if (std::exchange(is_on, value) != value && leaf)
        physics.set_activate(leaf);
}

// Returns whether the leaf would run into somebody within the next 0.1 s on its way to the closed pose. It may move
// along those who stand on it or lean against it.
bool c_scene_vehicle_component_door::is_person_in_way(mm_physics_scene& physics, float remaining_travel) const
{
    constexpr float reach = 0.1f;      // meters, or radians of a hinge
    constexpr double min_depth = 0.03; // meters
    const mm_mat4d closed =
        body->physics_object->transform * make_frame(rigid_rotation(*this), get_body_position()) * get_closed_pose();
    const mm_vec3d fixed_point = {0, 0, is_hinged() ? -leaf_hinge_distance : 0}; // moves in a straight line, if at all
    const float share = min(reach / remaining_travel, 1.0f);
    mm_mat4d next;
    quat_to_mat4d_rotation(quat_slerp(quat_from_mat4d(leaf->transform), quat_from_mat4d(closed), share), next);
    next.columns[3].xyz = lerp(leaf->transform * fixed_point, closed * fixed_point, share) - next * fixed_point;

    std::vector<const mm_physics_scene_object*> people;
    get_body_overlap(physics, *leaf, next,
                     [&](const mm_physics_scene_object& object)
                     {
                         if (object.owner && object.owner->kind == e_physics_user::character)
                             people.push_back(&object);
                         return true;
                     });
    const auto is_in_way = [&](const mm_physics_scene_object* person)
    {
        const auto get_depth = [&](const mm_mat4d& pose)
        {
            return get_body_overlap(physics, *leaf, pose,
                                    [&](const mm_physics_scene_object& object) { return &object != person; });
        };
        return get_depth(next) > get_depth(leaf->transform) + min_depth;
    };
    return std::ranges::any_of(people, is_in_way);
}

bool c_scene_vehicle_component_door::drive_leaf(mm_physics_scene& physics, bool open, float power_factor)
{
    if (!joint)
        return false;
    const bool is_flipped = !is_hinged() && definition->door_flipped;
    const float length =
        is_hinged() ? quarter_turn : (definition->door_upper_limit - definition->door_lower_limit) * voxel_size;
    const float start = is_hinged() ? 0 : definition->door_lower_limit * voxel_size;
    const float travel = (joint->get_value() - start) / length; // 0 at the joint's lower limit, 1 at its upper one
    const float gap = is_flipped ? 1 - travel : travel;
    // Other players' characters give way to strong motors, so the leaf would close through them.
    const bool is_closing = !open && gap > 0.1f && power_factor > 0 && leaf->body;
    const bool is_blocked = is_closing && is_person_in_way(physics, gap * length);
    if (std::exchange(was_blocked, is_blocked) && !is_blocked) // it may have fallen asleep
        physics.set_activate(leaf);
    const float speed = is_blocked ? 0 : open != is_flipped ? 1 : -1;
    if (is_hinged())
        physics.set_constraint_hinge_power(joint, true, speed, power_factor * leaf_hinge_impulse);
    else
        physics.set_constraint_slider_power(joint, true, speed, power_factor * leaf_slider_force);
    if (opening)
        opening->open = gap > 0.1f;
    return !is_blocked && gap > 0.1f && gap < 0.9f;
}

// A damaged door opens.
void c_scene_vehicle_component_door::update_powered(const c_component_tick& context, bool open)
{
    latch_input(context.physics, open || damage != 0);
    const float power = electric_slot.get_power_factor();
    const bool had_power = std::exchange(has_power, power > 0);
    if (has_power && !had_power && leaf) // it may have fallen asleep halfway
        context.physics.set_activate(leaf);
    const bool is_moving = drive_leaf(context.physics, is_on, power);
    if (is_moving)
        electric_slot.draw_power(0.001f);
    sound.update(clamped(power, 0.0f, 1.0f), is_moving, get_world_position(), clamped(power * 0.5f + 0.5f, 0.0f, 1.0f),
                 0);
    context.emitters.add_audible_emitter(sound);
}

void c_scene_vehicle_component_door::update(const c_component_tick& context)
{
    update_powered(context, open_input.value);
}

// ---- Presentation ----

auto c_scene_vehicle_component_door::list_required_links() const -> std::vector<required_link>
{
    return {{&electric_slot, electric_not_connected}, {&open_input, "Missing Input"}};
}

void c_scene_vehicle_component_door::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                            const mm_mat4d& previous_transform,
                                            const c_component_render_options& options)
{
    const mm_mat4d transform = leaf ? leaf->transform : world_transform * get_closed_pose();
    const mm_mat4d previous = std::exchange(rendered_leaf_transform, transform);
    render_mesh_0(*definition, make_drawing(*this, list, transform, leaf ? previous : transform));
}

void c_scene_vehicle_component_door::draw_docking_axes(mm_immediate_drawing& drawing, const mm_camera& camera,
                                                       const mm_mat4d& world_transform) const
{
    const mm_vec3d point = to_f64(definition->magnet_offset * voxel_size);
    drawing.draw_line_transformed(camera, world_transform, point, point + to_f64(definition->connector_axis),
                                  packed_color(0xFFFF7F00));
    drawing.draw_line_transformed(camera, world_transform, point, point + to_f64(definition->connector_up),
                                  packed_color(0xFF007FFF));
}
