// A wheel with its own suspension and tire model, or one wheel of a continuous track.
//
// A ray finds the ground, and the wheel applies spring, damper and friction forces itself. Its sphere only lets it bump
// into things.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "physics/physics_user_record.h"
#include "vehicle/body/vehicle_body_motion.h"
#include "vehicle/components/propulsion/ground/wheel_base.h"

struct c_component_drawing;
struct mm_raycast_hit;

// `rotation_speed` is in revolutions per second, and `hinge` exists only on the server.
class c_scene_vehicle_component_wheel_advanced final : public c_scene_vehicle_component_wheel_base
{
public:
    enum class e_tire_type : int32_t
    {
        high_grip = 0,
        all_round = 1,
        high_speed = 2
    };
    uint32_t get_type() const override { return 41; }
    c_scene_vehicle_component_wheel_advanced* as_wheel_advanced() override { return this; }
    void bind_definition_nodes() override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void register_update_lists(c_component_update_lists& lists) override;
    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                        const mm_vec3& center_of_mass) override;
    void destroy_physics(mm_physics_scene& physics) override;
    uint32_t get_physics_object_count() const override { return 1; }
    float get_moving_mass() const override { return 20 * get_radius(); }
    bool collect_physics_objects(std::vector<c_component_motion_part>& parts) override;
    void update_physics_object(mm_physics_scene& physics, uint32_t tick) override;

    void update(const c_component_tick& context) override;
    void post_update(const c_component_tick& context) override;
    void apply_body_forces(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                           const mm_vec3& center_of_mass) override;

    bool is_track_wheel() const;
    float get_radius() const; // meters
    float get_tread_coefficient() const;

    void build_property_panel(c_property_rows& rows) override;
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;
    void render_extra(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform) const override;
    void build_static_geometry(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                               bool use_outlined, const c_component_colors& colors) const override;
    void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                            const mm_mat4d& world_transform) const override;

    float stiffness_factor = 0.4f;
    float damping_factor = 0.11f;
    float wheel_size = 1;    // each unit adds 0.125 m to the radius
    float tyre_pressure = 1; // scales the suspension forces
    e_tire_type tire_type = e_tire_type::all_round;

    bool axle_horizontal = false; // otherwise the wheel can't roll
    bool track_engaged = false;
    uint32_t wheel_count = 1; // advanced wheels of all joined bodies

    float contact_distance = 0;  // from the mount to the ground, in the last tick
    float suspension_offset = 0; // of the hub below the mount
    float bump_ratio = 0;        // compression, 0 to 1
    float spring_ratio = 0;
    mm_vec3d hit_point;
    mm_vec3d anchor_world; // where the brake holds the tire
    mm_vec3 friction_force;

    c_vehicle_body_motion motion; // of the sphere

private:
    // Distances along the suspension ray.
    struct ray_zones
    {
        float travel;   // of the spring
        float bump_end; // the bump stop acts closer than this
        float length;
    };

    bool has_rigid_mount() const;
    ray_zones get_ray_zones() const;
    float get_rolling_loss() const;
    void update_contact(const c_component_tick& context, float brake);
    bool find_ground(const c_component_tick& context, const mm_vec3d& mount, mm_vec3& direction,
                     mm_raycast_hit& hit) const;
    // Sets `is_parked`. The point is where the wheel touches the ground.
    void update_parked(const c_component_tick& context, const mm_physics_scene_object& ground, const mm_vec3d& point);
    void apply_suspension(const c_component_tick& context, const mm_raycast_hit& hit, const mm_vec3& direction,
                          float distance);
    c_tire_slip apply_friction(const c_component_tick& context, const mm_raycast_hit& hit, const mm_vec3d& mount,
                               const mm_vec3& direction, const mm_vec3& axle, float brake);
    mm_mat4d get_tire_pose(float spin, float steering, float offset) const; // component space
    void render_tire(const c_component_drawing& drawing, const mm_mat4d& pose, const mm_mat4d& previous_pose) const;
    void render_suspension(const c_component_drawing& drawing, float offset) const;

    bool is_parked = false;   // stands on the ground, and neither slides nor turns
    mm_vec3 contact_velocity; // relative to the ground, in the last tick
    uint32_t ticks_until_full_grip = 0;
    c_physics_user_record owner_record;
    const mm_physics_scene_object* anchor_object = nullptr; // only compared; it may be gone
    mm_vec3d anchor_local;                                  // in that object's space
    mm_vec3d debug_points[4];                               // the ends of the spring zone and of the bump zone
    mm_shared_ptr<mm_vec3> friction_memory{new mm_vec3}, bump_memory{new mm_vec3}, spring_memory{new mm_vec3};
};
