// Geometry, binding and drawing helpers shared by the propulsion and mechanical components. Include it from source
// files only.
#pragma once

#include "audio/audio_loop_emitter.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "foundation/math/matrix.h"
#include "foundation/math/values.h"
#include "physics/joints/physics_constraint.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_state.h"
#include "physics/physics_user_record.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "render/base/immediate_drawing.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/component_geometry.h"

namespace propulsion
{
using component = c_scene_vehicle_component_base;

inline constexpr float two_pi = 2 * pi;
inline constexpr float quarter_turn = pi / 2;

// ---- Geometry ----

constexpr mm_vec3 to_f32(const mm_vec3d& v)
{
    return vec3_init_from_vec3d(v);
}
constexpr mm_vec3d to_f64(const mm_vec3& v)
{
    return vec3d_init_from_vec3(v);
}

// Returns x, y or z for 0, 1 or 2, and z for any other index.
constexpr mm_vec3 unit_axis(uint32_t index)
{
    return {float(index == 0), float(index == 1), float(index > 1)};
}

mm_mat3 rotation_about(const mm_vec3& axis, float angle); // the axis is not normalized
inline mm_mat3 rotation_x(float angle)
{
    return rotation_about({1, 0, 0}, angle);
}
inline mm_mat3 rotation_y(float angle)
{
    return rotation_about({0, 1, 0}, angle);
}
inline mm_mat3 rotation_z(float angle)
{
    return rotation_about({0, 0, 1}, angle);
}
mm_mat3 transposed(const mm_mat3& m);
mm_mat4d make_frame(const mm_mat3& rotation, const mm_vec3& origin = {});
mm_mat4d make_scale(const mm_vec3& factors);
mm_vec3 limit_length(const mm_vec3& v, float max_length);
// Brings an angle that is at most one turn outside of -pi to pi back into that range.
constexpr float wrap_once(float angle)
{
    return angle > pi ? angle - two_pi : angle < -pi ? angle + two_pi : angle;
}

inline const mm_vec3d& position_of(const mm_physics_scene_object& object)
{
    return object.transform.columns[3].xyz;
}
inline mm_mat3 rotation_of(const mm_physics_scene_object& object)
{
    return mat4d_get_rotation(object.transform);
}
inline mm_vec3 offset_from(const mm_physics_scene_object& object, const mm_vec3d& point)
{
    return to_f32(point - position_of(object));
}
inline mm_vec3 velocity_at(const mm_physics_scene_object& object, const mm_vec3d& point)
{
    return object.get_point_velocity(offset_from(object, point));
}
inline mm_vec3d to_object_space(const mm_physics_scene_object& object, const mm_vec3d& point)
{
    return mat4d_inverse_transform_point(object.transform, point);
}

// Returns -1 for each mirrored axis of the component's definition and 1 for the others.
inline mm_vec3 mirror_signs(const component& part)
{
    return vec3i_to_vec3(part.definition->get_mirror_signs());
}
// Returns whether mirroring reverses the sense of a rotation about axis 0, 1 or 2.
bool is_spin_mirrored(const component& part, uint32_t axis);
// Returns the component's rotation as a proper rotation. A file can hold reflections and singular matrices, which
// Bullet can't use for bodies or joint frames.
mm_mat3 rigid_rotation(const component& part);

// ---- Physics ----

// Returns the owner record for a rigid body that belongs to a component. It is the vehicle body's record with `link`
// set to the component.
c_physics_user_record make_part_record(component& part, const mm_physics_scene_object& body_object);
// Returns the component that such a record names, or null for any other object.
component* find_part_owner(const mm_physics_scene_object& object);
bool is_part_of_vehicle(const mm_physics_scene_object& object, uint32_t vehicle_id);
// Finds the nearest rigid body on a ray that is not a character and for which `is_skipped` returns false.
bool cast_ground_ray(mm_physics_scene& physics, const mm_vec3d& from, const mm_vec3& to_end,
                     const std::function<bool(const mm_physics_scene_object&)>& is_skipped, mm_raycast_hit& out_hit);
mm_physics_ghost_object* create_box_ghost(mm_physics_scene& physics, const mm_mat4d& transform,
                                          const mm_vec3& half_extents);
mm_physics_ghost_object* create_sphere_ghost(mm_physics_scene& physics, const mm_vec3d& center, float radius);

// ---- Slots and sounds. `index` counts the definition's nodes of the same type and mode ----

void bind_slot(const component& part, c_vehicle_logic_slot& slot, uint32_t index = 0);
void bind_slot(const component& part, c_vehicle_fluid_slot& slot, uint32_t index = 0);
void bind_slot(const component& part, c_vehicle_torque_slot& slot, uint32_t index = 0);
void bind_slot(const component& part, c_vehicle_electric_slot& slot);
// Joins two shafts, if both slots are bound to nodes.
void link_torque_slots(c_vehicle_torque_slot& a, c_vehicle_torque_slot& b);
// Draws at most `max_volume` from the slot's network and returns the volume of `type` among it.
float draw_fluid(c_vehicle_fluid_slot& slot, const mm_vec3d& position, float max_volume, e_fluid_type type);
// Returns whether the pipes at the slot hold none of the fluid. A slot without pipes is a build fault instead.
bool lacks_fluid(const c_vehicle_fluid_slot& slot, e_fluid_type type);
// Returns whether the pipes at the slot lead to a tank, port or the like that may bring the fluid. In the editor, a
// tank brings what it will be filled with; in play, its contents can change.
bool may_receive(const c_vehicle_fluid_slot& slot, e_fluid_type type);
// Adds the build fault that keeps diesel or jet fuel from the slot, if there is one and the world's rules need fuel.
void add_fuel_fault(std::vector<mm_string>& faults, const c_vehicle_fluid_slot& slot, e_fluid_type fuel);
// Lets all fluids flow both ways between two slots.
void pass_fluid(c_vehicle_fluid_slot& a, c_vehicle_fluid_slot& b, const mm_vec3d& position, float opening);

// Adds a colored line to a component's tooltip that names why it doesn't work.
void append_fault(mm_string& tooltip, const char* fault);
// Adds the fault of a component whose fuel has run out, and where its vehicle can be refueled.
void append_fuel_fault(mm_string& tooltip, const component& part, const char* fault);
// Returns whether links and closed switches lead from the slot to a battery, charged or not.
bool is_linked_to_battery(const c_vehicle_electric_slot& slot);
// Says where the empty battery of a component that lacks power can be charged, if it has one.
void append_charge_hint(mm_string& tooltip, const c_vehicle_electric_slot& slot);
// Says what repairs the component if it is damaged.
void append_damage_fault(mm_string& tooltip, const component& part);
// Adds a line that names the controls that a stopped engine waits for, if any.
void append_start_hint(mm_string& tooltip, float throttle, bool is_starter_on, float min_throttle = 0.1f);
// Adds the fault of an engine that is too hot and, while it runs, what cools it.
void append_heat_fault(mm_string& tooltip, bool is_running);
// Returns whether the world's rules let engines and power plants take damage when they are too hot.
bool is_damaged_by_heat();

inline void bind_sound(const component& part, c_audio_loop_emitter& sound, uint32_t vehicle_id, std::string_view name)
{
    sound.set_definition(vehicle_id, part.definition->find_sfx_definition(name));
}

// Wakes a resting vehicle whose drive could move it. Other forces only wake it if they change a lot.
void wake_if_driven(mm_physics_scene& physics, mm_physics_scene_object& object, float force, float mass);

// ---- Presentation ----

// Returns the parameters for drawing a moving part in the component's colors.
c_component_drawing make_drawing(const component& part, c_mesh_render_list& list, const mm_mat4d& transform,
                                 const mm_mat4d& previous_transform);
// Returns whether the component is shown in an editor rather than in the world.
inline bool is_preview(const component& part)
{
    return !part.body || !part.body->physics_object;
}
inline bool is_glow_pass(const c_component_render_options& options)
{
    return options.is_forced && options.pass == 0;
}
// Adds the static mesh and the surfaces of a definition, without its moving parts.
void render_static_parts(const c_vehicle_component_definition& definition, const c_component_drawing& drawing,
                         bool use_outlined);
// Emits the burst of flames of a failing engine.
void emit_engine_fire(const c_component_tick& context, const mm_vec3d& position, float magnitude);
// Draws the indicator light of a magnet from mesh 0 or 1. A preview always shows it at full brightness.
void render_magnet_glow(const component& part, uint32_t mesh_index, const c_component_drawing& drawing, bool is_lit,
                        float power_factor);
// Adds a slider that shows a fraction as a whole percentage.
void add_percent_slider(c_property_rows& rows, const mm_string& label, float& value, float min_percent);
// Converts a color given as 0xAABBGGRR.
constexpr mm_color8 packed_color(uint32_t value)
{
    return {uint8_t(value), uint8_t(value >> 8), uint8_t(value >> 16), uint8_t(value >> 24)};
}
void draw_marker(mm_immediate_drawing& drawing, const mm_camera& camera, const mm_vec3d& center, double size,
                 mm_color8 color);
} // namespace propulsion
