#include "vehicle/components/propulsion/component_support.h"

#include "environment/particles/particle_manager.h"
#include "foundation/math/rigid_transform.h"
#include "physics/collision_groups.h"
#include "physics/physics_ghost_object.h"
#include "physics/solid_ray.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/slots/network_search.h"
#include "vehicle/components/machinery/electric.h"

#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>

namespace propulsion
{
// ---- Geometry ----

mm_mat3 rotation_about(const mm_vec3& axis, float angle)
{
    mm_mat4d matrix;
    mat4d_set_rotation_axis_angle(matrix, to_f64(axis), angle);
    return mat4d_get_rotation(matrix);
}

mm_mat3 transposed(const mm_mat3& m)
{
    const mm_vec3* const c = m.columns;
    return {{{c[0].x, c[1].x, c[2].x}, {c[0].y, c[1].y, c[2].y}, {c[0].z, c[1].z, c[2].z}}};
}

mm_mat4d make_frame(const mm_mat3& rotation, const mm_vec3& origin)
{
    mm_mat4d frame;
    mat4d_set_rotation(frame, rotation);
    mat4d_get_translation(frame) = to_f64(origin);
    return frame;
}

mm_mat4d make_scale(const mm_vec3& factors)
{
    mm_mat4d scale;
    mat4d_set_scale(scale, factors.x, factors.y, factors.z);
    return scale;
}

mm_vec3 limit_length(const mm_vec3& v, float max_length)
{
    const double length = vec3d_length(to_f64(v));
    if (!std::isfinite(length))
        return {};
    return length > max_length ? to_f32(to_f64(v) * (max_length / length)) : v;
}

bool is_spin_mirrored(const component& part, uint32_t axis)
{
    const mm_vec3i signs = part.definition->get_mirror_signs();
    return axis < 3 && signs[(axis + 1) % 3] != signs[(axis + 2) % 3];
}

mm_mat3 rigid_rotation(const component& part)
{
    if (!part.has_valid_rotation())
        return {};
    mm_mat3 rotation = mat3i_to_mat3(part.rotation);
    rotation.columns[0] = vec3_cross(rotation.columns[1], rotation.columns[2]);
    return rotation;
}

// ---- Physics ----

c_physics_user_record make_part_record(component& part, const mm_physics_scene_object& body_object)
{
    c_physics_user_record record = *body_object.owner;
    record.link = &part;
    return record;
}

static bool is_vehicle_record(const c_physics_user_record* record)
{
    return record && (record->kind == e_physics_user::vehicle_body || record->kind == e_physics_user::component);
}

component* find_part_owner(const mm_physics_scene_object& object)
{
    return is_vehicle_record(object.owner) ? static_cast<component*>(object.owner->link) : nullptr;
}

bool is_part_of_vehicle(const mm_physics_scene_object& object, uint32_t vehicle_id)
{
    return is_vehicle_record(object.owner) && object.owner->id == vehicle_id;
}

bool cast_ground_ray(mm_physics_scene& physics, const mm_vec3d& from, const mm_vec3& to_end,
                     const std::function<bool(const mm_physics_scene_object&)>& is_skipped, mm_raycast_hit& out_hit)
{
    const auto is_ignored = [&](const mm_physics_scene_object& object)
    { return (object.owner && object.owner->kind == e_physics_user::character) || is_skipped(object); };
    return raycast_body(physics, {from, from + to_f64(to_end)}, is_ignored, out_hit);
}

mm_physics_ghost_object* create_box_ghost(mm_physics_scene& physics, const mm_mat4d& transform,
                                          const mm_vec3& half_extents)
{
    return physics.create_ghost(std::make_unique<btBoxShape>(btVector3(half_extents.x, half_extents.y, half_extents.z)),
                                transform, collision::moving, collision::strikable);
}

mm_physics_ghost_object* create_sphere_ghost(mm_physics_scene& physics, const mm_vec3d& center, float radius)
{
    return physics.create_ghost(std::make_unique<btSphereShape>(radius), make_rigid_transform(center, {}),
                                collision::sensor | collision::loose | collision::unseen, collision::everything);
}

// ---- Slots ----

void bind_slot(const component& part, c_vehicle_logic_slot& slot, uint32_t index)
{
    slot.node = part.find_logic_node(index, slot.mode, slot.type);
}

void bind_slot(const component& part, c_vehicle_fluid_slot& slot, uint32_t index)
{
    slot.node = part.find_logic_node(index, e_logic_node_mode::input, e_logic_node_type::fluid);
}

void bind_slot(const component& part, c_vehicle_torque_slot& slot, uint32_t index)
{
    slot.node = part.find_logic_node(index, e_logic_node_mode::input, e_logic_node_type::power);
}

void bind_slot(const component& part, c_vehicle_electric_slot& slot)
{
    slot.node = part.find_logic_node(0, e_logic_node_mode::input, e_logic_node_type::electric);
}

void link_torque_slots(c_vehicle_torque_slot& a, c_vehicle_torque_slot& b)
{
    if (!a.node || !b.node)
        return;
    a.link = &b;
    b.link = &a;
}

float draw_fluid(c_vehicle_fluid_slot& slot, const mm_vec3d& position, float max_volume, e_fluid_type type)
{
    c_vehicle_fluid_contents reservoir, moved;
    slot.exchange_with_reservoir(position, {.max_drain = max_volume, .reservoir_pressure = -10, .intake_only = true},
                                 reservoir, moved);
    return max(moved.vol[type], 0.0f);
}

bool lacks_fluid(const c_vehicle_fluid_slot& slot, e_fluid_type type)
{
    const float residue = type == fluid_diesel ? 0.1f : 0.0f; // Engines leave up to a liter in their pipes.
    return slot.network && !(slot.network->contents.vol[type] > residue);
}

bool may_receive(const c_vehicle_fluid_slot& slot, e_fluid_type type)
{
    const bool is_in_play = slot.owner->body->physics_object;
    return slot.network && (slot.network->sources & (is_in_play ? ~0u : 1u << type)) != 0;
}

void add_fuel_fault(std::vector<mm_string>& faults, const c_vehicle_fluid_slot& slot, e_fluid_type fuel)
{
    if (get_game_mode_settings().infinite_fuel || may_receive(slot, fuel))
        return;
    if (!slot.network || slot.network->sources == 0)
        faults.push_back("Fuel not connected");
    else
        faults.push_back(mm_string("No ") + (fuel == fluid_diesel ? "diesel" : "jet fuel") +
                         " in the tank: choose its Fluid Type");
}

void append_fault(mm_string& tooltip, const char* fault)
{
    tooltip += mm_string("\n<3>") + fault;
}

void append_fuel_fault(mm_string& tooltip, const component& part, const char* fault)
{
    append_fault(tooltip, fault);
    if (part.body->vehicle->can_be_returned())
        tooltip += "\n<0>The map can bring it back to refuel.";
}

bool is_linked_to_battery(const c_vehicle_electric_slot& slot)
{
    const auto get_far_side = [](const c_vehicle_electric_slot& side) { return side.linked_slot; };
    const auto is_battery = [](const c_vehicle_electric_slot& member)
    {
        auto* const part = member.owner ? member.owner->as_dynamic() : nullptr;
        return part && part->as_electric() && part->as_electric()->is_battery();
    };
    return reaches_slot(slot, get_far_side, is_battery);
}

void append_charge_hint(mm_string& tooltip, const c_vehicle_electric_slot& slot)
{
    if (is_linked_to_battery(slot) && slot.owner->body->vehicle->can_be_returned())
        tooltip += "\n<0>The map can bring it back, charged.";
}

void append_damage_fault(mm_string& tooltip, const component& part)
{
    if (part.damage != 0)
        append_fault(tooltip, "Needs repair with a Welding Torch");
}

void append_start_hint(mm_string& tooltip, float throttle, bool is_starter_on, float min_throttle)
{
    const bool needs_throttle = !(throttle >= min_throttle);
    if (needs_throttle || !is_starter_on)
        tooltip += mm_string("\n<0>Needs ") + (!needs_throttle ? "starter"
                                               : is_starter_on ? "throttle"
                                                               : "throttle, then starter");
}

void append_heat_fault(mm_string& tooltip, bool is_running)
{
    append_fault(tooltip, "Overheating");
    if (is_running)
        tooltip += "\n<0>Reduce the throttle or add a radiator";
}

bool is_damaged_by_heat()
{
    return get_game_mode_settings().engine_overheating && get_difficulty_settings().vehicle_damage;
}

void pass_fluid(c_vehicle_fluid_slot& a, c_vehicle_fluid_slot& b, const mm_vec3d& position, float opening)
{
    c_vehicle_fluid_contents moved;
    a.exchange_with_slot(b, position, position, 0, opening, false, ~0u, moved);
}

// ---- Presentation ----

c_component_drawing make_drawing(const component& part, c_mesh_render_list& list, const mm_mat4d& transform,
                                 const mm_mat4d& previous_transform)
{
    return {list, transform,       previous_transform, {part.color_base, part.color_base_2, part.color_base_3},
            true, part.damage != 0};
}

void render_static_parts(const c_vehicle_component_definition& definition, const c_component_drawing& drawing,
                         bool use_outlined)
{
    c_component_drawing mirrored = drawing;
    mirrored.world_transform = mirrored.second_transform =
        drawing.world_transform * mat4d_init_from_mat4(definition.mirror_matrix());
    add_mesh_resource_to_render_list(definition.mesh_data, mirrored, definition.mirror_flips_winding());
    render_surfaces(definition, drawing.list, drawing.world_transform, use_outlined, drawing.colors, false);
}

void wake_if_driven(mm_physics_scene& physics, mm_physics_scene_object& object, float force, float mass)
{
    constexpr float least_acceleration = 0.005f; // m/s2
    if (std::abs(force) > least_acceleration * mass)
        physics.set_activate(&object);
}

void emit_engine_fire(const c_component_tick& context, const mm_vec3d& position, float magnitude)
{
    constexpr uint32_t fire_burst_definition = 14;
    const c_particle_source source = {
        position, velocity_at(context.body_object, position), {0.5f, 0.5f, 0.5f}, magnitude};
    context.particles.emit_once(fire_burst_definition, source, magnitude);
}

void render_magnet_glow(const component& part, uint32_t mesh_index, const c_component_drawing& drawing, bool is_lit,
                        float power_factor)
{
    constexpr uint32_t emissive_layer = 2;
    constexpr float full_brightness = 5;
    if (!is_lit && !is_preview(part))
        return;
    c_component_drawing white = drawing;
    white.colors = c_mesh_render_instance().colors;
    const auto render_pieces = mesh_index == 0 ? render_mesh_0_pieces : render_mesh_1_pieces;
    render_pieces(*part.definition, white, emissive_layer, full_brightness * (is_preview(part) ? 1 : power_factor));
}

void add_percent_slider(c_property_rows& rows, const mm_string& label, float& value, float min_percent)
{
    rows.add_slider(label, "%.0f%%", min_percent, 100, 1, &value, 0.01f);
}

void draw_marker(mm_immediate_drawing& drawing, const mm_camera& camera, const mm_vec3d& center, double size,
                 mm_color8 color)
{
    mm_mat4d transform;
    mat4d_get_translation(transform) = center;
    drawing.draw_box_sized(camera, transform, {size, size, size}, color);
}
} // namespace propulsion
