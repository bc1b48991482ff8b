// Oil rig parts, which hold, turn and store drill rods, and the well head that feeds a pumpjack.
#pragma once

#include "serialisation/world/environment_records.h"
#include "vehicle/components/machinery/machinery_component.h"

struct mm_physics_constraint;

// The definition's "oil_component_type".
enum class e_oil_rig_kind : uint32_t
{
    clamp = 0,
    end_clamp = 1,
    storage = 2,
    guide = 3,
    rotary_table = 4,
    drill = 5 // the well head
};

// What a drill rod constraint event does.
enum e_rod_link_action : int32_t
{
    rod_link_new_rod = 0, // a storage takes the rod that was created for it
    rod_link_add = 1,
    rod_link_remove = 2
};

// The first on/off input grips a rod, or releases it from a storage. While the second is on, the number input moves the
// rod along its axis, or turns it on a rotary table.
class c_scene_vehicle_component_oil_rig final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 59; }
    c_scene_vehicle_component_oil_rig* as_oil_rig() override { return this; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    void on_vehicle_built(const c_vehicle_build_services& services, bool is_reset) override;
    void on_vehicle_released(const c_vehicle_build_services& services) override;
    void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) override;
    void update(const c_component_tick& context) override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;

    e_oil_rig_kind get_kind() const;
    // Of several rigs that hold one rod, the one with the highest rank carries it.
    uint32_t get_rod_rank() const;
    // Returns the rig's position along its rod, in meters from the rod's center; 0 without a rod.
    float get_drill_position() const;
    // Returns the world direction that a gripped rod lines up with.
    mm_vec3 get_drill_axis() const;

    // Takes hold of a rod, releasing any other first, and records the link in the rod's data.
    void weld_rod(mm_physics_scene& physics, const mm_shared_ptr<c_env_drill_rod>& rod, bool invert_alignment);
    void unweld_rod(mm_physics_scene& physics);
    // Creates the constraint again for the rod's current body, and wakes the rod.
    void rebuild_rod_constraint(mm_physics_scene& physics);

    mm_shared_ptr<c_env_drill_rod> drill_data;       // of the rod that it holds
    mm_physics_constraint* rod_constraint = nullptr; // on the server, while the rod is live
    bool has_spawn_rod = false;                      // a storage spawns with a rod
    float drill_speed = 1;                           // scales a well head's yield
    c_vehicle_fluid_contents contents;

private:
    bool works_without_inputs() const override { return true; }
    void attach_drill_rope(const c_scene_emitter_registry& emitters);
    void destroy_rod_constraint(mm_physics_scene& physics);
    void update_grip(const c_component_tick& context);
    void drive_rod(const c_component_tick& context);
    void feed_pumpjack(const c_component_tick& context);
    c_scene_oil_deposit* find_tapped_deposit(const c_vehicle_build_services& services) const;

    const mm_physics_scene_object* constrained_rod = nullptr; // only compared, to notice a rebuilt rod
    bool is_rod_inverted = false;
};

// Removes the first link of the rod that names this rig, if there is one.
void remove_rod_link(c_env_drill_rod& rod, uint32_t vehicle_id, uint32_t body_id, const mm_vec3i& voxel);
