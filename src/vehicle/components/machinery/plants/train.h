// A train's wheel set. It hangs below its body: its local +y axis points at the rails and its x axis runs along them.
#pragma once

#include <optional>

#include "vehicle/components/machinery/machinery_component.h"

struct c_vehicle_train_group;
struct mm_physics_constraint;

struct c_vehicle_train_record
{
    mm_vec3 axis; // the track's direction
};

// None of this is saved: a loaded train snaps back onto the track below it.
class c_scene_vehicle_component_train final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 36; }
    c_scene_vehicle_component_train* as_train() override { return this; }

    void on_vehicle_released(const c_vehicle_build_services& services) override;
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;
    void update(const c_component_tick& context) override;
    mm_string get_tooltip_text(const mm_vec3& point,
                               uint32_t detail) const override; // Also tells if it isn't on a track.
    bool alerts_driver() const override { return true; }

    // Takes the wheel set off its track, and puts it on the given line if `is_attached` is set.
    void attach_to_track(mm_physics_scene& physics, const mm_vec3d& point, const mm_vec3& direction, bool is_attached);
    // Moves the line that the wheel set slides along, on the server.
    void move_track(mm_physics_scene& physics, const mm_vec3d& point, const mm_vec3& direction);
    // Returns the point at which the wheels touch the rails, in the body's physics object.
    mm_vec3 get_rail_point() const;

    // The branch that an end of the body took at a junction, as track graph indices.
    struct track_branch
    {
        uint32_t junction = 0, target = 0; // equal if the end is at no junction
        bool operator==(const track_branch&) const = default;
    };

    uint32_t node_a = 0, node_b = 0;                    // the current segment, as track graph indices
    track_branch front_branch, rear_branch;             // beyond node_b and node_a
    mm_physics_constraint* slider_constraint = nullptr; // on the server, exactly while on a track
    mm_vec3d track_point;
    mm_vec3 track_direction = {0, 0, 1};
    std::optional<c_vehicle_train_record> train_record; // while on a track
    uint32_t rerail_cooldown = 0;                       // ticks
    bool attach_state = false;                          // on a client: whether it is on a track
    bool has_unsent_track = false;                      // on the server: the players don't know its track yet
    c_vehicle_train_group* train_group = nullptr;
    c_scene_vehicle_component_train* front_component = nullptr; // of the body
    bool is_end = false;

private:
    std::vector<mm_string> list_build_faults() const override;
    mm_mat4d get_body_frame() const;
    mm_mat4d get_track_frame() const;
    mm_mat4d get_moving_part_pose() const override;
};
